import type { Db } from '@zoltpos/local-db/store'
import { storedList } from '@zoltpos/local-db/stored-json'
import { lineNet } from '@zoltpos/pos-core/bill'
import { numberOf, r2 } from '@zoltpos/pos-core/money'
import { buildRefund, type RefundLine, toThousandths } from '@zoltpos/pos-core/refund-quantities'
import type { SplitLine } from '@zoltpos/pos-core/sale'
import { type LineQty, paidQtyOf } from '@zoltpos/pos-services/orders/paid'
import { HAS_NUMBER, IS_SIGNED } from '@zoltpos/receipt/paper-number'
import type { ReceiptRow } from '@zoltpos/receipt/receipt-row'
import { refundedQtyByItem } from './refund-stock'

export interface RefundRequest {
  /** As it stands on the ticket. */
  number: number
  /** The running year when absent. Signed numbers have none. */
  year?: number
  items: { order_item_id: string; qty: number }[]
  /** How the money goes back. */
  method?: string
  reason?: string | null
  staffId?: string | null
  /** Closure and document number, read off the customer's paper. */
  rtZ?: number | null
  rtDoc?: number | null
}

export interface SoldItem {
  id: string
  product_id: string | null
  product_name: string
  qty: number
  unit_price: number
  vat_rate: number
  discount_value: number
  discount_type: string | null
  gift_card_code: string | null
}

export interface PreparedRefund {
  ok: true
  source: ReceiptRow
  lines: RefundLine<SoldItem>[]
  total: number
}

type RefundRefusal = {
  ok: false
  reason: 'not_found' | 'qty_exceeds_sold' | 'no_items' | 'exceeds_original'
  message?: string
}

/**
 * Only a sale can be refunded: neither a credit receipt, a voided one nor one of the training mode. "+" keeps the search
 * off the indexes that hold almost every receipt.
 */
export const findSale = (db: Db, { number, year }: { number: number; year?: number }, now: number) =>
  db
    .prepare<ReceiptRow>(
      `SELECT * FROM receipts r WHERE ${HAS_NUMBER} AND (receipt_year = ? OR ${IS_SIGNED})
         AND +voided = 0 AND total > 0 AND +refund_of IS NULL AND training = 0
       ORDER BY +r.rowid DESC LIMIT 1`,
    )
    .get(numberOf(number), numberOf(number), numberOf(year) || new Date(now).getFullYear())

const soldItems = (db: Db, orderId: string) =>
  db
    .prepare<SoldItem>(
      `SELECT id, product_id, product_name, qty, unit_price, vat_rate, COALESCE(discount_value, 0) AS discount_value,
         discount_type, gift_card_code
       FROM order_items WHERE order_id = ? ORDER BY rowid`,
    )
    .all(orderId)

/** What refunds of a receipt already gave back, in euros. */
export const refundedTotal = (db: Db, receiptId: string): number =>
  Math.abs(
    numberOf(
      db
        .prepare<{ total: number | null }>(
          'SELECT SUM(total) AS total FROM receipts WHERE refund_of = ? AND voided = 0',
        )
        .get(receiptId)?.total,
    ),
  )

export function prepareRefund(db: Db, request: RefundRequest, now: number): PreparedRefund | RefundRefusal {
  const source = findSale(db, request, now)
  if (!source) return { ok: false, reason: 'not_found' }
  const already = refundedTotal(db, source.id)
  const refund = buildRefund(
    soldItems(db, source.order_id),
    request.items ?? [],
    source.total,
    soldByPart(db, source),
    refundedQtyByItem(db, source.id),
    already,
  )
  if (!refund.ok) return refund
  if (already + refund.total > source.total + 0.005) {
    return { ok: false, reason: 'exceeds_original', message: `già reso ${r2(already).toFixed(2)}` }
  }
  return { ok: true, source, lines: refund.lines, total: refund.total }
}

/** The order's lines, in the quantities that this receipt has a part in. */
export function itemsOfSale(db: Db, source: ReceiptRow): SoldItem[] {
  const sold = soldByPart(db, source)
  return soldItems(db, source.order_id)
    .map((item) => (sold ? { ...item, qty: toThousandths(sold[item.id] ?? 0) } : item))
    .filter(({ qty }) => qty !== 0)
}

/**
 * A part of a bill can only give back what that part sold: neither what another guest had paid by items nor what was
 * ordered later.
 */
function soldByPart(db: Db, source: ReceiptRow): LineQty | null {
  if (source.split_mode === 'items') return paidQtyOf([source])
  const earlier = db
    .prepare<{ split_lines: string | null }>(
      `SELECT split_lines FROM receipts WHERE order_id = ? AND split_mode = 'items' AND voided = 0
         AND rowid < (SELECT rowid FROM receipts WHERE id = ?)`,
    )
    .all(source.order_id, source.id)
  const listed = new Set(
    storedList<SplitLine>(source.split_lines).flatMap(({ order_item_id }) => order_item_id ?? []),
  )
  if (!earlier.length && !listed.size) return null
  const paid = paidQtyOf(earlier)
  const isPartOf = (item: SoldItem) =>
    // What was free is on no list.
    !listed.size || lineNet(item) === 0 || listed.has(item.id)
  return Object.fromEntries(
    soldItems(db, source.order_id).map((item) => [
      item.id,
      isPartOf(item) ? Math.max(0, item.qty - (paid[item.id] ?? 0)) : 0,
    ]),
  )
}
