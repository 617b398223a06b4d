import { type SplittableLine, splitByAmount } from '@zoltpos/pos-core/bill-split'
import { buildPayments, checkChargedTotal } from '@zoltpos/pos-core/payment-step'
import { type PaymentLine, sumChange, sumPayments } from '@zoltpos/pos-core/payments'
import type { SaleRequest } from '@zoltpos/pos-core/sale'
import { openLines, type Settled } from '@zoltpos/pos-core/settled'
import { vatBreakdown } from '@zoltpos/pos-core/vat'
import type { CloseRecord } from '../../payment/payable'
import type { billOfLines } from '../cart/bill'

interface Sale {
  orderId: string
  close: CloseRecord
  /** The order's stored lines, and the bill that they make. */
  lines: readonly (SplittableLine & { id: string })[]
  bill: ReturnType<typeof billOfLines>
  /** By earlier receipts. */
  settled: Settled
  /** When the bill was shown. */
  since: number | null
  /** What the cashier was shown. */
  shown: number
  /** Payments that the order had before the dialog opened. */
  prepaid: readonly PaymentLine[]
  cashRounding: number
}

type Priced = { ok: true; sale: SaleRequest } | { ok: false; shown: number; real: number }

/** The receipt to ask for, unless the bill isn't what the cashier was shown. */
export function saleRequest({
  orderId,
  close,
  lines,
  bill,
  settled,
  since,
  shown,
  prepaid,
  cashRounding,
}: Sale): Priced {
  const extra = [...prepaid, ...close.extra]
  const checked = checkChargedTotal({
    dueExact: bill.due,
    shownExact: shown,
    cashOnly: close.method === 'cash',
    paidOtherwise: sumPayments(extra),
    step: cashRounding,
  })
  if (!checked.ok) return checked

  const { charged, vatBase } = checked
  const payments = paymentsOf(close, charged, extra)
  const rounded = Math.abs(charged - vatBase) >= 0.005
  const open = openLines(lines, settled)
  const split = charged > 0 && (bill.isBegun || rounded) ? splitByAmount(open, charged, charged) : null
  return {
    ok: true,
    sale: {
      order_id: orderId,
      payment_id: close.paymentId,
      priced_at: since ?? undefined,
      payment_method: close.method,
      amount_cash: close.cash,
      amount_card: close.card,
      amount_change: sumChange(payments),
      total: charged,
      vat_breakdown: vatBreakdown(split ?? lines, vatBase),
      payments,
      lottery_code: close.lotteryCode ?? null,
      promo_total: bill.promo,
      discount_total: bill.orderDiscount,
      cash_rounding: cashRounding,
      ...(split && { split_lines: split, split_reason: bill.isBegun ? 'balance' : 'rounding' }),
    },
  }
}

/** All that pays a receipt: what was paid before, then cash and card of the dialog. */
export const paymentsOf = (close: CloseRecord, total: number, extra: readonly PaymentLine[]) =>
  buildPayments({
    total,
    cashGiven: close.cash,
    cardAmount: close.card,
    cardMedia: close.cardMedia,
    cardLabel: close.cardLabel,
    extra,
  }).map((line) =>
    // The same medium may be among the payments that were made before.
    line.media === close.cardMedia && !extra.includes(line)
      ? {
          ...line,
          ...(close.cardId && { id: close.cardId }),
          ...(close.cardAutomatic && { automatic: true }),
        }
      : line,
  )
