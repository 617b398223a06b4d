/*
 * Turns a customer's points into a credit on their order. redeemPoints waits for the order's turn
 * and for news from the back office, then redeem checks and books everything in one transaction:
 * it refreshes the total, caps the points at what is due, adds the credit, lowers the balance and
 * totals again. The table is announced and the activity logged only once that has succeeded.
 */
import { hearSoon } from '@zoltpos/cloud-sync/line/delivery'
import { ensureCustomerOnCloud } from '@zoltpos/cloud-sync/people/customers'
import { isTraining } from '@zoltpos/fiscal-engine/devices'
import { logActivity } from '@zoltpos/local-db/activity'
import { r2, toCents } from '@zoltpos/pos-core/money'
import { hasEnded } from '@zoltpos/pos-core/order-status'
import type { Till } from '@zoltpos/till/till'
import { type OtherMode, otherMode } from '../orders/bill/mode'
import { orderById } from '../orders/bill/order'
import { recalcOrderTotal } from '../orders/bill/order-total'
import { inTurnOfOrders } from '../orders/bill/turn'
import { guestBill } from '../orders/money/due'
import { addCredit, euroPerPoint } from '../orders/money/points-and-coupons'
import { bcastTableForOrder } from '../orders/peers/announce'
import { pointsOf } from './customers'

export interface Redemption {
  order_id: string
  points: number
  staff_id?: string | null
}

type RedemptionAnswer =
  | { ok: true; debited: number; euros: number; capped: boolean }
  | { ok: false; reason: 'no_customer' | 'insufficient' | 'nothing_due' | 'training' | OtherMode }

/** Pays a part of the order with its customer's points, never more than is due. */
export const redeemPoints = (till: Till, redemption: Redemption): Promise<RedemptionAnswer> =>
  inTurnOfOrders(till, [redemption.order_id], async () => {
    // They may have been spent at another till a moment ago.
    await hearSoon(till, ensureCustomerOnCloud(till, orderById(till.db, redemption.order_id)?.customer_id))
    return redeem(till, redemption)
  })

function redeem(till: Till, { order_id, points, staff_id }: Redemption): RedemptionAnswer {
  if (isTraining(till.db)) return { ok: false, reason: 'training' }
  // Text that isn't a number becomes NaN here and is refused below as insufficient.
  const requested = Math.floor(Number(points))
  const rate = euroPerPoint(till)
  const redeemed = till.db.write((tx) => {
    const order = orderById(tx, order_id)
    // A missing order passes this check and the next, and is answered as `no_customer`.
    if (order && hasEnded(order.status)) return { ok: false, reason: 'nothing_due' } as const
    const mode = order && otherMode(tx, order)
    if (mode) return { ok: false, reason: mode } as const
    const customerId = order?.customer_id
    if (!customerId) return { ok: false, reason: 'no_customer' } as const
    const held = pointsOf(tx, customerId)
    // Written as a negation because NaN fails every comparison. The balance is read inside the
    // transaction, so the deduction can't exceed it.
    if (!(requested > 0 && requested <= held)) return { ok: false, reason: 'insufficient' } as const

    // The amount due is worked out from the order's total, so that has to be current before the
    // cap is taken.
    recalcOrderTotal(tx, order_id)
    const taken = cappedRedemption(requested, held, rate, guestBill(tx, order_id, till.clock.now()).left)
    if (!taken.points) return { ok: false, reason: 'nothing_due' } as const
    addCredit(tx, order_id, { kind: 'points', owner: customerId, ...taken })
    tx.prepare('UPDATE customers SET loyalty_points = loyalty_points - ? WHERE id = ?').run(
      taken.points,
      customerId,
    )
    // Once more, now that the credit is on the order.
    recalcOrderTotal(tx, order_id)
    return { ok: true, customerId, ...taken } as const
  })
  if (!redeemed.ok) return redeemed

  const { customerId, points: debited, euros } = redeemed
  bcastTableForOrder(till, order_id)
  logActivity(till, {
    staff_id,
    action: 'loyalty.redeem',
    entity: 'customer',
    entity_id: customerId,
    details: { order_id, points: debited, requested, euros },
  })
  // With 50 points asked for and room for 30, `debited` is 30 and `capped` is true.
  return { ok: true, debited, euros, capped: debited < requested }
}

/** The points that an amount can absorb, whole ones only. */
function cappedRedemption(requested: number, available: number, rate: number, due: number) {
  const wanted = Math.floor(requested)
  // A rate of 0 would divide by zero below.
  if (!(wanted > 0 && rate > 0)) return { points: 0, euros: 0 }
  // 30 cents at 0.1 euro a point come to 2.9999999999999996 in binary arithmetic; the grain makes
  // that 3 instead of 2. An overpaid order counts as 0 due.
  const absorbed = Math.floor(Math.max(0, toCents(due)) / 100 / rate + 1e-9)
  const points = Math.max(0, Math.min(wanted, Math.floor(available), absorbed))
  // The euros follow from the whole points, so they can be less than the amount due: at 0.5 a
  // point, 1.20 absorbs 2 points, worth 1.00.
  return { points, euros: r2(points * rate) }
}
