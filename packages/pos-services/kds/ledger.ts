import { storedRecord } from '@zoltpos/local-db/stored-json'
import { ageMs } from '@zoltpos/pos-core/age'
import type { KdsItem, KdsTicket } from '@zoltpos/pos-core/kitchen-display'
import { isDeltaTicket, isOpenTicket } from './ticket'

// What this display has already seen, so that it prints every ticket and every added line once, also after a restart.

type Counts = Record<string, number>

interface Ledger {
  /** False until the first good poll: what is on the list then is old, and not printed. */
  init: boolean
  /** Ticket id → quantity of each item, and when the ticket was first seen. */
  entries: Record<string, { counts: Counts; at: number }>
}

export interface Arrival {
  ticket: KdsTicket
  items: KdsItem[]
  /** Adds to what the kitchen already has. */
  suite: boolean
}

const itemKey = ({ name, note }: KdsItem) => `${name}\u0001${note ?? ''}`

function countsOf(items: readonly KdsItem[]): Counts {
  const counts = new Map<string, number>()
  for (const item of items) counts.set(itemKey(item), (counts.get(itemKey(item)) ?? 0) + item.qty)
  return Object.fromEntries(counts)
}

export function parseLedger(text: string | null): Ledger {
  const stored = storedRecord(text)
  const entries = Object.entries(
    (stored?.entries ?? {}) as Record<string, Partial<Ledger['entries'][string]>>,
  )
  return {
    init: stored?.init === true,
    entries: Object.fromEntries(
      entries.map(([id, entry]) => [
        id,
        {
          counts: Object.fromEntries(Object.entries(entry?.counts ?? {}).filter(([, qty]) => qty > 0)),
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
  for (const ticket of tickets.filter(isOpenTicket)) {
    const counts = countsOf(ticket.items)
    const entry = entries.get(ticket.id)
    const known = entry?.counts ?? {}
    const added = entry ? addedItems(ticket.items, counts, known) : ticket.items
    // Quantities only grow here: three pizzas that were two for a while are no new pizza.
    const highest = { ...counts }
    for (const [key, qty] of Object.entries(known)) highest[key] = Math.max(qty, counts[key] ?? 0)
    entries.set(ticket.id, { counts: highest, at: entry?.at ?? now })
    if (ledger.init && ticket.status !== 'ready' && added.length) {
      arrivals.push({ ticket, items: added, suite: Boolean(entry) || isDeltaTicket(ticket) })
    }
  }
  return { ledger: { init: true, entries: prune(entries, tickets, now) }, arrivals }
}

function addedItems(items: readonly KdsItem[], counts: Counts, known: Counts): KdsItem[] {
  const first = new Map(items.toReversed().map((item) => [itemKey(item), item]))
  return [...new Set(items.map(itemKey))].flatMap((key) => {
    const more = (counts[key] ?? 0) - (known[key] ?? 0)
    return more > 0 ? [{ ...first.get(key)!, qty: more }] : []
  })
}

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
