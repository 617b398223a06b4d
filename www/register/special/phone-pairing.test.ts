/*
 * Tests the pairing store without its dialog. The shell's channels are answered by fakes and the
 * clock is moved by hand, so expiry and late answers happen exactly when a test wants them.
 */
import '../../shell/testing'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { shell } from '../../shell/testing'
import { createPhonePairing } from './phone-pairing'

/**
 * The plain http URL makes this a code for the till's own network, whose host the store takes as
 * `address`.
 */
const local = (code: string, ip = '192.168.1.4') => ({
  code,
  url: `http://${ip}:8080`,
  expires_at: Date.now() + 60_000,
})

beforeEach(() => {
  shell.reset()
  shell.answers['phone:lan-candidates'] = () => ({ candidates: [], current: null })
  vi.useFakeTimers()
})
afterEach(() => vi.useRealTimers())

test('a code is renewed when it expires, on the chosen network when somebody asks, and withdrawn at the end', async () => {
  let made = 0
  shell.answers['phone:start-pairing'] = (ip?: string) => local(`c${++made}`, ip)
  const link = createPhonePairing().getState
  const close = link().open()
  await vi.waitFor(() => expect(link().pairing?.code).toBe('c1'))
  await link().start('10.0.0.4')
  await link().renew()
  expect([link().address, shell.called('phone:start-pairing').at(-1)]).toEqual(['10.0.0.4', ['10.0.0.4']])
  // The code lives 60,000 ms and the store waits 500 more. The codes so far came from `open`,
  // `start` and `renew`, so the timer brings c4.
  await vi.advanceTimersByTimeAsync(60_500)
  expect([link().pairing?.code, shell.called('phone:start-pairing').length]).toEqual(['c4', 4])
  close()
  // Long enough for another renewal, had closing left the timer running.
  await vi.advanceTimersByTimeAsync(120_000)
  expect([made, shell.called('phone:stop-pairing').length]).toEqual([4, 1])
})

test('an older code that comes late does not replace the newer one, which has withdrawn it', async () => {
  const answers = [] as ((pairing: object | null) => void)[]
  shell.answers['phone:start-pairing'] = () => new Promise((done) => answers.push(done))
  const link = createPhonePairing().getState
  const close = link().open()
  void link().start()
  await vi.waitFor(() => expect(answers).toHaveLength(2))
  // Answered in reverse order: the first request comes back last.
  answers[1]!(local('new'))
  answers[0]!(local('old'))
  await vi.advanceTimersByTimeAsync(0)
  expect(link().pairing?.code).toBe('new')
  close()
})

test('a phone that the till could not approve is not passed off as approved', async () => {
  shell.answers['phone:resolve-device'] = () => ({ ok: false })
  const link = createPhonePairing().getState
  await link().resolve('p', 'approve')
  expect(link().error).toBeTruthy()
})
