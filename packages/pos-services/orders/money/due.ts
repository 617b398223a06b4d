import { cashStep } from '@zoltpos/bill/rounding'
import { billOf, type OrderBill } from '@zoltpos/bill/totals'
import type { Db } from '@zoltpos/local-db/store'
import { linesLeft } from '@zoltpos/pos-core/bill-split'
import { owedForBottles } from '@zoltpos/pos-core/cart-lines'
import { r2, roundToCashStep } from '@zoltpos/pos-core/money'
import { leftToPay } from '@zoltpos/pos-core/payment-step'
import { sumPayments } from '@zoltpos/pos-core/payments'
import type { SaleRequest } from '@zoltpos/pos-core/sale'
import { hasUnsold, mayLack, openPartOf } from '@zoltpos/pos-core/settled'
import type { TaxedLine } from '@zoltpos/pos-core/vat'
import { moneyTaken } from './money-taken'
import { hasValidReceipt } from './paid-by-receipts'

/** The sale in hand, as the cashier was shown it. */
export type SaleShown = Pick<SaleRequest, 'promo_total' | 'cash_rounding' | 'priced_at'>

/** The order's bill, as a sale shows it: what a guest was asked for holds until that payment is over. */
export const billShown = (db: Db, orderId: string, now: number, { priced_at, promo_total }: SaleShown = {}) =>
  billOf(db, orderId, priced_at ?? now, promo_total)

/** What an order still owes, by the rule of the payment screen. */
export const stillDue = (db: Db, orderId: string, now: number, sale: SaleShown = {}): number =>
  dueOn(db, orderId, billShown(db, orderId, now, sale), sale)

export function dueOn(
  db: Db,
  orderId: string,
  { total, paidAmount, lines, settled }: OrderBill,
  sale: SaleShown,
): number {
  const due = Math.max(0, r2(total - paidAmount))
  // A receipt of nothing, for a bill below the smallest coin, pays it too.
  const paid = paidAmount || Number(hasValidReceipt(db, orderId))
  return leftToPay({ paid, due, mayLack: mayLack(lines, settled) }, cashStep(db, sale.cash_rounding))
}

/** Nothing is left to pay, and all goods are on receipts: what else covers them waits for a receipt of nothing. */
export const isCovered = (db: Db, orderId: string, now: number): boolean =>
  isCoveredOn(db, orderId, billShown(db, orderId, now), {})

export const isCoveredOn = (db: Db, orderId: string, bill: OrderBill, sale: SaleShown): boolean =>
  dueOn(db, orderId, bill, sale) === 0 &&
  !hasUnsold(bill.lines, bill.settled, { ...bill, promo: bill.promoTotal }, cashStep(db, sale.cash_rounding))

/** What the customer gets out of the drawer for the bottles of an order, in coins that there are. */
export const owedInCash = (db: Db, orderId: string, now: number, sale: SaleShown = {}): number =>
  owedOn(db, billShown(db, orderId, now, sale), sale)

export function owedOn(db: Db, bill: OrderBill, sale: SaleShown): number {
  const { lines, settled, gross, lineDiscount, orderDiscount, promotions, paidAmount } = bill
  // A promotion lowers the goods, not the money for the bottles beside them.
  const net = r2(gross - lineDiscount - orderDiscount - promotions.total - paidAmount)
  const owed = owedForBottles(openPartOf(lines, settled), net)
  return roundToCashStep(owed, cashStep(db, sale.cash_rounding)) > 0 ? owed : 0
}

export interface GuestBill extends OrderBill {
  /** By others, with a receipt or still without one. */
  paid: number
  left: number
  /** What the VAT of that is in. */
  linesLeft: readonly TaxedLine[]
}

/** The bill as a guest asks for it, perhaps after others have paid. */
export function guestBill(db: Db, orderId: string, now: number): GuestBill {
  const bill = billOf(db, orderId, now)
  const waiting = sumPayments(moneyTaken(db, orderId)?.payments ?? [])
  const left = Math.max(0, r2(dueOn(db, orderId, bill, {}) - waiting))
  return {
    ...bill,
    paid: r2(bill.paidAmount + waiting),
    left,
    linesLeft: linesLeft(bill.lines, bill.settled, left),
  }
}
