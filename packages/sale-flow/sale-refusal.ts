import { cashStep } from '@zoltpos/bill/rounding'
import type { OrderBill } from '@zoltpos/bill/totals'
import type { Db } from '@zoltpos/local-db/store'
import { numberOr } from '@zoltpos/pos-core/fields'
import { numberOf, r2 } from '@zoltpos/pos-core/money'
import { hasEnded } from '@zoltpos/pos-core/order-status'
import type { SaleRefusal } from '@zoltpos/pos-core/sale'
import { openPartOf } from '@zoltpos/pos-core/settled'
import { type Order, orderById } from '@zoltpos/pos-services/orders/bill/order'
import { billShown, leftOfBill } from '@zoltpos/pos-services/orders/money/due'
import { paidTwice } from '@zoltpos/pos-services/orders/money/money-taken'
import { lastValidReceipt, sharesElsewhere } from '@zoltpos/pos-services/orders/money/paid-by-receipts'
import { countsOnGone } from '@zoltpos/pos-services/orders/money/waiting-payments'
import { isClosedByPeer } from '@zoltpos/pos-services/orders/peers/ended-elsewhere'
import { waitingBeside } from '@zoltpos/pos-services/orders/peers/paid-there'
import { paperNumberOf } from '@zoltpos/receipt/paper-number'
import type { Till } from '@zoltpos/till/till'
import type { CheckedSale } from './checked-sale'
import { refusedAsPaid } from './repeated-sale'

/**
 * Why a bill can't be paid as a sale wants to; null when it can. Asked before and after other tills are kept off it, and
 * by whoever records a sale that nobody waits for. `copies` are the order as the other tills have it.
 */
export function refusalOf(
  { db, clock }: Pick<Till, 'db' | 'clock'>,
  sale: CheckedSale,
  copies: readonly object[] = [],
): SaleRefusal | null {
  const { order_id, total, request } = sale
  const order = order_id ? orderById(db, order_id) : undefined
  if (!order) return { ok: false, reason: 'order_not_found' }
  const bill = billShown(db, order_id, clock.now(), request)
  const { due, owed, isCovered } = leftOfBill(db, bill, request)
  const last = isCovered ? lastValidReceipt(db, order_id) : undefined
  if (last) return refusedAsPaid(db, paperNumberOf(db, last))
  if (isClosedByPeer(db, order_id)) return { ok: false, reason: 'paid_elsewhere' }
  // Nobody would ever see the goods of an order that was cancelled, nor look for its receipt.
  if (hasEnded(order.status)) return { ok: false, reason: 'order_ended' }
  if (total <= 0 && owed > 0) return { ok: false, reason: 'owes_customer', asked: total, due: -owed }

  const paid = request.payments ?? sale.payments
  if (countsOnGone(db, order, paid)) return { ok: false, reason: 'invalid_payments', message: 'returned' }
  const changed = changeOf(db, order, bill, sale, due)
  if (changed) return changed
  const left = Math.max(0, r2(due - total))
  // Somebody else's money waits here, or at another till: taken once more, nobody would give it back.
  const twice = order.prepaid_lines ? paidTwice(order, paid, left) : 0
  if (twice > 0) return { ok: false, reason: 'paid_in_part', asked: total, due: r2(total - twice) }
  const waiting = waitingBeside(db, order_id, copies)
  return waiting > left ? { ok: false, reason: 'money_elsewhere', due: waiting } : null
}

/** The bill isn't any more what the guest was asked for. */
function changeOf(
  db: Db,
  { id, revision, paid_amount, split_paid_slices }: Order,
  bill: OrderBill,
  { total, request, revision: read, sharesElsewhere: known }: CheckedSale,
  due: number,
): SaleRefusal | null {
  // Coins may have rounded it, by half a coin at most.
  const differs = Math.abs(r2(total - due)) > cashStep(db, request.cash_rounding) / 2
  if (request.split_mode || request.split_people) {
    // Equal parts are told apart by their number: this one has its receipt, which the cashier hasn't seen. What another
    // till takes at the same moment is the next guest's.
    const atOnce = known === undefined ? 0 : sharesElsewhere(db, id) - known
    const isPaid = numberOr(request.split_paid_slices, Infinity) <= split_paid_slices - atOnce
    if (isPaid || !namesOpenLines(bill, request)) return { ok: false, reason: 'order_changed' }
    if (!differs || total < due) return null
  } else {
    // Who pays the first receipt of a bill that nobody has touched since is taken at his word.
    const isOutdated = read !== undefined && read !== revision
    if (!differs || !(isOutdated || (paid_amount > 0 && total > due))) return null
  }
  return paid_amount > 0 && total > due
    ? { ok: false, reason: 'paid_in_part', asked: total, due }
    : { ok: false, reason: 'order_changed' }
}

/** Whoever pays for chosen dishes pays only for such as are still there, and that nobody else has paid for. */
function namesOpenLines(bill: OrderBill, { split_lines, split_mode }: CheckedSale['request']): boolean {
  const open = new Map(openPartOf(bill.lines, bill.settled).map(({ id, qty }) => [id, qty]))
  for (const { order_item_id: id, qty } of split_lines ?? []) {
    if (!id) continue
    const left = numberOf(open.get(id)) - (split_mode === 'items' ? numberOf(qty) : 0)
    if (!open.has(id) || left < -0.001) return false
    open.set(id, left)
  }
  return true
}
