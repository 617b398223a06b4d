/*
 * Gives guests their bills and receipts in digital form: ticket lines for a screen, or a PDF
 * behind an address with a QR code for it. Both PDF paths prefer the back office's address and
 * fall back on a copy that the till publishes itself. For a PDF the order or receipt is looked up
 * first, and a missing one stops the work with an error. Both paths end in one shared step, which
 * throws when there is no address at all.
 */
import { uploadReceipt } from '@zoltpos/cloud-sync/receipts/receipt-upload'
import { underTheirDish } from '@zoltpos/pos-core/add-ons'
import { webAddressOf } from '@zoltpos/pos-core/fields'
import { r2, toCents } from '@zoltpos/pos-core/money'
import { isoStamp } from '@zoltpos/pos-core/time'
import { orderNote } from '@zoltpos/pos-services/kitchen/ticket'
import { type GuestBill, guestBill } from '@zoltpos/pos-services/orders/money/due'
import { handOut } from '@zoltpos/receipt/handed-out'
import { guestLanguage, printedNames } from '@zoltpos/receipt/line-names'
import { pricedLines } from '@zoltpos/receipt/line-totals'
import { renderPrecontoPDF } from '@zoltpos/receipt/pdf'
import { receiptById } from '@zoltpos/receipt/receipt-row'
import { renderReceiptSnapshot } from '@zoltpos/receipt/receipt-ticket'
import { takenOff } from '@zoltpos/receipt/sale-pricing'
import { within } from '@zoltpos/runtime/within'
import { receiptPdf, shopOf } from '@zoltpos/sale-flow/receipt-pdf'
import type { TicketLine } from '@zoltpos/till/ticket-line'
import type { Till } from '@zoltpos/till/till'
import { vatLeft } from '../printing/documents'

/** A ticket for the screen: its QR codes come as images. */
export type PaperLine = TicketLine & { png?: string }

/**
 * Gives null when there is no snapshot to show. The lines keep their order, because Promise.all
 * returns its results in input order, whichever image is ready first.
 */
export async function receiptPaper(till: Till, receiptId: string): Promise<PaperLine[] | null> {
  const lines = renderReceiptSnapshot(till, receiptId)
  return lines && Promise.all(lines.map(withPng))
}

async function withPng(line: TicketLine): Promise<PaperLine> {
  // Other lines, and QR lines without data, come back as plain copies with no png key.
  if (line.kind !== 'qrcode' || !line.data) return { ...line }
  // A code too long for an image is left out of the picture; it is still on the paper.
  const png = await qrOf(line.data, 240).catch(() => undefined)
  return { ...line, png }
}

async function qrOf(text: string, width = 256) {
  // The library is loaded when a code is first needed, not together with this module.
  const { default: codes } = await import('qrcode')
  return codes.toDataURL(text, { margin: 1, width })
}

interface OrderHead {
  id: string
  customer_name: string | null
  notes: string | null
  table_name: string | null
}

/**
 * The left join keeps an order that has no table; its table_name is then null. An unknown id gives
 * no row, which the callers test for.
 */
const orderHead = (till: Till, orderId: string) =>
  till.db
    .prepare<OrderHead>(
      `SELECT o.id, o.customer_name, o.notes, t.name AS table_name
       FROM orders o LEFT JOIN tables t ON t.id = o.table_id WHERE o.id = ?`,
    )
    .get(orderId)

/** The bill before payment, for the guest's phone: from the back office when it answers, else from this till. */
export async function precontoPdf(till: Till, orderId: string): Promise<{ url: string; qr: string }> {
  const order = orderHead(till, orderId)
  if (!order) throw new Error('Ordine non trovato')
  const bill = guestBill(till.db, orderId, till.clock.now())
  // The amount left includes VAT, so the subtotal is the difference: with 22 left and 2 of VAT in
  // it, the PDF shows 20.
  const vat = vatLeft(till, orderId, bill)
  const lang = guestLanguage(till.db, till.settings, orderId)
  // The totals, the PDF and the upload all work from this one arranged list.
  const items = underTheirDish(bill.lines)
  const { gross, manual, promo, prepaid } = pricedLines(items, bill.total, takenOff(bill)).deductions
  const pdf = await renderPrecontoPDF({
    ...shopOf(till.settings),
    lang,
    tableName: order.table_name,
    customerName: order.customer_name,
    note: orderNote(order),
    items: printedNames(till.db, items, lang),
    subtotal: r2(bill.left - vat),
    vat,
    total: bill.left,
    grossTotal: gross,
    discount: manual,
    promoTotal: promo,
    prepaid,
    paid: bill.taken,
    createdAt: isoStamp(till.clock.now()),
  })
  // Published before the upload is tried, so there is an address to fall back on when the back
  // office is slow or refuses.
  const local = till.peers.publishPdf(pdf, `preconto-${orderId.slice(-6)}.pdf`)
  const online = till.cloud.token()
    ? await uploadPreconto(till, order, { total: bill.left, items }, pdf)
    : null
  return published(till, online ?? local?.url)
}

const LONGEST_WAIT_MS = 4_000

async function uploadPreconto(
  till: Till,
  order: OrderHead,
  { total, items }: { total: number; items: GuestBill['lines'] },
  pdf: Buffer,
): Promise<string | null> {
  // The id joins the order with the amount in cents: asking again at 18.50 repeats the id ending
  // in 1850, while a changed total makes another one.
  const upload = uploadReceipt(till, {
    local_receipt_id: `preconto-${order.id}-${toCents(total)}`,
    receipt_number: null,
    receipt_year: null,
    total,
    amount_cash: 0,
    amount_card: 0,
    amount_change: 0,
    payment_method: 'preconto',
    table_name: order.table_name,
    customer_name: order.customer_name,
    vat_breakdown: {},
    items: items.map(({ product_name, qty, unit_price, vat_rate }) => ({
      product_name,
      qty,
      unit_price,
      vat_rate,
    })),
    voided: false,
    pdf_base64: pdf.toString('base64'),
  })
  // No answer in time and a refused upload both end as null, which makes precontoPdf use the
  // till's own address.
  const answer = await within(till.clock, LONGEST_WAIT_MS, upload)
  return answer?.ok ? answer.url : null
}

export async function receiptDocument(
  till: Till,
  receiptId: string,
): Promise<{ url: string; qr: string; source: 'cloud' | 'lan' }> {
  const receipt = receiptById(till.db, receiptId)
  if (!receipt) throw new Error('Scontrino non trovato')
  const online = webAddressOf(receipt.cloud_url)
  // Both are needed, the status and a usable address. This path returns before the order is looked
  // up or a PDF is made.
  if (receipt.cloud_status === 'uploaded' && online) {
    return { ...(await published(till, online)), source: 'cloud' }
  }
  // Only the existence of the order counts here; its row isn't used.
  if (!orderHead(till, receipt.order_id)) throw new Error('Ordine collegato non trovato')
  const pdf = await receiptPdf(till, receiptId)
  const local = till.peers.publishPdf(pdf, `scontrino-${receipt.receipt_number}.pdf`)
  return { ...(await published(till, local?.url)), source: 'lan' }
}

async function published(till: Till, url: string | undefined) {
  if (!url) throw new Error('Server locale non attivo')
  // The QR code holds the address itself, while the url field carries what handOut makes of it.
  return { url: handOut(till, url), qr: await qrOf(url) }
}
