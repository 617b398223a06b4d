import { safetyCopyName } from '@zoltpos/local-db/backup/names'
import { noteLost } from '@zoltpos/local-db/given-numbers'
import { reseedMigrationSettings, seedDemoData } from '@zoltpos/local-db/schema/defaults'
import { readSetting } from '@zoltpos/local-db/settings'
import type { Db } from '@zoltpos/local-db/store'
import { messageOf } from '@zoltpos/pos-core/message-of'
import { utcStamp } from '@zoltpos/pos-core/time'
import { arePaymentsWaiting } from '@zoltpos/pos-services/orders/money/money-taken'
import { finishWhatWasSigned } from '@zoltpos/sale-flow/cut-short'
import type { Till } from '@zoltpos/till/till'

export type Pending = Record<string, number>

export interface ResetActs {
  /** Sends everything that waits for the back office and says what is left. */
  drain(): Promise<{ online: boolean; pending: Pending }>
  pending(): Pending
  /** What of it the back office refuses for good. */
  refused(): Pending
  /** Tells the back office that this till's data is gone. */
  retire(): Promise<unknown>
  backup(file: string): Promise<string>
}

// Numbering, fiscal records and the chain of sales outlive a reset; the next Z needs them.
const KEPT_TABLES = new Set(
  (
    'schema_version receipt_counters invoice_counters merchant_tax_profile country_rules fiscal_devices tenants ' +
    'tenant_profiles tenant_modules pos_instances pos_build_versions vertical_templates roles permissions ' +
    'role_permissions feature_flags fdm_events fdm_events_cloud fdm_events_waiting fdm_events_set_aside ' +
    'fdm_terminal_events fdm_report_notes remote_print_jobs integrity_chain_state integrity_log integrity_kv ' +
    'integrity_catalog former_prices companies'
  ).split(' '),
)
const KEPT_SETTINGS = "key = 'receipt_counter' OR key LIKE 'fdm.%' OR key LIKE 'z.%'"

type Refused = { ok: false; reason: string; pending?: Pending }
type Done = { ok: true; backupPath: string | null; cleared: number }

/**
 * Empties the till once everything in it has reached the back office. `letGo`: what never will, as somebody read it and gave
 * it up.
 */
export async function resetLocal(till: Till, acts: ResetActs, letGo?: Pending): Promise<Refused | Done> {
  const { db, log, clock, peers } = till
  try {
    // A sale that only the fiscal device knows of has to reach the back office, too.
    await finishWhatWasSigned(till)
    const drained = await acts.drain().catch(() => ({ online: false, pending: {} }))
    if (!drained.online) return { ok: false, reason: 'offline', pending: waiting(drained.pending) }
    const missing = missed(till, drained.pending, acts, letGo)
    if (missing) return missing

    const backupPath = await acts.backup(safetyCopyName(clock.now())).catch((error) => {
      log.error('[reset-local] backup failed', error)
      return null
    })
    const since = missed(till, acts.pending(), acts, letGo)
    if (since) return since
    // What is given up lives on in the copy alone.
    if (!backupPath && Object.keys(leftIn(till, acts.pending())).length > 0)
      return { ok: false, reason: 'backup_failed' }
    await acts.retire().catch(() => {})

    // A sale may have been written while the back office was told: nothing of it may be lost.
    const late = missed(till, acts.pending(), acts, letGo)
    if (late) return late
    const cleared = emptyTables(till)
    peers.forgetKey()
    try {
      db.checkpoint('truncate')
    } catch {}
    return { ok: true, backupPath, cleared }
  } catch (error) {
    return { ok: false, reason: messageOf(error) || 'reset_failed' }
  }
}

/**
 * "refused": sending it again doesn't help, and it can be let go of. So can what is "unfinished", where a device will never
 * answer again. "other_shop": only under a token of the first shop does it get where it belongs.
 */
function missed(till: Till, pending: Pending, acts: ResetActs, letGo: Pending = {}): Refused | null {
  const isElsewhere = till.cloud.shopFault() === 'other_shop'
  const left = leftIn(till, pending)
  // Every touch of the register adds to it: nobody would ever get the till empty.
  if (isElsewhere) delete left.activity
  const isWithin = (most: Pending) =>
    Object.entries(left).every(([kind, count]) => count <= (most[kind] ?? 0))
  const isRefused = isWithin({ ...acts.refused(), unfinished: Number.POSITIVE_INFINITY })
  if (isRefused && isWithin(letGo)) return null
  const unsent = isElsewhere ? 'other_shop' : 'unsynced'
  const refused = left.unfinished ? 'unfinished' : 'refused'
  return { ok: false, reason: isRefused ? refused : unsent, pending: left }
}

const leftIn = ({ db }: Till, pending: Pending) => waiting({ ...pending, unfinished: unfinished(db) })

/** What was taken or printed, or may have been, and is on no receipt that the back office could get. */
function unfinished(db: Db): number {
  const { errands } = db
    .prepare<{ errands: number }>(
      'SELECT COUNT(*) AS errands FROM errands WHERE record IS NULL AND (trail IS NOT NULL OR answer IS NOT NULL)',
    )
    .get()!
  const bills = db
    .prepare<{ id: string }>("SELECT id FROM orders WHERE status IN ('open', 'in-progress', 'ready')")
    .all()
  return errands + bills.filter(({ id }) => arePaymentsWaiting(db, id)).length
}

const waiting = (pending: Pending): Pending =>
  Object.fromEntries(Object.entries(pending).filter(([key, count]) => key !== 'total' && count > 0))

function emptyTables({ db, clock }: Till): number {
  const tables = db
    .prepare<{ name: string }>(
      "SELECT name FROM sqlite_master WHERE type = 'table' AND name NOT LIKE 'sqlite\\_%' ESCAPE '\\'",
    )
    .all()
    .map(({ name }) => name)
    .filter((name) => !KEPT_TABLES.has(name))
  db.write(
    (tx) => {
      const kept = tx
        .prepare<{ key: string; value: string }>(`SELECT key, value FROM settings WHERE ${KEPT_SETTINGS}`)
        .all()
      const language = readSetting(tx, 'app_language') ?? undefined
      // Names of the schema itself, never of a caller.
      for (const table of tables) tx.prepare(`DELETE FROM "${table}"`).run()
      const restore = tx.prepare('INSERT OR REPLACE INTO settings (key, value) VALUES (?, ?)')
      for (const { key, value } of kept) restore.run(key, value)
      reseedMigrationSettings(tx)
      // It comes back with the safety copy.
      noteLost(tx, utcStamp(clock.now()))
      // Once the shop's staff is back, no start would do it.
      seedDemoData(tx, language)
    },
    { foreignKeys: false },
  )
  return tables.length
}
