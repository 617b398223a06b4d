import { randomUUID } from 'node:crypto'
import { logActivity } from '@zoltpos/local-db/activity'
import type { Db } from '@zoltpos/local-db/store'
import { originFromRenderer } from '@zoltpos/pos-core/fiscal-belgium/device-id'
import { numberOf, r2 } from '@zoltpos/pos-core/money'
import type { Till } from '@zoltpos/till/till'
import { bcastTable } from './announce'
import type { NewOrder, OrderCopied } from './answers'
import { type OrderLine, orderById } from './order'
import { recalcOrderTotal } from './totals'

export function createOrder(till: Till, order: NewOrder): { id: string } {
  const { db } = till
  if (order.id && orderById(db, order.id)) return { id: order.id }
  const id = order.id || randomUUID()
  const type = order.type ?? 'dine-in'
  const tableId = existing(db, 'SELECT id FROM tables WHERE id = ?', order.table_id)
  const staffId = existing(db, 'SELECT id FROM staff WHERE id = ?', order.staff_id)
  db.write((tx) =>
    tx
      .prepare(
        `INSERT INTO orders (id, type, status, table_id, staff_id, customer_name, customer_phone, pickup_time,
           notes, price_list, guests, origin_device, prepaid_total)
         VALUES (?, ?, 'open', ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)`,
      )
      .run(
        id,
        type,
        tableId,
        staffId,
        order.customer_name,
        order.customer_phone,
        order.pickup_time,
        order.notes,
        order.price_list ?? 1,
        order.guests ?? 1,
        originFromRenderer(order.origin),
        Math.max(0, r2(numberOf(order.prepaid_total))),
      ),
  )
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

/** The id when it names a row; a stale one from a screen must not stop a sale. */
function existing(db: Db, sql: string, id: unknown): string | null {
  if (typeof id !== 'string' || !id) return null
  return db.prepare<{ id: string }>(sql).get(id)?.id ?? null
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
    // Each gift card is sold once.
    .filter((line) => !line.gift_card_code)
  if (!lines.length) return { ok: false, reason: 'empty_order' }

  const id = randomUUID()
  const staffId = existing(db, 'SELECT id FROM staff WHERE id = ?', ask.staff_id)
  db.write((tx) => {
    tx.prepare(
      `INSERT INTO orders (id, type, status, staff_id, customer_id, customer_name, customer_phone, notes,
         price_list, guests, discount_type, discount_value)
       VALUES (?, 'counter', 'open', ?, ?, ?, ?, ?, ?, ?, ?, ?)`,
    ).run(
      id,
      staffId,
      source.customer_id,
      source.customer_name,
      source.customer_phone,
      source.notes,
      source.price_list || 1,
      source.guests ?? 1,
      source.discount_type,
      source.discount_value ?? 0,
    )
    const copy = tx.prepare(
      `INSERT INTO order_items (id, order_id, product_id, product_name, qty, unit_price, vat_rate, notes, course,
         variant_id, variant_name, discount_value, discount_type, combo_id, parent_item_id)
       VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)`,
    )
    const copies = new Map(lines.map((line) => [line.id, randomUUID()]))
    for (const line of lines) {
      copy.run(
        copies.get(line.id),
        id,
        line.product_id,
        line.product_name,
        line.qty,
        line.unit_price,
        line.vat_rate,
        line.notes,
        line.course ?? 1,
        line.variant_id,
        line.variant_name,
        line.discount_value,
        line.discount_type,
        line.combo_id,
        copies.get(line.parent_item_id ?? ''),
      )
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
