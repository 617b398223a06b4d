import type { OrderBill } from '@zoltpos/bill/totals'
import type { Tx } from '@zoltpos/local-db/store'
import { computeBill } from '@zoltpos/pos-core/bill'
import { numberOf, r2 } from '@zoltpos/pos-core/money'
import { hasEnded } from '@zoltpos/pos-core/order-status'
import { inQty, sumOfAmounts } from '@zoltpos/pos-core/settled'
import { isoStamp } from '@zoltpos/pos-core/time'
import { isCalledFor, isFetchedByNumber } from '@zoltpos/pos-core/whose-order'
import type { Till } from '@zoltpos/till/till'
import type { Order } from '../bill/order'
import { settleOrderInventory } from '../bill/stock'
import { takeCreditNotes } from './credit-notes'
import { billShown, leftOfOrder, type SaleShown } from './due'
import { reportGivenBack, settleHeld } from './money-taken'
import { hasValidReceipt } from './paid-by-receipts'
import { euroPerPoint, givePointsBack, type OrderCredit, takeSparePoints } from './points-and-coupons'

/**
 * Somebody comes for it later: it is paid in advance, and still has to be made. An order that the register only switched
 * to takeaway has neither a name nor a time.
 */
export const isToBeMade = (order: Order) => order.status !== 'ready' && isCalledFor(order)

/**
 * An order that its receipts cover is over, whether somebody closed it or not: the next goods rung up on it would never
 * be paid. One that holds other money too stays, until that has gone back. Answers whether it was closed now.
 */
export function closeWhenPaid(
  tx: Tx,
  order: Order,
  now: number,
  left = () => leftOfOrder(tx, order.id, now),
): boolean {
  if (
    hasEnded(order.status) ||
    isToBeMade(order) ||
    !(order.paid_amount > 0 || hasValidReceipt(tx, order.id))
  )
    return false
  if (!left().isCovered) return false
  takeCreditNotes(tx, order, now)
  if (settleHeld(tx, order) > 0) return false
  const at = isoStamp(now)
  tx.prepare(
    `UPDATE orders SET status = 'closed', closed_at = ?, updated_at = ?, version = version + 1 WHERE id = ?`,
  ).run(at, at, order.id)
  settleOrderInventory(tx, order)
  return true
}

/**
 * Before an order ends: points that take nothing off its bill any more are their owner's again. Of one that is given up,
 * only what receipts have sold counts.
 */
export function returnSparePoints(
  till: Till,
  tx: Tx,
  order: Order,
  { isGivenUp, ...sale }: SaleShown & { isGivenUp?: boolean } = {},
): OrderCredit[] {
  if (!(order.loyalty_redeemed > 0)) return []
  const bill = billShown(tx, order.id, till.clock.now(), sale)
  const { prepaid, total, paid } = isGivenUp ? computeBill(...soldOf(bill, order)) : bill
  // Nor do they where receipts have taken more than a promotion has left.
  const used = Math.min(prepaid, Math.max(0, prepaid + total - paid))
  const credits = takeSparePoints(tx, order, r2(order.prepaid_total - used), euroPerPoint(till))
  givePointsBack(tx, order.id, credits)
  reportGivenBack(till, order.id, { giftCards: false, credits })
  return credits
}

const soldOf = ({ lines, settled: { qty, promos = {} } }: OrderBill, order: Order) =>
  [lines.map((line) => inQty(line, numberOf(qty[line.id]))), order, sumOfAmounts(promos)] as const

/** A kiosk's guest has his food: by the word of the kitchen, or because the day is over. */
export const closeWhenFetched = (tx: Tx, order: Order, now: number): boolean =>
  isFetchedByNumber(order) && closeWhenPaid(tx, { ...order, status: 'ready' }, now)

/**
 * The next customer stands at the counter, and rings up on an order that nobody has closed. At a table the same guests
 * go on: one of them has paid, and a dish was swapped.
 */
export const closeBeforeNext = (tx: Tx, order: Order, now: number): boolean =>
  !order.table_id && closeWhenPaid(tx, order, now)
