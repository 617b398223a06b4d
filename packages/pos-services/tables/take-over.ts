import { createHash } from 'node:crypto'
import type { PeerNews } from '@zoltpos/pos-core/events'
import { messageOf } from '@zoltpos/pos-core/message-of'
import { perTill } from '@zoltpos/runtime/memory'
import type { Till } from '@zoltpos/till/till'
import { otherMode } from '../orders/bill/mode'
import { activeOrderOf, orderById } from '../orders/bill/order'
import { adoptPeerOrder } from '../orders/peers/adoption'
import { isTakenUpAgain } from '../orders/peers/ended-elsewhere'
import type { PeerOrder } from '../orders/peers/peer-order'
import { noteTablesElsewhere, orderElsewhere } from './elsewhere'

/**
 * The order of a table, wherever it was opened: whoever adds to a table that another till holds takes its order over
 * first, or there would be two bills. Null where guests who order by themselves get a bill of their own: at a free table,
 * or one on which somebody practised.
 */
export async function takeOverTable(till: Till, tableId: string | null | undefined): Promise<string | null> {
  if (!tableId) return null
  const peer = activeOrderOf(till.db, tableId) ? null : orderElsewhere(till, tableId)
  if (peer) await adoptPeerOrder(till, peer)
  const order = activeOrderOf(till.db, tableId)
  return order && !otherMode(till.db, order, false) ? order.id : null
}

/** The same is told every few seconds, by each till that has a copy: what each said last of an order. */
const heard = perTill(() => new Map<string, string>())
const MOST_HEARD = 10_000

const digestOf = (order: PeerOrder) => createHash('sha1').update(JSON.stringify(order)).digest('base64')

/** What other tills tell of their tables goes into the copies that this one has of the same orders. */
export function followTablesElsewhere(till: Till, news: PeerNews) {
  for (const order of noteTablesElsewhere(till, news)) {
    // Until 1.3: tills of 1.1 don't say which copy is the later one.
    if (order.revision === undefined || !isServed(till, order)) continue
    const words = heard(till)
    const from = `${order.order_id} ${order.till ?? order.by}`
    const word = digestOf(order)
    if (words.get(from) === word) continue
    words.delete(from)
    words.set(from, word)
    for (const oldest of words.keys()) if (words.size > MOST_HEARD) words.delete(oldest)
    adoptPeerOrder(till, order).catch((error) => till.log.warn('[peer] copy of an order:', messageOf(error)))
  }
}

function isServed({ db }: Till, order: PeerOrder): boolean {
  const { order_id, items = [] } = order
  const status = orderById(db, order_id)?.status
  if (status === 'closed') return isTakenUpAgain(db, order)
  if (status) return status !== 'refunded'
  // Dishes that this till has on another bill would be paid twice.
  const ids = JSON.stringify(items.map(({ id }) => id))
  return (
    db
      .prepare(
        `SELECT 1 FROM order_items i JOIN orders o ON o.id = i.order_id
         WHERE i.id IN (SELECT value FROM json_each(?)) AND o.status IN ('open', 'in-progress', 'ready')`,
      )
      .get(ids) !== undefined
  )
}
