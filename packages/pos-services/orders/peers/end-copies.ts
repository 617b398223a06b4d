import { leaveToOthers } from '@zoltpos/cloud-sync/tenders/shared-notes'
import type { Db, Tx } from '@zoltpos/local-db/store'
import type { PeerEvent } from '@zoltpos/pos-core/events'
import { r2 } from '@zoltpos/pos-core/money'
import { hasEnded } from '@zoltpos/pos-core/order-status'
import { isoStamp } from '@zoltpos/pos-core/time'
import type { Till } from '@zoltpos/till/till'
import { heardElsewhere, listAgain, moveTickets } from '../../kitchen/cooks'
import { isActive, type Order, orderById } from '../bill/order'
import { releaseOrderVariants } from '../bill/stock'
import { refundTaken } from '../money/back-when-voided'
import { arePaymentsWaiting, moneyTaken, settleHeld } from '../money/money-taken'
import { firstReceipt, ownPaidAmount, paidParts, recomputePaidAmount } from '../money/paid-by-receipts'
import { notePaidTwice } from '../money/paid-twice'
import { adoptCredits } from '../money/points-and-coupons'
import { bcastTable, bcastTableForOrder } from './announce'
import { isClosedByPeer } from './ended-elsewhere'
import { type EndedOrder, endedOrdersFromEvents } from './ended-order'
import type { KnownLines } from './known-lines'
import { linesOf } from './lines'
import { endMergedOrder, staysOfRing, wasMerged } from './merged'
import { noteMoneyLeft, wasSaid } from './money-left'
import { keepOrderedSince, type MovedLines, orderedSince } from './ordered-since'
import { jointBill, takePaidBack, worthOfKnown } from './paid-apart'
import { learnPaidParts } from './receipts'
import { joinRing } from './ring'

// Orders that another till cashed or cancelled: this one ends its copy, and may neither serve nor cash it again.

/** Ends this till's copies of orders that are over on another one; the others hear what goes on here. */
export function endCopies(till: Till, events: readonly PeerEvent[]) {
  const told = endedOrdersFromEvents(events)
  const ended = closePeerEndedOrders(till, told)
  for (const { into, table_id } of ended.flatMap(({ moved }) => moved)) {
    till.log.info('[peer] plats sur une autre addition :', into)
    bcastTable(till, table_id)
  }
  // Whoever cancelled it has told that its table is free.
  for (const { order_id, status } of told)
    if (status === 'cancelled' && isActive(till.db, order_id)) bcastTableForOrder(till, order_id)
  return ended
}

interface EndedCopy extends Pick<EndedOrder, 'order_id' | 'status'>, Pick<Order, 'table_id'> {
  moved: MovedLines[]
  /** What guests have to get back here: the tills didn't reach one another. */
  left: number
}

/** Ends the local copies that are still active; answers which, and those that were cashed here, too. */
export function closePeerEndedOrders(till: Till, ended: readonly EndedOrder[]): EndedCopy[] {
  if (!ended.length) return []
  const end = (tx: Tx) =>
    ended.flatMap((order) => {
      const copy = orderById(tx, order.order_id)
      if (!copy) return []
      const closed = hasEnded(copy.status)
        ? endedTwice(till, tx, copy, order)
        : endCopy(till, tx, copy, order)
      if (closed?.left) {
        noteMoneyLeft(till, closed)
        // What waits on the order is on no receipt.
        const { toHandBack } = moneyTaken(tx, copy.id)!
        notePaidTwice(tx, (billOf(tx, copy) ?? copy).id, r2(closed.left - toHandBack))
      }
      for (const { from, into, lines } of closed?.moved ?? [])
        if (lines.some(({ status }) => status !== 'pending')) moveTickets(till, tx, from, into)
      return closed ?? []
    })
  return till.db.write((tx) => heardElsewhere(till, tx, () => end(tx)))
}

/** Null: the order goes on here. */
function endCopy(till: Till, tx: Tx, copy: Order, ended: EndedOrder): EndedCopy | null {
  const { clock } = till
  const { id, table_id } = copy
  if (isPast(tx, ended)) return null
  const { status, merged_into, known, receipts = [] } = ended
  // What was paid may have gone back since.
  if (learnPaidParts(tx, id, receipts)) recomputePaidAmount(tx, id)
  if (merged_into ? staysOfRing(tx, id, merged_into) : status === 'cancelled' && goesOn(tx, id, ended)) {
    if (merged_into) joinRing(tx, id, merged_into, clock.now())
    // Its dishes are off the kitchen's list.
    else listAgain(till, tx, id)
    return null
  }
  const since = known ? keepOrderedSince(tx, copy, known) : null
  // What was sent from here meanwhile is still on the kitchen's list.
  if (status === 'cancelled' && known && isSentSince(tx, id, known)) listAgain(till, tx, id)
  const closed = { order_id: id, status, table_id, moved: since ? [since] : [], left: 0 }
  if (merged_into) {
    // Whoever has paid here gets it back here, unless this till has the other bill too.
    if (!orderById(tx, merged_into) && settleHeld(tx, copy) > 0) return null
    endMergedOrder(tx, id, merged_into, clock.now())
    joinRing(tx, id, merged_into, clock.now())
    // The joint bill doesn't know of this till's receipts.
    return { ...closed, left: Math.max(0, ownPaidAmount(tx, id)) }
  }
  const now = isoStamp(clock.now())
  tx.prepare(
    `UPDATE orders SET status = ?, closed_at = COALESCE(closed_at, ?), updated_at = ?, version = version + 1
     WHERE id = ?`,
  ).run(status, now, now, id)
  if (status === 'closed') leaveToOthers(tx, id)
  const amount = settleHeld(tx, copy)
  if (status === 'cancelled') {
    releaseOrderVariants(tx, id)
    refundTaken(tx, id)
    adoptCredits(tx, id, [])
    return closed
  }
  tx.prepare('INSERT OR IGNORE INTO peer_closed_orders (order_id, status) VALUES (?, ?)').run(id, status)
  return { ...closed, left: r2(amount + paidBeside(tx, id, ended)) }
}

const isSentSince = (db: Db, orderId: string, { items }: KnownLines): boolean =>
  linesOf(db, orderId).some(
    ({ id, status, revision }) =>
      status !== 'pending' && !items.some((item) => item.id === id && item.revision >= revision),
  )

/** The bill was paid, and taken up again since: its receipt is void. Others have only heard of that payment. */
function isPast(db: Db, { order_id, status, known, paid }: EndedOrder): boolean {
  if (status !== 'closed' || !(paid || known)) return false
  return paidParts(db, order_id).some(({ id, voided }) => voided === 1 && (!paid || paid.receipt === id))
}

/** Somebody has paid here: the other till cancelled what it knew, not this. Nor does an order that was empty there end. */
const goesOn = (db: Db, orderId: string, { known, revision = 0 }: EndedOrder): boolean =>
  arePaymentsWaiting(db, orderId) ||
  orderById(db, orderId)!.paid_amount > 0 ||
  (known
    ? !known.items.length && orderedSince(db, orderId, known).length > 0
    : db.prepare('SELECT 1 FROM order_items WHERE order_id = ? AND revision > ?').get(orderId, revision) !==
      undefined)

function endedTwice(till: Till, tx: Tx, copy: Order, ended: EndedOrder): EndedCopy | null {
  const { order_id, status, known } = ended
  const back = status === 'closed' && known ? takePaidBack(till, tx, copy, known) : null
  const closed = back && endCopy(till, tx, orderById(tx, order_id)!, ended)
  if (closed) return { ...closed, moved: [back, ...closed.moved] }
  const left = wasSaid(tx, order_id) ? 0 : cashedTwice(tx, copy, ended)
  return left > 0 ? { order_id, status, table_id: copy.table_id, moved: [], left } : null
}

const billOf = (db: Db, copy: Order) => (wasMerged(copy) ? jointBill(db, copy) : copy)

/** What two tills have on their receipts. One of them says so: whose receipt has the higher id, or who has the joint bill. */
function cashedTwice(db: Db, copy: Order, ended: EndedOrder): number {
  const { paid, known } = ended
  const bill = billOf(db, copy)
  const own = bill?.status === 'closed' && !isClosedByPeer(db, bill.id) ? firstReceipt(db, bill.id) : null
  if (!bill || !own || !paid) return 0
  const both = known ? worthOfKnown(db, bill.id, known) : null
  if (bill !== copy) return Math.min(paid.total, both ?? 0)
  if (own < paid.receipt) return 0
  // What only one of them had on the bill was paid once.
  return Math.min(paidBeside(db, copy.id, ended), r2(paid.total - copy.peer_paid_amount), both ?? Infinity)
}

/** What this till has on receipts, and whoever took the rest of the bill didn't know of. */
function paidBeside(db: Db, orderId: string, { paid }: EndedOrder): number {
  if (!paid) return 0
  const { others, elsewhere } = paid
  return Math.max(0, r2(ownPaidAmount(db, orderId, others) - (others ? 0 : elsewhere)))
}
