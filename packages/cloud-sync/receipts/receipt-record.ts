/*
 * Builds the record of one receipt that is sent to the back office. receiptUploadRecord reads the
 * receipt with its joined names, then gathers payments, guests, service, lines, redeemed points
 * and the integrity block into one object. Its lines come from the stored parts of a split bill,
 * or else from the whole order, and both ways pass through byWeight. The ticket is rendered apart,
 * by ticketFor, and handed in, so a layout that fails costs the snapshot and not the record. In
 * the result, undefined marks a field that JSON leaves out, while null is sent as null.
 */
import { integrityUploadBlock } from '@zoltpos/integrity/chain'
import type { Db } from '@zoltpos/local-db/store'
import { storedJson, storedList, storedRecord } from '@zoltpos/local-db/stored-json'
import type { SplitLine } from '@zoltpos/pos-core/bill-split'
import { carrying, type LineFields } from '@zoltpos/pos-core/line-fields'
import { numberOf } from '@zoltpos/pos-core/money'
import { settledFrom } from '@zoltpos/pos-core/settled'
import { localStamp, readStamp } from '@zoltpos/pos-core/time'
import { stockOf } from '@zoltpos/pos-core/weight'
import { type ReceiptRow, SOLD_TO } from '@zoltpos/receipt/receipt-row'
import { type ReceiptTicket, renderReceiptTicket, snapshotOf } from '@zoltpos/receipt/receipt-ticket'
import { linesSold, saleAsTold } from '@zoltpos/receipt/sale-pricing'
import type { Till } from '@zoltpos/till/till'
import { tellWithReceipt } from '../people/points-told'

/**
 * A line as uploaded shapes it, but gift_card_code has the type from LineFields, so that a split
 * line without a code fits as well.
 */
type UploadedLine = Omit<ReturnType<typeof uploaded>, 'gift_card_code'> & Pick<LineFields, 'gift_card_code'>

/**
 * receiptUploadRecord itself needs just db; the other members are here because ticketFor hands the
 * same till to the renderer and its log.
 */
type RecordTill = Pick<Till, 'db' | 'settings' | 'clock' | 'fiscal' | 'log'>

/**
 * The added columns come from LEFT JOINs, so each is null when the receipt has no such customer,
 * table or cashier.
 */
interface StoredReceipt extends ReceiptRow {
  order_customer_name: string | null
  customer_id: string | null
  customer_name: string | null
  table_name: string | null
  cashier_name: string | null
}

/** A receipt as the back office keeps it, with the ticket that the customer got. */
export function receiptUploadRecord(till: RecordTill, receiptId: string, ticket: ReceiptTicket | null) {
  const { db } = till
  // The same SOLD_TO expression gives the id and joins the name, so both belong to one customer.
  // The LEFT JOINs keep a receipt whose order, table or staff row is absent.
  const receipt = db
    .prepare<StoredReceipt>(
      `SELECT r.*, o.customer_name AS order_customer_name, ${SOLD_TO} AS customer_id, c.name AS customer_name,
         t.name AS table_name, s.name AS cashier_name
       FROM receipts r
       LEFT JOIN orders o ON o.id = r.order_id
       LEFT JOIN customers c ON c.id = ${SOLD_TO}
       LEFT JOIN tables t ON t.id = o.table_id
       LEFT JOIN staff s ON s.id = o.staff_id
       WHERE r.id = ?`,
    )
    .get(receiptId)
  if (!receipt) throw new Error(`no receipt ${receiptId}`)
  const soldAt = readStamp(receipt.created_at)
  const payments = paymentsOf(db, receiptId)
  // tellWithReceipt wants a write transaction, so building a record is more than a plain read. It
  // comes after the check above, so an unknown id throws before this. A result of 0 becomes
  // undefined in the record.
  const redeemed = db.write((tx) => tellWithReceipt(tx, receiptId))
  // An order's own customer name wins unless it is blank after trimming. A refund names whoever
  // made it and not who took the order. saleAsTold is spread last, so its fields replace any of
  // the same name above.
  return {
    local_receipt_id: receipt.id,
    sold_at: soldAt === null ? undefined : localStamp(soldAt),
    receipt_number: receipt.receipt_number,
    receipt_year: receipt.receipt_year,
    total: receipt.total,
    amount_cash: receipt.amount_cash ?? 0,
    amount_card: receipt.amount_card ?? 0,
    amount_change: receipt.amount_change ?? 0,
    payment_method: receipt.payment_method,
    payments: payments.length > 0 ? payments : undefined,
    table_name: receipt.table_name,
    guests: receiptGuestsFor(db, receiptId),
    service: receiptServiceFor(db, receiptId),
    customer_name: receipt.order_customer_name?.trim() || receipt.customer_name,
    customer_id: receipt.customer_id,
    cashier_name: receipt.refund_of ? refundCashierName(db, receiptId) : receipt.cashier_name,
    vat_breakdown: storedRecord(receipt.vat_breakdown) ?? {},
    items: splitLinesOf(db, receipt) ?? orderLinesOf(db, receipt.id, receipt.order_id),
    voided: receipt.voided === 1,
    is_refund: receipt.refund_of !== null,
    ticket_snapshot: (ticket && snapshotOf(ticket)) ?? undefined,
    integrity: integrityUploadBlock(db, receiptId) ?? undefined,
    loyalty_redeem: redeemed || undefined,
    ...saleAsTold(db, receiptId),
  }
}

export type UploadRecord = ReturnType<typeof receiptUploadRecord>

/** A ticket that can't be laid out doesn't keep its receipt from the back office. */
export function ticketFor(till: RecordTill, receiptId: string): ReceiptTicket | null {
  // receiptUploadRecord turns the null into an undefined ticket_snapshot, and the other fields
  // stay as they are.
  try {
    return renderReceiptTicket(till, receiptId)
  } catch (error) {
    till.log.warn('[cloud] ticket snapshot:', error)
    return null
  }
}

/**
 * Payments in the order they were stored, with the 0 or 1 of is_change as a boolean. An empty list
 * becomes undefined in the record.
 */
const paymentsOf = (db: Db, receiptId: string) =>
  db
    .prepare<{ media: string; amount: number; is_change: number; label: string | null }>(
      'SELECT media, amount, is_change, label FROM receipt_payments WHERE receipt_id = ? ORDER BY rowid',
    )
    .all(receiptId)
    .map(({ label, is_change, ...line }) => ({
      ...line,
      is_change: is_change === 1,
      label: label ?? undefined,
    }))

/**
 * Fields marked true go along and those marked false stay here. ordered_as is among the latter, so
 * byWeight has to read it before this runs.
 */
const uploaded = carrying({
  product_id: true,
  product_name: true,
  qty: true,
  unit_price: true,
  vat_rate: true,
  notes: true,
  variant_id: true,
  gift_card_code: true,
  bottles: false,
  credit_note: false,
  ordered_as: false,
  station: false,
  course: false,
  // What they took off is in the receipt's total.
  discount_type: false,
  discount_value: false,
  variant_name: false,
  parent_item_id: false,
  combo_id: false,
})

/** The back office counts the same stock: of a pack with a price label it hears the weight. */
function byWeight<L extends Pick<LineFields, 'qty' | 'unit_price'>>(line: L, ordered_as?: string | null): L {
  // The price is scaled against the quantity, so that their product stays the same: 1 pack at 6.00
  // that stockOf counts as 0.4 becomes 0.4 at 15.00. An unchanged quantity returns the very same
  // line.
  const qty = stockOf({ qty: line.qty, ordered_as })
  return qty === line.qty ? line : { ...line, qty, unit_price: (line.qty * line.unit_price) / qty }
}

/** Of the whole order, also for a part of a split bill. */
export const orderLinesOf = (db: Db, receiptId: string, orderId: string) =>
  linesSold<LineFields>(db, receiptId, orderId).map((line) => uploaded(byWeight(line, line.ordered_as)))

/**
 * Null means that the receipt stores no parts, and the caller then takes orderLinesOf. A part
 * lacks the gift card code and ordered_as, so both are looked up in the order's sold lines by
 * order_item_id.
 */
function splitLinesOf(db: Db, { id, order_id, split_lines, settled }: ReceiptRow): UploadedLine[] | null {
  const parts = storedList<Partial<SplitLine>>(split_lines)
  // A gift card that was sold is worth something once the back office knows its code, however the bill was paid.
  const sold = parts.length ? linesSold<LineFields & { id: string }>(db, id, order_id) : []
  // Units of each order item that this receipt settled, keyed by item id. Without a readable
  // settled value the map is empty and the parts keep their own prices.
  const { qty: units = {} } = settledFrom(storedJson(settled)) ?? {}
  const lines = parts.map((line) => {
    const item = sold.find(({ id }) => id === line.order_item_id)
    const { gift_card_code, ordered_as } = item ?? {}
    // With 0.5 units settled of a card priced 5, the line is told at 0.5 × 5 = 2.50, even if the
    // part itself says 2.25. Other lines get 0 here and keep the part's price. A value above 0
    // implies that the item was found, which is what item! relies on.
    const part = item && gift_card_code ? numberOf(units[item.id]) : 0
    // It is worth its price, whatever was taken off the bill.
    const unit_price = part > 0 ? part * item!.unit_price : numberOf(line.unit_price)
    return {
      product_id: line.product_id ?? null,
      product_name: String(line.product_name ?? ''),
      ...byWeight({ qty: numberOf(line.qty), unit_price }, ordered_as),
      vat_rate: numberOf(line.vat_rate),
      notes: null,
      variant_id: null,
      gift_card_code: gift_card_code ?? undefined,
    }
  })
  return lines.length > 0 ? lines : null
}

/**
 * refund_of belongs to the receipt; the other fields but order_id are read from the order.
 */
interface ServedOrder {
  type: string
  price_list: number | null
  table_id: string | null
  guests: number | null
  order_id: string
  refund_of: string | null
}

/**
 * An inner join: without an order there is no row, and both callers then answer null.
 */
const servedOrder = (db: Db, receiptId: string) =>
  db
    .prepare<ServedOrder>(
      `SELECT o.type, o.price_list, o.table_id, o.guests, r.order_id, r.refund_of
       FROM receipts r JOIN orders o ON o.id = r.order_id WHERE r.id = ?`,
    )
    .get(receiptId)

/**
 * Delivery is tested first, so an order of type takeaway with price list 3 is told as delivery.
 * With price list 2 an order that isn't a delivery counts as takeaway, whatever its type. A refund
 * has no service.
 */
function receiptServiceFor(db: Db, receiptId: string): 'delivery' | 'takeaway' | 'dine_in' | null {
  const order = servedOrder(db, receiptId)
  if (!order || order.refund_of) return null
  if (order.type === 'delivery' || order.price_list === 3) return 'delivery'
  return order.type === 'takeaway' || order.price_list === 2 ? 'takeaway' : 'dine_in'
}

/** The guests of a table, told with its first receipt only, so that a split bill counts them once. */
function receiptGuestsFor(db: Db, receiptId: string): number | null {
  // A missing count becomes 0 and a fraction is cut off, so 2.7 is told as 2 and 0.5 as no guests
  // at all.
  const order = servedOrder(db, receiptId)
  const guests = Math.trunc(numberOf(order?.guests))
  if (!order?.table_id || order.refund_of || guests <= 0) return null
  // Voided receipts and refunds are passed over: if the first receipt is voided, the next one
  // becomes the one that tells the guests. rowid decides between receipts with the same stamp.
  const first = db
    .prepare<{ id: string }>(
      `SELECT id FROM receipts WHERE order_id = ? AND voided = 0 AND refund_of IS NULL
       ORDER BY created_at, rowid LIMIT 1`,
    )
    .get(order.order_id)
  return first?.id === receiptId ? guests : null
}

/**
 * Looks for the latest refund logged under the refund receipt's own id. Without such an entry the
 * name is null; the order's cashier doesn't stand in.
 */
const refundCashierName = (db: Db, receiptId: string): string | null =>
  db
    .prepare<{ name: string }>(
      `SELECT s.name FROM activity_log a JOIN staff s ON s.id = a.staff_id
       WHERE a.action = 'receipt.refund' AND a.entity_id = ? ORDER BY a.created_at DESC, a.rowid DESC LIMIT 1`,
    )
    .get(receiptId)?.name ?? null
