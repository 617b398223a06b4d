/*
 * Reads receipts for lists and for the view of a single one, and writes nothing. Lists share one
 * time window, a business day or all times, and sort newest first; the history adds a search by
 * number and a cap. The detail view loads the receipt with its order, then decides whether it
 * stands for the whole bill or a part of it, which settles the lines and deductions shown.
 */
import { dayBoundaryHour } from '@zoltpos/closure/business-day'
import type { Db } from '@zoltpos/local-db/store'
import { storedList } from '@zoltpos/local-db/stored-json'
import { underTheirDish } from '@zoltpos/pos-core/add-ons'
import { lineGross } from '@zoltpos/pos-core/bill'
import { numberOf } from '@zoltpos/pos-core/money'
import type { SplitLine } from '@zoltpos/pos-core/sale'
import { localDayBounds, readStamp } from '@zoltpos/pos-core/time'
import { OWED_BACK } from '@zoltpos/pos-services/orders/money/paid-twice'
import { type DeductionRow, deductionSummary } from '@zoltpos/receipt/basket'
import { HAS_NUMBER, PAPER_NUMBER } from '@zoltpos/receipt/paper-number'
import { paymentsKept } from '@zoltpos/receipt/payments-kept'
import type { ReceiptRow } from '@zoltpos/receipt/receipt-row'
import { inOrderOf, linesSold, salePricing } from '@zoltpos/receipt/sale-pricing'
import type { SoldItem } from './items-of-sale'

type ListedReceipt = ReceiptRow & { type: string | null; table_id: string | null }

/**
 * Voided receipts and refunds don't count, so a sale that was refunded once still counts as one
 * receipt and its bill isn't taken for a split one.
 */
export const countForOrder = (db: Db, orderId: string): number =>
  db
    .prepare<{ count: number }>(
      'SELECT COUNT(*) AS count FROM receipts WHERE order_id = ? AND voided = 0 AND refund_of IS NULL',
    )
    .get(orderId)!.count

// Every time that a till can store lies between these two.
const always = { from: '', until: '9999' }

/** What a Z calls that day: a night's last guests belong to its evening. */
const timesOf = (db: Db, day: string | undefined) => (day ? localDayBounds(day, dayBoundaryHour(db)) : always)

const MOST_LISTED = 200

/** Newest first, of a business day or of all times: whoever sums them up must miss none. */
export function listReceipts(db: Db, filter?: { date?: string } | null): ListedReceipt[] {
  // The start is included and the end is not, so a receipt stamped right at the boundary between
  // two days falls into the later one alone.
  const { from, until } = timesOf(db, filter?.date)
  return db
    .prepare<ListedReceipt>(
      `SELECT r.*, o.type, o.table_id FROM receipts r LEFT JOIN orders o ON o.id = r.order_id
       WHERE r.created_at >= ? AND r.created_at < ? ORDER BY r.created_at DESC, r.rowid DESC`,
    )
    .all(from, until)
}

/**
 * A missing limit, 0 or 0.4 gives the usual number; 500 is cut to 200.
 */
const listed = (limit: number | undefined, usual: number) =>
  Math.min(MOST_LISTED, Math.max(1, Math.trunc(numberOf(limit)) || usual))

// The media of a receipt that neither cash nor a card paid, "check,gift_card"; its method says no more than "voucher".
const OTHER_MEDIA = `(SELECT group_concat(DISTINCT p.media) FROM receipt_payments p
   WHERE p.receipt_id = r.id AND r.payment_method = 'voucher') AS other_media`

interface HistoryRow
  extends Pick<
    ListedReceipt,
    | 'id'
    | 'order_id'
    | 'receipt_number'
    | 'receipt_year'
    | 'total'
    | 'payment_method'
    | 'voided'
    | 'created_at'
    | 'refund_of'
    | 'training'
    | 'type'
    | 'table_id'
  > {
  order_status: string | null
  table_name: string | null
  /**
   * Null unless the payment method is "voucher".
   */
  other_media: string | null
  /** To the guest, in euros: the bill was paid at another till, too. */
  owed_back: number
  item_count: number
}

export interface HistoryFilter {
  number?: number
  /** A business day; it is listed whole. */
  date?: string
  /**
   * Ignored when a day is asked for without a number; otherwise 60 when missing and 200 at most.
   */
  limit?: number
}

/**
 * item_count takes the first source that answers: the receipt's own split lines, then the lines
 * stored with its pricing, then the lines of the order. The two time bounds are the first
 * parameters, so whatever is appended must bind its values after them.
 */
const HISTORY = `SELECT r.id, r.order_id, ${PAPER_NUMBER} AS receipt_number, r.receipt_year, r.total, r.payment_method, ${OTHER_MEDIA}, r.voided,
     r.created_at, r.refund_of, r.training, o.type, o.table_id, o.status AS order_status, t.name AS table_name,
     ${OWED_BACK} AS owed_back,
     CASE WHEN json_valid(r.split_lines) THEN json_array_length(r.split_lines)
       ELSE COALESCE(
         (SELECT json_array_length(pricing, '$.lines') FROM receipt_pricing WHERE receipt_id = r.id),
         (SELECT COUNT(*) FROM order_items i WHERE i.order_id = r.order_id)) END AS item_count
   FROM receipts r LEFT JOIN orders o ON o.id = r.order_id LEFT JOIN tables t ON t.id = o.table_id
   WHERE r.created_at >= ? AND r.created_at < ?`
const NEWEST_FIRST = 'ORDER BY r.created_at DESC, r.rowid DESC LIMIT ?'

export function receiptHistory(db: Db, filter?: HistoryFilter | null): HistoryRow[] {
  const { number, date, limit } = filter ?? {}
  const { from, until } = timesOf(db, date)
  const most = listed(limit, 60)
  // A missing, zero, negative or NaN number is no search: the plain list is shown instead.
  if (!Number.isFinite(number) || !(number! > 0)) {
    // SQLite reads a LIMIT of -1 as no limit, which lists a business day whole.
    return db.prepare<HistoryRow>(`${HISTORY} ${NEWEST_FIRST}`).all(from, until, date ? -1 : most)
  }
  // The number is bound twice, between the time bounds and the limit, to match the order of the
  // placeholders. Without a date the search covers all years, and since numbering starts again
  // each year, one number can find several receipts.
  return db
    .prepare<HistoryRow>(`${HISTORY} AND ${HAS_NUMBER} ${NEWEST_FIRST}`)
    .all(from, until, Math.trunc(number!), Math.trunc(number!), most)
}

interface ReceiptWithOrder extends ListedReceipt {
  /**
   * This and the other order fields are null when the left join finds no order.
   */
  order_status: string | null
  guests: number | null
  price_list: number | null
  discount_type: string | null
  discount_value: number | null
  prepaid_total: number | null
  order_notes: string | null
  customer_id: string | null
  table_name: string | null
  other_media: string | null
  owed_back: number
}

interface DetailLine extends SoldItem {
  order_id: string
  notes: string | null
  course: number | null
  status: string
  created_at: string
}

type ReceiptDetail =
  | {
      ok: true
      receipt: ReceiptWithOrder
      items: DetailLine[]
      /** Between the sum of the lines and the total, as the paper says it. */
      deductions: DeductionRow[]
      payments: ReturnType<typeof paymentsKept>
      receipts_on_order: number
    }
  | { ok: false; reason: 'not_found' }

export function receiptDetail(db: Db, receiptId: string): ReceiptDetail {
  const receipt = db
    .prepare<ReceiptWithOrder>(
      `SELECT r.*, o.type, o.table_id, o.status AS order_status, o.guests, o.price_list, o.discount_type,
         o.discount_value, o.prepaid_total, o.notes AS order_notes, o.customer_id, t.name AS table_name,
         ${OTHER_MEDIA}, ${OWED_BACK} AS owed_back, ${PAPER_NUMBER} AS receipt_number
       FROM receipts r LEFT JOIN orders o ON o.id = r.order_id LEFT JOIN tables t ON t.id = o.table_id
       WHERE r.id = ?`,
    )
    .get(receiptId)
  if (!receipt) return { ok: false, reason: 'not_found' }
  // Lines are sorted by course before add-ons are put under their dish. A line without a course
  // counts as course 0, and a missing discount becomes 0.
  const items = underTheirDish(
    linesSold<DetailLine>(db, receiptId, receipt.order_id)
      .map((line) => ({ ...line, discount_value: line.discount_value ?? 0 }))
      .sort((a, b) => (a.course ?? 0) - (b.course ?? 0)),
  )
  const receipts_on_order = countForOrder(db, receipt.order_id)
  // Coins that don't fit the bill to the cent split nothing.
  const isPart = receipt.split_mode !== null || receipts_on_order > 1
  // A part without usable lines of its own falls back to those of the whole bill. Deductions are
  // worked out for a whole bill alone; a part gets none.
  return {
    ok: true,
    receipt,
    items: (isPart && partOf(receipt, items)) || items,
    deductions: isPart ? [] : deductionsOf(db, receipt, items),
    payments: paymentsKept(db, receipt),
    receipts_on_order,
  }
}

function deductionsOf(db: Db, { id, order_id, created_at, total }: ReceiptRow, items: readonly DetailLine[]) {
  // An unreadable stamp prices the sale as of time 0 rather than failing.
  const { deductions } = salePricing(db, id, order_id, readStamp(created_at) ?? 0)
  const gross = items.reduce((sum, line) => sum + lineGross(line), 0)
  return deductionSummary({ gross, total, ...deductions }).rows
}

/** What this receipt alone sold or took back. */
function partOf(receipt: ReceiptRow, items: DetailLine[]): DetailLine[] | null {
  // The position goes into the id below: order line "a" sold in two lines at 0 and 1 becomes "a-0"
  // and "a-1", so that ids stay unique.
  const lines = inOrderOf(items, storedList<SplitLine>(receipt.split_lines)).flatMap((line, at) => {
    const { order_item_id, product_name, unit_price, vat_rate } = line
    const item = items.find(({ id }) => id === order_item_id)
    // Name, quantity, price and VAT come from the receipt, the rest from the order line. The
    // discount is cleared so that nothing more comes off this price. A stored line whose order
    // line can't be found is left out.
    const own = { product_name, qty: numberOf(line.qty), unit_price: numberOf(unit_price), vat_rate }
    // Odd cents make two lines of one.
    return item ? [{ ...item, ...own, id: `${item.id}-${at}`, discount_type: null, discount_value: 0 }] : []
  })
  // Null tells receiptDetail to show the whole bill's lines.
  return lines.length ? lines : null
}

/**
 * The breakdowns and top products are handed on as stored text, not parsed here.
 */
interface DayClosure {
  date: string
  closed_at: string
  closed_by: string | null
  revenue: number
  receipts_count: number
  cash_total: number
  card_total: number
  vat_breakdown: string | null
  top_products: string | null
  notes: string | null
  media_breakdown: string | null
}

/** Days closed by early releases. */
export const listDays = (db: Db, limit?: number | null) =>
  db.prepare<DayClosure>('SELECT * FROM day_closures ORDER BY date DESC LIMIT ?').all(limit ?? 30)
