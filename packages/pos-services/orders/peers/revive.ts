import type { Tx } from '@zoltpos/local-db/store'
import type { ActiveStatus } from '@zoltpos/pos-core/order-status'
import type { Order } from '../bill/order'
import { wasMerged } from './merged'

/**
 * A screen or another till may still have an order open that was cancelled here while it was empty. Its first line
 * brings it back; in a cancelled order nobody would ever see it, nor the bill. One that was merged away stays so: its
 * dishes are on another bill.
 */
export function reviveEmptyOrder(tx: Tx, order: Order, status: ActiveStatus): boolean {
  if (order.status !== 'cancelled' || wasMerged(order)) return false
  return (
    tx
      .prepare(
        `UPDATE orders SET status = ?, closed_at = NULL
         WHERE id = ? AND NOT EXISTS (SELECT 1 FROM order_items WHERE order_id = orders.id)`,
      )
      .run(status, order.id).changes > 0
  )
}
