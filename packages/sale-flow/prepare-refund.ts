import type { Db } from '@zoltpos/local-db/store'
import { storedList } from '@zoltpos/local-db/stored-json'
import { numberOf, r2 } from '@zoltpos/pos-core/money'
import { buildRefund, type RefundLine } from '@zoltpos/pos-core/refund-quantities'
import type { SplitLine } from '@zoltpos/pos-core/sale'
import { HAS_NUMBER, IS_SIGNED } from '@zoltpos/receipt/paper-number'
import type { ReceiptRow } from '@zoltpos/receipt/receipt-row'
import { linesSold, type OrderedLine, orderLines } from '@zoltpos/receipt/sale-pricing'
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

/** Only what this receipt sold can come back: neither what another guest had paid nor what was ordered later. */
export const itemsOfSale = (db: Db, source: ReceiptRow): SoldItem[] =>
  linesSold<OrderedLine>(db, source.id, source.order_id)
    .filter(({ qty }) => qty !== 0)
    .map(soldItem)

const soldItem = (line: OrderedLine): SoldItem => ({
  id: line.id,
  product_id: line.product_id,
  product_name: line.product_name,
  qty: line.qty,
  unit_price: line.unit_price,
  vat_rate: line.vat_rate,
  discount_value: line.discount_value ?? 0,
  discount_type: line.discount_type ?? null,
  gift_card_code: line.gift_card_code,
})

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

/** Of them, this receipt has nothing to give back. */
const soldByOthers = (db: Db, orderId: string, sold: readonly SoldItem[]) =>
  orderLines(db, orderId)
    .filter(({ id }) => !sold.some((item) => item.id === id))
    .map(soldItem)

/**
 * Each line at what the receipt charged for it: its guest may have paid one dish whole, and of another one a half. And at
 * its VAT: somebody may have made a takeaway of the rest while the guest paid.
 */
export function asCharged({ split_lines }: ReceiptRow, sold: readonly SoldItem[]): readonly SoldItem[] {
  const charged = storedList<SplitLine>(split_lines)
  const chargedFor = ({ id }: SoldItem) => charged.filter((line) => line.order_item_id === id)
  if (!sold.some((item) => chargedFor(item).length)) return sold
  return sold.map((item) => {
    const lines = chargedFor(item)
    const euros = lines.reduce((sum, { qty, unit_price }) => sum + numberOf(qty) * numberOf(unit_price), 0)
    return {
      ...item,
      unit_price: euros / item.qty,
      vat_rate: lines[0]?.vat_rate ?? item.vat_rate,
      discount_value: 0,
    }
  })
}

export function prepareRefund(db: Db, request: RefundRequest, now: number): PreparedRefund | RefundRefusal {
  const source = findSale(db, request, now)
  if (!source) return { ok: false, reason: 'not_found' }
  const already = refundedTotal(db, source.id)
  const sold = asCharged(source, itemsOfSale(db, source))
  const refund = buildRefund(
    [...sold, ...soldByOthers(db, source.order_id, sold)],
    request.items ?? [],
    source.total,
    Object.fromEntries(sold.map(({ id, qty }) => [id, qty])),
    refundedQtyByItem(db, source.id),
    already,
  )
  if (!refund.ok) return refund
  if (already + refund.total > source.total + 0.005) {
    return { ok: false, reason: 'exceeds_original', message: `già reso ${r2(already).toFixed(2)}` }
  }
  return { ok: true, source, lines: refund.lines, total: refund.total }
}
