import type { Db, Tx } from '@zoltpos/local-db/store'
import { lineNet } from '@zoltpos/pos-core/bill'
import { r2 } from '@zoltpos/pos-core/money'
import { hasEnded } from '@zoltpos/pos-core/order-status'
import { tombstoneItem } from '../bill/deletions'
import { type Order, orderById } from '../bill/order'
import { recalcOrderTotal } from '../bill/totals'
import type { KnownLines } from './known-lines'
import { linesOf } from './lines'
import { forgetMerge, mergedInto } from './merged'
import type { MovedLines } from './ordered-since'

// A table joined another one here, while its own bill was paid at a till that didn't hear of it.

/** The bill that has its dishes now. */
export function jointBill(db: Db, order: Order): Order | undefined {
  const into = orderById(db, mergedInto(order) ?? '')
  return into?.status === 'cancelled' ? jointBill(db, into) : into
}

const paidLines = (db: Db, bill: Order, { items }: KnownLines) =>
  linesOf(db, bill.id).filter((line) => items.some(({ id }) => id === line.id))

/** What was paid goes back to its own order. Whoever has paid a part of the joint bill may have paid for it once more. */
export function takePaidBack(tx: Tx, order: Order, known: KnownLines): MovedLines | null {
  const bill = jointBill(tx, order)
  if (!bill || hasEnded(bill.status) || bill.paid_amount > 0) return null
  const lines = paidLines(tx, bill, known)
  if (!lines.length) return null
  for (const { id } of lines) {
    tx.prepare('UPDATE order_items SET order_id = ? WHERE id = ?').run(order.id, id)
    tombstoneItem(tx, bill.id, id)
  }
  const { table_id } = bill
  tx.prepare("UPDATE orders SET status = 'in-progress', table_id = ? WHERE id = ?").run(table_id, order.id)
  forgetMerge(tx, order.id)
  recalcOrderTotal(tx, order.id)
  recalcOrderTotal(tx, bill.id)
  return { from: bill.id, into: order.id, table_id, lines }
}

/** What guests have paid once more with the joint bill. */
export const paidWithJointBill = (db: Db, bill: Order, known: KnownLines): number =>
  r2(paidLines(db, bill, known).reduce((sum, line) => sum + lineNet(line), 0))
