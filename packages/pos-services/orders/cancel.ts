import { scheduleCustomersPush } from '@zoltpos/cloud-sync/customers'
import {
  flushGiftHoldOutbox,
  holdIdsOf,
  queueGiftHoldReleases,
  takeOrderGiftHolds,
} from '@zoltpos/cloud-sync/gift-holds'
import { kdsCloseByRef } from '@zoltpos/cloud-sync/kitchen-list'
import type { Tx } from '@zoltpos/local-db/store'
import { storedList } from '@zoltpos/local-db/stored-json'
import { isoStamp } from '@zoltpos/pos-core/time'
import { type FiscalFailure, fdmFailure } from '@zoltpos/till/fiscal'
import type { Till } from '@zoltpos/till/till'
import { logActivity } from '../activity/log'
import { bcastTable } from './announce'
import { type Order, orderById } from './order'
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
