/*
 * Works out what an order costs and how much VAT is in it, and sets the VAT rates of its lines by
 * how the order is served. The order's figures are computed from its stored lines and written back
 * to its row. Changing rates touches the lines alone, so the order's stored VAT follows only once
 * the total is calculated again.
 */
import type { Db, Tx } from '@zoltpos/local-db/store'
import { computeBill, lineNet, type PricedLine } from '@zoltpos/pos-core/bill'
import { numberOf, r2 } from '@zoltpos/pos-core/money'

interface Amounts {
  discount_type: string | null
  discount_value: number | null
  prepaid_total: number | null
}

/** Writes what the order costs, and raises its version by one. */
export function recalcOrderTotal(tx: Tx, orderId: string) {
  const order = tx
    .prepare<Amounts>('SELECT discount_type, discount_value, prepaid_total FROM orders WHERE id = ?')
    .get(orderId)
  if (!order) return
  const lines = tx
    .prepare<PricedLine & { vat_rate: number }>(
      'SELECT qty, unit_price, vat_rate, discount_value, discount_type FROM order_items WHERE order_id = ?',
    )
    .all(orderId)
  const { total, vat } = orderFigures(lines, order)
  tx.prepare(
    `UPDATE orders SET subtotal = ?, vat_total = ?, total = ?, version = version + 1,
       updated_at = strftime('%Y-%m-%dT%H:%M:%fZ', 'now') WHERE id = ?`,
  ).run(r2(total - vat), vat, total, orderId)
}

/** Discounts and what was prepaid lower the VAT of the goods alike; credit lines keep theirs. */
export function orderFigures(lines: readonly (PricedLine & { vat_rate: number })[], order: Amounts) {
  const { goods, credits, orderDiscount, total } = computeBill(lines, order)
  // Prepaid money counts at most up to what is left after the discount, and a negative amount
  // counts as zero, so the scale below can't rise through it.
  const prepaid = Math.min(
    Math.max(0, goods + credits - orderDiscount),
    Math.max(0, numberOf(order.prepaid_total)),
  )
  // Goods of 100 with 10 discount and 30 prepaid give (100 - 10 - 30) / 100 = 0.6. Without goods
  // there is nothing to divide by.
  const scale = goods > 0 ? Math.max(0, (goods - orderDiscount - prepaid) / goods) : 1
  let vat = 0
  for (const line of lines) {
    const net = lineNet(line)
    const rate = numberOf(line.vat_rate)
    // Prices include VAT: 121 at 21% holds 121 * 21 / 121 = 21. The sum is rounded once, after the
    // loop, so that cents lost per line don't add up.
    vat += ((net > 0 ? net * scale : net) * rate) / (100 + rate)
  }
  return { total, vat: r2(vat) }
}

/** Taken away or delivered: products may have another VAT rate then. */
export function orderIsTakeaway(db: Db, orderId: string): boolean {
  const order = db
    .prepare<{ type: string; price_list: number }>('SELECT type, price_list FROM orders WHERE id = ?')
    .get(orderId)
  if (!order) return false
  return order.type === 'takeaway' || order.type === 'delivery' || [2, 3].includes(order.price_list)
}

export function productVatRate(db: Db, productId: string, takeaway: boolean): number | null {
  const product = db
    .prepare<{ vat_rate: number | null; vat_rate_takeaway: number | null }>(
      'SELECT vat_rate, vat_rate_takeaway FROM products WHERE id = ?',
    )
    .get(productId)
  if (!product || product.vat_rate === null) return null
  // Compared with null because a takeaway rate of 0 is a real rate.
  return takeaway && product.vat_rate_takeaway !== null ? product.vat_rate_takeaway : product.vat_rate
}

/** Gives the lines the VAT rate of the order's way of serving; answers how many changed. Totals stay. */
export function applyServiceVat(tx: Tx, orderId: string): number {
  const takeaway = orderIsTakeaway(tx, orderId)
  // The join drops lines without a product or whose product has no takeaway rate; they keep the
  // rate they have.
  const lines = tx
    .prepare<{ id: string; product_id: string; vat_rate: number }>(
      `SELECT i.id, i.product_id, i.vat_rate FROM order_items i JOIN products p ON p.id = i.product_id
       WHERE i.order_id = ? AND p.vat_rate_takeaway IS NOT NULL`,
    )
    .all(orderId)
  let changed = 0
  for (const line of lines) {
    const rate = productVatRate(tx, line.product_id, takeaway)
    // Rates are floating-point numbers, so a tiny difference is no change and isn't counted.
    if (rate === null || Math.abs(rate - line.vat_rate) <= 1e-9) continue
    tx.prepare('UPDATE order_items SET vat_rate = ? WHERE id = ?').run(rate, line.id)
    changed++
  }
  return changed
}
