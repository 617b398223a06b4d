/*
 * Tells the phones which tables are taken, and takes or frees one for them. The list joins the
 * active tables with this till's running orders and asks `orderElsewhere` about a table that has
 * none here. A toggle takes the table over first and reads its active order afterwards; that order
 * decides between freeing the table and opening a new bill.
 */
import { byPlace } from '@zoltpos/pos-core/catalog'
import { numberOr } from '@zoltpos/pos-core/fields'
import { activeOrderOf } from '@zoltpos/pos-services/orders/bill/order'
import { cancelEmptyOrder } from '@zoltpos/pos-services/orders/cancel'
import { createOrder } from '@zoltpos/pos-services/orders/create'
import { orderElsewhere } from '@zoltpos/pos-services/tables/elsewhere'
import { takeOverTable } from '@zoltpos/pos-services/tables/take-over'
import type { Till } from '@zoltpos/till/till'
import { refuse, type WebAnswer } from '../web/routes'

interface TableRow {
  id: string
  name: string
  seats: number | null
  room_id: string | null
  /** Its room's place. */
  sort_order: number | null
}

export function phoneTables(till: Till) {
  const { db } = till
  // Oldest first, with `rowid` to settle equal times, so that the map below ends up with the
  // newest order of a table.
  const orders = db
    .prepare<{ id: string; table_id: string }>(
      `SELECT id, table_id FROM orders WHERE status IN ('open', 'in-progress', 'ready') AND table_id IS NOT NULL
       ORDER BY created_at, rowid`,
    )
    .all()
  // A later one replaces an earlier one.
  const orderOf = new Map(orders.map(({ id, table_id }) => [table_id, id]))
  // The left join keeps tables that stand in no room. `sort_order` is there for `byPlace` and is
  // dropped before the answer.
  return db
    .prepare<TableRow>(
      `SELECT t.id, t.name, t.seats, t.room_id, r.sort_order FROM tables t LEFT JOIN rooms r ON r.id = t.room_id
       WHERE t.active = 1`,
    )
    .all()
    .sort(byPlace)
    .map(({ sort_order, ...table }) => ({
      ...table,
      order_id: orderOf.get(table.id) ?? orderElsewhere(till, table.id)?.order_id ?? null,
    }))
    .map((table) => ({ ...table, occupied: table.order_id !== null }))
}

/** Seats guests at a free table, or frees one on which nothing was ordered. */
export async function toggleTable(till: Till, tableId: string, given: unknown): Promise<WebAnswer> {
  const { db, events } = till
  if (!db.prepare('SELECT 1 FROM tables WHERE id = ?').get(tableId)) return refuse(404)
  // Has to be finished before the order is read, so that the lookup sees what the takeover brought
  // here.
  await takeOverTable(till, tableId)
  const order = activeOrderOf(db, tableId)
  if (order) {
    const freed = await cancelEmptyOrder(till, order.id)
    if (!freed.ok) return refuse(409, 'fiscal_error' in freed ? 'fiscal_error' : 'has_items')
    events.emit('phone:event', { type: 'table.toggled', table_id: tableId, occupied: false })
    return { json: { ok: true, occupied: false } }
  }
  // A whole number from 1 to 99: 2.7 gives 2, 0 and -3 give 1, 250 gives 99.
  const guests = Math.min(99, Math.max(1, Math.trunc(numberOr(given, 1)) || 1))
  const { id: order_id } = createOrder(till, { type: 'dine-in', table_id: tableId, guests })
  events.emit('phone:event', { type: 'table.toggled', table_id: tableId, occupied: true, order_id, guests })
  return { json: { ok: true, occupied: true, order_id, guests } }
}
