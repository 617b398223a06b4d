/*
 * Checks the clock guard against a server time fixed in each test, with the till's clock and zone
 * passed in, so the machine's own settings don't matter except where `TZ` is left out. A skew
 * shows in `problem()` only after `refreshServerTime` has measured once.
 */
import { expect, test } from 'vitest'
import { createClockGuard } from './clock-guard'

const guard = (TZ: string, aheadMs: number) => {
  const server = Date.UTC(2027, 0, 4, 9)
  return createClockGuard({
    env: { TZ },
    now: () => server + aheadMs,
    serverDate: async () => new Date(server).toUTCString(),
  })
}

// In the right zone, 120 s is still within the limit and 150 s is beyond it.
test.each([
  ['Europe/Paris', 0, { reason: 'timezone', timeZone: 'Europe/Paris' }],
  ['Europe/Brussels', 120_000, null],
  ['Europe/Brussels', 150_000, { reason: 'clock', timeZone: 'Europe/Brussels', skewSeconds: 150 }],
])('a clock in %s that is %i ms ahead', async (zone, aheadMs, problem) => {
  const clock = guard(zone, aheadMs)
  await clock.refreshServerTime(false)
  expect(clock.problem()).toEqual(problem)
})

test('a clock that is put back counts at once, and is measured anew', async () => {
  const HOUR = 3_600_000
  const server = Date.UTC(2027, 0, 4, 9)
  let aheadMs = 3 * HOUR
  const clock = createClockGuard({
    env: { TZ: 'Europe/Brussels' },
    now: () => server + aheadMs,
    serverDate: async () => new Date(server).toUTCString(),
  })
  await clock.refreshServerTime(false)
  expect(clock.problem()).toMatchObject({ skewSeconds: 10_800 })
  // The clock is seen to fall by three hours, so the 10,800 s are taken off without asking the
  // server.
  aheadMs = 0
  expect(clock.problem()).toBeNull()
  aheadMs = -3 * HOUR
  expect(clock.problem()).toMatchObject({ skewSeconds: -10_800 })
  await clock.refreshServerTime(false)
  // A jump forward can't be told from time that passed, so only a new measurement clears the skew.
  aheadMs = 0
  await clock.refreshServerTime(false)
  expect(clock.problem()).toBeNull()
})

test('a clock that is put forward to the right time is believed after seconds, not a minute', async () => {
  const server = Date.UTC(2027, 0, 4, 9)
  // `passedMs` moves both clocks, `aheadMs` only the till's.
  let [aheadMs, passedMs] = [-3_600_000, 0]
  const clock = createClockGuard({
    env: { TZ: 'Europe/Brussels' },
    now: () => server + passedMs + aheadMs,
    serverDate: async () => new Date(server + passedMs).toUTCString(),
  })
  await clock.refreshServerTime(false)
  expect(clock.problem()).toMatchObject({ skewSeconds: -3600 })
  ;[aheadMs, passedMs] = [0, 5000]
  await clock.refreshServerTime(false)
  expect(clock.problem()).toBeNull()
})

test('without TZ the zone of the system counts', () => {
  const clock = createClockGuard({ env: {}, serverDate: async () => null })
  const zone = Intl.DateTimeFormat().resolvedOptions().timeZone
  // Nothing was measured, so the zone alone decides.
  expect(clock.problem()).toEqual(zone === 'Europe/Brussels' ? null : { reason: 'timezone', timeZone: zone })
})
