import type { Tx } from '@zoltpos/local-db/store'

/** Of the row of `receipts` named `r`: what its guest has to get back, because another till took money for the same bill. */
export const OWED_BACK = `COALESCE((SELECT MAX(0, ROUND(r.total + COALESCE(
    (SELECT SUM(back.total) FROM receipts back WHERE back.refund_of = r.id AND back.voided = 0), 0) - twice.stays, 2))
   FROM paid_twice twice WHERE twice.receipt_id = r.id AND r.voided = 0), 0)`

/** The last receipts say so until the money has gone back. */
export function notePaidTwice(tx: Tx, orderId: string, amount: number) {
  const sales = tx
    .prepare<{ id: string; kept: number }>(
      `SELECT r.id, r.total + COALESCE(
         (SELECT SUM(back.total) FROM receipts back WHERE back.refund_of = r.id AND back.voided = 0), 0) AS kept
       FROM receipts r WHERE r.order_id = ? AND r.voided = 0 AND r.refund_of IS NULL ORDER BY r.rowid DESC`,
    )
    .all(orderId)
  let left = amount
  for (const { id, kept } of sales) {
    const back = Math.min(left, kept)
    if (back <= 0) continue
    left -= back
    tx.prepare('INSERT OR REPLACE INTO paid_twice (receipt_id, stays) VALUES (?, ?)').run(id, kept - back)
  }
}
