/*
 * Checks the display's state from the bridge that delivers patches to the small text helpers. The
 * store belongs to the module and keeps its content between tests, so the timer test sets the mode
 * it needs at each step.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { createBridge } from '../shell/bridge'
import { withLastDisplay } from '../shell/last-display'
import { shell } from '../shell/testing'
import { brandInitials, followSale, quantityText, useShown } from './display-state'

// Puts the real clock back even when a test fails halfway.
afterEach(() => vi.useRealTimers())

test('a display that is drawn late shows the whole sale', () => {
  const bridge = withLastDisplay(createBridge({ base: 'http://till', token: '' }))
  const say = (patch: object) => bridge.receive('customer-display:state', [patch])
  say({ mode: 'cart', total: 5, cart: ['Soup'] })
  say({ total: 7 })
  // Listening begins only after two patches have passed. The first thing heard is both of them
  // merged, with the total 7 over the 5, and the next patch then arrives as it was sent.
  const heard: unknown[] = []
  bridge.on('customer-display:state', (patch) => heard.push(patch))
  say({ total: 9 })
  expect(heard).toEqual([{ mode: 'cart', total: 7, cart: ['Soup'] }, { total: 9 }])
})

test('thanks make room after six seconds, unless the next sale has begun', () => {
  vi.useFakeTimers()
  const leave = followSale()
  const say = (patch: object) => shell.emit('customer-display:state', patch)
  say({ mode: 'thanks', total: 5 })
  vi.advanceTimersByTime(3_000)
  // The mode does not change here, so the first timer runs on: 3 seconds before and 3 after make
  // the six.
  say({ mode: 'thanks' })
  vi.advanceTimersByTime(3_000)
  expect(useShown.getState()).toMatchObject({ mode: 'idle', total: 0 })
  say({ mode: 'thanks' })
  // Leaving the thanks clears the timer; otherwise the 9 seconds that follow would reset this sale
  // to idle.
  say({ mode: 'cart', total: 8 })
  vi.advanceTimersByTime(9_000)
  expect(useShown.getState()).toMatchObject({ mode: 'cart', total: 8 })
  leave()
})

test('names become two letters, and weights keep their decimals', () => {
  expect(['Zia Maria Bar', 'mezzaluna', ' '].map(brandInitials)).toEqual(['ZM', 'ME', 'Z'])
  // Anything below 1 takes the two decimals, so -1 does as well, while 2 stays whole.
  expect([2, 0.5, -1].map(quantityText)).toEqual(['2 ×', '0,50 ×', '-1,00 ×'])
})
