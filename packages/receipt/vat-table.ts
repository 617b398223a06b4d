/*
 * Splits what was charged into net and tax for each VAT rate, then sets the result as a table in
 * fixed-width text. vatDetailsOf makes the rows that a ticket context carries, and vatDetailsLines
 * prints them later in the ticket's language. Without rows nothing is printed, not even the
 * heading.
 */
import { type TaxedLine, vatOnReceipt } from '@zoltpos/pos-core/vat'
import type { TicketLine } from '@zoltpos/till/ticket-line'
import { ticketLabels } from './labels'
import { decimals } from './text'

/**
 * The rate is a percentage, 21 for 21%. The gross isn't kept but added up when printed.
 */
export interface VatRow {
  rate: number
  base: number
  vat: number
}

/** The VAT in what was charged, by rising rate; none when a line's rate isn't known. */
export function vatDetailsOf(lines: readonly TaxedLine[], charged: number): VatRow[] | undefined {
  const known = lines.every(({ vat_rate }) => typeof vat_rate === 'number' && Number.isFinite(vat_rate))
  // A single line without a rate cancels the whole table, since the rest wouldn't add up to the
  // charge. An empty list passes the check above, so it is tested here.
  if (lines.length === 0 || !known) return undefined
  // Object keys are strings and don't come in numeric order when a rate has decimals, hence the
  // conversion and the sort.
  const rows = Object.entries(vatOnReceipt(lines, charged))
    .map(([rate, { base, vat }]) => ({ rate: Number(rate), base, vat }))
    .sort((a, b) => a.rate - b.rate)
  return rows.length > 0 ? rows : undefined
}

export function vatDetailsLines(context: { vat_details?: VatRow[]; lang?: string }): TicketLine[] {
  const rows = context.vat_details ?? []
  if (rows.length === 0) return []
  const labels = ticketLabels(context.lang)
  const table = [
    row([labels.vat_rate, labels.vat_net, labels.vat_tax, labels.vat_gross], true),
    ...rows.map(({ rate, base, vat }) => row([`${decimals(rate)}%`, ...amounts(base, vat)])),
  ]
  if (rows.length > 1) {
    const base = rows.reduce((sum, each) => sum + each.base, 0)
    const vat = rows.reduce((sum, each) => sum + each.vat, 0)
    table.push(row(['', ...amounts(base, vat)], true))
  }
  return table
}

const amounts = (base: number, vat: number) => [decimals(base), decimals(vat), decimals(base + vat)]

/**
 * Columns of 6, 8, 8 and 8 with spaces between make 33 characters. Padding never shortens, so a
 * longer text pushes its row out of line.
 */
const row = ([first = '', ...others]: string[], bold = false): TicketLine => ({
  kind: 'text',
  text: [first.padEnd(6), ...others.map((text) => text.padStart(8))].join(' '),
  align: 'L',
  ...(bold && { bold }),
})
