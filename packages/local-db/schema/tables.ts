import type { Tx } from '../store'
import { ensureRevisions, ensureTrigger } from './revisions'
import { markPractised, markUntoldPoints } from './until-1.3/bring-over'
import { markNamedCredits } from './until-1.3/named-credits'
import { addMissingColumns } from './version'

/**
 * At every start, after the versions: what stands outside them, so that nobody has to ask whether a table is there.
 * Running it again changes nothing.
 */
export function ensureTables(tx: Tx) {
  ensureZTables(tx)
  ensureGiftHoldTables(tx)
  ensureOrderRemovedItemsTable(tx)
  ensureVariantTables(tx)
  ensureJournalQueue(tx)
  addMissingColumns(tx, 'order_items', [
    'bottles TEXT',
    'credit_note TEXT',
    'ordered_as TEXT',
    'station TEXT',
  ])
  // Before other tills would hear of it as a change.
  markNamedCredits(tx)
  ensureRevisions(tx)
  const notesUnsent = tx.prepare("SELECT 1 FROM sqlite_master WHERE name = 'points_unsent'").get()
  for (const sql of TABLES) tx.prepare(sql).run()
  if (!notesUnsent) markUntoldPoints(tx)
  ensureTrigger(
    tx,
    'removed_article',
    `AFTER DELETE ON order_items WHEN OLD.ordered_as IS NOT NULL BEGIN
       INSERT OR REPLACE INTO removed_articles (order_id, article, ordered_as)
       VALUES (OLD.order_id, COALESCE(OLD.product_id, OLD.combo_id, OLD.ordered_as ->> '$.id'), OLD.ordered_as);
     END`,
  )
  // Tables that a till already has lack them.
  if (addMissingColumns(tx, 'orders', ['training INTEGER NOT NULL DEFAULT 0'])) markPractised(tx)
  // `unknown_customer`: whom another till put on it, and this one hasn't heard of yet.
  addMissingColumns(tx, 'orders', ['settled TEXT', 'unknown_customer TEXT'])
  addMissingColumns(tx, 'receipts', ['settled TEXT', 'payment_id TEXT', 'split_people INTEGER'])
  addMissingColumns(tx, 'holds', ['order_id TEXT'])
  // What had paid the money that goes back in cash.
  addMissingColumns(tx, 'cash_movements', ['paid_with TEXT'])
  tx.prepare('CREATE INDEX IF NOT EXISTS idx_holds_order ON holds (order_id, created_at)').run()
  addMissingColumns(tx, 'phone_devices', ['hardware_id TEXT'])
  addMissingColumns(tx, 'kitchen_undelivered', [
    "back TEXT NOT NULL DEFAULT '[]'",
    "done TEXT NOT NULL DEFAULT '[]'",
    "unread TEXT NOT NULL DEFAULT '[]'",
  ])
  addMissingColumns(tx, 'kitchen_printing', ['is_change INTEGER NOT NULL DEFAULT 0', 'paper TEXT'])
  addMissingColumns(tx, 'peer_receipts', [
    'settled TEXT',
    'split_people INTEGER',
    'refund_of TEXT',
    'visitor TEXT',
  ])
  addMissingColumns(tx, 'pull_parts', ['question INTEGER'])
  // `points`: what a refund gave back of them.
  addMissingColumns(tx, 'receipt_taken', ['order_id TEXT', "points TEXT NOT NULL DEFAULT '[]'"])
  tx.prepare('CREATE INDEX IF NOT EXISTS idx_receipt_taken_order ON receipt_taken (order_id)').run()
  addMissingColumns(tx, 'orders', ['platform TEXT', 'platform_pays REAL NOT NULL DEFAULT 0'])
  // The back office has to hear their balance.
  addMissingColumns(tx, 'customers', ['pending_points INTEGER NOT NULL DEFAULT 0'])
  // Other tills know them by it.
  if (addMissingColumns(tx, 'order_credits', ['id TEXT']))
    tx.prepare('UPDATE order_credits SET id = lower(hex(randomblob(16)))').run()
  tx.prepare('CREATE INDEX IF NOT EXISTS idx_order_credits_id ON order_credits (id)').run()
}

const TABLES = [
  // Sales and orders
  `CREATE TABLE IF NOT EXISTS receipt_pricing (
    receipt_id TEXT PRIMARY KEY REFERENCES receipts (id) ON DELETE CASCADE,
    pricing TEXT NOT NULL
  )`,
  `CREATE TABLE IF NOT EXISTS order_credits (
    order_id TEXT NOT NULL REFERENCES orders (id) ON DELETE CASCADE,
    kind TEXT NOT NULL,
    owner TEXT NOT NULL,
    points INTEGER NOT NULL DEFAULT 0,
    euros REAL NOT NULL
  )`,
  'CREATE INDEX IF NOT EXISTS idx_order_credits_order ON order_credits (order_id)',
  // Until 1.3: what earlier price lists asked, in cents, until when
  `CREATE TABLE IF NOT EXISTS former_prices (
    article TEXT NOT NULL,
    price INTEGER NOT NULL,
    until INTEGER NOT NULL,
    PRIMARY KEY (article, price)
  ) WITHOUT ROWID`,
  // Who the shop was, and since when
  `CREATE TABLE IF NOT EXISTS companies (since INTEGER PRIMARY KEY, company TEXT NOT NULL)`,
  // What was taken off an order, for the fiscal module that has to take it back
  `CREATE TABLE IF NOT EXISTS removed_articles (
    order_id TEXT NOT NULL REFERENCES orders (id) ON DELETE CASCADE,
    article TEXT NOT NULL,
    ordered_as TEXT NOT NULL,
    PRIMARY KEY (order_id, article)
  ) WITHOUT ROWID`,
  // Money that waited on an order, and debits of credit notes, for when the receipt that took them is voided
  `CREATE TABLE IF NOT EXISTS receipt_taken (
    receipt_id TEXT PRIMARY KEY REFERENCES receipts (id) ON DELETE CASCADE,
    payments TEXT NOT NULL,
    debits TEXT NOT NULL
  )`,
  // What was voided, or paid otherwise, after its Z, until the next Z names it
  `CREATE TABLE IF NOT EXISTS late_changes (
    id INTEGER PRIMARY KEY,
    receipt_id TEXT NOT NULL REFERENCES receipts (id) ON DELETE CASCADE,
    kind TEXT NOT NULL,
    total REAL NOT NULL,
    vat TEXT NOT NULL,
    payments TEXT NOT NULL,
    changed_at TEXT NOT NULL,
    closed_z_id TEXT
  )`,
  'CREATE INDEX IF NOT EXISTS idx_late_changes_open ON late_changes (changed_at) WHERE closed_z_id IS NULL',
  `CREATE TABLE IF NOT EXISTS returned_payments (
    id TEXT PRIMARY KEY,
    order_id TEXT NOT NULL REFERENCES orders (id) ON DELETE CASCADE
  )`,
  'CREATE INDEX IF NOT EXISTS idx_returned_payments_order ON returned_payments (order_id)',
  // What deposit vouchers were worth, and the line that has it now
  `CREATE TABLE IF NOT EXISTS deposit_vouchers (
    code TEXT PRIMARY KEY,
    amount REAL NOT NULL,
    item_id TEXT NOT NULL
  )`,
  // Reserved on gift cards, and on no order yet
  'CREATE TABLE IF NOT EXISTS gift_holds_asked (hold_id TEXT PRIMARY KEY)',
  // Receipts that sold gift cards: sent, and not answered yet
  `CREATE TABLE IF NOT EXISTS card_sales_sent (
    receipt_id TEXT PRIMARY KEY REFERENCES receipts (id) ON DELETE CASCADE
  )`,
  `CREATE TABLE IF NOT EXISTS peer_closed_orders (
    order_id TEXT PRIMARY KEY,
    status TEXT NOT NULL,
    closed_at TEXT NOT NULL DEFAULT (datetime('now'))
  )`,
  // What stays of a receipt whose bill was paid at another till, too
  `CREATE TABLE IF NOT EXISTS paid_twice (
    receipt_id TEXT PRIMARY KEY REFERENCES receipts (id) ON DELETE CASCADE,
    stays REAL NOT NULL
  )`,
  // What other tills took for orders that this one has a copy of
  `CREATE TABLE IF NOT EXISTS peer_receipts (
    id TEXT PRIMARY KEY,
    order_id TEXT NOT NULL REFERENCES orders (id) ON DELETE CASCADE,
    total REAL NOT NULL,
    paid_qty TEXT NOT NULL DEFAULT '{}',
    voided INTEGER NOT NULL DEFAULT 0
  )`,
  'CREATE INDEX IF NOT EXISTS idx_peer_receipts_order ON peer_receipts (order_id)',
  // Orders from outside that this till has begun to take in
  `CREATE TABLE IF NOT EXISTS orders_taken_in (
    key TEXT PRIMARY KEY,
    at TEXT NOT NULL DEFAULT (datetime('now'))
  )`,
  `CREATE TABLE IF NOT EXISTS kitchen_undelivered (
    order_id TEXT PRIMARY KEY,
    lost TEXT NOT NULL DEFAULT '[]',
    changes INTEGER NOT NULL DEFAULT 1
  )`,
  // What cooks had read of an order before it was changed, until they are told
  'CREATE TABLE IF NOT EXISTS kitchen_read (order_id TEXT PRIMARY KEY, read TEXT NOT NULL)',
  // Dishes that are off the bill because guests sent them back
  `CREATE TABLE IF NOT EXISTS kitchen_returned (
    order_id TEXT NOT NULL,
    returned TEXT NOT NULL,
    at TEXT NOT NULL DEFAULT (datetime('now'))
  )`,
  'CREATE INDEX IF NOT EXISTS idx_kitchen_returned_order ON kitchen_returned (order_id)',
  // How the first kitchen ticket of an order named it
  `CREATE TABLE IF NOT EXISTS kitchen_named (
    order_id TEXT PRIMARY KEY,
    who TEXT NOT NULL,
    sent TEXT NOT NULL,
    at TEXT NOT NULL DEFAULT (datetime('now'))
  )`,
  // Lines whose kitchen ticket never came out
  `CREATE TABLE IF NOT EXISTS kitchen_unprinted (
    line_id TEXT PRIMARY KEY,
    at TEXT NOT NULL DEFAULT (datetime('now'))
  )`,
  // Paper on its way to a kitchen printer
  `CREATE TABLE IF NOT EXISTS kitchen_printing (
    id TEXT PRIMARY KEY,
    order_id TEXT NOT NULL,
    station TEXT NOT NULL,
    lines TEXT NOT NULL
  )`,
  'CREATE TABLE IF NOT EXISTS intake_entries (key TEXT PRIMARY KEY, entry TEXT NOT NULL)',
  `CREATE TABLE IF NOT EXISTS phone_devices (
    id TEXT PRIMARY KEY,
    token TEXT NOT NULL UNIQUE,
    pair_code TEXT,
    device_name TEXT,
    status TEXT NOT NULL DEFAULT 'pending' CHECK (status IN ('pending', 'approved', 'rejected', 'revoked')),
    created_at TEXT NOT NULL DEFAULT (datetime('now')),
    resolved_at TEXT,
    last_seen_at TEXT,
    hardware_id TEXT
  )`,
  'CREATE INDEX IF NOT EXISTS idx_phone_devices_token ON phone_devices (token)',
  'CREATE INDEX IF NOT EXISTS idx_phone_devices_status ON phone_devices (status)',

  // Acts that can't be undone, while they are under way. Ids are never used twice: a late answer would reach another one.
  `CREATE TABLE IF NOT EXISTS errands (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    kind TEXT NOT NULL,
    subject TEXT NOT NULL,
    asked TEXT NOT NULL,
    trail TEXT,
    told INTEGER NOT NULL DEFAULT 0,
    answer TEXT,
    record TEXT,
    at INTEGER NOT NULL
  )`,
  // What other tills had a Belgian module sign of an order
  `CREATE TABLE IF NOT EXISTS fdm_peer_lines (
    order_id TEXT NOT NULL,
    till TEXT NOT NULL,
    revision INTEGER NOT NULL,
    lines TEXT NOT NULL,
    PRIMARY KEY (order_id, till)
  )`,
  // What was ordered after another till had ended an order is a bill of its own
  'CREATE TABLE IF NOT EXISTS kept_orders (ended_id TEXT PRIMARY KEY, order_id TEXT NOT NULL)',
  // Its ticket number is used, and nobody knows whether the Belgian module has signed it
  `CREATE TABLE IF NOT EXISTS fdm_events_set_aside (
    pos_ticket_no INTEGER NOT NULL,
    operation TEXT NOT NULL,
    pos_date_time TEXT NOT NULL,
    booking_date TEXT NOT NULL,
    input TEXT NOT NULL,
    reason TEXT NOT NULL
  )`,

  // The signed price list and the chain of sales
  'CREATE TABLE IF NOT EXISTS integrity_kv (k TEXT PRIMARY KEY, v TEXT)',
  `CREATE TABLE IF NOT EXISTS integrity_catalog (
    slot TEXT PRIMARY KEY,
    payload TEXT NOT NULL,
    sig TEXT,
    key_id TEXT,
    digest TEXT,
    signed INTEGER NOT NULL DEFAULT 0,
    fetched_at TEXT NOT NULL,
    replaced_at TEXT
  )`,
  `CREATE TABLE IF NOT EXISTS integrity_chain_state (
    id INTEGER PRIMARY KEY CHECK (id = 1),
    chain_id TEXT NOT NULL,
    seq INTEGER NOT NULL,
    last_hash TEXT NOT NULL
  )`,
  `CREATE TABLE IF NOT EXISTS integrity_receipts (
    receipt_id TEXT PRIMARY KEY,
    chain_id TEXT NOT NULL,
    seq INTEGER NOT NULL,
    prev_hash TEXT NOT NULL,
    hash TEXT NOT NULL,
    doc TEXT NOT NULL,
    meta TEXT,
    created_at TEXT NOT NULL DEFAULT (datetime('now'))
  )`,
  `CREATE TABLE IF NOT EXISTS integrity_log (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    uid TEXT NOT NULL,
    at TEXT NOT NULL,
    kind TEXT NOT NULL,
    receipt_id TEXT,
    order_id TEXT,
    staff_id TEXT,
    details TEXT,
    prev_hash TEXT NOT NULL,
    hash TEXT NOT NULL
  )`,

  // What waits for the back office, and what came from it
  `CREATE TABLE IF NOT EXISTS closure_outbox (
    id TEXT PRIMARY KEY,
    payload TEXT NOT NULL,
    attempts INTEGER NOT NULL DEFAULT 0,
    last_error TEXT,
    created_at TEXT NOT NULL DEFAULT (datetime('now'))
  )`,
  `CREATE TABLE IF NOT EXISTS catalog_outbox (
    entity_key TEXT PRIMARY KEY,
    kind TEXT NOT NULL,
    entity_id TEXT NOT NULL,
    payload TEXT,
    attempts INTEGER NOT NULL DEFAULT 0,
    updated_at TEXT NOT NULL
  )`,
  // Which fields of a row that waits to go up were changed here
  'CREATE TABLE IF NOT EXISTS own_edits (name TEXT PRIMARY KEY, since TEXT NOT NULL, fields TEXT NOT NULL)',
  `CREATE TABLE IF NOT EXISTS loyalty_outbox (
    id TEXT PRIMARY KEY,
    customer_id TEXT NOT NULL,
    delta INTEGER NOT NULL,
    reason TEXT,
    attempts INTEGER NOT NULL DEFAULT 0,
    last_error TEXT,
    created_at TEXT NOT NULL DEFAULT (datetime('now'))
  )`,
  // Receipts and adjustments of which the back office can't have heard yet.
  'CREATE TABLE IF NOT EXISTS points_unsent (id TEXT PRIMARY KEY)',
  'CREATE TABLE IF NOT EXISTS loyalty_redeem_map (receipt_id TEXT PRIMARY KEY, order_id TEXT, points INTEGER)',
  'CREATE INDEX IF NOT EXISTS idx_loyalty_redeem_map_order ON loyalty_redeem_map (order_id)',
  `CREATE TABLE IF NOT EXISTS giftcard_refund_outbox (
    request_id TEXT PRIMARY KEY,
    attempts INTEGER NOT NULL DEFAULT 0,
    last_error TEXT,
    created_at TEXT NOT NULL DEFAULT (datetime('now'))
  )`,
  `CREATE TABLE IF NOT EXISTS email_outbox (
    id TEXT PRIMARY KEY,
    receipt_id TEXT,
    to_email TEXT NOT NULL,
    payload TEXT NOT NULL,
    attempts INTEGER NOT NULL DEFAULT 0,
    last_error TEXT,
    created_at TEXT NOT NULL DEFAULT (datetime('now')),
    updated_at TEXT NOT NULL DEFAULT (datetime('now'))
  )`,
  'CREATE TABLE IF NOT EXISTS pull_parts (seq INTEGER PRIMARY KEY, part TEXT NOT NULL)',
  // What the back office is being asked, and the rows that have changed since
  `CREATE TABLE IF NOT EXISTS questions (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    writing INTEGER NOT NULL DEFAULT 0,
    fared INTEGER NOT NULL DEFAULT 0
  )`,
  `CREATE TABLE IF NOT EXISTS changed_since (
    question INTEGER NOT NULL REFERENCES questions (id) ON DELETE CASCADE,
    name TEXT NOT NULL,
    why INTEGER NOT NULL,
    PRIMARY KEY (question, name)
  ) WITHOUT ROWID`,
]

export function ensureZTables(tx: Tx) {
  addMissingColumns(tx, 'receipts', ['closed_z_id TEXT'])
  addMissingColumns(tx, 'cash_movements', ['closed_z_id TEXT'])
  tx.prepare(
    `CREATE TABLE IF NOT EXISTS z_closures (
      id TEXT PRIMARY KEY,
      business_date TEXT NOT NULL,
      source TEXT NOT NULL,
      status TEXT NOT NULL,
      receipt_count INTEGER NOT NULL DEFAULT 0,
      ids_hash TEXT,
      totals_json TEXT,
      error TEXT,
      created_at TEXT NOT NULL DEFAULT (datetime('now', 'localtime')),
      finished_at TEXT
    )`,
  ).run()
  tx.prepare(
    `CREATE UNIQUE INDEX IF NOT EXISTS uq_z_auto_day ON z_closures (business_date)
     WHERE source = 'auto' AND status IN ('running', 'done', 'needs_review')`,
  ).run()
}

export function ensureGiftHoldTables(tx: Tx) {
  addMissingColumns(tx, 'orders', ['gift_holds TEXT'])
  tx.prepare(
    `CREATE TABLE IF NOT EXISTS giftcard_hold_outbox (
      request_id TEXT PRIMARY KEY,
      op TEXT NOT NULL,
      hold_id TEXT NOT NULL,
      code TEXT,
      amount REAL,
      attempts INTEGER NOT NULL DEFAULT 0,
      last_error TEXT,
      created_at TEXT NOT NULL DEFAULT (datetime('now'))
    )`,
  ).run()
}

export function ensureOrderRemovedItemsTable(tx: Tx) {
  tx.prepare(
    `CREATE TABLE IF NOT EXISTS order_removed_items (
      id TEXT PRIMARY KEY,
      order_id TEXT NOT NULL,
      product_id TEXT,
      product_name TEXT NOT NULL,
      qty REAL NOT NULL,
      unit_price REAL NOT NULL,
      staff_id TEXT,
      created_at TEXT NOT NULL DEFAULT (datetime('now'))
    )`,
  ).run()
  tx.prepare(
    'CREATE INDEX IF NOT EXISTS idx_order_removed_items_order ON order_removed_items (order_id)',
  ).run()
}

/** What variants need beyond the schema versions. */
function ensureVariantTables(tx: Tx) {
  addMissingColumns(tx, 'product_variants', [
    "variant_type TEXT NOT NULL DEFAULT 'other'",
    'axis1_name TEXT',
    'axis1_value TEXT',
    'axis2_name TEXT',
    'axis2_value TEXT',
    'sku TEXT',
    'price REAL',
  ])
  tx.prepare(
    'CREATE TABLE IF NOT EXISTS variant_stock_holds (variant_id TEXT PRIMARY KEY, qty REAL NOT NULL DEFAULT 0)',
  ).run()
}

/**
 * The journal of the Belgian module only grows. What of it waits for the back office stands in a table of its own, or
 * each look at it would read years of events.
 */
function ensureJournalQueue(tx: Tx) {
  if (tx.prepare("SELECT 1 FROM sqlite_master WHERE name = 'fdm_events_waiting'").get()) return
  for (const sql of [
    'CREATE TABLE fdm_events_waiting (event_id TEXT PRIMARY KEY)',
    `INSERT INTO fdm_events_waiting
     SELECT id FROM fdm_events WHERE simulated = 0 AND id NOT IN (SELECT event_id FROM fdm_events_cloud)`,
    `CREATE TRIGGER fdm_events_wait AFTER INSERT ON fdm_events WHEN NEW.simulated = 0 BEGIN
       INSERT INTO fdm_events_waiting VALUES (NEW.id);
     END`,
    `CREATE TRIGGER fdm_events_sent AFTER INSERT ON fdm_events_cloud BEGIN
       DELETE FROM fdm_events_waiting WHERE event_id = NEW.event_id;
     END`,
  ]) {
    tx.prepare(sql).run()
  }
}
