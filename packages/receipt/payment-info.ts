/*
 * Turns the payments of one receipt into text rows for paper, each a name and an amount. Stored
 * payment lines come first; if they give no text, the sums on the receipt's own row are used
 * instead. Either way, change handed back adds two closing rows: what was paid, and the change.
 */
import { r2 } from '@zoltpos/pos-core/money'
import { keptPayments, labelOnPaper, sumChange, sumPayments } from '@zoltpos/pos-core/payments'
import { paymentMediaLabel, ticketLabels } from './labels'
import { fmtMoney } from './text'

/** How a receipt was paid, as its own row sums it up. */
export interface PaidReceipt {
  payment_method?: string | null
  amount_cash?: number | null
  amount_card?: number | null
  amount_change?: number | null
}

export interface PaidLine {
  media: string
  amount: number
  is_change?: boolean
  label?: string | null
  qty?: number | null
}

/** One text for each payment, then what was paid and handed back. */
export function paymentInfoLines(
  receipt: PaidReceipt,
  language?: string | null,
  lines: readonly PaidLine[] = [],
): string[] {
  const texts = fromLines(lines, language)
  return texts.length > 0 ? texts : fromTotals(receipt, language)
}

const line = (name: string, amount: number) => `${name} : ${fmtMoney(amount)}`

function fromLines(lines: readonly PaidLine[], language?: string | null): string[] {
  const labels = ticketLabels(language)
  const change = sumChange(lines)
  const kept = keptPayments(lines)
  // What was handed back came in with the last cash: added to every cash line it would count twice.
  const overpaid = change > 0 ? kept.findLast(({ media }) => media === 'cash') : undefined
  // With a change of 8, a last cash line kept at 12 prints as 20. An earlier cash line keeps its
  // amount but also takes the "cash given" name.
  const texts = kept.map((payment) => {
    const { media, qty, amount } = payment
    const label = labelOnPaper(payment)
    const name = overpaid && media === 'cash' ? labels.cash_given : paymentMediaLabel(media, language)
    const count = media === 'meal_voucher' && qty && qty > 0 ? ` x${qty}` : ''
    // Compared by identity, so a second cash line of the same amount doesn't get the change as
    // well.
    return line(
      `${name}${count}${label ? ` (${label})` : ''}`,
      payment === overpaid ? amount + change : amount,
    )
  })
  if (change > 0) texts.push(line(labels.paid, sumPayments(lines)), line(labels.change, change))
  return texts
}

function fromTotals(receipt: PaidReceipt, language?: string | null): string[] {
  const labels = ticketLabels(language)
  const cash = r2(receipt.amount_cash ?? 0)
  const card = r2(receipt.amount_card ?? 0)
  const change = r2(receipt.amount_change ?? 0)
  const texts: string[] = []
  if (cash > 0) texts.push(line(change > 0 ? labels.cash_given : labels.cash, cash))
  if (card > 0) texts.push(line(labels.card, card))
  if (cash === 0 && card === 0) {
    const method = receipt.payment_method
    // Nobody paid any cash.
    const name = method === 'voucher' ? labels.voucher : method === 'cash' ? '' : method
    // The method "cash", an empty one and null all end as a dash.
    texts.push(`${labels.payment} : ${name || '—'}`)
  }
  // Here the cash still includes the change: 20 in cash, 5 by card and 8 back make 17 paid.
  if (change > 0) texts.push(line(labels.paid, cash + card - change), line(labels.change, change))
  return texts
}
