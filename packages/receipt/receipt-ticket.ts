import type { Settings } from '@zoltpos/local-db/settings'
import type { TicketLine } from '@zoltpos/till/ticket-line'
import { buildReceiptTicketContext, type TicketTill } from './context'
import { defaultTemplate } from './default-template'
import { renderTicket, type TicketContext } from './template'

export interface ReceiptTicket {
  context: TicketContext
  lines: TicketLine[]
}

/** The shop's own template; one that holds nothing but blanks counts as none. */
export function getTicketTemplate(settings: Settings): string {
  const template = settings.text('ticket.template')
  return template.trim() ? template : defaultTemplate
}

/** A stored receipt on the shop's template: what goes to paper and into a PDF. */
export function renderReceiptTicket(till: TicketTill, receiptId: string): ReceiptTicket | null {
  const context = buildReceiptTicketContext(till, receiptId)
  return context && { context, lines: renderTicket(getTicketTemplate(till.settings), context) }
}

const LARGEST_SNAPSHOT = 65_536

/** The form that is uploaded with the receipt; null when it is too large even without pictures. */
export function snapshotOf({ context, lines }: ReceiptTicket): TicketLine[] | null {
  const shown = lines
    .filter(({ kind }) => kind !== 'cut')
    .map((line) =>
      // The reader of the online ticket already has its address.
      line.kind === 'qrcode' && line.data === context.qr_url
        ? { ...line, data: '', link: 'ticket' as const }
        : line,
    )
  const fits = (ticket: TicketLine[]) => JSON.stringify(ticket).length <= LARGEST_SNAPSHOT
  if (fits(shown)) return shown
  const plain = shown.filter(({ kind }) => kind !== 'image')
  return fits(plain) ? plain : null
}

export function renderReceiptSnapshot(till: TicketTill, receiptId: string): TicketLine[] | null {
  const ticket = renderReceiptTicket(till, receiptId)
  return ticket && snapshotOf(ticket)
}
