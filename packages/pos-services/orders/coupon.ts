/*
 * Swaps the coupon on a bill in one database write, made while holding the order's turn. An order
 * that is missing, ended or in another mode is refused before anything is touched. The tables hear
 * of it after the write, and only on success.
 */
import { numberOf, r2 } from '@zoltpos/pos-core/money'
import { hasEnded } from '@zoltpos/pos-core/order-status'
import type { Till } from '@zoltpos/till/till'
import { type OtherMode, otherMode } from './bill/mode'
import { orderById } from './bill/order'
import { recalcOrderTotal } from './bill/order-total'
import { inTurnOfOrders } from './bill/turn'
import { unlessMoneyBack } from './money/charged-lines'
import { addCredit, takeCouponOff } from './money/points-and-coupons'
import { bcastTableForOrder } from './peers/announce'

/** One coupon for each order; null takes it off. Answers what is off the bill now. */
export const setCoupon = (
  till: Till,
  orderId: string,
  coupon: { code: string; euros: number } | null,
): Promise<{ ok: boolean; prepaid_total: number; reason?: OtherMode | 'has_payments' }> =>
  inTurnOfOrders(till, [orderId], async () => {
    const answer = till.db.write((tx) => {
      const order = orderById(tx, orderId)
      if (!order || hasEnded(order.status))
        return { ok: false, prepaid_total: numberOf(order?.prepaid_total) }
      const mode = otherMode(tx, order)
      if (mode) return { ok: false, prepaid_total: order.prepaid_total, reason: mode }
      const isChanged = unlessMoneyBack(till, tx, orderId, () => {
        // The old coupon goes first, also when a new one comes, so a second coupon replaces the
        // first instead of adding to it. With null the order just ends up without one.
        takeCouponOff(tx, orderId)
        if (coupon)
          addCredit(tx, orderId, { kind: 'coupon', owner: coupon.code, points: 0, euros: r2(coupon.euros) })
        recalcOrderTotal(tx, orderId)
      })
      if (!isChanged)
        return { ok: false, prepaid_total: order.prepaid_total, reason: 'has_payments' } as const
      // Read again, because `order` still holds the total from before the recalculation.
      return { ok: true, prepaid_total: numberOf(orderById(tx, orderId)?.prepaid_total) }
    })
    if (answer.ok) bcastTableForOrder(till, orderId)
    return answer
  })
