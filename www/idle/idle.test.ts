/*
 * Plays whole scenarios of the idle watch on fake timers, and checks the reading of settings and
 * the glow of a logo as plain functions. open stores the settings, attaches a watch, waits for its
 * first refresh and adds state, which answers resting and isAuthenticated in that order. Time
 * passes only where a test advances it, so limits can be checked to the millisecond.
 */
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { shell } from '../shell/testing'
import { useAuthStore } from '../state/auth'
import { holdIdle } from '../state/idle-holds'
import { idleConfig } from './idle-config'
import { createIdleWatch } from './idle-watch'
import { glowColor } from './logo-card'

const MINUTE = 60_000

beforeEach(() => {
  vi.useFakeTimers()
  shell.reset()
  // The auth store outlives a test, and most scenarios end with a logout, so somebody is logged in
  // anew each time.
  useAuthStore.setState({ currentStaff: { id: 'a', name: 'Ada', role: 'waiter' }, isAuthenticated: true })
})
afterEach(() => vi.useRealTimers())

async function open(settings: Record<string, string> = {}) {
  // Has to come before attach, which starts reading the settings at once.
  Object.assign(shell.settings, settings)
  const idle = createIdleWatch()
  // Detaches the watch even when an assertion fails, so that its timer and listeners don't reach
  // the next test.
  onTestFinished(idle.attach())
  // No time passes, but the pending promises of refresh settle; only then are there a config and a
  // timer.
  await vi.advanceTimersByTimeAsync(0)
  return { ...idle, state: () => [idle.store.getState().resting, useAuthStore.getState().isAuthenticated] }
}

test('a till that nobody uses rests, and whoever left it is logged out', async () => {
  const { state, active, wake } = await open({ restaurant_name: 'Da Ada', onboarding_completed: '1' })
  await vi.advanceTimersByTimeAsync(MINUTE)
  // Starts the two minutes anew after one has passed, so the till rests at minute three and not at
  // two.
  active()
  await vi.advanceTimersByTimeAsync(2 * MINUTE - 1)
  expect(state()).toEqual([false, true])
  await vi.advanceTimersByTimeAsync(1)
  expect(state()).toEqual([true, false])
  // Without a logo the message has no logo_base64 at all, rather than a null.
  expect(shell.called('customer-display:update')[0]).toEqual([
    {
      veille: true,
      idle_media_type: 'logo',
      idle_media_base64: null,
      idle_gallery: [],
      idle_gallery_interval: 6,
      business_name: 'Da Ada',
    },
  ])
  wake()
  expect(state()).toEqual([false, false])
  expect(shell.called('customer-display:update').at(-1)).toEqual([{ veille: false }])
  // Waking arms the timer also when nobody is logged in, so the till rests again after the full
  // time.
  await vi.advanceTimersByTimeAsync(2 * MINUTE)
  expect(state()).toEqual([true, false])
})

test('the cashier stays when the shop wants it so', async () => {
  const { state } = await open({ 'pos.inactivity_logout': '0' })
  await vi.advanceTimersByTimeAsync(2 * MINUTE)
  expect(state()).toEqual([true, true])
})

test('what the back office changes counts at once, also on a till that never gets the focus', async () => {
  const { state } = await open({ 'pos.idle_enabled': '0' })
  await vi.advanceTimersByTimeAsync(10 * MINUTE)
  shell.settings['pos.idle_enabled'] = '1'
  // The config read at the start was switched off and set no timer; this event is what makes the
  // watch read again.
  shell.emit('settings:changed', ['pos.idle_enabled'])
  await vi.advanceTimersByTimeAsync(2 * MINUTE)
  expect(state()).toEqual([true, false])
})

test('a card payment keeps the till awake, and the full time begins after it', async () => {
  const { state } = await open()
  // The hold clears the timer that open left running, and none is set while it lasts.
  const release = holdIdle('payterm')
  await vi.advanceTimersByTimeAsync(60 * MINUTE)
  expect(state()).toEqual([false, true])
  release()
  await vi.advanceTimersByTimeAsync(2 * MINUTE - 1)
  expect(state()).toEqual([false, true])
  await vi.advanceTimersByTimeAsync(1)
  expect(state()).toEqual([true, false])
})

test('without a cashier the till rests at once, but not again while somebody types a code', async () => {
  const { state, wake, refresh } = await open()
  useAuthStore.getState().logout()
  expect(state()).toEqual([true, false])
  wake()
  // The config was enabled before as well, so nothing begins here, and an empty login alone
  // doesn't put the till to rest.
  await refresh()
  expect(state()).toEqual([false, false])
})

test('after a reset the first set-up is on screen, although nobody is logged in', async () => {
  const { state } = await open()
  useAuthStore.getState().logout()
  // The logout had put the till to rest; the hold wakes it at once, without a timer.
  const release = holdIdle('onboarding')
  expect(state()).toEqual([false, false])
  release()
})

test('a till whose idle screens are switched off never rests, and one that rests wakes up', async () => {
  const { state, refresh } = await open()
  await vi.advanceTimersByTimeAsync(2 * MINUTE)
  shell.settings['pos.idle_enabled'] = '0'
  // Wakes under the old config, which tells the customer's screen, then stores the new one and
  // clears the timer that waking had set.
  await refresh()
  expect(state()).toEqual([false, false])
  expect(shell.called('customer-display:update').at(-1)).toEqual([{ veille: false }])
  await vi.advanceTimersByTimeAsync(60 * MINUTE)
  expect(state()).toEqual([false, false])
})

// 99999 minutes would be 5,999,940,000 ms and are cut to the longest wait. In the last row the
// shop's name is passed over, because the set-up isn't marked as completed.
test.each([
  [{}, { timeoutMs: 120_000, galleryIntervalMs: 6000, brandName: 'ZoltPOS', mediaType: 'logo' }],
  [{ 'pos.inactivity_timeout_minutes': '0' }, { timeoutMs: 120_000 }],
  [{ 'pos.inactivity_timeout_minutes': '-3' }, { timeoutMs: 60_000 }],
  // More than a timer can wait must not log out at once.
  [{ 'pos.inactivity_timeout_minutes': '99999' }, { timeoutMs: 2_147_483_647 }],
  [{ 'pos.idle_gallery_interval': '1' }, { galleryIntervalMs: 2000 }],
  [{ 'pos.idle_gallery': '["a", " ", 3]' }, { gallery: ['a'] }],
  [{ restaurant_name: 'Da Ada', 'cloud.company_name': ' Ada srl ' }, { brandName: 'Ada srl' }],
])('settings %o', (settings, config) => expect(idleConfig(settings)).toMatchObject(config))

// In #336699 the brightest channel is 153 and is raised to 170, so 51, 102 and 153 become 57, 113
// and 170.
test.each([
  ['#336699', '#3971AA'],
  ['#808080', '#FFFFFF'],
  ['#000000', '#FFFFFF'],
  [null, '#1E7BF2'],
])('a logo of %s glows in %s', (colour, glow) => expect(glowColor(colour)).toBe(glow))
