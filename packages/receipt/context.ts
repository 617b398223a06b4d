/*
 * Gathers what a ticket shows for one stored receipt. The receipt row comes first, then its lines:
 * those stored with a split receipt or, without them, the whole order. Line totals, deductions and
 * VAT are all worked out from that same list and the charged total, so they have to stay together.
 * The moment of sale, not the present, selects the company details and the pricing, which is what
 * lets a reprint match the first ticket.
 */
import type { Db } from '@zoltpos/local-db/store'
import { storedList } from '@zoltpos/local-db/stored-json'
import { underTheirDish } from '@zoltpos/pos-core/add-ons'
import { webAddressOf } from '@zoltpos/pos-core/fields'
import { numberOf } from '@zoltpos/pos-core/money'
import { toThousandths } from '@zoltpos/pos-core/refund-quantities'
import { readStamp } from '@zoltpos/pos-core/time'
import type { TaxedLine } from '@zoltpos/pos-core/vat'
import type { Till } from '@zoltpos/till/till'
import { printedNames } from './line-names'
import { pricedLines } from './line-totals'
import { companyAt, merchant, tillLanguage } from './merchant'
import { type PaidLine, paymentInfoLines } from './payment-info'
import { SOLD_TO } from './receipt-row'
import { inOrderOf, linesSold, salePricing } from './sale-pricing'
import type { TicketClient, TicketContext } from './template'
import { vatDetailsOf } from './vat-table'

export type TicketTill = Pick<Till, 'db' | 'settings' | 'clock' | 'fiscal'>

/**
 * One row of readReceipt. The staff and customer columns come from left joins and are null when
 * the order names nobody or the row is gone.
 */
interface StoredReceipt {
  id: string
  order_id: string
  receipt_number: number
  ticket_random_id: number | null
  total: number
  voided: number
  payment_method: string
  amount_cash: number
  amount_card: number
  amount_change: number
  fiscal_footer: string | null
  split_lines: string | null
  split_mode: string | null
  cloud_url: string | null
  created_at: string
  loyalty_before: number | null
  loyalty_after: number | null
  cashier_code: string | null
  staff_name: string | null
  customer_id: string | null
  customer_name: string | null
  customer_language: string | null
  customer_points: number | null
}

/**
 * A line of the order or of a split receipt. Split lines are built without id and parent_item_id,
 * so nothing may rely on those being there.
 */
interface SoldLine extends TaxedLine {
  id?: string
  parent_item_id?: string | null
  product_id?: string | null
  combo_id?: string | null
  product_name: string
  qty: number
  unit_price: number
  ordered_as?: string | null
}

/** Everything that a stored receipt's ticket shows; null when there is no such receipt. */
export function buildReceiptTicketContext(
  till: TicketTill,
  receiptId: string,
  copyEventId: string | null = null,
): TicketContext | null {
  const { db, settings, clock, fiscal } = till
  const receipt = readReceipt(db, receiptId)
  if (!receipt) return null
  // An unreadable stamp falls back to the present, so the ticket can still be built.
  const soldAt = readStamp(receipt.created_at) ?? clock.now()
  // A language of nothing but spaces counts as none, and the till's own is used.
  const lang = receipt.customer_language?.trim() || tillLanguage(settings)
  const total = numberOf(receipt.total)
  const part = splitLines(db, receipt)
  const lines = part ?? wholeOrder(db, receipt)
  // A split by items or a refund holds real quantities; every other mode, a missing one included,
  // holds shares of amounts. With "equal", half of a ham at 6.30 is 3.15, and no unit price may be
  // printed for it.
  const is_share = part !== null && receipt.split_mode !== 'items' && receipt.split_mode !== 'refund'
  const pricing = salePricing(db, receipt.id, receipt.order_id, soldAt)
  // The totals come back as a list in the order of the lines and are matched by position below.
  const { lineTotals, deductions } = pricedLines(lines, total, pricing.deductions)
  const layout = fiscal.belgian.receiptLayout(receiptId, copyEventId)

  // lineTotals is read by index, so printedNames must neither reorder nor drop lines. Promotion
  // labels are looked up by line id, and a part gets none. Without a fiscal layout the key
  // fiscal_compose is left out altogether rather than set to null.
  return {
    ...merchant(settings, companyAt(db, settings, soldAt)),
    cashier_code: receipt.cashier_code || receipt.staff_name || '',
    client: clientOf(receipt),
    ticket_random_id: receipt.ticket_random_id,
    ticket_number: receipt.receipt_number,
    basket: printedNames(db, lines, lang).map(({ id, product_name, qty, unit_price, ordered_as }, at) => ({
      name: product_name.trim(),
      qty,
      unit_price,
      line_total: lineTotals[at]!,
      ordered_as,
      promo: part ? null : (pricing.labels[id ?? ''] ?? null),
      // What a credit paid of a dish was a share, too.
      is_share: is_share || toThousandths(qty) !== qty,
    })),
    basket_total: total,
    vat_details: vatDetailsOf(lines, total),
    deductions,
    payment_method: receipt.payment_method || '',
    payment_info: paymentInfoLines(receipt, lang, paymentLinesOf(db, receiptId)),
    fiscal_info: storedList(receipt.fiscal_footer).map(String),
    qr_url: webAddressOf(receipt.cloud_url) || null,
    timestamp: new Date(soldAt),
    payment_timestamp: new Date(soldAt),
    lang,
    voided: receipt.voided === 1,
    ...(layout && { fiscal_compose: layout }),
  }
}

/**
 * Left joins keep the receipt when its order, staff member or customer can't be found. With inner
 * joins such a receipt would look as if it didn't exist and couldn't be printed.
 */
const readReceipt = (db: Db, receiptId: string) =>
  db
    .prepare<StoredReceipt>(
      `SELECT r.id, r.order_id, r.receipt_number, r.ticket_random_id, r.total, r.voided, r.payment_method, r.amount_cash,
         r.amount_card, r.amount_change, r.fiscal_footer, r.split_lines, r.split_mode, r.cloud_url, r.created_at,
         r.loyalty_before, r.loyalty_after, s.cashier_code, s.name AS staff_name, c.id AS customer_id,
         c.name AS customer_name, c.language AS customer_language, c.loyalty_points AS customer_points
       FROM receipts r LEFT JOIN orders o ON o.id = r.order_id
         LEFT JOIN staff s ON s.id = o.staff_id LEFT JOIN customers c ON c.id = ${SOLD_TO}
       WHERE r.id = ?`,
    )
    .get(receiptId)

/**
 * customer_id is read from the customer's own row, so a customer who is no longer stored gives
 * null here. Counts stored with the receipt win, even a 0; only null falls back to the present
 * points.
 */
function clientOf(receipt: StoredReceipt): TicketClient | null {
  if (!receipt.customer_id) return null
  const points = receipt.customer_points ?? 0
  return {
    name: receipt.customer_name ?? '',
    loyalty_points_before: receipt.loyalty_before ?? points,
    loyalty_points_after: receipt.loyalty_after ?? points,
  }
}

const wholeOrder = (db: Db, { id, order_id }: StoredReceipt) =>
  underTheirDish(linesSold<SoldLine>(db, id, order_id))

/** What this receipt alone sold or took back, when it isn't the whole order. */
function splitLines(db: Db, receipt: StoredReceipt): SoldLine[] | null {
  const lines = storedList<(Partial<SoldLine> & { order_item_id?: string | null }) | null>(
    receipt.split_lines,
  )
  // Missing and unreadable split lines both end here as an empty list, and null tells the caller
  // to use the whole order.
  if (lines.length === 0) return null
  const whole = wholeOrder(db, receipt)
  // Finds what a split line doesn't store itself. The check on lineId keeps a line without an
  // order item from matching an order line that has no id either; it then gets undefined for both
  // fields.
  const ofWhole = (lineId?: string | null) => {
    const { combo_id, ordered_as } = whole.find(({ id }) => lineId && id === lineId) ?? {}
    return { combo_id, ordered_as }
  }
  // An entry that is null becomes an empty object and so a line with an empty name, instead of
  // stopping the ticket. A rate on the split line wins; otherwise that of the first order line
  // with the same product is taken.
  return inOrderOf(
    whole,
    lines.map((line) => line ?? {}),
  ).map((line) => ({
    product_id: line.product_id,
    ...ofWhole(line.order_item_id),
    product_name: String(line.product_name ?? ''),
    qty: numberOf(line.qty),
    unit_price: numberOf(line.unit_price),
    vat_rate: line.vat_rate ?? whole.find(({ product_id }) => product_id === line.product_id)?.vat_rate,
  }))
}

/** How a receipt was paid; the change comes last. */
const paymentLinesOf = (db: Db, receiptId: string): PaidLine[] =>
  db
    .prepare<Omit<PaidLine, 'is_change'> & { is_change: number }>(
      `SELECT media, amount, is_change, label, qty FROM receipt_payments
       WHERE receipt_id = ? ORDER BY is_change, rowid`,
    )
    .all(receiptId)
    .map((line) => ({ ...line, is_change: line.is_change === 1 }))
