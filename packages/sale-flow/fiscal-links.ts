import type { Tx } from '@zoltpos/local-db/store'
import type { Log } from '@zoltpos/runtime/log'

/** Ties the module's signed event to the receipt that was written for it. It can be tied only once. */
export function linkFdmEvent(
  tx: Tx,
  log: Log,
  eventId: string | undefined,
  receiptId: string,
  kind: 'receipt' | 'refund' = 'receipt',
) {
  if (!eventId) return
  const linked = tx.attempt(() =>
    tx
      .prepare('UPDATE fdm_events SET receipt_id = ? WHERE id = ? AND receipt_id IS NULL')
      .run(receiptId, eventId),
  )
  if (!linked.ok) log.error(`[fdm] link ${kind}`, linked.error)
}
