/*
 * Pins down when a business day begins and when its automatic Z falls due. The tables build their
 * dates in the machine's own time zone; the last test switches to Brussels and compares the till's
 * day with the fiscal module's.
 */
import { businessDate } from '@zoltpos/fdm/periods'
import { openTestStore } from '@zoltpos/local-db/testing'
import { localDayBounds, utcStamp } from '@zoltpos/pos-core/time'
import { testTill } from '@zoltpos/till/testing'
import { expect, onTestFinished, test } from 'vitest'
import { autoDueAt } from './auto-day'
import { addDays, businessDay, dayBoundaryHour } from './business-day'

// A stored change hour counts only with the fiscal module on, and is kept within 0 and 12. With
// rt.enabled, 03:30 gives 3 + 30/60 = 3.5, but 04:30 is past the limit of 4 and gives 0.
test.each([
  [{}, 0],
  [{ 'fdm.day_change_hour': '6' }, 0],
  [{ 'fdm.sce_enabled': '1' }, 5],
  [{ 'fdm.sce_locked': '1', 'fdm.day_change_hour': '' }, 5],
  [{ 'fdm.sce_enabled': '1', 'fdm.day_change_hour': '15' }, 12],
  [{ 'fdm.sce_enabled': '1', 'fdm.day_change_hour': 'abc' }, 5],
  [{ 'fdm.sce_enabled': '1', 'fdm.day_change_hour': '-2' }, 0],
  [{ 'z_auto.time': '03:30' }, 0],
  [{ 'z_auto.time': '03:30', 'rt.enabled': '1' }, 3.5],
  [{ 'z_auto.time': '03:30', 'rt.enabled': '1', 'z_auto.enabled': '0' }, 0],
  [{ 'z_auto.time': '04:30', 'rt.enabled': '1' }, 0],
])('with %j the day changes at %i', (stored, hour) => {
  const { db, settings } = testTill(openTestStore())
  for (const [key, value] of Object.entries(stored)) settings.set(key, value)
  expect(dayBoundaryHour(db)).toBe(hour)
})

test.each([
  [new Date(2024, 2, 10, 23, 59, 59), 0, '2024-03-10'],
  [new Date(2024, 2, 11, 0, 0, 0), 0, '2024-03-11'],
  [new Date(2024, 2, 11, 4, 59), 5, '2024-03-10'],
  [new Date(2024, 2, 11, 5, 0), 5, '2024-03-11'],
  [new Date(2024, 0, 1, 2, 0), 5, '2023-12-31'],
])('%s belongs, with the change at %i, to %s', (at, hour, day) => expect(businessDay(at, hour)).toBe(day))

// With the change at 0, 04:00 still means the 11th and 04:01 the 10th. 7:30 lacks a digit, so the
// last minute is taken.
test.each([
  [0, '23:59', new Date(2024, 2, 10, 23, 59)],
  [5, '02:00', new Date(2024, 2, 11, 2, 0)],
  [0, '04:00', new Date(2024, 2, 11, 4, 0)],
  [0, '04:01', new Date(2024, 2, 10, 4, 1)],
  [0, '7:30', new Date(2024, 2, 10, 23, 59)],
  [5, '23:59', new Date(2024, 2, 11, 4, 59)],
  [5, '23:58', new Date(2024, 2, 10, 23, 58)],
])('the 10th, changing at %i and set to %s, closes at %s', (hour, time, at) => {
  expect(new Date(autoDueAt('2024-03-10', { time }, hour))).toEqual(at)
})

test('in the nights when clocks change, till and fiscal module begin the day at the same moment', () => {
  const zone = process.env.TZ
  process.env.TZ = 'Europe/Brussels'
  onTestFinished(() => {
    // Assigning undefined would store the text 'undefined' as the zone.
    if (zone === undefined) delete process.env.TZ
    else process.env.TZ = zone
  })
  const app = { clockProblem: () => null }
  for (const night of [Date.UTC(2026, 2, 29), Date.UTC(2026, 9, 25), Date.UTC(2026, 5, 1)]) {
    // Eight hours from midnight UTC take in the change on each date: five hours after local
    // midnight the clock shows 06:00 in March, 04:00 in October and 05:00 in June.
    for (let minute = 0; minute < 8 * 60; minute += 15) {
      const at = night + minute * 60_000
      const day = businessDate({ app } as never, { dayChangeHour: 5 }, at)
      const { from, until } = localDayBounds(day, 5)
      expect([businessDay(at, 5), from <= utcStamp(at) && utcStamp(at) < until]).toEqual([day, true])
    }
    // An Italian night's Z ends the day that the lists end.
    const evening = businessDay(night, 3)
    // The time equals the change hour, so the day's end is returned instead of 03:00 on the wall:
    // 04:00 in March, 02:00 in October.
    const dueAt = autoDueAt(evening, { time: '03:00' }, 3)
    expect([businessDay(dueAt - 1, 3), businessDay(dueAt, 3)]).toEqual([evening, addDays(evening, 1)])
  }
})
