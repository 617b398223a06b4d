import { billOf, type OrderBill } from '@zoltpos/bill/totals'
import type { Db } from '@zoltpos/local-db/store'
import { linesLeft } from '@zoltpos/pos-core/bill-split'
import { r2 } from '@zoltpos/pos-core/money'
import { sumPayments } from '@zoltpos/pos-core/payments'
import type { TaxedLine } from '@zoltpos/pos-core/vat'
import { dueOn } from './due'
import { moneyTaken } from './money-taken'

export interface AskedBill extends OrderBill {
  /** By others, with a receipt or still without one. */
  paid: number
  left: number
  /** What the VAT of that is in. */
  linesLeft: readonly TaxedLine[]
}

/** The bill as a guest asks for it, perhaps after others have paid. */
export function askedBill(db: Db, orderId: string, now: number): AskedBill {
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
