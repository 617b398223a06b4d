import { logActivity } from '@zoltpos/local-db/activity'
import type { Db } from '@zoltpos/local-db/store'
import type { PeerEvent } from '@zoltpos/pos-core/events'
import { isoStamp } from '@zoltpos/pos-core/time'
import type { Till } from '@zoltpos/till/till'
import type { EndedOrder } from './announce'
import type { PeerOrder } from './answers'
import { settleHeld } from './money-taken'
import type { Order } from './order'
import { paidPartsOf } from './peer-receipts'

// Orders that another till cashed: this one closes its copy and may neither serve nor cash it again.

/** One entry for each order that a batch of peer events reports closed. */
export function endedOrdersFromEvents(events: readonly PeerEvent[]): EndedOrder[] {
  const ended = new Map<string, EndedOrder>()
  for (const { event_type, payload } of events) {
    const [orderId, status] =
      event_type === 'table.changed'
        ? [payload?.ended_order_id, payload?.ended_status]
        : event_type === 'order.ended'
          ? [payload?.order_id, payload?.status]
          : []
    if (typeof orderId === 'string' && orderId && status === 'closed') {
      ended.set(orderId, { order_id: orderId, status })
    }
  }
  return [...ended.values()]
}

/** Closes the local copies that are still active; answers which. */
export function closePeerEndedOrders(
  { db, clock, log }: Pick<Till, 'db' | 'clock' | 'log'>,
  ended: readonly EndedOrder[],
): { order_id: string; table_id: string | null }[] {
  if (!ended.length) return []
  return db.write((tx) => {
    const now = isoStamp(clock.now())
    const closed = []
    for (const { order_id, status } of ended) {
      const order = tx
        .prepare<Order>(
          `UPDATE orders SET status = ?, closed_at = COALESCE(closed_at, ?), updated_at = ?, version = version + 1
           WHERE id = ? AND status IN ('open', 'in-progress', 'ready') RETURNING *`,
        )
        .get(status, now, now, order_id)
      if (!order) continue
      tx.prepare('INSERT OR IGNORE INTO peer_closed_orders (order_id, status) VALUES (?, ?)').run(
        order_id,
        status,
      )
      // The tills didn't reach one another: a guest has paid here too, and somebody has to know.
      const amount = settleHeld(tx, order)
      const left = { action: 'order.money_left', entity: 'order', entity_id: order_id, details: { amount } }
      if (amount > 0) logActivity({ db, log }, left)
      closed.push({ order_id, table_id: order.table_id })
    }
    return closed
  })
}

export const isClosedByPeer = (db: Db, orderId: string | null | undefined): boolean =>
  db.prepare('SELECT 1 FROM peer_closed_orders WHERE order_id = ?').get(orderId) !== undefined

/**
 * The other till had cashed the order, and has taken it back into service: all its receipts are voided. Before it was
 * cashed it had none, so an old word doesn't open a paid order.
 */
export function isTakenUpAgain(db: Db, { order_id, receipts }: PeerOrder): boolean {
  const parts = paidPartsOf(receipts) ?? []
  return parts.length > 0 && parts.every(({ voided }) => voided) && isClosedByPeer(db, order_id)
}

/** Table orders closed in the last hours, newest first, for tills that missed the event. */
export function recentEndedTableOrders({ db, clock }: Pick<Till, 'db' | 'clock'>, hours = 12): EndedOrder[] {
  const since = clock.now() - Math.max(1, Math.trunc(hours)) * 3_600_000
  return (
    db
      .prepare<EndedOrder>(
        `SELECT id AS order_id, status FROM orders
         WHERE status = 'closed' AND table_id IS NOT NULL
           AND COALESCE(closed_at, updated_at, created_at) >= ?
           AND julianday(COALESCE(closed_at, updated_at, created_at)) >= julianday(?)
         ORDER BY julianday(COALESCE(closed_at, updated_at, created_at)) DESC LIMIT 300`,
      )
      // The stamps have two forms, but both begin with the date: that much the index can compare.
      .all(isoStamp(since).slice(0, 10), isoStamp(since))
  )
}
