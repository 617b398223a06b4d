import type { Db, Tx } from '@zoltpos/local-db/store'
import { storedList } from '@zoltpos/local-db/stored-json'
import { numberOf } from '@zoltpos/pos-core/money'
import { stockOf } from '@zoltpos/pos-core/weight'
import {
  moveProductStock,
  moveVariantStock,
  parseApplied,
  type RefundedLine,
  stockRefunded,
} from '@zoltpos/pos-services/orders/bill/stock'
import type { ReceiptRow } from '@zoltpos/receipt/receipt-row'

interface SoldLine {
  id: string
  product_id: string | null
  qty: number
  ordered_as: string | null
  variant_id: string | null
  variant_stock_taken: number | null
}

/**
 * Puts refunded goods back, never more than the order took: each part of a bill split equally may be refunded with
 * all its lines. `sale` is the receipt's quantity of each line. Answers the lines with what went back, so that a void can
 * take exactly that again.
 */
export function putBack(
  tx: Tx,
  { order_id: orderId, split_mode }: Pick<ReceiptRow, 'order_id' | 'split_mode'>,
  sale: ReadonlyMap<string, number>,
  lines: readonly RefundedLine[],
): RefundedLine[] {
  const sold = new Map(soldLines(tx, orderId).map((line) => [line.id, line]))
  const stillOut = productsOut(tx, orderId, [...sold.values()])
  const linesBack = stockRefunded(tx, orderId, 'order_item_id')
  // Whoever paid for a dish alone has his own; all shares together have one.
  const shared = stockRefunded(tx, orderId, 'order_item_id', true)
  return lines.map((line) => {
    const source = sold.get(line.order_item_id ?? '')
    const { product_id, ordered_as, variant_id, variant_stock_taken } = source ?? {}
    const id = source?.id ?? ''
    const others = split_mode === 'items' ? 0 : (shared.get(id) ?? 0)
    const ofSale = stockOf({ qty: sale.get(id) ?? 0, ordered_as })
    const qty = Math.min(stockOf({ qty: Math.abs(line.qty), ordered_as }), Math.max(0, ofSale - others))
    shared.set(id, others + qty)
    const ofLine = (source ? stockOf(source) : 0) - (linesBack.get(id) ?? 0)
    const stock_back = Math.max(0, Math.min(qty, ofLine, stillOut.get(product_id ?? '') ?? 0))
    const variant_back = variant_id ? Math.max(0, Math.min(qty, numberOf(variant_stock_taken))) : 0
    if (source) linesBack.set(source.id, (linesBack.get(source.id) ?? 0) + stock_back)
    if (product_id) stillOut.set(product_id, (stillOut.get(product_id) ?? 0) - stock_back)
    moveProductStock(tx, product_id, stock_back)
    moveVariant(tx, line.order_item_id, variant_id, variant_back)
    // Odd cents make two lines of one.
    if (source) source.variant_stock_taken = numberOf(variant_stock_taken) - variant_back
    return { ...line, stock_back, variant_back }
  })
}

/** A voided refund: its goods are sold again. */
export function takeOutAgain(tx: Tx, orderId: string, lines: readonly RefundedLine[]) {
  const sold = new Map(soldLines(tx, orderId).map((line) => [line.id, line]))
  for (const line of lines) {
    const qty = Math.abs(numberOf(line.qty))
    moveProductStock(tx, line.product_id, -(line.stock_back ?? qty))
    moveVariant(
      tx,
      line.order_item_id,
      sold.get(line.order_item_id ?? '')?.variant_id,
      -(line.variant_back ?? qty),
    )
  }
}

function moveVariant(tx: Tx, lineId: string | null, variantId: string | null | undefined, back: number) {
  if (!variantId || back === 0) return
  moveVariantStock(tx, variantId, back)
  tx.prepare(
    'UPDATE order_items SET variant_stock_taken = MAX(0, COALESCE(variant_stock_taken, 0) - ?) WHERE id = ?',
  ).run(back, lineId)
}

const soldLines = (db: Db, orderId: string) =>
  db
    .prepare<SoldLine>(
      'SELECT id, product_id, qty, ordered_as, variant_id, variant_stock_taken FROM order_items WHERE order_id = ?',
    )
    .all(orderId)

/** What the order took of each product, less what its refunds already gave back. */
function productsOut(db: Db, orderId: string, sold: SoldLine[]): Map<string, number> {
  const order = db
    .prepare<{ inventory_applied: number; inventory_applied_lines: string | null }>(
      'SELECT inventory_applied, inventory_applied_lines FROM orders WHERE id = ?',
    )
    .get(orderId)
  const out = new Map<string, number>()
  if (order?.inventory_applied !== 1) return out
  const count = (productId: string | null | undefined, qty: number) =>
    productId && out.set(productId, (out.get(productId) ?? 0) + qty)

  if (order.inventory_applied_lines === null) for (const line of sold) count(line.product_id, stockOf(line))
  else {
    for (const [productId, qty] of Object.entries(parseApplied(order.inventory_applied_lines))) {
      count(productId, numberOf(qty))
    }
  }
  for (const [productId, qty] of stockRefunded(db, orderId)) count(productId, -qty)
  return out
}

/** What the refunds of one receipt gave back. */
export const linesGivenBack = (db: Db, receiptId: string): RefundedLine[] =>
  db
    .prepare<{ split_lines: string | null }>(
      'SELECT split_lines FROM receipts WHERE refund_of = ? AND voided = 0',
    )
    .all(receiptId)
    .flatMap(({ split_lines }) => storedList<RefundedLine>(split_lines))

/** Order line id → quantity given back by the refunds of one receipt. */
export function refundedQtyByItem(db: Db, receiptId: string): Record<string, number> {
  const quantities: Record<string, number> = {}
  for (const { order_item_id: id, qty } of linesGivenBack(db, receiptId)) {
    if (id) quantities[id] = (quantities[id] ?? 0) + Math.abs(numberOf(qty))
  }
  return quantities
}
