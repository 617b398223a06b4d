/*
 * Runs the card side of a payment against a played terminal and a played register. `beforeEach`
 * resets the shared variables and opens a payment for order `o1` of 25. A test then sets the
 * terminal's answer, acts as the cashier through `now()`, and waits for a step or for the register
 * to be called. Charges are remembered outside the store, so a second `open()` in a test stands
 * for a till that starts again on the same order.
 */
import '../shell/testing'
import { beforeEach, expect, test, vi } from 'vitest'
import { translator } from '../shell/i18n/translator'
import { shell } from '../shell/testing'
import { useConfigStore } from '../state/config'
import { useDialogStore } from '../state/dialogs'
import { forgetCardAuth, getCardAuth } from './card-auths'
import type { CloseRecord, PayableBill } from './payable'
import { createPayment } from './payment'

/**
 * Replaced by a new object, not changed in place: `bill()` has to return the same object until the
 * bill changes.
 */
let due: PayableBill
let closed: CloseRecord[]
/** What the register answers to a complete payment, or to a part of one. */
let takes: boolean
/**
 * What reaches `onCardCharged`, which answers false: the order never counts these charges as its
 * payments.
 */
let kept: { cents: number; at: number }[]
/**
 * Set again by `open()`, so a test that opens twice talks to the latest store.
 */
let now: ReturnType<typeof createPayment>['getState']

function open() {
  const store = createPayment({
    orderId: 'o1',
    bill: () => due,
    watch: () => () => {},
    onClose: () => {},
    onPaid: async (close) => {
      closed.push(close)
      return takes
    },
    onCardCharged: async ({ cents, at }) => {
      kept.push({ cents, at })
      return false
    },
    onPrepaidLine: async (line) => {
      if (!takes) throw new Error('disk full')
      due = { ...due, prepaid: [...due.prepaid, line] }
    },
  })
  now = store.getState
  now().open()
}

/** The register sees the next step of the card. */
const next = (step: string | undefined) =>
  vi.waitFor(() => expect([now().busy, now().card?.step]).toEqual([false, step]))

function terminalSays(answer: unknown, channel = 'viva:pay') {
  shell.answers[channel] = () => answer
}

// The remembered charge has to go before `open()`, which takes up whatever an earlier payment left
// for this order. With both modules on, `viva:pay` is the channel that charges.
beforeEach(async () => {
  shell.reset()
  forgetCardAuth('o1')
  closed = []
  kept = []
  takes = true
  due = { total: 25, prepaid: [], roundingStep: 0, busy: false, items: [] }
  useConfigStore.setState({ flags: new Set(['module.viva_terminal', 'module.payment_terminal']) })
  await translator.changeLanguage('en')
  open()
})

test('the terminal approves: the ticket closes with the card that it saw', async () => {
  terminalSays({ ok: true, cardLabel: 'Sodexo', cardType: 'meal' })
  now().validate()
  await vi.waitFor(() => expect(closed).toHaveLength(1))
  expect(shell.called('viva:pay')).toEqual([[2500, 'o1']])
  expect(closed[0]).toMatchObject({
    card: 25,
    cardMedia: 'meal_voucher',
    cardLabel: 'Sodexo',
    cardAutomatic: true,
  })
  await next(undefined)
  expect(getCardAuth('o1')).toBeNull()
})

// `refused` decides the end. With false the money may have been taken, so the cashier's word
// closes the ticket; with true, or after a cancellation, `cardAccepted` does nothing.
test.each([
  ['DECLINED', 'manual', true, 'Payment declined by the terminal.'],
  ['BUSY', 'manual', true, /busy/],
  ['UNREACHABLE', 'manual', false, /unreachable/],
  ['OUTCOME_UNKNOWN', 'manual', false, /result unknown/],
  ['FDM_TRAINING', 'manual', false, /^Training mode/],
  ['CANCELLED', 'cancelled', undefined, undefined],
])('after %s', async (code, step, refused, fault) => {
  terminalSays({ ok: false, code })
  now().validate()
  await next(step)
  expect(now().card?.refused).toBe(refused)
  if (fault) expect(now().card?.fault).toMatch(fault)
  now().cardAccepted()
  // What the terminal refused can't be called paid by hand.
  await vi.waitFor(() => expect(closed).toHaveLength(refused === false ? 1 : 0))
})

// Without the Viva module the charge goes through `payterm:pay`. The answer has no `code`, so its
// own message is shown and the outcome stays open. Leaving then reports the charge as declined.
test('a simpler terminal says in its own words why it refused', async () => {
  useConfigStore.setState({ flags: new Set(['module.payment_terminal']) })
  terminalSays({ ok: false, result: '5', message: 'Paiement refusé/annulé (code 5)' }, 'payterm:pay')
  now().validate()
  await next('manual')
  expect(now().card).toMatchObject({ fault: 'Paiement refusé/annulé (code 5)', refused: false })
  now().leaveCard()
  expect([now().card, shell.calls.at(-1)]).toEqual([null, ['payterm:declined', 'o1']])
})

test('a part of the bill is on the order at once, under the name that the till gave the charge', async () => {
  const charge = { orderId: 'o1', cents: 1000, at: 7, approved: true, running: false }
  // The charge exists only once the terminal was asked. Its 1000 cents match what was charged, so
  // its time, 7, ends up in the id `o1:7`.
  shell.answers['payterm:open'] = () => (shell.called('viva:pay').length ? charge : null)
  terminalSays({ ok: true, cardLabel: 'Visa Debit', cardType: 'debit' })
  for (const digit of '1000') now().press(digit)
  now().validate()
  await next(undefined)
  expect(due.prepaid).toEqual([
    { id: 'o1:7', media: 'card_debit', amount: 10, label: 'Visa Debit', automatic: true },
  ])
})

// The failed recording leaves the approved card on the question, and leaving it remembers the 1000
// cents. The next `validate` finds that amount and records it without the terminal, hence a single
// `viva:pay`. After that it is forgotten, or it could pay a second time.
test('a charged part that the order can’t take is not charged again', async () => {
  terminalSays({ ok: true })
  takes = false
  for (const digit of '1000') now().press(digit)
  now().validate()
  await next('manual')
  expect(useDialogStore.getState().dialog?.message).toContain('disk full')
  now().leaveCard()
  expect(getCardAuth('o1')?.cents).toBe(1000)
  takes = true
  now().validate()
  await next(undefined)
  expect([due.prepaid.length, shell.called('viva:pay').length, getCardAuth('o1')]).toEqual([1, 1, null])
})

test('a meal voucher paid with another card is a card payment, and the cashier is told', async () => {
  terminalSays({ ok: true, cardLabel: 'Visa Debit', cardType: 'debit' })
  now().pay('meal_voucher')
  await vi.waitFor(() => expect(useDialogStore.getState().dialog?.kind).toBe('prompt'))
  // Accepts the proposed amount, which is the whole 25.
  useDialogStore.getState().submit()
  await vi.waitFor(() =>
    expect(useDialogStore.getState().dialog?.message).toMatch(/not a meal voucher: Visa Debit/),
  )
  expect(due.prepaid).toMatchObject([{ media: 'card_debit', amount: 25 }])
})

// While the terminal is waiting, `leaveCard` has no effect: the card may still be charged.
// Stopping is only a request, so an approval that comes later closes the ticket.
test('the cashier can stop the terminal, whose last word still counts', async () => {
  let answer = (_: unknown) => {}
  shell.answers['viva:pay'] = () =>
    new Promise((done) => {
      answer = done
    })
  now().validate()
  await next('waiting')
  now().stopCard()
  now().leaveCard()
  expect([now().card?.stopping, shell.called('viva:abort').length]).toEqual([true, 1])
  answer({ ok: true })
  await vi.waitFor(() => expect(closed).toHaveLength(1))
})

test('a till that stopped knows what the card had paid', async () => {
  shell.answers['payterm:open'] = () => ({
    orderId: 'o1',
    cents: 2500,
    at: Date.now(),
    approved: true,
    cardType: 'debit',
  })
  open()
  await vi.waitFor(() => expect(getCardAuth('o1')).toMatchObject({ cents: 2500, media: 'card_debit' }))
  now().validate()
  await vi.waitFor(() => expect(closed).toHaveLength(1))
  expect(shell.called('viva:pay')).toEqual([])
})

// A charge that is still running is asked for with `viva:pay` again. The ticket then closes under
// the time of the first charge, 7, and not under a new one.
test('a page that was loaded again waits for the card that its predecessor had charged', async () => {
  let answer = (_: unknown) => {}
  shell.answers['viva:pay'] = () =>
    new Promise((done) => {
      answer = done
    })
  shell.answers['payterm:open'] = () => ({
    orderId: 'o1',
    cents: 2500,
    at: 7,
    approved: false,
    running: true,
  })
  open()
  await next('waiting')
  answer({ ok: true, cardType: 'debit' })
  await vi.waitFor(() => expect(closed).toHaveLength(1))
  expect(closed[0]).toMatchObject({ card: 25, cardId: 'o1:7' })
})

// The bill asks for 3000 cents and the open charge is 2500, so `validate` takes up the old charge
// and leaves the terminal alone.
test('no other amount is charged before the first card is on the order', async () => {
  due = { ...due, total: 30 }
  open()
  const charge = { orderId: 'o1', cents: 2500, at: 7, approved: true, running: false }
  shell.answers['payterm:open'] = () => charge
  now().validate()
  await next(undefined)
  expect([shell.called('viva:pay'), kept]).toEqual([[], [{ cents: 2500, at: 7 }]])
})

// Neither approved nor running: the terminal is asked through `viva:resume`. As long as that gives
// no result, the cashier has to tell. Once it approves, opening is enough to close the ticket.
test('a till that stopped while the terminal was busy asks what became of it', async () => {
  shell.answers['payterm:open'] = () => ({ orderId: 'o1', cents: 2500, at: Date.now(), approved: false })
  open()
  await next('manual')
  expect(now().card?.fault).toMatch(/The till stopped/)
  terminalSays({ ok: true, cardType: 'debit' }, 'viva:resume')
  open()
  await vi.waitFor(() => expect(closed).toHaveLength(1))
  expect(closed[0]).toMatchObject({ card: 25, cardAutomatic: true })
})
