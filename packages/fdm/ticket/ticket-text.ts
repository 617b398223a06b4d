/*
 * Small builders and formatters that the blocks and the layout share for printing. They turn
 * texts, amounts and time stamps into ticket lines and keep no state. Event times are only
 * rearranged as text, so the hour stays as signed; times from elsewhere are first brought to local
 * time.
 */
import { readStamp, localStamp as wallTime } from '@zoltpos/pos-core/time'
import { centred, decimals } from '@zoltpos/receipt/text'
import type { TicketLine } from '@zoltpos/till/ticket-line'
import { round4 } from '../amounts'
import type { FdmRef, VatCalc } from '../event'
import type { Mentions } from './ticket-labels'

/**
 * The `bold` key is left out unless it is wanted, rather than set to false.
 */
export const text = (content: string, bold = false): TicketLine => ({
  kind: 'text',
  text: content,
  align: 'L',
  ...(bold && { bold }),
})
export const twoCol = (left: string, right: string): TicketLine => ({ kind: 'two-col', left, right })
export const separator: TicketLine = { kind: 'separator' }
export const heading = (content: string) => centred(content, { bold: true, size: 'large' })
export const strong = (content: string) => centred(content, { bold: true })

/**
 * Uses a decimal comma and no padding: 1.5 gives "1,5" and 2 gives "2".
 */
export const qtyText = (qty: number): string => String(round4(qty)).replace('.', ',')

/** "30.03.2025 14:05" for an event's own time, whatever the till's zone. */
export const beDateTime = (stamp: string): string =>
  stamp.replace(/^(\d{4})-(\d\d)-(\d\d)T(\d\d:\d\d).*$/, '$3.$2.$1 $4')

/** The same on the till's wall, for times that came from elsewhere. */
export function localStamp(stamp: string): string {
  // Only a stamp that ends in Z or an offset such as +02:00 can be converted. One without is taken
  // as local time already, and one that can't be read is formatted as it stands.
  const at = /(Z|[+-]\d\d:?\d\d)$/.test(stamp) ? readStamp(stamp) : null
  // The T is put back because `beDateTime` looks for it.
  return beDateTime(at === null ? stamp : wallTime(at).replace(' ', 'T'))
}

/** Amounts under the heading of `vat_head`. */
export const vatRow = ({ label, rate, taxableAmount, vatAmount, totalAmount }: VatCalc): TicketLine =>
  text(
    [
      `${decimals(rate)}%`.padStart(6),
      label,
      decimals(taxableAmount).padStart(8),
      decimals(vatAmount).padStart(7),
      decimals(totalAmount).padStart(7),
    ].join(' '),
  )

/**
 * With a signature the fourth line ends in its label and the value gets a line to itself. Null,
 * empty or left out, it leaves four lines.
 */
export function fdmRefLines(ref: FdmRef, signature?: string | null): TicketLine[] {
  const { fdmId, fdmDateTime, eventLabel, eventCounter, totalCounter } = ref
  return [
    `fdmId: ${fdmId};`,
    `fdmDateTime: ${fdmDateTime};`,
    `Event: ${eventLabel}; eventCounter: ${eventCounter};`,
    `totalCounter: ${totalCounter};${signature ? ' shortSignature:' : ''}`,
    ...(signature ? [`${signature};`] : []),
  ].map((line) => text(line))
}

export const notValid = ({ not_valid }: Mentions): TicketLine => strong(not_valid)
