import type { Db } from '@zoltpos/local-db/store'
import { r2 } from '@zoltpos/pos-core/money'
import { type ActiveStatus, hasEnded } from '@zoltpos/pos-core/order-status'
import { localDayBounds } from '@zoltpos/pos-core/time'
import { isCalledFor, isFetchedByNumber } from '@zoltpos/pos-core/whose-order'
import { hasPage } from './at-register'
import type { ListedOrder, OrderFilter, OrderWithLines } from './bill/answers'
import { otherMode } from './bill/mode'
import { activeOrderOf, type Order, type OrderLine } from './bill/order'

const LISTED = `
  SELECT o.*, s.name AS staff_name, t.name AS table_name FROM orders o
  LEFT JOIN staff s ON s.id = o.staff_id LEFT JOIN tables t ON t.id = o.table_id`
const NEWEST_FIRST = 'ORDER BY o.created_at DESC, o.rowid DESC'

// Screens ask for these lists every few seconds, all year long. Their conditions are written out where only the
// very words find an index, and of the orders that ended only the newest are listed, unless a day is asked for.
const MOST_ENDED = 200
const ENDED = `${LISTED} WHERE o.status IN ('closed', 'cancelled', 'refunded') AND (? IS NULL OR o.status = ?)`

const ofActive = `${LISTED} WHERE o.status IN ('open', 'in-progress', 'ready')
  AND (? IS NULL OR o.status = ?) AND (? IS NULL OR o.type = ?) ${NEWEST_FIRST}`
const ofDay = `${LISTED} WHERE o.created_at >= ? AND o.created_at < ?
  AND (? IS NULL OR o.status = ?) AND (? IS NULL OR o.type = ?) ${NEWEST_FIRST}`
const ofEnded = `${ENDED} ${NEWEST_FIRST} LIMIT ${MOST_ENDED}`
const ofEndedType = `${ENDED} AND o.type = ? ${NEWEST_FIRST} LIMIT ${MOST_ENDED}`

const PAID_AND_COOKING = `${LISTED} WHERE o.created_at >= datetime('now', '-2 hours') AND o.status = 'closed'
  AND EXISTS (SELECT 1 FROM order_items i WHERE i.order_id = o.id AND i.status IN ('sent', 'preparing'))`

const JUST_SENT = `
  SELECT 1 FROM order_items i JOIN orders o ON o.id = i.order_id
  WHERE o.id = ? AND i.status IN ('sent', 'preparing') AND i.sent_at >= datetime(o.closed_at, ?)`

// Its guest comes back for it, and it isn't cooked a second time then.
const PARKED_AND_COOKING = `${LISTED} WHERE o.status = 'cancelled'
  AND o.id IN (
    SELECT order_id FROM holds
    WHERE order_id IS NOT NULL AND consumed_at IS NULL AND created_at >= datetime('now', '-2 hours')
  )
  AND EXISTS (SELECT 1 FROM order_items i WHERE i.order_id = o.id AND i.status IN ('sent', 'preparing'))`

/**
 * Guests at a table pay when they have eaten, and a takeaway ends when it is handed over, whether or not the cooks ever
 * marked it. Who pays right after ordering still waits.
 */
function hasHisFood(db: Db, order: Order): boolean {
  const isHandedOver = isCalledFor(order) && !isFetchedByNumber(order) && hasPage(db, 'takeaway')
  if (order.table_id === null && !isHandedOver) return false
  // A pizza is fetched sooner than it is eaten.
  return !db.prepare(JUST_SENT).get(order.id, isHandedOver ? '-5 minutes' : '-15 minutes')
}

const isActive = ({ status }: Order) => !hasEnded(status)

const newestFirst = (a: Order, b: Order) =>
  Number(a.created_at < b.created_at) - Number(a.created_at > b.created_at)

export function listOrders(db: Db, filter?: OrderFilter | null): ListedOrder[] {
  const { active, date, type = null } = filter ?? {}
  const status = active ? null : (filter?.status ?? null)
  if (date) {
    const { from, until } = localDayBounds(date)
    const orders = db.prepare<ListedOrder>(ofDay).all(from, until, status, status, type, type)
    return active ? orders.filter(isActive) : orders
  }
  const current = db.prepare<ListedOrder>(ofActive).all(status, status, type, type)
  if (active && filter?.cooking) {
    const paid = db.prepare<ListedOrder>(PAID_AND_COOKING).all()
    const parked = db.prepare<ListedOrder>(PARKED_AND_COOKING).all()
    return [...current, ...paid.filter((order) => !hasHisFood(db, order)), ...parked].sort(newestFirst)
  }
  if (active || (status && !hasEnded(status))) return current
  const ended = type
    ? db.prepare<ListedOrder>(ofEndedType).all(status, status, type)
    : db.prepare<ListedOrder>(ofEnded).all(status, status)
  return [...current, ...ended].sort(newestFirst)
}

export function getOrder(db: Db, orderId: string): OrderWithLines {
  const order = db.prepare<ListedOrder>(`${LISTED} WHERE o.id = ?`).get(orderId)
  if (!order) return { items: [] }
  const items = db
    .prepare<OrderLine>('SELECT * FROM order_items WHERE order_id = ? ORDER BY course, created_at, rowid')
    .all(orderId)
  return { ...order, items, other_mode: otherMode(db, order), platform_pays: leftOfPlatform(db, order) }
}

/** What the platform still pays: its part may be on a receipt while the guest's dishes are open. */
function leftOfPlatform(db: Db, { id, platform, platform_pays }: Order): number {
  if (!platform) return 0
  const { paid } = db
    .prepare<{ paid: number }>(
      `SELECT COALESCE(SUM(p.amount), 0) AS paid FROM receipts r JOIN receipt_payments p ON p.receipt_id = r.id
       WHERE r.order_id = ? AND r.refund_of IS NULL AND COALESCE(r.voided, 0) = 0 AND p.media = 'other' AND p.label = ?`,
    )
    .get(id, platform)!
  return Math.max(0, r2(platform_pays - paid))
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
