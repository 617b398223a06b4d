import { addOrderGiftHold, takeOrderGiftHolds } from '@zoltpos/cloud-sync/tenders/gift-holds'
import type { Db, Tx } from '@zoltpos/local-db/store'
import { isoStamp } from '@zoltpos/pos-core/time'
import { moveCharges } from '@zoltpos/terminals/card-charges'
import { type Order, orderById } from '../bill/order'
import { moveTaken } from '../money/back-when-voided'
import { moveCredits } from '../money/points-and-coupons'
import { paymentsOn, writePayments } from '../money/waiting-payments'

/** In the notes of such an order, before the id of the other one. */
export const MERGED_INTO = '[merged into '

/** The order that has its lines now. */
export const mergedInto = ({ notes }: Pick<Order, 'notes'>): string | null =>
  notes
    ?.split(MERGED_INTO)
    .at(-1)
    ?.match(/^[^\]\n]+(?=\]$)/)?.[0] ?? null

export const wasMerged = ({ notes }: Pick<Order, 'notes'>): boolean => Boolean(notes?.includes(MERGED_INTO))

/** The orders that had an order's lines one after the other, beginning with this one. Each once: they may form a ring. */
export function billsFrom(db: Db, orderId: string | null): Order[] {
  const bills: Order[] = []
  let next = orderId
  while (next && !bills.some(({ id }) => id === next)) {
    const bill = orderById(db, next)
    if (!bill) break
    bills.push(bill)
    next = mergedInto(bill)
  }
  return bills
}

/**
 * Tills that didn't reach one another have put tables on one bill, each on another's: of such a ring the order with the
 * lowest id stays.
 */
export function staysOfRing(db: Db, orderId: string, intoId: string | null): boolean {
  const bills = billsFrom(db, intoId)
  return (
    intoId === orderId ||
    (bills.some((bill) => mergedInto(bill) === orderId) && bills.every(({ id }) => id >= orderId))
  )
}

/** It is served again. */
export function forgetMerge(tx: Tx, orderId: string) {
  const order = orderById(tx, orderId)
  const notes = order?.notes?.split(`\n${MERGED_INTO}`)[0] || null
  if (order && wasMerged(order)) tx.prepare('UPDATE orders SET notes = ? WHERE id = ?').run(notes, orderId)
}

/** Ends an order whose lines are on another one now. What was paid, redeemed and reserved for it goes with them. */
export function endMergedOrder(tx: Tx, orderId: string, intoId: string, nowMs: number) {
  for (const hold of takeOrderGiftHolds(tx, orderId)) addOrderGiftHold(tx, intoId, hold)
  const [order, into] = [orderById(tx, orderId), orderById(tx, intoId)]
  const paid = order ? paymentsOn(order) : []
  if (into) {
    if (paid.length > 0) writePayments(tx, intoId, [...paymentsOn(into), ...paid])
    moveCredits(tx, orderId, intoId)
    moveCharges(tx, orderId, intoId)
    moveTaken(tx, orderId, intoId)
  }
  const now = isoStamp(nowMs)
  tx.prepare(
    `UPDATE orders SET status = 'cancelled', closed_at = ?, updated_at = ?, notes = COALESCE(notes, '') || ?,
       prepaid_total = 0, loyalty_redeemed = 0, prepaid_lines = NULL, inventory_applied = 0,
       inventory_applied_lines = NULL
     WHERE id = ?`,
  ).run(now, now, `\n${MERGED_INTO}${intoId}]`, orderId)
}
