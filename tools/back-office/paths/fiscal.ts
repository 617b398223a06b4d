import { type Ask, once, type Paths } from '../answers'
import type { Item, Shop } from '../shop'

const isEvent = (value: unknown): value is Item =>
  value !== null && typeof value === 'object' && 'pos_id' in value

const signedEvents = ({ received }: Shop) =>
  Object.entries(received).flatMap(([key, event]) => (key.startsWith('fdm:') && isEvent(event) ? event : []))

/** The shop's tills share one POS id; the first is the main one. */
function profileOf({ settings }: Shop, headers: Ask['headers']) {
  if (settings.restaurant_country !== 'BE') return { status: 'disabled', profile: null }
  const number = /-(\d+)$/.exec(headers['x-pos-token'] ?? '')?.[1] ?? '1'
  const profile = {
    id: `fiscal-${number}`,
    label: `Caisse ${number}`,
    kind: number === '1' ? 'pos' : 'terminal',
    pos_serial: 'CZLT001DEMO001',
    terminal_id: `POS-${number}`,
  }
  return { status: 'assigned', profile }
}

/** What the Belgian fiscal module signed, and what the tills of one POS id tell each other of it. */
export const fiscalPaths: Paths = {
  'POST /api/pos/fdm-journal': ({ shop, body }) => {
    const events = (body.events as Item[]) ?? []
    for (const event of events) once(shop, `fdm:${event.id}`, () => event)
    return { json: { ok: true, accepted: events.map(({ id }) => id) } }
  },
  'GET /api/pos/fdm-journal/terminal-events': ({ shop, query }) => {
    const events = signedEvents(shop).filter(({ pos_id }) => pos_id === query.pos_id)
    const terminals = Object.keys(shop.received).flatMap((key) => key.split('fiscal till:')[1] ?? [])
    const closed = events.filter(({ operation }) => operation === 'REPORT_TURNOVER_Z')
    return {
      json: {
        ok: true,
        events: events.slice(Number(query.after) || 0),
        next: String(events.length),
        more: false,
        terminals: terminals.map((id) => ({ terminal_id: id, label: `Caisse ${id}`, alive: false })),
        main_last_z_booking_date:
          closed
            .map(({ booking_date }) => String(booking_date))
            .sort()
            .at(-1) ?? null,
      },
    }
  },
  'GET /api/fdm/establishment-report': ({ shop, query }) => {
    const sales = signedEvents(shop).filter(
      ({ operation, booking_date }) => operation === 'SALE' && booking_date === query.date,
    )
    const total = sales.reduce((sum, { amount }) => sum + Math.round(Number(amount) * 100), 0) / 100
    return { json: { ok: true, report: { date: query.date, sales: sales.length, total } } }
  },
  'GET /api/pos/profile': ({ shop, headers }) => ({
    json: { ok: true, choices: [], ...profileOf(shop, headers) },
  }),
  'POST /api/pos/profile/claim': ({ shop, headers }) => {
    const assigned = profileOf(shop, headers)
    if (assigned.profile) once(shop, `fiscal till:${assigned.profile.terminal_id}`, () => true)
    return { json: { ok: true, ...assigned } }
  },
}
