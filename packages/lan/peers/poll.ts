import type { Db } from '@zoltpos/local-db/store'
import type { PeerEvent, PeerNews, PeerState } from '@zoltpos/pos-core/events'
import { type Fields, fieldsOf, itemsOf, numberOr, recordsOf, textOf } from '@zoltpos/pos-core/fields'
import { messageOf } from '@zoltpos/pos-core/message-of'
import { endedLately } from '@zoltpos/pos-services/orders/peers/ended-here'
import { startLoop } from '@zoltpos/runtime/loop'
import type { Till } from '@zoltpos/till/till'
import type { Bell } from './bell'
import type { PeerAsk } from './client'
import type { Discovery, LanPeer } from './discovery'
import { takePeerNews } from './news'
import { askForSilent } from './office-tables'

const PERIOD_MS = 4000
const ANSWER_MS = 1500
const SEEN_KEPT = 2000
/** One question has to fit into an address. */
const MOST_NAMED = 100

/** Finds the shop's other tills and keeps their tables on this one's floor plan. */
export function startLanPeer(till: Till, { discovery, bell }: { discovery: Discovery; bell: Bell }) {
  const poll = createPeerPoll({ ...till, discovery, ask: till.peers.ask })
  const look = async () => {
    const { lost, ...news } = await poll()
    if (news.events.length > 0 || news.states.length > 0) takePeerNews(till, news)
    if (lost.length > 0) askForSilent(till, lost)
  }
  const step = latestOnly(look)
  discovery.start()
  bell.answer(() => void step().catch((error) => till.log.warn('[peer]', messageOf(error))))
  startLoop({ name: 'peer', firstMs: PERIOD_MS, everyMs: PERIOD_MS, step }, till)
}

/** Asked while it is at work, it begins once more afterwards: what it has read may be older than the question. */
function latestOnly(look: () => Promise<void>): () => Promise<void> {
  let running: Promise<void> | null = null
  let isAskedAgain = false
  const run = async () => {
    do {
      isAskedAgain = false
      await look()
    } while (isAskedAgain)
  }
  return () => {
    isAskedAgain = true
    running ??= run().finally(() => {
      running = null
    })
    return running
  }
}

interface PollOptions extends Pick<Till, 'db' | 'clock'> {
  discovery: Pick<Discovery, 'live' | 'prefer'>
  ask: PeerAsk
}

interface Heard extends PeerNews {
  /** Tables of tills that aren't heard any more. */
  lost: string[]
}

/** Asks every till around for its tables; the answer says which are taken, which are free again and what was cashed. */
export function createPeerPoll({ db, clock, discovery, ask }: PollOptions) {
  /** What each till said last: one that misses a question keeps its tables. */
  const tablesOf = new Map<string, PeerState[]>()
  const seenEnded = new Set<string>()
  /** Ended elsewhere, and not named in the question: nobody said with which lines. */
  let unnamed: string[] = []
  let occupied = new Set<string>()

  async function stateOf(peer: LanPeer, open: string[]): Promise<Fields | null> {
    const found = await askForState(ask, peer.urls, { open })
    if (!found) return null
    if (found.url !== peer.urls[0]) discovery.prefer(peer, found.url)
    return found.state
  }

  return async (): Promise<Heard> => {
    const live = discovery.live()
    // All at once: one till that hangs must not hide the others' tables.
    // A till that was started again is another one, and the former seems silent: who knows what became of its orders?
    const remembered = [...tablesOf.values()].flat().map(orderOf)
    const all = [...endedLately({ db, clock }), ...remembered, ...openOrders(db).keys(), ...unnamed]
    const named = all.filter((id, at) => all.lastIndexOf(id) === at).slice(-MOST_NAMED)
    unnamed = []
    const answers = await Promise.all(live.map((peer) => stateOf(peer, named)))
    const open = openOrders(db)
    const events: PeerEvent[] = []
    for (const [at, { id }] of live.entries()) {
      const state = answers[at]
      if (!state) continue
      tablesOf.set(id, tableStates(id, state))
      // One that wasn't asked for with its lines, as there were too many or it was taken over meanwhile, is the next time.
      const ended = recordsOf(state.ended_orders)?.filter(({ order_id }) => {
        const id = textOf(order_id)
        const isWhole = !open.has(id) || named.includes(id)
        if (!isWhole) unnamed.push(id)
        return isWhole
      })
      events.push(...endedOrderEvents(ended, seenEnded, open))
    }
    const isOver = overIn(answers)
    const unheard = new Set<string>()
    for (const [id, tables] of tablesOf) {
      if (live.some((peer) => peer.id === id)) continue
      tablesOf.delete(id)
      for (const table of tables) if (!isOver(table)) unheard.add(table.entity_id)
    }
    for (const [at, { id }] of live.entries())
      if (!answers[at])
        tablesOf.set(
          id,
          (tablesOf.get(id) ?? []).filter((table) => !isOver(table)),
        )

    // Tills that took an order over have copies of it: of one table, the copy that changed last comes last.
    const taken = live
      .flatMap(({ id }) => tablesOf.get(id) ?? [])
      .sort((a, b) => revisionOf(a) - revisionOf(b))
    const present = new Set(taken.map(({ entity_id }) => entity_id))
    const left = [...occupied].filter((id) => !present.has(id))
    occupied = present
    return {
      events,
      states: [...taken, ...left.filter((id) => !unheard.has(id)).map(freeTable)],
      lost: left.filter((id) => unheard.has(id)),
    }
  }
}

/** By the first of a till's addresses that answers. */
export async function askForState(
  ask: PeerAsk,
  urls: readonly string[],
  { timeoutMs = ANSWER_MS, open = [] }: { timeoutMs?: number; open?: readonly string[] } = {},
) {
  const query = { open: open.join(',') }
  for (const url of urls) {
    const state = await ask(`${url}/peer/state`, { query, timeoutMs })
    if (state) return { url, state }
  }
  return null
}

const freeTable = (entity_id: string): PeerState => ({ entity_type: 'table', entity_id, payload: null })

const orderOf = ({ payload }: PeerState) => textOf(fieldsOf(payload).order_id)

/** What a silent till said last counts until one that answers says that the order is over, and knew what it had. */
function overIn(answers: readonly (Fields | null)[]) {
  const ended = answers.flatMap((state) => recordsOf(state?.ended_orders) ?? [])
  return (table: PeerState) =>
    ended.some(({ order_id, status, merged_into, revision, lines }) => {
      if (order_id !== orderOf(table)) return false
      if (status === 'closed' || merged_into) return true
      const items = itemsOf(fieldsOf(table.payload).items) ?? []
      // Until 1.3: tills of 1.1 tell the revision alone.
      return Array.isArray(lines)
        ? items.every(({ id }) => lines.includes(id))
        : revisionOf(table) <= numberOr(revision, 0)
    })
}

const revisionOf = ({ payload }: PeerState) => numberOr(fieldsOf(payload).revision, 0)

const tableStates = (till: string, state: Fields): PeerState[] =>
  (itemsOf(state.tables) ?? []).map(({ id, name, ...order }) => ({
    entity_type: 'table',
    entity_id: textOf(id),
    payload: {
      ...order,
      till,
      occupied: true,
      // The shop's name is the same on all of its tills.
      by: textOf(state.register_name) || textOf(state.pos_name) || 'autre caisse',
      register_number: numberOr(state.register_number, null),
      table_name: name,
    },
  }))

interface OpenOrder {
  version: number
  /** It was paid here, and taken up again. */
  reopened: number
}

const openOrders = (db: Db): ReadonlyMap<string, OpenOrder> =>
  new Map(
    db
      .prepare<OpenOrder & { id: string }>(
        `SELECT id, version, EXISTS (SELECT 1 FROM receipts WHERE order_id = orders.id AND voided = 1) AS reopened
         FROM orders WHERE status IN ('open', 'in-progress', 'ready')`,
      )
      .all()
      .map((order) => [order.id, order]),
  )

/**
 * Each order once, however many tills repeat it and however often. Only the word of the till that took the money counts
 * again, for an order that is open here; others may still speak of its first payment.
 */
export function endedOrderEvents(
  ended: unknown,
  seen: Set<string>,
  open: ReturnType<typeof openOrders> = new Map(),
  cap = SEEN_KEPT,
): PeerEvent[] {
  const events: PeerEvent[] = []
  for (const { paid_here, ...payload } of recordsOf(ended) ?? []) {
    const { order_id, status, revision, merged_into, paid, receipts } = payload
    if (typeof order_id !== 'string' || !order_id) continue
    const event = { event_type: 'order.ended', payload }
    if (merged_into) {
      if (open.has(order_id)) events.push(event)
      continue
    }
    if (status === 'cancelled') {
      const own = open.get(order_id)
      // Not every till has heard of each receipt, and an older copy may have brought the order back here.
      const word = `${order_id} ${revision} ${recordsOf(receipts)?.length} ${own?.version}`
      if (!own || seen.has(word)) continue
      seen.add(word)
      events.push(event)
    }
    if (status !== 'closed') continue
    const isNews = paid_here === true && open.has(order_id)
    // Two tills may have taken the money.
    const word = [order_id, fieldsOf(paid).receipt ?? []].flat().join(' ')
    if (!isNews && (seen.has(word) || open.get(order_id)?.reopened)) continue
    seen.add(word)
    events.push(event)
  }
  for (const oldest of seen) {
    if (seen.size <= cap) break
    seen.delete(oldest)
  }
  return events
}
