import type { TicketLine } from '@zoltpos/till/ticket-line'
import type { NonFiscalLine } from './printer'

type Pitch = '1' | '2' | '3' | '4' | '5' | '6'

const COLUMNS: Record<Pitch, number> = { 1: 32, 2: 32, 3: 42, 4: 32, 5: 16, 6: 32 }

export const pitchOf = (text: string | undefined): Pitch =>
  text && Object.hasOwn(COLUMNS, text) ? (text as Pitch) : '1'

/** A ticket as plain lines: this printer draws neither pictures nor QR codes, and cuts by itself. */
export function renderK3fLines(ticket: readonly TicketLine[], pitch: Pitch = '1'): NonFiscalLine[] {
  const columns = COLUMNS[pitch]
  return ticket.flatMap((line) => textsOf(line, columns)).map((text) => ({ text, pitch }))
}

function textsOf(line: TicketLine, columns: number): string[] {
  switch (line.kind) {
    case 'text':
      return [fit(line.text, columns, line.align)]
    case 'two-col':
      return [twoCol(line.left, line.right, columns)]
    case 'separator':
      return [(line.char || '-').repeat(columns).slice(0, columns)]
    case 'feed':
      return Array.from({ length: line.lines ?? 1 }, () => '')
    case 'barcode':
      return [fit(line.data, columns, 'C')]
    default:
      return []
  }
}

export function fit(text: string, columns: number, align: 'L' | 'C' | 'R' = 'L'): string {
  const shown = text.slice(0, columns)
  const free = columns - shown.length
  return ' '.repeat(align === 'R' ? free : align === 'C' ? Math.floor(free / 2) : 0) + shown
}

export function twoCol(left: string, right: string, columns: number): string {
  const amount = right.slice(0, columns - 1)
  return left.slice(0, columns - amount.length - 1).padEnd(columns - amount.length) + amount
}

/** Shows which pitch reads best on a printer. */
export const fontSampleLines = (): NonFiscalLine[] =>
  (['1', '2', '3', '4', '6'] as const).flatMap((pitch) => {
    const columns = COLUMNS[pitch]
    const samples = ['1234567890'.repeat(5), 'coe 8B 5S 0O 1lI acegs', 'Caffe Espresso 2x  12,80']
    return [
      { text: `--- PITCH ${pitch} (${columns} col.) ---`, pitch: '1' },
      ...samples.map((text) => ({ text: text.slice(0, columns), pitch })),
      { text: '', pitch: '1' },
    ]
  })
