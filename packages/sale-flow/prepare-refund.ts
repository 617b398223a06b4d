import type { Db } from '@zoltpos/local-db/store'
import { lineNet } from '@zoltpos/pos-core/bill'
import { isCreditNote } from '@zoltpos/pos-core/cart-lines'
import { numberOf, r2 } from '@zoltpos/pos-core/money'
import { buildRefund, paidRatioOf } from '@zoltpos/pos-core/refund-quantities'
import { HAS_NUMBER, IS_SIGNED } from '@zoltpos/receipt/paper-number'
import type { ReceiptRow } from '@zoltpos/receipt/receipt-row'
import { orderLines } from '@zoltpos/receipt/sale-pricing'
import type { Till } from '@zoltpos/till/till'
import { asSigned, itemsOfSale, type SoldItem, soldItem } from './items-of-sale'
import { linesGivenBack, refundedQtyByItem } from './refund-stock'
import { type PreparedRefund, type TooMuch, withMoney } from './ways-back'

type RefundRefusal =
  { ok: false; reason: 'not_found' | 'qty_exceeds_sold' | 'no_items'; message?: string } | TooMuch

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

/**
 * Only a sale can be refunded, also one that credit notes have paid: neither a credit receipt, a voided one nor one of the
 * training mode. "+" keeps the search off the indexes that hold almost every receipt.
 */
export const findSale = (db: Db, { number, year }: { number: number; year?: number }, now: number) =>
  db
    .prepare<ReceiptRow>(
      `SELECT * FROM receipts r WHERE ${HAS_NUMBER} AND (receipt_year = ? OR ${IS_SIGNED})
         AND +voided = 0 AND total >= 0 AND +refund_of IS NULL AND training = 0
       ORDER BY +r.rowid DESC LIMIT 1`,
    )
    .get(numberOf(number), numberOf(number), numberOf(year) || new Date(now).getFullYear())

/** Of them, this receipt has nothing to give back. */
const soldByOthers = (db: Db, orderId: string, sold: readonly SoldItem[]) =>
  orderLines(db, orderId)
    .filter(({ id }) => !sold.some((item) => item.id === id))
    .map(soldItem)

export function prepareRefund(till: Till, request: RefundRequest): PreparedRefund | RefundRefusal {
  const { db, clock } = till
  const source = findSale(db, request, clock.now())
  if (!source) return { ok: false, reason: 'not_found' }
  const all = asSigned(till, source, itemsOfSale(db, source))
  // A credit note is no goods: it has paid for them.
  const sold = all.filter((line) => !isCreditNote(line))
  const byNotes = all.filter(isCreditNote).reduce((sum, note) => sum - lineNet(note), 0)
  const paid = source.total + byNotes
  const refund = buildRefund(
    [...sold, ...soldByOthers(db, source.order_id, all)],
    request.items ?? [],
    paid,
    Object.fromEntries(sold.map(({ id, qty }) => [id, qty])),
    refundedQtyByItem(db, source.id),
    worthGivenBack(db, source.id, sold, paidRatioOf(sold, paid)),
  )
  return refund.ok ? withMoney(db, source, refund.lines, request.method) : refund
}

/** What earlier refunds took back, at what was paid for it: of a gift card, its owner may have spent a part. */
const worthGivenBack = (db: Db, saleId: string, sold: readonly SoldItem[], ratio: number) =>
  linesGivenBack(db, saleId).reduce((sum, { order_item_id, qty, unit_price }) => {
    const line = sold.find(({ id }) => id === order_item_id)
    if (!line) return sum
    // A half of a cent rounds the other way below zero.
    return sum + r2(-qty * (line.gift_card_code ? (lineNet(line) / line.qty) * ratio : unit_price))
  }, 0)
