/*
 * Turns a basket into a ticket and sends it to the till's printer. The items become ticket lines,
 * the current template renders them, and a heading and a foot are put around the result.
 * `printCodeSlip` only looks whether there is a code and then hands over to `printSlip`, which
 * prints with or without one. The answer is the printer's own, except for the refusal of a slip
 * without a code.
 */
import { numberOf } from '@zoltpos/pos-core/money'
import { ticketMerchant } from '@zoltpos/receipt/merchant'
import { banner, insertBeforeCut, renderTicket } from '@zoltpos/receipt/template'
import { centred } from '@zoltpos/receipt/text'
import type { PrintAnswer } from '@zoltpos/till/printer'
import type { TicketLine } from '@zoltpos/till/ticket-line'
import type { Till } from '@zoltpos/till/till'
import { cashierCodeFor, getCurrentTicketTemplate } from './documents'

/** A ticket that was parked or cancelled, or a credit note. */
export interface Slip {
  /** Printed as a barcode. */
  code?: string | null
  items?: { product_name?: string | null; qty?: number | null; unit_price?: number | null }[]
  total?: number | null
  staffId?: string | null
  labels?: { title?: string | null; hint?: string | null }
}

/** A slip that somebody comes back with: without its code it would be worth nothing. */
export async function printCodeSlip(till: Till, slip: Slip, title: string): Promise<PrintAnswer> {
  return slip?.code?.trim() ? printSlip(till, slip, title) : { ok: false, reason: 'missing_code' }
}

export function printSlip(till: Till, slip: Slip, defaultTitle: string): Promise<PrintAnswer> {
  const { db, settings, clock, fiscal } = till
  const code = slip.code?.trim() ?? ''
  const hint = slip.labels?.hint?.trim()
  const heading = banner(slip.labels?.title?.trim() || defaultTitle)
  const basket = (Array.isArray(slip.items) ? slip.items : []).map((item) => {
    const qty = numberOf(item.qty)
    const unit_price = numberOf(item.unit_price)
    return { name: String(item.product_name ?? ''), qty, unit_price, line_total: qty * unit_price }
  })
  const gross = basket.reduce((sum, line) => sum + line.line_total, 0)
  // A stated total wins, even one of 0. Without it the lines are added up: 2 at 3.50 and 1 at 4
  // give 11.
  const total = typeof slip.total === 'number' ? slip.total : gross
  const now = new Date(clock.now())
  const ticket = renderTicket(getCurrentTicketTemplate(settings), {
    ...ticketMerchant(settings),
    cashier_code: cashierCodeFor(db, slip.staffId),
    ticket_number: code.slice(-8) || null,
    basket,
    basket_total: total,
    // The lines stand at their full price.
    deductions: { gross, total },
    timestamp: now,
    payment_timestamp: now,
  })
  const foot: TicketLine[] = [{ kind: 'separator' }, ...heading]
  // A code of blanks was trimmed to nothing above, so it prints no barcode.
  if (code) {
    foot.push({ kind: 'barcode', data: code, type: 'CODE128' }, centred(code, { bold: true, size: 'large' }))
  }
  if (hint) foot.push(centred(hint))
  foot.push(...fiscal.belgian.notValidMention(), { kind: 'feed', lines: 1 })
  // The foot has to go in before the cut, or barcode and hint would come out on the next piece of
  // paper.
  return till.printer.print([...heading, ...insertBeforeCut(ticket, foot)])
}
