import { insertRow } from '@zoltpos/local-db/insert'
import type { Db, Tx } from '@zoltpos/local-db/store'
import { hasEnded } from '@zoltpos/pos-core/order-status'
import { moveCharges } from '@zoltpos/terminals/card-charges'
import { deletedItemIds } from '../bill/deletions'
import { type Order, type OrderLine, orderById } from '../bill/order'
import { recalcOrderTotal } from '../bill/totals'
import { paymentsOn, writePayments } from '../money/waiting-payments'
import { mergedInto } from './merged'
import { sharedId } from './shared-id'
import { carrySigned } from './signed-lines'

// Somebody adds a coffee to a table while another till takes its money, or puts it on the bill of the next table.

/** All lines that this till knows of an order, also those that were taken off it, or are on another bill since. */
export function linesKnownOf(db: Db, orderId: string): string[] {
  const order = orderById(db, orderId)
  const into = order && mergedInto(order)
  const lines = db.prepare<{ id: string }>('SELECT id FROM order_items WHERE order_id = ?').all(orderId)
  return [
    ...lines.map(({ id }) => id),
    ...deletedItemIds(db, orderId),
    ...(into ? linesKnownOf(db, into) : []),
  ]
}

/**
 * What whoever ended the order didn't know of is a bill of its own, on the same table: nobody has paid for it. Money that
 * waits here goes along. Answers the new order; null when there is nothing for it.
 */
export function keepOrderedSince(tx: Tx, order: Order, known: readonly string[]): KeptOrder | null {
  const lines = tx
    .prepare<OrderLine>('SELECT * FROM order_items WHERE order_id = ? ORDER BY rowid')
    .all(order.id)
    .filter((line) => !known.includes(line.id))
  if (!lines.length) return null
  const id = idSince(tx, order.id)
  const { type, table_id, staff_id, guests, price_list, training } = order
  const shared = orderById(tx, id)
  if (!shared)
    insertRow<Partial<Order>>(tx, 'orders', {
      ...{ id, type, table_id, staff_id, guests, price_list, training },
      status: 'in-progress',
    })
  for (const line of lines) tx.prepare('UPDATE order_items SET order_id = ? WHERE id = ?').run(id, line.id)
  tx.prepare('INSERT OR REPLACE INTO kept_orders (ended_id, order_id) VALUES (?, ?)').run(order.id, id)
  carrySigned(tx, order.id, id)
  writePayments(tx, id, [...(shared ? paymentsOn(shared) : []), ...paymentsOn(order)])
  writePayments(tx, order.id, [])
  moveCharges(tx, order.id, id)
  recalcOrderTotal(tx, id)
  recalcOrderTotal(tx, order.id)
  return { id, lines }
}

/** The same on each till that has the lines: they serve one bill, not one each. */
function idSince(db: Db, orderId: string): string {
  const id = sharedId(`since ${orderId}`)
  const order = orderById(db, id)
  return order && hasEnded(order.status) ? idSince(db, id) : id
}

export interface KeptOrder {
  id: string
  lines: OrderLine[]
}
