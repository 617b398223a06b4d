/*
 * Brings a SQLite database to the schema that the program expects. `runMigrations` compares the
 * highest recorded version with the list and applies what is missing, each version in a write of
 * its own together with the row that records it. `completeSchema` has to come after it: it adds
 * columns and indexes to tables such as `orders` and `receipts`, which it doesn't create itself.
 */
import type Sqlite from 'better-sqlite3'
import { createStore } from '../store'
import { ensureTables } from './tables'
import type { SchemaVersion } from './version'
import { versions01to20 } from './versions-01-20'
import { versions21to50 } from './versions-21-50'
import { versions51to82 } from './versions-51-82'

/**
 * Has to ascend: only the highest applied number is looked at, so after a broken run a lower
 * version placed behind a higher one would be skipped for good.
 */
const schemaVersions: readonly SchemaVersion[] = [...versions01to20, ...versions21to50, ...versions51to82]

interface Options {
  /** Names what the shop never named itself; "fr" when empty. */
  locale?: string
  /** Tests stop here to fill a database of an earlier release. */
  upTo?: number
}

/** Brings a database of any earlier version up to date. A version is applied whole or not at all. */
export function runMigrations(database: Sqlite.Database, { locale, upTo = Infinity }: Options = {}) {
  database.exec(`CREATE TABLE IF NOT EXISTS schema_version (
    version INTEGER PRIMARY KEY,
    applied_at TEXT NOT NULL DEFAULT (datetime('now'))
  )`)
  const current = currentVersion(database)
  // A database at 20 with `upTo` 50 gets the versions 21 to 50; one that is already past `upTo`
  // gets nothing.
  const missing = schemaVersions.filter(({ version }) => version > current && version <= upTo)
  if (missing.length === 0) return

  const store = createStore(database)
  for (const { version, steps, foreignKeys } of missing) {
    // An error leaves the loop: earlier versions stay recorded, and the next run begins again at
    // the one that failed.
    store.write(
      (tx) => {
        for (const step of steps) {
          // `exec` takes several statements in one string, `prepare` just one. `||` and not a
          // default value, so that an empty locale becomes "fr" too.
          if (typeof step === 'string') database.exec(step)
          else step(tx, locale || 'fr')
        }
        tx.prepare('INSERT INTO schema_version (version) VALUES (?)').run(version)
      },
      { foreignKeys },
    )
  }
}

/**
 * 0 when no version is recorded, so that version 1 counts as missing. The table has to exist
 * already.
 */
export const currentVersion = (database: Sqlite.Database) =>
  database.prepare('SELECT COALESCE(MAX(version), 0) FROM schema_version').pluck().get() as number

/** At every start: the tables that stand outside the versions, and what polled lists read. */
export function completeSchema(database: Sqlite.Database) {
  createStore(database).write(ensureTables)
  // After `ensureTables`, which adds `pending_points` to customers. SQLite uses a partial index
  // only for a query whose own WHERE implies the index's condition.
  database.exec(`
    CREATE INDEX IF NOT EXISTS idx_orders_active ON orders (created_at)
      WHERE status IN ('open', 'in-progress', 'ready');
    CREATE INDEX IF NOT EXISTS idx_orders_closed ON orders (COALESCE(closed_at, updated_at, created_at))
      WHERE status = 'closed';
    CREATE INDEX IF NOT EXISTS idx_orders_created ON orders (created_at);
    CREATE INDEX IF NOT EXISTS idx_orders_type ON orders (type, created_at);
    CREATE INDEX IF NOT EXISTS idx_orders_table ON orders (table_id);
    CREATE INDEX IF NOT EXISTS idx_inventory_product ON inventory (product_id);
    CREATE INDEX IF NOT EXISTS idx_receipts_voided ON receipts (created_at) WHERE voided = 1;
    CREATE INDEX IF NOT EXISTS idx_receipts_number ON receipts (receipt_number);
    CREATE INDEX IF NOT EXISTS idx_fdm_events_number ON fdm_events (pos_ticket_no);
    CREATE INDEX IF NOT EXISTS idx_receipts_points ON receipts (cloud_status)
      WHERE loyalty_customer_id IS NOT NULL;
    CREATE INDEX IF NOT EXISTS idx_receipts_resting ON receipts (created_at) WHERE cloud_status = 'failed';
    CREATE INDEX IF NOT EXISTS idx_activity_refunds ON activity_log (entity_id) WHERE action = 'receipt.refund';
    CREATE INDEX IF NOT EXISTS idx_activity_tables ON activity_log (entity_id) WHERE action = 'tables.delete';
    CREATE INDEX IF NOT EXISTS idx_activity_waiting ON activity_log (cloud_pushed_at, created_at, id)
      WHERE cloud_pushed_at IS NULL;
    CREATE INDEX IF NOT EXISTS idx_customers_waiting ON customers (id) WHERE pending_push = 1;
    CREATE INDEX IF NOT EXISTS idx_customers_points ON customers (id) WHERE pending_points = 1;
    CREATE INDEX IF NOT EXISTS idx_cancellations_waiting ON cancellation_outbox (created_at) WHERE sent = 0`)
}
