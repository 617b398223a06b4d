import type { Db, Tx } from '@zoltpos/local-db/store'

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
  return takeaway && product.vat_rate_takeaway !== null ? product.vat_rate_takeaway : product.vat_rate
}

/** Gives the lines the VAT rate of the order's way of serving; answers how many changed. Totals stay. */
export function applyServiceVat(tx: Tx, orderId: string): number {
  const takeaway = orderIsTakeaway(tx, orderId)
  const lines = tx
    .prepare<{ id: string; product_id: string; vat_rate: number }>(
      `SELECT i.id, i.product_id, i.vat_rate FROM order_items i JOIN products p ON p.id = i.product_id
       WHERE i.order_id = ? AND p.vat_rate_takeaway IS NOT NULL`,
    )
    .all(orderId)
  let changed = 0
  for (const line of lines) {
    const rate = productVatRate(tx, line.product_id, takeaway)
    if (rate === null || Math.abs(rate - line.vat_rate) <= 1e-9) continue
    tx.prepare('UPDATE order_items SET vat_rate = ? WHERE id = ?').run(rate, line.id)
    changed++
  }
  return changed
}
