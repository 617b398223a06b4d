/*
 * Runs the login store against a fake shell and a fake clock, then reads the result from the
 * store, the auth store and the shell's list of calls. Before each test the shell is reset, nobody
 * is logged in and no wait is in force; the one cashier has code 101 and PIN 1234. Tests type
 * through open() and replace single answers before or between keystrokes, so the moment an answer
 * arrives is part of what they check.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { shell } from '../shell/testing'
import { useAuthStore } from '../state/auth'
import { createLogin } from './login'

const anna = { id: 'a', name: 'Anna', role: 'waiter', color: '#F97316', is_supervisor: 0 }

/**
 * The pin-lock answer reads this variable when it is called, so a test can reassign it halfway and
 * the next probe sees the new value.
 */
let lock = { locked: false, wait: false, retry_after_s: 0 }

beforeEach(() => {
  vi.useFakeTimers()
  shell.reset()
  useAuthStore.setState({ currentStaff: null, isAuthenticated: false })
  lock = { locked: false, wait: false, retry_after_s: 0 }
  shell.answers = {
    'db:staff:find-by-code': (code: string) => (code === '101' ? anna : null),
    'db:staff:verify-code-pin': (_code: string, pin: string) => (pin === '1234' ? anna : null),
    'db:staff:pin-lock': () => lock,
    'db:staff:list': () => [{ ...anna, active: 1 }],
  }
})
afterEach(() => vi.useRealTimers())

/**
 * One millisecond lets answers that are ready at once run through, yet stays well below the second
 * for which a wrong PIN is shown.
 */
const settle = () => vi.advanceTimersByTimeAsync(1)

/**
 * Digits of one argument go in without a pause, and the store settles between arguments. With
 * '101', '1' the lookup is over before the PIN begins; with '99912' the last two digits arrive
 * while it is still running.
 */
async function open(...typed: string[]) {
  const login = createLogin()
  for (const digits of typed) {
    for (const digit of digits) login.getState().digit(digit)
    await settle()
  }
  return login
}

test('code, PIN, in; a fifth digit changes nothing', async () => {
  // The fourth digit starts the check and makes the store busy, so the 5 is dropped.
  await open('101', '12345')
  expect(useAuthStore.getState().currentStaff).toEqual(anna)
  expect(shell.called('db:staff:verify-code-pin')).toEqual([['101', '1234']])
  expect(shell.settings['pos.cashier_code']).toBe('101')
})

test('an unknown code says so and can be typed again; Enter looks a shorter one up', async () => {
  const login = await open('999')
  expect(login.getState()).toMatchObject({ step: 'code', code: '', error: 'login.invalid_code' })
  login.getState().digit('7')
  login.getState().enter()
  await settle()
  expect(shell.called('db:staff:find-by-code')).toEqual([['999'], ['7']])
})

// The rows follow the order in which the store asks: token, connection, then the answer of the
// sync.
test.each([
  ['not_connected', { hasPosToken: false, online: false }, {}],
  ['unreachable', { hasPosToken: true, online: false }, {}],
  ['unreachable', { hasPosToken: true, online: true }, { ok: false, reason: 'http_502' }],
  ['refused', { hasPosToken: true, online: true }, { ok: false, reason: 'http_401' }],
  ['no_staff', { hasPosToken: true, online: true }, { ok: true, applied: 0 }],
])('a till that knows nobody says why, whatever the code: %s', async (why, line, sync) => {
  shell.answers['net:info'] = () => line
  shell.answers['cloud:sync-master'] = () => sync
  // An inactive cashier counts as nobody, otherwise the error would be login.invalid_code in each
  // row.
  shell.answers['db:staff:list'] = () => [{ ...anna, active: 0 }]
  expect((await open('999')).getState().error).toBe(`login.${why}`)
})

test('code and PIN are typed in one go, however long the back office takes for the code', async () => {
  shell.answers['db:staff:find-by-code'] = (code: string) =>
    new Promise((found) => setTimeout(found, 200, code === '101' ? anna : null))
  // 999 starts the lookup and 12 goes to the PIN, then 10 fills it and the last 1 is dropped.
  // Since 999 is unknown, code and PIN are both emptied.
  const login = await open('99912', '101')
  await vi.advanceTimersByTimeAsync(200)
  expect(login.getState()).toMatchObject({ step: 'code', code: '', pin: '' })
  login.getState().digit('1')
  login.getState().digit('0')
  login.getState().digit('1')
  // The PIN grows to 129, shrinks to 12 and ends as 1234, all before the code is answered.
  for (const digit of '129') login.getState().digit(digit)
  login.getState().backspace()
  for (const digit of '34') login.getState().digit(digit)
  await vi.advanceTimersByTimeAsync(201)
  expect(useAuthStore.getState().currentStaff).toEqual(anna)
  expect(shell.called('db:staff:verify-code-pin')).toEqual([['101', '1234']])
})

test('a wrong PIN brings a wait, and after that nothing is wrong any more', async () => {
  const login = await open('101')
  // Set after the lookup has already probed, so the probe after the wrong PIN is the first to see
  // it.
  lock = { locked: false, wait: true, retry_after_s: 2 }
  for (const digit of '9999') login.getState().digit(digit)
  await settle()
  expect(login.getState()).toMatchObject({ pin: '9999', lock: { locked: false }, welcome: false })
  await vi.advanceTimersByTimeAsync(20_000)
  expect(login.getState()).toMatchObject({ pin: '', error: null, lock: null, busy: false })
  login.getState().digit('1')
  expect(login.getState()).toMatchObject({ pin: '1', error: null })
})

test('while the main process imposes a wait no digit is taken, from the first moment on', async () => {
  lock = { locked: false, wait: true, retry_after_s: 30 }
  const login = await open('101', '1')
  expect(login.getState()).toMatchObject({ step: 'pin', pin: '', lock: { locked: false } })
  lock = { locked: false, wait: false, retry_after_s: 0 }
  await vi.advanceTimersByTimeAsync(30_000)
  login.getState().digit('1')
  expect(login.getState()).toMatchObject({ pin: '1', lock: null })
})

test('a check that fails clears the PIN and says that it failed', async () => {
  shell.answers['db:staff:verify-code-pin'] = () => Promise.reject(new Error('down'))
  const login = await open('101', '1234')
  expect(login.getState()).toMatchObject({
    pin: '',
    error: 'login.check_failed',
    welcome: false,
    busy: false,
  })
})

test('unread notices come first', async () => {
  shell.answers['notifications:unread-for'] = () => [{ id: 'n', type: 'shift_created' }]
  const login = await open('101', '1234')
  expect(useAuthStore.getState().isAuthenticated).toBe(false)
  login.getState().acknowledge()
  // The nesting is calls, then arguments, then the list of ids.
  expect(shell.called('notifications:mark-read')).toEqual([[['n']]])
  expect(useAuthStore.getState().currentStaff).toEqual(anna)
})

test('somebody who went back is not logged in by a late answer', async () => {
  // Keeps the resolver, so that the answer can be given after the cashier has gone back.
  let answer = (_staff: unknown) => {}
  shell.answers['db:staff:verify-code-pin'] = () => new Promise((resolve) => (answer = resolve))
  const login = await open('101', '1234')
  login.getState().changeCashier()
  answer(anna)
  await settle()
  expect(useAuthStore.getState().isAuthenticated).toBe(false)
  expect(login.getState()).toMatchObject({ step: 'code', busy: false, welcome: false })
})
