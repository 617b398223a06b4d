/*
 * Opens orders: new ones from a register or from outside, and counter copies of existing ones.
 * Both paths write the order row inside one transaction, then log the activity under the new id. A
 * copy also rings up its lines and takes their stock in that same transaction, so it doesn't exist
 * half filled.
 */
import { randomUUID } from 'node:crypto'
import { isTraining } from '@zoltpos/fiscal-engine/devices'
import { logActivity } from '@zoltpos/local-db/activity'
import { insertRow, knownId } from '@zoltpos/local-db/insert'
import { originFromRenderer } from '@zoltpos/pos-core/fiscal-belgium/device-id'
import { lineFields } from '@zoltpos/pos-core/line-fields'
import { numberOf, r2 } from '@zoltpos/pos-core/money'
import { noteCharge } from '@zoltpos/terminals/card-charges'
import type { Till } from '@zoltpos/till/till'
import type { NewOrder, OrderCopied } from './bill/answers'
import { ringUp } from './bill/insert-line'
import { type Order, type OrderLine, orderById } from './bill/order'
import { recalcOrderTotal } from './bill/order-total'
import { moveVariantStock } from './bill/stock'
import { bcastTable } from './peers/announce'

export function createOrder(till: Till, order: NewOrder): { id: string } {
  const { db } = till
  // A caller that brings its own id may ask twice: the second call answers the same id and writes,
  // logs and announces nothing.
  if (order.id && orderById(db, order.id)) return { id: order.id }
  const id = order.id || randomUUID()
  const type = order.type ?? 'dine-in'
  const tableId = knownId(db, 'tables', order.table_id)
  const staffId = knownId(db, 'staff', order.staff_id)
  db.write((tx) => {
    // A table this till can't find leaves `tableId` empty, and then the label stands in as the
    // customer's name, unless a name was given. Amounts below zero are stored as 0: a prepaid
    // total of -5 becomes 0.
    insertRow<Partial<Order>>(tx, 'orders', {
      id,
      type,
      status: 'open',
      table_id: tableId,
      staff_id: staffId,
      customer_name: order.customer_name ?? (tableId ? null : order.table_label),
      customer_phone: order.customer_phone,
      pickup_time: order.pickup_time,
      notes: order.notes,
      price_list: order.price_list ?? 1,
      guests: order.guests ?? 1,
      origin_device: originFromRenderer(order.origin),
      prepaid_total: Math.max(0, r2(numberOf(order.prepaid_total))),
      platform: order.platform,
      platform_pays: Math.max(0, r2(numberOf(order.platform_pays))),
      // Whoever orders from outside isn't practising.
      training: isTraining(tx) && !order.origin ? 1 : 0,
    })
    // Noted in the transaction that creates the order, so the charge and the order it belongs to
    // are stored together.
    if (order.paid_by_card && order.paid_by_card.cents > 0)
      noteCharge(tx, id, order.paid_by_card, till.clock.now())
  })
  logActivity(till, {
    staff_id: staffId,
    action: 'order.create',
    entity: 'order',
    entity_id: id,
    details: { type, table_id: tableId, guests: order.guests },
  })
  bcastTable(till, tableId)
  return { id }
}

/** A new counter order with the same goods: nothing sent, nothing paid. */
export function duplicateOrder(
  till: Till,
  ask: { source_order_id: string; staff_id?: string | null },
): OrderCopied {
  const { db } = till
  const source = orderById(db, ask.source_order_id)
  if (!source) return { ok: false, reason: 'order not found' }
  const lines = db
    .prepare<OrderLine>('SELECT * FROM order_items WHERE order_id = ? ORDER BY course, created_at, rowid')
    .all(source.id)
    // Each gift card is sold once. What takes money off a bill is spent with that.
    .filter((line) => !line.gift_card_code && line.unit_price >= 0)
  // Checked after the filter: an order of nothing but gift cards and negative lines counts as
  // empty too, and no order row is written for it.
  if (!lines.length) return { ok: false, reason: 'empty_order' }

  const id = randomUUID()
  const staffId = knownId(db, 'staff', ask.staff_id)
  db.write((tx) => {
    insertRow<Partial<Order>>(tx, 'orders', {
      id,
      type: 'counter',
      status: 'open',
      staff_id: staffId,
      customer_id: source.customer_id,
      customer_name: source.customer_name,
      customer_phone: source.customer_phone,
      notes: source.notes,
      price_list: source.price_list || 1,
      guests: source.guests ?? 1,
      discount_type: source.discount_type,
      discount_value: source.discount_value ?? 0,
      training: isTraining(tx) ? 1 : 0,
    })
    // All new ids are drawn before the first line is rung up, so an add-on finds its dish's new id
    // whichever of them comes first. An add-on whose dish was filtered out gets no parent and
    // stands as a line of its own.
    const copies = new Map(lines.map((line) => [line.id, randomUUID()]))
    for (const line of lines) {
      ringUp(till, tx, {
        ...lineFields(line),
        id: copies.get(line.id)!,
        order_id: id,
        parent_item_id: copies.get(line.parent_item_id ?? '') ?? null,
        variant_stock_taken: line.variant_id ? line.qty : 0,
      })
      // Takes the stock that `variant_stock_taken` records on the copy. With a quantity of 3 the
      // stock moves by -3 and the line remembers 3, which is what removing the line later gives
      // back.
      moveVariantStock(tx, line.variant_id, -line.qty)
    }
    recalcOrderTotal(tx, id)
  })
  logActivity(till, {
    staff_id: staffId,
    action: 'order.duplicate',
    entity: 'order',
    entity_id: id,
    details: { source_order_id: source.id, lines: lines.length },
  })
  return { ok: true, id }
}
