/*
 * Builds two fixed tickets, one for a printer and one for a named station, as lists of lines; the
 * caller gives the time and does the printing.
 */
import { centred, dateAndTime } from '@zoltpos/receipt/text'
import type { TicketLine } from '@zoltpos/till/ticket-line'

const title = centred('TEST IMPRESSION', { bold: true, size: 'large' })
const stamp = (now: number) => centred(`ZoltPos - test ${dateAndTime(new Date(now))}`)

export const printerTest = (now: number): TicketLine[] => [
  title,
  { kind: 'separator' },
  stamp(now),
  { kind: 'feed' },
  centred("Si vous lisez ceci, l'imprimante est OK."),
  { kind: 'feed', lines: 2 },
  { kind: 'cut' },
]

/**
 * An empty name prints as Station too.
 */
export const stationTest = (name: string | undefined, now: number): TicketLine[] => [
  title,
  { kind: 'separator' },
  centred(name || 'Station', { bold: true }),
  stamp(now),
  { kind: 'feed', lines: 2 },
  { kind: 'cut' },
]
