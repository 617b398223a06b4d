/*
 * Draws pre-bills, plain receipts and printer tickets as PDFs on receipt-wide pages and returns
 * the finished bytes. Pre-bill and receipt share one middle part of header, details, items and
 * totals, and add their own banner and ending; tickets are drawn line by line by a module of their
 * own. Everything is placed from the document's current height downwards, so the order of the
 * calls is the order on paper, and code that draws at a fixed place has to set that height itself.
 */
import type { TicketLine } from '@zoltpos/till/ticket-line'
import { type PdfLabels, pdfLabels } from './labels'
import { type Doc, drawHr, MARGIN, WIDTH, write, writeColumns, writePdf } from './pdf-page'
import { dateAndTime } from './text'

interface DocumentData {
  lang?: string | null
  restaurantName: string
  restaurantAddress?: string
  restaurantVat?: string
  /** ISO 8601. */
  createdAt: string
  tableName?: string | null
  customerName?: string | null
  items: PdfItem[]
  subtotal: number
  vat: number
  total: number
  /**
   * Left out, it is the total plus the deductions.
   */
  grossTotal?: number
  discount?: number
  promoTotal?: number
  prepaid?: number
  /** Of a bill that others have paid a part of: `total` is what they left. */
  paid?: number
}

interface PdfItem {
  product_name: string
  qty: number
  unit_price: number
  /**
   * Not printed with the item; it only keeps rows of different rates apart.
   */
  vat_rate: number
}

interface PrecontoData extends DocumentData {
  note?: string | null
}

interface ReceiptData extends DocumentData {
  receiptNumber: number
  /**
   * By rate in percent, as text: "21" or "5.5".
   */
  vatBreakdown: Record<string, { base: number; vat: number }>
  paymentMethod: string
  amountCash: number
  amountCard: number
  amountChange: number
  receiptFooter?: string | null
}

const GREY = '#666666'

/** The ticket as the printer would print it. */
export async function renderTicketPDF(lines: readonly TicketLine[]): Promise<Buffer> {
  // Awaited before the drawing starts, because `writePdf` ends the document as soon as its
  // callback returns. Only tickets need the picture and QR code libraries that come with it.
  const { drawTicketLine } = await import('./pdf-ticket')
  // The height of a page, not of the ticket: longer ones go on over further pages.
  return writePdf(1200, (doc) => {
    for (const line of lines) drawTicketLine(doc, line)
  })
}

/** The bill before it is paid. */
export function renderPrecontoPDF(bill: PrecontoData): Promise<Buffer> {
  const labels = pdfLabels(bill.lang)
  return writePdf(600, (doc) => {
    drawBanner(doc, { fill: '#FBBF24', ink: '#1F1300' }, labels.preconto_title, labels.preconto_sub)
    drawBill(doc, bill, labels)
    if (bill.note) write(doc, bill.note, { font: 'Helvetica-Bold', align: 'center' })
    doc.moveDown(0.5)
    for (const note of [labels.preconto_note1, labels.preconto_note2]) drawNote(doc, note)
  })
}

/** A plain receipt, for when the shop's own template can't be rendered. */
export function renderReceiptPDF(receipt: ReceiptData): Promise<Buffer> {
  const labels = pdfLabels(receipt.lang)
  return writePdf(700, (doc) => {
    const number = `${labels.receipt_n} ${receipt.receiptNumber}`
    drawBanner(doc, { fill: '#16A34A', ink: 'white' }, labels.receipt_title, number)
    drawBill(doc, receipt, labels)
    drawVat(doc, receipt.vatBreakdown, labels)
    drawHr(doc)
    rowKV(doc, labels.payment, methodName(receipt.paymentMethod, labels))
    for (const [label, amount] of [
      [labels.cash, receipt.amountCash],
      [labels.card, receipt.amountCard],
      [labels.change, receipt.amountChange],
    ] as const) {
      // A sum of zero gets no row: 10 in cash, 8 by card and no change make two rows.
      if (amount > 0) rowKV(doc, label, fmt(amount), { color: GREY })
    }
    if (receipt.receiptFooter) {
      doc.moveDown(0.8)
      drawNote(doc, receipt.receiptFooter)
    }
  })
}

const fmt = (amount: number) => `€ ${amount.toFixed(2)}`

function methodName(method: string, labels: PdfLabels): string {
  // Looked up in a fixed list, since the labels also hold words that are no payment method, such
  // as the discount. An unknown method is printed as it came.
  const known = ['cash', 'card', 'mixed', 'voucher'] as const
  const key = known.find((each) => each === method)
  return key ? labels[key] : method
}

function drawBill(doc: Doc, data: DocumentData, labels: PdfLabels) {
  drawHeader(doc, data, labels)
  drawMeta(doc, data, labels)
  drawHr(doc)
  drawItems(doc, data.items)
  drawTotals(doc, data, labels)
}

function drawBanner(doc: Doc, { fill, ink }: { fill: string; ink: string }, title: string, subtitle: string) {
  const top = doc.y
  doc.rect(MARGIN, top, WIDTH, 34).fill(fill)
  // Filling the box doesn't move the writing position, so each height is set by hand. From a top
  // of 10, the title starts at 16, the subtitle at 31 and what follows at 54, which is 10 below
  // the box. Title and subtitle have room for one line each.
  doc.y = top + 6
  write(doc, title, { font: 'Helvetica-Bold', size: 14, color: ink, align: 'center' })
  doc.y = top + 21
  const spaced = { characterSpacing: 1, align: 'center' } as const
  write(doc, subtitle.toUpperCase(), { font: 'Helvetica-Bold', size: 8, color: ink, ...spaced })
  doc.y = top + 34 + 10
}

const drawSmall = (doc: Doc, text: string) => write(doc, text, { size: 8, color: GREY, align: 'center' })

const drawNote = (doc: Doc, text: string) =>
  write(doc, text, { font: 'Helvetica-Oblique', size: 8, color: GREY, align: 'center' })

function drawHeader(doc: Doc, data: DocumentData, labels: PdfLabels) {
  write(doc, data.restaurantName, { font: 'Helvetica-Bold', size: 12, align: 'center' })
  if (data.restaurantAddress) drawSmall(doc, data.restaurantAddress)
  if (data.restaurantVat) drawSmall(doc, `${labels.vat_id} ${data.restaurantVat}`)
  doc.moveDown(0.4)
}

function drawMeta(doc: Doc, data: DocumentData, labels: PdfLabels) {
  drawSmall(doc, dateAndTime(new Date(data.createdAt)))
  if (data.tableName) drawSmall(doc, `${labels.table} ${data.tableName}`)
  if (data.customerName) drawSmall(doc, `${labels.customer}: ${data.customerName}`)
  doc.moveDown(0.3)
}

function drawItems(doc: Doc, items: readonly PdfItem[]) {
  for (const { qty, product_name, unit_price } of groupItems(items)) {
    // Of 207 points the name gets 143 and the amount 60, which leaves a gap of 4 between them.
    const left = { text: `${qty}× ${product_name}`, width: WIDTH - 64 }
    writeColumns(doc, left, { text: fmt(qty * unit_price), width: 60 }, {})
  }
  doc.moveDown(0.3)
}

/** The same product at the same price is one row, where it first stood. */
function groupItems(items: readonly PdfItem[]): PdfItem[] {
  const groups = new Map<string, PdfItem>()
  for (const item of items) {
    // The VAT rate belongs to the key, so the same name and price at two rates stay two rows. As
    // JSON, the three values can't run into each other.
    const key = JSON.stringify([item.product_name, item.unit_price, item.vat_rate])
    // Setting a key again keeps its first place in the map: pizzas at 2.50, 3.00 and 2.50 become
    // two at 2.50, then one at 3.00. The copy leaves the caller's items as they were.
    groups.set(key, { ...item, qty: (groups.get(key)?.qty ?? 0) + item.qty })
  }
  return [...groups.values()]
}

function rowKV(
  doc: Doc,
  label: string,
  value: string,
  { bold = false, size = 9, color = 'black' }: { bold?: boolean; size?: number; color?: string } = {},
) {
  const half = WIDTH / 2
  const style = { font: bold ? 'Helvetica-Bold' : 'Helvetica', size, color } as const
  writeColumns(doc, { text: label, width: half }, { text: value, width: half }, style)
}

function drawTotals(doc: Doc, data: DocumentData, labels: PdfLabels) {
  // The defaults stand in for amounts left out, so the sums below don't become NaN.
  const { discount = 0, promoTotal = 0, prepaid = 0, paid = 0, total } = data
  const grey = { color: GREY }
  drawHr(doc)
  const deductions = [
    [labels.discount, discount],
    [labels.promo, promoTotal],
    [labels.prepaid, prepaid],
    [labels.paid, paid],
  ] as const
  if (deductions.some(([, amount]) => amount > 0)) {
    // A gross total that was passed wins, even if it is 0. Otherwise a total of 18 after a
    // discount of 2 gives 20.
    const gross = data.grossTotal ?? total + discount + promoTotal + prepaid + paid
    rowKV(doc, labels.gross_total, fmt(gross), grey)
    for (const [label, amount] of deductions) if (amount > 0) rowKV(doc, label, `- ${fmt(amount)}`, grey)
    doc.moveDown(0.1)
  }
  rowKV(doc, labels.subtotal, fmt(data.subtotal), grey)
  rowKV(doc, labels.vat_tax, fmt(data.vat), grey)
  doc.moveDown(0.2)
  // Once others have paid a part, the total is only the rest: of 30 with 12 paid, the gross row
  // says 30 and this one 18, as what is left to pay.
  rowKV(doc, paid > 0 ? labels.left_to_pay : labels.total, fmt(total), { bold: true, size: 13 })
  doc.moveDown(0.3)
}

function drawVat(doc: Doc, breakdown: ReceiptData['vatBreakdown'], labels: PdfLabels) {
  // In the object's key order: whole rates ascending, then those like "5.5" as they were added.
  const rates = Object.entries(breakdown)
  // Without rates there is no heading either.
  if (rates.length === 0) return
  doc.moveDown(0.2)
  write(doc, labels.vat_summary, { font: 'Helvetica-Bold', size: 8 })
  for (const [rate, { base, vat }] of rates) {
    rowKV(doc, `${rate}% ${labels.vat_rate_on} ${fmt(base)}`, fmt(vat), { size: 8, color: GREY })
  }
  doc.moveDown(0.2)
}
