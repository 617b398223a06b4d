/*
 * Checks the booking feature from its pure rules up to the routes. Validation, free times,
 * language choice and page rendering are called directly with a fixed now. The last test runs the
 * booking route on a test store, and its steps build on each other: the rows and the request
 * counts left by one call decide the answer to the next, so their order matters.
 */
import { openTestStore } from '@zoltpos/local-db/testing'
import type { Fields } from '@zoltpos/pos-core/fields'
import { handClock } from '@zoltpos/runtime/clock'
import { testTill } from '@zoltpos/till/testing'
import { expect, test } from 'vitest'
import type { WebAsk } from '../web/routes'
import { pickBookingLang } from './language'
import { renderBookingPage } from './page'
import { bookingRoutes } from './routes'
import { freeSlots, validateBooking } from './rules'

/**
 * Months count from 0, so this is 10 March 2027, 12:00 local time.
 */
const NOW = new Date(2027, 2, 10, 12, 0).getTime()
const GUEST = {
  customer_name: ' Ann ',
  customer_phone: '+32 (0)2/555.12.12',
  start_at: '2027-03-12 10:00:00',
}

// Each row changes one thing about a booking that would pass, because validateBooking reports just
// the first rule that fails.
test.each<[string, Fields, number, string]>([
  ['every quarter of an hour', { start_at: '2027-03-12 10:07:00' }, 30, 'outside_hours'],
  ['to the minute', { start_at: '2027-03-12 10:00:30' }, 30, 'bad_start'],
  ['on a day that exists', { start_at: '2027-02-30 10:00:00' }, 30, 'bad_start'],
  ['until the shop closes', { start_at: '2027-03-12 21:45:00' }, 30, 'outside_hours'],
  ['not for right now', { start_at: '2027-03-10 12:00:00' }, 30, 'in_past'],
  ['at most 60 days ahead', { start_at: '2027-05-10 12:15:00' }, 30, 'too_far'],
  ['a service that fits into a day', {}, 900, 'bad_service'],
  ['with a name', { customer_name: ' ' }, 30, 'missing_name'],
  ['with a number that can be called', { customer_phone: '+32 555 CALL' }, 30, 'bad_phone'],
  ['with an address that can be written to', { customer_email: 'ann@example' }, 30, 'bad_email'],
])('a guest books %s', (_, changes, minutes, reason) => {
  expect(validateBooking({ ...GUEST, ...changes }, minutes, NOW)).toEqual({ ok: false, reason })
})

test('a booking says when it ends, and nothing that was left out', () => {
  expect(validateBooking({ ...GUEST, notes: '' }, 45, NOW)).toMatchObject({
    ok: true,
    end_at: '2027-03-12 10:45:00',
    customer_name: 'Ann',
    customer_email: null,
    notes: null,
  })
})

test('free times leave out what is booked and what has passed', () => {
  const times = (slots: string[]) => slots.map((slot) => slot.slice(11, 16))
  const busy = [{ start_at: '2027-03-12 10:00:00', end_at: '2027-03-12 11:00:00' }]
  const all = times(freeSlots('2027-03-12', 30, [], NOW))
  // Quarter hours from 08:00 to 21:30 make 13.5 × 4 + 1 = 55 starts; a service of 30 minutes from
  // 21:30 ends exactly at closing time.
  expect([all.length, all[0], all.at(-1)]).toEqual([55, '08:00', '21:30'])
  const free = times(freeSlots('2027-03-12', 30, busy, NOW))
  // 09:45 would run until 10:15 and into the booking. 09:30 ends as it begins and 11:00 starts as
  // it ends, so both stay free.
  expect(all.filter((time) => !free.includes(time))).toEqual(['09:45', '10:00', '10:15', '10:30', '10:45'])
  expect(times(freeSlots('2027-03-10', 30, [], NOW))[0]).toBe('12:00')
})

test.each([
  ['de-DE, de;q=0.9, it;q=0.8, en;q=0.7', 'fr', 'it'],
  ['nl-BE', 'fr', 'nl'],
  ['fr;q=0, *', 'it_IT', 'it'],
  [undefined, 'de', 'en'],
])('a browser that asks for %s in a till set to %s gets %s', (accepted, app, expected) => {
  expect(pickBookingLang(accepted, app)).toBe(expected)
})

test('the name of a shop is text, whatever it contains', () => {
  const page = renderBookingPage('</script><b>"Chez" & co', 'fr')
  expect(page).toContain('<h1>&#60;/script&#62;&#60;b&#62;&#34;Chez&#34; &#38; co</h1>')
})

test('two guests who want the same time get one booking, and a hasty one has to wait', async () => {
  const till = testTill(openTestStore(), { clock: handClock(NOW) })
  till.db.write((tx) =>
    tx
      .prepare(
        "INSERT INTO services (id, name, duration_minutes, price, color) VALUES ('cut', 'Cut', 30, 25, '#fff')",
      )
      .run(),
  )
  const routes = bookingRoutes(till)
  const ask = async (client: string, body: Fields = { ...GUEST, service_id: 'cut' }) => {
    const answer = await routes['POST /api/book']!.answer({ client, body } as WebAsk)
    // An answer without a status counts as 200, and a successful one has no reason.
    return [answer.status ?? 200, 'json' in answer && (answer.json as Fields).reason]
  }
  expect(await ask('10.0.0.1')).toEqual([200, undefined])
  // He heard no answer, and writes a note when he asks again.
  expect(await ask('10.0.0.1', { ...GUEST, service_id: 'cut', notes: 'short' })).toEqual([200, undefined])
  // Notes are no part of the derived id, so the second request updated the first row.
  expect(till.db.prepare('SELECT customer_name, notes FROM appointments').all()).toEqual([
    { customer_name: 'Ann', notes: 'short' },
  ])
  // The client address is part of the id, so Ann's row counts as somebody else's here.
  expect(await ask('10.0.0.2')).toEqual([409, 'time conflict'])
  expect(await ask('10.0.0.2', { service_id: 'gone' })).toEqual([400, 'service not bookable'])
  // Two requests came from this address already; these three make five, the limit, and refused
  // ones count too.
  for (let tries = 2; tries < 5; tries++) await ask('10.0.0.2')
  expect(await ask('10.0.0.2')).toEqual([429, 'too_many_requests'])

  // A cancelled appointment gives its time back.
  till.db.write((tx) => tx.prepare("UPDATE appointments SET status = 'cancelled'").run())
  // The cancelled row holds the derived id, so this booking gets a new one.
  expect(await ask('10.0.0.1')).toEqual([200, undefined])
  expect(await ask('10.0.0.3')).toEqual([409, 'time conflict'])
})
