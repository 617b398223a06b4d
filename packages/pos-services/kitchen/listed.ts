import { type KitchenListAnswer, kdsHistory, ticketsOf } from '@zoltpos/cloud-sync/orders/kitchen-list'
import type { Db } from '@zoltpos/local-db/store'
import { type KdsItem, STATIONS, type Station, type TicketStatus } from '@zoltpos/pos-core/kitchen-display'
import type { Till } from '@zoltpos/till/till'
import { dishOf, isOpenTicket, normalizeTickets, wholeQty } from '../kds/ticket'
import type { KitchenLine } from '../orders/bill/answers'
import { listedDish, stationFinder } from './lines'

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

/** Those of an order's lines that cooks have finished there; `isRestServed`: also what is on none of these tickets. */
export function finishedThere(
  db: Db,
  lines: readonly KitchenLine[],
  orderId: string,
  tickets: Tickets,
  isRestServed = false,
) {
  const stationOf = stationFinder(db, lines)
  return new Map(
    STATIONS.flatMap((station) => {
      const own = lines.filter((line) => stationOf(line) === station)
      return [...finished(own, dishesOf(tickets, orderId, station), isRestServed)]
    }),
  )
}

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
  lines: readonly KitchenLine[],
  dishes: readonly ListedDish[],
  isRestServed: boolean,
): Map<string, TicketStatus> {
  const rows = lines.map((line) => {
    const { name, qty, note } = listedDish(line)
    return {
      id: line.id,
      name: name.trim(),
      note: note?.trim() || null,
      left: wholeQty(qty),
      found: [] as TicketStatus[],
    }
  })
  const latest = rows.toReversed()
  const left = dishes.map((dish) => ({ ...dish }))
  // Since it was finished, a dish may have got another note, and a menu may be on two lines.
  for (const isExact of [true, false])
    for (const dish of left)
      for (const row of isUnmade(dish) ? latest : rows) {
        const fits = isExact
          ? row.name === dish.name && row.note === dish.note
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
