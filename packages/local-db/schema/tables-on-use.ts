import type { Tx } from '../store'
import { addMissingColumns } from './version'

// Their owners call these again before their own work; running them again changes nothing.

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
export function ensureVariantTables(tx: Tx) {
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
export function ensureJournalQueue(tx: Tx) {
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

/** Acts that can't be undone, while they are under way. Ids are never used twice: a late answer would reach another one. */
export const ERRANDS = `CREATE TABLE IF NOT EXISTS errands (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  kind TEXT NOT NULL,
  subject TEXT NOT NULL,
  asked TEXT NOT NULL,
  trail TEXT,
  told INTEGER NOT NULL DEFAULT 0,
  answer TEXT,
  record TEXT,
  at INTEGER NOT NULL
)`
