import { beforeEach, expect, onTestFinished, test } from 'vitest'
import { shell } from '../shell/testing'

import { useAuthStore } from './auth'
import { uiAlert, uiConfirm, uiPrompt, useDialogStore } from './dialogs'
import { cancelQuestionsAtLogout } from './open-questions'
import { probePinLock, requireSupervisor, requireSupervisorAlways, useSupervisorStore } from './supervisor'
import { requireVoidReason, useVoidReasonStore } from './void-reasons'

const signIn = (role: string) =>
  useAuthStore.setState({ currentStaff: { id: 'a', name: 'Anna', role }, isAuthenticated: true })

// A waiter is the starting point because a manager is not asked for approval, as the table below
// shows.
beforeEach(() => {
  shell.reset()
  signIn('waiter')
})

test('each kind of dialog answers in its own way', async () => {
  const dialogs = useDialogStore.getState()
  const confirmed = uiConfirm('Sure?')
  // No wait is needed before this: uiConfirm puts its dialog in the store before it returns. The
  // actions taken from the state earlier still work, since they read the current dialog when
  // called.
  dialogs.submit()
  expect(await confirmed).toBe(true)
  const prompted = uiPrompt({ message: 'Name?', initial: 'A' })
  dialogs.setValue('')
  dialogs.submit()
  // Emptying the field and submitting is an answer, '', and not the null of a cancelled prompt.
  expect(await prompted).toBe('')
  const cancelled = uiPrompt({ message: 'Name?' })
  dialogs.cancel()
  expect(await cancelled).toBeNull()
})

test('a dialog that a newer one displaces is answered as cancelled', async () => {
  const first = uiConfirm('Sure?')
  const second = uiAlert('Done')
  expect(await first).toBe(false)
  expect(useDialogStore.getState().dialog?.message).toBe('Done')
  useDialogStore.getState().submit()
  expect(await second).toBeUndefined()
})

// Without settings a waiter needs approval for a refund but not for a discount. An empty list
// lifts that, yet quitting is still asked for, as it goes through requireSupervisorAlways. A local
// list that is not valid JSON gives way to the one from the cloud.
test.each([
  { role: 'manager', settings: {}, asked: [] },
  { role: 'waiter', settings: {}, asked: ['refund', 'quit_app'] },
  { role: 'waiter', settings: { 'supervisor.actions': '[]' }, asked: ['quit_app'] },
  {
    role: 'waiter',
    settings: { 'supervisor.actions': '{', 'cloud.supervisor.actions': '["discount"]' },
    asked: ['discount', 'quit_app'],
  },
])('a $role with $settings is asked for $asked', async ({ role, settings, asked }) => {
  signIn(role)
  Object.assign(shell.settings, settings)
  const opened: string[] = []
  // Notes the request and cancels it at once; without that the awaits below would never end.
  const stop = useSupervisorStore.subscribe(({ pending, cancel }) => {
    if (!pending) return
    opened.push(pending.action)
    cancel()
  })
  await requireSupervisor('refund')
  await requireSupervisor('discount')
  await requireSupervisorAlways('quit_app')
  stop()
  expect(opened).toEqual(asked)
})

test('a refused supervisor may try again; a displaced request is refused', async () => {
  const { requireVerified, submit } = useSupervisorStore.getState()
  const displaced = requireVerified('price_override', async () => true)
  const quitting = requireSupervisorAlways('quit_app')
  expect(await displaced).toBe(false)

  // Answers to the exact strings '100' and '1234', so the accepted ' 100 ' and '1234 ' below prove
  // that submit trims both.
  shell.answers['db:staff:verify-supervisor'] = (code: string, pin: string) =>
    code === '100' && pin === '1234' ? { id: 's' } : null
  // A wrong PIN leaves the request open, which is why the next submit can still settle it.
  expect(await submit('100', '9999')).toBe(false)
  expect(await submit(' 100 ', '1234 ')).toBe(true)
  expect(await quitting).toBe(true)
  // Correct details are refused too when no request is waiting for them.
  expect(await submit('100', '1234')).toBe(false)
})

test.each([
  ['a logout', () => useAuthStore.getState().logout()],
  ['the next cashier', () => useAuthStore.getState().login({ id: 'b', name: 'Ben', role: 'manager' })],
])('%s settles every open question as cancelled, also one that was about to open', async (_, end) => {
  // The call starts the watching right away; what it returns is run as the clean-up when the test
  // ends.
  onTestFinished(cancelQuestionsAtLogout())
  const open = [
    uiConfirm('Sure?'),
    requireSupervisorAlways('quit_app'),
    requireVoidReason(50, 'Soup', true).then(({ proceed }) => proceed),
  ]
  // Gives the questions that open after an asynchronous step time to appear. The two started below
  // get no such pause, so the session ends before they open.
  await new Promise((resolve) => setTimeout(resolve))
  const coming = [requireSupervisor('refund'), requireVoidReason(50, 'Soup', true)]
  end()
  expect(await Promise.all(open)).toEqual([false, false, false])
  expect(await Promise.all(coming)).toEqual([false, { proceed: false }])
  expect([useSupervisorStore.getState().pending, useVoidReasonStore.getState().pending]).toEqual([null, null])
})

test('the lock of a cashier code, when it has one', async () => {
  shell.answers['db:staff:pin-lock'] = () => ({ locked: false, wait: true, retry_after_s: 12 })
  // The wait counts even though locked is false. With nothing to wait for, or when the lookup
  // fails, the answer is null, so a failing lookup does not hold up the sign-in.
  expect(await probePinLock(' 100 ')).toEqual({ locked: false, retryAfterS: 12 })
  shell.answers['db:staff:pin-lock'] = () => ({ locked: false, wait: false, retry_after_s: 0 })
  expect(await probePinLock('100')).toBeNull()
  shell.answers['db:staff:pin-lock'] = () => Promise.reject(new Error('down'))
  expect(await probePinLock('100')).toBeNull()
})

// Without a configuration the question starts at 10, that amount included: 9.99 passes and 10
// asks. Switching it off does not cover an item already sent to the kitchen. A threshold may be
// text, '25', and 0 asks even at 0.50.
test.each([
  { config: null, amount: 9.99, sent: false, asks: false },
  { config: null, amount: 10, sent: false, asks: true },
  { config: { enabled: false }, amount: 50, sent: false, asks: false },
  { config: { enabled: false }, amount: 1, sent: true, asks: true },
  { config: { threshold: '25' }, amount: 20, sent: false, asks: false },
  { config: { threshold: 0 }, amount: 0.5, sent: false, asks: true },
])('removing $amount, sent: $sent, with $config asks: $asks', async ({ config, amount, sent, asks }) => {
  if (config) shell.settings['cancellation.config'] = JSON.stringify(config)
  const answer = requireVoidReason(amount, 'Soup', sent)
  await new Promise((resolve) => setTimeout(resolve))
  expect(useVoidReasonStore.getState().pending !== null).toBe(asks)
  // Where no question was opened this changes nothing, and the answer carries no reason.
  useVoidReasonStore.getState().submit('Client', true)
  expect(await answer).toEqual(
    asks ? { proceed: true, reason: 'Client', kitchenReturn: true } : { proceed: true },
  )
})
