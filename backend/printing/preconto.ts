/*
 * Prints the provisional bill of an order and returns the print answer together with what is still
 * owed. When the SCE mode is active the bill is signed first, under the order's turn and a claim
 * on it, and a refusal ends the call before anything reaches the printer. The amounts are read
 * after that step and feed both the paper and the returned figures. A signed event that has a
 * layout wraps the rendered template in it; otherwise the plain form is printed, with deductions,
 * note and provisional mention put in before the cut.
 */
import { beSceActive } from '@zoltpos/fiscal-engine/devices'
import { underTheirDish } from '@zoltpos/pos-core/add-ons'
import { r2 } from '@zoltpos/pos-core/money'
import { orderNote } from '@zoltpos/pos-services/kitchen/ticket'
import { type Order, orderById } from '@zoltpos/pos-services/orders/bill/order'
import { inTurnOfOrders } from '@zoltpos/pos-services/orders/bill/turn'
import { type GuestBill, guestBill } from '@zoltpos/pos-services/orders/money/due'
import { claimOrder } from '@zoltpos/pos-services/orders/peers/claim'
import { type Deductions, deductionLines, deductionRows } from '@zoltpos/receipt/basket'
import { ticketLabels } from '@zoltpos/receipt/labels'
import { guestLanguage, printedNames } from '@zoltpos/receipt/line-names'
import { pricedLines } from '@zoltpos/receipt/line-totals'
import { merchant } from '@zoltpos/receipt/merchant'
import { promoLabels } from '@zoltpos/receipt/promo-labels'
import { takenOff } from '@zoltpos/receipt/sale-pricing'
import { insertBeforeCut, renderTicket, type TicketContext } from '@zoltpos/receipt/template'
import { centred, fmtMoney } from '@zoltpos/receipt/text'
import { vatDetailsOf } from '@zoltpos/receipt/vat-table'
import type { PrintAnswer } from '@zoltpos/till/printer'
import type { TicketLine } from '@zoltpos/till/ticket-line'
import type { Till } from '@zoltpos/till/till'
import {
  cashierCodeFor,
  cashierForOrder,
  clientForOrder,
  getCurrentTicketTemplate,
  type SigningRefusal,
  signed,
  vatLeft,
} from './documents'

/**
 * What remains to be paid and the VAT on it. It goes back to the caller beside the print answer
 * even when the printer fails, since it does not depend on the paper.
 */
interface Owed {
  left: number
  vat: number
}

/** The bill that a table sees before it pays. */
export async function printPreconto(
  till: Till,
  orderId: string,
  staffId: string | null = null,
): Promise<(PrintAnswer & { owed?: Owed }) | SigningRefusal> {
  const { db, settings, fiscal, printer } = till
  const order = orderById(db, orderId)
  if (!order) return { ok: false, reason: 'order_not_found' }
  // Without SCE the constant passes the check below, and its null event id leads to the plain
  // form.
  const signing = beSceActive(db) ? await signBill(till, orderId, staffId) : NOT_SIGNED
  if (!signing.ok) return signing

  const template = getCurrentTicketTemplate(settings)
  const context: TicketContext = {
    ...merchant(settings),
    lang: guestLanguage(db, settings, orderId),
    client: clientForOrder(db, orderId),
    timestamp: new Date(till.clock.now()),
  }
  // Read after the wait for the signature, so that a payment booked meanwhile is counted. The
  // paper and the owed amounts share this one bill and cannot disagree.
  const bill = guestBill(db, orderId, till.clock.now())
  const owed = { left: bill.left, vat: vatLeft(till, orderId, bill) }
  const layout = signing.eventId ? fiscal.belgian.eventLayout(signing.eventId) : null
  if (layout) {
    const signedContext = { ...context, cashier_code: cashierCodeFor(db, staffId, orderId) }
    // These follow the template inside the event's layout: first what was paid and what is left,
    // then the order's note.
    const more = [...waitingOn(bill, context.lang), ...noteOf(order)]
    const lines = layout(template, (text) => [...renderTicket(text, signedContext), ...more])
    return { ...(await printer.print(lines)), owed }
  }
  return { ...(await printer.print(plainPreconto(till, order, bill, template, context))), owed }
}

const NOT_SIGNED = { ok: true, eventId: null } as const

/** Somebody may be taking the table's money, or sending the dishes that would be signed with its bill. */
const signBill = (till: Till, orderId: string, staffId: string | null) =>
  inTurnOfOrders(till, [orderId], async () => {
    const claim = await claimOrder(till, orderId)
    // Only this refusal stops the signing. With any other failed claim the bill is still signed,
    // just without a claim to give back afterwards.
    if (!claim.ok && claim.reason === 'paid_elsewhere') return { ok: false, reason: 'order_ended' } as const
    try {
      return await signed(() => till.fiscal.belgian.signPreBill(orderId, staffId))
    } finally {
      // Runs after a refused signature or an exception too, so a claim that was won does not
      // outlive the attempt.
      if (claim.ok) claim.end()
    }
  })

function plainPreconto(
  { db }: Till,
  order: Order,
  bill: GuestBill,
  template: string,
  context: TicketContext,
): TicketLine[] {
  const promos = promoLabels(bill)
  // Line totals are matched to the basket by position, so pricing and names must both start from
  // this same ordered list. Promo labels are looked up by line id instead.
  const ordered = underTheirDish(bill.lines)
  const { lineTotals, deductions } = pricedLines(ordered, bill.total, {
    ...takenOff(bill),
    paid: bill.taken,
  })
  // The total given to the template is what is left, not the full bill, and the VAT table is built
  // on the same remainder. For 4 x 5.00 with 10 % off and nothing paid, the line shows 20.00 and
  // the total 18.00.
  const lines = renderTicket(template, {
    ...context,
    cashier_code: cashierForOrder(db, order.id),
    basket: printedNames(db, ordered, context.lang).map(({ id, product_name, qty, unit_price }, at) => ({
      name: product_name,
      qty,
      unit_price,
      line_total: lineTotals[at]!,
      promo: promos[id],
    })),
    basket_total: bill.left,
    vat_details: vatDetailsOf(bill.linesLeft, bill.left),
  })
  return insertBeforeCut(lines, [
    ...deductionsOn(bill, deductions, context.lang),
    ...noteOf(order),
    centred(ticketLabels(context.lang).provisional_bill, { bold: true }),
    { kind: 'feed', lines: 1 },
  ])
}

/** What the waiter has to know when he brings it: whose birthday it is. */
function noteOf(order: Order): TicketLine[] {
  const note = orderNote(order)
  return note ? [centred(note, { bold: true }), { kind: 'feed', lines: 1 }] : []
}

function deductionsOn(bill: GuestBill, deductions: Deductions, language?: string): TicketLine[] {
  // No deduction rows means no block at all, not even the feed. The line with what is left to pay
  // is added only once some money has been taken.
  const rows = deductionRows(deductions)
  if (rows.length === 0) return []
  return [
    ...deductionLines(deductions.gross, rows, language),
    ...(bill.taken > 0 ? [leftToPay(bill, language)] : []),
    { kind: 'feed', lines: 1 },
  ]
}

/** The module knows what receipts have sold, not who has paid without one. */
function waitingOn(bill: GuestBill, language?: string): TicketLine[] {
  // The part of the money taken that the bill does not yet count as paid. With 30 taken and 20
  // paid, the paper gets a paid line of minus 10 and then the amount left; at zero or below
  // neither line is printed.
  const waiting = r2(bill.taken - bill.paid)
  if (waiting <= 0) return []
  const paid = { left: ticketLabels(language).paid, right: `-${fmtMoney(waiting)}` }
  return [{ kind: 'two-col', ...paid }, leftToPay(bill, language)]
}

const leftToPay = ({ left }: GuestBill, language?: string): TicketLine => ({
  kind: 'two-col',
  left: ticketLabels(language).left_to_pay,
  right: fmtMoney(left),
})
