/*
 * Lays a ticket out as rows of plain text for a printer with a fixed number of columns per pitch.
 * Each ticket line becomes no row, one or several; texts are first brought into the printer's own
 * spelling, then wrapped and padded with blanks. The result goes to `printNonFiscal`, each row
 * carrying its pitch.
 */
import type { TextLine, TicketLine } from '@zoltpos/till/ticket-line'
import { twoColumnLines, wrap } from '../text-layout'
import { k3fText } from './frames'
import type { NonFiscalLine } from './printer'

type Pitch = '1' | '2' | '3' | '4' | '5' | '6'

const COLUMNS: Record<Pitch, number> = { 1: 32, 2: 32, 3: 42, 4: 32, 5: 16, 6: 32 }

/**
 * A missing or unknown pitch falls back on '1' and its 32 columns instead of failing the ticket.
 */
export const pitchOf = (text: string | undefined): Pitch =>
  text && Object.hasOwn(COLUMNS, text) ? (text as Pitch) : '1'

/** A ticket as plain lines: this printer draws neither pictures nor QR codes, and cuts by itself. */
export function renderK3fLines(ticket: readonly TicketLine[], pitch: Pitch = '1'): NonFiscalLine[] {
  const columns = COLUMNS[pitch]
  // Where a barcode's number stands in letters too, it would be there twice.
  const texts = new Set(ticket.map((line) => line.kind === 'text' && line.text))
  // Barcodes are compared with the texts as they stand in the ticket, before any respelling, so
  // only an exact match drops the number.
  return ticket
    .filter((line) => line.kind !== 'barcode' || !texts.has(line.data))
    .flatMap((line) => textsOf(line, columns))
    .map((text) => ({ text, pitch }))
}

function textsOf(line: TicketLine, columns: number): string[] {
  switch (line.kind) {
    case 'text':
      // A text that tells the guest to read a code makes no sense where no code is drawn.
      return line.readsCode ? [] : placed(line.text, columns, line.align)
    case 'two-col':
      // Respelled before the columns are set, because that changes lengths: "TOTALE" shrinks to
      // "TOT." and "€" grows to "EUR". Rows that are still too wide are wrapped afterwards.
      return twoColumnLines(k3fText(line.left), k3fText(line.right), columns).flatMap((row) =>
        wrap(row, columns),
      )
    case 'separator':
      // Repeating and then cutting also suits a separator of several signs. An empty one becomes a
      // dash.
      return [(line.char || '-').repeat(columns).slice(0, columns)]
    case 'feed':
      return Array.from({ length: line.lines ?? 1 }, () => '')
    case 'barcode':
      return placed(line.data, columns, 'C')
    // Kinds without a case here, such as pictures, QR codes and cuts, leave no row.
    default:
      return []
  }
}

const placed = (text: string, columns: number, align: TextLine['align'] = 'L'): string[] =>
  wrap(k3fText(text), columns).map((row) => {
    // Each row has to fit its columns, since `repeat` throws on a negative number. Centring rounds
    // down: "Caffe" in 16 columns leaves 11 free and gets 5 blanks.
    const free = columns - row.length
    return ' '.repeat(align === 'R' ? free : align === 'C' ? Math.floor(free / 2) : 0) + row
  })

/** Shows which pitch reads best on a printer. */
export const fontSampleLines = (): NonFiscalLine[] =>
  (['1', '2', '3', '4', '6'] as const).flatMap((pitch) => {
    const columns = COLUMNS[pitch]
    // Fifty digits are more than the widest pitch holds, so cutting them shows the full width of
    // each.
    const samples = ['1234567890'.repeat(5), 'coe 8B 5S 0O 1lI acegs', 'Caffe Espresso 2x  12,80']
    return [
      { text: `--- PITCH ${pitch} (${columns} col.) ---`, pitch: '1' },
      ...samples.map((text) => ({ text: text.slice(0, columns), pitch })),
      { text: '', pitch: '1' },
    ]
  })
