import { type Ask, done, type Paths, refuse, remove } from '../answers'

/** What the shop's tills tell each other, as the back office passes it on. */
export interface PeerBoard {
  /** The secret of the shop's tills. */
  key: string
  events: { id: number; from: string; event: Record<string, unknown> }[]
  /** The last word on each table and each held ticket, by kind and id. */
  states: Record<string, Record<string, unknown>>
}

const MOST_EVENTS = 500
const tellerOf = ({ headers }: Ask) => headers['x-pos-token'] ?? ''

export const localNetworkPaths: Paths = {
  'GET /api/pos/peer-key': ({ shop }) => ({
    json: { ok: true, key: shop.peers.key, company_id: shop.company.id },
  }),
  'POST /api/pos/me/sync': () => ({ json: done }),
  'GET /api/pos/peers': (ask) => {
    const { events, states } = ask.shop.peers
    const since = Number(ask.query.since_event_id ?? 0)
    return {
      json: {
        ok: true,
        states: Object.values(states),
        events: events
          .filter(({ id }) => id > since)
          .map(({ from, event }) => ({ ...event, mine: from === tellerOf(ask) })),
        max_event_id: events.at(-1)?.id ?? 0,
      },
    }
  },
  'POST /api/pos/peers/broadcast': (ask) => {
    const board = ask.shop.peers
    const { events, states } = ask.body as Record<'events' | 'states', Record<string, unknown>[]>
    for (const event of events) {
      board.events.push({ id: (board.events.at(-1)?.id ?? 0) + 1, from: tellerOf(ask), event })
    }
    board.events.splice(0, board.events.length - MOST_EVENTS)
    for (const state of states) {
      const name = `${state.entity_type}:${state.entity_id}`
      if (state.payload === null) delete board.states[name]
      else board.states[name] = state
    }
    return { json: done }
  },

  // The demo's phones are on the shop's own network: they pair with the till itself.
  'POST /api/pos/phone/pair-code': () => refuse(404, 'not_offered'),
  'GET /api/pos/phone/devices': () => ({ json: { ok: true, devices: [] } }),
  'POST /api/pos/phone/devices/:id/approve': () => refuse(404, 'not_found'),
  'POST /api/pos/phone/devices/:id/revoke': () => refuse(404, 'not_found'),
  'GET /api/pos/phone/pending': ({ shop }) => ({ json: { ok: true, orders: shop.orders.phone ?? [] } }),
  'POST /api/pos/phone/orders/:id/ack': ({ shop, params: [id] }) => {
    remove(shop.orders.phone ?? [], id)
    return { json: done }
  },
}
