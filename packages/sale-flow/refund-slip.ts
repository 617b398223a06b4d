import type { RefundLine } from '@zoltpos/pos-core/refund-quantities'
import { centred, fmtMoney } from '@zoltpos/receipt/text'
import type { TicketLine } from '@zoltpos/till/ticket-line'
import type { PreparedRefund, SoldItem } from './prepare-refund'
import type { WrittenReceipt } from './write-receipt'

const row = (left: string, right: string): TicketLine => ({ kind: 'two-col', left, right })
const rule: TicketLine = { kind: 'separator' }

/** What the customer gets on paper with the money. */
export function refundSlip(
  { source, lines, total }: PreparedRefund,
  refund: WrittenReceipt,
  method: string,
  footer: string[],
): TicketLine[] {
  return [
    centred('RESO / NOTA DI CREDITO', { bold: true, size: 'large' }),
    rule,
    row('Reso n.', `${refund.receipt_number}/${refund.receipt_year}`),
    row('Rif. scontrino', `${source.receipt_number}/${source.receipt_year}`),
    rule,
    ...lines.map(slipLine),
    rule,
    row('TOTALE RESO', `-${fmtMoney(total)}`),
    row('Rimborso', method === 'cash' ? 'Contanti' : 'Carta'),
    ...footer.map((text) => centred(text)),
    { kind: 'feed', lines: 1 },
    { kind: 'cut' },
  ]
}

/** A deposit that was taken off the bill is charged again: its amount has no minus. */
const slipLine = ({ src, qty, unitEff }: RefundLine<SoldItem>) =>
  row(`${qty} x ${src.product_name}`, fmtMoney(-qty * unitEff))
