import { isPermanentRejection, type Outcome } from '@zoltpos/cloud-sync/line/refusals'
import {
  type KitchenListAnswer,
  kdsCloseByRef,
  kdsList,
  kdsListFor,
  kdsPush,
  kdsSetStatus,
  ticketsOf,
} from '@zoltpos/cloud-sync/orders/kitchen-list'
import type { Db } from '@zoltpos/local-db/store'
import { fieldsOf } from '@zoltpos/pos-core/fields'
import { STATIONS, type Station, type TicketStatus } from '@zoltpos/pos-core/kitchen-display'
import type { Stop } from '@zoltpos/runtime/clock'
import { inTurn, perTill } from '@zoltpos/runtime/memory'
import type { Till } from '@zoltpos/till/till'
import { itemsOf } from '../kds/ticket'
import type { KitchenLine } from '../orders/bill/answers'
import { isActive, type Order } from '../orders/bill/order'
import { bcastTableForOrder } from '../orders/peers/announce'
import { noteForCooks } from './comanda'
import { noteDisplays } from './displays'
import { isCooking, linesOfOrder, listedDish, stationFinder } from './lines'
import { finishedThere, isTicketOf, listedLines, openOn, servedTickets } from './listed'
import {
  finishedOf,
  forgetFinished,
  forgetTakenOff,
  keepFinished,
  type ReturnedDish,
  stillListed,
  takenOffOf,
} from './returned'
import { noteDelivered, noteSettled, type Undelivered, undelivered } from './undelivered'

// The shop's kitchen list takes what its cooks have finished out of what a till sends. So a till sends what still has to be
// made and all that was finished there, also when it has left the bill since. What was marked ready at a till is finished
// for everybody, and sent no more.

const RETRY_MS = 10_000

/** When the tickets that the list couldn't take are sent again. */
const retries = perTill(() => new Map<string, Stop>())

/**
 * Brings the order's tickets on the shop's kitchen list up to date. One push of an order after the other, or an older state
 * could win.
 */
export const deliver = (till: Till, orderId: string) =>
  inTurn(till, `kitchen:${orderId}`, async () => {
    const change = undelivered(till.db).find(({ order_id }) => order_id === orderId)
    if (!change) return
    const delivered = await pushTickets(till, orderId, change).catch((error) => {
      till.log.error('[kds] push failed:', error)
      return false
    })
    retries(till).get(orderId)?.()
    if (delivered) till.db.write((tx) => noteDelivered(tx, change))
    else
      retries(till).set(
        orderId,
        till.clock.after(RETRY_MS, () => void deliver(till, orderId)),
      )
  })

/** Whose tickets they are. */
export interface Heading {
  type: string | null
  customer_name: string | null
  table_name: string | null
  cashier: string | null
  note: string | null
}

/** Null for an order that nobody will eat. */
export function headingOf(db: Db, orderId: string): Heading | null {
  const order = db
    .prepare<Omit<Heading, 'note'> & Pick<Order, 'status' | 'customer_name' | 'notes' | 'training'>>(
      `SELECT o.status, o.type, o.customer_name, t.name AS table_name, s.cashier_code AS cashier, o.notes,
         o.training
       FROM orders o
       LEFT JOIN tables t ON t.id = o.table_id LEFT JOIN staff s ON s.id = o.staff_id WHERE o.id = ?`,
    )
    .get(orderId)
  if (!order) return null
  const { status, notes, training, ...heading } = order
  if (status === 'cancelled' && !isParked(db, orderId)) return null
  return { ...heading, note: noteForCooks(db, order) }
}

/** Its guest comes back for it. */
export const isParked = (db: Db, orderId: string) =>
  db.prepare('SELECT 1 FROM holds WHERE order_id = ? AND consumed_at IS NULL').get(orderId) !== undefined

/** An order whose tickets are being told. */
interface Telling {
  orderId: string
  heading: Heading
  change: Undelivered
  /** Asked once, when somebody needs it. */
  list(): Promise<KitchenListAnswer>
}

interface StationDishes {
  station: Station
  lines: readonly KitchenLine[]
  returned: readonly ReturnedDish[]
}

/** False when the list has to be told again. */
async function pushTickets(till: Till, orderId: string, change: Undelivered): Promise<boolean> {
  const heading = headingOf(till.db, orderId)
  if (!heading) return isDone(await kdsCloseByRef(till, orderId))
  let asked: Promise<KitchenListAnswer> | undefined
  const list = () => {
    asked ??= kdsListFor(till)
    return asked
  }
  const telling = { orderId, heading, change, list }
  if (!(await settleMade(till, telling))) return false
  const lines = linesOfOrder(till.db, orderId)
  const stationOf = stationFinder(till.db, lines)
  const returned = stillListed(till.db, orderId, lines)
  let done = true
  for (const station of STATIONS) {
    const dishes = {
      station,
      lines: lines.filter((line) => line.status !== 'pending' && stationOf(line) === station),
      returned: returned.filter((dish) => dish.station === station),
    }
    done = (await pushStation(till, telling, dishes)) && done
  }
  return done
}

async function pushStation(till: Till, telling: Telling, dishes: StationDishes): Promise<boolean> {
  const { orderId, change } = telling
  const { station, lines, returned } = dishes
  const isLess = change.lost.includes(station)
  if (lines.some(isCooking) || (returned.length && (isLess || !lines.length))) {
    const isBack = change.back.includes(station)
    if (isBack && !(await takeBack(till, orderId, await openAt(telling, station)))) return false
    return isDone(await kdsPush(till, ticketOf(telling, dishes)))
  }
  if (!lines.length && !isLess) return true
  const open = await openAt(telling, station)
  if (isLess) {
    if (!open) return false
    // What was marked ready here is still wanted.
    const wanted = lines.length ? finishedOf(till.db, orderId) : new Set()
    const rest = open.filter(({ id }) => !wanted.has(id))
    return setTickets(till, orderId, rest, 'cancelled')
  }
  const theirs = sentElsewhere(open, station)
  const all = { station, lines: [], returned: [...returned, ...theirs] }
  if (theirs.length && !isDone(await kdsPush(till, ticketOf(telling, all)))) return false
  const isServed = lines.every(({ status }) => status === 'served')
  return setTickets(till, orderId, open, isServed ? 'served' : 'ready')
}

/** Null when nobody knows. */
async function openAt({ orderId, list }: Telling, station: Station) {
  const answer = await list()
  if (answer.ok) return kdsTicketsFor(ticketsOf(answer.data), orderId, station)
  return isDone(answer) ? [] : null
}

/**
 * Dishes that only other tills have sent. This one sends them, too, before it marks them ready: the list would take the next
 * one of their kind for them, as if a cook had finished them there.
 */
const sentElsewhere = (tickets: ReturnType<typeof kdsTicketsFor> | null, station: Station) =>
  (tickets ?? [])
    .filter(({ status, mine }) => status !== 'ready' && mine === false)
    .flatMap(({ items }) => items.map(({ note, ...dish }) => ({ ...dish, note: note ?? undefined, station })))

/**
 * Somebody marked lines ready here, or took them off. Those that the list's cooks had finished before, it goes on expecting:
 * without them, the next dish of their kind would be taken for theirs. False when nobody knows yet.
 */
async function settleMade(till: Till, { orderId, change, list }: Telling): Promise<boolean> {
  const { done } = change
  const isMade = (line: KitchenLine) => done.includes(line.id) && !isCooking(line)
  const before = linesOfOrder(till.db, orderId)
  const changed = [...listedLines(till.db, before.filter(isMade)), ...takenOffOf(till.db, orderId)]
  const stations = STATIONS.filter((station) => changed.some((dish) => dish.station === station))
  if (!stations.length) return true
  const [answer, served] = await Promise.all([list(), servedTickets(till, stations)])
  const open = openOn(answer)
  if (!open) {
    if (!isDone(answer)) return false
    // There is no such list.
    till.db.write((tx) => forgetTakenOff(tx, orderId))
    return true
  }
  const kept = till.db.write((tx) => {
    const known = finishedOf(tx, orderId)
    const tickets = [...open, ...(served ?? [])].filter(({ id }) => !known.has(id))
    const lines = linesOfOrder(tx, orderId)
    const cooking = new Set(lines.filter(isCooking).map(({ id }) => id))
    const isListed = (line: KitchenLine) => cooking.has(line.id) || isMade(line) || known.has(line.id)
    const listed = listedLines(tx, lines.filter(isListed))
    for (const { earlier, ...dish } of served ? takenOffOf(tx, orderId) : [])
      listed.splice(listed.findLastIndex(({ id }) => earlier.includes(id)) + 1, 0, dish)
    // Where the list doesn't tell what was served, all that isn't open any more was.
    const finished = finishedThere(listed, orderId, tickets, !served)
    const kept = listed.filter(({ id }) => finished.has(id) && !cooking.has(id) && !known.has(id))
    forgetTakenOff(tx, orderId)
    for (const { id, ...dish } of kept) keepFinished(tx, orderId, id, dish)
    noteSettled(tx, orderId, done)
    return kept
  })
  // What the other tills send has to say the same.
  if (kept.length && isActive(till.db, orderId)) bcastTableForOrder(till, orderId)
  return true
}

/** Sending again what is refused for good would never help. */
const isDone = (answer: Outcome) => answer.ok || isPermanentRejection(answer)

type Listed = { id: string; status: string }[] | null

/**
 * The list leaves out what was marked ready there, until the last ticket that this till has finished is open again. All
 * dishes are sent on one: on two they would be made twice.
 */
async function takeBack(till: Till, orderId: string, tickets: Listed) {
  if (!tickets) return false
  const known = finishedOf(till.db, orderId)
  const last = tickets.findLast(({ id, status }) => status === 'ready' && known.has(id))
  const isOneOpen = tickets.some(({ status }) => status !== 'ready')
  return setTickets(till, orderId, last ? [last] : [], isOneOpen ? 'cancelled' : 'preparing')
}

async function setTickets(till: Till, orderId: string, tickets: Listed, status: TicketStatus) {
  if (!tickets) return false
  let done = true
  for (const ticket of tickets) {
    if (!kdsNeedsStatus(ticket.status, status)) continue
    // Before it is asked: the list may act and not answer.
    till.db.write((tx) => {
      if (status === 'preparing') forgetFinished(tx, orderId, ticket.id)
      else if (ticket.status !== 'ready') keepFinished(tx, orderId, ticket.id)
    })
    done = isDone(await kdsSetStatus(till, ticket.id, status)) && done
  }
  return done
}

/** The guests have paid. What is ready is theirs; what still has to be cooked stays on the list. */
export async function closeServedTickets(till: Till, orderId: string) {
  const list = await kdsList(till)
  noteDisplays(till, list)
  for (const station of STATIONS) {
    for (const { id, status } of kdsTicketsFor(list, orderId, station)) {
      if (status === 'ready') await kdsSetStatus(till, id, 'served')
    }
  }
}

function ticketOf({ orderId, heading }: Telling, { station, lines, returned }: StationDishes) {
  const open = lines.filter(isCooking)
  return {
    source: (heading.type || 'dine-in').replaceAll('-', '_'),
    table_name: heading.table_name,
    customer_name: heading.customer_name,
    station,
    cashier: heading.cashier ?? undefined,
    note: heading.note,
    local_ref: `${orderId}:${station}`,
    // The list leaves out what its cooks have finished: without what came back, a new dish would be taken for that.
    items: [...returned, ...open.map((line) => ({ ...listedDish(line), station }))],
  }
}

/** The order's open tickets of a station. */
function kdsTicketsFor(tickets: readonly unknown[], orderId: string, station: Station) {
  return tickets.flatMap((ticket) => {
    const { id, status, local_ref, mine, items } = fieldsOf(ticket)
    const open = status === 'new' || status === 'preparing' || status === 'ready'
    return open && id && isTicketOf(local_ref, orderId, station)
      ? [{ id: String(id), status, mine, items: itemsOf(items) }]
      : []
  })
}

const kdsNeedsStatus = (current: string, target: TicketStatus): boolean =>
  current !== target && (target !== 'ready' || current === 'new' || current === 'preparing')
