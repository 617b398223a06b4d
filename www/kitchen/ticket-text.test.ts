/*
 * Pins down the ages of tickets and the short names of orders, at the edges where they change.
 */
import { beforeAll, expect, test } from 'vitest'
import { translator } from '../shell/i18n/translator'
import { additionNumber, ageLevel, ageText, kdsTicketAge, orderOfRef, shortRef } from './ticket-text'

// The expected "min" and "h" come from the translator, so the language has to be set first.
beforeAll(() => translator.changeLanguage('en'))

const MINUTE = 60_000

// In the second row 11:10+01:00 is 10:10 UTC, ten minutes after the order, and five more have
// passed since the answer: 15. The last row has no created_at and counts from firstSeen, a minute
// before receivedAt: 3 + 1 = 4.
test.each([
  ['the server alone counts', '2027-01-01 10:00:00', '2027-01-01 10:09:59', 0, 9 * MINUTE + 59_000],
  [
    'time goes on since its answer',
    '2027-01-01T10:00:00Z',
    '2027-01-01T11:10:00+01:00',
    5 * MINUTE,
    15 * MINUTE,
  ],
  [
    'a zone on one side only says nothing',
    '2027-01-01 10:00:00',
    '2027-01-01T10:20:00+01:00',
    0,
    20 * MINUTE,
  ],
  ['without the server, since the screen saw it', null, '2027-01-01 10:00:00', 3 * MINUTE, 4 * MINUTE],
])('the age of a ticket: %s', (_, created_at, serverTime, since, age) => {
  // Must not be 0, which kdsTicketAge takes for no answer.
  const receivedAt = 1_000_000_000
  const clocks = { serverTime, receivedAt, firstSeen: { a: receivedAt - MINUTE } }
  expect(kdsTicketAge({ id: 'a', created_at }, clocks, receivedAt + since)).toBe(age)
})

test('ages turn amber at ten and red at twenty minutes, and are written in hours from the first one', () => {
  expect([9.99, 10, 20].map(ageLevel)).toEqual(['normal', 'warning', 'urgent'])
  expect([59.9, 65].map((minutes) => ageText(minutes * MINUTE))).toEqual(['59 min', '1:05 h'])
})

test.each([
  ['9f-41c:bar#2', 'F41C', 2],
  ['9f-41c:bar', 'F41C', null],
  [null, '', null],
])('%s is called T-%s, addition %s', (local_ref, ref, addition) => {
  expect(shortRef(orderOfRef(local_ref))).toBe(ref)
  expect(additionNumber({ local_ref })).toBe(addition)
})
