import { orderedAs } from '@zoltpos/bill/ordered-as'
import type { Db, Tx } from '@zoltpos/local-db/store'
import type { OrderLine } from './order'

/** Taken away or delivered: products may have another VAT rate then. */
export function orderIsTakeaway(db: Db, orderId: string): boolean {
  const order = db
    .prepare<{ type: string; price_list: number }>('SELECT type, price_list FROM orders WHERE id = ?')
    .get(orderId)
  if (!order) return false
  return order.type === 'takeaway' || order.type === 'delivery' || [2, 3].includes(order.price_list)
}

/** Null: the line has one rate, however it is served. */
export function serviceVatRate(
  db: Db,
  line: Parameters<typeof orderedAs>[1],
  takeaway: boolean,
): number | null {
  const vat = orderedAs(db, line)?.vat
  return vat ? (takeaway ? vat.takeaway : vat.here) : null
}

type TaxedLine = Pick<
  OrderLine,
  'id' | 'product_id' | 'combo_id' | 'ordered_as' | 'parent_item_id' | 'vat_rate'
>

/** Gives the lines the VAT rate of the order's way of serving; answers how many changed. Totals stay. */
export function applyServiceVat(tx: Tx, orderId: string): number {
  const takeaway = orderIsTakeaway(tx, orderId)
  const lines = tx
    .prepare<TaxedLine>(
      `SELECT id, product_id, combo_id, ordered_as, parent_item_id, vat_rate FROM order_items WHERE order_id = ?`,
    )
    .all(orderId)
  const rates = new Map(lines.map((line) => [line.id, serviceVatRate(tx, line, takeaway)]))
  let changed = 0
  for (const { id, product_id, parent_item_id, vat_rate } of lines) {
    const rate = rates.get(id) ?? (product_id ? null : rates.get(parent_item_id ?? ''))
    if (typeof rate !== 'number' || Math.abs(rate - vat_rate) <= 1e-9) continue
    tx.prepare('UPDATE order_items SET vat_rate = ? WHERE id = ?').run(rate, id)
    changed++
  }
  return changed
}
