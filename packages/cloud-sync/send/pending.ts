import type { Db } from '@zoltpos/local-db/store'
import { WAITING_KINDS, type WaitingKind } from '@zoltpos/pos-core/waiting-kinds'
import type { Till } from '@zoltpos/till/till'
import { refusedRows } from '../line/delivery'
import { QUEUES } from './queues'

/** What still waits for the back office, by queue. */
export type OutboundPending = Record<WaitingKind | 'total', number>

const sum = (counts: number[]) => counts.reduce((total, n) => total + n, 0)

export const getOutboundPending = (db: Db): OutboundPending => count(db)

/** What of it the back office refuses for good: only a person can let go of that. */
export function getRefused(till: Pick<Till, 'db' | 'clock'>): OutboundPending {
  const rows = refusedRows(till)
  return count(till.db, rows === 'all' ? undefined : rows)
}

function count(db: Db, among?: readonly string[]): OutboundPending {
  const counts = Object.fromEntries(
    WAITING_KINDS.map((kind) => [kind, sum(QUEUES[kind].map((queue) => queue.waiting(db, among)))]),
  ) as Record<WaitingKind, number>
  return { ...counts, total: sum(Object.values(counts)) }
}
