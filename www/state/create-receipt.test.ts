/*
 * Plays sales through createReceiptWithIntegrity with scripted answers from the shell, and checks
 * what the caller gets back and how often a receipt was asked for. A sale stops at a question, so
 * the tests start it without awaiting it, wait until a store shows the question, answer through
 * that store and only then await the result. The last table calls promptRtReference directly in
 * the same manner.
 */
import { beforeEach, expect, test } from 'vitest'
import { translator } from '../shell/i18n/translator'
import { shell } from '../shell/testing'
import { createReceiptWithIntegrity } from './create-receipt'
import { useDialogStore } from './dialogs'
import { promptRtReference } from './rt-reference'
import { useSupervisorStore } from './supervisor'

/**
 * One issue of each kind: a blocking one with prices, a warning, and a blocking one whose code has
 * no text of its own. Amounts are in cents, so 500 is shown as €5.00.
 */
const BLOCKED = {
  ok: false,
  reason: 'integrity_blocked',
  issues: [
    { code: 'price_mismatch', severity: 'block', name: 'Soup', actual: 500, expected: [700, 750] },
    { code: 'unknown_combo', severity: 'warn' },
    { code: 'odd_weight', severity: 'block' },
  ],
}
const RECEIPT = { id: 'r1', receipt_number: 7 }

const sell = () => createReceiptWithIntegrity({ order_id: 'o1', total: 5 })
const dialog = () => useDialogStore.getState()
/**
 * The dialog store holds its question in dialog, the supervisor store in pending; polling either
 * lets one helper serve both.
 */
const asked = (store: { getState(): { dialog?: unknown; pending?: unknown } }) =>
  expect.poll(() => Boolean(store.getState().dialog ?? store.getState().pending)).toBe(true)

beforeEach(async () => {
  shell.reset()
  await translator.changeLanguage('en')
  // Only PIN 1234 yields the grant, so a sale carrying g1 must have passed this check.
  shell.answers['integrity:authorize-override'] = (ask: { pin: string }) =>
    ask.pin === '1234' ? { ok: true, grant: 'g1' } : { ok: false }
})

test('any other refusal goes back to the till without a question', async () => {
  shell.answers['db:receipts:create'] = () => ({ ok: false, reason: 'fiscal_error' })
  expect(await sell()).toEqual({ ok: false, reason: 'fiscal_error' })
  expect(dialog().dialog).toBeNull()
})

test('whoever finds the document at the printer ends the sale with its numbers', async () => {
  const unknown = { ok: false, reason: 'rt_refused', code: 'OUTCOME_UNKNOWN' }
  // Used up in order: the first sale takes one unknown outcome and is cancelled, the second takes
  // the other and then, sent again with the numbers, gets the receipt.
  const answers = [unknown, unknown, RECEIPT]
  shell.answers['db:receipts:create'] = () => answers.shift()
  const notThere = sell()
  await asked(useDialogStore)
  dialog().cancel()
  expect(await notThere).toEqual(unknown)

  const found = sell()
  // Two questions follow each other, first the Z number and then the document number, and both
  // arrive as numbers in rt_seen.
  for (const number of ['12', '34']) {
    await asked(useDialogStore)
    dialog().setValue(number)
    dialog().submit()
  }
  expect(await found).toEqual(RECEIPT)
  expect(shell.called('db:receipts:create').at(-1)).toMatchObject([{ rt_seen: { z: 12, doc: 34 } }])
})

test('nobody forces the price: the sale stays open, and nothing is sent a second time', async () => {
  shell.answers['db:receipts:create'] = () => BLOCKED
  const sale = sell()
  await asked(useDialogStore)
  // The message lists only what blocks: the warning about the combo is missing, and the unnamed
  // issue appears as "Item" with its raw code.
  expect(
    dialog()
      .dialog?.message.split('\n')
      .filter((line) => line.startsWith('•')),
  ).toEqual(['• Soup: sold at €5.00, cloud price €7.00 / €7.50', '• Item: check "odd_weight" not met'])
  dialog().cancel()
  expect(await sale).toEqual({ ...BLOCKED, integrity_cancelled: true })
  expect(shell.called('db:receipts:create')).toHaveLength(1)
})

test.each([
  ['then sold', RECEIPT],
  ['refused once more', BLOCKED],
])('a supervisor, and only one, lets the price pass; %s', async (_outcome, second) => {
  // Refuses until the grant comes along, so the second answer is reached only by way of the
  // supervisor.
  shell.answers['db:receipts:create'] = (sale: { integrity_grant?: string }) =>
    sale.integrity_grant === 'g1' ? second : BLOCKED
  const sale = sell()
  await asked(useDialogStore)
  dialog().submit()
  await asked(useSupervisorStore)
  // A wrong PIN answers false and leaves the question open, so the next attempt still counts for
  // the same sale.
  expect(await useSupervisorStore.getState().submit('900', '0000')).toBe(false)
  expect(await useSupervisorStore.getState().submit('900', '1234')).toBe(true)
  expect(await sale).toEqual(second)
  // Index 1 is the second attempt; the wrong PIN was call 0.
  expect(shell.called('integrity:authorize-override')[1]).toEqual([
    { code: '900', pin: '1234', order_id: 'o1' },
  ])
  // Also holds when the second answer is a refusal: it goes back without another question or a
  // third request.
  expect(shell.called('db:receipts:create')).toHaveLength(2)
})

// A part marked false isn't asked for and keeps its known value, if there is one: z 3 stays while
// only 12 is typed. A typed number wins over the known one, as 4 does over 3, and spaces around it
// don't matter. Zero, a fraction or a cancelled question gives null for the whole reference.
test.each([
  [undefined, { z: 3, doc: null }, ['4', ' 12 '], { z: 4, doc: 12 }],
  [{ z: false }, { z: 3 }, ['12'], { z: 3, doc: 12 }],
  [{ doc: false }, null, ['4'], { z: 4 }],
  [null, null, ['4', '0'], null],
  [null, null, ['1.5'], null],
  [null, null, [null], null],
])('what the printer needs is %o, it knows %o, somebody types %o', async (needs, known, typed, reference) => {
  const answer = promptRtReference(needs, known, { title: 'Void', zMsg: 'Z', docMsg: 'Doc' })
  for (const text of typed) {
    await asked(useDialogStore)
    if (text === null) dialog().cancel()
    else {
      dialog().setValue(text)
      dialog().submit()
    }
    // Gives the code waiting for this answer a turn before the store is looked at again.
    await Promise.resolve()
  }
  expect(await answer).toEqual(reference)
})
