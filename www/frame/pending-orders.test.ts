/*
 * Drives watchPendingOrders with a fake clock and a fake shell, and checks when it polls, when it
 * beeps and what count it leaves behind.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { shell } from '../shell/testing'
import { useConfigStore } from '../state/config'
import { usePendingOrders, watchPendingOrders } from './pending-orders'

beforeEach(() => {
  vi.useFakeTimers()
  shell.reset()
})
afterEach(() => vi.useRealTimers())

test('once the till is set up, more kiosk orders than before beep; a module that goes takes its count along', async () => {
  let count = 0
  const beep = vi.fn()
  // A negative count stands for an answer that failed.
  shell.answers['kiosk:pending'] = () => (count < 0 ? { ok: false } : { ok: true, count })
  const turnOn = (...flags: string[]) => useConfigStore.setState({ flags: new Set(flags) })
  turnOn('module.kiosk')
  useConfigStore.setState({ onboardingCompleted: false })
  const stop = watchPendingOrders(beep)
  expect(shell.called('kiosk:pending')).toEqual([])
  useConfigStore.setState({ onboardingCompleted: true })
  const beeps: number[] = []
  for (count of [0, 2, 2, 3, -1, 1]) {
    await vi.advanceTimersByTimeAsync(12_000)
    beeps.push(beep.mock.calls.length)
  }
  // Each poll is held against the last good count: 2 after 0 beeps, 3 after 2 beeps, the failed
  // one changes nothing, and 1 after 3 is fewer.
  expect(beeps).toEqual([0, 1, 1, 2, 2, 2])
  expect(usePendingOrders.getState()['/kiosk-orders']).toBe(1)
  // Another module must not restart the kiosk's watch: a fresh one would count from 0 and beep for
  // the 1.
  turnOn('module.kiosk', 'module.tables')
  await vi.advanceTimersByTimeAsync(1)
  expect(beep).toHaveBeenCalledTimes(2)
  turnOn('module.tables')
  await vi.advanceTimersByTimeAsync(24_000)
  expect(usePendingOrders.getState()['/kiosk-orders']).toBe(0)
  expect(shell.called('selforder:pending')).toEqual([])
  stop()
})
