/*
 * Creates the tables for the price lists, the chain of receipts and the log, and reads and writes
 * single values in a small key-value table. ensureIntegrityTables has to run before the two value
 * functions, which expect integrity_kv to exist.
 */
import type { Db, Tx } from '@zoltpos/local-db/store'

/**
 * IF NOT EXISTS leaves a table that is already there as it is: a column added here doesn't reach
 * it. The CHECK holds the chain state to one row.
 */
const TABLES = [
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
]

/** Before any other work on them; these tables stand outside the schema versions. */
export function ensureIntegrityTables(tx: Tx) {
  for (const table of TABLES) tx.prepare(table).run()
}

type Key = 'had_trusted' | 'pinned_key' | 'log_sent_id'

/**
 * A key that was never set and one stored as NULL both give null.
 */
export const integrityValue = (db: Db, key: Key): string | null =>
  db.prepare<{ v: string | null }>('SELECT v FROM integrity_kv WHERE k = ?').get(key)?.v ?? null

/**
 * Replaces the value if the key exists.
 */
export function setIntegrityValue(tx: Tx, key: Key, value: string) {
  tx.prepare('INSERT INTO integrity_kv (k, v) VALUES (?, ?) ON CONFLICT(k) DO UPDATE SET v = excluded.v').run(
    key,
    value,
  )
}
