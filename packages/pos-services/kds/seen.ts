import { kdsListFor, ticketsOf } from '@zoltpos/cloud-sync/orders/kitchen-list'
import type { KdsTicket } from '@zoltpos/pos-core/kitchen-display'
import { within } from '@zoltpos/runtime/within'
import type { Till } from '@zoltpos/till/till'
import { type CloudTicket, isOpenTicket, normalizeTickets } from './ticket'

/** What a card showed when a cook tapped on it. Without dishes, only its status counts. */
export type Seen = Pick<CloudTicket, 'status' | 'items' | 'note'>

/** No tap waits longer for the list. */
const LOOK_MS = 1500

/**
 * A screen is a few seconds old: what was added, changed or cancelled since, its cook hasn't read. False when the ticket
 * says something else now, undefined when nobody can tell in time.
 */
export async function isAsSeen(
  till: Pick<Till, 'cloud' | 'clock'>,
  ticketId: string,
  seen: Seen,
): Promise<boolean | undefined> {
  const list = await within(till.clock, LOOK_MS, kdsListFor(till))
  if (!list?.ok) return undefined
  const listed = normalizeTickets(ticketsOf(list.data)).find(({ id }) => id === ticketId)
  const shown = normalizeTickets([{ ...seen, id: ticketId }])[0]!
  if (!listed || !isOpenTicket(shown)) return !listed && !isOpenTicket(shown)
  return listed.status === shown.status && (!seen.items || wordsOf(listed) === wordsOf(shown))
}

const wordsOf = ({ items, note }: KdsTicket) => JSON.stringify([items, note])
