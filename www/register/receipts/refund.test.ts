/*
 * Runs the refund store against a test register whose receipt channels come from the backend, so
 * amounts and database rows are computed by that code and not made up here. Before each test a new
 * shop gets receipt 1; found() looks a receipt up in a new store and returns it with a take() that
 * waits for the price. Where an answer has to be late, refused or lost, a test replaces that one
 * channel in shell.answers.
 */
import '../../shell/testing'
import { beforeEach, expect, test, vi } from 'vitest'
import { receiptChannels } from '../../../backend/receipts/channels'
import { translator } from '../../shell/i18n/translator'
import { shell } from '../../shell/testing'
import { currentBill } from '../cart/bill'
import { readOrder } from '../order'
import { openRegister } from '../testing'
import { createRefund } from './refund'

let shop: Awaited<ReturnType<typeof openRegister>>
/**
 * Receives the success text that the dialog would announce.
 */
const told = vi.fn()

/** Receipt 1: three pizzas, a weighed cheese. */
beforeEach(async () => {
  await translator.changeLanguage('en')
  shop = await openRegister()
  // From here on, what the store asks through the shell is answered by the channels of this test's
  // till.
  Object.assign(shell.answers, receiptChannels(shop.till))
  told.mockReset()
  const { id: order_id } = shop.orders['db:orders:create']({ type: 'counter' })
  await shop.add({ id: 'pizza', order_id, product_name: 'Pizza', qty: 3, unit_price: 10, vat_rate: 10 })
  await shop.add({ id: 'cheese', order_id, product_name: 'Cheese', qty: 0.35, unit_price: 20, vat_rate: 10 })
  // 3 × 10 for the pizzas and 0.35 × 20 for the cheese make 30 + 7 = 37.
  const payments = [{ media: 'card', amount: 37 }]
  await receiptChannels(shop.till)['db:receipts:create']({ order_id, total: 37, payments })
})

async function found(number = '1') {
  // The getter is kept, not a snapshot, so each refund() reads the state of that moment.
  const refund = createRefund(told).getState
  refund().write({ number })
  await refund().find()
  // take() on the store returns before the amount is known; computing turning false is the sign
  // that it has arrived.
  const settled = () => vi.waitFor(() => expect(refund().computing).toBe(false))
  const take = async (id: string, qty: number) => {
    refund().take(id, qty)
    await settled()
  }
  return { refund, take }
}
/**
 * A refund is a receipt of its own that points to the first one by refund_of and carries a
 * negative total.
 */
const refunds = () =>
  shop.till.db.prepare('SELECT total, payment_method FROM receipts WHERE refund_of IS NOT NULL').all()

test('some of a receipt comes back: the till says what it is worth, and what is left the next time', async () => {
  // The leading zero makes no difference: receipt 1 is found.
  const { refund, take } = await found('01')
  await take('pizza', 1)
  await take('cheese', 0.35)
  // One pizza at 10 and all the cheese at 7.
  expect(refund().total).toBe(17)
  refund().write({ method: 'card' })
  await refund().issue()
  expect([told.mock.calls, refunds()]).toEqual([
    [['Refund issued — receipt no. 2']],
    [{ total: -17, payment_method: 'card' }],
  ])
  // A new store reads the receipt again, so what was given back must come from the database.
  const again = await found()
  expect(again.refund().sale).toMatchObject({
    receipt: { refunded_total: 17 },
    refunded_qty: { pizza: 1, cheese: 0.35 },
  })
})

test('two hundred grams come back with one tap, at what they cost', async () => {
  const { id: order_id } = shop.orders['db:orders:create']({ type: 'counter' })
  // Quantity in grams, price for one gram: 200 × 0.0189 = 3.78.
  const nuts = { product_name: 'Nuts (200.000 g)', qty: 200, unit_price: 0.0189, vat_rate: 10 }
  await shop.add({ id: 'nuts', order_id, ...nuts })
  const payments = [{ media: 'other', label: 'Courier', amount: 3.78 }]
  await receiptChannels(shop.till)['db:receipts:create']({ order_id, total: 3.78, payments })
  const { refund, take } = await found('2')
  // One step up from 0 takes the whole 200, and 199, one step down from there, puts it back to 0.
  await take('nuts', 1)
  expect(refund()).toMatchObject({
    chosen: { nuts: 200 },
    total: 3.78,
    ways: [{ media: 'other', label: 'Courier', amount: 3.78 }],
  })
  await take('nuts', 199)
  expect(refund()).toMatchObject({ chosen: { nuts: 0 }, total: null, ways: [] })
})

test('what a table paid in advance and got back stands in the open register as owed again', async () => {
  const order_id = shop.openTable('t1')
  await shop.add({ id: 'soup', order_id, product_name: 'Soup', qty: 2, unit_price: 5, vat_rate: 10 })
  const payments = [{ media: 'card', amount: 5 }]
  // One of two equal shares is paid: 5 of the 10 for two soups, which leaves 5 due.
  const half = { split_mode: 'equal', split_people: 2, split_paid_slices: 1 } as const
  await receiptChannels(shop.till)['db:receipts:create']({ order_id, total: 5, payments, ...half })
  await readOrder()
  expect(currentBill().amountDue).toBe(5)
  const { refund, take } = await found('2')
  await take('soup', 2)
  await refund().issue()
  // The test does not read the order again itself; it waits until the refund has brought the open
  // bill back to 10.
  await vi.waitFor(() => expect(currentBill().amountDue).toBe(10))
})

// Receipt 1 is the only one there is, so 2 is already unknown.
test.each([
  ['2', 'a number that no receipt has'],
  ['9999999999', 'one that is too long'],
])('%s, %s, finds nothing', async (number) => {
  const { refund } = await found(number)
  expect([refund().sale, refund().error]).toEqual([null, 'Receipt not found (number/year)'])
})

test('after New Year the first receipt of last year comes back by its number and year, and no other', async () => {
  // Moves the receipt of 37 into 2026. The till itself stands in 2027, as the search for "#1/2027"
  // shows by finding the new receipt.
  shop.run('UPDATE receipts SET receipt_year = 2026')
  const bread = { product_name: 'Bread', qty: 1, unit_price: 3, vat_rate: 10 }
  const { id: order_id } = shop.orders['db:orders:create']({ type: 'counter' })
  await shop.add({ id: 'bread', order_id, ...bread })
  // Without its counters the till numbers from 1 again, so two receipts share the number and only
  // the year tells them apart.
  shop.run('DELETE FROM receipt_counters')
  const payments = [{ media: 'cash', amount: 3 }]
  await receiptChannels(shop.till)['db:receipts:create']({ order_id, total: 3, payments })
  const totals = []
  // A bare number means the current year, and a year may have two or four digits after a slash or
  // a dot. Three digits are no year and find nothing.
  for (const number of ['1', '1/2026', '1.26', '#1/2027', '1/202']) {
    totals.push((await found(number)).refund().sale?.receipt.total ?? null)
  }
  expect(totals).toEqual([3, 37, 37, 3, null])
  const { refund, take } = await found('1/2026')
  await take('pizza', 1)
  await refund().issue()
  expect(refunds()).toEqual([{ total: -10, payment_method: 'cash' }])
})

test('while a quantity changes, the amount of the one before counts for nothing', async () => {
  const { refund } = await found()
  // Holds one release function for each preview asked, so the test decides which answer comes
  // first.
  const go = [] as (() => void)[]
  const preview = shell.answers['db:receipts:refund-preview']! as (ask: object) => unknown
  shell.answers['db:receipts:refund-preview'] = async (ask: object) => {
    await new Promise<void>((done) => go.push(done))
    return preview(ask)
  }
  refund().take('pizza', 1)
  refund().take('pizza', 2)
  // Issued while the amount is still open, this must do nothing; the empty list of refunds at the
  // end proves it.
  await refund().issue()
  await vi.waitFor(() => expect(go).toHaveLength(2))
  // The later question is answered first, 2 × 10 = 20. The earlier one, worth 10, then arrives
  // late and must not replace it.
  go[1]!()
  await vi.waitFor(() => expect(refund().total).toBe(20))
  go[0]!()
  await vi.waitFor(() => expect(refund().computing).toBe(false))
  expect([refund().total, refunds()]).toEqual([20, []])
})

test('the fiscal printer asks what stands on the customer’s paper, and gets it with the second try', async () => {
  const { refund, take } = await found()
  await take('pizza', 1)
  const issue = shell.answers['db:receipts:refund']!
  shell.answers['db:receipts:refund'] = () => ({
    ok: false,
    reason: 'rt_ref_required',
    need: { z: true, doc: false },
  })
  await refund().issue()
  // The refusal must leave the choice and its price in place, or the second try would have nothing
  // to issue.
  expect(refund()).toMatchObject({ need: { z: true, doc: false }, submitting: false, total: 10 })
  shell.answers['db:receipts:refund'] = issue
  // Both are filled in although only z was asked for: "0012" goes out as the number 12, and rtDoc
  // is left out.
  refund().write({ rtZ: '0012', rtDoc: '7' })
  await refund().issue()
  expect(shell.called('db:receipts:refund').at(-1)).toMatchObject([{ rtZ: 12 }])
  expect(shell.called('db:receipts:refund').at(-1)![0]).not.toHaveProperty('rtDoc')
  expect(refunds()).toHaveLength(1)
})

test('a refund whose answer got lost is seen on the receipt, and not issued again by another tap', async () => {
  const { refund, take } = await found()
  await take('pizza', 1)
  const issue = shell.answers['db:receipts:refund']! as (ask: object) => Promise<unknown>
  shell.answers['db:receipts:refund'] = async (ask: object) => {
    // The refund is really booked before the error, as when a connection breaks after the work is
    // done.
    await issue(ask)
    throw new Error('gone')
  }
  await refund().issue()
  // The second tap finds nothing chosen any more, because the sale was read again and the choice
  // emptied after the failure.
  await refund().issue()
  expect(refund()).toMatchObject({
    error: 'gone',
    chosen: {},
    total: null,
    sale: { refunded_qty: { pizza: 1 } },
  })
  expect(refunds()).toHaveLength(1)
})

test('a fiscal module that gives no answer is named in words that help', async () => {
  const { refund, take } = await found()
  await take('pizza', 1)
  const message = 'Network error contacting FDM: socket hang up'
  shell.answers['db:receipts:refund'] = () => ({ ok: false, reason: 'fdm_refused', message })
  await refund().issue()
  // Only the start of the translated text is compared; the raw network message must not be what
  // the cashier reads first.
  expect(refund().error).toMatch(/^The fiscal module \(FDM\) doesn't answer\./)
})
