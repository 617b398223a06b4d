import type { Tx } from '@zoltpos/local-db/store'
import { isWeighed } from '@zoltpos/pos-core/cart-lines'
import { lineFields } from '@zoltpos/pos-core/line-fields'
import { r2 } from '@zoltpos/pos-core/money'
import { isNewsToCooks } from '../../kitchen/changes'
import { insertOrderLine } from '../bill/insert-line'
import type { OrderLine } from '../bill/order'
import { type AdoptedLine, number } from './lines'
import { sharedId } from './shared-id'

/**
 * What one till has sent isn't cooked again because another one changed it without hearing of that. Of a dish that is
 * wanted more often than it was sent, the others are a line of their own, unless receipts have `charged` it. Answers the
 * lines whose cooks have read another note.
 */
export function keepSent(
  tx: Tx,
  mine: ReadonlyMap<string, OrderLine>,
  theirs: readonly AdoptedLine[],
  charged: readonly string[],
): string[] {
  const noted: string[] = []
  const more = new Map<string, string>()
  for (const { id, item } of theirs) {
    const own = mine.get(id)
    if (!own || own.status === item.status) continue
    const { status = 'pending', notes, qty } = own.status === 'pending' ? item : own
    const line = tx
      .prepare<OrderLine>(`SELECT * FROM order_items WHERE id = ? AND status = 'pending'`)
      .get(id)
    if (!line || status === 'pending') continue
    const sent = number(qty, 1)
    if (line.qty > sent) {
      if (isWeighed(line) || charged.includes(id)) continue
      more.set(id, splitOff(tx, line, sent))
    }
    tx.prepare('UPDATE order_items SET status = ? WHERE id = ?').run(status, id)
    if (isNewsToCooks({ status, notes }, line.notes)) noted.push(id)
  }
  for (const id of more.values()) {
    const { parent_item_id } = tx.prepare<OrderLine>('SELECT * FROM order_items WHERE id = ?').get(id)!
    const dish = more.get(parent_item_id ?? '')
    if (dish) tx.prepare('UPDATE order_items SET parent_item_id = ? WHERE id = ?').run(dish, id)
  }
  return noted
}

/** Leaves `kept` units on the line. The bill stays as it is. */
function splitOff(tx: Tx, line: OrderLine, kept: number): string {
  const id = sharedId(`more than ${kept} of ${line.qty} ${line.id}`)
  const qty = line.qty - kept
  const isShared = line.discount_type !== 'percent'
  const discount = line.discount_value ?? 0
  const discount_value = isShared ? r2((discount / line.qty) * qty) : discount
  const variant_stock_taken = Math.max(0, line.variant_stock_taken - kept)
  tx.prepare(
    'UPDATE order_items SET qty = ?, discount_value = ?, variant_stock_taken = variant_stock_taken - ? WHERE id = ?',
  ).run(kept, isShared ? r2(discount - discount_value) : discount, variant_stock_taken, line.id)
  // The other till may have told of it already.
  if (!tx.prepare('SELECT 1 FROM order_items WHERE id = ?').get(id))
    insertOrderLine(tx, {
      ...lineFields(line),
      ...{ id, qty, discount_value, variant_stock_taken },
      order_id: line.order_id,
      origin_device: line.origin_device,
    })
  return id
}
