import { sharedId } from '@zoltpos/local-db/shared-id'
import type { Tx } from '@zoltpos/local-db/store'
import { lineFields } from '@zoltpos/pos-core/line-fields'
import { r2 } from '@zoltpos/pos-core/money'
import { insertOrderLine } from '../bill/insert-line'
import type { OrderLine } from '../bill/order'

/** Leaves `kept` units on the line; the others are one of their own, `as` far as they stand otherwise. The bill stays as it is. */
export function splitOff(
  tx: Tx,
  line: OrderLine,
  kept: number,
  as: Partial<Pick<OrderLine, 'status' | 'sent_at' | 'created_at'>> = {},
): string {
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
      ...{ id, qty, discount_value, variant_stock_taken, ...as },
      order_id: line.order_id,
      origin_device: line.origin_device,
    })
  return id
}

/** Of lines that were split, each with its new one: add-ons go with the part of the dish that has theirs. */
export function keepAddOns(tx: Tx, more: ReadonlyMap<string, string>) {
  for (const id of more.values()) {
    const { parent_item_id } = tx.prepare<OrderLine>('SELECT * FROM order_items WHERE id = ?').get(id)!
    const dish = more.get(parent_item_id ?? '')
    if (dish) tx.prepare('UPDATE order_items SET parent_item_id = ? WHERE id = ?').run(dish, id)
  }
}
