import { cashStep } from '@zoltpos/bill/rounding'
import { billOf, type OrderBill } from '@zoltpos/bill/totals'
import type { Db } from '@zoltpos/local-db/store'
import { type BillLeft, leftOf } from '@zoltpos/pos-core/bill-left'
import { linesLeft } from '@zoltpos/pos-core/bill-split'
import { r2 } from '@zoltpos/pos-core/money'
import { sumPayments } from '@zoltpos/pos-core/payments'
import type { SaleRequest } from '@zoltpos/pos-core/sale'
import type { TaxedLine } from '@zoltpos/pos-core/vat'
import { moneyTaken } from './money-taken'

/** The sale in hand, as the cashier was shown it. */
export type SaleShown = Pick<SaleRequest, 'promo_total' | 'cash_rounding' | 'priced_at'>

/** The order's bill, as a sale shows it: what a guest was asked for holds until that payment is over. */
export const billShown = (db: Db, orderId: string, now: number, { priced_at, promo_total }: SaleShown = {}) =>
  billOf(db, orderId, priced_at ?? now, promo_total)

export const leftOfOrder = (db: Db, orderId: string, now: number, sale: SaleShown = {}): BillLeft =>
  leftOfBill(db, billShown(db, orderId, now, sale), sale)

export function leftOfBill(db: Db, bill: OrderBill, { cash_rounding }: SaleShown = {}): BillLeft {
  const { lines, settled, promotions } = bill
  return leftOf(lines, settled, { ...bill, promotion: promotions.total }, cashStep(db, cash_rounding))
}

/** What an order still owes, by the rule of the payment screen. */
export const stillDue = (...asked: Parameters<typeof leftOfOrder>): number => leftOfOrder(...asked).due

export interface GuestBill extends OrderBill {
  /** From others, on receipts or before them. */
  taken: number
  left: number
  /** What the VAT of that is in. */
  linesLeft: readonly TaxedLine[]
}

/** The bill as a guest asks for it, perhaps after others have paid. */
export function guestBill(db: Db, orderId: string, now: number): GuestBill {
  const bill = billOf(db, orderId, now)
  const waiting = sumPayments(moneyTaken(db, orderId)?.payments ?? [])
  const left = Math.max(0, r2(leftOfBill(db, bill).due - waiting))
  return {
    ...bill,
    taken: r2(bill.paid + waiting),
    left,
    linesLeft: linesLeft(bill.lines, bill.settled, left),
  }
}
