/*
 * Checks the conversions between instants, stored UTC texts and local time. The expected values
 * count on the Brussels zone, +01:00 in winter and +02:00 in summer, so the zone is set before the
 * tests and put back after them.
 */
import { afterAll, beforeAll, expect, test } from 'vitest'
import {
  clockTimeOf,
  isoStamp,
  localDateISO,
  localDayBounds,
  localStamp,
  readStamp,
  sqliteUtcToLocalDate,
  utcStamp,
  zonedRfc3339,
} from './time'

const zone = process.env.TZ
beforeAll(() => {
  process.env.TZ = 'Europe/Brussels'
})
afterAll(() => {
  // Assigning undefined to an environment variable would store the text "undefined", so a zone
  // that was unset has to be deleted.
  if (zone === undefined) delete process.env.TZ
  else process.env.TZ = zone
})

test('one moment, three texts', () => {
  const at = Date.UTC(2025, 5, 30, 22, 30, 5, 7)
  expect(utcStamp(at)).toBe('2025-06-30 22:30:05')
  expect(isoStamp(at)).toBe('2025-06-30T22:30:05.007Z')
  expect(localStamp(at)).toBe('2025-07-01 00:30:05')
  expect(localDateISO(new Date(at))).toBe('2025-07-01')
})

// A day that doesn't exist rolls over: month 13 becomes 2026-01-01, which no longer reads as the
// day asked for, so both ends are 9999 and the range is empty.
test.each([
  ['a summer day', '2025-07-01', 0, '2025-06-30 22:00:00', '2025-07-01 22:00:00'],
  ['the day with 23 hours', '2025-03-30', 0, '2025-03-29 23:00:00', '2025-03-30 22:00:00'],
  ['the last day of a year that changes at 5', '2025-12-31', 5, '2025-12-31 04:00:00', '2026-01-01 04:00:00'],
  ['a day that no calendar has', '2025-13-01', 0, '9999', '9999'],
  ['a text', 'today', 0, '9999', '9999'],
])('%s begins and ends in UTC', (_, day, hour, from, until) => {
  expect(localDayBounds(day, hour)).toEqual({ from, until })
})

// The stamp with month 99 fits the pattern but parses to no moment: it has no date, while its
// clock is cut from the text.
test.each([
  ['2025-06-30 22:30:00', '2025-07-01', '00:30'],
  ['2025-06-30T22:30', '2025-07-01', '00:30'],
  ['2025-06-30T23:30:00.123+02:00', '2025-06-30', '23:30'],
  ['2025-06-30T23:30:00+0200', '2025-06-30', '23:30'],
  ['2025-06-30', '2025-06-30', '02:00'],
  ['', '', ''],
  ['yesterday', '', ''],
  ['2025-99-99 12:34:56', '', '12:34'],
])('the stored stamp "%s" is the local date "%s" at "%s"', (stamp, date, clock) => {
  expect([sqliteUtcToLocalDate(stamp), clockTimeOf(stamp)]).toEqual([date, clock])
})

test('what a person typed without a zone is local time', () => {
  expect(readStamp('2025-06-01 18:00', 'local')).toBe(Date.UTC(2025, 5, 1, 16))
  expect(readStamp('2025-06-01 18:00')).toBe(Date.UTC(2025, 5, 1, 18))
})

// An unknown zone makes Intl throw, and the till's own zone answers, here Brussels.
test.each([
  ['2025-07-01T10:00:00.500Z', 'Europe/Brussels', '2025-07-01T12:00:00+02:00'],
  ['2025-01-15T10:00:00Z', 'Europe/Brussels', '2025-01-15T11:00:00+01:00'],
  ['2025-03-30T01:30:00Z', 'Europe/Brussels', '2025-03-30T03:30:00+02:00'],
  ['2025-07-01T10:00:00Z', 'America/St_Johns', '2025-07-01T07:30:00-02:30'],
  ['2025-07-01T18:30:00Z', 'Asia/Kolkata', '2025-07-02T00:00:00+05:30'],
  ['2025-07-01T10:00:00Z', 'Nowhere/Land', '2025-07-01T12:00:00+02:00'],
])('%s in %s is %s', (instant, timeZone, text) => {
  expect(zonedRfc3339(new Date(instant), timeZone)).toBe(text)
})
