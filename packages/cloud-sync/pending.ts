/*
 * Gives the counts of waiting work one shape, a number per queue beside their `total`, which
 * `drainAllOutboxes` hands back apart from the others.
 */
import type { Db } from '@zoltpos/local-db/store'

/** What still waits for the back office, by queue. */
export interface OutboundPending {
  receipts: number
  voids: number
  catalog: number
  emails: number
  cancellations: number
  activity: number
  timeclock: number
  customers: number
  combos: number
  closures: number
  loyalty: number
  floor: number
  paymentCorrections: number
  fdmJournal: number
  giftCards: number
  total: number
}

export function getOutboundPending(_db: Db): OutboundPending {
  throw new Error('not built: getOutboundPending')
}
