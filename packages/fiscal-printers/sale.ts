/*
 * Takes a sale from its request to a fiscal document. The lines come from the split part or from
 * what is still open on the order, and their sum is checked against the charged amount before
 * discounts are spread over them. Items, payments and lottery code then go to the printer service,
 * whose result is reduced to the outcome. A sale that doesn't add up throws before anything is
 * sent.
 */
import { cashStep } from '@zoltpos/bill/rounding'
import { settledOf } from '@zoltpos/bill/settled'
import { rtIsEnabled } from '@zoltpos/fiscal-engine/devices'
import { sanitizePaymentLines } from '@zoltpos/fiscal-engine/payment-lines'
import type { Errand } from '@zoltpos/local-db/errands'
import type { Db } from '@zoltpos/local-db/store'
import { lineGross } from '@zoltpos/pos-core/bill'
import { numberOf, toCents } from '@zoltpos/pos-core/money'
import type { SaleRequest } from '@zoltpos/pos-core/sale'
import { openLines } from '@zoltpos/pos-core/settled'
import { orderById } from '@zoltpos/pos-services/orders/bill/order'
import { billShown, leftOfBill } from '@zoltpos/pos-services/orders/money/due'
import { orderLines as linesOfOrder } from '@zoltpos/receipt/sale-pricing'
import { deviceLog } from '@zoltpos/runtime/device-log'
import type { RtOutcome } from '@zoltpos/till/fiscal'
import type { RtPayment, RtSignResult } from './client'
import { onlyPayment, rtPaymentsFromLines } from './payments'
import { checkSaleConsistency, inconsistent, saleGuardMessage, tooMuchDiscount } from './sale-guard'
import { rtLinesWithDiscounts, soldLines } from './sale-lines'
import { documentSeen } from './seen'
import { itService, type RtTill } from './service'

/** Prints the sale that is being closed. Null when the shop has no fiscal printer. */
export async function rtSignSaleIfEnabled(
  till: RtTill,
  sale: SaleRequest,
  errand: Errand,
): Promise<RtOutcome | null> {
  if (!rtIsEnabled(till.db)) return null
  // Goes before the checks: if the cashier has read the document's numbers off the paper, they
  // become the outcome and nothing is printed.
  const seen = documentSeen(till, sale, errand)
  if (seen) return seen
  const split = Array.isArray(sale.split_lines) ? sale.split_lines : []
  const lines = soldLines(till.db, split, openOf(till.db, sale.order_id))
  const total = numberOf(sale.total)
  const chargedCents = toCents(total)
  const lineSumCents = toCents(lines.reduce((sum, line) => sum + lineGross(line), 0))
  // A split part must match its lines within the tolerance, so nothing counts as explained there.
  // For a whole bill, lines of 3000 charged as 2500 pass only if about 500 is accounted for.
  const check = checkSaleConsistency({
    lineSumCents,
    chargedCents,
    explainedCents: split.length > 0 ? 0 : explainedCents(till, sale, lineSumCents),
    roundingStepCents: toCents(cashStep(till.db, sale.cash_rounding)),
  })
  if (!check.ok) throw inconsistent(saleGuardMessage(check))

  const { items, complete } = rtLinesWithDiscounts(lines, total)
  if (!complete) throw tooMuchDiscount(lineSumCents - chargedCents)
  // The guard lets small differences through, such as 3003 against 3000 with coins of 5. They are
  // logged, and the document is still printed.
  if (chargedCents > lineSumCents) {
    deviceLog('rt', till).error(
      `INCOHÉRENCE: total payé ${chargedCents} > somme lignes ${lineSumCents} — le document déclarerait moins que l'encaissé`,
    )
  }
  // A blank code becomes an empty string, which keeps the field out of the document.
  const lotteryCode = sale.lottery_code?.trim()
  const document = { items, payments: paymentsOf(sale, total), ...(lotteryCode && { lotteryCode }) }
  const { result, simulated } = await itService(till).signSale(document, errand)
  return outcomeOf(result, simulated)
}

/** What receipts have sold already isn't printed again. */
function openOf(db: Db, orderId: string) {
  const lines = linesOfOrder(db, orderId)
  return openLines(lines, settledOf(orderById(db, orderId), lines))
}

/** What the bill itself takes off its lines. */
function explainedCents({ db, clock, log }: RtTill, sale: SaleRequest, lineSumCents: number): number {
  try {
    // With nothing left due, the whole sum counts as explained, so a sale charged at zero passes
    // the guard.
    const bill = billShown(db, sale.order_id, clock.now(), sale)
    // Others may have paid for a dish that came off since.
    if (leftOfBill(db, bill, sale).due === 0) return lineSumCents
    const { lineDiscount, orderDiscount, promo, prepaid } = bill
    return toCents(lineDiscount + orderDiscount + promo + prepaid)
  } catch (error) {
    log.error('[rt] bill not computed:', error)
    // Counting nothing as explained makes the guard stricter: a discount beyond the tolerance then
    // stops the sale.
    return 0
  }
}

function paymentsOf(sale: SaleRequest, total: number): RtPayment[] {
  const payments = rtPaymentsFromLines(sanitizePaymentLines(sale.payments, sale))
  // With no payment lines left, the sale's own method stands for the full total.
  return payments.length > 0 ? payments : [onlyPayment(sale.payment_method, total)]
}

function outcomeOf(result: RtSignResult, simulated: boolean): RtOutcome {
  const { fiscalReceiptNumber, zRepNumber, serial, fiscalReceiptDate } = result
  // Checks only the shape, as in 2024-05-31; a missing or differently written date is left out.
  const isDate = /^\d{4}-\d\d-\d\d$/.test(fiscalReceiptDate ?? '')
  return {
    fiscalReceiptNumber,
    zRepNumber,
    serial,
    ...(isDate && { fiscalReceiptDate }),
    ...(simulated && { simulated }),
  }
}
