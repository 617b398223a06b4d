import { type KitchenListAnswer, kdsHistory, ticketsOf } from '@zoltpos/cloud-sync/orders/kitchen-list'
import type { Db } from '@zoltpos/local-db/store'
import { type KdsItem, STATIONS, type Station, type TicketStatus } from '@zoltpos/pos-core/kitchen-display'
import type { Till } from '@zoltpos/till/till'
import { dishOf, eachOf, isOpenTicket, normalizeTickets, wholeQty } from '../kds/ticket'
import type { KitchenLine } from '../orders/bill/answers'
import { listedDish, stationFinder } from './lines'
import type { ReturnedDish } from './returned'

// Which lines the shop's kitchen list has on its finished tickets.

export type Tickets = ReturnType<typeof normalizeTickets>

const HOURS = 24

/** What is open; null when nobody knows. */
export const openOn = (list: KitchenListAnswer): Tickets | null =>
  list.ok ? normalizeTickets(ticketsOf(list.data)).filter(isOpenTicket) : null

/** Null when the list doesn't tell: nothing waits for its history. */
export async function servedTickets(till: Till, stations: readonly Station[]): Promise<Tickets | null> {
  const tickets: Tickets = []
  for (const answer of await Promise.all(stations.map((station) => kdsHistory(till, station, HOURS)))) {
    if (!answer.ok) return null
    tickets.push(...normalizeTickets(ticketsOf(answer.data)).filter(({ status }) => status === 'served'))
  }
  return tickets
}

/** One with "#" in its reference is an addition to an earlier one. */
export function isTicketOf(localRef: unknown, orderId: string, station: Station): boolean {
  const ref = `${orderId}:${station}`
  return localRef === ref || (typeof localRef === 'string' && localRef.startsWith(`${ref}#`))
}

/** A line, or what was taken off, as the list has it. */
export interface ListedLine extends ReturnedDish {
  id: string
}

export function listedLines(db: Db, lines: readonly KitchenLine[]): ListedLine[] {
  const stationOf = stationFinder(db, lines)
  return lines.map((line) => ({ id: line.id, ...listedDish(line), station: stationOf(line) }))
}

/** Those of an order's lines that cooks have finished there; `isRestServed`: also what is on none of these tickets. */
export const finishedThere = (
  lines: readonly ListedLine[],
  orderId: string,
  tickets: Tickets,
  isRestServed = false,
) =>
  new Map(
    STATIONS.flatMap((station) => {
      const own = lines.filter((line) => line.station === station)
      return [...finished(own, dishesOf(tickets, orderId, station), isRestServed)]
    }),
  )

interface ListedDish extends KdsItem {
  status: TicketStatus
}

const BY_PROGRESS: readonly TicketStatus[] = ['new', 'preparing', 'ready', 'served']

/** What still has to be made first. */
const dishesOf = (tickets: Tickets, orderId: string, station: Station): ListedDish[] =>
  tickets
    .filter(({ local_ref }) => isTicketOf(local_ref, orderId, station))
    .flatMap(({ items, status }) => items.map((item) => ({ ...item, status })))
    .sort((a, b) => BY_PROGRESS.indexOf(a.status) - BY_PROGRESS.indexOf(b.status))

/** Of the same dish, what was ordered first was finished first, and what was ordered last is still being made. */
function finished(
  lines: readonly ListedLine[],
  dishes: readonly ListedDish[],
  isRestServed: boolean,
): Map<string, TicketStatus> {
  const rows = lines.map(({ id, name, qty, note }) => ({
    id,
    name: name.trim(),
    note: note?.trim() || null,
    left: wholeQty(qty),
    found: [] as TicketStatus[],
  }))
  const latest = rows.toReversed()
  const left = dishes.map((dish) => ({ ...dish }))
  // Since it was finished, a dish may have got another note, and a menu may be on two lines.
  for (const isExact of [true, false])
    for (const dish of left)
      for (const row of isUnmade(dish) ? latest : rows) {
        const fits = isExact
          ? eachOf(row.name) === eachOf(dish.name) && row.note === dish.note
          : dishOf(row.name) === dishOf(dish.name)
        if (!fits) continue
        const units = Math.min(row.left, dish.qty)
        if (units <= 0) continue
        row.left -= units
        dish.qty -= units
        row.found.push(dish.status)
      }
  return new Map(
    rows.flatMap(({ id, left, found }) => {
      if ((left && !isRestServed) || found.some((status) => isUnmade({ status }))) return []
      return [[id, found.includes('ready') ? 'ready' : 'served']]
    }),
  )
}

const isUnmade = ({ status }: Pick<ListedDish, 'status'>) => status === 'new' || status === 'preparing'
