import type { Db } from '@zoltpos/local-db/store'
import { QUEUES, WAITING_KINDS, type WaitingKind } from './queues'

/** What still waits for the back office, by queue. */
export type OutboundPending = Record<WaitingKind | 'total', number>

const sum = (counts: number[]) => counts.reduce((total, n) => total + n, 0)

export function getOutboundPending(db: Db): OutboundPending {
  const counts = Object.fromEntries(
    WAITING_KINDS.map((kind) => [kind, sum(QUEUES[kind].map((queue) => queue.waiting(db)))]),
  ) as Record<WaitingKind, number>
  return { ...counts, total: sum(Object.values(counts)) }
}
