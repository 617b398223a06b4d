import { sanitizePaymentLines } from '@zoltpos/fiscal-engine/payment-lines'
import { numberOr } from '@zoltpos/pos-core/fields'
import { numberOf } from '@zoltpos/pos-core/money'
import { legacyTotalsFromLines, type PaymentLine, validatePaymentLines } from '@zoltpos/pos-core/payments'
import { type SaleRefusal, type SaleRequest, type SplitLine, splitLineOf } from '@zoltpos/pos-core/sale'

/** A sale as it is checked, signed and written: nobody reads the screen's own totals after this. */
export interface CheckedSale {
  order_id: string
  total: number
  payments: PaymentLine[]
  split_lines: SplitLine[] | null
  /** Of the order, when its bill was read. */
  revision?: number
  /** How many shares of it other tills had taken then. */
  sharesElsewhere?: number
  /** Credit notes pay all with their first receipt. Until 1.3: tills of 1.2.1 know of no parts. */
  hasWholeNotes?: boolean
  /** What the fiscal devices get. */
  request: SaleRequest & ReturnType<typeof legacyTotalsFromLines> & { total: number }
}

export function checkSale(request: SaleRequest): ({ ok: true } & CheckedSale) | SaleRefusal {
  const total = numberOf(request.total)
  const payments = sanitizePaymentLines(request.payments, request)
  const valid = validatePaymentLines(total, payments)
  // Money that doesn't match the total exactly was taken all the same: it is recorded as it is.
  if (!valid.ok && valid.reason !== 'insufficient' && valid.reason !== 'overpaid') {
    return { ok: false, reason: 'invalid_payments', message: valid.reason }
  }
  const order_id = typeof request.order_id === 'string' ? request.order_id : ''
  return {
    ok: true,
    order_id,
    total,
    payments,
    split_lines: normalSplitLines(request.split_lines),
    revision: numberOr(request.order_revision, undefined),
    request: {
      ...request,
      ...{ order_id, total, priced_at: numberOr(request.priced_at, undefined) },
      ...legacyTotalsFromLines(payments),
    },
  }
}

function normalSplitLines(lines: SaleRequest['split_lines']): SplitLine[] | null {
  if (!Array.isArray(lines) || lines.length === 0) return null
  return lines.map(splitLineOf)
}
