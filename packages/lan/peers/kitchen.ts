/*
 * Turns this till's unfinished lines into tickets for kitchen and bar, and takes back what another
 * till's cooks did with them. Orders are read first, then their lines, which are split by station.
 * A ticket carries the line ids beside the dishes, and `bumpLines` gets both back. Since
 * `readDish` builds the dish in both directions, a line that was changed in between shows up as a
 * difference.
 */
import type { Db } from '@zoltpos/local-db/store'
import type { Fields } from '@zoltpos/pos-core/fields'
import { noteForCooks } from '@zoltpos/pos-services/kitchen/comanda'
import { keepForCooks, tellCooks } from '@zoltpos/pos-services/kitchen/cooks'
import {
  isCooking,
  linesById,
  linesForOrders,
  listedDish,
  stationFinder,
} from '@zoltpos/pos-services/kitchen/lines'
import type { KitchenLine } from '@zoltpos/pos-services/orders/bill/answers'
import type { Till } from '@zoltpos/till/till'

interface KitchenOrder {
  id: string
  created_at: string
  customer_name: string | null
  table_name: string | null
  notes: string | null
  training: 0 | 1
}

/**
 * `items` and `item_ids` run in parallel: the dish at one index belongs to the line id at the same
 * index.
 */
interface PeerKitchenTicket {
  id: string
  local_ref: string
  table_name: string | null
  customer_name: string | null
  note: string | null
  station: string
  created_at: string
  status: 'new' | 'preparing'
  items: { name: string; qty: number; notes: string | null }[]
  item_ids: string[]
}

/**
 * The LEFT JOIN keeps orders without a table. The EXISTS drops those with no line left to make;
 * callers append further conditions with AND.
 */
const COOKING = `SELECT o.id, o.created_at, o.customer_name, o.notes, o.training, t.name AS table_name
  FROM orders o LEFT JOIN tables t ON t.id = o.table_id
  WHERE EXISTS (SELECT 1 FROM order_items i WHERE i.order_id = o.id AND i.status IN ('sent', 'preparing'))`

/**
 * What this till's kitchen and bar still have to make, one ticket for each order and station, the oldest first. At the
 * counter guests pay before anybody cooks: `paidSince` adds those orders, where no list in the back office has them.
 */
export function buildLocalKdsTickets(db: Db, paidSince?: string): PeerKitchenTicket[] {
  const orders = db
    .prepare<KitchenOrder>(
      `${COOKING} AND o.status IN ('open', 'in-progress', 'ready') ORDER BY o.created_at, o.rowid`,
    )
    .all()
  if (paidSince) {
    const paid = db.prepare<KitchenOrder>(
      `${COOKING} AND o.created_at >= ? AND o.status = 'closed' AND o.table_id IS NULL`,
    )
    orders.push(...paid.all(paidSince))
    // Compares the times as text. The sort is stable, so at equal times the unpaid orders stay
    // ahead of the paid ones.
    orders.sort((a, b) => Number(a.created_at > b.created_at) - Number(a.created_at < b.created_at))
  }
  const lines = linesForOrders(
    db,
    orders.map(({ id }) => id),
  )
  return orders.flatMap((order) => ticketsOf(db, order, lines[order.id] ?? []))
}

function ticketsOf(db: Db, order: KitchenOrder, lines: ReturnType<typeof linesForOrders>[string]) {
  const stationOf = stationFinder(db, lines)
  const tickets = new Map<string, PeerKitchenTicket>()
  for (const line of lines) {
    const station = stationOf(line)
    // Lines of other stations get no ticket, so an order can yield none, one or two.
    if (!isCooking(line) || !['kitchen', 'bar'].includes(station)) continue
    const ticket = tickets.get(station) ?? {
      id: `peer:${order.id}:${station}`,
      local_ref: order.id,
      table_name: order.table_name,
      customer_name: order.customer_name,
      note: noteForCooks(db, order),
      station,
      created_at: order.created_at,
      status: 'new',
      items: [],
      item_ids: [],
    }
    tickets.set(station, ticket)
    ticket.items.push(readDish(line))
    ticket.item_ids.push(line.id)
    // One line in preparation is enough for the whole ticket; later lines that are still 'sent'
    // don't set it back to 'new'.
    if (line.status === 'preparing') ticket.status = 'preparing'
  }
  return [...tickets.values()]
}

/**
 * The order of these properties counts, as `bumpLines` compares the JSON text: `{name, notes,
 * qty}` would not equal `{name, qty, notes}`.
 */
function readDish(line: KitchenLine) {
  const { name, qty, note = null } = listedDish(line)
  return { name, qty, notes: note }
}

/**
 * Another till's kitchen has begun or finished these lines. `items` is what its cooks read of them, one for each; false
 * when that no longer holds.
 */
export function bumpLines(till: Till, { item_ids, items, status }: Fields): boolean {
  const ids = (Array.isArray(item_ids) ? item_ids : []).filter((id) => typeof id === 'string' && id)
  // Nothing to change counts as success; false is kept for dishes that differ.
  if (ids.length === 0) return true
  const lines = linesById(till.db, ids).filter(isCooking)
  const cooking = new Map(lines.map((line) => [line.id, JSON.stringify(readDish(line))]))
  // Compared by position, before anything is written: one difference refuses the whole request. A
  // line that is no longer cooking has no entry in the map, so a dish sent for it can't match.
  // Without an `items` list nothing is compared, and such lines are merely passed over.
  if (Array.isArray(items) && ids.some((id, at) => cooking.get(id) !== JSON.stringify(items[at])))
    return false
  const orders = new Set(lines.map((line) => line.order_id))
  till.db.write((tx) => {
    for (const id of orders) keepForCooks(till, tx, id)
    // The ids travel as one JSON parameter, so the statement is the same for any number of them.
    // Every status but 'preparing' ends as 'ready'.
    tx.prepare('UPDATE order_items SET status = ? WHERE id IN (SELECT value FROM json_each(?))').run(
      status === 'preparing' ? 'preparing' : 'ready',
      JSON.stringify([...cooking.keys()]),
    )
  })
  // Only once the write has returned, and once for each order, however many of its lines changed.
  for (const id of orders) tellCooks(till, id)
  return true
}
