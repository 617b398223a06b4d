/*
 * Closes real orders on a test register and checks what is left in the till's database, on the
 * screen and in the list of shell calls. The shell is answered by the real receipt channels, so a
 * sale runs from closeTicket down to the tables. To play a refusal or a lost connection, a test
 * swaps a single answer for its own. The current shop, order and channels sit in module variables
 * that sell() replaces, and the helpers read them at call time. An order changed directly in the
 * database has to be reloaded before the cart knows of it.
 */
import '../../shell/testing'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { receiptChannels } from '../../../backend/receipts/channels'
import type { CloseRecord } from '../../payment/payable'
import { translator } from '../../shell/i18n/translator'
import { shell } from '../../shell/testing'
import { useDialogStore } from '../../state/dialogs'
import { addProduct } from '../cart/adding'
import { currentBill } from '../cart/bill'
import { useCartStore } from '../cart/cart'
import { changeQty } from '../cart/quantities'
import { persistAllNewItems } from '../cart/saving'
import { closeDialog, dialogData } from '../dialogs/open'
import { leavePos } from '../leaving'
import { openPayment, reloadCart } from '../order'
import { usePosScreenStore } from '../screen'
import { openDialogs, openRegister } from '../testing'
import { closeTicket } from './close-ticket'
import { addPrepaidLine, toHandBack } from './money-taken'

type Shop = Awaited<ReturnType<typeof openRegister>>

/**
 * A test that calls sell() again moves these to a new shop, so from then on the helpers below read
 * the new database and no longer the first one.
 */
let shop: Shop
let receipts: ReturnType<typeof receiptChannels>
let order: string
/**
 * Does nothing at first, because sell() leaves the previous register before it enters the next,
 * and the first call has none to leave.
 */
let leave = () => {}
const screen = usePosScreenStore
const cart = () => useCartStore.getState()
const message = () => useDialogStore.getState().dialog?.message

/**
 * With no argument this is a closing in which the customer adds no money: what was paid before, or
 * a bill on which nothing is due, has to carry it.
 */
const paid = (close: Partial<CloseRecord>): CloseRecord => ({
  method: 'cash',
  cash: 0,
  card: 0,
  cardMedia: 'card',
  cardAutomatic: false,
  extra: [],
  ...close,
})

const written = () =>
  shop.till.db
    .prepare<{ total: number; split_reason?: string }>(
      'SELECT receipt_number, total, vat_breakdown, split_lines FROM receipts ORDER BY rowid',
    )
    .all()
/**
 * Change is a row of its own with a positive amount, so it is told apart by is_change and not by
 * its sign.
 */
const payments = () =>
  shop.till.db
    .prepare<{ media: string; amount: number; is_change: number }>(
      'SELECT media, amount, is_change FROM receipt_payments ORDER BY rowid',
    )
    .all()
    .map(({ media, amount, is_change }) => `${is_change ? 'change' : media} ${amount}`)
const status = () => shop.row<{ status: string }>('SELECT status FROM orders WHERE id = ?', order)?.status

/**
 * Opens a table with one pizza at the given price and stops at the payment dialog. The five-cent
 * rounding is set both in the screen's state and in the till's settings, so that the two sides
 * arrive at the same cash amount.
 */
async function sell(price: number, modules: string[] = []) {
  shop = await openRegister({ modules })
  receipts = receiptChannels(shop.till)
  Object.assign(shell.answers, receipts)
  order = shop.openTable('t4')
  leave()
  leave = shop.enter()
  await addProduct(shop.product('pizza'))
  useCartStore.getState().setItemPrice(useCartStore.getState().items[0]!.id, price)
  await openPayment()
  screen.setState({ cashRounding: 0.05 })
  shop.till.settings.set('cash_rounding', '0.05')
}

beforeEach(async () => {
  // closeTicket logs the errors that it catches, and many tests here provoke them on purpose.
  vi.spyOn(console, 'error').mockImplementation(() => {})
  await translator.changeLanguage('en')
  await sell(12.32)
})
// The dialog store outlives a test, so a message left open would be read by the next one.
afterEach(() => {
  useDialogStore.getState().cancel()
  vi.restoreAllMocks()
})

test('twenty euros for 12.32: 12.30 is charged, 7.70 goes back, the drawer opens, the order closes', async () => {
  expect(await closeTicket(paid({ cash: 20 }))).toBe(true)
  // The VAT stays that of the full price: 11 + 1.32 = 12.32, although 12.30 was charged.
  expect(written()).toMatchObject([{ total: 12.3, vat_breakdown: '{"12":{"base":11,"vat":1.32}}' }])
  expect(payments()).toEqual(['cash 12.3', 'change 7.7'])
  expect(shell.called('db:receipts:create')).toMatchObject([
    [{ split_reason: 'rounding', split_lines: [{ unit_price: 12.3 }], clock_staff_id: 'ada' }],
  ])
  expect(status()).toBe('closed')
  expect([screen.getState().closingTicket, openDialogs()]).toEqual([false, ['receipt']])
  expect(dialogData('receipt')?.receipt).toMatchObject({
    receiptNumber: 1,
    total: 12.3,
    cash: true,
    rtPrinted: false,
  })
  // takeReceipt starts the drawer without waiting for it, so closeTicket can answer first.
  await vi.waitFor(() => expect(shell.called('printer:open-drawer')).toEqual([[{ context: 'sale' }]]))
})

test.each<[string, Partial<CloseRecord>, string[], number]>([
  ['a card pays to the cent', { method: 'card', card: 12.32 }, ['card 12.32'], 12.32],
  [
    'so does a gift card, without any cash',
    { extra: [{ media: 'gift_card', amount: 12.32 }] },
    ['gift_card 12.32'],
    12.32,
  ],
  [
    'beside a voucher only the cash is rounded',
    { cash: 10, extra: [{ media: 'gift_card', amount: 5.01 }] },
    ['gift_card 5.01', 'cash 7.3', 'change 2.7'],
    12.31,
  ],
  [
    'a rest that no coin pays is paid with nothing',
    { extra: [{ media: 'gift_card', amount: 12.3 }] },
    ['gift_card 12.3'],
    12.3,
  ],
  ['cash and the rest by card', { method: 'mixed', cash: 5, card: 7.32 }, ['cash 5', 'card 7.32'], 12.32],
])('%s', async (_, close, lines, total) => {
  expect(await closeTicket(paid(close))).toBe(true)
  expect([payments(), written()[0]?.total]).toEqual([lines, total])
  // What counts is the cash that was handed over, not the change: a closing without cash leaves
  // the drawer shut.
  expect(shell.called('printer:open-drawer')).toHaveLength(close.cash ? 1 : 0)
})

test('dishes that were paid and then taken off: the difference goes back, and is recorded', async () => {
  await addPrepaidLine({ media: 'card', amount: 12.32 })
  cart().setItemPrice(cart().items[0]!.id, 5)
  // This is the exact difference, 12.32 - 5. It is handed out in cash, which is why the movement
  // and the change below say 7.30.
  expect(toHandBack()).toBe(7.32)
  expect(await closeTicket(paid({}))).toBe(true)
  expect([payments(), written()[0]?.total, status()]).toEqual([['card 5'], 5, 'closed'])
  expect(shop.row('SELECT type, amount FROM cash_movements')).toEqual({ type: 'out', amount: 7.3 })
  expect(dialogData('receipt')?.receipt.change).toBe(7.3)
  expect(shell.called('printer:open-drawer')).toHaveLength(1)
})

// The money goes back before the receipt is asked for, so it is out of the drawer whatever happens
// to the sale. A refusal passes the amount on directly; an error that is thrown finds it in
// `given`, which the catch in closeTicket reads.
test.each<[string, () => unknown]>([
  ['is refused', () => ({ ok: false, reason: 'not_clocked_in' })],
  ['fails', () => Promise.reject(new Error('connection lost'))],
])('money that went back is told also when the sale after it %s, and only once', async (_, create) => {
  await addPrepaidLine({ media: 'card', amount: 12.32 })
  cart().setItemPrice(cart().items[0]!.id, 5)
  shell.answers['db:receipts:create'] = create
  expect(await closeTicket(paid({}))).toBe(false)
  expect(message()).toContain('Change: €7.30')
  shell.answers['db:receipts:create'] = receipts['db:receipts:create']
  expect(await closeTicket(paid({}))).toBe(true)
  // The first try cut the prepaid card down to the 5 that the bill asks for. The second finds no
  // surplus, and so must not announce the 7.30 again.
  expect(dialogData('receipt')?.receipt.change).toBe(0)
})

const TIMED_OUT = 'FDM request timed out after 8000ms'

test.each([
  [
    'the module signs nothing',
    { fiscal_error: true, reason: TIMED_OUT, message: TIMED_OUT },
    /the module doesn't answer.* then try again\. The sale/,
  ],
  ['another till changes the bill', { reason: 'order_changed' }, /Another till changed this bill/],
])('money can not go back because %s: the cashier reads what to do', async (_, refusal, text) => {
  await addPrepaidLine({ media: 'card', amount: 12.32 })
  cart().setItemPrice(cart().items[0]!.id, 5)
  // handBack turns this refusal into an error, so closeTicket ends before a receipt is asked for.
  shell.answers['db:orders:give-back'] = () => ({ ok: false, ...refusal })
  expect(await closeTicket(paid({}))).toBe(false)
  expect(message()).toMatch(text)
})

test('a bill that came to nothing gives the card payment back and leaves no receipt', async () => {
  await addPrepaidLine({ media: 'card', amount: 12.32 })
  cart().takeOff(cart().items[0]!.id)
  await persistAllNewItems()
  // Back doesn't leave the money behind.
  closeDialog('payment')
  // Leaving is held up while a payment sits on the order: the payment dialog opens again and the
  // order stays in the cart.
  await leavePos()
  expect([openDialogs(), cart().orderId, status()]).toEqual([['payment'], order, 'open'])
  // No goods are left to sell, so the order is deleted instead of closed. The 12.32 paid by card
  // goes back as 12.30 in cash.
  expect(await closeTicket(paid({}))).toBe(true)
  expect([written(), status(), shop.visited]).toEqual([[], 'cancelled', ['/']])
  expect(shop.row('SELECT type, amount FROM cash_movements')).toEqual({ type: 'out', amount: 12.3 })
})

test('only the card that a terminal approved is declared as automatic', async () => {
  screen.setState({ prepaidLines: [{ media: 'card', amount: 2.32 }] })
  await closeTicket(paid({ method: 'card', card: 10, cardAutomatic: true }))
  expect(shell.called('db:receipts:create')).toMatchObject([
    [
      {
        payments: [
          { media: 'card', amount: 2.32 },
          { media: 'card', amount: 10, automatic: true },
        ],
      },
    ],
  ])
  // toMatchObject overlooks extra keys, so the flag could sit on the prepaid line unnoticed.
  // Counting the word in the whole call rules that out.
  expect(JSON.stringify(shell.called('db:receipts:create')).match(/automatic/g)).toHaveLength(1)
})

test('a second receipt of the order carries lines for its own amount', async () => {
  shop.run('UPDATE orders SET paid_amount = 5 WHERE id = ?', order)
  // The amount was written behind the register's back. Without the reload the screen would still
  // show 12.32, and the closing would compare that with a rest of 7.32.
  await reloadCart('')
  expect(await closeTicket(paid({ method: 'card', card: 7.32 }))).toBe(true)
  expect(shell.called('db:receipts:create')).toMatchObject([
    [{ total: 7.32, split_reason: 'balance', split_lines: [{ unit_price: 7.32 }] }],
  ])
})

// With 12.30 taken in, the two cents left round to nothing, so nothing is shown as due. The order
// is then closed as covered, without asking for a receipt.
test.each([12.32, 12.3])('an order whose receipts took in %d is closed, without another one', async (sum) => {
  shop.run('UPDATE orders SET paid_amount = ? WHERE id = ?', sum, order)
  await reloadCart('')
  expect(await closeTicket(paid({}))).toBe(true)
  expect([written(), status(), shop.visited]).toEqual([[], 'closed', ['/']])
})

// Three cents too little or too much for a pizza of 12.32. The nearest coin for 0.03 would be five
// cents, yet the dish counts as paid: nothing more is asked, and nothing goes back.
test.each([12.29, 12.35])(
  'a dish was paid with %d in coins, the other one never came: the bill ends there',
  async (total) => {
    await addProduct(shop.product('beer'))
    await persistAllNewItems()
    const [pizza, beer] = cart().items
    await receipts['db:receipts:create']({
      order_id: order,
      total,
      payments: [{ media: 'cash', amount: total }],
      split_mode: 'items',
      split_lines: [{ order_item_id: pizza!.db_id!, qty: 1, unit_price: total }],
    })
    await reloadCart('')
    // Until the beer is off the bill there is still something to pay. Only then does the order
    // rest on the receipt for the pizza alone.
    await changeQty(beer!, 0)
    await persistAllNewItems()
    expect([shop.cart(), currentBill().amountDue]).toEqual([['1 Pizza 12.32'], 0])
    expect(await closeTicket(paid({}))).toBe(true)
    expect([written(), status()]).toMatchObject([[{ total }], 'closed'])
    expect(shop.row('SELECT * FROM cash_movements')).toBeUndefined()
  },
)

test('points leave two cents of a bill: no coin pays them, and a receipt of nothing sells the rest', async () => {
  const [pizza] = cart().items
  const share = { order_item_id: pizza!.db_id!, qty: 1, unit_price: 3 }
  await receipts['db:receipts:create']({
    order_id: order,
    total: 3,
    payments: [{ media: 'cash', amount: 3 }],
    split_mode: 'equal',
    split_lines: [share],
  })
  // 3 + 9.30 = 12.30 leaves two cents, which round to nothing. Unlike the order whose receipts
  // took in 12.30, this one still gets a receipt, with a total of 0, since points are not money
  // that a receipt took in.
  shop.run('UPDATE orders SET prepaid_total = 9.3 WHERE id = ?', order)
  await reloadCart('')
  expect(await closeTicket(paid({}))).toBe(true)
  expect([written(), status()]).toMatchObject([[{ total: 3 }, { total: 0 }], 'closed'])
})

// The receipts cover all of the 12.32, so nothing is due and the whole prepaid 5 is surplus. It is
// handed back before the order closes, and that opens the drawer even though the closing itself
// brings no cash.
test('a bill that shrank to what its receipts took in: the rest of the money goes back, and is recorded', async () => {
  await addPrepaidLine({ media: 'card', amount: 5 })
  shop.run('UPDATE orders SET paid_amount = 12.32 WHERE id = ?', order)
  await reloadCart('')
  expect(await closeTicket(paid({}))).toBe(true)
  expect([written(), status()]).toEqual([[], 'closed'])
  expect(shop.row('SELECT type, amount FROM cash_movements')).toEqual({ type: 'out', amount: 5 })
  expect(shell.called('printer:open-drawer')).toHaveLength(1)
})

/** They are worth two euros more than the pizza. */
async function bringBottlesBack() {
  // The pizza at 1 and thirty bottles at -0.10 make 1 - 3 = -2, so the bill owes the customer 2.
  cart().setItemPrice(cart().items[0]!.id, 1)
  const bottles = {
    product_name: 'VIDANGE Cola',
    bottles: 'returned',
    qty: 30,
    unit_price: -0.1,
    vat_rate: 0,
  }
  cart().appendItem(bottles)
  await openPayment()
  expect(toHandBack()).toBe(2)
}

test('bottles worth more than the goods: the rest is handed out, and recorded', async () => {
  await bringBottlesBack()
  expect(await closeTicket(paid({}))).toBe(true)
  // The payout is booked on the order first, which brings the bill from -2 to 0. The receipt then
  // sells the lines for nothing, and the 2 appears as change and as a cash movement.
  expect([written(), status()]).toMatchObject([[{ total: 0 }], 'closed'])
  expect(shop.row('SELECT type, amount, reason FROM cash_movements')).toMatchObject({
    type: 'out',
    amount: 2,
  })
  expect(dialogData('receipt')?.receipt.change).toBe(2)
  expect(shell.called('printer:open-drawer')).toHaveLength(1)
})

test('what was paid out for bottles isn’t offered again when their sale is refused', async () => {
  await bringBottlesBack()
  shell.answers['db:receipts:create'] = () => ({ ok: false, fiscal_error: true, code: 'PAPER_OUT' })
  expect(await closeTicket(paid({}))).toBe(false)
  expect(message()).toMatch(/Change: €2.00$/)
  // After the payout the cart is reloaded, before the receipt is tried. Without that, the old
  // lines would still offer the 2 euros after the refusal.
  expect(toHandBack()).toBe(0)
})

test('points pay for what somebody fetches later: closing it once more sells nothing twice', async () => {
  const fetched = "type = 'takeaway', customer_name = 'Eva', prepaid_total = 12.32"
  shop.run(`UPDATE orders SET ${fetched} WHERE id = ?`, order)
  shop.run("INSERT OR REPLACE INTO feature_flags (key, enabled) VALUES ('module.takeaway', 1)")
  // The first round writes the receipt of 0, but the order stays open because it is still to be
  // fetched. The second finds it covered, is told that it can't be closed yet, and points the
  // cashier to the button for delivery.
  for (const _ of [1, 2]) {
    useCartStore.getState().setOrder(order)
    await reloadCart('')
    expect(await closeTicket(paid({}))).toBe(true)
  }
  expect([written(), status()]).toMatchObject([[{ total: 0 }], 'open'])
  expect(message()).toMatch('Delivered')
})

test('a bill that is no longer what was shown is not paid', async () => {
  // Changed only in the database: the screen still shows one pizza at 12.32 while the order now
  // comes to 2 × 12.32 = 24.64.
  shop.run('UPDATE order_items SET qty = 2 WHERE order_id = ?', order)
  expect(await closeTicket(paid({ cash: 12.3 }))).toBe(false)
  expect(message()).toBe('Shown €12.32 but the bill is €24.64. Payment cancelled: reopen the bill and retry.')
  // The amounts are compared before takeReceipt, where the drawer opens for cash, so a mismatch
  // leaves it shut.
  expect([written(), shell.called('printer:open-drawer')]).toEqual([[], []])
})

test('what the kitchen lacks goes there first; a kitchen that fails stops no sale', async () => {
  await sell(5, ['kitchen'])
  expect(await closeTicket(paid({ cash: 5 }))).toBe(true)
  expect(shop.row('SELECT status FROM order_items WHERE order_id = ?', order)).toEqual({ status: 'sent' })
  await sell(5, ['kitchen'])
  // The kitchen's error is caught and logged on the spot. If it reached the catch of closeTicket,
  // the sale would be refused.
  shell.answers['db:orders:fire-all'] = () => Promise.reject(new Error('no paper'))
  expect(await closeTicket(paid({ cash: 5 }))).toBe(true)
})

test('a price that the catalogue refuses, and nobody forces: the sale stays open without another word', async () => {
  shell.answers['db:receipts:create'] = () => ({ ok: false, reason: 'integrity_blocked', issues: [] })
  // Not awaited here: the closing waits for the answer to the confirm dialog, which the test gives
  // two lines further on.
  const closing = closeTicket(paid({ card: 12.32 }))
  await vi.waitFor(() => expect(useDialogStore.getState().dialog?.kind).toBe('confirm'))
  useDialogStore.getState().cancel()
  expect([await closing, useDialogStore.getState().dialog]).toEqual([false, null])
})

test('a sale that is refused stays open, and the cashier knows why', async () => {
  const refusals: [object, string][] = [
    [{ reason: 'not_clocked_in' }, 'Sale refused: you aren'],
    [{ fiscal_error: true, message: 'no paper.' }, 'Sale blocked by the fiscal server: no paper.'],
    [{ reason: 'invalid_payments' }, 'the payments entered do not match'],
    [{ reason: 'paid_elsewhere' }, 'paid on another till'],
    [{ reason: 'order_not_found' }, 'not recorded (order_not_found)'],
  ]
  // A refusal leaves the order as it was, so the same one can be tried again with each reason.
  for (const [refusal, text] of refusals) {
    shell.answers['db:receipts:create'] = () => ({ ok: false, ...refusal })
    expect(await closeTicket(paid({ cash: 12.32 }))).toBe(false)
    expect(message()).toContain(text)
  }
  // A charged card can't be put back into a hand like coins, so the text has to say that its money
  // stays with the bill.
  shell.answers['db:receipts:create'] = () => ({ ok: false, fiscal_error: true, message: 'no paper.' })
  await closeTicket(paid({ card: 12.32 }))
  expect(message()).toContain('€12.32 is already paid and stays on the bill')
  expect([screen.getState().closingTicket, openDialogs()]).toEqual([false, ['payment']])
})

test('an answer that gets lost after the receipt was written is no reason to charge again', async () => {
  shell.answers['db:receipts:create'] = async (
    sale: Parameters<(typeof receipts)['db:receipts:create']>[0],
  ) => {
    // The receipt is written before the error is thrown. The count of receipts goes from 0 to 1,
    // and that tells the closing that the sale is over.
    await receipts['db:receipts:create'](sale)
    throw new Error('connection lost')
  }
  expect(await closeTicket(paid({ cash: 20 }))).toBe(true)
  expect(message()).toContain('The receipt was recorded despite the error (connection lost)')
  expect(message()).toContain('Change: €7.70')
  expect([written().length, status(), useCartStore.getState().orderId, shop.visited]).toEqual([
    1,
    'closed',
    null,
    ['/'],
  ])
})

test('a till that was gone for long gives the receipt that it wrote before, with its change', async () => {
  shell.answers['db:receipts:create'] = async (
    sale: Parameters<(typeof receipts)['db:receipts:create']>[0],
  ) => {
    await receipts['db:receipts:create'](sale)
    // The count before the sale succeeded, but the one after it fails. What can't be counted
    // passes for not written, so the first try answers false although the receipt exists.
    shell.answers['db:receipts:count-for-order'] = () => Promise.reject(new Error('gone'))
    throw new Error('gone')
  }
  expect(await closeTicket(paid({ cash: 20, paymentId: 'dialog-1' }))).toBe(false)
  Object.assign(shell.answers, receipts)
  // The screen still shows 12.32 as due, so the bill is worked out as it was before the lost
  // receipt and the same sale goes out again. With the same paymentId the till answers with the
  // receipt it has, and not with a second one.
  expect(await closeTicket(paid({ cash: 20, paymentId: 'dialog-1' }))).toBe(true)
  expect([written().length, status()]).toEqual([1, 'closed'])
  expect(dialogData('receipt')?.receipt).toMatchObject({ receiptNumber: 1, total: 12.3, change: 7.7 })
})

test('a call that fails before anything was written can be tried again', async () => {
  shell.answers['db:receipts:create'] = () => Promise.reject(new Error('connection lost'))
  // Both counts agree that no receipt was added, so the error is passed on and the order stays
  // open.
  expect(await closeTicket(paid({ cash: 20 }))).toBe(false)
  expect(message()).toBe('Could not close the check: connection lost. The sale stays open, try again.')
  shell.answers['db:receipts:create'] = receipts['db:receipts:create']
  expect(await closeTicket(paid({ cash: 20 }))).toBe(true)
})

test('a receipt that was still being signed when its call failed is found by the next payment', async () => {
  const create = receipts['db:receipts:create']
  shell.answers['db:receipts:create'] = async (sale: Parameters<typeof create>[0]) => {
    // This receipt arrives after the closing has counted and before its own sale, as one would
    // that was still under way.
    await create({ order_id: order, total: 12.32, payments: [{ media: 'card', amount: 12.32 }] })
    return create(sale)
  }
  expect(await closeTicket(paid({ cash: 20 }))).toBe(true)
  expect(message()).toContain('The receipt was recorded despite the error')
  // The card's receipt is the only one, so the 20 in cash was not booked on top of it.
  expect([payments(), status()]).toEqual([['card 12.32'], 'closed'])
})

test('returned goods are never cashed as a sale; two closings are one', async () => {
  // The second call comes while the first is still running and gets false at once, without
  // touching the order.
  const twice = await Promise.all([closeTicket(paid({ cash: 20 })), closeTicket(paid({ cash: 20 }))])
  expect([twice, written().length]).toEqual([[true, false], 1])
  await sell(5)
  // From here on an added product is a return. The pizza was added before and stays a sale, but a
  // single returned line is enough to refuse the closing.
  screen.setState({ refundMode: true })
  await addProduct(shop.product('beer'))
  expect(await closeTicket(paid({ cash: 5 }))).toBe(false)
  expect(message()).toContain('Returned items are still in the cart')
  // Empty because sell() opened a new shop; the receipt of the two closings is in the earlier one.
  expect(written()).toEqual([])
})

test('somebody takes the same money at another window: what was taken here goes back', async () => {
  const create = shell.answers['db:receipts:create'] as (sale: object) => Promise<unknown>
  shell.answers['db:receipts:create'] = async (sale: object) => {
    // Another payment id makes this somebody else's payment. With the same id the till would take
    // the second call for a repeat and answer with the receipt.
    await create({ ...sale, payment_id: 'another-window' })
    return create(sale)
  }
  expect(await closeTicket(paid({ cash: 20, paymentId: 'this-window' }))).toBe(true)
  expect(message()).toContain('déjà encaissé, ticket 1')
  // The whole 20 goes back and not 7.70, since none of it paid for this receipt. A card in its
  // place would keep the sale open, because it can't be returned from the drawer.
  expect(message()).toContain('Change: €20.00')
  expect([written().length, status()]).toEqual([1, 'closed'])
})
