import type { Db, Tx } from '@zoltpos/local-db/store'
import { lineNet } from '@zoltpos/pos-core/bill'
import { r2 } from '@zoltpos/pos-core/money'
import { hasEnded } from '@zoltpos/pos-core/order-status'
import type { Till } from '@zoltpos/till/till'
import { tombstoneItem } from '../bill/deletions'
import type { Order } from '../bill/order'
import { recalcOrderTotal } from '../bill/order-total'
import { changeUncharged } from '../money/charged-lines'
import type { KnownLines } from './known-lines'
import { linesOf } from './lines'
import { billsFrom, forgetMerge, mergedInto } from './merged'
import type { MovedLines } from './ordered-since'

// A table joined another one here, while its own bill was paid at a till that didn't hear of it.

/** The bill that has its dishes now. */
export const jointBill = (db: Db, order: Order): Order | undefined =>
  billsFrom(db, mergedInto(order)).find(({ status }) => status !== 'cancelled')

const knownOn = (db: Db, billId: string, { items }: KnownLines) =>
  linesOf(db, billId).filter((line) => items.some(({ id }) => id === line.id))

/** What was paid there goes back to its own order, unless guests have paid for it with the joint bill, too. */
export function takePaidBack(
  till: Pick<Till, 'clock'>,
  tx: Tx,
  order: Order,
  known: KnownLines,
): MovedLines | null {
  const bill = jointBill(tx, order)
  const lines = bill && !hasEnded(bill.status) ? knownOn(tx, bill.id, known) : []
  if (!bill || !lines.length) return null
  const { id, table_id } = bill
  const isBack = changeUncharged(till, tx, lines, null, () => {
    for (const line of lines) {
      tx.prepare('UPDATE order_items SET order_id = ? WHERE id = ?').run(order.id, line.id)
      tombstoneItem(tx, id, line.id)
    }
    recalcOrderTotal(tx, id)
  })
  if (!isBack) return null
  forgetMerge(tx, order.id)
  tx.prepare("UPDATE orders SET status = 'in-progress', table_id = ? WHERE id = ?").run(table_id, order.id)
  recalcOrderTotal(tx, order.id)
  return { from: id, into: order.id, table_id, lines }
}

/** What both tills had on the bill. */
export const worthOfKnown = (db: Db, billId: string, known: KnownLines): number =>
  r2(knownOn(db, billId, known).reduce((sum, line) => sum + lineNet(line), 0))
