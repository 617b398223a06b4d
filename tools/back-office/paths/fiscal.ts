/*
 * Collects the signed events that tills hand in, and builds from them the feed for the other
 * terminals and the report of a day. Everything lies in `shop.received`, told apart by the start
 * of the key: `fdm:` for events, `fiscal till:` for tills that claimed a profile. Both the feed's
 * cursor and the last closing of a day rely on the events keeping their order of arrival.
 */
import { type Ask, once, type Paths } from '../answers'
import type { Item, Shop } from '../shop'

const isEvent = (value: unknown): value is Item =>
  value !== null && typeof value === 'object' && 'pos_id' in value

/**
 * `received` holds other kinds of entries too, so key and shape are both checked; the empty array
 * drops what doesn't fit.
 */
const signedEvents = ({ received }: Shop) =>
  Object.entries(received).flatMap(([key, event]) => (key.startsWith('fdm:') && isEvent(event) ? event : []))

/** The shop's tills share one POS id; the first is the main one. */
function profileOf({ settings }: Shop, headers: Ask['headers']) {
  if (settings.restaurant_country !== 'BE') return { status: 'disabled', profile: null }
  // The digits at the end of the token number the till: a token ending in `-2` gives POS-2, a
  // terminal. Without such an ending it counts as 1, the main one.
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
    // Stored under its own id, so a journal may be sent again. The answer names each id of the
    // call, also one held before.
    for (const event of events) once(shop, `fdm:${event.id}`, () => event)
    return { json: { ok: true, accepted: events.map(({ id }) => id) } }
  },
  'GET /api/pos/fdm-journal/terminal-events': ({ shop, query }) => {
    // `after` counts events of this POS id that the caller has seen: with 5 events and `after` 3
    // it gets the last 2, and `next` is 5.
    const events = signedEvents(shop).filter(({ pos_id }) => pos_id === query.pos_id)
    // Splitting `fiscal till:POS-2` leaves `POS-2` in second place; other keys have no second
    // place and drop out.
    const terminals = Object.keys(shop.received).flatMap((key) => key.split('fiscal till:')[1] ?? [])
    // Their dates are sorted as text, which puts the latest last as long as they are written year
    // first.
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
    const closed = signedEvents(shop).filter(({ booking_date }) => booking_date === query.date)
    // If an operation was done several times that day, the one received last counts.
    const last = (operation: string) => closed.filter((event) => event.operation === operation).at(-1)
    // Without a closing the register is reported as missing: `no_z` if the day has other events,
    // `no_data` if it has none.
    const turnover = last('REPORT_TURNOVER_Z')
    const inputOf = (event?: Item) => (event?.input ?? {}) as Record<string, unknown>
    const report = {
      date: query.date,
      est_no: shop.settings.establishment_number ?? '2.123.456.789',
      registers: turnover
        ? [{ name: 'Caisse 1', pos_id: turnover.pos_id, report_no: inputOf(turnover).reportNo }]
        : [],
      missing: turnover ? [] : [{ name: 'Caisse 1', reason: closed.length ? 'no_z' : 'no_data' }],
      turnover: inputOf(turnover).turnover ?? {},
      users: inputOf(last('REPORT_USER_Z')).users ?? [],
      checks: { coherent: true },
    }
    return { json: { ok: true, report } }
  },
  'GET /api/pos/profile': ({ shop, headers }) => ({
    json: { ok: true, choices: [], ...profileOf(shop, headers) },
  }),
  'POST /api/pos/profile/claim': ({ shop, headers }) => {
    const assigned = profileOf(shop, headers)
    // This entry is what puts the till on the others' list of terminals. With a disabled profile
    // nothing is noted.
    if (assigned.profile) once(shop, `fiscal till:${assigned.profile.terminal_id}`, () => true)
    return { json: { ok: true, ...assigned } }
  },
}
