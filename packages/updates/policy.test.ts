/*
 * Checks the rules for when an update may be installed, with fixed times instead of the clock. The
 * window, the modes and the hold on critical updates are pure functions, so each table simply
 * lists inputs beside the expected answer.
 */
import { expect, test } from 'vitest'
import { criticalInstallHold, inWindow, parseHM, shouldApply } from './policy'

/**
 * Without an offset the text is read as local time, which is also what `inWindow` looks at, so the
 * till's time zone doesn't matter.
 */
const at = (time: string) => new Date(`2027-01-04T${time}:00`)

// From 22:00 to 02:00 is minute 1320 to 120: as the start is larger, either side is enough. 23:30
// is 1410 and inside, 02:01 is 121 and outside.
test.each([
  [
    '22:00',
    '02:00',
    { '22:00': true, '23:30': true, '00:00': true, '02:00': true, '02:01': false, '21:59': false },
  ],
  ['03:30', '03:30', { '03:30': true, '03:31': false }],
  // No time at all: the factory's window counts.
  [null, '24:00', { '03:29': false, '04:00': true, '04:01': false }],
])('the window from %s to %s, both ends included', (start, end, times) => {
  const inside = Object.keys(times).map((time) => [time, inWindow(at(time), { start, end })])
  expect(Object.fromEntries(inside)).toEqual(times)
})

test('a time of day has one or two digits for the hour and exists', () => {
  expect([' 7:05 ', '23:59', '24:00', '7:5', '', null].map(parseHM)).toEqual([
    425,
    1439,
    null,
    null,
    null,
    null,
  ])
})

test('when each mode installs', () => {
  // Nulls bring the default window from 03:30 to 04:00, so of the moments below only 03:45 lies in
  // it.
  const night = { start: null, end: null }
  const moments = [
    [true, '15:00'],
    [false, '15:00'],
    [false, '03:45'],
  ] as const
  const when = (mode: 'seamless' | 'night' | 'manual') =>
    moments.map(([idle, time]) => shouldApply(mode, idle, at(time), night))
  expect({ seamless: when('seamless'), night: when('night'), manual: when('manual') }).toEqual({
    seamless: [true, false, true],
    night: [false, false, true],
    manual: [false, false, false],
  })
})

test.each([
  ['nobody has answered', { decision: '' }, true],
  ['somebody put it off', { decision: 'later' }, true],
  ['it is planned for later', { decision: 'scheduled', dueAt: 2000 }, true],
  ['its time has come', { decision: 'scheduled', dueAt: 1000 }, false],
  ['somebody wants it now', { decision: 'now' }, false],
  ['the answer was for another version', { decision: 'now', decidedFor: '2.2.0' }, true],
  ['the till is new enough', { appVersion: '2.3.0' }, false],
  ['the version has four numbers', { appVersion: '2.2.9.1' }, false],
])('a critical update: %s', (_, answer, held) => {
  // The clock stands at 1000, so a `dueAt` of 2000 still holds the update and one of 1000 no
  // longer does.
  const asked = { critical: '2.3.0', appVersion: '2.2.9', decidedFor: '2.3.0', decision: '', dueAt: 0 }
  expect(criticalInstallHold({ ...asked, ...answer }, 1000)).toBe(held)
})
