import { storedRecord } from '@zoltpos/local-db/stored-json'
import { ageMs } from '@zoltpos/pos-core/age'
import type { KdsItem, KdsTicket, TicketStatus } from '@zoltpos/pos-core/kitchen-display'
import { dishOf, isDeltaTicket, isOpenTicket } from './ticket'

// What this display has already seen, so that it prints every ticket and every added line once, also after a restart.

type Counts = Record<string, number>

interface Entry {
  /** Quantity of each item that was printed. */
  counts: Counts
  /** As the ticket stood last. Until 1.3: missing from entries of 1.1. */
  seen?: { counts: Counts; note: string | null; status?: TicketStatus }
  /** When the ticket was first seen. */
  at: number
  /** Whose ticket it is. Until 1.3: missing from entries of 1.2. */
  order?: string
  /** When it left the list with dishes that nobody had made. */
  left?: number
}

interface Ledger {
  /** False until the first good poll: what is on the list then is old, and not printed. */
  init: boolean
  /** By ticket id. */
  entries: Record<string, Entry>
}

export interface Arrival {
  ticket: KdsTicket
  items: KdsItem[]
  /** Adds to what the kitchen already has. */
  suite: boolean
  /** Says how it is wanted now, and adds nothing. Without items: the note of the whole ticket. */
  change?: boolean
  /** Two tables got one bill, it seems: the cooks have these dishes on the other one's paper. */
  again?: boolean
  /** When the first ticket of its order was seen. */
  since: number
}

const itemKey = ({ name, note }: KdsItem) => `${name}\u0001${note ?? ''}`

function countsOf(items: readonly KdsItem[]): Counts {
  const counts = new Map<string, number>()
  for (const item of items) counts.set(itemKey(item), (counts.get(itemKey(item)) ?? 0) + item.qty)
  return Object.fromEntries(counts)
}

export function parseLedger(text: string | null): Ledger {
  const stored = storedRecord(text)
  const entries = Object.entries((stored?.entries ?? {}) as Record<string, Partial<Entry>>)
  return {
    init: stored?.init === true,
    entries: Object.fromEntries(
      entries.map(([id, entry]) => [
        id,
        {
          counts: Object.fromEntries(Object.entries(entry?.counts ?? {}).filter(([, qty]) => qty > 0)),
          ...(entry?.seen && { seen: entry.seen }),
          ...(entry?.left && { left: entry.left }),
          ...(entry?.order && { order: entry.order }),
          at: Number(entry?.at) || 0,
        },
      ]),
    ),
  }
}

/** Finds what is new on the list, and remembers it. */
export function planArrivals(ledger: Ledger, tickets: readonly KdsTicket[], now: number) {
  const entries = new Map(Object.entries(ledger.entries))
  const arrivals: Arrival[] = []
  noteLeft(entries, tickets, now)
  for (const ticket of tickets.filter(isOpenTicket)) {
    const { id, items, note, status } = ticket
    const entry = entries.get(id)
    const counts = countsOf(items)
    const { added, changed, printed } = entry
      ? newsOf(items, counts, entry)
      : { added: items, changed: [], printed: counts }
    const order = orderOf(ticket)
    entries.set(id, { counts: printed, seen: { counts, note, status }, at: entry?.at ?? now, order })
    if (!ledger.init) continue
    const since = firstSeen([...entries.values()], ticket, now)
    const isMore = status !== 'ready' && added.length > 0
    if (isMore) {
      const from = leftWith(entries, countsOf(added), now)
      if (from) entries.delete(from)
      const suite = Boolean(entry) || isDeltaTicket(ticket)
      arrivals.push({ ticket, items: added, suite, again: from !== undefined, since })
    }
    // Whatever is printed has the ticket's note below it.
    const isNoted = !isMore && entry?.seen !== undefined && entry.seen.note !== note
    if (changed.length || isNoted)
      arrivals.push({ ticket, items: changed, suite: false, change: true, since })
  }
  return { ledger: { init: true, entries: prune(entries, tickets, now) }, arrivals }
}

const orderOf = ({ id, local_ref }: KdsTicket) => local_ref?.split(':')[0] || id

/** What was added to an order is a ticket of its own. */
export const firstSeen = (entries: readonly Entry[], ticket: KdsTicket, now: number) =>
  Math.min(now, ...entries.flatMap(({ order, at }) => (order === orderOf(ticket) ? at : [])))

/** An order that joins another one is listed there a moment after its own tickets have gone. */
const MOVING_MS = 10_000

function noteLeft(entries: Map<string, Entry>, tickets: readonly KdsTicket[], now: number) {
  const listed = new Set(tickets.map(({ id }) => id))
  for (const [id, entry] of entries) {
    const status = entry.seen?.status
    const isUnmade = status === 'new' || status === 'preparing'
    if (isUnmade && !entry.left && !listed.has(id)) entries.set(id, { ...entry, left: now })
  }
}

/** Whatever their notes say. */
function dishesOf(counts: Counts) {
  const dishes = new Map<string, number>()
  for (const [key, qty] of Object.entries(counts)) {
    const dish = dishOf(nameOf(key))
    dishes.set(dish, (dishes.get(dish) ?? 0) + qty)
  }
  return dishes
}

const total = (counts: readonly number[]) => counts.reduce((sum, qty) => sum + qty, 0)

/** The ticket that left a moment ago with dishes that have come back: some may have been taken off on the way. */
function leftWith(entries: Map<string, Entry>, added: Counts, now: number): string | undefined {
  const back = dishesOf(added)
  const isBack = ({ left, seen }: Entry) => {
    if (left === undefined || ageMs(left, now) >= MOVING_MS) return false
    const dishes = [...dishesOf(seen?.counts ?? {})]
    const missing = dishes.map(([dish, qty]) => Math.max(0, qty - (back.get(dish) ?? 0)))
    return dishes.length > 0 && 2 * total(missing) <= total(dishes.map(([, qty]) => qty))
  }
  return [...entries].find(([, entry]) => isBack(entry))?.[0]
}

/** A dish that is wanted otherwise now goes under one key and comes back under another: nobody makes it again. */
function newsOf(items: readonly KdsItem[], counts: Counts, { counts: known, seen }: Entry) {
  // Until 1.3: what 1.1 printed and is gone may have been cancelled, and a dish beside it is a new one.
  const before = seen?.counts ?? {}
  // Quantities only grow here: three pizzas that were two for a while are no new pizza.
  const printed = { ...known }
  const gone = Object.entries(before).map(([key, qty]) => ({ key, qty: qty - (counts[key] ?? 0) }))
  const added: KdsItem[] = []
  const changed: KdsItem[] = []
  const first = new Map(items.toReversed().map((item) => [itemKey(item), item]))
  for (const key of new Set(items.map(itemKey))) {
    const item = first.get(key)!
    const now = counts[key] ?? 0
    let grown = now - (before[key] ?? 0)
    let noted = 0
    const same = gone.filter((other) => dishOf(nameOf(other.key)) === dishOf(item.name))
    for (const other of same.toSorted(
      (a, b) => Number(hasNote(b.key, item)) - Number(hasNote(a.key, item)),
    )) {
      const moved = Math.min(grown, other.qty)
      if (moved <= 0) continue
      grown -= moved
      other.qty -= moved
      printed[other.key] = Math.max(0, (printed[other.key] ?? 0) - moved)
      printed[key] = (printed[key] ?? 0) + moved
      if (!hasNote(other.key, item)) noted += moved
    }
    if (noted) changed.push({ ...item, qty: noted })
    const more = now - (printed[key] ?? 0)
    if (more > 0) added.push({ ...item, qty: more })
    printed[key] = Math.max(now, printed[key] ?? 0)
  }
  return { added, changed, printed }
}

const hasNote = (key: string, { note }: KdsItem) => key.endsWith(`\u0001${note ?? ''}`)

const nameOf = (key: string) => key.split('\u0001')[0]!

const KEPT_MS = 48 * 3_600_000
const MOST = 2000

/** A ticket that is still listed stays, however old it is: it would be printed again. */
function prune(entries: Map<string, Ledger['entries'][string]>, tickets: readonly KdsTicket[], now: number) {
  const listed = new Set(tickets.map(({ id }) => id))
  const kept = [...entries]
    .filter(([id, { at }]) => listed.has(id) || ageMs(at, now) < KEPT_MS)
    .sort(([a, { at: atA }], [b, { at: atB }]) => Number(listed.has(b)) - Number(listed.has(a)) || atB - atA)
  return Object.fromEntries(kept.slice(0, Math.max(MOST, listed.size)))
}
