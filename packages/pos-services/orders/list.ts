import type { Db } from '@zoltpos/local-db/store'
import { localDayBounds } from '@zoltpos/pos-core/time'
import type { ListedOrder, OrderFilter, OrderWithLines } from './answers'
import { type ActiveStatus, activeOrderOf, type OrderLine } from './order'

const LISTED = `
  SELECT o.*, s.name AS staff_name, t.name AS table_name FROM orders o
  LEFT JOIN staff s ON s.id = o.staff_id LEFT JOIN tables t ON t.id = o.table_id`

// Written out, because only these very words find the index that screens poll through.
const ACTIVE = `${LISTED} WHERE o.status IN ('open', 'in-progress', 'ready')`

/** Newest first. Asked for active orders or for a day, it reads those alone, however many there ever were. */
export function listOrders(db: Db, filter?: OrderFilter | null): ListedOrder[] {
  const { active, status, type, date } = filter ?? {}
  const { from, until } = date ? localDayBounds(date) : { from: '', until: '~' }
  const wanted = [from, until, type ?? null, type ?? null]
  const rest = `AND o.created_at >= ? AND o.created_at < ? AND (? IS NULL OR o.type = ?)
    ORDER BY o.created_at DESC, o.rowid DESC`
  if (active) return db.prepare<ListedOrder>(`${ACTIVE} ${rest}`).all(...wanted)
  return db
    .prepare<ListedOrder>(`${LISTED} WHERE (? IS NULL OR o.status = ?) ${rest}`)
    .all(status ?? null, status ?? null, ...wanted)
}

export function getOrder(db: Db, orderId: string): OrderWithLines {
  const order = db.prepare<ListedOrder>(`${LISTED} WHERE o.id = ?`).get(orderId)
  if (!order) return { items: [] }
  const items = db
    .prepare<OrderLine>('SELECT * FROM order_items WHERE order_id = ? ORDER BY course, created_at, rowid')
    .all(orderId)
  return { ...order, items }
}

export function openForTable(db: Db, tableId: string | null | undefined) {
  const order = tableId ? activeOrderOf(db, tableId) : undefined
  if (!order) return null
  const { id, status, total, guests } = order
  return { id, status: status as ActiveStatus, total, guests }
}

const MOST_IDS = 500

export function existingIds(db: Db, orderIds: unknown): string[] {
  const ids = (Array.isArray(orderIds) ? orderIds : []).filter((id) => typeof id === 'string' && id)
  return db
    .prepare<{ id: string }>('SELECT id FROM orders WHERE id IN (SELECT value FROM json_each(?))')
    .all(JSON.stringify(ids.slice(0, MOST_IDS)))
    .map((order) => order.id)
}
