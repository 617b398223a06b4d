import { logActivity } from '@zoltpos/local-db/activity'
import type { Db } from '@zoltpos/local-db/store'
import { hasEnded } from '@zoltpos/pos-core/order-status'
import { isoStamp, utcStamp } from '@zoltpos/pos-core/time'
import { perTill } from '@zoltpos/runtime/memory'
import { chargingNow } from '@zoltpos/terminals/card-charges'
import { type FiscalFailure, fdmFailure } from '@zoltpos/till/fiscal'
import type { Till } from '@zoltpos/till/till'
import { keepForCooks, tellCooks } from '../kitchen/cooks'
import { orderElsewhere } from '../tables/elsewhere'
import type { CancelRefusal } from './bill/answers'
import { modeRefusal } from './bill/mode'
import { type Order, orderById } from './bill/order'
import { inTurnOfOrders } from './bill/turn'
import { giveBackHeld, moneyTaken, reportGivenBack } from './money/money-taken'
import { paperRefusal } from './money/paper-refusal'
import { bcastTable } from './peers/announce'
import { claimOrder } from './peers/claim'
import { cancelledHere } from './peers/ended-here'
import { linesOf } from './peers/lines'
import { waitingThere } from './peers/paid-there'
import { isSigned } from './peers/signed-lines'

/** Cancels an order once the fiscal module has signed that its lines are taken back. */
export const cancelOrder = (
  till: Till,
  orderId: string,
  staffId?: string | null,
  /** The code under which its lines are parked. */
  hold?: string | null,
): Promise<Cancelled> =>
  inTurnOfOrders(till, [orderId], () => signAndCancel(till, orderId, { staffId, hold }))

/** For a table that nobody sits at any more. Somebody may have ordered meanwhile, here or at another till: then it stays. */
export const cancelEmptyOrder = (till: Till, orderId: string): Promise<Cancelled> =>
  inTurnOfOrders(till, [orderId], () => signAndCancel(till, orderId, { ifEmpty: true }))

type Cancelled = { ok: true } | CancelRefusal | FiscalFailure

interface How {
  staffId?: string | null
  hold?: string | null
  ifEmpty?: true
}

async function signAndCancel(till: Till, orderId: string, how: How): Promise<Cancelled> {
  const { hold, ifEmpty } = how
  const order = orderById(till.db, orderId)
  // What was practised can be cleared away at any time, but not parked: whoever takes it up would pay for it.
  const refusal =
    cancelRefusal(till, till.db, order, ifEmpty) ??
    (hold || !order?.training ? modeRefusal(till.db, order) : null)
  if (refusal) return refusal
  const seen = linesOf(till.db, orderId)
  const printed = seen.length > 0 ? await paperRefusal(till, orderId) : null
  if (printed) return printed
  // Guests may have paid at another till, or be doing so.
  const claim = await claimOrder(till, orderId, { cancels: true })
  if (!claim.ok) return { ok: false, reason: 'order_ended' } as const
  try {
    const amount = waitingThere(claim.copies)
    if (amount > 0) return { ok: false, reason: 'has_payments', amount } as const
    // Another table has joined it, or somebody has ordered: whoever cancels doesn't mean what he hasn't seen.
    const isOpen = !hasEnded(orderById(till.db, orderId)?.status ?? 'cancelled')
    if (isOpen && linesOf(till.db, orderId).some(({ id }) => !seen.some((line) => line.id === id)))
      return { ok: false, reason: 'order_changed' } as const
    // Another till has had its lines taken back already.
    const isDone = claim.cancelled !== undefined && orderById(till.db, orderId)?.status === 'cancelled'
    if (isDone && !hold) return { ok: true } as const
    return await cancelClaimed(till, orderId, how)
  } finally {
    claim.end()
  }
}

async function cancelClaimed(
  till: Till,
  orderId: string,
  { staffId, hold, ifEmpty }: How,
): Promise<Cancelled> {
  const refusal = cancelRefusal(till, till.db, orderById(till.db, orderId), ifEmpty)
  if (refusal) return refusal
  try {
    await till.fiscal.belgian.cancelOrder(orderId, staffId ?? null)
  } catch (error) {
    return fdmFailure(error)
  }
  const outcome = till.db.write((tx) => {
    const order = orderById(tx, orderId)
    // Another till may have cashed it while the device signed.
    const late = cancelRefusal(till, tx, order, ifEmpty)
    if (late || !order) return { late, order, given: null }
    keepForCooks(till, tx, orderId)
    tx.prepare(`UPDATE orders SET status = 'cancelled', updated_at = ? WHERE id = ?`).run(
      isoStamp(till.clock.now()),
      orderId,
    )
    if (hold) tx.prepare('UPDATE holds SET order_id = ? WHERE code = ?').run(orderId, hold)
    return { late, order, given: giveBackHeld(till, tx, order) }
  })
  if (outcome.late) {
    till.log.warn('[orders] cancellation signed, but no longer possible:', outcome.late.reason)
    return outcome.late
  }
  if (outcome.given) reportGivenBack(till, orderId, outcome.given)
  logActivity(till, { action: 'order.void', entity: 'order', entity_id: orderId })
  tellCooks(till, orderId)
  if (outcome.order) tellCancelled(till, outcome.order, ifEmpty)
  return { ok: true }
}

/** What was sold stays sold, and nobody's money disappears with an order. */
export function cancelRefusal(
  till: Pick<Till, 'db'>,
  db: Db,
  order: Order | undefined,
  ifEmpty = false,
): CancelRefusal | null {
  if (order?.status === 'closed' || order?.status === 'refunded') return { ok: false, reason: 'order_ended' }
  const amount =
    order && order.status !== 'cancelled' ? amountPaid(db, order) + chargingNow(till, order.id) : 0
  if (amount > 0) return { ok: false, reason: 'has_payments', amount }
  return ifEmpty && order && hasLines(db, order) ? { ok: false, reason: 'has_items' } : null
}

const hasLines = (db: Db, { id }: Order) =>
  db.prepare('SELECT 1 FROM order_items WHERE order_id = ?').get(id) !== undefined

function amountPaid(db: Db, { id }: Order): number {
  const { receipts = 0, toHandBack = 0 } = moneyTaken(db, id) ?? {}
  return receipts + toHandBack
}

function tellCancelled(till: Till, order: Order, wasEmpty = false) {
  // Another till may have taken the table meanwhile.
  if (wasEmpty && order.table_id && orderElsewhere(till, order.table_id)) return
  bcastTable(till, order.table_id, cancelledHere(till.db, order))
}

/** When the module was last asked to take back what it knows of an order that nobody sits at any more. */
const takenBack = perTill(() => new Map<string, number>())

const PATIENCE_MS = 60_000

function takeBack(till: Till, { id }: Order) {
  const now = till.clock.now()
  if (now - (takenBack(till).get(id) ?? Number.NEGATIVE_INFINITY) < PATIENCE_MS) return
  takenBack(till).set(id, now)
  cancelEmptyOrder(till, id).then(
    ({ ok }) => ok && takenBack(till).delete(id),
    (error) => till.log.error('[orders] abandoned:', error),
  )
}

/** Somebody tapped a table and went away: an order without lines must not keep it occupied. */
export function cancelAbandonedOrders(till: Till) {
  const now = utcStamp(till.clock.now())
  // Asked with every look at the floor: only the words of the index of active orders keep it from reading all others.
  const abandoned = till.db
    .prepare<Order>(
      `SELECT * FROM orders WHERE status IN ('open', 'in-progress', 'ready') AND status = 'open'
         AND (julianday(?) - julianday(created_at)) * 1440 > 10
         AND NOT EXISTS (SELECT 1 FROM order_items WHERE order_id = orders.id)`,
    )
    .all(now)
  for (const order of abandoned) {
    if (cancelRefusal(till, till.db, order)) continue
    if (isSigned(till.db, order.id)) {
      takeBack(till, order)
      continue
    }
    const given = till.db.write((tx) => {
      tx.prepare(`UPDATE orders SET status = 'cancelled', closed_at = ?, updated_at = ? WHERE id = ?`).run(
        now,
        now,
        order.id,
      )
      return giveBackHeld(till, tx, order)
    })
    reportGivenBack(till, order.id, given)
    tellCancelled(till, order, true)
  }
}
