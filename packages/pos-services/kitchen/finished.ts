import { kdsHistory, kdsListFor, ticketsOf } from '@zoltpos/cloud-sync/orders/kitchen-list'
import { type KdsItem, STATIONS, type Station, type TicketStatus } from '@zoltpos/pos-core/kitchen-display'
import { within } from '@zoltpos/runtime/within'
import type { Till } from '@zoltpos/till/till'
import { dishOf, isOpenTicket, normalizeTickets, wholeQty } from '../kds/ticket'
import type { KitchenLine } from '../orders/bill/answers'
import { moveTickets } from './cooks'
import { isCooking, linesOfOrder, listedDish, stationFinder } from './lines'
import { deliver, isTicketOf } from './push'
import { undelivered } from './undelivered'

/** Nobody waits longer to have two tables on one bill. */
const PATIENCE_MS = 3000
const HOURS = 24

/**
 * Cooks finish a dish at their display, and the till doesn't hear of it. Before an order's dishes go on another one it
 * asks, for there the list would show them as new. What it can't find out stays: a dish that is shown once more is better
 * than one that nobody makes.
 */
export const learnFinished = (till: Till, orderIds: readonly string[]) =>
  learn(
    till,
    orderIds.map((id) => ({ id, listedAs: id })),
  )

/** The dishes of a parked sale go on under another order, and so do its tickets. */
export async function followParked(till: Till, parkedId: string, orderId: string) {
  await learn(till, [{ id: orderId, listedAs: parkedId }])
  till.db.write((tx) => moveTickets(till, tx, parkedId, orderId))
}

interface Listed {
  id: string
  /** The order of its tickets. */
  listedAs: string
}

async function learn(till: Till, orders: readonly Listed[]) {
  const cooking = orders.filter(({ id }) => linesOfOrder(till.db, id).some(isCooking))
  if (!cooking.length || !till.cloud.online()) return
  const listed = cooking.map(({ listedAs }) => listedAs)
  const tickets = await within(till.clock, PATIENCE_MS, ticketsNow(till, listed))
  if (!tickets) return
  const unsent = new Set(undelivered(till.db).map(({ order_id }) => order_id))
  till.db.write((tx) => {
    for (const { id: orderId, listedAs } of cooking.filter(({ listedAs }) => !unsent.has(listedAs))) {
      const lines = linesOfOrder(tx, orderId)
      const stationOf = stationFinder(tx, lines)
      for (const station of STATIONS) {
        const own = lines.filter((line) => isCooking(line) && stationOf(line) === station)
        for (const [id, status] of finished(own, dishesOf(tickets, listedAs, station)))
          tx.prepare('UPDATE order_items SET status = ? WHERE id = ?').run(status, id)
      }
    }
  })
}

type Tickets = ReturnType<typeof normalizeTickets>

/** What is open, and what is over; null unless all of it is known. */
async function ticketsNow(till: Till, orderIds: readonly string[]): Promise<Tickets | null> {
  // The list may not have heard yet of what was sent a moment ago.
  await Promise.all(orderIds.map((id) => deliver(till, id)))
  const [open, ...over] = await Promise.all([
    kdsListFor(till),
    ...STATIONS.map((station) => kdsHistory(till, station, HOURS)),
  ])
  if (!open.ok) return null
  const tickets = normalizeTickets(ticketsOf(open.data)).filter(isOpenTicket)
  for (const answer of over) {
    if (!answer.ok) return null
    tickets.push(...normalizeTickets(ticketsOf(answer.data)).filter(({ status }) => status === 'served'))
  }
  return tickets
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

/** Of the same dish, what was ordered last is what is still being made. */
function finished(lines: readonly KitchenLine[], dishes: readonly ListedDish[]): Map<string, TicketStatus> {
  const rows = lines.toReversed().map((line) => {
    const { name, qty, note } = listedDish(line)
    return {
      id: line.id,
      name: name.trim(),
      note: note?.trim() || null,
      left: wholeQty(qty),
      found: [] as TicketStatus[],
    }
  })
  const left = dishes.map((dish) => ({ ...dish }))
  // Since it was finished, a dish may have got another note, and a menu may be on two lines.
  for (const isExact of [true, false])
    for (const dish of left)
      for (const row of rows) {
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
      if (left || found.some((status) => status === 'new' || status === 'preparing')) return []
      return [[id, found.includes('ready') ? 'ready' : 'served']]
    }),
  )
}
