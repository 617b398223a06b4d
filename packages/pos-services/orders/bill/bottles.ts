import type { Tx } from '@zoltpos/local-db/store'
import { lineNet } from '@zoltpos/pos-core/bill'
import { isBottles } from '@zoltpos/pos-core/cart-lines'
import { r2 } from '@zoltpos/pos-core/money'
import { tombstoneItem } from './deletions'
import type { OrderLine } from './order'
import { recalcOrderTotal } from './totals'

/** Returned bottles that were paid in cash lower the bill no more: asked again, nothing of them is owed. */
export function takeOffBottles(tx: Tx, orderId: string, euros: number) {
  const lines = tx
    .prepare<OrderLine>('SELECT * FROM order_items WHERE order_id = ? ORDER BY rowid DESC')
    .all(orderId)
  let paid = euros
  for (const line of lines.filter(isBottles)) {
    const left = Math.max(0, r2(-lineNet(line) - paid))
    paid = Math.max(0, r2(paid + lineNet(line)))
    // A deposit voucher is worth no more than what is left of its line.
    if (left > 0) {
      tx.prepare('UPDATE deposit_vouchers SET amount = ? WHERE item_id = ?').run(left, line.id)
      tx.prepare('UPDATE order_items SET qty = 1, unit_price = ? WHERE id = ?').run(-left, line.id)
      break
    }
    tx.prepare('DELETE FROM deposit_vouchers WHERE item_id = ?').run(line.id)
    tx.prepare('DELETE FROM order_items WHERE id = ?').run(line.id)
    tombstoneItem(tx, orderId, line.id)
  }
  recalcOrderTotal(tx, orderId)
}
