/*
 * Runs the recovery store against a faked shell and a faked clock, without drawing anything. Each
 * test sets what a channel answers, opens a store with or without a request, moves the time on and
 * compares the state or counts the calls. The waits sit just before and on the limits of the
 * polling and the relaunch.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { shell } from '../shell/testing'
import { createRecovery, recoveryErrorKey, recoveryReasonKey } from './recovery'

// The clock must be fake before a store is opened, as `attach` may set its interval at once.
beforeEach(() => {
  vi.useFakeTimers()
  shell.reset()
})
afterEach(() => vi.useRealTimers())

/**
 * `start` may be taken from the first state, because the store never replaces it. `shown` reads
 * the state afresh on each call.
 */
const open = (request: { code: string; expiresAt: string } | null = null) => {
  const { store, attach } = createRecovery({ request })
  const stop = attach()
  return { ...store.getState(), stop, shown: () => ({ ...store.getState(), start: undefined }) }
}

// Polls fall at 4000 and 8000 ms: the first finds the request pending, the second recovered. The
// relaunch follows 1500 ms later, at 9500.
test('a request that is open already goes on by itself, and the till and its page start again once', async () => {
  const reload = vi.fn()
  vi.stubGlobal('location', { reload })
  let status = 'pending'
  shell.answers['db-recovery:poll'] = () => ({ ok: true, status })
  const { shown } = open({ code: '483920', expiresAt: '' })
  expect(shown()).toMatchObject({ phase: 'waiting', code: '483920' })
  await vi.advanceTimersByTimeAsync(3999)
  expect(shell.called('db-recovery:poll')).toHaveLength(0)
  await vi.advanceTimersByTimeAsync(1)
  expect(shown()).toMatchObject({ phase: 'waiting', code: '483920' })
  status = 'recovered'
  await vi.advanceTimersByTimeAsync(4000)
  expect(shown().phase).toBe('recovered')
  await vi.advanceTimersByTimeAsync(1499)
  expect(shell.called('app:relaunch')).toHaveLength(0)
  // A minute would hold many more polls and relaunches if a timer were left running.
  await vi.advanceTimersByTimeAsync(60_000)
  expect(shell.called('app:relaunch')).toHaveLength(1)
  expect(reload).toHaveBeenCalledOnce()
  expect(shell.called('db-recovery:poll')).toHaveLength(2)
})

// The rows cover a known reason, an unknown one, success without a code, and no answer at all.
test.each([
  [{ ok: false, reason: 'too_many_requests' }, 'dbRecovery.err_too_many_requests'],
  [{ ok: false, reason: 'http_503' }, 'dbRecovery.err_generic'],
  [{ ok: true, code: '' }, 'dbRecovery.err_network_error'],
  [null, 'dbRecovery.err_network_error'],
])('a request answered with %o shows %s, and can be made again', async (answer, error) => {
  shell.answers['db-recovery:start'] = () => answer
  const { start, shown } = open()
  await start()
  expect(shown()).toMatchObject({ phase: 'error', code: null, error })
  shell.answers['db-recovery:start'] = () => ({ ok: true, code: '112233' })
  await start()
  expect(shown()).toMatchObject({ phase: 'waiting', code: '112233', error: null })
})

// The rejected poll counts as pending, so the interval goes on and the second poll brings the
// refusal.
test('a refused key ends the wait; a poll that fails does not', async () => {
  shell.answers['db-recovery:poll'] = () => Promise.reject(new Error('gone'))
  const { shown } = open({ code: '483920', expiresAt: '' })
  await vi.advanceTimersByTimeAsync(4000)
  expect(shown().phase).toBe('waiting')
  shell.answers['db-recovery:poll'] = () => ({ ok: false, status: 'key_rejected' })
  await vi.advanceTimersByTimeAsync(60_000)
  expect(shown()).toMatchObject({ phase: 'error', code: null, error: 'dbRecovery.err_key_rejected' })
  expect(shell.called('db-recovery:poll')).toHaveLength(2)
})

// `toString` exists on every plain object, so a lookup by property would find it; the search
// through the list doesn't.
test('what is not known has a text as well', () => {
  expect([recoveryErrorKey('toString'), recoveryReasonKey('odd')]).toEqual([
    'dbRecovery.err_generic',
    'dbRecovery.reason_unreadable',
  ])
})
