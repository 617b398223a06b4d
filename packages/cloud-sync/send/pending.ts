import type { Db } from '@zoltpos/local-db/store'
import { localComboChanges } from '../catalogue/combos'
import { UNSENT_PERIOD } from '../people/timeclock'
import { UNTOLD_VOID } from '../receipts/receipt-voids'
import { getFloorDirty } from '../shop/floor'

const count = (sql: string) => (db: Db) => db.prepare<{ n: number }>(sql).get()?.n ?? 0

const WAITING = {
  // Each half has an index of its own; asked for together, every receipt ever made would be read.
  receipts: (db) =>
    count("SELECT COUNT(*) AS n FROM receipts WHERE cloud_status = 'pending'")(db) +
    count("SELECT COUNT(*) AS n FROM receipts WHERE cloud_status = 'failed'")(db),
  voids: count(`SELECT COUNT(*) AS n FROM receipts WHERE ${UNTOLD_VOID}`),
  catalog: count('SELECT COUNT(*) AS n FROM catalog_outbox'),
  emails: count('SELECT COUNT(*) AS n FROM email_outbox'),
  cancellations: count('SELECT COUNT(*) AS n FROM cancellation_outbox WHERE sent = 0'),
  activity: count('SELECT COUNT(*) AS n FROM activity_log WHERE cloud_pushed_at IS NULL'),
  timeclock: count(`SELECT COUNT(*) AS n FROM time_clock WHERE ${UNSENT_PERIOD}`),
  customers: count('SELECT COUNT(*) AS n FROM customers WHERE pending_push = 1'),
  combos: (db) => localComboChanges(db).total,
  closures: count('SELECT COUNT(*) AS n FROM closure_outbox'),
  loyalty: count('SELECT COUNT(*) AS n FROM loyalty_outbox'),
  floor: (db) => Number(getFloorDirty(db) !== null),
  paymentCorrections: count(
    "SELECT COUNT(*) AS n FROM receipt_payment_corrections WHERE cloud_status = 'pending'",
  ),
  fdmJournal: count('SELECT COUNT(*) AS n FROM fdm_events_waiting'),
  giftCards: (db) =>
    guarded(db, count('SELECT COUNT(*) AS n FROM giftcard_refund_outbox')) +
    guarded(db, count('SELECT COUNT(*) AS n FROM giftcard_hold_outbox')),
} satisfies Record<string, (db: Db) => number>

/** What still waits for the back office, by queue. */
export type OutboundPending = Record<keyof typeof WAITING | 'total', number>

/** Some queues get their table with their first row. */
function guarded(db: Db, counted: (db: Db) => number): number {
  try {
    return counted(db)
  } catch {
    return 0
  }
}

export function getOutboundPending(db: Db): OutboundPending {
  const counts = Object.fromEntries(
    Object.entries(WAITING).map(([queue, counted]) => [queue, guarded(db, counted)]),
  ) as Omit<OutboundPending, 'total'>
  return { ...counts, total: Object.values(counts).reduce((sum, n) => sum + n, 0) }
}
