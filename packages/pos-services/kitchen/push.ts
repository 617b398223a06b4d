import {
  kdsList,
  kdsPush,
  kdsSetStatus,
  STATIONS,
  type Station,
  type TicketStatus,
} from '@zoltpos/cloud-sync/orders/kitchen-list'
import { fieldsOf } from '@zoltpos/pos-core/fields'
import type { Stop } from '@zoltpos/runtime/clock'
import { perTill } from '@zoltpos/runtime/memory'
import type { Till } from '@zoltpos/till/till'
import type { KitchenLine } from '../orders/answers'
import type { LineStatus } from '../orders/order'
import { linesOfOrder, stationFinder } from './lines'

const PUSH_AFTER_MS = 900

/** Pushes that wait, by order, with the stations that lost a line since the last one. */
const waiting = perTill(() => new Map<string, { stop: Stop; lost: Set<string> }>())

/** Brings the order's tickets on the shop's kitchen list up to date once a burst of changes is over. */
export function scheduleKdsPush(till: Till, orderId: string, lostAt?: string) {
  const pushes = waiting(till)
  const before = pushes.get(orderId)
  before?.stop()
  const lost = before?.lost ?? new Set<string>()
  if (lostAt) lost.add(lostAt)
  const stop = till.clock.after(PUSH_AFTER_MS, () => {
    pushes.delete(orderId)
    // The next change of the order pushes its state again.
    pushTickets(till, orderId, lost).catch(() => {})
  })
  pushes.set(orderId, { stop, lost })
}

interface Heading {
  type: string | null
  customer_name: string | null
  table_name: string | null
  cashier: string | null
}

async function pushTickets(till: Till, orderId: string, lost: ReadonlySet<string>) {
  const order = till.db
    .prepare<Heading>(
      `SELECT o.type, o.customer_name, t.name AS table_name, s.cashier_code AS cashier FROM orders o
       LEFT JOIN tables t ON t.id = o.table_id LEFT JOIN staff s ON s.id = o.staff_id
       WHERE o.id = ? AND o.status <> 'cancelled'`,
    )
    .get(orderId)
  // Nobody may cook what was cancelled while this push waited.
  if (!order) return
  const all = linesOfOrder(till.db, orderId)
  const stationOf = stationFinder(till.db, all)
  const sent = all.filter((line) => line.status !== 'pending')
  let listed: Promise<unknown[]> | undefined
  for (const station of STATIONS) {
    const lines = sent.filter((line) => stationOf(line) === station)
    const action = kdsStationAction(
      lines.map((line) => line.status),
      lost.has(station),
    )
    if (action.kind === 'push') await kdsPush(till, ticketOf(order, orderId, station, lines))
    if (action.kind !== 'status') continue
    listed ??= kdsList(till)
    for (const ticket of kdsTicketsFor(await listed, orderId, station)) {
      if (kdsNeedsStatus(ticket.status, action.status)) await kdsSetStatus(till, ticket.id, action.status)
    }
  }
}

function ticketOf(order: Heading, orderId: string, station: Station, lines: readonly KitchenLine[]) {
  const open = lines.filter((line) => line.status === 'sent' || line.status === 'preparing')
  return {
    source: (order.type || 'dine-in').replaceAll('-', '_'),
    table_name: order.table_name,
    customer_name: order.customer_name,
    station,
    cashier: order.cashier ?? undefined,
    local_ref: `${orderId}:${station}`,
    items: open.map((line) => ({
      name: nameOf(line),
      qty: line.qty,
      note: line.notes ?? undefined,
      station,
    })),
  }
}

const nameOf = ({ product_name, combo_components }: KitchenLine) =>
  combo_components?.length ? `${product_name} (${combo_components.join(', ')})` : product_name

type StationAction =
  { kind: 'push' } | { kind: 'status'; status: 'ready' | 'served' | 'cancelled' } | { kind: 'none' }

/** What a station's ticket needs, from the states of its lines. */
export function kdsStationAction(statuses: readonly LineStatus[], lostLine: boolean): StationAction {
  if (statuses.some((status) => status === 'sent' || status === 'preparing')) return { kind: 'push' }
  const done = statuses.filter((status) => status === 'ready' || status === 'served')
  if (done.length) {
    return { kind: 'status', status: done.every((status) => status === 'served') ? 'served' : 'ready' }
  }
  return lostLine ? { kind: 'status', status: 'cancelled' } : { kind: 'none' }
}

/** The order's open tickets of a station; one with "#" in its reference is an addition to an earlier one. */
export function kdsTicketsFor(tickets: readonly unknown[], orderId: string, station: string) {
  const ref = `${orderId}:${station}`
  return tickets.flatMap((ticket) => {
    const { id, status, local_ref } = fieldsOf(ticket)
    const ours = local_ref === ref || (typeof local_ref === 'string' && local_ref.startsWith(`${ref}#`))
    const open = status === 'new' || status === 'preparing' || status === 'ready'
    return ours && open && id ? [{ id: String(id), status }] : []
  })
}

export const kdsNeedsStatus = (current: string, target: TicketStatus): boolean =>
  current !== target && (target !== 'ready' || current === 'new' || current === 'preparing')
