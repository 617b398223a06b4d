import { kdsCloseByRef } from '@zoltpos/cloud-sync/orders/kitchen-list'
import { scheduleCustomersPush } from '@zoltpos/cloud-sync/people/customers'
import {
  flushGiftHoldOutbox,
  holdIdsOf,
  queueGiftHoldReleases,
  takeOrderGiftHolds,
} from '@zoltpos/cloud-sync/tenders/gift-holds'
import { logActivity } from '@zoltpos/local-db/activity'
import type { Tx } from '@zoltpos/local-db/store'
import { storedList } from '@zoltpos/local-db/stored-json'
import { isoStamp, utcStamp } from '@zoltpos/pos-core/time'
import { type FiscalFailure, fdmFailure } from '@zoltpos/till/fiscal'
import type { Till } from '@zoltpos/till/till'
import { bcastTable } from './announce'
import { type ActiveStatus, type Order, orderById } from './order'
import { hasValidReceipt } from './paid'
import { releaseOrderVariants } from './stock'

/** Cancels an order once the fiscal module has signed that its lines are taken back. */
export async function cancelOrder(
  till: Till,
  orderId: string,
  staffId?: string | null,
): Promise<{ ok: true } | FiscalFailure> {
  try {
    await till.fiscal.belgian.cancelOrder(orderId, staffId ?? null)
  } catch (error) {
    return fdmFailure(error)
  }
  const order = till.db.write((tx) => {
    const cancelled = orderById(tx, orderId)
    if (!cancelled) return undefined
    tx.prepare(`UPDATE orders SET status = 'cancelled', updated_at = ? WHERE id = ?`).run(
      isoStamp(till.clock.now()),
      orderId,
    )
    return { ...cancelled, given: giveBackHeld(till, tx, cancelled) }
  })
  if (order) reportGivenBack(till, order.id, order.given)
  logActivity(till, { action: 'order.void', entity: 'order', entity_id: orderId })
  kdsCloseByRef(till, orderId)
  bcastTable(till, order?.table_id)
  return { ok: true }
}

/** Somebody tapped a table and went away: an order without lines must not keep it occupied. */
export function cancelAbandonedOrders(till: Till) {
  const now = utcStamp(till.clock.now())
  // Asked with every look at the floor: only the words of the index of active orders keep it from reading all others.
  const abandoned = till.db
    .prepare<Order>(
      `SELECT * FROM orders WHERE status IN ('open', 'in-progress', 'ready') AND status = 'open'
         AND (julianday(?) - julianday(created_at)) * 1440 > 10
         AND NOT EXISTS (SELECT 1 FROM order_items WHERE order_id = orders.id)`,
    )
    .all(now)
  for (const order of abandoned) {
    const given = till.db.write((tx) => {
      tx.prepare(`UPDATE orders SET status = 'cancelled', closed_at = ?, updated_at = ? WHERE id = ?`).run(
        now,
        now,
        order.id,
      )
      return giveBackHeld(till, tx, order)
    })
    // Not announced: another till may have taken the order over and filled it.
    reportGivenBack(till, order.id, given)
  }
}

/**
 * A screen or another till may still have an order open that was cancelled here while it was empty. Its first line
 * brings it back; in a cancelled order nobody would ever see it, nor the bill.
 */
export const reviveEmptyOrder = (tx: Tx, orderId: string, status: ActiveStatus): boolean =>
  tx
    .prepare(
      `UPDATE orders SET status = ?, closed_at = NULL WHERE id = ? AND status = 'cancelled'
         AND NOT EXISTS (SELECT 1 FROM order_items WHERE order_id = orders.id)`,
    )
    .run(status, orderId).changes > 0

export interface GivenBack {
  giftHolds: number
  loyalty: { customerId: string; points: number } | null
}

/**
 * What an order holds of others goes back when it is cancelled, whoever cancels it, and only once: the reserved part
 * of gift cards, redeemed points, variant stock. `order` is the order as it was before.
 */
export function giveBackHeld({ log }: Pick<Till, 'log'>, tx: Tx, order: Order): GivenBack {
  const gift = tx.attempt(() => releaseGiftHolds(tx, order))
  if (!gift.ok) log.error('[gift] release on cancel', gift.error)
  const giftHolds = gift.ok ? gift.value : 0

  // What was sold stays sold.
  if (hasValidReceipt(tx, order.id)) return { giftHolds, loyalty: null }
  const loyalty = restorePoints(tx, order)
  releaseOrderVariants(tx, order.id)
  return { giftHolds, loyalty }
}

function releaseGiftHolds(tx: Tx, order: Order): number {
  // The prepaid lines stay on the order, so only its first cancellation may release theirs.
  const prepaid = order.status === 'cancelled' ? [] : storedList(order.prepaid_lines)
  return queueGiftHoldReleases(tx, holdIdsOf([...prepaid, ...takeOrderGiftHolds(tx, order.id)]))
}

function restorePoints(tx: Tx, { id, customer_id: customerId, loyalty_redeemed: points }: Order) {
  if (!customerId || !(points > 0)) return null
  tx.prepare(
    'UPDATE customers SET loyalty_points = COALESCE(loyalty_points, 0) + ?, pending_push = 1 WHERE id = ?',
  ).run(points, customerId)
  tx.prepare('UPDATE orders SET loyalty_redeemed = 0 WHERE id = ?').run(id)
  return { customerId, points }
}

/** Sends on what was given back; nobody waits for it. */
export function reportGivenBack(till: Till, orderId: string, { giftHolds, loyalty }: GivenBack) {
  if (giftHolds) {
    flushGiftHoldOutbox(till).catch((error) => till.log.error('[gift] release on cancel', error))
  }
  if (!loyalty) return
  logActivity(till, {
    action: 'loyalty.restore',
    entity: 'customer',
    entity_id: loyalty.customerId,
    details: { order_id: orderId, points: loyalty.points },
  })
  scheduleCustomersPush(till)
}
