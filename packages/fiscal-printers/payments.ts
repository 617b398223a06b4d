import { r2 } from '@zoltpos/pos-core/money'
import {
  keptPayments,
  type Media,
  PAYMENT_MEDIA,
  type PaymentLine,
  sumChange,
} from '@zoltpos/pos-core/payments'
import type { RtPayment } from './client'

/** What the document calls a payment that carries no name of its own. */
const documentName = (media: Media) => PAYMENT_MEDIA[media].names[1].replace(/[()]/g, '').toUpperCase()

/** The printer is told what the customer handed over, cash last, and computes the change by itself. */
export function rtPaymentsFromLines(lines: readonly PaymentLine[]): RtPayment[] {
  const change = sumChange(lines)
  return handedOver(keptPayments(lines), change).map(({ media, amount, label, qty }) => ({
    type: media,
    amount,
    description: label || documentName(media),
    qty,
  }))
}

function handedOver(tendered: PaymentLine[], change: number): PaymentLine[] {
  if (change <= 0) return tendered
  const cash = tendered.filter(({ media }) => media === 'cash')
  const last = cash.pop() ?? { media: 'cash', amount: 0 }
  return [
    ...tendered.filter(({ media }) => media !== 'cash'),
    ...cash,
    { ...last, amount: r2(last.amount + change) },
  ]
}
