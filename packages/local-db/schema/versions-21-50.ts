/*
 * Holds the schema changes that take a local SQLite database from version 21 to version 50, as one
 * list of numbered entries with steps in order. A step is either plain SQL text or a value built
 * by an imported helper, such as a set of column definitions for one table. The entries build on
 * tables created before version 21, such as products, customers, receipts and settings, and later
 * entries extend what earlier ones left. Besides changing structure, some steps rewrite or delete
 * rows in settings, so stored data changes along with the schema. Three steps are named constants;
 * two of them serve more than one version.
 */
import { defaultSettings, localisePriceListNames } from './defaults'
import { columns, type SchemaVersion } from './version'

/**
 * Versions 34 and 39 both use this step, so a database that passes through both meets it a second
 * time with the columns already in place. SQLite rejects adding a column whose name exists, so the
 * handling behind columns has to tolerate that, and a change here alters both versions at once.
 * The defaults also fill existing rows: a product stored before the step reads sold_by_weight = 0
 * and weight_unit = 'kg', so it goes on being sold by the piece. SQLite accepts a new NOT NULL
 * column on a filled table only with a non-null default; weight_unit may still be set to NULL
 * later.
 */
const weighing = columns(
  'products',
  'sold_by_weight INTEGER NOT NULL DEFAULT 0',
  "weight_unit TEXT DEFAULT 'kg'",
)

const forgetStaleVersion = `UPDATE settings SET value = ''
  WHERE key = 'update.current_version' AND value = '1.0.0.1'`

/** The next pull then applies the whole catalogue instead of answering "unchanged". */
export const fetchWholeCatalogue = "DELETE FROM settings WHERE key = 'cloud.master_rev'"

/**
 * Keep versions consecutive and put new changes in a new entry: IF NOT EXISTS skips a table that
 * is already there, so editing an old CREATE TABLE won't reach databases that have it. Step order
 * matters where an index needs a new column, as in 25, 26 and 38. Some strings hold several
 * statements split by semicolons, so all must be executed, not just the first. The partial unique
 * index in 25 lets many customers have a NULL card but refuses two with 'A1'. With foreign keys
 * enforced, deleting a controller removes its pumps, while fuel transactions survive with pump_id
 * NULL and their own pump_number. Version 43 matches key and value together, sparing names a shop
 * entered itself.
 */
export const versions21to50: readonly SchemaVersion[] = [
  {
    version: 21,
    steps: [
      columns(
        'products',
        'ingredients TEXT',
        'allergens TEXT',
        'nutriscore TEXT',
        'is_food INTEGER NOT NULL DEFAULT 0',
      ),
      `CREATE TABLE IF NOT EXISTS promotions (
        id TEXT PRIMARY KEY,
        name TEXT NOT NULL,
        type TEXT NOT NULL CHECK (type IN ('percent', 'fixed_euro', 'x_plus_x_free', 'price_at_qty')),
        value REAL,
        buy_qty INTEGER,
        free_qty INTEGER,
        fixed_price REAL,
        requires_coupon INTEGER NOT NULL DEFAULT 0,
        requires_loyalty INTEGER NOT NULL DEFAULT 0,
        applies_to TEXT NOT NULL DEFAULT 'all' CHECK (applies_to IN ('all', 'category', 'product', 'menu')),
        applies_id TEXT,
        starts_at TEXT,
        ends_at TEXT,
        active INTEGER NOT NULL DEFAULT 1,
        updated_at TEXT NOT NULL DEFAULT (datetime('now'))
      );
      CREATE TABLE IF NOT EXISTS coupons (
        id TEXT PRIMARY KEY,
        code TEXT NOT NULL UNIQUE,
        label TEXT,
        usage_type TEXT NOT NULL DEFAULT 'single' CHECK (usage_type IN ('single', 'multi')),
        uses_max INTEGER,
        uses_count INTEGER NOT NULL DEFAULT 0,
        promotion_id TEXT,
        condition_type TEXT NOT NULL DEFAULT 'none'
          CHECK (condition_type IN ('none', 'min_cart', 'max_cart', 'min_item', 'min_category', 'min_menu')),
        condition_value REAL,
        condition_target_id TEXT,
        applies_to TEXT NOT NULL DEFAULT 'all' CHECK (applies_to IN ('all', 'product', 'category', 'menu')),
        applies_id TEXT,
        starts_at TEXT,
        ends_at TEXT,
        active INTEGER NOT NULL DEFAULT 1,
        updated_at TEXT NOT NULL DEFAULT (datetime('now'))
      )`,
    ],
  },
  {
    version: 22,
    steps: [
      columns(
        'products',
        "print_target TEXT NOT NULL DEFAULT 'inherit' CHECK (print_target IN ('inherit', 'none', 'kitchen', 'bar', 'receipt'))",
      ),
    ],
  },
  {
    version: 23,
    steps: [columns('customers', "language TEXT NOT NULL DEFAULT 'fr'")],
  },
  {
    version: 24,
    steps: [
      `CREATE TABLE IF NOT EXISTS fuel_controllers (
        id TEXT PRIMARY KEY,
        name TEXT NOT NULL,
        protocol TEXT NOT NULL DEFAULT 'simulator',
        host TEXT,
        port INTEGER,
        config TEXT,
        active INTEGER NOT NULL DEFAULT 1,
        last_status TEXT,
        last_error TEXT,
        created_at TEXT NOT NULL DEFAULT (datetime('now')),
        updated_at TEXT NOT NULL DEFAULT (datetime('now'))
      );
      CREATE TABLE IF NOT EXISTS fuel_pumps (
        id TEXT PRIMARY KEY,
        controller_id TEXT NOT NULL REFERENCES fuel_controllers (id) ON DELETE CASCADE,
        pump_number INTEGER NOT NULL,
        name TEXT,
        grades TEXT,
        status TEXT NOT NULL DEFAULT 'offline',
        config TEXT,
        active INTEGER NOT NULL DEFAULT 1,
        updated_at TEXT NOT NULL DEFAULT (datetime('now'))
      );
      CREATE INDEX IF NOT EXISTS idx_fuel_pumps_ctrl ON fuel_pumps (controller_id);
      CREATE TABLE IF NOT EXISTS fuel_transactions (
        id TEXT PRIMARY KEY,
        pump_id TEXT REFERENCES fuel_pumps (id) ON DELETE SET NULL,
        controller_id TEXT,
        pump_number INTEGER,
        grade_code TEXT,
        grade_name TEXT,
        mode TEXT NOT NULL DEFAULT 'postpay',
        preset_type TEXT,
        preset_value REAL,
        volume_l REAL NOT NULL DEFAULT 0,
        unit_price REAL NOT NULL DEFAULT 0,
        amount REAL NOT NULL DEFAULT 0,
        status TEXT NOT NULL DEFAULT 'fueling',
        order_id TEXT,
        receipt_id TEXT,
        started_at TEXT NOT NULL DEFAULT (datetime('now')),
        finished_at TEXT,
        paid_at TEXT
      );
      CREATE INDEX IF NOT EXISTS idx_fuel_tx_status ON fuel_transactions (status);
      CREATE INDEX IF NOT EXISTS idx_fuel_tx_pump ON fuel_transactions (pump_id)`,
    ],
  },
  {
    version: 25,
    steps: [
      columns('customers', 'loyalty_card TEXT'),
      `CREATE UNIQUE INDEX IF NOT EXISTS idx_customers_loyalty_card ON customers (loyalty_card)
        WHERE loyalty_card IS NOT NULL AND loyalty_card <> ''`,
      columns('receipts', 'fiscal_footer TEXT'),
      defaultSettings(25),
    ],
  },
  {
    version: 26,
    steps: [
      columns('rooms', 'zoltbook_floor_id TEXT'),
      columns('tables', 'zoltbook_table_id TEXT'),
      `CREATE INDEX IF NOT EXISTS idx_rooms_rb ON rooms (zoltbook_floor_id);
      CREATE INDEX IF NOT EXISTS idx_tables_rb ON tables (zoltbook_table_id)`,
    ],
  },
  {
    version: 27,
    steps: [
      `CREATE TABLE IF NOT EXISTS service_pricing_rules (
        id TEXT PRIMARY KEY,
        service_type TEXT NOT NULL,
        scope TEXT NOT NULL DEFAULT 'all',
        category_id TEXT,
        mode TEXT NOT NULL,
        value REAL NOT NULL DEFAULT 0,
        active INTEGER NOT NULL DEFAULT 1
      );
      CREATE TABLE IF NOT EXISTS product_service_prices (
        id TEXT PRIMARY KEY,
        product_id TEXT NOT NULL,
        service_type TEXT NOT NULL,
        mode TEXT NOT NULL,
        value REAL NOT NULL DEFAULT 0,
        UNIQUE (product_id, service_type)
      );
      CREATE INDEX IF NOT EXISTS idx_psp_product ON product_service_prices (product_id)`,
    ],
  },
  {
    version: 28,
    steps: [columns('products', 'quick_notes TEXT')],
  },
  {
    version: 29,
    steps: [columns('staff', 'is_supervisor INTEGER NOT NULL DEFAULT 0')],
  },
  {
    version: 30,
    steps: [
      `CREATE TABLE IF NOT EXISTS cancellation_outbox (
        id TEXT PRIMARY KEY,
        payload TEXT NOT NULL,
        sent INTEGER NOT NULL DEFAULT 0,
        created_at TEXT NOT NULL DEFAULT (datetime('now'))
      )`,
    ],
  },
  {
    version: 31,
    steps: [columns('orders', 'prepaid_total REAL NOT NULL DEFAULT 0')],
  },
  {
    version: 32,
    steps: [
      `CREATE TABLE IF NOT EXISTS additions (
        id TEXT PRIMARY KEY,
        name TEXT NOT NULL,
        price REAL NOT NULL DEFAULT 0,
        active INTEGER NOT NULL DEFAULT 1,
        sort_order INTEGER NOT NULL DEFAULT 0,
        updated_at TEXT NOT NULL DEFAULT (datetime('now'))
      )`,
    ],
  },
  {
    version: 33,
    steps: [columns('categories', 'parent_id TEXT')],
  },
  {
    version: 34,
    steps: [weighing],
  },
  {
    version: 35,
    steps: [forgetStaleVersion],
  },
  {
    version: 36,
    steps: [columns('order_items', 'sent_at TEXT')],
  },
  {
    version: 37,
    steps: [
      `CREATE TABLE IF NOT EXISTS cash_movements (
        id TEXT PRIMARY KEY,
        type TEXT NOT NULL CHECK (type IN ('opening', 'in', 'out')),
        amount REAL NOT NULL,
        reason TEXT,
        staff_id TEXT,
        created_at TEXT NOT NULL DEFAULT (datetime('now'))
      );
      CREATE INDEX IF NOT EXISTS idx_cash_movements_date ON cash_movements (created_at)`,
    ],
  },
  {
    version: 38,
    steps: [
      columns('receipts', 'refund_of TEXT'),
      'CREATE INDEX IF NOT EXISTS idx_receipts_refund_of ON receipts (refund_of)',
    ],
  },
  {
    version: 39,
    steps: [weighing, forgetStaleVersion],
  },
  {
    version: 40,
    steps: [
      `CREATE TABLE IF NOT EXISTS holds (
        id TEXT PRIMARY KEY,
        code TEXT NOT NULL UNIQUE,
        payload TEXT NOT NULL,
        total REAL NOT NULL DEFAULT 0,
        item_count INTEGER NOT NULL DEFAULT 0,
        staff_id TEXT,
        staff_name TEXT,
        created_at TEXT NOT NULL DEFAULT (datetime('now')),
        consumed_at TEXT
      );
      CREATE INDEX IF NOT EXISTS idx_holds_code ON holds (code);
      CREATE INDEX IF NOT EXISTS idx_holds_open ON holds (consumed_at, created_at)`,
    ],
  },
  {
    version: 41,
    steps: [localisePriceListNames],
  },
  {
    version: 42,
    steps: [columns('products', 'in_assortment INTEGER NOT NULL DEFAULT 1')],
  },
  {
    // Company data of the demonstration shop must never reach a ticket.
    version: 43,
    steps: [
      `DELETE FROM settings
      WHERE (key = 'restaurant_name' AND value = 'Il Mio Ristorante')
        OR (key = 'restaurant_address' AND value = 'Via Roma 1, Milano')
        OR (key = 'restaurant_vat' AND value = '12345678901')`,
    ],
  },
  {
    version: 44,
    steps: [columns('order_items', 'parent_item_id TEXT')],
  },
  {
    version: 45,
    steps: [columns('products', 'name_translations TEXT')],
  },
  {
    version: 46,
    steps: [fetchWholeCatalogue],
  },
  {
    version: 47,
    steps: [columns('receipts', 'rt_ref TEXT')],
  },
  {
    version: 48,
    steps: [
      columns(
        'invoices',
        'customer_street_number TEXT',
        'customer_cap TEXT',
        'customer_city TEXT',
        'customer_province TEXT',
        "customer_country TEXT NOT NULL DEFAULT 'IT'",
        'merchant_snapshot TEXT',
        'sdi_sent_at TEXT',
        'sdi_note TEXT',
      ),
    ],
  },
  {
    version: 49,
    steps: [
      columns(
        'customers',
        'national_id TEXT',
        'sdi_code TEXT',
        'pec TEXT',
        'street_number TEXT',
        'cap TEXT',
        'city TEXT',
        'province TEXT',
        "country TEXT NOT NULL DEFAULT 'IT'",
      ),
    ],
  },
  {
    version: 50,
    steps: [columns('customers', 'pending_push INTEGER NOT NULL DEFAULT 0')],
  },
]
