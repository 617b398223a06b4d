/*
 * Adds, changes and removes the lines of an order. Every entry point waits for its turn, then does
 * its checks and writes in one transaction and has the order's total recalculated there. Refusals
 * come back as values with a reason, not as exceptions. Lines the kitchen already has take an
 * extra path: the cooks' side is prepared before the rows change. Tables are told after the
 * transaction, from what it returned.
 */
import { randomUUID } from 'node:crypto'
import { isTraining } from '@zoltpos/fiscal-engine/devices'
import { judged } from '@zoltpos/integrity/honest-prices'
import { logActivity } from '@zoltpos/local-db/activity'
import { knownId } from '@zoltpos/local-db/insert'
import type { Db } from '@zoltpos/local-db/store'
import { buildUpdate } from '@zoltpos/local-db/update'
import { lineNet } from '@zoltpos/pos-core/bill'
import { isCreditNote, isPossibleLine } from '@zoltpos/pos-core/cart-lines'
import { originFromRenderer } from '@zoltpos/pos-core/fiscal-belgium/device-id'
import { lineFields } from '@zoltpos/pos-core/line-fields'
import { numberOf, r2 } from '@zoltpos/pos-core/money'
import { hasEnded } from '@zoltpos/pos-core/order-status'
import { isWeighed } from '@zoltpos/pos-core/weight'
import { isCalledFor } from '@zoltpos/pos-core/whose-order'
import type { Till } from '@zoltpos/till/till'
import { heardElsewhere, keepForCooks, takeOffForCooks, tellCooks } from '../kitchen/cooks'
import { markSent } from '../kitchen/lines'
import {
  changeable,
  type LineAdded,
  type LineChanged,
  type LinePatch,
  type LineRefusal,
  type NewLine,
} from './bill/answers'
import { tombstoneItem } from './bill/deletions'
import { asOrdered, insertOrderLine, ringUp } from './bill/insert-line'
import { beginInMode, otherMode } from './bill/mode'
import { type Order, type OrderLine, orderById } from './bill/order'
import { recalcOrderTotal } from './bill/order-total'
import { orderIsTakeaway, serviceVatRate } from './bill/service-vat'
import { followLineQty, moveHoldToLine, moveVariantStock, takeVariantForCart } from './bill/stock'
import { inTurnOfLine, inTurnOfOrders } from './bill/turn'
import { lowerCreditNote } from './money/back-when-voided'
import { changeUncharged } from './money/charged-lines'
import { closeBeforeNext } from './money/ending'
import { bcastTableForOrder } from './peers/announce'
import { reportPaid } from './peers/report-paid'
import { reviveEmptyOrder } from './peers/revive'

/**
 * The last resort, for a line whose rate neither its dish, nor the service, nor the screen can
 * tell.
 */
const DEFAULT_VAT_RATE = 10

/** A line joins its order, unless that has ended: there it would be cooked and never paid. */
export const addOrderItem = (till: Till, line: NewLine): Promise<LineAdded> =>
  inTurnOfOrders(till, [line.order_id], async () => addLine(till, line))

function addLine(till: Till, line: NewLine): LineAdded {
  // A line sent twice under one id is added once; the repeat gets the stored rate back, even if it
  // asks for another.
  const present = line.id && lineById(till.db, line.id)
  if (present) return { id: present.id, vat_rate: present.vat_rate }
  if (!isPossibleLine({ qty: numberOf(line.qty ?? 1), unit_price: numberOf(line.unit_price) }))
    return IMPOSSIBLE
  const id = line.id ?? randomUUID()
  const vatRate = rateOf(till.db, line) ?? DEFAULT_VAT_RATE
  const source = line.part_of ? lineById(till.db, line.part_of) : undefined
  // A part counts as split from its source only within the same order. Otherwise `part_of` is
  // ignored and the line is rung up like any new one.
  const whole = source?.order_id === line.order_id ? source : undefined
  const refused = till.db.write((tx): Refused | null => {
    const order = orderById(tx, line.order_id)
    if (!order) return { reason: 'order_not_found' }
    const paid = !isCalledFor(order) && closeBeforeNext(tx, order, till.clock.now())
    // `paid` is tested first, so an order that was closed a moment ago isn't revived here. One
    // that had ended earlier may still take the line, if `reviveEmptyOrder` agrees to reopen it.
    if (paid || (hasEnded(order.status) && !reviveEmptyOrder(tx, order, 'open'))) {
      return { reason: 'order_ended', paid: paid ? order : undefined }
    }
    const practises = !line.origin && isTraining(tx)
    // The check comes before `beginInMode`, so a line of the other mode is turned away before the
    // order is marked by it.
    const mode = otherMode(tx, order, practises)
    if (mode) return { reason: mode }
    beginInMode(tx, order, practises)
    const added = { id, ...asAdded(tx, { ...line, vat_rate: vatRate }) }
    if (isSent(whole)) keepForCooks(till, tx, order.id)
    if (whole) insertOrderLine(tx, partOf(whole, added))
    else heardElsewhere(till, tx, () => ringUp(till, tx, added))
    const qty = numberOf(line.qty ?? 1)
    // The register takes stock as it rings up; whoever ordered outside has taken none.
    if (line.variant_id && line.origin) takeVariantForCart(tx, line.variant_id, qty)
    else if (line.variant_id) moveHoldToLine(tx, { id, variantId: line.variant_id, qty })
    recalcOrderTotal(tx, line.order_id)
    return null
  })
  if (refused) {
    // Reported after the write has returned: although the new line was refused, the payment closed
    // the order, and that has to be told.
    if (refused.paid) reportPaid(till, refused.paid)
    return { ok: false, reason: refused.reason }
  }
  bcastTableForOrder(till, line.order_id)
  return { id, vat_rate: vatRate }
}

/**
 * What follows `lineFields` overrides what the caller sent: a new line starts without a discount,
 * and as pending unless a status was given.
 */
const asAdded = (db: Db, { origin, ...line }: NewLine & { vat_rate: number }) => ({
  ...lineFields({ ...line, qty: line.qty ?? 1 }),
  // A kiosk may sell what this till hasn't heard of yet.
  ...(origin && {
    product_id: knownId(db, 'products', line.product_id),
    variant_id: knownId(db, 'product_variants', line.variant_id),
  }),
  order_id: line.order_id,
  status: line.status ?? 'pending',
  discount_type: null,
  discount_value: null,
  origin_device: originFromRenderer(origin),
})

/** The kitchen has them both, or neither. */
const partOf = <Part extends ReturnType<typeof asAdded>>(whole: OrderLine, part: Part) => ({
  ...part,
  station: whole.station,
  ordered_as: whole.ordered_as,
  status: whole.status,
  sent_at: whole.sent_at,
  origin_device: part.origin_device ?? whole.origin_device,
})

/**
 * Any status but pending counts, so a dish that is being prepared is still a sent one.
 */
const isSent = (line: OrderLine | undefined) => line !== undefined && line.status !== 'pending'

interface Refused {
  reason: LineRefusal
  /** The order that nobody had closed after its payment. */
  paid?: Order
}

/** An add-on has the rate of its dish. The screen's rate holds for what has one rate, however it is served. */
function rateOf(db: Db, line: NewLine): number | undefined {
  // Applies only to an add-on without a product of its own: under a dish at 21 it gets 21,
  // whatever the screen says.
  const dish = !line.product_id && line.parent_item_id ? lineById(db, line.parent_item_id) : undefined
  return dish?.vat_rate ?? serviceVatRate(db, line, orderIsTakeaway(db, line.order_id)) ?? line.vat_rate
}

const lineById = (db: Db, lineId: string) =>
  db.prepare<OrderLine>('SELECT * FROM order_items WHERE id = ?').get(lineId)

const ENDED = { ok: false, reason: 'order_ended' } as const
const PAID = { ok: false, reason: 'has_payments' } as const
const IMPOSSIBLE = { ok: false, reason: 'impossible_amount' } as const

export const updateOrderItem = (till: Till, lineId: string, patch: LinePatch): Promise<LineChanged> =>
  inTurnOfLine(till, lineId, () => changeLine(till, lineId, patch))

function changeLine(till: Till, lineId: string, patch: LinePatch): LineChanged {
  const { qty, unit_price, status } = patch
  if (!isPossibleLine({ qty: numberOf(qty), unit_price: numberOf(unit_price) })) return IMPOSSIBLE
  const line = till.db.write((tx) => {
    const line = lineById(tx, lineId)
    // A line that is gone leaves nothing to change, and the caller gets ok.
    if (!line) return null
    // The kitchen may still be cooking what is paid already. Its price and quantity are history.
    const refusal = Object.keys(patch).some((field) => field !== 'status') && changeRefusal(tx, line)
    if (refusal) return refusal
    // What is sent may shrink but not grow: a sent line of 2 can go to 1, while 3 is refused and
    // answered with the current quantity and status. Weighed goods are exempt.
    if (line.status !== 'pending' && numberOf(qty) > line.qty && !isWeighed(line))
      return { ok: false, reason: 'already_sent', qty: line.qty, status: line.status } as const
    if (isSent(line) || status) keepForCooks(till, tx, line.order_id)
    // Handed to `changeUncharged` below, which compares the line before and after and answers
    // whether the change went through; if not, the caller hears `has_payments`.
    const write = () => {
      // `line` still holds the old quantity: going from 3 to 1 takes 2 off for the cooks. A patch
      // without a quantity skips this.
      if (isSent(line) && Number.isFinite(qty)) takeOffForCooks(till, tx, line, line.qty - Number(qty))
      const { product_id = line.product_id } = patch
      const isOther = product_id !== line.product_id
      // Another product drops the old `ordered_as` and looks it up anew. It is judged again when
      // the product or the price differs, but not for a mere change of quantity or status.
      const article = isOther ? asOrdered(tx, { ...line, product_id, ordered_as: null }) : line.ordered_as
      const isPriced = isOther || numberOf(unit_price ?? line.unit_price) !== line.unit_price
      const next = { ...line, ...patch, ordered_as: article }
      const changed = {
        ...changeable(patch),
        status,
        ...(isPriced && { ordered_as: judged(till, next).ordered_as }),
      }
      const update = buildUpdate('order_items', changed, Object.keys(changed), lineId)
      if (update) tx.prepare(update.sql).run(...update.params)
      if (status === 'sent') markSent(tx, [lineId])
      if (line.variant_id && Number.isFinite(qty)) {
        followLineQty(tx, { ...line, variant_id: line.variant_id }, Number(qty))
      }
      recalcOrderTotal(tx, line.order_id)
    }
    return changeUncharged(till, tx, [line], { ...line, ...patch }, write) ? line : PAID
  })
  if (!line) return { ok: true }
  // A refusal has an `ok` field and an order line has none; that tells the two apart.
  if ('ok' in line) return line

  const orderId = line.order_id
  // Cooks who say how far a dish is know that.
  if (status) tellCooks(till, orderId)
  bcastTableForOrder(till, orderId)
  return { ok: true }
}

function changeRefusal(db: Db, { order_id }: OrderLine) {
  const order = orderById(db, order_id)
  if (!order) return null
  if (hasEnded(order.status)) return ENDED
  const mode = otherMode(db, order)
  return mode && ({ ok: false, reason: mode } as const)
}

/**
 * From this amount on, a removed line is logged as high: 2 at 5.00 make 10 and count, 1 at 9.50
 * doesn't.
 */
const HIGH_VOID = 10

/** Takes a line off its order, and with a dish its add-ons. */
export const removeOrderItem = (till: Till, lineId: string, staffId?: string | null): Promise<LineChanged> =>
  inTurnOfLine(till, lineId, () => removeLine(till, lineId, staffId))

function removeLine(till: Till, lineId: string, staffId?: string | null): LineChanged {
  const removed = till.db.write((tx) => {
    const line = lineById(tx, lineId)
    // An empty list passes through the rest as success: nothing is logged or announced for a line
    // that is already gone.
    if (!line) return []
    const refusal = changeRefusal(tx, line)
    if (refusal) return refusal
    const off = withAddOns(tx, line)
    if (off.some(isSent)) keepForCooks(till, tx, line.order_id)
    const takeOff = () => {
      for (const gone of off.filter(isSent)) takeOffForCooks(till, tx, gone, gone.qty)
      for (const gone of off) {
        const { id, order_id, variant_id, variant_stock_taken } = gone
        tx.prepare('DELETE FROM order_items WHERE id = ?').run(id)
        // A credit note line is negative, so its net is turned round: -5 lowers the note by 5.
        if (isCreditNote(gone)) lowerCreditNote(tx, gone, r2(-lineNet(gone)))
        // Gives back what the line recorded as taken, which needn't equal its quantity.
        moveVariantStock(tx, variant_id, variant_stock_taken)
        tombstoneItem(tx, order_id, id)
      }
      recalcOrderTotal(tx, line.order_id)
    }
    return changeUncharged(till, tx, off, null, takeOff) ? off : PAID
  })
  if ('ok' in removed) return removed

  for (const { order_id: orderId, product_name, qty, unit_price } of removed) {
    const amount = r2(qty * unit_price)
    logActivity(till, {
      staff_id: staffId,
      action: 'cart.item_void',
      entity: 'order',
      entity_id: orderId,
      details: { product_name, qty, amount, high: amount >= HIGH_VOID },
    })
  }
  const [first] = removed
  // `withAddOns` stays within one order, so the first line speaks for all.
  if (first) bcastTableForOrder(till, first.order_id)
  return { ok: true }
}

function withAddOns(db: Db, line: OrderLine): OrderLine[] {
  const lines = [line]
  // The list grows while it is walked, so add-ons of add-ons are found too: A, then its B, then C
  // under B. Lines already known are left out, which also ends the walk if two lines name each
  // other as parent.
  for (const dish of lines) {
    const addOns = db
      .prepare<OrderLine>(
        'SELECT * FROM order_items WHERE order_id = ? AND parent_item_id = ? ORDER BY rowid',
      )
      .all(line.order_id, dish.id)
    lines.push(...addOns.filter(({ id }) => !lines.some((known) => known.id === id)))
  }
  return lines
}
