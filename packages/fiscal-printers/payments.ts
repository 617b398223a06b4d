import { r2 } from '@zoltpos/pos-core/money'
import { keptPayments, type Media, type PaymentLine, sumChange } from '@zoltpos/pos-core/payments'
import type { RtPayment } from './client'

/** What the document calls a payment that carries no name of its own. */
const DOC_LABELS: Record<Media, string> = {
  cash: 'CONTANTI',
  card: 'CARTA',
  card_debit: 'CARTA DI DEBITO',
  card_credit: 'CARTA DI CREDITO',
  check: 'ASSEGNO',
  meal_voucher: 'BUONO PASTO',
  gift_card: 'BUONO REGALO',
  avoir: 'BUONO RESO',
  vidange: 'BUONO VUOTI',
  suspended: 'SOSPESO',
  unpaid_goods: 'NON RISCOSSO BENI',
  unpaid_services: 'NON RISCOSSO SERVIZI',
  unpaid_invoice: 'NON RISCOSSO FATTURA',
  other: 'ALTRO',
}

/** The printer is told what the customer handed over, cash last, and computes the change by itself. */
export function rtPaymentsFromLines(lines: readonly PaymentLine[]): RtPayment[] {
  const change = sumChange(lines)
  return handedOver(keptPayments(lines), change).map(({ media, amount, label, qty }) => ({
    type: media,
    amount,
    description: label || DOC_LABELS[media],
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
