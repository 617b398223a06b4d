/*
 * Turns the record of a fiscal printer's paper into the text lines that the receipt printer's
 * paper is made of, so that both can be drawn alike. Paper without a total gives just its own
 * lines; with one, they stand between a heading and the total, payments and document number.
 */
import type { PaperLine as PrintedLine } from '../paper'
import type { Paper } from './paper'

const WIDTH = 42
const TITLES: Partial<Record<Paper['kind'], string>> = {
  sale: 'DOCUMENTO COMMERCIALE',
  refund: 'DOCUMENTO DI RESO',
  void: 'DOCUMENTO DI ANNULLO',
  voided: 'DOCUMENTO ANNULLATO',
}

const line = (text: string, look: { align?: 'center'; bold?: boolean } = {}): PrintedLine => ({
  kind: 'text',
  align: look.align ?? 'left',
  runs: [{ text, bold: look.bold ?? false, underline: false, invert: false, wide: 1, high: 1 }],
})

const euros = (cents: number) => (cents / 100).toFixed(2).replace('.', ',')
/**
 * The right side stays whole and the left is cut to leave a space between them: with "12,50" on
 * the right, the left gets 36 signs at most and is padded to 37.
 */
const row = (left: string, right: string) =>
  left.slice(0, WIDTH - right.length - 1).padEnd(WIDTH - right.length) + right

/** A fiscal printer's paper, as it lies on the counter. */
export function fiscalTicket({
  kind,
  lines,
  payments = [],
  totalCents,
  of,
  z,
  number,
  at,
}: Paper): PrintedLine[] {
  // A quantity other than 1 takes a line of its own above the goods. At 22% and 1250 cents the
  // right side is 12 signs wide, which leaves 29 for the name.
  const goods = lines.flatMap(({ text, qty = 1, cents, vatRate }) => [
    ...(qty === 1 ? [] : [line(`  ${qty} x`)]),
    line(
      cents === undefined
        ? text
        : row(text, `${vatRate === undefined ? '' : `${vatRate}%`} ${euros(cents).padStart(8)}`),
    ),
  ])
  if (totalCents === undefined) return goods
  return [
    line(TITLES[kind] ?? '', { align: 'center', bold: true }),
    ...(of ? [line(`del documento ${of.z}-${of.number}`, { align: 'center' })] : []),
    line(''),
    ...goods,
    line('-'.repeat(WIDTH)),
    line(row('TOTALE EURO', euros(totalCents)), { bold: true }),
    ...payments.map(({ text, cents }) => line(row(text, euros(cents)))),
    line(''),
    line(row(new Date(at).toLocaleString('it-IT'), `DOCUMENTO N. ${z}-${number}`)),
  ]
}
