import { logActivity } from '@zoltpos/local-db/activity'
import type { Db, Tx } from '@zoltpos/local-db/store'
import type { PeerEvent } from '@zoltpos/pos-core/events'
import { type Fields, fieldsOf, numberOr, textOf } from '@zoltpos/pos-core/fields'
import { r2 } from '@zoltpos/pos-core/money'
import { hasEnded } from '@zoltpos/pos-core/order-status'
import { isoStamp, utcStamp } from '@zoltpos/pos-core/time'
import type { Till } from '@zoltpos/till/till'
import { type Order, orderById } from '../bill/order'
import { releaseOrderVariants } from '../bill/stock'
import { arePaymentsWaiting, settleHeld } from '../money/money-taken'
import {
  FIRST_RECEIPT,
  firstReceipt,
  ownPaidAmount,
  paidParts,
  recomputePaidAmount,
} from '../money/paid-by-receipts'
import type { EndedOrder, PaidThere } from './announce'
import { joinKnown, knownLinesFrom, knownLinesOf } from './known-lines'
import { endMergedOrder, mergedInto, staysOfTwo, wasMerged } from './merged'
import { keepOrderedSince, type MovedLines, orderedSince } from './ordered-since'
import { jointBill, paidWithJointBill, takePaidBack } from './paid-apart'
import type { PeerOrder } from './peer-order'
import { learnPaidParts, paidPartsOf } from './receipts'

// Orders that another till cashed or cancelled: this one ends its copy, and may neither serve nor cash it again.

/** One entry for each order that a batch of peer events reports over. */
export function endedOrdersFromEvents(events: readonly PeerEvent[]): EndedOrder[] {
  const ended = new Map<string, EndedOrder>()
  for (const event of events) {
    const told = endedOf(event)
    const { order_id, status, revision } = told
    if (typeof order_id !== 'string' || !order_id) continue
    const known = knownLinesFrom(told)
    const merged_into = textOf(told.merged_into)
    const before = ended.get(order_id)
    if (status === 'closed') {
      const paid = paidThereOf(told.paid) ?? before?.paid
      // Another till that only heard of the payment doesn't know what was paid.
      if (known) ended.set(order_id, { order_id, status, known: joinKnown(before?.known, known), paid })
      else if (before?.status !== 'closed' || !before.known) ended.set(order_id, { order_id, status, paid })
    }
    if (status !== 'cancelled') continue
    if (merged_into && known) ended.set(order_id, { order_id, status, merged_into, known })
    else if (typeof revision === 'number') {
      // Of several tills, each may have heard of other receipts.
      const receipts = [...(before?.receipts ?? []), ...(paidPartsOf(told.receipts) ?? [])]
      const isUnknown = before?.status === 'closed' && !before.known
      const all = isUnknown ? undefined : joinKnown(before?.known, known)
      ended.set(order_id, { order_id, status, revision, receipts, known: all })
    }
  }
  return [...ended.values()]
}

/** A changed table names the order that ended on it. */
function endedOf({ event_type, payload }: PeerEvent): Fields {
  if (event_type === 'order.ended') return fieldsOf(payload)
  const ended = event_type === 'table.changed' ? Object.entries(fieldsOf(payload)) : []
  return Object.fromEntries(
    ended.flatMap(([name, value]) => (name.startsWith('ended_') ? [[name.slice(6), value]] : [])),
  )
}

function paidThereOf(told: unknown): PaidThere | undefined {
  const { receipt, elsewhere, total } = fieldsOf(told)
  return receipt
    ? { receipt: textOf(receipt), elsewhere: numberOr(elsewhere, 0), total: numberOr(total, 0) }
    : undefined
}

const MONEY_LEFT = 'order.money_left'

type EndedCopy = EndedOrder & {
  table_id: string | null
  moved: MovedLines[]
  /** What guests have to get back here: the tills didn't reach one another. */
  left: number
}
type EndingTill = Pick<Till, 'db' | 'clock' | 'log'>

/** Ends the local copies that are still active; answers which, and those that were cashed here, too. */
export function closePeerEndedOrders(till: EndingTill, ended: readonly EndedOrder[]): EndedCopy[] {
  if (!ended.length) return []
  return till.db.write((tx) =>
    ended.flatMap((order) => {
      const copy = orderById(tx, order.order_id)
      if (!copy) return []
      const closed = hasEnded(copy.status)
        ? endedTwice(till, tx, copy, order)
        : endCopy(till, tx, copy, order)
      if (closed?.left) {
        const details = { amount: closed.left }
        logActivity(till, { action: MONEY_LEFT, entity: 'order', entity_id: copy.id, details })
      }
      return closed ?? []
    }),
  )
}

function endedTwice(till: EndingTill, tx: Tx, copy: Order, ended: EndedOrder): EndedCopy | null {
  if (ended.status === 'closed' && ended.known && wasMerged(copy)) {
    const back = takePaidBack(tx, copy, ended.known)
    const closed = back && endCopy(till, tx, orderById(tx, copy.id)!, ended)
    if (closed) return { ...closed, moved: [back, ...closed.moved] }
  }
  const left = wasSaid(tx, copy.id) ? 0 : cashedTwice(tx, copy, ended)
  return left > 0 ? { ...ended, table_id: copy.table_id, moved: [], left } : null
}

/** What both tills have on their receipts. One of them says so: whose receipt has the higher id. */
function cashedTwice(db: Db, copy: Order, { paid, known, ...ended }: EndedOrder): number {
  const bill = wasMerged(copy) ? jointBill(db, copy) : copy
  const own = bill?.status === 'closed' && !isClosedByPeer(db, bill.id) ? firstReceipt(db, bill.id) : null
  if (!bill || !own || !paid) return 0
  // The other till doesn't know of the joint bill.
  if (bill !== copy) return known ? Math.min(paid.total, paidWithJointBill(db, bill, known)) : 0
  if (own < paid.receipt) return 0
  // What only one of them had on the bill was paid once.
  return Math.min(paidBeside(db, copy.id, { paid, ...ended }), r2(paid.total - copy.peer_paid_amount))
}

/** Tills that are started again hear of it once more, and guests would get their money back twice. */
const wasSaid = (db: Db, orderId: string): boolean =>
  db.prepare(`SELECT 1 FROM activity_log WHERE action = ? AND entity_id = ?`).get(MONEY_LEFT, orderId) !==
  undefined

/** What this till has on receipts, and whoever took the rest of the bill didn't know of. */
const paidBeside = (db: Db, orderId: string, { paid }: EndedOrder): number =>
  paid ? Math.max(0, r2(ownPaidAmount(db, orderId) - paid.elsewhere)) : 0

/** Null: the order goes on here. */
function endCopy({ clock }: EndingTill, tx: Tx, copy: Order, ended: EndedOrder): EndedCopy | null {
  const { id, table_id } = copy
  const { status, merged_into, known, receipts = [] } = ended
  // What was paid may have gone back since.
  if (learnPaidParts(tx, id, receipts)) recomputePaidAmount(tx, id)
  if (merged_into ? staysOfTwo(tx, id, merged_into) : status === 'cancelled' && goesOn(tx, id, ended))
    return null
  const since = known ? keepOrderedSince(tx, copy, known) : null
  const closed = { order_id: id, status, table_id, moved: since ? [since] : [], left: 0 }
  if (merged_into) {
    // Whoever has paid here gets it back here, unless this till has the other bill too.
    if (!orderById(tx, merged_into) && settleHeld(tx, copy) > 0) return null
    endMergedOrder(tx, id, merged_into, clock.now())
    return closed
  }
  const now = isoStamp(clock.now())
  tx.prepare(
    `UPDATE orders SET status = ?, closed_at = COALESCE(closed_at, ?), updated_at = ?, version = version + 1
     WHERE id = ?`,
  ).run(status, now, now, id)
  const amount = settleHeld(tx, copy)
  if (status === 'cancelled') {
    releaseOrderVariants(tx, id)
    return closed
  }
  tx.prepare('INSERT OR IGNORE INTO peer_closed_orders (order_id, status) VALUES (?, ?)').run(id, status)
  return { ...closed, left: r2(amount + paidBeside(tx, id, ended)) }
}

/** Somebody has paid here: the other till cancelled what it knew, not this. Nor does an order that was empty there end. */
const goesOn = (db: Db, orderId: string, { known, revision = 0 }: EndedOrder): boolean =>
  arePaymentsWaiting(db, orderId) ||
  orderById(db, orderId)!.paid_amount > 0 ||
  (known
    ? !known.items.length && orderedSince(db, orderId, known).length > 0
    : db.prepare('SELECT 1 FROM order_items WHERE order_id = ? AND revision > ?').get(orderId, revision) !==
      undefined)

/** Table orders cancelled in the last hours. One that was merged away lives on in another one. */
export const recentCancelledTableOrders = ({ db, clock }: Pick<Till, 'db' | 'clock'>): EndedOrder[] =>
  db
    .prepare<EndedOrder & { notes: string | null }>(
      `SELECT id AS order_id, status, revision, notes FROM orders
       WHERE created_at >= ? AND status = 'cancelled' AND table_id IS NOT NULL ORDER BY created_at DESC LIMIT 300`,
    )
    .all(utcStamp(clock.now() - 12 * 3_600_000))
    .filter((order) => !wasMerged(order))
    .map(({ order_id, status, revision }) => ({ order_id, status, revision }))

/** As other tills hear of an order that was given up here. */
export const cancelledHere = (db: Db, { id, revision }: Pick<Order, 'id' | 'revision'>): EndedOrder => ({
  order_id: id,
  status: 'cancelled',
  revision,
  receipts: paidParts(db, id),
  known: knownLinesOf(db, id),
})

/** As it goes out to them. */
export const toldOf = ({ known, ...ended }: EndedOrder) => ({ ...ended, ...known })

/** Of the orders that another till still has open, those that were given up here, or are on another table's bill. */
export const cancelledAmong = (db: Db, orderIds: readonly string[]): EndedOrder[] =>
  orderIds.flatMap((order_id): EndedOrder[] => {
    const order = orderById(db, order_id)
    if (order?.status !== 'cancelled') return []
    const merged_into = mergedInto(order)
    return merged_into
      ? [{ order_id, status: 'cancelled', merged_into, known: knownLinesOf(db, order_id) }]
      : [cancelledHere(db, order)]
  })

export const isClosedByPeer = (db: Db, orderId: string | null | undefined): boolean =>
  db.prepare('SELECT 1 FROM peer_closed_orders WHERE order_id = ?').get(orderId) !== undefined

/**
 * The other till had cashed the order, and has taken it back into service: a receipt of it is voided. Before it was cashed
 * it had none, so an old word doesn't open a paid order. One that was cancelled here goes on when somebody has paid there
 * since; what was ordered there gets a bill of its own. Until 1.3: tills of 1.1 go on with all of it.
 */
export function isTakenUpAgain(db: Db, { order_id, receipts, items, waits }: PeerOrder): boolean {
  const own = orderById(db, order_id)
  const paid = paidPartsOf(receipts) ?? []
  if (own?.status !== 'cancelled') return paid.some(({ voided }) => voided) && isClosedByPeer(db, order_id)
  if (wasMerged(own)) return staysOfTwo(db, order_id, mergedInto(own))
  if (waits === undefined) return (items ?? []).some(({ revision = 0 }) => revision > own.revision)
  // What went back may have been told to one of them only.
  const parts = [...paidParts(db, order_id), ...paid]
  const voided = new Set(parts.flatMap((part) => (part.voided ? part.id : [])))
  const valid = new Map(parts.flatMap(({ id, total }) => (voided.has(id) ? [] : [[id, total]])))
  return waits === 1 || r2([...valid.values()].reduce((sum, total) => sum + total, 0)) > 0
}

interface RecentlyEnded extends EndedOrder, Omit<PaidThere, 'receipt'> {
  /** This till's first of the order. */
  receipt: string | null
}

const CLOSED = `
  SELECT id AS order_id, status, peer_paid_amount AS elsewhere, paid_amount AS total,
    ${FIRST_RECEIPT} AS receipt FROM orders
  WHERE status = 'closed'`

/** Those that were closed here, however long ago and at whatever table: a till may have been off since yesterday. */
export const closedAmong = (db: Db, orderIds: readonly string[]): RecentlyEnded[] =>
  db
    .prepare<RecentlyEnded>(`${CLOSED} AND id IN (SELECT value FROM json_each(?))`)
    .all(JSON.stringify(orderIds))

/** Table orders closed in the last hours, newest first, for tills that missed the event. */
export function recentEndedTableOrders(
  { db, clock }: Pick<Till, 'db' | 'clock'>,
  hours = 12,
): RecentlyEnded[] {
  const since = clock.now() - Math.max(1, Math.trunc(hours)) * 3_600_000
  return (
    db
      .prepare<RecentlyEnded>(
        `${CLOSED} AND table_id IS NOT NULL
           AND COALESCE(closed_at, updated_at, created_at) >= ?
           AND julianday(COALESCE(closed_at, updated_at, created_at)) >= julianday(?)
         ORDER BY julianday(COALESCE(closed_at, updated_at, created_at)) DESC LIMIT 300`,
      )
      // The stamps have two forms, but both begin with the date: that much the index can compare.
      .all(isoStamp(since).slice(0, 10), isoStamp(since))
  )
}
