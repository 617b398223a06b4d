/*
 * Runs the receipt store against a faked shell: a test sets the shell's answers, opens a store for
 * one kind of customer, calls its actions, then compares the state with the calls that reached the
 * shell. Time is faked too, so the polling for a link goes on when a test advances the clock. The
 * codes handed to the customer are collected in one shared list, which is emptied before each test
 * along with the shell.
 */
import '../../shell/testing'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { translator } from '../../shell/i18n/translator'
import { shell } from '../../shell/testing'
import { useDialogStore } from '../../state/dialogs'
import { createReceiptActions } from './receipt-actions'

/**
 * The store looks at the source: a cloud link is taken at once, a lan link when the wait for the
 * upload is over.
 */
const lan = { url: 'http://till/r1.pdf', qr: 'data:lan', source: 'lan' }
const cloud = { url: 'https://shop/r1', qr: 'data:cloud', source: 'cloud' }
const shown: string[] = []

/**
 * Opens the store straight away, as the dialog would, and hands back its state getter and the
 * function that ends the waiting. What a test passes is spread last, so it wins over the customer
 * without preference or address.
 */
function open(customer: { receipt_pref?: string; email?: string; language?: string } = {}) {
  const { getState } = createReceiptActions({
    id: 'r1',
    customer: { receipt_pref: null, email: null, language: 'fr', ...customer } as never,
    onQr: (qr) => shown.push(qr),
  })
  const end = getState().open()
  return { now: getState, end }
}

beforeEach(async () => {
  // Fakes Date.now() as well as setTimeout, so the deadline and the retries of the link run on the
  // same clock.
  vi.useFakeTimers()
  shell.reset()
  shown.length = 0
  shell.answers = {
    'print:receipt': () => ({ ok: true }),
    'cloud:online-status': () => true,
    'pdf:receipt': () => lan,
  }
  await translator.changeLanguage('en')
})
afterEach(() => vi.useRealTimers())

/**
 * The async variant also lets pending promises run, so even 1 ms is enough for a faked answer to
 * reach the state.
 */
const settle = (ms = 1) => vi.advanceTimersByTimeAsync(ms)

test('paper and code for a customer who always wants both: one paper, and the link once it is everywhere', async () => {
  const { now, end } = open({ receipt_pref: 'paper,digital' })
  // Ending and opening again must not print twice: the second open() only takes up the view, and
  // with it the search for the link.
  end()
  now().open()
  // The link is asked for at 0, 600 and 1200 ms. All three answers are the till's own and the 6000
  // ms aren't over, so there is no link yet. The try at 1800 ms gets the cloud's.
  await settle(1500)
  expect(now()).toMatchObject({ view: 'both', printed: true, link: null, linkLoading: true })
  shell.answers['pdf:receipt'] = () => cloud
  await settle(600)
  expect(now()).toMatchObject({ link: cloud, linkLoading: false })
  // Going back and forth neither prints a second paper nor hands out the code again, since both
  // are already there.
  now().choose('paper')
  now().choose('both')
  await settle()
  expect([shell.called('print:receipt'), shown]).toEqual([[['r1']], ['data:cloud']])
})

test.each([
  ['six seconds online', true, 6000],
  ['not at all offline', false, 1],
])("the till's own link waits for the upload: %s", async (_, online, ms) => {
  // Online, the tries fall on multiples of 600 ms, and the one at 6000 is the first at the
  // deadline. Offline, the deadline is the start itself, so the first answer is taken.
  shell.answers['cloud:online-status'] = () => online
  const { now } = open()
  expect(now().view).toBeNull()
  now().choose('qr')
  await settle(ms - 1)
  if (online) expect(now().link).toBeNull()
  await settle(600)
  expect([now().link, shown]).toEqual([lan, ['data:lan']])
})

test('whoever leaves the code stops waiting for it', async () => {
  const { now } = open()
  now().choose('qr')
  // Two tries have been made by now, at 0 and at 600 ms. The loop is asleep when the cashier turns
  // to the e-mail, and finds itself outdated on waking.
  await settle(700)
  now().choose('email')
  const asked = shell.called('pdf:receipt').length
  await settle(5000)
  expect([shell.called('pdf:receipt').length, now().linkLoading, shown]).toEqual([asked, false, []])
  // A failed request ends the search without a retry, but must also end the loading state, or no
  // later choice of the code could start a new one.
  shell.answers['pdf:receipt'] = () => Promise.reject(new Error('gone'))
  vi.spyOn(console, 'error').mockImplementation(() => {})
  now().choose('qr')
  await settle()
  expect([now().link, now().linkLoading]).toEqual([null, false])
})

test('by e-mail, for somebody without an address: the cashier is asked', async () => {
  // Paper was wanted as well, yet nothing is printed before the cashier has chosen: one wish that
  // can't be met holds back the rest.
  const { now } = open({ receipt_pref: 'email,paper' })
  await settle()
  expect([now().view, shell.called('print:receipt')]).toEqual([null, []])
})

test('a printer without paper can be tried again', async () => {
  shell.answers['print:receipt'] = () => ({ ok: false, reason: 'paper_end' })
  const { now } = open({ receipt_pref: 'paper' })
  await settle()
  expect(now()).toMatchObject({
    view: 'paper',
    printed: false,
    printFault: expect.stringContaining('out of paper'),
    printing: false,
  })
  shell.answers['print:receipt'] = () => ({ ok: true })
  // print() may be called again after a fault. It clears the old fault first, so a success leaves
  // no message behind.
  await now().print()
  expect(now()).toMatchObject({ printed: true, unconfirmed: false, printFault: null, message: null })
  // An unconfirmed print still counts as printed; the flag merely says that the printer didn't
  // vouch for it.
  shell.answers['print:receipt'] = () => ({ ok: true, unconfirmed: true })
  await now().print()
  expect(now()).toMatchObject({ printed: true, unconfirmed: true })
})

test('what became of an e-mail', async () => {
  const { now } = open({ email: 'ana@shop', receipt_pref: 'email' })
  // The address is checked before anything is awaited, so the message is there right after open().
  // 'ana@shop' fails because nothing with a dot follows the @.
  expect(now()).toMatchObject({ view: 'email', message: { text: 'Invalid email' } })
  now().typeEmail(' ana@shop.example ')
  const answers: [unknown, string][] = [
    [{ ok: true, delivered: true, pdf_attached: true }, 'Receipt sent to ana@shop.example with PDF'],
    [{ ok: true, delivered: true, pdf_attached: false }, 'no PDF'],
    [{ ok: true, queued: true, delivered: false }, 'queued for ana@shop.example'],
    [{ ok: false, reason: 'rate_limited' }, 'Too many emails'],
    [{ ok: false, reason: 'not_activated' }, 'not (or no longer) linked'],
    [{ ok: false, reason: 'odd' }, 'Failed: odd'],
    [null, 'restart the till'],
  ]
  // The same address is sent again each time: send() itself doesn't refuse a repeat, finish()
  // does.
  for (const [answer, text] of answers) {
    shell.answers['receipt:email'] = () => answer
    await now().send()
    expect(now().message?.text).toContain(text)
  }
  shell.answers['receipt:email'] = () => Promise.reject(new Error('boom'))
  await now().send()
  expect(now().message?.text).toBe('Interface error: boom')
  // The first call the shell saw is the trimmed address; the invalid one never got that far.
  expect(shell.called('receipt:email')[0]).toEqual([{ receiptId: 'r1', to: 'ana@shop.example', lang: 'fr' }])
})

test('an address that was typed and not sent gets its receipt when the cashier goes on; a wrong one is read first', async () => {
  const sent = () => shell.called('receipt:email').map(([mail]) => (mail as { to: string }).to)
  const { now } = open()
  // Without the e-mail view, or with an empty address, there is nothing to wait for.
  expect(now().finish()).toBe(true)
  now().choose('email')
  expect(now().finish()).toBe(true)
  now().typeEmail('ana@shop')
  // The first call is refused and records the address as tried, so the second one lets the cashier
  // go.
  expect([now().finish(), now().message?.text]).toEqual([false, 'Invalid email'])
  // Nobody is kept here by an address that can't be had.
  expect(now().finish()).toBe(true)
  expect(sent()).toEqual([])

  shell.answers['receipt:email'] = () => ({ ok: false, reason: 'rate_limited' })
  now().typeEmail('ana@shop.example')
  // The address is recorded before the mail is awaited, so calling twice in a row sends one mail.
  // The failure comes after the cashier has gone on, hence the separate dialog with the address in
  // it.
  expect([now().finish(), now().finish()]).toEqual([true, true])
  await settle()
  expect(sent()).toEqual(['ana@shop.example'])
  expect(useDialogStore.getState().dialog?.message).toMatch(/^ana@shop.example\s+Too many emails/)
})
