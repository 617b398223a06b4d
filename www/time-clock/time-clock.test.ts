/*
 * Checks the time clock without a screen: how worked time is counted and grouped by day, who stays
 * on the team list, and what a clock-in leaves behind for different answers. The stores are driven
 * directly, while `shell.answers` supplies the replies by channel name.
 */
import type { WorkPeriod } from '@zoltpos/pos-services/timeclock/periods'
import { beforeEach, expect, test } from 'vitest'
import { translator } from '../shell/i18n/translator'
import { shell } from '../shell/testing'
import { formatClockDuration, formatWorkedTime, netWorkedSeconds } from './durations'
import { groupByDay, workedToday } from './personal-clock'
import { askPin, forgetPunch, submitPin, usePunch } from './punch'
import { loadTeamClock, useTeamClock } from './team'

beforeEach(async () => {
  await translator.changeLanguage('en')
  shell.reset()
  forgetPunch()
})

/**
 * Months count from zero, so this is 4 January 2027 at 12:20 local time. A fixed moment keeps the
 * durations exact.
 */
const now = new Date(2027, 0, 4, 12, 20).getTime()
const local = (day: number, hour: number) => new Date(2027, 0, day, hour).toISOString()
/**
 * Unless overridden, a shift that began at 9:00 and still runs: 3 h 20 at `now`.
 */
const worked = (rest: Partial<WorkPeriod>) =>
  ({ clock_in: local(4, 9), clock_out: null, on_break_since: null, break_minutes: 0, ...rest }) as WorkPeriod

// 9:00 to 13:00 less 30 minutes gives 3h 30. A break running since 12:00 takes 20 minutes off 3 h
// 20. Zero hours less 30 minutes stops at zero instead of going negative.
test.each([
  ['a shift with a break', { clock_out: local(4, 13), break_minutes: 30 }, '3h 30'],
  ['one on a break', { on_break_since: local(4, 12) }, '3h 00'],
  ['a break longer than the shift', { clock_out: local(4, 9), break_minutes: 30 }, '0h 00'],
])('%s counts what was worked', (_, period, text) => {
  expect(formatWorkedTime(netWorkedSeconds(worked(period), now))).toBe(text)
})

test('a night shift belongs to the day on which it began', () => {
  // The second shift began at 22:00 the evening before and still runs, yet adds nothing to today's
  // 3h 20m.
  const entries = [worked({}), worked({ clock_in: local(3, 22) })]
  expect(formatClockDuration(workedToday(entries, now))).toBe('3h 20m')
  expect(groupByDay(entries).map((group) => group.day)).toEqual(['2027-01-04', '2027-01-03'])
})

test('who was struck off the staff list at work is shown until that has ended', async () => {
  const working = new Set(['bob'])
  shell.answers['db:staff:list'] = () => [
    { id: 'ada', name: 'Ada', active: 1 },
    { id: 'bob', name: 'Bob', active: 0 },
    { id: 'cem', name: 'Cem', active: 0 },
  ]
  // A session needs no more than `staff_id` here, since the store keys its open sessions by that.
  shell.answers['timeclock:current'] = (id: string) => (working.has(id) ? { staff_id: id } : null)
  const shown = () => useTeamClock.getState().staff.map(({ id }) => id)
  await loadTeamClock()
  expect(shown()).toEqual(['ada', 'bob'])
  working.clear()
  await loadTeamClock()
  expect(shown()).toEqual(['ada'])
})

// Each row pairs the answer with what the user is told. An error keeps the punch open for another
// try; a banner or a success ends it. The 300 seconds appear as 5 minutes.
test.each<[object, { error?: string; banner?: string }]>([
  [{ ok: false, reason: 'bad_pin' }, { error: 'Wrong PIN.' }],
  [
    { ok: false, reason: 'pin_locked', retry_after_s: 300 },
    { error: "Too many attempts: Ada's PIN is locked. Try again in 5 min." },
  ],
  [
    { ok: false, reason: 'not_clocked_in' },
    { error: 'The time-clock entry was not recorded. Please try again.' },
  ],
  [{ ok: false, reason: 'open_elsewhere', source: 'zoltbook' }, { banner: 'ZoltBook' }],
  [{ ok: true }, {}],
])('clocking in answered %o', async (answer, said) => {
  shell.answers['timeclock:clock-in'] = () => answer
  askPin({ staffId: 'ada', name: 'Ada', action: 'in' })
  let reloads = 0
  await submitPin(
    '1234',
    (source) => source,
    () => reloads++,
  )
  const { punch, error, banner, busy } = usePunch.getState()
  // `banner ?? undefined` lets a null banner match a row that names none.
  expect([error?.text, banner ?? undefined, !!punch]).toEqual([said.error, said.banner, !!said.error])
  expect([busy, reloads, shell.called('timeclock:clock-in')]).toEqual([
    false,
    1,
    [['ada', undefined, '1234']],
  ])
})
