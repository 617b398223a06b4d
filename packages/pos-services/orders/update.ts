import { isTraining } from '@zoltpos/fiscal-engine/devices'
import { logActivity } from '@zoltpos/local-db/activity'
import type { Tx } from '@zoltpos/local-db/store'
import { buildUpdate } from '@zoltpos/local-db/update'
import { hasEnded } from '@zoltpos/pos-core/order-status'
import { isoStamp } from '@zoltpos/pos-core/time'
import { fdmFailure } from '@zoltpos/till/fiscal'
import type { Till } from '@zoltpos/till/till'
import { keepForCooks, tellCooks } from '../kitchen/cooks'
import { mayDo } from '../staff/leave'
import { hasPage } from './at-register'
import { ORDER_FIELDS, type OrderPatch, type OrderUpdated } from './bill/answers'
import { beginInMode, modeRefusal, otherMode } from './bill/mode'
import { type Order, orderById } from './bill/order'
import { recalcOrderTotal } from './bill/order-total'
import { applyServiceVat } from './bill/service-vat'
import { settleOrderInventory } from './bill/stock'
import { inTurnOfOrders } from './bill/turn'
import { cancelRefusal } from './cancel'
import { customerRefusal, returnPoints } from './customer'
import { unlessMoneyBack } from './money/charged-lines'
import { releaseCreditNotes, takeCreditNotes } from './money/credit-notes'
import { leftOfOrder } from './money/due'
import { closeWhenFetched, isToBeMade, returnSparePoints } from './money/ending'
import { type GivenBack, giveBackHeld, moneyTaken, reportGivenBack, settleHeld } from './money/money-taken'
import { paperRefusal } from './money/paper-refusal'
import { bcastTable } from './peers/announce'
import { claimOrder } from './peers/claim'
import { isClosedByPeer } from './peers/ended-elsewhere'
import { waitingThere } from './peers/paid-there'
import { reportPaid } from './peers/report-paid'

const WRITABLE = [...ORDER_FIELDS, 'suite_mode', 'updated_at']

/** Writes the fields that a patch names. An order ends only when that costs nobody money. */
export const updateOrder = (till: Till, orderId: string, patch: OrderPatch): Promise<OrderUpdated> =>
  inTurnOfOrders(till, [orderId], async () => {
    // Like a ticket that is cancelled.
    if (patch.give_up_rest && !mayDo(till, 'ticket_cancel', patch.given_up_by))
      return { ok: false, reason: 'supervisor_needed' }
    const printed = patch.status === 'cancelled' ? await paperRefusal(till, orderId) : null
    if (printed) return { ...printed, reason: 'fiscal_error' }
    if (!endsTable(till, orderId, patch)) return update(till, orderId, patch)
    if (!patch.give_up_rest) return endTable(till, orderId, patch)
    // Another till may be cashing what is given up here.
    const claim = await claimOrder(till, orderId)
    if (!claim.ok) return { ok: false, reason: 'paid_elsewhere' }
    try {
      const amount = waitingThere(claim.copies)
      return amount > 0 ? { ok: false, reason: 'has_payments', amount } : await endTable(till, orderId, patch)
    } finally {
      claim.end()
    }
  })

async function endTable(till: Till, orderId: string, patch: OrderPatch): Promise<OrderUpdated> {
  const refused = endsTable(till, orderId, patch) ? await takeBackRest(till, orderId) : null
  return refused ?? update(till, orderId, patch)
}

/** Whether the patch closes a table's bill. What stands against it is told below. */
function endsTable(
  { db, clock }: Till,
  orderId: string,
  { status, expected_version: expected, give_up_rest: givesUp = false }: OrderPatch,
): boolean {
  const order = status === 'closed' ? orderById(db, orderId) : undefined
  if (!order?.table_id || hasEnded(order.status) || modeRefusal(db, order)) return false
  if (typeof expected === 'number' && expected !== order.version) return false
  const { due, isCovered } = leftOfOrder(db, orderId, clock.now())
  return (isCovered || (givesUp && due > 0)) && !moneyTaken(db, orderId)?.toHandBack
}

/** The fiscal module hears first what nobody pays for any more: while it refuses, the bill stays open. */
async function takeBackRest({ fiscal }: Till, orderId: string): Promise<OrderUpdated | null> {
  try {
    await fiscal.belgian.giveUpRest(orderId, null)
    return null
  } catch (error) {
    return { ...fdmFailure(error), reason: 'fiscal_error' }
  }
}

interface Written {
  order: Order
  isPaid: boolean
  given: GivenBack | null
  /** What was given up with the bill. */
  lost: number
}

function update(till: Till, orderId: string, patch: OrderPatch): OrderUpdated {
  const { status, given_up_by } = patch
  if (status && !isEnd(status) && isClosedByPeer(till.db, orderId))
    return { ok: false, reason: 'paid_elsewhere' }
  const outcome = till.db.write((tx) => {
    const order = orderById(tx, orderId)
    return order && (refusalOf(till, tx, order, patch) ?? write(till, tx, order, patch))
  })
  if (outcome && 'ok' in outcome) return outcome

  if (outcome?.given) reportGivenBack(till, orderId, outcome.given)
  if (outcome?.lost) {
    logActivity(till, {
      action: 'order.rest_given_up',
      staff_id: given_up_by,
      entity: 'order',
      entity_id: orderId,
      details: { amount: outcome.lost },
    })
  }
  if (status === 'cancelled') tellCooks(till, orderId)
  if (outcome?.isPaid) reportPaid(till, outcome.order)
  else bcastTable(till, outcome?.order.table_id)
  return { ok: true }
}

const isEnd = (status: OrderPatch['status']) => status === 'closed' || status === 'cancelled'

/** What of the order a patch changes. */
const changesIn = ({ expected_version, give_up_rest, given_up_by, origin, ...changes }: OrderPatch) => changes

function refusalOf(till: Till, tx: Tx, order: Order, patch: OrderPatch): OrderUpdated | null {
  const { status, expected_version: expected, give_up_rest: givesUp = false, origin } = patch
  const changes = changesIn(patch)
  if (typeof expected === 'number' && expected !== order.version)
    return { ok: false, reason: 'version conflict', currentVersion: order.version }
  // The kitchen may finish a dish after its guests have paid: that must not seat them again. And what an order was
  // sold as stands on its receipts.
  if (hasEnded(order.status) && (givesUp || changesSale(order, changes)))
    return { ok: false, reason: 'order_ended' }
  const isCancelled = status === 'cancelled'
  const mode = otherMode(tx, order, !origin && isTraining(tx))
  // What was practised can be cleared away at any time.
  const mayEnd = isCancelled ? mode === 'order_is_training' : !givesUp
  if (mode && !(mayEnd && goesOn(order, changes))) return { ok: false, reason: mode }
  return isCancelled
    ? cancelRefusal(till, tx, order)
    : customerRefusal(till, tx, { ...order, status: status ?? order.status }, patch.customer_id)
}

function write(till: Till, tx: Tx, order: Order, patch: OrderPatch): OrderUpdated | Written {
  const { status, customer_id: customerId, give_up_rest: givesUp = false } = patch
  const changes = changesIn(patch)
  const isOver = hasEnded(order.status)
  if (patch.discount_value) beginInMode(tx, order)
  const settled = status === 'closed' && !isOver ? settleBill(till, tx, order, givesUp) : null
  if (settled && 'ok' in settled) return settled

  // That it is paid is nothing to them.
  if (status !== 'closed') keepForCooks(till, tx, order.id)
  const now = isoStamp(till.clock.now())
  const stamped = { ...changes, updated_at: now, ...(!isOver && isEnd(status) && { closed_at: now }) }
  const isDiscounted = !isOver && ('discount_type' in changes || 'discount_value' in changes)
  const change = () => {
    const update = buildUpdate('orders', stamped, WRITABLE, order.id)
    if (update) tx.prepare(update.sql).run(...update.params)
    // The floor plan shows what is left to pay.
    if (isDiscounted) recalcOrderTotal(tx, order.id)
    else tx.prepare('UPDATE orders SET version = version + 1 WHERE id = ?').run(order.id)
  }
  if (!isDiscounted) change()
  else if (!unlessMoneyBack(till, tx, order.id, change))
    return { ok: false, reason: 'has_payments', amount: order.paid_amount }
  if (!isOver && ('type' in changes || 'price_list' in changes)) {
    const rated = tx.attempt(() => applyServiceVat(tx, order.id))
    if (!rated.ok) till.log.error('[vat] service', rated.error)
  }
  const isFetched = () => closeWhenFetched(tx, orderById(tx, order.id)!, till.clock.now())
  return {
    isPaid: status === 'closed' || (status === 'ready' && isFetched()),
    order: orderById(tx, order.id)!,
    given: status === 'cancelled' ? giveBackHeld(till, tx, order) : returnPoints(till, tx, order, customerId),
    lost: settled?.lost ?? 0,
  }
}

/** For an order that ends as paid. Answers what stands against it, or what is given up with it. */
function settleBill(
  till: Till,
  tx: Tx,
  order: Order,
  givesUp: boolean,
): OrderUpdated | Pick<Written, 'lost'> {
  const now = till.clock.now()
  const { due, isCovered } = leftOfOrder(tx, order.id, now)
  // Only money is given up: what somebody's points cover by now is sold to him.
  if (!(givesUp && due > 0) && !isCovered) return { ok: false, reason: 'still_due', due }
  // Without a page to hand it over on, it is over with its payment.
  if (due === 0 && isToBeMade(order) && hasPage(tx, 'takeaway')) return { ok: false, reason: 'to_be_made' }
  if (due > 0) releaseCreditNotes(tx, order.id)
  takeCreditNotes(tx, order, now)
  const amount = settleHeld(tx, order)
  if (amount > 0) return { ok: false, reason: 'has_payments', amount }
  returnSparePoints(till, tx, order, { isGivenUp: due > 0 })
  settleOrderInventory(tx, order)
  return { lost: due }
}

/** Cooks cook, and guests come for what is ready, whatever somebody practises meanwhile. */
const GOES_ON = new Set(['status', 'pickup_time', 'closed_at'])

const goesOn = (order: Order, patch: OrderPatch) =>
  Object.entries(patch).every(
    ([field, value]) => GOES_ON.has(field) || value === undefined || value === order[field as keyof Order],
  )

const SOLD_AS = [
  'type',
  'status',
  'table_id',
  'price_list',
  'discount_type',
  'discount_value',
  'prepaid_total',
  'prepaid_lines',
  'subtotal',
  'vat_total',
  'total',
] as const

const changesSale = (order: Order, patch: OrderPatch) =>
  SOLD_AS.some((field) => patch[field] !== undefined && patch[field] !== order[field])
