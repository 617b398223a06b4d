/*
 * Lays out the paper slip of a refund as ticket lines. Refund lines of the same order line are
 * first merged into one with its quantity and worth; the goods, their total, the ways the money
 * goes back and any returned points then follow in print order. The merging is exported, since a
 * fiscal device needs it too.
 */
import { isCreditNote } from '@zoltpos/pos-core/cart-lines'
import { r2 } from '@zoltpos/pos-core/money'
import { labelOnPaper, PAYMENT_MEDIA } from '@zoltpos/pos-core/payments'
import { toThousandths } from '@zoltpos/pos-core/refund-quantities'
import { asPieces } from '@zoltpos/pos-core/weight'
import { centred, fmtMoney } from '@zoltpos/receipt/text'
import type { TicketLine } from '@zoltpos/till/ticket-line'
import type { SoldItem } from './items-of-sale'
import { type PreparedRefund, waysBack } from './ways-back'
import type { WrittenReceipt } from './write-receipt'

const row = (left: string, right: string): TicketLine => ({ kind: 'two-col', left, right })
const rule: TicketLine = { kind: 'separator' }

export interface WholeLine {
  src: SoldItem
  qty: number
  worth: number
}

/** Odd cents make several lines of one: on paper, and for a fiscal device, it is one. */
export function wholeLines(lines: PreparedRefund['lines']): WholeLine[] {
  // Keyed by order line, in order of first appearance: 2 at 3.33 and 1 at 3.34 become 3 worth
  // 10.00.
  const whole = new Map<string, WholeLine>()
  for (const { src, qty, unitEff } of lines) {
    const { qty: before = 0, worth = 0 } = whole.get(src.id) ?? {}
    // Each line is rounded to cents before it is added, so the sum matches the single amounts.
    // Rounding the quantity keeps 0.1 + 0.2 at 0.3.
    whole.set(src.id, { src, qty: toThousandths(before + qty), worth: r2(worth + r2(qty * unitEff)) })
  }
  return [...whole.values()]
}

/** What the customer gets on paper with the money. */
export function refundSlip(
  { source, lines, payments }: PreparedRefund,
  refund: WrittenReceipt & { points: number },
  footer: string[],
): TicketLine[] {
  // Credit notes are neither listed nor part of the total, yet waysBack below still gets all
  // lines.
  const goods = wholeLines(lines).filter(({ src }) => !isCreditNote(src))
  const ways = waysBack({ lines, payments }).map(({ media, label, amount }) => {
    const name =
      media === 'avoir' ? label : `${PAYMENT_MEDIA[media].names[1]} ${labelOnPaper({ media, label })}`
    // Trimmed because an empty label would leave a space at the end.
    return { name: String(name).trim(), amount }
  })
  const total = goods.reduce((sum, { worth }) => sum + worth, 0)
  // A single way back is named without an amount; several get a row each with theirs, and none
  // prints nothing. Points appear only when some were returned.
  return [
    centred('RESO / NOTA DI CREDITO', { bold: true, size: 'large' }),
    rule,
    row('Reso n.', `${refund.receipt_number}/${refund.receipt_year}`),
    row('Rif. scontrino', `${source.receipt_number}/${source.receipt_year}`),
    rule,
    // A deposit that was taken off the bill is charged again: its amount has no minus.
    ...goods.map(({ src, qty, worth }) => {
      // The quantity that comes back replaces the sold one before it is turned into pieces.
      const back = asPieces({ ...src, qty })
      return row(`${back.qty} x ${back.product_name}`, fmtMoney(-worth))
    }),
    rule,
    row('TOTALE RESO', fmtMoney(-total)),
    ...(ways.length === 1
      ? [row('Rimborso', ways[0]!.name)]
      : ways.length
        ? [row('Rimborso', ''), ...ways.map(({ name, amount }) => row(name, fmtMoney(amount)))]
        : []),
    ...(refund.points ? [row('Punti resi', String(refund.points))] : []),
    ...footer.map((text) => centred(text)),
    { kind: 'feed', lines: 1 },
    { kind: 'cut' },
  ]
}
