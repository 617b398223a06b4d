/*
 * Checks small stores and helpers of the till: printer faults, critical updates, ticket numbers,
 * idle holds and the customer's display. The tests drive the stores through their own actions and
 * through answers, settings and events set on the test shell, then read the state back. Time is
 * faked before each test, so delays are crossed by advancing the clock. The stores are shared by
 * the whole file, so a later test can meet what an earlier one left.
 */
import { isBehindCritical } from '@zoltpos/pos-core/versions'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { translator } from '../shell/i18n/translator'
import { shell } from '../shell/testing'
import { criticalDueTime, criticalUpdateView, useCriticalUpdateStore } from './critical-update'
import { useDialogStore } from './dialogs'
import { anyIdleHold, hasPaymentTerminalHold, holdIdle, useIdleHoldStore } from './idle-holds'
import { type PrinterFault, subscribePrinterHealth, usePrinterHealthStore } from './printer-health'
import { nextTicketNumber } from './status-bar'

const { pushCustomerDisplay } = await import('../shell/customer-display')

beforeEach(() => {
  // Months count from 0, so this is 4 May 2026 at 21:00 local time, one hour before the 22:00 that
  // 'tonight' means.
  vi.useFakeTimers({ now: new Date(2026, 4, 4, 21) })
  shell.reset()
})
afterEach(() => vi.useRealTimers())

test('a fault is told once, again after it cleared, and not once the printer works', () => {
  const { apply, dismiss } = usePrinterHealthStore.getState()
  const told = () => usePrinterHealthStore.getState().queue.map(({ key, fault }) => `${key} ${fault}`)
  const printer = (key: string, fault: PrinterFault | null) => ({ key, fault })
  apply([printer('a', 'paper_end'), printer('b', 'offline')])
  expect(told()).toEqual(['a paper_end', 'b offline'])
  // The fault of a is already queued and isn't added twice, while the null for b takes its entry
  // out.
  apply([printer('a', 'paper_end'), printer('b', null)])
  expect(told()).toEqual(['a paper_end'])
  dismiss()
  // A dismissed fault stays quiet as long as it lasts. Only a null in between, as in the next
  // step, makes the same fault news again.
  apply([printer('a', 'paper_end')])
  expect(told()).toEqual([])
  apply([printer('a', null)])
  apply([printer('a', 'paper_end')])
  expect(told()).toEqual(['a paper_end'])
  // Another fault of the same printer takes the place of the queued one, so a printer has one
  // entry here.
  apply([printer('a', 'cover_open')])
  expect(told()).toEqual(['a cover_open'])
  apply('no list')
  expect(told()).toEqual([])
})

test('an old health list does not overwrite a newer event', async () => {
  let answer = (_list: unknown) => {}
  // Keeps the resolve function, so that the test decides when the first query is answered: after
  // the event.
  shell.answers['printer:health:get'] = () => new Promise((resolve) => (answer = resolve))
  subscribePrinterHealth()
  shell.emit('printer:health', [{ key: 'a', fault: null }])
  await vi.advanceTimersByTimeAsync(1)
  answer([{ key: 'a', fault: 'offline' }])
  await vi.advanceTimersByTimeAsync(1)
  expect(usePrinterHealthStore.getState().list).toEqual([{ key: 'a', fault: null }])
})

test('a critical version asks, can be put off, and asks again for the next one', async () => {
  const store = useCriticalUpdateStore
  const view = () => {
    const { current, critical, snoozed, scheduled, wanted, now } = store.getState()
    const behind = isBehindCritical(current, critical)
    return criticalUpdateView({ behind, snoozedUntil: snoozed, scheduledAt: scheduled, wanted, now })
  }
  // As text, 2.3.10 would sort before 2.3.9. The till counts as behind only if the parts are
  // compared as numbers.
  shell.answers['update:get-version'] = () => ({ version: '2.3.9' })
  shell.settings['update.critical_version'] = '2.3.10'
  await store.getState().load()
  expect(view()).toBe('full')
  store.getState().snooze()
  // One hour after the snooze the badge still stands. Three more hours and a millisecond make 4 h
  // and 1 ms, and the question is back.
  await vi.advanceTimersByTimeAsync(3600_000)
  await store.getState().load()
  expect(view()).toBe('badge')
  await vi.advanceTimersByTimeAsync(3 * 3600_000 + 1)
  await store.getState().load()
  expect(view()).toBe('full')
  store.getState().schedule('in_4h')
  await vi.advanceTimersByTimeAsync(1)
  // The schedule was made while 2.3.10 was critical. It must not silence a newer critical version,
  // so the full question returns.
  shell.settings['update.critical_version'] = '2.4.0'
  await store.getState().load()
  expect(view()).toBe('full')

  shell.answers['update:install-now'] = () => ({ ok: false, message: 'already_installing' })
  store.getState().installNow()
  await vi.advanceTimersByTimeAsync(1)
  expect(useDialogStore.getState().dialog).toMatchObject({
    kind: 'error',
    message: translator.t('update.install_err.already_installing'),
  })
  // Whoever is served isn't kept waiting by a question that has its answer, nor after the next look.
  await store.getState().load()
  expect(view()).toBe('badge')
})

test('tonight is 22:00, and tomorrow once that has passed', () => {
  const at = (hour: number) => new Date(criticalDueTime('tonight', new Date(2026, 4, 4, hour).getTime()))
  expect(at(21)).toEqual(new Date(2026, 4, 4, 22))
  expect(at(23)).toEqual(new Date(2026, 4, 5, 22))
})

// The 17 that was answered wins over the counter. An answer of 0 is below 1, so the trimmed
// counter 41 gives 42. With neither of them, the current 9 stays.
test.each([
  [{ number: 17 }, '41', null, 17],
  [{ number: 0 }, ' 41 ', null, 42],
  [null, '', 9, 9],
])('next ticket from %o and counter "%s"', (answer, counter, current, next) =>
  expect(nextTicketNumber(answer, counter, current)).toBe(next),
)

test('each hold ends once, and by itself', () => {
  const releases = [holdIdle('payterm'), holdIdle('payterm')]
  releases[0]!()
  // A second call of the same release must do nothing, or it would end the other payment terminal
  // hold too.
  releases[0]!()
  expect([anyIdleHold(), hasPaymentTerminalHold(useIdleHoldStore.getState().holds)]).toEqual([true, true])
  releases[1]!()
  expect(anyIdleHold()).toBe(false)
})

test("the customer's display hears everything, its copy in the cloud what a burst has made of it", async () => {
  pushCustomerDisplay({ veille: false })
  // Four pushes at the same instant reach the display one by one. The cloud gets nothing for 299
  // ms, then at 300 ms a single push with the fields merged: veille from the first, total from the
  // last.
  for (const total of [1, 2, 3]) pushCustomerDisplay({ total })
  await vi.advanceTimersByTimeAsync(299)
  expect(shell.called('customer-display:update')).toHaveLength(4)
  expect(shell.called('display:cloud-push')).toEqual([])
  await vi.advanceTimersByTimeAsync(1)
  expect(shell.called('display:cloud-push')).toEqual([[{ veille: false, total: 3 }]])
})

test.each([
  ['till_busy', 'info', 'Somebody is being served'],
  ['sha256_mismatch', 'error', 'corrupted'],
])('an update that answers "%s" is told as %s', async (message, kind, text) => {
  vi.useRealTimers()
  await translator.changeLanguage('en')
  // A dialog left by an earlier test or row would end the wait below at once, before the new
  // answer is told.
  useDialogStore.getState().cancel()
  shell.answers['update:install-now'] = () => ({ ok: false, message })
  useCriticalUpdateStore.getState().installNow()
  await vi.waitFor(() => expect(useDialogStore.getState().dialog).not.toBeNull())
  expect(useDialogStore.getState().dialog).toMatchObject({ kind, message: expect.stringContaining(text) })
})
