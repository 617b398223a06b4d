import { insertRow } from '@zoltpos/local-db/insert'
import { sharedId } from '@zoltpos/local-db/shared-id'
import type { Db, Tx } from '@zoltpos/local-db/store'
import { hasEnded } from '@zoltpos/pos-core/order-status'
import { isWeighed } from '@zoltpos/pos-core/weight'
import { moveCharges } from '@zoltpos/terminals/card-charges'
import { type Order, type OrderLine, orderById } from '../bill/order'
import { recalcOrderTotal } from '../bill/order-total'
import { paymentsOn, writePayments } from '../money/waiting-payments'
import { type KnownLines, knownLinesOf } from './known-lines'
import { wasMerged } from './merged'
import type { PeerOrder } from './peer-order'
import { carrySigned } from './signed-lines'
import { keepAddOns, splitOff } from './split-line'

// Somebody adds a coffee to a table while another till takes its money, or puts it on the bill of the next table.

interface SinceLine {
  line: OrderLine
  /** How many of it whoever ended the order knew of. */
  known: number
}

/** The lines that whoever ended the order didn't know of, and those that were ordered more often since. */
export function orderedSince(db: Db, orderId: string, { lines, items }: KnownLines): SinceLine[] {
  return db
    .prepare<OrderLine>('SELECT * FROM order_items WHERE order_id = ? ORDER BY rowid')
    .all(orderId)
    .flatMap((line) => {
      if (!lines.includes(line.id)) return { line, known: 0 }
      const told = items.filter(({ id }) => id === line.id)
      const known = Math.max(...told.map(({ qty }) => qty))
      // Where the other till changed it later, some were taken off there.
      const isLater = told.every(({ revision }) => line.revision > revision)
      return told.length > 0 && isLater && line.qty > known && !isWeighed(line) ? { line, known } : []
    })
}

/**
 * What whoever ended the order didn't know of is a bill of its own, on the same table: nobody has paid for it. Money that
 * waits here goes along.
 */
export function keepOrderedSince(tx: Tx, order: Order, known: KnownLines): MovedLines | null {
  const since = orderedSince(tx, order.id, known)
  if (!since.length) return null
  const id = idSince(tx, order.id)
  const { type, table_id, staff_id, guests, price_list, training } = order
  const shared = orderById(tx, id)
  if (!shared)
    insertRow<Partial<Order>>(tx, 'orders', {
      ...{ id, type, table_id, staff_id, guests, price_list, training },
      status: 'in-progress',
    })
  const more = new Map<string, string>()
  for (const { line, known } of since) {
    const { status, sent_at, created_at } = line
    if (known) more.set(line.id, splitOff(tx, line, known, { status, sent_at, created_at }))
  }
  keepAddOns(tx, more)
  const lines = since.map(({ line }) => ({ ...line, id: more.get(line.id) ?? line.id }))
  for (const line of lines) tx.prepare('UPDATE order_items SET order_id = ? WHERE id = ?').run(id, line.id)
  tx.prepare('INSERT OR REPLACE INTO kept_orders (ended_id, order_id) VALUES (?, ?)').run(order.id, id)
  carrySigned(tx, order.id, id)
  writePayments(tx, id, [...(shared ? paymentsOn(shared) : []), ...paymentsOn(order)])
  writePayments(tx, order.id, [])
  moveCharges(tx, order.id, id)
  recalcOrderTotal(tx, id)
  recalcOrderTotal(tx, order.id)
  return { from: order.id, into: id, table_id, lines }
}

/** The order that has what was ordered since this one ended elsewhere. */
export const billSince = (db: Db, orderId: string): string | null =>
  db.prepare<{ order_id: string }>('SELECT order_id FROM kept_orders WHERE ended_id = ?').get(orderId)
    ?.order_id ?? null

/**
 * What another till has on an order that was cancelled here: the bill that it gets there, too, once that till has heard.
 * Until 1.3: tills of 1.1 go on with all of it.
 */
export function leftThere(db: Db, { order_id, items = [], ...peer }: PeerOrder): PeerOrder | null {
  const own = orderById(db, order_id)
  if (own?.status !== 'cancelled' || wasMerged(own) || peer.waits === undefined) return null
  const { lines } = knownLinesOf(db, order_id)
  const isHere = db.prepare('SELECT 1 FROM order_items WHERE id = ?')
  const left = items.filter(({ id }) => id && !lines.includes(id) && !isHere.get(id))
  if (!left.length) return null
  const { table_id, type, guests, training } = peer
  return { order_id: idSince(db, order_id), table_id, type, guests, training, items: left }
}

/** The same on each till that has the lines: they serve one bill, not one each. */
function idSince(db: Db, orderId: string): string {
  const id = sharedId(`since ${orderId}`)
  const order = orderById(db, id)
  return order && hasEnded(order.status) ? idSince(db, id) : id
}

/** Other tills and the cooks have to see them under their new order. */
export interface MovedLines extends Pick<Order, 'table_id'> {
  from: string
  into: string
  lines: OrderLine[]
}
