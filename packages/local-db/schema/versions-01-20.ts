/*
 * Holds the first twenty steps of the database's growth as a list, from the base tables for staff,
 * menu, orders and receipts to shifts and notifications. An entry mixes SQL text with functions
 * that fill in rows or add columns, and its steps count on the ones before. Later entries build on
 * earlier ones in the same way: the copy of orders in version 8 names columns that came with 5, 6
 * and 7, and the copy of products in 19 those of 6, 10 and 16. Most statements put up with tables
 * and columns that already exist.
 */
import { defaultModules, defaultSettings } from './defaults'
import { businessTemplates, countriesAndDevices, tenantAndRoles } from './reference-rows'
import { numberStaffCodes } from './staff-codes'
import { columns, type SchemaVersion } from './version'

/**
 * The order inside a step matters too. Version 8 copies orders before dropping them; with foreign
 * keys on, that drop would delete their order_items as well. Version 15 takes the remainder before
 * abs, which fails on the smallest integer: -8999 gives 9999 and 0 gives 1000, so numbers run from
 * 1000 to 9999. Version 19 turns dishes off before categories, for a category goes only when no
 * active dish is left: a Margherita at 4 percent stays and keeps its category. Its new table also
 * lets a product outlive its category, with category_id set to null.
 */
export const versions01to20: readonly SchemaVersion[] = [
  {
    version: 1,
    steps: [
      `CREATE TABLE IF NOT EXISTS staff (
        id TEXT PRIMARY KEY,
        name TEXT NOT NULL,
        pin_hash TEXT NOT NULL,
        role TEXT NOT NULL CHECK (role IN ('admin', 'manager', 'waiter', 'cashier', 'kitchen')),
        color TEXT NOT NULL DEFAULT '#3B82F6',
        active INTEGER NOT NULL DEFAULT 1,
        created_at TEXT NOT NULL DEFAULT (datetime('now')),
        updated_at TEXT NOT NULL DEFAULT (datetime('now'))
      );
      CREATE TABLE IF NOT EXISTS rooms (
        id TEXT PRIMARY KEY,
        name TEXT NOT NULL,
        sort_order INTEGER NOT NULL DEFAULT 0,
        active INTEGER NOT NULL DEFAULT 1
      );
      CREATE TABLE IF NOT EXISTS tables (
        id TEXT PRIMARY KEY,
        room_id TEXT NOT NULL REFERENCES rooms (id) ON DELETE CASCADE,
        name TEXT NOT NULL,
        seats INTEGER NOT NULL DEFAULT 4,
        x REAL NOT NULL DEFAULT 0,
        y REAL NOT NULL DEFAULT 0,
        width REAL NOT NULL DEFAULT 120,
        height REAL NOT NULL DEFAULT 80,
        shape TEXT NOT NULL DEFAULT 'rect' CHECK (shape IN ('rect', 'circle')),
        active INTEGER NOT NULL DEFAULT 1
      );
      CREATE TABLE IF NOT EXISTS categories (
        id TEXT PRIMARY KEY,
        name TEXT NOT NULL,
        color TEXT NOT NULL DEFAULT '#F97316',
        icon TEXT,
        sort_order INTEGER NOT NULL DEFAULT 0,
        printer_target TEXT DEFAULT 'kitchen' CHECK (printer_target IN ('kitchen', 'bar', 'receipt', 'none')),
        active INTEGER NOT NULL DEFAULT 1
      );
      CREATE TABLE IF NOT EXISTS products (
        id TEXT PRIMARY KEY,
        category_id TEXT NOT NULL REFERENCES categories (id) ON DELETE RESTRICT,
        name TEXT NOT NULL,
        description TEXT,
        price REAL NOT NULL DEFAULT 0,
        price_list2 REAL,
        price_list3 REAL,
        vat_rate REAL NOT NULL DEFAULT 10,
        cost REAL DEFAULT 0,
        sku TEXT,
        barcode TEXT,
        image_url TEXT,
        notes TEXT,
        active INTEGER NOT NULL DEFAULT 1,
        sort_order INTEGER NOT NULL DEFAULT 0,
        created_at TEXT NOT NULL DEFAULT (datetime('now'))
      );
      CREATE TABLE IF NOT EXISTS orders (
        id TEXT PRIMARY KEY,
        type TEXT NOT NULL DEFAULT 'dine-in' CHECK (type IN ('dine-in', 'takeaway', 'delivery')),
        status TEXT NOT NULL DEFAULT 'open'
          CHECK (status IN ('open', 'in-progress', 'ready', 'closed', 'cancelled', 'refunded')),
        table_id TEXT REFERENCES tables (id) ON DELETE SET NULL,
        staff_id TEXT REFERENCES staff (id) ON DELETE SET NULL,
        customer_name TEXT,
        customer_phone TEXT,
        pickup_time TEXT,
        notes TEXT,
        price_list INTEGER NOT NULL DEFAULT 1,
        discount_type TEXT CHECK (discount_type IN ('percent', 'fixed') OR discount_type IS NULL),
        discount_value REAL DEFAULT 0,
        subtotal REAL NOT NULL DEFAULT 0,
        vat_total REAL NOT NULL DEFAULT 0,
        total REAL NOT NULL DEFAULT 0,
        guests INTEGER DEFAULT 1,
        created_at TEXT NOT NULL DEFAULT (datetime('now')),
        updated_at TEXT NOT NULL DEFAULT (datetime('now')),
        closed_at TEXT
      );
      CREATE TABLE IF NOT EXISTS order_items (
        id TEXT PRIMARY KEY,
        order_id TEXT NOT NULL REFERENCES orders (id) ON DELETE CASCADE,
        product_id TEXT REFERENCES products (id) ON DELETE SET NULL,
        product_name TEXT NOT NULL,
        qty REAL NOT NULL DEFAULT 1,
        unit_price REAL NOT NULL,
        vat_rate REAL NOT NULL DEFAULT 10,
        notes TEXT,
        course INTEGER DEFAULT 1,
        status TEXT NOT NULL DEFAULT 'pending'
          CHECK (status IN ('pending', 'sent', 'preparing', 'ready', 'served')),
        created_at TEXT NOT NULL DEFAULT (datetime('now'))
      );
      CREATE TABLE IF NOT EXISTS receipts (
        id TEXT PRIMARY KEY,
        order_id TEXT NOT NULL REFERENCES orders (id) ON DELETE RESTRICT,
        receipt_number INTEGER NOT NULL,
        payment_method TEXT NOT NULL CHECK (payment_method IN ('cash', 'card', 'mixed', 'voucher')),
        amount_cash REAL DEFAULT 0,
        amount_card REAL DEFAULT 0,
        amount_change REAL DEFAULT 0,
        total REAL NOT NULL,
        vat_breakdown TEXT NOT NULL DEFAULT '{}',
        notes TEXT,
        printed INTEGER NOT NULL DEFAULT 0,
        created_at TEXT NOT NULL DEFAULT (datetime('now'))
      );
      CREATE TABLE IF NOT EXISTS inventory (
        id TEXT PRIMARY KEY,
        product_id TEXT NOT NULL REFERENCES products (id) ON DELETE CASCADE,
        qty REAL NOT NULL DEFAULT 0,
        unit TEXT NOT NULL DEFAULT 'pz',
        min_qty REAL DEFAULT 0,
        updated_at TEXT NOT NULL DEFAULT (datetime('now'))
      );
      CREATE TABLE IF NOT EXISTS activity_log (
        id TEXT PRIMARY KEY,
        staff_id TEXT REFERENCES staff (id) ON DELETE SET NULL,
        action TEXT NOT NULL,
        entity TEXT,
        entity_id TEXT,
        details TEXT,
        created_at TEXT NOT NULL DEFAULT (datetime('now'))
      );
      CREATE TABLE IF NOT EXISTS settings (
        key TEXT PRIMARY KEY,
        value TEXT NOT NULL,
        updated_at TEXT NOT NULL DEFAULT (datetime('now'))
      );
      CREATE INDEX IF NOT EXISTS idx_products_category ON products (category_id);
      CREATE INDEX IF NOT EXISTS idx_orders_status ON orders (status);
      CREATE INDEX IF NOT EXISTS idx_orders_created ON orders (created_at);
      CREATE INDEX IF NOT EXISTS idx_order_items_order ON order_items (order_id);
      CREATE INDEX IF NOT EXISTS idx_receipts_order ON receipts (order_id);
      CREATE INDEX IF NOT EXISTS idx_receipts_created ON receipts (created_at)`,
    ],
  },
  {
    version: 2,
    steps: [
      `CREATE TABLE IF NOT EXISTS feature_flags (
        key TEXT PRIMARY KEY,
        enabled INTEGER NOT NULL DEFAULT 0,
        updated_at TEXT NOT NULL DEFAULT (datetime('now'))
      )`,
      defaultSettings(2),
      defaultModules,
    ],
  },
  {
    version: 3,
    steps: [
      `CREATE TABLE IF NOT EXISTS time_clock (
        id TEXT PRIMARY KEY,
        staff_id TEXT NOT NULL REFERENCES staff (id) ON DELETE CASCADE,
        clock_in TEXT NOT NULL DEFAULT (datetime('now')),
        clock_out TEXT,
        notes TEXT,
        created_at TEXT NOT NULL DEFAULT (datetime('now'))
      );
      CREATE INDEX IF NOT EXISTS idx_time_clock_staff ON time_clock (staff_id);
      CREATE INDEX IF NOT EXISTS idx_time_clock_in ON time_clock (clock_in)`,
    ],
  },
  {
    version: 4,
    steps: [
      `CREATE TABLE IF NOT EXISTS merchant_tax_profile (
        id TEXT PRIMARY KEY,
        country TEXT NOT NULL DEFAULT 'IT',
        vat_number TEXT,
        currency TEXT NOT NULL DEFAULT 'EUR',
        timezone TEXT,
        fiscal_required INTEGER NOT NULL DEFAULT 1,
        fiscal_config TEXT,
        updated_at TEXT NOT NULL DEFAULT (datetime('now'))
      );
      CREATE TABLE IF NOT EXISTS fiscal_devices (
        id TEXT PRIMARY KEY,
        country TEXT NOT NULL,
        kind TEXT NOT NULL,
        vendor TEXT,
        model TEXT,
        serial TEXT,
        config TEXT,
        enabled INTEGER NOT NULL DEFAULT 1,
        last_ping_at TEXT,
        last_ping_ok INTEGER,
        created_at TEXT NOT NULL DEFAULT (datetime('now'))
      );
      CREATE TABLE IF NOT EXISTS fiscal_documents (
        id TEXT PRIMARY KEY,
        receipt_id TEXT NOT NULL REFERENCES receipts (id) ON DELETE CASCADE,
        country TEXT NOT NULL,
        doc_type TEXT NOT NULL,
        status TEXT NOT NULL DEFAULT 'pending',
        external_id TEXT,
        signature TEXT,
        payload TEXT,
        response TEXT,
        error TEXT,
        retries INTEGER NOT NULL DEFAULT 0,
        created_at TEXT NOT NULL DEFAULT (datetime('now')),
        finalized_at TEXT
      );
      CREATE INDEX IF NOT EXISTS idx_fiscal_documents_receipt ON fiscal_documents (receipt_id);
      CREATE INDEX IF NOT EXISTS idx_fiscal_documents_status ON fiscal_documents (status);
      CREATE TABLE IF NOT EXISTS fiscal_events (
        id TEXT PRIMARY KEY,
        document_id TEXT REFERENCES fiscal_documents (id) ON DELETE CASCADE,
        event TEXT NOT NULL,
        payload TEXT,
        created_at TEXT NOT NULL DEFAULT (datetime('now'))
      );
      CREATE INDEX IF NOT EXISTS idx_fiscal_events_doc ON fiscal_events (document_id);
      CREATE TABLE IF NOT EXISTS country_rules (
        country TEXT PRIMARY KEY,
        rules TEXT NOT NULL
      )`,
      countriesAndDevices,
    ],
  },
  {
    version: 5,
    steps: [
      `CREATE TABLE IF NOT EXISTS tenants (
        id TEXT PRIMARY KEY,
        owner_email TEXT,
        business_name TEXT,
        country TEXT NOT NULL DEFAULT 'IT' CHECK (country IN ('IT', 'BE')),
        vertical TEXT,
        created_at TEXT NOT NULL DEFAULT (datetime('now')),
        configured_at TEXT
      );
      CREATE TABLE IF NOT EXISTS tenant_profiles (
        tenant_id TEXT PRIMARY KEY REFERENCES tenants (id) ON DELETE CASCADE,
        vat_number TEXT,
        currency TEXT NOT NULL DEFAULT 'EUR',
        timezone TEXT DEFAULT 'Europe/Rome',
        locale TEXT DEFAULT 'it',
        fiscal_required INTEGER DEFAULT 1,
        branding TEXT,
        updated_at TEXT NOT NULL DEFAULT (datetime('now'))
      );
      CREATE TABLE IF NOT EXISTS tenant_modules (
        tenant_id TEXT NOT NULL REFERENCES tenants (id) ON DELETE CASCADE,
        module_key TEXT NOT NULL,
        enabled INTEGER NOT NULL DEFAULT 1,
        config TEXT,
        updated_at TEXT NOT NULL DEFAULT (datetime('now')),
        PRIMARY KEY (tenant_id, module_key)
      );
      CREATE INDEX IF NOT EXISTS idx_tenant_modules_t ON tenant_modules (tenant_id);
      CREATE TABLE IF NOT EXISTS pos_instances (
        id TEXT PRIMARY KEY,
        tenant_id TEXT NOT NULL REFERENCES tenants (id) ON DELETE CASCADE,
        device_id TEXT,
        config_version INTEGER NOT NULL DEFAULT 1,
        last_seen_at TEXT,
        created_at TEXT NOT NULL DEFAULT (datetime('now'))
      );
      CREATE TABLE IF NOT EXISTS pos_build_versions (
        id TEXT PRIMARY KEY,
        pos_instance_id TEXT NOT NULL REFERENCES pos_instances (id) ON DELETE CASCADE,
        version INTEGER NOT NULL,
        modules TEXT NOT NULL,
        settings TEXT NOT NULL,
        created_by TEXT,
        created_at TEXT NOT NULL DEFAULT (datetime('now')),
        notes TEXT,
        UNIQUE (pos_instance_id, version)
      );
      CREATE TABLE IF NOT EXISTS vertical_templates (
        id TEXT PRIMARY KEY,
        vertical TEXT NOT NULL,
        label TEXT NOT NULL,
        modules TEXT NOT NULL,
        default_settings TEXT,
        seed TEXT,
        created_at TEXT NOT NULL DEFAULT (datetime('now'))
      );
      CREATE TABLE IF NOT EXISTS roles (
        role TEXT PRIMARY KEY,
        scope TEXT NOT NULL CHECK (scope IN ('platform', 'tenant'))
      );
      CREATE TABLE IF NOT EXISTS permissions (
        permission TEXT PRIMARY KEY,
        description TEXT
      );
      CREATE TABLE IF NOT EXISTS role_permissions (
        role TEXT NOT NULL REFERENCES roles (role) ON DELETE CASCADE,
        permission TEXT NOT NULL REFERENCES permissions (permission) ON DELETE CASCADE,
        PRIMARY KEY (role, permission)
      )`,
      columns('staff', "tenant_id TEXT NOT NULL DEFAULT 'default'"),
      columns('orders', "tenant_id TEXT NOT NULL DEFAULT 'default'"),
      columns('receipts', "tenant_id TEXT NOT NULL DEFAULT 'default'"),
      columns('inventory', "tenant_id TEXT NOT NULL DEFAULT 'default'"),
      columns('time_clock', "tenant_id TEXT NOT NULL DEFAULT 'default'"),
      columns('feature_flags', "tenant_id TEXT NOT NULL DEFAULT 'default'"),
      `CREATE INDEX IF NOT EXISTS idx_staff_tenant ON staff (tenant_id);
      CREATE INDEX IF NOT EXISTS idx_orders_tenant ON orders (tenant_id);
      CREATE INDEX IF NOT EXISTS idx_receipts_tenant ON receipts (tenant_id)`,
      tenantAndRoles,
      businessTemplates,
    ],
  },
  {
    version: 6,
    steps: [
      `CREATE TABLE IF NOT EXISTS customers (
        id TEXT PRIMARY KEY,
        name TEXT NOT NULL,
        phone TEXT,
        email TEXT,
        address TEXT,
        vat TEXT,
        notes TEXT,
        loyalty_points INTEGER DEFAULT 0,
        visits INTEGER DEFAULT 0,
        total_spent REAL DEFAULT 0,
        active INTEGER NOT NULL DEFAULT 1,
        created_at TEXT NOT NULL DEFAULT (datetime('now')),
        updated_at TEXT NOT NULL DEFAULT (datetime('now'))
      );
      CREATE INDEX IF NOT EXISTS idx_customers_phone ON customers (phone);
      CREATE INDEX IF NOT EXISTS idx_customers_name ON customers (name);
      CREATE TABLE IF NOT EXISTS receipt_counters (
        year INTEGER PRIMARY KEY,
        counter INTEGER NOT NULL DEFAULT 0,
        updated_at TEXT NOT NULL DEFAULT (datetime('now'))
      );
      CREATE TABLE IF NOT EXISTS day_closures (
        date TEXT PRIMARY KEY,
        closed_at TEXT NOT NULL DEFAULT (datetime('now')),
        closed_by TEXT REFERENCES staff (id) ON DELETE SET NULL,
        revenue REAL NOT NULL,
        receipts_count INTEGER NOT NULL,
        cash_total REAL NOT NULL,
        card_total REAL NOT NULL,
        vat_breakdown TEXT,
        top_products TEXT,
        notes TEXT
      );
      CREATE TABLE IF NOT EXISTS combos (
        id TEXT PRIMARY KEY,
        name TEXT NOT NULL,
        price REAL NOT NULL,
        vat_rate REAL NOT NULL DEFAULT 10,
        description TEXT,
        active INTEGER NOT NULL DEFAULT 1,
        created_at TEXT NOT NULL DEFAULT (datetime('now'))
      );
      CREATE TABLE IF NOT EXISTS combo_items (
        id TEXT PRIMARY KEY,
        combo_id TEXT NOT NULL REFERENCES combos (id) ON DELETE CASCADE,
        product_id TEXT REFERENCES products (id) ON DELETE SET NULL,
        product_name TEXT NOT NULL,
        qty REAL NOT NULL DEFAULT 1
      );
      CREATE INDEX IF NOT EXISTS idx_combo_items_combo ON combo_items (combo_id);
      CREATE TABLE IF NOT EXISTS pricing_rules (
        id TEXT PRIMARY KEY,
        name TEXT NOT NULL,
        kind TEXT NOT NULL DEFAULT 'happy_hour'
          CHECK (kind IN ('happy_hour', 'category_discount', 'product_discount')),
        start_time TEXT NOT NULL,
        end_time TEXT NOT NULL,
        weekdays INTEGER NOT NULL DEFAULT 127,
        discount_type TEXT NOT NULL DEFAULT 'percent',
        discount_value REAL NOT NULL,
        category_id TEXT REFERENCES categories (id) ON DELETE CASCADE,
        product_id TEXT REFERENCES products (id) ON DELETE CASCADE,
        active INTEGER NOT NULL DEFAULT 1,
        created_at TEXT NOT NULL DEFAULT (datetime('now'))
      )`,
      columns(
        'orders',
        'customer_id TEXT REFERENCES customers (id) ON DELETE SET NULL',
        'version INTEGER NOT NULL DEFAULT 1',
      ),
      columns('order_items', 'discount_value REAL DEFAULT 0', 'discount_type TEXT'),
      columns(
        'receipts',
        'voided INTEGER NOT NULL DEFAULT 0',
        'voided_at TEXT',
        'voided_by TEXT',
        'voided_reason TEXT',
        'parent_receipt_id TEXT',
        'receipt_year INTEGER',
      ),
      columns('products', 'name_translations TEXT', 'description_translations TEXT'),
      defaultSettings(6),
    ],
  },
  {
    version: 7,
    steps: [columns('orders', 'suite_mode INTEGER NOT NULL DEFAULT 0')],
  },
  {
    version: 8,
    foreignKeys: false,
    steps: [
      `CREATE TABLE orders_new (
        id TEXT PRIMARY KEY,
        type TEXT NOT NULL DEFAULT 'dine-in' CHECK (type IN ('dine-in', 'takeaway', 'delivery', 'counter')),
        status TEXT NOT NULL DEFAULT 'open'
          CHECK (status IN ('open', 'in-progress', 'ready', 'closed', 'cancelled', 'refunded')),
        table_id TEXT REFERENCES tables (id) ON DELETE SET NULL,
        staff_id TEXT REFERENCES staff (id) ON DELETE SET NULL,
        customer_name TEXT,
        customer_phone TEXT,
        pickup_time TEXT,
        notes TEXT,
        price_list INTEGER NOT NULL DEFAULT 1,
        discount_type TEXT CHECK (discount_type IN ('percent', 'fixed') OR discount_type IS NULL),
        discount_value REAL DEFAULT 0,
        subtotal REAL NOT NULL DEFAULT 0,
        vat_total REAL NOT NULL DEFAULT 0,
        total REAL NOT NULL DEFAULT 0,
        guests INTEGER DEFAULT 1,
        created_at TEXT NOT NULL DEFAULT (datetime('now')),
        updated_at TEXT NOT NULL DEFAULT (datetime('now')),
        closed_at TEXT,
        tenant_id TEXT NOT NULL DEFAULT 'default',
        customer_id TEXT REFERENCES customers (id) ON DELETE SET NULL,
        version INTEGER NOT NULL DEFAULT 1,
        suite_mode INTEGER NOT NULL DEFAULT 0
      );
      INSERT INTO orders_new (
        id, type, status, table_id, staff_id, customer_name, customer_phone, pickup_time, notes, price_list,
        discount_type, discount_value, subtotal, vat_total, total, guests, created_at, updated_at, closed_at,
        tenant_id, customer_id, version, suite_mode)
      SELECT
        id, type, status, table_id, staff_id, customer_name, customer_phone, pickup_time, notes, price_list,
        discount_type, discount_value, subtotal, vat_total, total, guests, created_at, updated_at, closed_at,
        tenant_id, customer_id, version, suite_mode
      FROM orders;
      DROP TABLE orders;
      ALTER TABLE orders_new RENAME TO orders`,
    ],
  },
  {
    version: 9,
    steps: [
      columns('customers', 'last_visit_at TEXT'),
      `CREATE TABLE IF NOT EXISTS gift_cards (
        id TEXT PRIMARY KEY,
        code TEXT NOT NULL UNIQUE,
        initial_value REAL NOT NULL,
        balance REAL NOT NULL,
        currency TEXT NOT NULL DEFAULT 'EUR',
        issued_at TEXT NOT NULL DEFAULT (datetime('now')),
        expires_at TEXT,
        issued_to_customer_id TEXT REFERENCES customers (id) ON DELETE SET NULL,
        issued_by_staff_id TEXT REFERENCES staff (id) ON DELETE SET NULL,
        issued_receipt_id TEXT REFERENCES receipts (id) ON DELETE SET NULL,
        notes TEXT,
        active INTEGER NOT NULL DEFAULT 1,
        tenant_id TEXT NOT NULL DEFAULT 'default'
      );
      CREATE INDEX IF NOT EXISTS idx_gift_cards_code ON gift_cards (code);
      CREATE INDEX IF NOT EXISTS idx_gift_cards_active ON gift_cards (active);
      CREATE TABLE IF NOT EXISTS gift_card_redemptions (
        id TEXT PRIMARY KEY,
        gift_card_id TEXT NOT NULL REFERENCES gift_cards (id) ON DELETE CASCADE,
        order_id TEXT REFERENCES orders (id) ON DELETE SET NULL,
        receipt_id TEXT REFERENCES receipts (id) ON DELETE SET NULL,
        amount REAL NOT NULL,
        balance_after REAL NOT NULL,
        staff_id TEXT REFERENCES staff (id) ON DELETE SET NULL,
        created_at TEXT NOT NULL DEFAULT (datetime('now'))
      );
      CREATE INDEX IF NOT EXISTS idx_gc_redemptions_card ON gift_card_redemptions (gift_card_id)`,
      defaultSettings(9),
    ],
  },
  {
    version: 10,
    steps: [
      columns('products', 'sold_by_weight INTEGER NOT NULL DEFAULT 0', "weight_unit TEXT DEFAULT 'kg'"),
      `CREATE TABLE IF NOT EXISTS product_variants (
        id TEXT PRIMARY KEY,
        product_id TEXT NOT NULL REFERENCES products (id) ON DELETE CASCADE,
        name TEXT NOT NULL,
        price_modifier REAL NOT NULL DEFAULT 0,
        price REAL,
        barcode TEXT,
        sku TEXT,
        stock_qty REAL DEFAULT NULL,
        axis1_name TEXT,
        axis1_value TEXT,
        axis2_name TEXT,
        axis2_value TEXT,
        active INTEGER NOT NULL DEFAULT 1,
        sort_order INTEGER NOT NULL DEFAULT 0,
        created_at TEXT NOT NULL DEFAULT (datetime('now'))
      );
      CREATE INDEX IF NOT EXISTS idx_product_variants_product ON product_variants (product_id);
      CREATE INDEX IF NOT EXISTS idx_product_variants_barcode ON product_variants (barcode);
      CREATE TABLE IF NOT EXISTS invoice_counters (
        year INTEGER PRIMARY KEY,
        counter INTEGER NOT NULL DEFAULT 0,
        updated_at TEXT NOT NULL DEFAULT (datetime('now'))
      );
      CREATE TABLE IF NOT EXISTS invoices (
        id TEXT PRIMARY KEY,
        invoice_number INTEGER NOT NULL,
        invoice_year INTEGER NOT NULL,
        receipt_id TEXT REFERENCES receipts (id) ON DELETE SET NULL,
        customer_id TEXT REFERENCES customers (id) ON DELETE SET NULL,
        customer_name TEXT NOT NULL,
        customer_vat TEXT,
        customer_address TEXT,
        customer_email TEXT,
        customer_sdi_code TEXT,
        customer_pec TEXT,
        subtotal REAL NOT NULL DEFAULT 0,
        vat_total REAL NOT NULL DEFAULT 0,
        total REAL NOT NULL,
        vat_breakdown TEXT,
        items_snapshot TEXT,
        notes TEXT,
        sdi_status TEXT NOT NULL DEFAULT 'manual'
          CHECK (sdi_status IN ('manual', 'submitted', 'accepted', 'rejected')),
        sdi_xml TEXT,
        staff_id TEXT REFERENCES staff (id) ON DELETE SET NULL,
        tenant_id TEXT NOT NULL DEFAULT 'default',
        created_at TEXT NOT NULL DEFAULT (datetime('now'))
      );
      CREATE INDEX IF NOT EXISTS idx_invoices_year_number ON invoices (invoice_year, invoice_number);
      CREATE INDEX IF NOT EXISTS idx_invoices_receipt ON invoices (receipt_id);
      CREATE INDEX IF NOT EXISTS idx_invoices_customer ON invoices (customer_id)`,
      columns(
        'order_items',
        'variant_id TEXT REFERENCES product_variants (id) ON DELETE SET NULL',
        'variant_name TEXT',
      ),
    ],
  },
  {
    version: 11,
    steps: [
      `CREATE TABLE IF NOT EXISTS services (
        id TEXT PRIMARY KEY,
        name TEXT NOT NULL,
        duration_minutes INTEGER NOT NULL DEFAULT 30,
        price REAL NOT NULL DEFAULT 0,
        color TEXT NOT NULL DEFAULT '#3b82f6',
        description TEXT,
        active INTEGER NOT NULL DEFAULT 1,
        bookable_online INTEGER NOT NULL DEFAULT 1,
        sort_order INTEGER NOT NULL DEFAULT 0,
        tenant_id TEXT NOT NULL DEFAULT 'default',
        created_at TEXT NOT NULL DEFAULT (datetime('now'))
      );
      CREATE TABLE IF NOT EXISTS appointments (
        id TEXT PRIMARY KEY,
        customer_id TEXT REFERENCES customers (id) ON DELETE SET NULL,
        customer_name TEXT NOT NULL,
        customer_phone TEXT,
        customer_email TEXT,
        service_id TEXT REFERENCES services (id) ON DELETE SET NULL,
        service_name TEXT NOT NULL,
        staff_id TEXT REFERENCES staff (id) ON DELETE SET NULL,
        start_at TEXT NOT NULL,
        end_at TEXT NOT NULL,
        status TEXT NOT NULL DEFAULT 'scheduled'
          CHECK (status IN ('scheduled', 'confirmed', 'completed', 'cancelled', 'no_show')),
        notes TEXT,
        source TEXT NOT NULL DEFAULT 'manual' CHECK (source IN ('manual', 'online', 'phone', 'walk_in')),
        tenant_id TEXT NOT NULL DEFAULT 'default',
        created_at TEXT NOT NULL DEFAULT (datetime('now')),
        updated_at TEXT NOT NULL DEFAULT (datetime('now'))
      );
      CREATE INDEX IF NOT EXISTS idx_appointments_start ON appointments (start_at);
      CREATE INDEX IF NOT EXISTS idx_appointments_staff_start ON appointments (staff_id, start_at);
      CREATE INDEX IF NOT EXISTS idx_appointments_status ON appointments (status)`,
    ],
  },
  {
    version: 12,
    steps: [
      columns(
        'receipts',
        'cloud_token TEXT',
        'cloud_url TEXT',
        "cloud_status TEXT NOT NULL DEFAULT 'pending' CHECK (cloud_status IN ('pending', 'uploaded', 'failed', 'disabled'))",
        'cloud_attempts INTEGER NOT NULL DEFAULT 0',
        'cloud_uploaded_at TEXT',
      ),
      `CREATE INDEX IF NOT EXISTS idx_receipts_cloud_pending ON receipts (cloud_status)
        WHERE cloud_status = 'pending'`,
    ],
  },
  {
    version: 13,
    steps: [
      columns('staff', 'cashier_code TEXT'),
      `CREATE UNIQUE INDEX IF NOT EXISTS idx_staff_cashier_code ON staff (cashier_code)
        WHERE cashier_code IS NOT NULL`,
    ],
  },
  {
    version: 14,
    steps: [
      columns('activity_log', 'cloud_pushed_at TEXT'),
      `CREATE INDEX IF NOT EXISTS idx_activity_cloud_pending ON activity_log (cloud_pushed_at)
        WHERE cloud_pushed_at IS NULL`,
    ],
  },
  {
    version: 15,
    steps: [
      columns('receipts', 'ticket_random_id INTEGER'),
      `UPDATE receipts SET ticket_random_id = abs(random() % 9000) + 1000 WHERE ticket_random_id IS NULL;
      CREATE INDEX IF NOT EXISTS idx_receipts_ticket_random ON receipts (ticket_random_id)`,
    ],
  },
  {
    version: 16,
    steps: [columns('products', 'price_includes_vat INTEGER NOT NULL DEFAULT 1')],
  },
  {
    version: 17,
    steps: [numberStaffCodes],
  },
  {
    // Staff that early releases put into every new till for demonstration.
    version: 18,
    steps: [
      `UPDATE staff SET active = 0, updated_at = datetime('now')
      WHERE active = 1 AND (
        (name = 'Admin' AND cashier_code = '001')
        OR (name = 'Cameriere' AND cashier_code = '002')
        OR (name = 'Cucina' AND cashier_code = '003')
      )`,
    ],
  },
  {
    // The demonstration menu goes, unless the shop gave a dish a VAT rate of its own.
    version: 19,
    foreignKeys: false,
    steps: [
      `UPDATE products SET active = 0
      WHERE active = 1 AND vat_rate IN (10, 22) AND name IN (
        'Bruschetta al pomodoro', 'Tagliere misto', 'Carpaccio di manzo', 'Spaghetti alla carbonara',
        'Penne all''arrabbiata', 'Risotto ai funghi', 'Tagliatelle al ragù', 'Bistecca ai ferri',
        'Branzino alla griglia', 'Pollo arrosto', 'Margherita', 'Marinara', 'Diavola', '4 Stagioni',
        'Prosciutto e funghi', 'Insalata mista', 'Patate al forno', 'Tiramisù', 'Panna cotta',
        'Acqua naturale 0.5L', 'Acqua frizzante 0.5L', 'Coca Cola 0.33L', 'Birra alla spina 0.4L',
        'Vino rosso (calice)', 'Vino bianco (calice)', 'Caffè espresso', 'Cappuccino', 'Amaro'
      );
      UPDATE categories SET active = 0
      WHERE active = 1
        AND name IN ('Antipasti', 'Primi', 'Secondi', 'Pizze', 'Contorni', 'Dolci', 'Bevande', 'Caffetteria')
        AND NOT EXISTS (SELECT 1 FROM products WHERE category_id = categories.id AND active = 1);
      CREATE TABLE products_v19 (
        id TEXT PRIMARY KEY,
        category_id TEXT REFERENCES categories (id) ON DELETE SET NULL,
        name TEXT NOT NULL,
        description TEXT,
        price REAL NOT NULL DEFAULT 0,
        price_list2 REAL,
        price_list3 REAL,
        vat_rate REAL NOT NULL DEFAULT 10,
        cost REAL DEFAULT 0,
        sku TEXT,
        barcode TEXT,
        image_url TEXT,
        notes TEXT,
        active INTEGER NOT NULL DEFAULT 1,
        sort_order INTEGER NOT NULL DEFAULT 0,
        price_includes_vat INTEGER NOT NULL DEFAULT 1,
        sold_by_weight INTEGER NOT NULL DEFAULT 0,
        weight_unit TEXT DEFAULT 'kg',
        created_at TEXT NOT NULL DEFAULT (datetime('now'))
      );
      INSERT INTO products_v19 (
        id, category_id, name, description, price, price_list2, price_list3, vat_rate, cost, sku, barcode,
        image_url, notes, active, sort_order, price_includes_vat, sold_by_weight, weight_unit, created_at)
      SELECT
        id, category_id, name, description, price, price_list2, price_list3, vat_rate, cost, sku, barcode,
        image_url, notes, active, sort_order, COALESCE(price_includes_vat, 1), COALESCE(sold_by_weight, 0),
        COALESCE(weight_unit, 'kg'), created_at
      FROM products;
      DROP TABLE products;
      ALTER TABLE products_v19 RENAME TO products;
      CREATE INDEX IF NOT EXISTS idx_products_category ON products (category_id);
      CREATE INDEX IF NOT EXISTS idx_products_barcode ON products (barcode);
      CREATE INDEX IF NOT EXISTS idx_products_active ON products (active)`,
    ],
  },
  {
    version: 20,
    steps: [
      `CREATE TABLE IF NOT EXISTS cloud_notifications (
        id TEXT PRIMARY KEY,
        pos_employee_id TEXT NOT NULL,
        type TEXT NOT NULL DEFAULT 'generic',
        title TEXT NOT NULL,
        body TEXT,
        related_id TEXT,
        read_at TEXT,
        created_at TEXT NOT NULL DEFAULT (datetime('now'))
      );
      CREATE INDEX IF NOT EXISTS idx_cloud_notif_emp_unread ON cloud_notifications (pos_employee_id, read_at);
      CREATE TABLE IF NOT EXISTS employee_shifts (
        id TEXT PRIMARY KEY,
        pos_employee_id TEXT NOT NULL,
        start_at TEXT NOT NULL,
        end_at TEXT NOT NULL,
        role TEXT,
        notes TEXT,
        updated_at TEXT NOT NULL DEFAULT (datetime('now'))
      );
      CREATE INDEX IF NOT EXISTS idx_shifts_emp_date ON employee_shifts (pos_employee_id, start_at)`,
      columns('time_clock', 'cloud_pushed_at TEXT'),
      `CREATE INDEX IF NOT EXISTS idx_time_clock_cloud_pending ON time_clock (cloud_pushed_at)
        WHERE cloud_pushed_at IS NULL`,
    ],
  },
]
