/*
 * Runs closeDay against a faked shell: the answers table decides what a channel returns, and
 * called() shows what was asked of it. Questions and dialogs are answered through the stores, as a
 * cashier would on screen. Where a dialog is expected, closeDay is started without await, the
 * dialog is answered, and only then is its result awaited. The store, the screen and the shell are
 * shared, so they are set anew before each test.
 */
import '../../shell/testing'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { translator } from '../../shell/i18n/translator'
import { shell } from '../../shell/testing'
import { useAuthStore } from '../../state/auth'
import { useDialogStore } from '../../state/dialogs'
import { dialogData } from '../dialogs/open'
import { resetPosScreen } from '../screen'
import { closeDay } from './closures'

const fdm = { turnoverEventId: 't', userEventId: 'u', bookingDate: '2027-01-04', reportNo: 7 }
const question = () => useDialogStore.getState().dialog?.message
/**
 * Waits for the wanted text before it submits, so that the yes can't go to a different question or
 * come before there is one.
 */
const yes = async (text: string) => {
  await vi.waitFor(() => expect(question()).toContain(text))
  useDialogStore.getState().submit()
}
const closures = () => shell.called('closure:do').map(([ask]) => ask)

beforeEach(async () => {
  shell.reset()
  resetPosScreen()
  await translator.changeLanguage('en')
  useAuthStore.setState({ currentStaff: { id: 'ada', name: 'Ada', role: 'manager' }, isAuthenticated: true })
  shell.answers['closure:do'] = () => ({ ok: true, print_failed: false, fdm: null })
})
// A question left open would otherwise still be there for the next test to find.
afterEach(() => useDialogStore.getState().cancel())

test('an interim report is asked for at once; the end of the day only after a yes', async () => {
  expect(await closeDay('x')).toEqual({ ok: true, text: 'X report printed' })
  // Not awaited here: the promise settles only when the question is answered, so an await would
  // hang.
  const refused = closeDay('z')
  await vi.waitFor(() => expect(question()).toContain('end of day'))
  useDialogStore.getState().cancel()
  expect([await refused, closures()]).toEqual([
    null,
    [{ type: 'x', manual: true, staffId: 'ada', allowMissingTerminals: false }],
  ])
})

test('a closure without paper is done, and nobody is told to do it again', async () => {
  shell.answers['closure:do'] = () => ({ ok: true, print_failed: true, fdm: null })
  expect(await closeDay('x')).toMatchObject({ ok: false, text: expect.stringMatching('Do not run it again') })
})

test('in Belgium a silent terminal is asked for again, or left out on purpose', async () => {
  const silent = { terminalId: 'POS-2', label: 'Bar', status: 'missing', lastDataAt: null }
  shell.answers['fdm:terminals:check'] = () => ({ ok: true, main: true, terminals: [silent] })
  shell.answers['closure:do'] = () => ({ ok: true, print_failed: false, fdm })
  const choose = async (choice: 'retry' | 'force' | 'cancel') => {
    // Counted before the choice, so that "retry" can be proved by exactly one more check.
    const asked = shell.called('fdm:terminals:check').length
    const data = await vi.waitFor(() => {
      const open = dialogData('missingTerminals')
      expect(open?.terminals).toEqual([silent])
      return open!
    })
    // The callback is already held in data. Resetting after the choice could wipe the dialog that
    // a retry opens.
    resetPosScreen()
    data.onChoice(choice)
    if (choice === 'retry') {
      await vi.waitFor(() => expect(shell.called('fdm:terminals:check').length).toBe(asked + 1))
    }
  }
  const cancelled = closeDay('x')
  await choose('cancel')
  expect([await cancelled, closures()]).toEqual([null, []])

  const closing = closeDay('z')
  await yes('end of day')
  await choose('retry')
  await choose('force')
  expect(await closing).toEqual({ ok: true, text: 'Z closure printed' })
  expect(closures()).toMatchObject([{ type: 'z', allowMissingTerminals: true }])
  // closeDay doesn't wait for this offer, which is why its result could be checked before the
  // question is answered.
  await yes('combined')
  await vi.waitFor(() => expect(dialogData('establishmentReport')).toEqual({ date: '2027-01-04' }))
})

test.each([
  [{ fiscal_error: true, code: 'FDM_TERMINALS_MISSING' }, /^A terminal of this register/],
  [{ code: 'PAPER_OUT', message: 'Carta esaurita', reason: 'RT Z: Carta esaurita' }, /out of paper/],
  [
    { message: 'K3F connect failed', reason: 'RT Z: K3F connect failed' },
    /^The fiscal printer doesn't answer/,
  ],
])('what a fiscal device refuses is said in words: %j', async (refusal, text) => {
  shell.answers['closure:do'] = () => ({ ok: false, ...refusal })
  // A code or message goes before the reason, so the "RT Z:" texts in the table are not what is
  // shown.
  expect(await closeDay('x')).toEqual({ ok: false, text: expect.stringMatching(text) })
})
