/*
 * Makes the PDF of one stored receipt. The ticket laid out from the shop's template comes first,
 * handed in already rendered or rendered here; when that fails, a plain document is put together
 * from the receipt row, its lines, its VAT and the shop's data. Shop data and receipt lines have
 * exported functions of their own, so that other documents can use them too.
 */
import type { Db } from '@zoltpos/local-db/store'
import { storedList, storedRecord } from '@zoltpos/local-db/stored-json'
import { underTheirDish } from '@zoltpos/pos-core/add-ons'
import { r2 } from '@zoltpos/pos-core/money'
import type { SplitLine } from '@zoltpos/pos-core/sale'
import { isoStamp, readStamp } from '@zoltpos/pos-core/time'
import { type TaxedLine, type VatBreakdown, vatSum, vatWithin } from '@zoltpos/pos-core/vat'
import { type Company, companyAt, merchant } from '@zoltpos/receipt/merchant'
import { paperNumberOf } from '@zoltpos/receipt/paper-number'
import { renderReceiptPDF, renderTicketPDF } from '@zoltpos/receipt/pdf'
import type { ReceiptRow } from '@zoltpos/receipt/receipt-row'
import { type ReceiptTicket, renderReceiptTicket } from '@zoltpos/receipt/receipt-ticket'
import { inOrderOf, linesSold } from '@zoltpos/receipt/sale-pricing'
import type { Till } from '@zoltpos/till/till'

type PdfTill = Pick<Till, 'db' | 'settings' | 'clock' | 'fiscal' | 'log'>

/** The shop's own ticket as a PDF, or a plain receipt when its template can't be laid out. */
export async function receiptPdf(
  till: PdfTill,
  receiptId: string,
  rendered?: ReceiptTicket | null,
): Promise<Buffer> {
  try {
    const ticket = rendered ?? renderReceiptTicket(till, receiptId)
    // Thrown for the catch below: a ticket that can't be had ends in the plain receipt, just as a
    // failed layout does.
    if (!ticket) throw new Error('receipt_context_unavailable')
    // Without this await a rejected layout would slip past the catch, and no plain receipt would
    // step in.
    return await renderTicketPDF(ticket.lines)
  } catch (error) {
    till.log.warn('[cloud] ticket-template PDF failed, fallback:', error)
    return renderReceiptPDF(plainReceipt(till, receiptId))
  }
}

type PdfLine = TaxedLine &
  Pick<SplitLine, 'order_item_id' | 'product_name' | 'qty' | 'unit_price' | 'vat_rate'>

function plainReceipt({ db, settings, clock }: PdfTill, receiptId: string) {
  // The id must belong to a stored receipt. The left joins keep its row without an order or a
  // table; those names are then null.
  const receipt = db
    .prepare<ReceiptRow & { table_name: string | null; customer_name: string | null }>(
      `SELECT r.*, t.name AS table_name, o.customer_name
       FROM receipts r LEFT JOIN orders o ON o.id = r.order_id LEFT JOIN tables t ON t.id = o.table_id
       WHERE r.id = ?`,
    )
    .get(receiptId)!
  const items = receiptLines(db, receipt)
  const { total } = receipt
  const vatBreakdown = (storedRecord(receipt.vat_breakdown) ?? {}) as VatBreakdown
  // The VAT stored with the receipt wins; it is worked out from the lines and the total only when
  // no breakdown was stored.
  const vat = Object.keys(vatBreakdown).length ? vatSum(vatBreakdown) : vatWithin(items, total)
  // This moment also picks the company data, so the paper names the shop as it was at the sale. An
  // unreadable stamp counts as now.
  const soldAt = readStamp(receipt.created_at) ?? clock.now()
  return {
    ...shopOf(settings, companyAt(db, settings, soldAt)),
    createdAt: isoStamp(soldAt),
    tableName: receipt.table_name,
    customerName: receipt.customer_name,
    items,
    subtotal: r2(total - vat),
    vat,
    total,
    receiptNumber: paperNumberOf(db, receiptId),
    vatBreakdown,
    paymentMethod: receipt.payment_method,
    amountCash: receipt.amount_cash,
    amountCard: receipt.amount_card,
    amountChange: receipt.amount_change,
  }
}

/** How the plain documents name the shop. */
export function shopOf(settings: Till['settings'], company?: Company) {
  const shop = merchant(settings, company)
  // Empty parts drop out before joining, so "Via Roma" without a number and "Torino" without a
  // postal code give "Via Roma, Torino".
  const street = [shop.address, shop.street_number].filter(Boolean).join(' ')
  const town = [shop.postal_code, shop.city].filter(Boolean).join(' ')
  return {
    restaurantName: shop.business_name,
    restaurantAddress: [street, town].filter(Boolean).join(', '),
    restaurantVat: shop.vat_number,
    receiptFooter: settings.get('receipt_footer'),
    lang: settings.get('app_language'),
  }
}

export function receiptLines(db: Db, receipt: ReceiptRow): PdfLine[] {
  const sold = linesSold<PdfLine & { id: string; course: number }>(db, receipt.id, receipt.order_id)
  const whole = underTheirDish(sold.sort((a, b) => a.course - b.course))
  const split = storedList<PdfLine>(receipt.split_lines)
  // A receipt with split lines of its own shows those, in the order of the whole bill; without
  // them it shows the whole bill.
  return split.length ? inOrderOf(whole, split) : whole
}
