import { type BillFigures, billOf } from '@zoltpos/bill/totals'
import { underTheirDish } from '@zoltpos/pos-core/add-ons'
import { r2 } from '@zoltpos/pos-core/money'
import { deductionLines, deductionRows } from '@zoltpos/receipt/basket'
import { ticketLabels } from '@zoltpos/receipt/labels'
import { printedNames } from '@zoltpos/receipt/line-names'
import { ticketMerchant } from '@zoltpos/receipt/merchant'
import { promoLabels } from '@zoltpos/receipt/promo-labels'
import { insertBeforeCut, renderTicket, type TicketContext } from '@zoltpos/receipt/template'
import { centred } from '@zoltpos/receipt/text'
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
} from './documents'

/** The bill that a table sees before it pays. */
export async function printPreconto(
  till: Till,
  orderId: string,
  staffId: string | null = null,
): Promise<PrintAnswer | SigningRefusal> {
  const { db, settings, fiscal, printer } = till
  if (!db.prepare('SELECT 1 FROM orders WHERE id = ?').get(orderId)) {
    return { ok: false, reason: 'order_not_found' }
  }
  const bill = await signed(() => fiscal.belgian.signPreBill(orderId, staffId))
  if (!bill.ok) return bill

  const template = getCurrentTicketTemplate(settings)
  const context: TicketContext = {
    ...ticketMerchant(settings),
    client: clientForOrder(db, orderId),
    timestamp: new Date(till.clock.now()),
  }
  const layout = bill.eventId ? fiscal.belgian.eventLayout(bill.eventId) : null
  if (layout) {
    const signedContext = { ...context, cashier_code: cashierCodeFor(db, staffId, orderId) }
    return printer.print(layout(template, (text) => renderTicket(text, signedContext)))
  }
  return printer.print(plainPreconto(till, orderId, template, context))
}

function plainPreconto(
  { db, clock }: Till,
  orderId: string,
  template: string,
  context: TicketContext,
): TicketLine[] {
  const bill = billOf(db, orderId, clock.now())
  const promos = promoLabels(bill)
  const lines = renderTicket(template, {
    ...context,
    cashier_code: cashierForOrder(db, orderId),
    basket: printedNames(db, underTheirDish(bill.lines)).map(({ id, product_name, qty, unit_price }) => ({
      name: product_name,
      qty,
      unit_price,
      line_total: qty * unit_price,
      promo: promos[id],
    })),
    basket_total: bill.total,
    vat_details: vatDetailsOf(bill.lines, bill.total),
  })
  return insertBeforeCut(lines, [
    ...deductionsOf(bill, context.lang),
    centred(ticketLabels(context.lang).provisional_bill, { bold: true }),
    { kind: 'feed', lines: 1 },
  ])
}

function deductionsOf(bill: BillFigures, language?: string): TicketLine[] {
  const rows = deductionRows({
    manual: r2(bill.lineDiscount + bill.orderDiscount),
    promo: bill.promoTotal,
    prepaid: bill.prepaid,
  })
  return rows.length === 0 ? [] : [...deductionLines(bill.gross, rows, language), { kind: 'feed', lines: 1 }]
}
