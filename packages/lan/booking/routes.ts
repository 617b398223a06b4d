/*
 * Serves the booking page and the three calls that its script makes: services, free times and the
 * booking itself. What the page was shown is not relied on when a booking arrives: the service is
 * looked up again, the fields are validated, and the clash with other appointments is checked in
 * the same write that stores the row. The two lists answer with an empty array on failure, while a
 * refused booking carries a reason that the page can translate.
 */
import { createHash, randomUUID } from 'node:crypto'
import { upsertRow } from '@zoltpos/local-db/insert'
import type { Db } from '@zoltpos/local-db/store'
import { numberOr } from '@zoltpos/pos-core/fields'
import type { Language } from '@zoltpos/pos-core/languages'
import type { Till } from '@zoltpos/till/till'
import { createRateLimiter } from '../web/rate-limit'
import { type Routes, refuse, SMALL_BODY_LIMIT, type WebAnswer, type WebAsk } from '../web/routes'
import { pickBookingLang } from './language'
import { renderBookingPage } from './page'
import { type Busy, freeSlots, isIsoDate, validateBooking } from './rules'
import { BOOKING_TEXTS } from './texts'

/** For guests on the shop's network: no login, so few requests, and nothing that isn't checked. */
export function bookingRoutes(till: Till): Routes {
  const { db, clock } = till
  // Five booking requests in ten minutes for one address, and forty in an hour for all guests
  // together.
  const ofAddress = createRateLimiter(clock, { max: 5, windowMs: 600_000 })
  const ofAll = createRateLimiter(clock, { max: 40, windowMs: 3_600_000 })
  return {
    'GET /book': { answer: (ask) => bookingPage(till, ask) },
    'GET /api/services': { answer: () => orEmpty(() => ({ json: offered(db) })) },
    'GET /api/availability': { answer: ({ query }) => orEmpty(() => availability(till, query)) },
    'POST /api/book': {
      limit: SMALL_BODY_LIMIT,
      answer(ask) {
        // Both count before the body is looked at, so invalid requests use up tries too. A guest
        // over his own limit never reaches the shared counter and can't use it up for others.
        if (!ofAddress(ask.client) || !ofAll('*')) return refuse(429, 'too_many_requests')
        try {
          return book(till, ask)
        } catch (error) {
          till.log.error('[booking]', error)
          return refuse(503, 'unavailable')
        }
      },
    },
  }
}

function bookingPage({ settings }: Till, ask: WebAsk): WebAnswer {
  const accepted = ask.header('accept-language')
  // Vary tells a cache that the same address gives another text for another browser language.
  const headersOf = (lang: Language) => ({ 'Content-Language': lang, Vary: 'Accept-Language' })
  try {
    const lang = pickBookingLang(accepted, settings.get('app_language'))
    const shop = settings.text('restaurant_name') || settings.text('cloud.company_name')
    const title = shop || BOOKING_TEXTS[lang].default_title
    const body = renderBookingPage(title, lang)
    return { type: 'text/html; charset=utf-8', headers: headersOf(lang), body }
  } catch {
    // Reading the settings may be what failed, so the till's language is left out here.
    const lang = pickBookingLang(accepted, null)
    const body = BOOKING_TEXTS[lang].unavailable
    return { status: 503, type: 'text/plain; charset=utf-8', headers: headersOf(lang), body }
  }
}

/** The page takes a list, whatever happens. */
function orEmpty(answer: () => WebAnswer): WebAnswer {
  try {
    return answer()
  } catch {
    // The script parses the body without looking at the status, so it must be a list here too.
    return { status: 503, json: [] }
  }
}

interface Service {
  id: string
  name: string
  duration_minutes: number
  price: number
  color: string
  description: string | null
}

const offered = (db: Db): Service[] =>
  db
    .prepare<Service>(
      `SELECT id, name, duration_minutes, price, color, description FROM services
       WHERE active = 1 AND bookable_online = 1 ORDER BY sort_order, name`,
    )
    .all()

/**
 * Searches the offered list rather than the table, so an inactive or hidden service can't be
 * booked by its id.
 */
const offeredService = (db: Db, id: unknown) => offered(db).find((service) => service.id === id)

function availability({ db, clock }: Till, query: URLSearchParams): WebAnswer {
  const date = query.get('date') ?? ''
  const serviceId = query.get('serviceId')
  if (!isIsoDate(date) || !serviceId) return { status: 400, json: [] }
  const service = offeredService(db, serviceId)
  if (!service) return { json: [] }
  // Without a staffId, the appointments of the whole shop count as busy; the null switches off the
  // staff condition in the query.
  const staffId = query.get('staffId') || null
  const busy = db
    .prepare<Busy>(
      `SELECT start_at, end_at FROM appointments
       WHERE status <> 'cancelled' AND start_at BETWEEN ? AND ? AND (? IS NULL OR staff_id = ?)`,
    )
    .all(`${date} 00:00:00`, `${date} 23:59:59`, staffId, staffId)
  return { json: freeSlots(date, numberOr(service.duration_minutes, 0), busy, clock.now()) }
}

function book({ db, clock }: Till, { client, body }: WebAsk): WebAnswer {
  if (typeof body.service_id !== 'string' || !body.service_id) return refuse(400, 'missing fields')
  const service = offeredService(db, body.service_id)
  if (!service) return refuse(400, 'service not bookable')
  const checked = validateBooking(body, numberOr(service.duration_minutes, 0), clock.now())
  if (!checked.ok) return refuse(400, checked.reason)
  // ok is taken out because the rest becomes the columns of the row.
  const { ok, ...booking } = checked

  // Looking for a clash and storing the row share one write, so that no other booking comes in
  // between.
  const done = db.write((tx) => {
    const id = idFor(tx, [
      client,
      service.id,
      booking.start_at,
      booking.customer_name,
      booking.customer_phone,
    ])
    // Two spans overlap when each starts before the other ends, so 10:00 to 10:30 doesn't block
    // 10:30. The guest's own row is left out by its id, which lets a repeated request update it.
    const taken = tx
      .prepare(
        "SELECT 1 FROM appointments WHERE status <> 'cancelled' AND id <> ? AND start_at < ? AND end_at > ?",
      )
      .get(id, booking.end_at, booking.start_at)
    if (taken) return null
    const first = { status: 'scheduled', source: 'online' }
    upsertRow(
      tx,
      'appointments',
      { ...booking, id, service_id: service.id, service_name: service.name },
      first,
    )
    return id
  })
  return done ? { json: { ok, id: done, end_at: booking.end_at } } : refuse(409, 'time conflict')
}

/** The same for whoever asks again because he got no answer: his own booking isn't in his way. */
function idFor(db: Db, guest: string[]): string {
  // JSON keeps the parts apart, so "ab", "c" and "a", "bc" give different ids.
  const id = createHash('sha256').update(JSON.stringify(guest)).digest('hex').slice(0, 32)
  // A cancelled row keeps its id and stays as it is; the new booking gets a random one.
  const isOver = db.prepare("SELECT 1 FROM appointments WHERE id = ? AND status = 'cancelled'").get(id)
  return isOver ? randomUUID() : id
}
