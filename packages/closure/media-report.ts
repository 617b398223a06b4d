import type { Db } from '@zoltpos/local-db/store'
import type { Media } from '@zoltpos/pos-core/payments'

export interface MediaReport {
  rows: MediaRow[]
  total: Omit<MediaRow, 'media'>
}

export interface MediaRow {
  media: Media
  sales: number
  /** What came in and stayed. */
  funds: number
  /** Handed back to customers. */
  change: number
  /** Number of payments. */
  qty: number
}

/** How the receipts of some local days were paid, both days included. */
export function paymentMediaReport(_db: Db, _fromDate: string, _toDate: string): MediaReport {
  throw new Error('not built: paymentMediaReport')
}
