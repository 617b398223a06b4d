/*
 * Drives the payment store as the dialog would, but without drawing anything. A helper opens a
 * payment on a fake payable, whose bill the tests replace to imitate changes from elsewhere and
 * whose closings they collect. Questions are answered through the shared dialog store, and work
 * that runs on is awaited until the payment is no longer busy. The cases cover cash rounding and
 * key timing, card charges that must not happen twice, and the limits and refusals of the other
 * media.
 */
import '../shell/testing'
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import { translator } from '../shell/i18n/translator'
import { shell } from '../shell/testing'
import { useAuthStore } from '../state/auth'
import { useConfigStore } from '../state/config'
import { useDialogStore } from '../state/dialogs'
import { useSupervisorStore } from '../state/supervisor'
import { amountsOf } from './amounts'
import { forgetCardAuth, getCardAuth, rememberCardAuth } from './card-auths'
import { paymentKeys } from './keys'
import type { CloseRecord, Payable, PayableBill } from './payable'
import { createPayment } from './payment'

/**
 * The total is deliberately no multiple of the rounding step: in cash 12.32 becomes 12.30, so a
 * rounding that is forgotten or applied to the wrong medium shows up.
 */
const bill: PayableBill = { total: 12.32, prepaid: [], roundingStep: 0.05, busy: false, items: [] }
const dialog = () => useDialogStore.getState().dialog
/**
 * Passes at once if nothing is busy, so it works because the store sets busy before the tested
 * call returns.
 */
const settled = () => vi.waitFor(() => expect(now().busy).toBe(false))

let store: ReturnType<typeof createPayment>
let now: (typeof store)['getState']
/**
 * Grows with each call of onPaid, including those that are then refused.
 */
let closed: CloseRecord[]
let due: PayableBill
/** What the caller answers to a complete payment. */
let taken: boolean

/**
 * Makes a new store on the same order o1. The function it returns works out the amounts afresh
 * when called, from the current state and the current bill.
 */
function open(changes: Partial<PayableBill> = {}, how: Partial<Payable> = {}) {
  due = { ...bill, ...changes }
  const payable: Payable = {
    orderId: 'o1',
    // Reads the variable and not a copy, so a test changes the bill by assigning a new object to
    // due.
    bill: () => due,
    // Announces nothing: the store has to look at bill() itself when it acts, which the tests on
    // changed bills rely on.
    watch: () => () => {},
    onClose: () => {},
    onPaid: async (close) => {
      closed.push(close)
      return taken
    },
    // The line joins prepaid while total stays the same, so the rest shrinks through the prepaid
    // lines.
    onPrepaidLine: async (line) => {
      due = { ...due, prepaid: [...due.prepaid, line] }
    },
    ...how,
  }
  store = createPayment(payable)
  now = store.getState
  now().open()
  return () => amountsOf(now(), due, payable.allowPartialCard ?? true)
}

/**
 * Waits first, because a question may come up after asynchronous work. Without text the proposed
 * value is submitted as it stands, which differs from submitting an empty one.
 */
async function answer(text?: string) {
  await vi.waitFor(() => expect(dialog()).not.toBeNull())
  if (text !== undefined) useDialogStore.getState().setValue(text)
  useDialogStore.getState().submit()
  await settled()
}

beforeEach(async () => {
  shell.reset()
  localStorage.clear()
  // A charge remembered for o1 would let the next test's card payment close without asking for the
  // card.
  forgetCardAuth('o1')
  closed = []
  taken = true
  useConfigStore.setState({ flags: new Set() })
  // A manager takes a payment that needs approval without a supervisor prompt; the cheque test
  // switches to a waiter to get one.
  useAuthStore.setState({ currentStaff: { id: 'ada', name: 'Ada', role: 'manager' } })
  // The tests compare message texts, so the language has to be fixed.
  await translator.changeLanguage('en')
})
// Some tests end with a message still open, such as the one on meal vouchers, and it would greet
// the next test.
afterEach(() => useDialogStore.getState().cancel())

describe('cash', () => {
  test('a note of twenty for 12.32 gives 7.70 back', async () => {
    const shown: unknown[] = []
    const amounts = open({}, { onCashShown: (cash) => shown.push(cash) })
    // No method is chosen before this: a payment starts on card, and adding a note turns it into
    // cash.
    now().addNote(20)
    // 12.32 rounds to 12.30, and 20 less 12.30 leaves 7.70. The closing below records the 20
    // received, not the 12.30 kept.
    expect(amounts()).toMatchObject({ due: 12.3, rounding: -0.02, change: 7.7 })
    now().validate()
    await settled()
    expect(closed).toMatchObject([{ method: 'cash', cash: 20, card: 0, extra: [] }])
    // The customer goes on seeing the change.
    expect(shown).toEqual([null, { given: 20, change: 7.7 }])
  })

  test('what is received in parts is rounded together', async () => {
    const amounts = open()
    now().choose('cash')
    now().press('5')
    now().press('00')
    expect(amounts()).toMatchObject({ partial: true, left: 7.3 })
    now().validate()
    // 12.32 less 5 leaves 7.32, which rounds to 7.30. The two parts add up to 12.30, the same as
    // rounding the whole bill once.
    expect([now().cashPart, amounts().due]).toEqual([5, 7.3])
    now().validate()
    await settled()
    expect(closed).toMatchObject([{ method: 'cash', cash: 12.3 }])
  })

  test('cash for a ticket that didn’t close goes back before the payment is left', async () => {
    const leaves: string[] = []
    // Refusing the closing leaves the 20 in the drawer with the ticket open, so leaving has to
    // name the sum and wait for an answer.
    open({}, { onPaid: async () => false, onClose: () => leaves.push('bill') })
    now().choose('cash')
    now().addNote(20)
    now().validate()
    await settled()
    now().leave()
    await vi.waitFor(() => expect(dialog()?.message).toContain('Cash €20.00'))
    expect(leaves).toEqual([])
    await answer()
    expect(leaves).toEqual(['bill'])
  })

  test('what others change on the bill while a guest looks for money is read once before it is taken', async () => {
    open({ total: 6.5 })
    due = { ...due, total: 14 }
    // Two changes in a row produce one message with the latest total. The first attempt takes
    // nothing, and the second takes the 12 that was read out.
    due = { ...due, total: 12 }
    now().choose('cash')
    now().validate()
    expect(dialog()?.message).toContain('€12.00')
    await answer()
    expect(closed).toEqual([])
    now().validate()
    await settled()
    expect(closed).toMatchObject([{ cash: 12 }])
  })

  test('what a voucher takes off the bill is no news', async () => {
    const onScanVoucher = async () => {
      // The total drops from 6.50 to 4.50 by the payment's own doing, so cash closes at the first
      // attempt without the message about a changed bill.
      due = { ...due, total: 4.5 }
      return true
    }
    open({ total: 6.5 }, { onScanVoucher })
    now().pay('avoir')
    await answer('29001')
    now().choose('cash')
    now().validate()
    await settled()
    expect(closed).toMatchObject([{ cash: 4.5 }])
  })

  test('a part that was taken goes back before the payment is left', async () => {
    const leaves: string[] = []
    open({}, { onClose: () => leaves.push('bill') })
    now().choose('cash')
    now().press('500')
    now().validate()
    now().leave()
    await vi.waitFor(() => expect(dialog()?.message).toContain('Cash €5.00'))
    // Cancelling keeps both the payment open and the 5.00 recorded.
    useDialogStore.getState().cancel()
    await settled()
    expect([leaves, now().cashPart]).toEqual([[], 5])
    // A way out that is passed in replaces onClose once the question is answered, so this adds
    // split and not bill.
    now().leave(() => leaves.push('split'))
    await answer()
    // With no cash held there is nothing to ask, and the next leave() goes through at once.
    now().takeBackCash()
    now().leave()
    expect(leaves).toEqual(['split', 'bill'])
  })

  test('two notes of twenty are forty; a ninth digit is one too many', () => {
    const amounts = open()
    now().addNote(20)
    now().addNote(20)
    expect(amounts().amount).toBe(40)
    now().clear()
    // Eight digits are 12345678 cents, or 123456.78; the 9 is dropped and does not push the others
    // along.
    for (const digit of '123456789') now().press(digit)
    expect(amounts().amount).toBe(123456.78)
  })

  test('a barcode that is scanned into the payment closes nothing', async () => {
    const amounts = open()
    now().choose('cash')
    const press = paymentKeys(store)
    // Thirteen digits 8 ms apart, flagged as the end of a code, are a scan: the amount stays at
    // 12.30 and the Enter that follows confirms nothing.
    for (const [at, key] of [...'5410041001204', 'Enter'].entries()) press(key, 1000 + at * 8, true)
    expect([amounts().amount, closed]).toEqual([12.3, []])
    // The same keys at 150 ms are typing: 2000 cents make 20.00, and this time Enter closes the
    // bill.
    for (const [at, key] of ['2', '0', '0', '0', 'Enter'].entries()) press(key, 5000 + at * 150, false)
    await settled()
    expect(closed).toMatchObject([{ cash: 20 }])
  })

  test('an Enter that is hit twice takes one payment, and none when it answered a question', async () => {
    const amounts = open()
    now().choose('cash')
    const press = paymentKeys(store)
    // Later presses are placed relative to the moment the name is given, so the times start from
    // performance.now(), the clock browser events use.
    const at = performance.now()
    for (const [place, key] of ['5', '0', '0', 'Enter', 'Enter'].entries()) press(key, at + place * 70, false)
    // The second Enter comes 70 ms after the first. Had it counted, it would have paid the
    // remaining 7.30 and closed the bill.
    expect([now().cashPart, closed]).toEqual([5, []])
    now().pay('other')
    await vi.waitFor(() => expect(now().naming).toBe(true))
    now().press('1')
    now().name('Courier')
    // An Enter this soon after the name was given may have been meant for the question, so it
    // takes no money; the one at 900 ms does.
    press('Enter', performance.now() + 150, false)
    expect([amounts().due, now().busy]).toEqual([7.3, false])
    press('Enter', performance.now() + 900, false)
    await settled()
    expect(closed).toHaveLength(1)
  })
})

describe('card', () => {
  test('part card, part cash: the card is on the order at once, and only the cash is rounded', async () => {
    const amounts = open()
    for (const digit of '501') now().press(digit)
    now().validate()
    now().cardAccepted()
    await settled()
    // The card part is already a line on the order, so the final closing reports card 0.
    expect(due.prepaid).toMatchObject([{ media: 'card', amount: 5.01 }])
    now().choose('cash')
    // 12.32 less 5.01 is 7.31, and that remainder alone is rounded, to 7.30.
    expect(amounts()).toMatchObject({ rest: 7.31, due: 7.3 })
    now().validate()
    await settled()
    expect(closed).toMatchObject([{ method: 'cash', cash: 7.3, card: 0, extra: [] }])
  })

  test('a card cannot pay too much, and pays a share of a split bill exactly', () => {
    const share = open({}, { allowPartialCard: false })
    for (const digit of '1500') now().press(digit)
    // 15.00 is above the bill and is refused as too much; 8.00 is below it and is refused because
    // the share has to be paid exactly. In the second case validate() does not even open the card
    // question.
    expect(share().blocked).toBe('card_over')
    now().clear()
    for (const digit of '800') now().press(digit)
    now().validate()
    expect([share().blocked, now().card]).toEqual(['card_partial_off', null])
  })

  test('a charged card is not charged again: not after a refused closing, not after a reload', async () => {
    taken = false
    open({ askCardType: true })
    now().validate()
    await settled()
    // The charge is held in whole cents, 1232 for 12.32.
    expect(now().card).toEqual({ kind: 'final', cents: 1232, step: 'manual' })
    now().cardAccepted()
    await settled()
    expect(now().card).toBeNull()
    // Read straight from localStorage, because that copy is what a reload leaves behind.
    expect(JSON.parse(localStorage.getItem('zoltpos.pendingCardAuth.v1')!)).toMatchObject({
      o1: { cents: 1232 },
    })

    taken = true
    // A new store stands for the reloaded page. It finds the charge for the same amount and closes
    // without asking for the card again.
    open({ askCardType: true })
    now().validate()
    await settled()
    // Nobody heard it from a terminal.
    expect(closed).toMatchObject([{}, { card: 12.32, cardMedia: 'card_debit', cardAutomatic: false }])
    // Forgotten once the closing is accepted; kept longer, it would pay for a later bill.
    expect(getCardAuth('o1')).toBeNull()
  })

  test('what a terminal approved is declared as such, with the card it saw', async () => {
    // The details in the last argument mark the charge as approved by a terminal. They decide the
    // declared media and label and make cardAutomatic true, where a charge confirmed by hand gives
    // false.
    rememberCardAuth('o1', 1232, Date.now(), { label: 'VISA', media: 'card_credit' })
    open({ askCardType: true })
    now().validate()
    await settled()
    expect(closed).toMatchObject([{ cardMedia: 'card_credit', cardLabel: 'VISA', cardAutomatic: true }])
  })

  test.each(['card', 'cash'] as const)('a charged card and another amount by %s: asked first', async (by) => {
    // 25.00 was charged but the bill is 12.32, so the charge cannot simply be used to close it.
    rememberCardAuth('o1', 2500)
    open()
    now().choose(by)
    now().validate()
    await vi.waitFor(() => expect(dialog()?.title).toBe('Card authorization already obtained'))
    useDialogStore.getState().cancel()
    await settled()
    // Cancelling keeps the old charge on record and starts no new payment.
    expect([closed, now().card, getCardAuth('o1')?.cents]).toEqual([[], null, 2500])
    now().validate()
    await answer()
    expect(getCardAuth('o1')).toBeNull()
    // Agreeing forgets the old charge and carries on with the chosen method: the card question
    // opens for 1232 cents, while cash closes with 12.30.
    expect(by === 'card' ? now().card?.cents : closed[0]?.cash).toBe(by === 'card' ? 1232 : 12.3)
  })

  test('a bill that changed while the card was charged does not close', async () => {
    open()
    now().validate()
    await settled()
    due = { ...due, total: 15 }
    now().cardAccepted()
    await settled()
    // 12.32 no longer covers 15, so nothing closes, but the charge stays on record because the
    // customer's money has been taken.
    expect([closed, now().card, getCardAuth('o1')?.cents]).toEqual([[], null, 1232])
  })

  test('an impatient second tap finds the first at work', async () => {
    open()
    now().addNote(20)
    now().validate()
    // Called before the first one has finished; a second closing would record the same money
    // twice.
    now().validate()
    await settled()
    expect(closed).toHaveLength(1)
  })
})

describe('other media', () => {
  test('a cheque needs a supervisor; a name is cut to forty letters', async () => {
    useAuthStore.setState({ currentStaff: { id: 'bo', name: 'Bo', role: 'waiter' } })
    const amounts = open()
    now().pay('check')
    await vi.waitFor(() => expect(useSupervisorStore.getState().pending?.action).toBe('payment_check'))
    useSupervisorStore.getState().cancel()
    await settled()
    expect(now().extra).toEqual([])

    useAuthStore.setState({ currentStaff: { id: 'ada', name: 'Ada', role: 'manager' } })
    now().press('2')
    now().press('00')
    now().pay('other')
    await vi.waitFor(() => expect(now().naming).toBe(true))
    now().name(`  ${'x'.repeat(60)}`)
    // The spaces are trimmed and the 60 letters cut to 40. The typed 200 cents give 2.00, leaving
    // 10.32, and the entry is emptied for the next payment.
    expect(now().extra).toEqual([{ media: 'other', amount: 2, label: 'x'.repeat(40) }])
    expect([now().entry, now().naming, amounts().rest]).toEqual([null, false, 10.32])
  })

  test('meal vouchers pay no more than the eligible goods', async () => {
    // The cap counts vouchers already on the bill: 10 less the prepaid 6 leaves 4.00 as the
    // proposed value and the limit.
    const amounts = open({ mealCap: 10, prepaid: [{ media: 'meal_voucher', amount: 6, qty: 1 }], total: 20 })
    now().pay('meal_voucher')
    await vi.waitFor(() => expect(dialog()?.value).toBe('4.00'))
    // The comma is read as a decimal point, so this is 4.50 and too much by 0.50.
    await answer('4,50')
    expect([now().extra, dialog()?.message]).toEqual([
      [],
      'Invalid amount: it must be above 0 and no more than €4.00.',
    ])
    now().pay('meal_voucher')
    await answer('4')
    // The count is held to 99 and the amount remains 4. The rest is 20 less 6 less 4, so 10, and
    // with the cap used up the next attempt gets a message in place of a question.
    now().setVouchers(0, 200)
    expect([now().extra, amounts().rest]).toEqual([[{ media: 'meal_voucher', amount: 4, qty: 99 }], 10])
    now().pay('meal_voucher')
    await vi.waitFor(() => expect(dialog()?.message).toContain('No item on this ticket'))
  })

  test('a typed amount is what a gift card pays, and no more than the bill', async () => {
    const asked: number[] = []
    open({}, { onGiftCard: (left) => asked.push(left) })
    // 500 is 5.00, 9999 is 99.99 and gets cut to the 12.32 owed, and without typed digits the
    // whole rest is asked. Clearing first matters, since digits would add to those before.
    for (const digits of ['500', '9999', null]) {
      now().clear()
      if (digits) now().press(digits)
      now().pay('gift_card')
      await settled()
    }
    expect(asked).toEqual([5, 12.32, 12.32])
  })

  test('a voucher that is refused says so and pays nothing', async () => {
    const codes: string[] = []
    // push returns the new length, so the first code is refused and the second accepted.
    open({}, { onScanVoucher: async (media, code) => codes.push(`${media} ${code}`) > 1 })
    now().pay('avoir')
    await answer(' 1234 ')
    expect(dialog()?.message).toContain('Voucher refused')
    now().pay('vidange')
    await answer('VD9')
    // Even the accepted voucher adds no line to extra: the payable itself takes its value off the
    // bill. The spaces around the first code are gone.
    expect([codes, now().extra, dialog()]).toEqual([['avoir 1234', 'vidange VD9'], [], null])
  })

  test('money that another system took pays the whole bill once, and needs no cash rounding', async () => {
    const amounts = open({}, { presetMediaLabel: 'Courier' })
    // The helper has opened the payment already; this second call must not add the courier's money
    // again.
    now().open()
    expect(amounts()).toMatchObject({ fullyCovered: true, due: 0 })
    now().validate()
    await settled()
    expect(closed).toMatchObject([
      { method: 'cash', cash: 0, card: 0, extra: [{ media: 'other', amount: 12.32, label: 'Courier' }] },
    ])
  })
})
