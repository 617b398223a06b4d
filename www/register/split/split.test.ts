/*
 * Splits one table's bill into parts and checks what the till's database holds afterwards. table()
 * opens a register whose receipt channels work on that database and puts lines on an order,
 * split() opens the split and makes a store for it, and its pay() takes one part through proceed()
 * and then pay(). Most checks read the written rows of receipts, payments and orders, not just
 * what the store shows. Tests that need a card run the payment's own store on top of
 * partPayable(). Failures and other tills are played by swapping a shell answer, calling a backend
 * channel directly or changing a row with SQL behind the register's back.
 */
import '../../shell/testing'
import { r2 } from '@zoltpos/pos-core/money'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { receiptChannels } from '../../../backend/receipts/channels'
import { getCardAuth } from '../../payment/card-auths'
import type { CloseRecord } from '../../payment/payable'
import { createPayment } from '../../payment/payment'
import { translator } from '../../shell/i18n/translator'
import { shell } from '../../shell/testing'
import { useAuthStore } from '../../state/auth'
import { useConfigStore } from '../../state/config'
import { useDialogStore } from '../../state/dialogs'
import { useSupervisorStore } from '../../state/supervisor'
import { addProduct, addWeightedProduct } from '../cart/adding'
import { useCartStore } from '../cart/cart'
import { persistAllNewItems } from '../cart/saving'
import { rowId } from '../cart/stored-line'
import { closeTicket } from '../closing/close-ticket'
import { addPrepaidLine } from '../closing/money-taken'
import { dialogData } from '../dialogs/open'
import { openSplit, readOrder, reloadCart } from '../order'
import { usePosScreenStore } from '../screen'
import { openDialogs, openRegister } from '../testing'
import { partPayable } from './part-payable'
import { createSplit, currentShares } from './split'

/**
 * Both are set by table(), and the helpers below read them, so a test has to call table() before
 * split(), status() or receipts().
 */
let shop: Awaited<ReturnType<typeof openRegister>>
let order: string
/**
 * Undefined as long as no dialog is open, which is how a test proves that nothing was asked or
 * reported.
 */
const message = () => useDialogStore.getState().dialog?.message
const cart = () => useCartStore.getState()

const close = (record: Partial<CloseRecord>): CloseRecord => ({
  method: 'cash',
  cash: 0,
  card: 0,
  cardMedia: 'card',
  cardAutomatic: false,
  extra: [],
  ...record,
})

/**
 * The price given here replaces the product's own and is per piece: ['pizza', 10, 3] makes 30.
 * Nothing here saves the lines; proceed() does that, or a test calls persistAllNewItems() when it
 * needs the rows earlier.
 */
async function table(...lines: [product: string, price: number, qty?: number][]) {
  shop = await openRegister({ modules: ['tables'] })
  // The receipt calls of the register reach backend code on the till's database, so receipts are
  // really written. Tests that replace 'db:receipts:create' keep this answer first, to put it back
  // or to call it themselves.
  Object.assign(shell.answers, receiptChannels(shop.till), { 'print:receipt': () => ({ ok: true }) })
  order = shop.openTable('t4')
  for (const [id, price, qty = 1] of lines) {
    await addProduct(shop.product(id))
    // addProduct() has to be finished before this, as the last line of the cart is taken to be the
    // one just added.
    const { id: line } = cart().items.at(-1)!
    cart().setItemPrice(line, price)
    cart().updateItemQty(line, qty)
  }
}

/**
 * A store reads the order's id, and the dishes that somebody has paid for already, at the moment
 * it is made; hence openSplit() comes first. A second call stands for leaving the split and taking
 * it up again: the new store knows only what the order and the screen have kept.
 */
async function split() {
  await openSplit()
  const store = createSplit()
  const now = store.getState
  const shares = () => currentShares(now())
  /** The next part, paid in cash. */
  async function pay(record = close({ cash: 1000 })) {
    // When money on the order covers the part, proceed() records it by itself and leaves no part
    // open. Then this returns false although a receipt was written.
    await now().proceed()
    return now().part ? now().pay(record) : false
  }
  return { store, now, shares, pay }
}

const paidParts = () => usePosScreenStore.getState().orderMeta.split_paid_slices

const receipts = () =>
  shop.till.db
    .prepare<{ total: number; notes: string }>('SELECT total, notes FROM receipts ORDER BY rowid')
    .all()
    .map(({ total, notes }) => `${notes}: ${total}`)
/**
 * Change has rows of its own, which are left out here: 1000 in cash for a share of 22.50 reads as
 * "cash 22.5".
 */
const payments = () =>
  shop.till.db
    .prepare<{ media: string; amount: number }>(
      'SELECT media, amount FROM receipt_payments WHERE is_change = 0 ORDER BY rowid',
    )
    .all()
    .map(({ media, amount }) => `${media} ${amount}`)
const status = () => shop.row<{ status: string }>('SELECT status FROM orders WHERE id = ?', order)?.status
/**
 * The same id serves take(), the key in the order's settled quantities and the removal of an order
 * item.
 */
const idOf = (product: string) => rowId(cart().items.find((line) => line.product_id === product)!)

beforeEach(async () => {
  // The split logs the errors that it catches, and several tests provoke them on purpose.
  vi.spyOn(console, 'error').mockImplementation(() => {})
  // Notes on receipts and texts of dialogs are compared in English.
  await translator.changeLanguage('en')
})
// The stores outlive a test: an open question or a rounding to 0.05 would otherwise reach the next
// one.
afterEach(() => {
  useDialogStore.getState().cancel()
  usePosScreenStore.setState({ cashRounding: 0 })
  vi.restoreAllMocks()
})

// Shares are cut to the cent, and the last one takes what is left: 100 - 2 × 33.33 = 33.34.
test.each([
  [100, 3, [33.33, 33.33, 33.34]],
  [19.9, 2, [9.95, 9.95]],
])('%d euros for %d people', async (total, people, parts) => {
  await table(['pizza', total])
  const { now, pay } = await split()
  now().setPeople(people)
  for (const _ of parts) {
    // Checked before each part, so the order must stay open up to the last one and be closed by
    // it.
    expect(status()).toBe('open')
    expect(await pay()).toBe(true)
  }
  expect(receipts()).toEqual(parts.map((part, at) => `Split ${at + 1}/${people}: ${part}`))
  expect([status(), cart().orderId, openDialogs()]).toEqual(['closed', null, []])
})

// A third of 24.50 is 8.1666…, which no coins make. Both ways have to end at the full bill: 8.15 +
// 8.15 + 8.20 and 8.15 + 8.20 + 8.15.
test.each([
  ['equal', [8.15, 8.15, 8.2]],
  ['items', [8.15, 8.2, 8.15]],
] as const)('%s shares of 24.50 are paid in coins that there are', async (mode, parts) => {
  await table(['pizza', 24.5 / 3, 3])
  // The register rounds by the screen's value and sends it along with the sale, while the till has
  // a setting of its own; both are set alike.
  usePosScreenStore.setState({ cashRounding: 0.05 })
  shop.till.settings.set('cash_rounding', '0.05')
  const { store, now } = await split()
  now().setPeople(3)
  now().choose(mode)
  for (const at of parts.keys()) {
    // Taken anew in each round, because a receipt by items empties the choice.
    if (mode === 'items') now().take(idOf('pizza'), 1)
    await now().proceed()
    const payment = createPayment(partPayable(store, now().part!)).getState
    payment().choose('cash')
    payment().validate()
    // validate() is not awaited. Waiting for the count alone would be too early: while the store
    // is busy, the next proceed() returns without doing anything.
    await vi.waitFor(() => expect([paidParts(), now().busy]).toEqual([at + 1, false]))
  }
  expect(receipts().map((text) => Number(text.split(': ')[1]))).toEqual(parts)
  expect(status()).toBe('closed')
})

test('a cheque pays a part as it pays a whole bill', async () => {
  await table(['pizza', 20])
  const { pay } = await split()
  // Nobody has set a number of people, so two share the 20, and 4 in cash and 6 by cheque make up
  // one part of 10.
  await pay(close({ cash: 4, extra: [{ media: 'check', amount: 6 }] }))
  expect(payments()).toEqual(['check 6', 'cash 4'])
})

test('a gift card goes to the first part, on top of its share', async () => {
  await table(['pizza', 100])
  await openSplit()
  await addPrepaidLine({ media: 'gift_card', amount: 10, hold_id: 'h' })
  const { now, shares, pay } = await split()
  now().setPeople(4)
  // The gift card comes off before the bill is shared: (100 - 10) / 4 = 22.50. The next part is
  // worth 22.50 + 10 = 32.50, of which the guest is asked for 22.50.
  expect([shares().share, shares().next.amount, shares().asked]).toEqual([22.5, 32.5, 22.5])
  await pay()
  expect(payments()).toEqual(['gift_card 10', 'cash 22.5'])
  // The first receipt used up the card, so the second guest's part is the plain share.
  expect([shares().prepaid, shares().next.amount]).toEqual([0, 22.5])
  // Nor does the order have it any more.
  expect(shop.row('SELECT prepaid_lines FROM orders')).toEqual({ prepaid_lines: null })
})

test('a part that gift cards cover needs no payment', async () => {
  await table(['pizza', 10], ['beer', 5])
  const { now } = await split()
  await addPrepaidLine({ media: 'gift_card', amount: 12, hold_id: 'h' })
  now().choose('items')
  now().take(idOf('pizza'), 1)
  await now().proceed()
  // The card's 12 cover the pizza's 10, so proceed() writes the receipt without opening a payment,
  // and takes no more than 10 from the card.
  expect([now().part, payments(), paidParts()]).toEqual([null, ['gift_card 10'], 1])
})

test('what the dishes cost after a discount adds up to the bill', async () => {
  await table(['pizza', 6.5], ['beer', 8.5])
  // The discount is written straight into the order's row. The lines are saved before that, and
  // the cart is read again after it.
  await persistAllNewItems()
  shop.run("UPDATE orders SET discount_type = 'percent', discount_value = 15")
  await reloadCart('')
  const { shares } = await split()
  // 15 less 15 % is 12.75. The dishes come to 5.525 and 7.225; rounding both up would give 12.76,
  // so one of them has to yield the cent.
  expect([shares().left, ...shares().dishes.map(({ amount }) => amount)]).toEqual([12.75, 5.52, 7.23])
})

// 36.66 less 10 % is 32.99. One pizza takes 9 of it, and 23.99 stays for the two pizzas and two
// beers.
test('by items everybody pays their own share of a discount, and all that is left to the cent', async () => {
  await table(['pizza', 10, 3], ['beer', 3.33, 2], ['bag', 0])
  await persistAllNewItems()
  shop.run("UPDATE orders SET discount_type = 'percent', discount_value = 10")
  await reloadCart('')
  const first = await split()
  first.now().choose('items')
  first.now().take(idOf('pizza'), 1)
  await first.pay()
  expect(receipts()).toEqual(['Split by items: 9'])

  // Left, and taken up again.
  const { now, shares, pay } = await split()
  now().choose('items')
  // The free bag still counts as an open row, but the bill closes below without anybody taking it.
  expect(shares().rows.map(({ left }) => left)).toEqual([2, 2, 1])
  now().take(idOf('pizza'), 2)
  now().take(idOf('beer'), 2)
  // Whoever takes all that costs something must get exactly the rest, or a stray cent would keep
  // the bill open.
  expect(shares().next.amount).toBe(shares().left)
  await pay()
  expect([receipts().length, status()]).toEqual([2, 'closed'])
})

/**
 * Gives what was paid at each VAT rate, tax included, one text per receipt. Whole-number keys of
 * an object are listed in ascending order, so 12 % comes before 21 %.
 */
const taxes = () =>
  shop.till.db
    .prepare<{ vat: string }>('SELECT vat_breakdown AS vat FROM receipts ORDER BY rowid')
    .all()
    .map(({ vat }) =>
      Object.entries<{ base: number; vat: number }>(JSON.parse(vat))
        .map(([rate, { base, vat }]) => `${r2(base + vat)} at ${rate} %`)
        .join(', '),
    )

test.each(['in one go', 'in equal parts'])(
  'what one guest paid by items is on no other receipt: the rest is paid %s',
  async (way) => {
    await table(['pizza', 1.99, 3], ['beer', 7.33])
    const { now, pay } = await split()
    now().choose('items')
    now().take(idOf('beer'), 1)
    await pay()
    if (way === 'in one go') {
      // Leaves the split and pays the rest as an ordinary bill, which must not list the beer
      // again.
      await reloadCart('')
      expect(await closeTicket(close({ cash: 10 }))).toBe(true)
    } else {
      now().choose('equal')
      // Three includes the guest who has paid for the beer, so two share the 5.97 for the pizzas:
      // 2.98, and 2.99 for the last.
      now().setPeople(3)
      await pay()
      await pay()
    }
    const rest = way === 'in one go' ? ['5.97 at 12 %'] : ['2.98 at 12 %', '2.99 at 12 %']
    expect([taxes(), status()]).toEqual([['7.33 at 21 %', ...rest], 'closed'])
  },
)

// 350 g at 0.048 cost 16.80. Asking for 1 chooses all 350, and asking for 349, one less than
// chosen, drops the whole piece instead of leaving 349 g.
test('a weighed fish is one piece: one tap chooses all of it', async () => {
  await table(['pizza', 10])
  addWeightedProduct({ ...shop.product('beer'), weight_unit: 'g', price: 0.048 }, 350)
  const { now, shares } = await split()
  now().choose('items')
  now().take(idOf('beer'), 1)
  expect(shares().next.amount).toBe(16.8)
  now().take(idOf('beer'), 349)
  expect(shares().next.amount).toBe(0)
})

test('what is ordered after one guest has paid is the others’ alone', async () => {
  await table(['pizza', 10])
  const first = await split()
  await first.pay()
  await addProduct(shop.product('beer'))
  await reloadCart('')
  expect(await closeTicket(close({ cash: 50 }))).toBe(true)
  // The first guest paid half of the pizza. The rest is the other 5 plus the beer's 4, which the
  // first receipt doesn't share.
  expect(taxes()).toEqual(['5 at 12 %', '5 at 12 %, 4 at 21 %'])
})

// fireUnsent() sends the dishes when a part is the last one, or at once when the order has no
// table.
test.each([
  ['at the counter with the first part', null, 'sent'],
  ['at a table with the last', 't4', 'pending'],
])('what the kitchen lacks goes there %s', async (_, at, afterFirst) => {
  await table(['pizza', 20])
  useConfigStore.setState({ flags: new Set(['module.tables', 'module.kitchen']) })
  shop.run('UPDATE orders SET table_id = ?', at)
  const { pay } = await split()
  const dish = () => shop.row<{ status: string }>('SELECT status FROM order_items')?.status
  await pay()
  expect(dish()).toBe(afterFirst)
  await pay()
  expect(dish()).toBe('sent')
})

test('a share that was paid at another till is one less here, too', async () => {
  await table(['pizza', 40])
  const { shares } = await split()
  expect(shares().share).toBe(20)
  // The other till split by four and took one share. After readOrder() this one has 30 left for
  // three people, so its share falls from 20 to 10, as nobody has set a number here.
  const share = { split_mode: 'equal', split_people: 4, split_paid_slices: 1 }
  const create = shell.answers['db:receipts:create']! as (sale: object) => Promise<unknown>
  await create({ order_id: order, total: 10, payments: [{ media: 'cash', amount: 10 }], ...share })
  await readOrder()
  expect(shares()).toMatchObject({ slice: 2, share: 10, left: 30 })
})

// Shows how partNow() treats a part whose bill changed. Of 26 for three, the asked 8.66 stands
// although the next share would now be 8.67, as one cent is let pass. The pizza's 16 don't change
// when the beer is paid. Without the beer a third of 16 is 5.33, so the 8.66 asked for is refused.
test.each<[string, 'equal' | 'items', string, string[]]>([
  ['another guest pays his share', 'equal', 'paid', ['cash 8.66', 'card_debit 8.66']],
  ['another guest pays his dish', 'items', 'paid', ['cash 10', 'card_debit 16']],
  ['a dish comes off: it pays the smaller share with the next try', 'equal', 'removed', ['card 5.33']],
])('while a card pays a part, at another till %s', async (_, mode, what, paid) => {
  await table(['pizza', 16], ['beer', 10])
  const { store, now } = await split()
  now().choose(mode)
  now().setPeople(3)
  now().take(idOf('pizza'), 1)
  await now().proceed()
  const payment = createPayment(partPayable(store, now().part!)).getState
  payment().validate()
  // The payment stays at this step until cardAccepted() is called, which leaves time for the other
  // till to act.
  await vi.waitFor(() => expect(payment().card?.step).toBe('manual'))
  const beer = idOf('beer')
  const total = mode === 'equal' ? 8.66 : 10
  const create = shell.answers['db:receipts:create']! as (sale: object) => Promise<unknown>
  if (what === 'removed') await shop.orders['db:order-items:remove'](beer)
  else
    await create({
      ...{ order_id: order, total, payments: [{ media: 'cash', amount: total }], split_mode: mode },
      ...(mode === 'equal'
        ? { split_people: 3, split_paid_slices: 1 }
        : { split_lines: [{ order_item_id: beer, product_name: 'Beer', qty: 1, unit_price: total }] }),
    })
  payment().cardAccepted()
  await vi.waitFor(() => expect([payment().card, payment().busy]).toEqual([null, false]))
  if (what === 'removed') {
    expect(message()).toBe(translator.t('tables.changed_elsewhere'))
    // The charged card waits on the order by now. The new part of 5.33 is covered by it, so
    // proceed() records it without a second payment.
    now().leavePart()
    await now().proceed()
  }
  expect(payments()).toEqual(paid)
})

test('the page was loaded again while a card paid a share: the next one is as large', async () => {
  await table(['pizza', 17.35])
  const before = await split()
  before.now().setPeople(3)
  await before.now().proceed()
  expect(before.now().part?.amount).toBe(5.78)

  await addPrepaidLine({ media: 'card', amount: 5.78 })
  await reloadCart('')
  const { now, shares, pay } = await split()
  expect([shares().people, shares().next.amount]).toEqual([3, 5.78])
  await now().proceed()
  expect([now().part, payments()]).toEqual([null, ['card 5.78']])
  await pay()
  await pay()
  expect(receipts()).toEqual(['Split 1/3: 5.78', 'Split 2/3: 5.78', 'Split 3/3: 5.79'])
})

test('the payment of a part names its dishes in the interface’s language', async () => {
  await table(['pizza', 20])
  const { store, now } = await split()
  // The products are renamed after the line was added, so the name must come from the product's
  // translations and not from the cart line.
  usePosScreenStore.setState(({ products }) => ({
    products: products.map((one) => ({ ...one, name_translations: '{"en":"Flatbread"}' })),
  }))
  await now().proceed()
  expect(partPayable(store, now().part!).bill().items).toMatchObject([{ name: 'Flatbread', total: 10 }])
})

test('a refused part changes nothing, and a card that was charged for it pays the next try', async () => {
  await table(['pizza', 20])
  const { store, now } = await split()
  const create = shell.answers['db:receipts:create']!
  // An answer with ok: false is a refusal and isn't asked again; a thrown error, as in the tests
  // further down, counts as a lost answer.
  shell.answers['db:receipts:create'] = () => ({ ok: false, reason: 'not_clocked_in' })
  await now().proceed()
  const payable = partPayable(store, now().part!)
  const payment = createPayment(payable).getState
  payment().validate()
  await vi.waitFor(() => expect(payment().card?.step).toBe('manual'))
  payment().cardAccepted()
  await vi.waitFor(() => expect(payable.bill().prepaid).toMatchObject([{ media: 'card', amount: 10 }]))
  await vi.waitFor(() => expect(payment().busy).toBe(false))
  // The charge has moved from the pending authorisations to the order's prepaid lines, so it is
  // held in one place.
  expect([paidParts(), getCardAuth(order), receipts()]).toEqual([0, null, []])
  expect(message()).toBe(translator.t('time_clock.sale_refused'))

  shell.answers['db:receipts:create'] = create
  // The prepaid 10 cover the part, so no card is asked for again.
  payment().validate()
  await vi.waitFor(() => expect(paidParts()).toBe(1))
  expect(payments()).toEqual(['card 10'])
})

// The charge of 11.09 is tied to the pizza. All three ways back must find the pizza chosen,
// whether the store still holds it or reads it from the prepaid line.
test.each(['the dialog stays open', 'the dialog is opened again', 'the page is loaded again'])(
  'what a guest paid for his dishes pays for nobody else’s: %s',
  async (what) => {
    await table(['pizza', 12.32], ['beer', 9.23])
    shop.run("UPDATE orders SET discount_type = 'percent', discount_value = 10")
    await reloadCart('')
    let { store, now } = await split()
    const [pizza, beer] = [idOf('pizza'), idOf('beer')]
    const create = shell.answers['db:receipts:create']!
    shell.answers['db:receipts:create'] = () => ({ ok: false, reason: 'rt_refused', fiscal_error: true })
    now().choose('items')
    now().take(pizza, 1)
    await now().proceed()
    const payment = createPayment(partPayable(store, now().part!)).getState
    payment().validate()
    await vi.waitFor(() => expect(payment().card?.step).toBe('manual'))
    payment().cardAccepted()
    await vi.waitFor(() => expect([payment().card, payment().busy]).toEqual([null, false]))
    now().leavePart()
    shell.answers['db:receipts:create'] = create
    if (what === 'the page is loaded again') await reloadCart('')
    if (what !== 'the dialog stays open') ({ store, now } = await split())

    // His dishes are chosen, and need no payment. First comes another guest.
    expect([now().mode, now().chosen]).toEqual(['items', { [pizza]: 1 }])
    now().take(pizza, 0)
    now().take(beer, 1)
    await now().proceed()
    // With the beer chosen instead, the other guest's charge must not show up as money for this
    // bill.
    expect(partPayable(store, now().part!).bill()).toMatchObject({ total: 8.31, prepaid: [] })
    expect(await now().pay(close({ cash: 8.31 }))).toBe(true)
    // After any receipt by items the choice goes back to the dishes that are paid for but have no
    // receipt yet.
    expect([payments(), status(), now().chosen]).toEqual([['cash 8.31'], 'open', { [pizza]: 1 }])
    await now().proceed()
    expect([payments(), status()]).toEqual([['cash 8.31', 'card 11.09'], 'closed'])
  },
)

test('a part whose answer got lost is not written, nor paid, a second time', async () => {
  await table(['pizza', 20])
  const { pay, shares } = await split()
  const create = shell.answers['db:receipts:create']! as (sale: object) => Promise<unknown>
  shell.answers['db:receipts:create'] = async (sale: object) => {
    // Put back before the error is thrown: the split finds that the receipt exists and sends the
    // same sale again, which must give the same receipt and not a second one.
    shell.answers['db:receipts:create'] = create
    await create(sale)
    throw new Error('gone')
  }
  expect(await pay()).toBe(true)
  expect([receipts(), paidParts(), shares().left]).toEqual([['Split 1/2: 10'], 1, 10])
})

test('a card whose part was written although nobody heard of it pays nothing else', async () => {
  await table(['pizza', 20])
  const { store, now } = await split()
  const create = shell.answers['db:receipts:create']! as (sale: object) => Promise<unknown>
  // With the count failing as well, the register can't learn whether its receipt was written.
  shell.answers['db:receipts:count-for-order'] = () => Promise.reject(new Error('gone'))
  shell.answers['db:receipts:create'] = async (sale: object) => {
    await create(sale)
    throw new Error('gone')
  }
  await now().proceed()
  const payment = createPayment(partPayable(store, now().part!)).getState
  payment().validate()
  await vi.waitFor(() => expect(payment().card?.step).toBe('manual'))
  payment().cardAccepted()
  await vi.waitFor(() => expect(paidParts()).toBe(1))
  await vi.waitFor(() => expect(payment().busy).toBe(false))
  expect([getCardAuth(order), payments()]).toEqual([null, ['card_debit 10']])
  // Kept as a prepaid line, the charge would pay for the next part too. The order's paid amount
  // shows that it is spent.
  expect(shop.row('SELECT prepaid_lines, paid_amount FROM orders')).toEqual({
    prepaid_lines: null,
    paid_amount: 10,
  })
})

test('nobody hears whether the part was written: the next try finds out', async () => {
  await table(['pizza', 20])
  const { now, pay } = await split()
  const create = shell.answers['db:receipts:create']! as (sale: object) => Promise<unknown>
  const count = shell.answers['db:receipts:count-for-order']!
  shell.answers['db:receipts:count-for-order'] = () => Promise.reject(new Error('gone'))
  shell.answers['db:receipts:create'] = async (sale: object) => {
    await create(sale)
    throw new Error('gone')
  }
  expect(await pay()).toBe(false)
  Object.assign(shell.answers, { 'db:receipts:create': create, 'db:receipts:count-for-order': count })
  now().leavePart()
  // proceed() compares the slice it was showing with the order: one is paid already, so it opens
  // the split anew and writes nothing.
  await now().proceed()
  expect([now().part, receipts(), paidParts()]).toEqual([null, ['Split 1/2: 10'], 1])
})

// The note of -15 pays for the beer, so nothing is due once the pizza is paid. The bill still
// isn't covered by receipts, and ending it writes a second one with a total of 0.
test.each(['before', 'after'])(
  'one guest pays his dish, %s a credit note was scanned for the other’s: both are sold',
  async (when) => {
    await table(['pizza', 20], ['beer', 15])
    const scan = async () => {
      cart().appendItem({
        product_name: 'CREDIT VOUCHER 000001',
        credit_note: '000001',
        qty: 1,
        unit_price: -15,
        vat_rate: 0,
      })
      await persistAllNewItems()
    }
    if (when === 'after') await scan()
    const { now, pay } = await split()
    now().choose('items')
    now().take(idOf('pizza'), 1)
    expect(await pay()).toBe(true)
    if (when === 'before') {
      expect(status()).toBe('open')
      await scan()
      // Nothing is left to give up, so this asks no question and goes straight to the final
      // receipt.
      await now().closeBill()
    }
    expect([receipts().length, status(), openDialogs()]).toEqual([2, 'closed', ['receipt']])
    expect(dialogData('receipt')?.receipt).toMatchObject({ receiptNumber: 2, total: 0 })
  },
)

test.each([
  [{ reason: 'supervisor_needed' }, 'this requires a supervisor'],
  [{ reason: 'has_payments', amount: 5 }, 'paid on another till: finish it there'],
  [{ reason: 'paid_elsewhere' }, 'paid or moved meanwhile'],
])('a bill that the till doesn’t give up says why: %j', async (refusal, text) => {
  await table(['pizza', 20])
  const { now } = await split()
  // For a manager the right to cancel needs no supervisor's code, unlike for the cashier in the
  // last test.
  useAuthStore.setState({ currentStaff: { id: 'mia', name: 'Mia', role: 'manager' } })
  shell.answers['db:orders:update'] = () => ({ ok: false, ...refusal })
  // Not awaited, as closeBill() waits for the answer to its question, which the test gives below.
  const closing = now().closeBill()
  await vi.waitFor(() => expect(message()).toContain('never be collected'))
  useDialogStore.getState().submit()
  await closing
  expect([message(), status()]).toEqual([expect.stringContaining(text), 'open'])
})

test('what was paid while the cashier was asked isn’t told as given up', async () => {
  await table(['pizza', 20])
  const { now } = await split()
  useAuthStore.setState({ currentStaff: { id: 'mia', name: 'Mia', role: 'manager' } })
  const closing = now().closeBill()
  await vi.waitFor(() => expect(message()).toContain('never be collected'))
  // Falls between the question and the answer. After the answer the order is read again: 0 is left
  // instead of the 20 asked about, so nothing is given up or reported as cancelled.
  shop.run("UPDATE orders SET paid_amount = 20, status = 'closed' WHERE id = ?", order)
  useDialogStore.getState().submit()
  await closing
  expect([message(), shell.called('cancellation:record-ticket')]).toEqual([
    expect.stringContaining('Another till changed this bill'),
    [],
  ])
  // The till itself refuses as well, for a register that hasn't noticed the change.
  const late = shop.orders['db:orders:update'](order, { status: 'closed', give_up_rest: true })
  expect(await late).toEqual({ ok: false, reason: 'order_ended' })
})

/** Its receipts have taken that for the pizza, and nobody has closed the bill. */
async function paidPizza(euros: number) {
  await table(['pizza', 12.32])
  await persistAllNewItems()
  // The pizza counts as settled in full, whatever amount was paid, so a gap between the two can be
  // set up.
  const settled = JSON.stringify({ qty: { [rowId(cart().items[0]!)]: 1 } })
  shop.run('UPDATE orders SET paid_amount = ?, settled = ? WHERE id = ?', euros, settled, order)
}

test('two cents that no coin pays are nobody’s part, and nobody has to give them up', async () => {
  await paidPizza(12.3)
  usePosScreenStore.setState({ cashRounding: 0.05 })
  shop.till.settings.set('cash_rounding', '0.05')
  const { now, shares } = await split()
  // 12.32 - 12.30 leaves 0.02, less than the smallest coin of 0.05. That counts as nothing, so
  // closeBill() doesn't ask.
  expect(shares().left).toBe(0)
  await now().closeBill()
  expect([message(), status()]).toEqual([undefined, 'closed'])
})

test('a paid bill that still has to be made and fetched says where it ends', async () => {
  await paidPizza(12.32)
  shop.run("UPDATE orders SET type = 'takeaway', customer_name = 'Eva', table_id = NULL WHERE id = ?", order)
  shop.run("INSERT OR REPLACE INTO feature_flags (key, enabled) VALUES ('module.takeaway', 1)")
  const { now } = await split()
  await now().closeBill()
  // The bill is paid, yet the order stays open, and the cashier is told which step ends it.
  expect([message(), status()]).toEqual([expect.stringContaining('Delivered'), 'open'])
})

// Three tries: the first stops at the question, the second at the supervisor, and the third passes
// both. The order has to stay open after the first two.
test('a bill is closed with something left only when somebody gives it up', async () => {
  await table(['pizza', 20])
  const { now, pay } = await split()
  await pay()
  const question = () => vi.waitFor(() => expect(message()).toMatch('give up the remaining €10.00'))
  const first = now().closeBill()
  await question()
  useDialogStore.getState().cancel()
  await first
  expect(status()).toBe('open')
  // It asks for the right that cancelling a ticket asks for.
  useAuthStore.setState({ currentStaff: { id: 'ada', name: 'Ada', role: 'cashier' } })
  const asked = () =>
    vi.waitFor(() => expect(useSupervisorStore.getState().pending?.action).toBe('ticket_cancel'))
  const second = now().closeBill()
  await question()
  useDialogStore.getState().submit()
  await asked()
  useSupervisorStore.getState().cancel()
  await second
  expect(status()).toBe('open')
  shell.answers['db:staff:verify-supervisor'] = () => ({ id: 'mia' })
  const third = now().closeBill()
  await question()
  useDialogStore.getState().submit()
  await asked()
  await useSupervisorStore.getState().submit('100', '1234')
  await third
  // Half of the pizza is paid.
  expect(shell.called('print:cancelled')[0]).toMatchObject([{ total: 10, items: [{ qty: 0.5 }] }])
  expect(shell.called('cancellation:record-ticket')[0]).toMatchObject([{ total: 10, cashier_name: 'Ada' }])
  // The log names the cashier who gave up the rest, not the supervisor who allowed it.
  expect(shop.row("SELECT staff_id FROM activity_log WHERE action = 'order.rest_given_up'")).toEqual({
    staff_id: 'ada',
  })
  // Giving up the rest writes no receipt: the one for the paid half stays alone.
  expect([status(), receipts().length, cart().orderId]).toEqual(['closed', 1, null])
})
