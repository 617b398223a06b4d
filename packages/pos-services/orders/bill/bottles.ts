import { settledOf } from '@zoltpos/bill/settled'
import type { Tx } from '@zoltpos/local-db/store'
import { lineNet } from '@zoltpos/pos-core/bill'
import { isBottles } from '@zoltpos/pos-core/cart-lines'
import { numberOf, r2 } from '@zoltpos/pos-core/money'
import { openPartOf } from '@zoltpos/pos-core/settled'
import { tombstoneItem } from './deletions'
import { type OrderLine, orderById } from './order'
import { recalcOrderTotal } from './order-total'

/**
 * Returned bottles that were paid in cash lower the bill no more: asked again, nothing of them is owed. What they have
 * lowered a receipt by stays.
 */
export function takeOffBottles(tx: Tx, orderId: string, euros: number) {
  const lines = tx
    .prepare<OrderLine>('SELECT * FROM order_items WHERE order_id = ? ORDER BY rowid DESC')
    .all(orderId)
  const settled = settledOf(orderById(tx, orderId), lines)
  let paid = euros
  for (const line of openPartOf(lines, settled).filter((line) => isBottles(line) && lineNet(line) < 0)) {
    const left = Math.max(0, r2(-lineNet(line) - paid))
    paid = Math.max(0, r2(paid + lineNet(line)))
    const sold = numberOf(settled.qty[line.id])
    if (left > 0 || sold > 0) {
      // An article keeps the price that the shop's list has for it.
      const [qty, price] =
        sold > 0 || line.product_id ? [sold - left / line.unit_price, line.unit_price] : [1, -left]
      // A deposit voucher is worth no more than what is left of its line.
      tx.prepare('UPDATE deposit_vouchers SET amount = ? WHERE item_id = ?').run(r2(-qty * price), line.id)
      tx.prepare('UPDATE order_items SET qty = ?, unit_price = ? WHERE id = ?').run(qty, price, line.id)
    } else {
      tx.prepare('DELETE FROM deposit_vouchers WHERE item_id = ?').run(line.id)
      tx.prepare('DELETE FROM order_items WHERE id = ?').run(line.id)
      tombstoneItem(tx, orderId, line.id)
    }
    if (!paid) break
  }
  recalcOrderTotal(tx, orderId)
}
