import { changesBegin, changesGate } from '@zoltpos/cloud-sync/line/changes'
import type { PeerEvent, PeerState } from '@zoltpos/pos-core/events'
import { type Fields, fieldsOf, itemsOf, numberOr, recordsOf, textOf } from '@zoltpos/pos-core/fields'
import { hasEnded } from '@zoltpos/pos-core/order-status'
import { isActive, orderById } from '@zoltpos/pos-services/orders/bill/order'
import { hasValidReceipt } from '@zoltpos/pos-services/orders/money/paid-by-receipts'
import { bcastTable, isOutdated, tellMissed, untoldTables } from '@zoltpos/pos-services/orders/peers/announce'
import { isClosedByPeer, isTakenUpAgain } from '@zoltpos/pos-services/orders/peers/ended-elsewhere'
import { endedOrdersFromEvents } from '@zoltpos/pos-services/orders/peers/ended-order'
import { knownLinesOf } from '@zoltpos/pos-services/orders/peers/known-lines'
import { startLoop } from '@zoltpos/runtime/loop'
import { perTill, singleFlight } from '@zoltpos/runtime/memory'
import type { Till } from '@zoltpos/till/till'
import { takePeerNews } from './news'

// Tills that can't hear each other on the local network still learn through the back office which tables are taken.

const LAST_EVENT = 'cloud.peer_last_event_id'
const PERIOD_MS = 5000

type Asking = Pick<Till, 'cloud'>

export async function broadcastPeerEvents({ cloud }: Asking, events: PeerEvent[], states: PeerState[]) {
  const body = { events, states }
  const { ok } = await cloud.request({
    method: 'POST',
    path: '/api/pos/peers/broadcast',
    body,
    background: true,
  })
  return { ok }
}

async function pullPeerState({ cloud }: Asking, since: number) {
  const answer = await cloud.request({ path: `/api/pos/peers?since_event_id=${since}`, background: true })
  const { ok, states, events, max_event_id } = fieldsOf(answer.json)
  if (!answer.ok || ok !== true) return null
  return {
    states: (recordsOf(states) ?? []) as (Fields & PeerState)[],
    events: (recordsOf(events) ?? []) as (Fields & PeerEvent)[],
    maxEventId: numberOr(max_event_id, since),
  }
}

/**
 * A till that ended before it could tell has forgotten that it owes the word; its orders say so. One that was given up here
 * doesn't hold its table, unless somebody has paid or ordered on it elsewhere, nor does one that sits at another table now.
 */
function isOverHere({ db }: Till, { entity_type, entity_id, payload }: PeerState): boolean {
  const told = fieldsOf(payload)
  const order_id = entity_type === 'table' ? textOf(told.order_id) : ''
  const own = orderById(db, order_id)
  if (!own) return false
  if (own.status === 'cancelled') {
    const { lines } = knownLinesOf(db, order_id)
    const isKnown = ({ id }: Fields) => lines.includes(textOf(id))
    return (itemsOf(told.items) ?? []).every(isKnown) && !isTakenUpAgain(db, { ...told, order_id })
  }
  if (hasEnded(own.status))
    return own.status === 'closed' && hasValidReceipt(db, order_id) && !isClosedByPeer(db, order_id)
  return own.table_id !== entity_id && own.terms_revision > numberOr(told.terms_revision, Infinity)
}

const tablesWithOrder = ({ db }: Till) =>
  db
    .prepare<{ id: string; table_id: string }>(
      `SELECT id, table_id FROM orders WHERE status IN ('open', 'in-progress', 'ready') AND table_id IS NOT NULL`,
    )
    .all()

/** Orders of which the back office was told once more, and which it hasn't shown since. */
const reminded = perTill(() => new Set<string>())

/** A table that had two bills was told free when another till closed its own. */
function remind(
  till: Till,
  own: ReturnType<typeof tablesWithOrder>,
  untold: ReadonlySet<string>,
  states: readonly PeerState[],
) {
  const taken = new Set(states.flatMap(({ payload, entity_id }) => (payload ? entity_id : [])))
  for (const { id, table_id } of own) {
    if (taken.has(table_id)) reminded(till).delete(id)
    else if (!untold.has(table_id) && !reminded(till).has(id) && isActive(till.db, id)) {
      reminded(till).add(id)
      bcastTable(till, table_id)
    }
  }
}

/** Fetches what the other tills told since the last time; what fails to be taken in comes again. */
export const pollPeerEvents = singleFlight(async (till: Till) => {
  if (!till.cloud.token()) return
  const untold = untoldTables(till)
  const owesWord = untold.size > 0 && till.cloud.online()
  if (!changesGate(till, 'peers') && !owesWord) return
  const fetched = changesBegin(till, 'peers')
  const ownTables = tablesWithOrder(till)
  const last = till.settings.number(LAST_EVENT, 0)
  const news = await pullPeerState(till, last)
  if (!news) return
  const over = news.states.filter((state) => isOverHere(till, state))
  const states = news.states.filter((state) => !over.includes(state) && !isOutdated(till, untold, state))
  for (const { entity_id } of over) if (!untold.has(entity_id)) bcastTable(till, entity_id)
  tellMissed(till, new Set(states.filter(({ payload }) => payload).map(({ entity_id }) => entity_id)))
  const events = news.events.filter(({ mine }) => mine !== true)
  takePeerNews(till, { events, states, complete: true })
  // One that went back to a backup has forgotten which bills it had closed: the others know, and end them soon.
  const ended = new Set(endedOrdersFromEvents(news.events).map(({ order_id }) => order_id))
  const open = ownTables.filter(({ id }) => !ended.has(id))
  remind(till, open, untold, news.states)
  if (news.maxEventId > last) till.settings.set(LAST_EVENT, news.maxEventId)
  fetched()
})

export const startPeerSyncLoop = (till: Till) =>
  startLoop({ name: 'peer', firstMs: PERIOD_MS, everyMs: PERIOD_MS, step: () => pollPeerEvents(till) }, till)
