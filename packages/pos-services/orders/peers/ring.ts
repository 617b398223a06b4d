import type { Tx } from '@zoltpos/local-db/store'
import { hasEnded } from '@zoltpos/pos-core/order-status'
import { orderById } from '../bill/order'
import { recalcOrderTotal } from '../bill/order-total'
import { billsFrom, endMergedOrder, forgetMerge, mergedInto } from './merged'
import { billSince } from './ordered-since'

/**
 * Each of several tills has put one table on the bill of the next, and the last one's is on the first again: that with the
 * lowest id is served, with the dishes of all.
 */
export function joinRing(tx: Tx, orderId: string, intoId: string, nowMs: number) {
  const ring = billsFrom(tx, intoId)
  if (intoId === orderId || !ring.some((bill) => mergedInto(bill) === orderId)) return
  const [stays, ...others] = [...new Set([orderId, ...ring.map(({ id }) => id)])].sort() as [string]
  if (hasEnded(orderById(tx, stays)!.status)) {
    forgetMerge(tx, stays)
    tx.prepare("UPDATE orders SET status = 'in-progress', closed_at = NULL WHERE id = ?").run(stays)
  }
  for (const id of [stays, ...others].flatMap((id) => [id, billSince(tx, id) ?? []].flat())) {
    const status = orderById(tx, id)?.status
    if (id === stays || !status || status === 'closed' || status === 'refunded') continue
    tx.prepare('UPDATE order_items SET order_id = ? WHERE order_id = ?').run(stays, id)
    endMergedOrder(tx, id, stays, nowMs)
  }
  recalcOrderTotal(tx, stays)
}
