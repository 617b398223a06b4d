/*
 * Lists the database changes for versions 51 to 82 as data, each entry pairing a version number
 * with its ordered steps. A step is SQL text, a `columns` call that names a table and its new
 * columns, or a function such as `ensureZTables`. Several entries also fill the new columns from
 * rows already stored, so old receipts, orders and rooms fit the code that reads them. From 66 on,
 * triggers guard signed fiscal events: a later step that deletes from `fdm_events` is aborted, and
 * so is an update, unless it fills an empty `receipt_id` and leaves the compared columns alone.
 */
import { ensureGiftHoldTables, ensureOrderRemovedItemsTable, ensureZTables } from './tables'
import { columns, type SchemaVersion } from './version'
import { fetchWholeCatalogue } from './versions-21-50'

/**
 * Numbers rise but 77 is absent, so a version can't be worked out from its index. Within an entry,
 * columns come before the SQL that fills or indexes them, as in 53 to 56; the other way round,
 * that SQL fails on an unknown column. Version 53 sizes rooms from their active tables: a furthest
 * right edge of 1055 gives 60 + 1055 = 1115, divided by 10.0 is 111.5, rounded up to 112, so 1120.
 * A room without active tables gets 60, which MAX lifts to 1000. Version 55 sums unvoided
 * receipts, so orders already paid don't start at zero.
 */
export const versions51to82: readonly SchemaVersion[] = [
  {
    version: 51,
    steps: [
      `CREATE TABLE IF NOT EXISTS receipt_payments (
        id TEXT PRIMARY KEY,
        receipt_id TEXT NOT NULL REFERENCES receipts (id) ON DELETE CASCADE,
        media TEXT NOT NULL,
        amount REAL NOT NULL DEFAULT 0,
        is_change INTEGER NOT NULL DEFAULT 0,
        label TEXT,
        qty INTEGER,
        created_at TEXT NOT NULL DEFAULT (datetime('now'))
      );
      CREATE INDEX IF NOT EXISTS idx_receipt_payments_receipt ON receipt_payments (receipt_id);
      CREATE INDEX IF NOT EXISTS idx_receipt_payments_media ON receipt_payments (media, created_at)`,
      columns('receipts', 'lottery_code TEXT'),
      columns('day_closures', 'media_breakdown TEXT'),
      columns('orders', 'prepaid_lines TEXT'),
    ],
  },
  {
    version: 52,
    steps: [
      columns('receipts', 'loyalty_before INTEGER', 'loyalty_after INTEGER'),
      columns('orders', 'loyalty_redeemed INTEGER NOT NULL DEFAULT 0'),
    ],
  },
  {
    version: 53,
    steps: [
      columns('rooms', 'width_cm INTEGER NOT NULL DEFAULT 1000', 'height_cm INTEGER NOT NULL DEFAULT 700'),
      columns('tables', 'rotation INTEGER NOT NULL DEFAULT 0', 'shape_cloud TEXT'),
      `UPDATE tables SET shape_cloud = CASE shape WHEN 'circle' THEN 'round' ELSE 'rect' END
      WHERE COALESCE(shape_cloud, '') = '';
      UPDATE rooms SET
        width_cm = MAX(1000, 10 * CAST(ceil((60 + COALESCE(
          (SELECT MAX(x + width) FROM tables WHERE room_id = rooms.id AND active = 1), 0)) / 10.0) AS INTEGER)),
        height_cm = MAX(700, 10 * CAST(ceil((60 + COALESCE(
          (SELECT MAX(y + height) FROM tables WHERE room_id = rooms.id AND active = 1), 0)) / 10.0) AS INTEGER))`,
    ],
  },
  {
    version: 54,
    steps: [
      columns('receipts', 'closed_z_at TEXT'),
      'CREATE INDEX IF NOT EXISTS idx_receipts_closed_z ON receipts (closed_z_at)',
    ],
  },
  {
    version: 55,
    steps: [
      columns('receipts', 'split_lines TEXT', 'split_mode TEXT'),
      columns(
        'orders',
        'paid_amount REAL NOT NULL DEFAULT 0',
        'split_people INTEGER',
        'split_paid_slices INTEGER NOT NULL DEFAULT 0',
        'inventory_applied INTEGER NOT NULL DEFAULT 0',
        'inventory_applied_lines TEXT',
      ),
      columns('cash_movements', 'closed_z_at TEXT'),
      `CREATE INDEX IF NOT EXISTS idx_receipts_order ON receipts (order_id);
      UPDATE orders SET paid_amount = COALESCE(
        (SELECT SUM(total) FROM receipts WHERE order_id = orders.id AND COALESCE(voided, 0) = 0), 0);
      UPDATE orders SET inventory_applied = 1
      WHERE EXISTS (SELECT 1 FROM receipts WHERE order_id = orders.id AND COALESCE(voided, 0) = 0)`,
    ],
  },
  {
    // Voids of receipts that the cloud already has are sent after them.
    version: 56,
    steps: [
      columns('receipts', 'cloud_void_status TEXT'),
      `UPDATE receipts SET cloud_void_status = 'pending'
      WHERE voided = 1 AND cloud_status = 'uploaded' AND cloud_void_status IS NULL`,
    ],
  },
  {
    version: 57,
    steps: [
      `CREATE TABLE IF NOT EXISTS order_item_deletions (
        item_id TEXT PRIMARY KEY,
        order_id TEXT NOT NULL,
        deleted_at TEXT NOT NULL DEFAULT (datetime('now'))
      );
      CREATE INDEX IF NOT EXISTS idx_oid_order ON order_item_deletions (order_id);
      CREATE INDEX IF NOT EXISTS idx_oid_at ON order_item_deletions (deleted_at);
      CREATE TABLE IF NOT EXISTS cloud_injected_orders (
        id TEXT PRIMARY KEY,
        injected_at TEXT NOT NULL DEFAULT (datetime('now'))
      )`,
    ],
  },
  {
    version: 58,
    steps: [columns('customers', 'receipt_pref TEXT')],
  },
  {
    version: 59,
    steps: [columns('time_clock', 'external_source TEXT')],
  },
  {
    version: 60,
    steps: [
      columns(
        'receipts',
        'loyalty_customer_id TEXT',
        'loyalty_earned INTEGER NOT NULL DEFAULT 0',
        'loyalty_visit INTEGER NOT NULL DEFAULT 0',
        'void_applied INTEGER NOT NULL DEFAULT 0',
      ),
      columns('order_items', 'variant_stock_taken REAL NOT NULL DEFAULT 0'),
      columns('orders', 'peer_paid_amount REAL NOT NULL DEFAULT 0', 'peer_paid_qty TEXT'),
      `CREATE TABLE IF NOT EXISTS pin_attempts (
        key TEXT PRIMARY KEY,
        failures INTEGER NOT NULL DEFAULT 0,
        next_try_at INTEGER NOT NULL DEFAULT 0,
        locked_until INTEGER NOT NULL DEFAULT 0
      );
      UPDATE receipts SET void_applied = 1 WHERE voided = 1`,
    ],
  },
  {
    // A till with a real fiscal printer must not stay on the simulator.
    version: 61,
    steps: [
      `UPDATE settings SET value = 'production', updated_at = datetime('now')
      WHERE key = 'rt.mode' AND value = 'simulator' AND EXISTS (
        SELECT 1 FROM settings WHERE key = 'rt.protocol' AND value NOT IN ('', 'simulator'))`,
    ],
  },
  {
    version: 62,
    steps: [
      columns('staff', 'insz TEXT'),
      `CREATE TABLE IF NOT EXISTS fdm_events (
        id TEXT PRIMARY KEY,
        operation TEXT NOT NULL,
        event_label TEXT NOT NULL,
        pos_ticket_no INTEGER NOT NULL,
        pos_id TEXT NOT NULL,
        terminal_id TEXT NOT NULL,
        pos_date_time TEXT NOT NULL,
        booking_date TEXT NOT NULL,
        booking_period_id TEXT NOT NULL,
        employee_id TEXT NOT NULL,
        staff_id TEXT,
        fdm_id TEXT NOT NULL,
        fdm_date_time TEXT NOT NULL,
        event_counter INTEGER NOT NULL,
        total_counter INTEGER NOT NULL,
        short_signature TEXT,
        amount REAL NOT NULL DEFAULT 0,
        order_id TEXT,
        receipt_id TEXT,
        ref_event_id TEXT,
        training INTEGER NOT NULL DEFAULT 0,
        simulated INTEGER NOT NULL DEFAULT 0,
        input TEXT NOT NULL,
        result TEXT NOT NULL,
        created_at TEXT NOT NULL DEFAULT (datetime('now'))
      );
      CREATE INDEX IF NOT EXISTS idx_fdm_events_booking ON fdm_events (booking_date, training);
      CREATE INDEX IF NOT EXISTS idx_fdm_events_receipt ON fdm_events (receipt_id);
      CREATE INDEX IF NOT EXISTS idx_fdm_events_order ON fdm_events (order_id);
      CREATE TABLE IF NOT EXISTS fdm_order_lines (
        order_id TEXT NOT NULL,
        line_key TEXT NOT NULL,
        product_id TEXT,
        name TEXT NOT NULL,
        department_id TEXT,
        department_name TEXT,
        unit_price REAL NOT NULL,
        vat_rate REAL NOT NULL,
        qty REAL NOT NULL,
        PRIMARY KEY (order_id, line_key)
      );
      CREATE TABLE IF NOT EXISTS receipt_payment_corrections (
        id TEXT PRIMARY KEY,
        receipt_id TEXT NOT NULL REFERENCES receipts (id) ON DELETE CASCADE,
        before_json TEXT NOT NULL,
        after_json TEXT NOT NULL,
        staff_id TEXT,
        cloud_status TEXT NOT NULL DEFAULT 'pending',
        created_at TEXT NOT NULL DEFAULT (datetime('now'))
      );
      CREATE INDEX IF NOT EXISTS idx_rpc_pending ON receipt_payment_corrections (cloud_status)`,
    ],
  },
  {
    version: 63,
    steps: [
      `CREATE TABLE IF NOT EXISTS remote_print_jobs (
        job_id TEXT PRIMARY KEY,
        state TEXT NOT NULL DEFAULT 'printing',
        ok INTEGER,
        err TEXT,
        printed_at TEXT NOT NULL DEFAULT (datetime('now')),
        acked_at TEXT
      );
      CREATE INDEX IF NOT EXISTS idx_remote_print_jobs_printed ON remote_print_jobs (printed_at)`,
    ],
  },
  {
    version: 64,
    steps: [
      columns(
        'time_clock',
        'break_minutes INTEGER NOT NULL DEFAULT 0',
        'on_break_since TEXT',
        'push_rev INTEGER NOT NULL DEFAULT 0',
        'fdm_in_signed INTEGER NOT NULL DEFAULT 1',
        'fdm_out_signed INTEGER NOT NULL DEFAULT 1',
      ),
    ],
  },
  {
    version: 65,
    steps: [columns('products', 'supply_shortage TEXT'), fetchWholeCatalogue],
  },
  {
    // What the Belgian fiscal module signed can be corrected by a refund, never by changing the record.
    version: 66,
    steps: [
      columns('receipts', 'training INTEGER NOT NULL DEFAULT 0'),
      `CREATE INDEX IF NOT EXISTS idx_fdm_events_period ON fdm_events (booking_period_id);
      CREATE TRIGGER IF NOT EXISTS fdm_events_no_delete BEFORE DELETE ON fdm_events
      BEGIN
        SELECT RAISE(ABORT, 'fdm_events is append-only');
      END;
      CREATE TRIGGER IF NOT EXISTS fdm_events_no_update BEFORE UPDATE ON fdm_events
      WHEN NOT (
        OLD.receipt_id IS NULL AND NEW.receipt_id IS NOT NULL
        AND NEW.id IS OLD.id AND NEW.operation IS OLD.operation
        AND NEW.input IS OLD.input AND NEW.result IS OLD.result
        AND NEW.pos_ticket_no IS OLD.pos_ticket_no AND NEW.total_counter IS OLD.total_counter
        AND NEW.amount IS OLD.amount AND NEW.training IS OLD.training
        AND NEW.simulated IS OLD.simulated AND NEW.booking_period_id IS OLD.booking_period_id
      )
      BEGIN
        SELECT RAISE(ABORT, 'fdm_events is append-only');
      END;
      CREATE TRIGGER IF NOT EXISTS receipts_fdm_no_void BEFORE UPDATE OF voided ON receipts
      WHEN NEW.voided = 1 AND COALESCE(OLD.voided, 0) = 0 AND EXISTS (
        SELECT 1 FROM fdm_events WHERE receipt_id = OLD.id AND operation = 'SALE' AND simulated = 0)
      BEGIN
        SELECT RAISE(ABORT, 'FDM_USE_REFUND');
      END;
      CREATE TRIGGER IF NOT EXISTS receipts_fdm_no_edit
      BEFORE UPDATE OF total, receipt_number, split_lines ON receipts
      WHEN (
        NEW.total IS NOT OLD.total OR NEW.receipt_number IS NOT OLD.receipt_number
        OR NEW.split_lines IS NOT OLD.split_lines
      ) AND EXISTS (SELECT 1 FROM fdm_events WHERE receipt_id = OLD.id AND simulated = 0)
      BEGIN
        SELECT RAISE(ABORT, 'fdm receipt is read-only');
      END`,
    ],
  },
  {
    version: 67,
    steps: [
      columns('products', 'vat_out_of_scope INTEGER NOT NULL DEFAULT 0'),
      columns('order_items', 'combo_id TEXT'),
    ],
  },
  {
    version: 68,
    steps: [
      columns('products', 'vat_rate_takeaway REAL'),
      `CREATE TABLE IF NOT EXISTS fdm_events_cloud (
        event_id TEXT PRIMARY KEY,
        sent_at TEXT NOT NULL DEFAULT (datetime('now'))
      )`,
    ],
  },
  {
    version: 69,
    steps: [columns('combos', 'name_translations TEXT'), columns('combo_items', 'section TEXT')],
  },
  {
    version: 70,
    steps: [columns('promotions', 'name_translations TEXT'), columns('order_items', 'gift_card_code TEXT')],
  },
  {
    version: 71,
    steps: [columns('orders', 'origin_device TEXT'), columns('order_items', 'origin_device TEXT')],
  },
  {
    version: 72,
    steps: [
      columns('combo_items', 'menu_price REAL'),
      columns('combos', 'sku TEXT', 'category_id TEXT'),
      columns('fdm_order_lines', 'unit_discount REAL NOT NULL DEFAULT 0', 'discount_pct REAL'),
      `CREATE TABLE IF NOT EXISTS order_corrections (
        id TEXT PRIMARY KEY,
        order_id TEXT NOT NULL,
        product_id TEXT,
        product_name TEXT NOT NULL,
        combo_id TEXT,
        unit_price REAL NOT NULL,
        vat_rate REAL NOT NULL,
        qty REAL NOT NULL,
        staff_id TEXT,
        created_at TEXT NOT NULL DEFAULT (datetime('now'))
      );
      CREATE INDEX IF NOT EXISTS idx_order_corrections_order ON order_corrections (order_id)`,
    ],
  },
  {
    version: 73,
    steps: [
      `CREATE TABLE IF NOT EXISTS fdm_terminal_events (
        id TEXT PRIMARY KEY,
        operation TEXT NOT NULL,
        event_label TEXT NOT NULL,
        pos_id TEXT NOT NULL,
        terminal_id TEXT NOT NULL,
        pos_date_time TEXT NOT NULL,
        booking_date TEXT NOT NULL,
        booking_period_id TEXT NOT NULL,
        employee_id TEXT NOT NULL,
        fdm_id TEXT NOT NULL,
        fdm_date_time TEXT NOT NULL,
        total_counter INTEGER NOT NULL,
        amount REAL NOT NULL DEFAULT 0,
        training INTEGER NOT NULL DEFAULT 0,
        input TEXT NOT NULL,
        result TEXT NOT NULL,
        source TEXT NOT NULL,
        reported_report_no INTEGER,
        received_at TEXT NOT NULL DEFAULT (datetime('now'))
      );
      CREATE INDEX IF NOT EXISTS idx_fdm_terminal_events_period
        ON fdm_terminal_events (booking_period_id, reported_report_no);
      CREATE INDEX IF NOT EXISTS idx_fdm_terminal_events_date
        ON fdm_terminal_events (booking_date, reported_report_no)`,
    ],
  },
  {
    version: 74,
    steps: [
      `CREATE TABLE IF NOT EXISTS fdm_report_notes (
        event_id TEXT PRIMARY KEY,
        supplementary INTEGER NOT NULL DEFAULT 0,
        missing TEXT NOT NULL DEFAULT '[]',
        created_at TEXT NOT NULL DEFAULT (datetime('now'))
      );
      CREATE INDEX IF NOT EXISTS idx_fdm_terminal_events_terminal
        ON fdm_terminal_events (terminal_id, fdm_date_time)`,
    ],
  },
  {
    version: 75,
    steps: [
      columns('fdm_order_lines', 'order_unit_discount REAL NOT NULL DEFAULT 0', 'order_discount_pct REAL'),
    ],
  },
  {
    version: 76,
    steps: [ensureZTables],
  },
  {
    version: 78,
    steps: [ensureGiftHoldTables],
  },
  {
    version: 79,
    steps: [ensureOrderRemovedItemsTable],
  },
  {
    version: 80,
    steps: [columns('products', 'meal_voucher_eligible INTEGER NOT NULL DEFAULT 1')],
  },
  {
    version: 81,
    steps: [columns('cash_movements', 'training INTEGER NOT NULL DEFAULT 0')],
  },
  {
    version: 82,
    steps: [fetchWholeCatalogue],
  },
]
