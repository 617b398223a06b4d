import type { Db } from '@zoltpos/local-db/store'
import { isoStamp, utcStamp } from '@zoltpos/pos-core/time'
import type { Till } from '@zoltpos/till/till'
import { type Order, orderById } from '../bill/order'
import { FIRST_RECEIPT, paidParts, partsElsewhere } from '../money/paid-by-receipts'
import { isClosedByPeer } from './ended-elsewhere'
import { type EndedOrder, type PaidThere, toldOf } from './ended-order'
import { knownLinesOf } from './known-lines'
import { MERGED_INTO, mergedInto, wasMerged } from './merged'

// Orders that are over on this till, as the others hear of them.

/** As other tills hear of an order that was given up here. */
export const cancelledHere = (db: Db, { id, revision }: Pick<Order, 'id' | 'revision'>): EndedOrder => ({
  order_id: id,
  status: 'cancelled',
  revision,
  receipts: paidParts(db, id),
  known: knownLinesOf(db, id),
})

/** Of the orders that another till still has open, those that were given up here, or are on another table's bill. */
const cancelledAmong = (db: Db, orderIds: readonly string[]): EndedOrder[] =>
  orderIds.flatMap((order_id): EndedOrder[] => {
    const order = orderById(db, order_id)
    if (order?.status !== 'cancelled') return []
    const merged_into = mergedInto(order)
    return merged_into
      ? [{ order_id, status: 'cancelled', merged_into, known: knownLinesOf(db, order_id) }]
      : [cancelledHere(db, order)]
  })

/** Table orders cancelled in the last hours. One that was merged away lives on in another one. */
const recentCancelledTableOrders = ({ db, clock }: Pick<Till, 'db' | 'clock'>): EndedOrder[] =>
  db
    .prepare<EndedOrder & { notes: string | null }>(
      `SELECT id AS order_id, status, revision, notes FROM orders
       WHERE created_at >= ? AND status = 'cancelled' AND table_id IS NOT NULL ORDER BY created_at DESC LIMIT 300`,
    )
    .all(utcStamp(clock.now() - 12 * 3_600_000))
    .filter((order) => !wasMerged(order))
    .map(({ order_id, status, revision }) => ({ order_id, status, revision }))

interface ClosedRow extends Omit<PaidThere, 'receipt'> {
  order_id: string
  status: 'closed'
  /** This till's first of the order. */
  receipt: string | null
}

const CLOSED = `
  SELECT id AS order_id, status, peer_paid_amount AS elsewhere, paid_amount AS total,
    ${FIRST_RECEIPT} AS receipt FROM orders
  WHERE status = 'closed'`

/** Those that were closed here, however long ago and at whatever table: a till may have been off since yesterday. */
const closedAmong = (db: Db, orderIds: readonly string[]): ClosedRow[] =>
  db.prepare<ClosedRow>(`${CLOSED} AND id IN (SELECT value FROM json_each(?))`).all(JSON.stringify(orderIds))

/** Table orders closed in the last hours, newest first, for tills that missed the event. */
export function recentEndedTableOrders({ db, clock }: Pick<Till, 'db' | 'clock'>, hours = 12): ClosedRow[] {
  const since = clock.now() - Math.max(1, Math.trunc(hours)) * 3_600_000
  return (
    db
      .prepare<ClosedRow>(
        `${CLOSED} AND table_id IS NOT NULL
           AND COALESCE(closed_at, updated_at, created_at) >= ?
           AND julianday(COALESCE(closed_at, updated_at, created_at)) >= julianday(?)
         ORDER BY julianday(COALESCE(closed_at, updated_at, created_at)) DESC LIMIT 300`,
      )
      // The stamps have two forms, but both begin with the date: that much the index can compare.
      .all(isoStamp(since).slice(0, 10), isoStamp(since))
  )
}

/** Other tills only closed their copies; who took the money knows when the order is taken up again. */
function paidHere(db: Db, { order_id, receipt, elsewhere, total }: ClosedRow): PaidThere | undefined {
  return receipt === null || isClosedByPeer(db, order_id) ? undefined : { receipt, elsewhere, total }
}

/** The same, with all that somebody has to know who may have taken money for it, too. */
function allOfPaid(db: Db, row: ClosedRow): Pick<EndedOrder, 'known' | 'paid'> {
  const paid = paidHere(db, row)
  const others = partsElsewhere(db, row.order_id).map(({ id }) => id)
  return paid ? { known: knownLinesOf(db, row.order_id), paid: { ...paid, others } } : {}
}

/** As other tills hear of an order that was paid. */
export function closedHere(db: Db, order_id: string): EndedOrder {
  const [row] = closedAmong(db, [order_id])
  return { order_id, status: 'closed', known: knownLinesOf(db, order_id), ...(row && allOfPaid(db, row)) }
}

/** For a till that missed it. Of the orders that it names it hears with which lines they ended. */
export function endedHere(till: Pick<Till, 'db' | 'clock'>, named: readonly string[]) {
  const { db } = till
  const isUnnamed = ({ order_id }: { order_id: string }) => !named.includes(order_id)
  const closed = [...closedAmong(db, named), ...recentEndedTableOrders(till).filter(isUnnamed)]
  return [
    ...closed.map((row) => {
      const { order_id, status } = row
      const told = isUnnamed(row) ? { paid: paidHere(db, row) } : allOfPaid(db, row)
      return { ...toldOf({ order_id, status, ...told }), paid_here: told.paid !== undefined }
    }),
    ...cancelledAmong(db, named).map(toldOf),
    ...recentCancelledTableOrders(till).filter(isUnnamed),
  ]
}

/** The last orders that were paid or joined another one here: who didn't hear of it may have taken money for them, too. */
export function endedLately({ db, clock }: Pick<Till, 'db' | 'clock'>): string[] {
  const yesterday = isoStamp(clock.now() - 24 * 3_600_000).slice(0, 10)
  return db
    .prepare<{ id: string }>(
      // Asked every few seconds: each half has its index.
      `SELECT id, COALESCE(closed_at, updated_at, created_at) AS at FROM orders
       WHERE status = 'closed' AND COALESCE(closed_at, updated_at, created_at) >= ?
         AND table_id IS NOT NULL AND NOT EXISTS (SELECT 1 FROM peer_closed_orders WHERE order_id = orders.id)
       UNION ALL SELECT id, COALESCE(closed_at, updated_at, created_at) FROM orders
       WHERE status = 'cancelled' AND created_at >= ?
         AND table_id IS NOT NULL AND notes LIKE '%${MERGED_INTO}%'
       ORDER BY at DESC LIMIT 30`,
    )
    .all(yesterday, yesterday)
    .map(({ id }) => id)
}
