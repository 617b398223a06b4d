import type { TicketLine } from '@zoltpos/till/ticket-line'
import { buildReceiptTicketContext, type TicketTill } from './context'
import { renderTicket, type TicketContext } from './template'

export interface ReceiptTicket {
  context: TicketContext
  lines: TicketLine[]
}

/** A stored receipt on the shop's template: what goes to paper and into a PDF. */
export function renderReceiptTicket(till: TicketTill, receiptId: string): ReceiptTicket | null {
  const context = buildReceiptTicketContext(till, receiptId)
  return context && { context, lines: renderTicket('', context) }
}

/** The form that is uploaded with the receipt; null when it would be too large. */
export function snapshotOf(_ticket: ReceiptTicket): TicketLine[] | null {
  throw new Error('not built: snapshotOf')
}

export function renderReceiptSnapshot(till: TicketTill, receiptId: string): TicketLine[] | null {
  const ticket = renderReceiptTicket(till, receiptId)
  return ticket && snapshotOf(ticket)
}
