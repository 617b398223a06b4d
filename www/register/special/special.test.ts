/*
 * Plays whole sales through the register's own code: parking, cancelling, returns, coupons,
 * vouchers, customers and typed codes. `openRegister` supplies order channels and a database,
 * which the tests read with `row` and change with `run`; `shell.answers` decides what printers and
 * the cloud say. Before each test a counter order is opened, printers succeed and confirmations
 * are given at once, so a test only sets up what differs. Cart, screen and dialogs are global
 * stores, and the helpers read them afresh on each call.
 */
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { customerChannels } from '../../../backend/customers/channels'
import { translator } from '../../shell/i18n/translator'
import { shell } from '../../shell/testing'
import { useConfigStore } from '../../state/config'
import { useDialogStore } from '../../state/dialogs'
import { newIntakeEntry } from '../../state/intake'
import { useToast } from '../../ui/toast'
import { addLine, addProduct, addProductDirect } from '../cart/adding'
import { currentBill } from '../cart/bill'
import { useCartStore } from '../cart/cart'
import { persistAllNewItems } from '../cart/saving'
import { addPrepaidLine } from '../closing/money-taken'
import { enterCode, linkCustomer } from '../codes/codes'
import { editLine } from '../dialogs/edit-line'
import { dialogData } from '../dialogs/open'
import { changeOrder, reloadCart } from '../order'
import { sale } from '../sale'
import { usePosScreenStore, type Variant } from '../screen'
import { applyCouponCode, followCoupon } from '../tenders/coupons'
import { scanVoucherForPayment } from '../tenders/vouchers'
import { openRegister } from '../testing'
import { cancelCurrentTicket } from './cancel'
import { holdTicket, resumeHold } from './holds'
import { toggleRefund } from './returns'

type Register = Awaited<ReturnType<typeof openRegister>>
/**
 * Assigned anew before each test, and once more inside a test that needs other modules.
 */
let register: Register
const toast = () => useToast.getState().toast?.text
const cart = () => useCartStore.getState()
const customer = () => usePosScreenStore.getState().orderMeta.customer?.name

beforeEach(async () => {
  await translator.changeLanguage('en')
  register = await openRegister({ modules: ['loyalty', 'gift_cards'] })
  shell.answers['print:hold'] = () => ({ ok: true })
  shell.answers['print:cancelled'] = () => ({ ok: true })
  shell.answers['print:credit-note'] = () => ({ ok: true })
  // Nobody is there to tap, so `confirm` agrees and `info` returns at once. Tests that care about
  // a message put a spy in its place.
  useDialogStore.setState({ confirm: async () => true, info: async () => {} } as never)
  // The cart needs the id of an order that exists in the database, as later checks look up that
  // row.
  useCartStore.getState().startOrder(register.orders['db:orders:create']({ type: 'counter' }).id)
})

/**
 * It has no `product_id`: a line that only its code and price describe has to survive parking too.
 */
const giftCard = {
  product_name: 'Gift card 29',
  qty: 1,
  unit_price: 25,
  vat_rate: 0,
  gift_card_code: '29000000000001',
}

test('a parked sale comes back whole, once, and its old order is gone', async () => {
  const { orderId } = cart()
  await addProduct(register.product('pizza'))
  addLine(giftCard)
  addLine({ product_name: 'Menu', qty: 1, unit_price: 12, vat_rate: 10, combo_id: 'lunch' })
  // Saving gives the pizza its `db_id`, which the ham needs as its parent.
  await persistAllNewItems()
  const parent_item_id = cart().items[0]!.db_id
  addLine({ product_name: '+ Ham', qty: 1, unit_price: 2, vat_rate: 10, parent_item_id })
  await holdTicket()
  // Parking cancels the order in the database; the sale lives on in the hold until it is resumed.
  expect(register.row('SELECT status FROM orders WHERE id = ?', orderId!)?.status).toBe('cancelled')
  expect(cart().items).toEqual([])

  const [held] = register.orders['hold:list']()
  // The code is typed in lower case on purpose, and must still be found. The four lines are pizza,
  // gift card, menu and ham.
  expect(await resumeHold(held!.code.toLowerCase())).toEqual({ ok: true, n: 4 })
  // The ham was added last but comes back right below its pizza, and its parent is the id of the
  // new line, not the one noted before parking.
  expect(cart().items).toMatchObject([
    { product_id: 'pizza' },
    { product_name: '+ Ham', parent_item_id: cart().items[0]!.db_id },
    { gift_card_code: giftCard.gift_card_code, unit_price: 25 },
    { combo_id: 'lunch' },
  ])
  // A hold can be used once, or the same goods could be rung up twice.
  expect(await resumeHold(held!.code)).toEqual({ ok: false, reason: 'already_used' })
})

test('a dish that the owner takes out of the happy hour stays at half price, on screen and parked', async () => {
  // Half off everything in the category 'food', so the pizza at 10 costs 5.
  register.run(
    `INSERT INTO promotions (id, name, type, value, applies_to, applies_id)
     VALUES ('p', 'Happy hour', 'percent', 50, 'category', 'food')`,
  )
  onTestFinished(register.enter())
  await reloadCart('')
  await addProduct(register.product('pizza'))
  await vi.waitFor(() => expect(currentBill().amountDue).toBe(5))
  await persistAllNewItems()
  // From here on the promotion no longer covers the pizza. The line on the bill has to keep the
  // price at which it was rung up.
  register.run("UPDATE products SET category_id = 'drinks'")
  shell.emit('cloud:sync-applied')
  // Waits for the new category first; before that, a bill of 5 would prove nothing.
  await vi.waitFor(() => expect(register.product('pizza').category_id).toBe('drinks'))
  await vi.waitFor(() => expect(currentBill().amountDue).toBe(5))
  // The same has to hold after the way through the hold and a reload from the database.
  await holdTicket()
  await resumeHold(register.orders['hold:list']()[0]!.code)
  await reloadCart('')
  expect(currentBill().amountDue).toBe(5)
})

test('an add-on of a parked sale comes back under its own dish', async () => {
  // Two pizzas on one line, of which only one is to get ham.
  usePosScreenStore.setState({ pendingQty: 2 })
  await addProduct(register.product('pizza'))
  const edit = editLine(cart().items[0]!)
  edit.add('Ham', 2, 1)
  // With 'one' the edit splits the line, so a new line with a quantity of 1 carries the ham.
  await edit.save({ notes: '', course: 1, discount: { type: null, value: null }, applyTo: 'one' })
  // It was rung up before its dish had a line of its own.
  await vi.waitFor(() => expect(cart().items[1]!.parent_item_id).toBe(cart().items[2]!.db_id))
  // In the cart the ham now stands at index 1 and its dish at index 2. The slip, and the sale that
  // comes back, have to put the dish first: Pizza, Pizza, + Ham.
  await holdTicket()
  expect(shell.called('print:hold')).toMatchObject([
    [{ items: [{ product_name: 'Pizza' }, { product_name: 'Pizza' }, { product_name: '+ Ham' }] }],
  ])
  await resumeHold(register.orders['hold:list']()[0]!.code)
  const [plain, withHam, ham] = cart().items
  // The ham must hang on the second pizza; hanging on the first would put it on the wrong dish.
  expect([plain!.qty, withHam!.qty, ham!.parent_item_id]).toEqual([1, 1, withHam!.db_id])
})

test('what the kitchen has of a parked sale is cooked once', async () => {
  useConfigStore.setState({ flags: new Set(['module.kitchen']) })
  await addProduct(register.product('pizza'))
  await persistAllNewItems()
  const { orderId } = cart()
  // The kitchen gets the pizza here. The beer below comes later and is not fired yet when the sale
  // is parked.
  await register.orders['db:orders:fire-all'](orderId!)
  await reloadCart('')
  await addProduct(register.product('beer'))
  await changeOrder({ notes: 'ALLERGY: NUTS' })
  await reloadCart('')
  await holdTicket()
  const cooking = () => register.orders['db:orders:list']({ active: true, cooking: true }).map(({ id }) => id)
  // Although the sale is parked, its pizza is still being cooked, so the kitchen's list must keep
  // the order.
  expect(cooking()).toContain(orderId)

  await resumeHold(register.orders['hold:list']()[0]!.code)
  await addProduct(register.product('pizza'))
  await persistAllNewItems()
  const fired = await register.orders['db:orders:fire-all'](cart().orderId!)
  // The two are the beer and the second pizza. A 3 would mean that the first pizza is cooked
  // again.
  expect(fired).toEqual({ ok: true, fired: 2 })
  // Once the sale is back, the kitchen sees the new order alone, not the parked one beside it.
  expect(cooking()).toEqual([cart().orderId])
  // The note has to be both on the screen and in the row of the new order, since an allergy must
  // not get lost on the way.
  expect([
    usePosScreenStore.getState().orderMeta.notes,
    register.orders['db:orders:get'](cart().orderId!).notes,
  ]).toEqual(['ALLERGY: NUTS', 'ALLERGY: NUTS'])
})

test('a sale whose order can’t be cancelled is not parked either', async () => {
  await addProduct(register.product('pizza'))
  // The order refuses to end. A hold beside an order that goes on would be the same sale twice, so
  // neither a hold nor a slip may exist, and the line stays in the cart.
  shell.answers['db:orders:delete'] = () => ({ ok: false, reason: 'order_ended' })
  await holdTicket()
  expect(register.orders['hold:list']()).toEqual([])
  expect([cart().items.length, shell.called('print:hold').length]).toEqual([1, 0])
})

test('a cancelled sale gives back what a card paid, and its slip says so', async () => {
  await addProduct(register.product('pizza'))
  await persistAllNewItems()
  const { orderId } = cart()
  // One part by card and one by check, because they are given back in different ways.
  await addPrepaidLine({ media: 'card', amount: 5 })
  await addPrepaidLine({ media: 'check', amount: 2 })
  await cancelCurrentTicket()
  expect(register.row('SELECT status FROM orders WHERE id = ?', orderId!)?.status).toBe('cancelled')
  // Only the 2 of the check leave the drawer and are booked as going out. The 5 of the card are
  // not in this movement, and the slip tells the cashier to refund them on the terminal.
  expect(register.row('SELECT type, amount FROM cash_movements')).toEqual({ type: 'out', amount: 2 })
  expect(shell.called('printer:open-drawer')).toHaveLength(1)
  const [slip] = shell.called('print:cancelled')[0] as [{ labels: { hint: string } }]
  expect(slip.labels.hint).toContain('€2.00 was already taken')
  expect(slip.labels.hint).toContain('€5.00 was paid by card: refund it on the card terminal')
})

test('a sale whose money can’t be given back isn’t cancelled, and the cashier reads why', async () => {
  await addProduct(register.product('pizza'))
  await persistAllNewItems()
  const { orderId } = cart()
  await addPrepaidLine({ media: 'card', amount: 10 })
  // The money can't be given back, as a document for the bill exists. The order therefore has to
  // stay open, with its payment on it.
  shell.answers['db:orders:give-back'] = () => ({ ok: false, fiscal_error: true, code: 'DOCUMENT_ISSUED' })
  const error = vi.fn(async (_: string) => {})
  useDialogStore.setState({ error } as never)
  await cancelCurrentTicket()
  // The pattern also asks for a full stop at the end, so the cashier reads a whole sentence.
  expect(error.mock.calls[0]?.[0]).toMatch(/has issued this bill's document.*\.$/)
  expect(register.row('SELECT status FROM orders WHERE id = ?', orderId!)?.status).toBe('open')
})

// Each row names the action, the function that does it and what a card has paid before; 0 means no
// payment at all.
test.each([
  ['parked', holdTicket, 0],
  ['cancelled', cancelCurrentTicket, 0],
  ['cancelled after a card has paid', cancelCurrentTicket, 5],
])(
  'while a fiscal printer is silent about a bill that is to be %s, it waits, and the next customer is served',
  async (_, act, paid) => {
    await addProduct(register.product('pizza'))
    await persistAllNewItems()
    const { orderId } = cart()
    if (paid) await addPrepaidLine({ media: 'card', amount: paid })
    // Here it is unknown whether the printer has issued a document, unlike a plain refusal. Both
    // channels answer this way, so it does not matter which one an action asks first.
    const silent = () => ({ ok: false, fiscal_error: true, code: 'DOCUMENT_UNCONFIRMED' })
    Object.assign(shell.answers, { 'db:orders:delete': silent, 'db:orders:give-back': silent })
    const error = vi.fn(async (_: string) => {})
    useDialogStore.setState({ error } as never)
    await act()
    // Comparing the whole list of calls also shows that the cashier is told just once.
    expect(error.mock.calls.map(([text]) => text)).toEqual([expect.stringMatching(/Serve the next guest/)])
    await vi.waitFor(() => expect(cart().orderId).toBeTruthy())
    // The register has moved on to another order, with an empty cart.
    expect([cart().orderId === orderId, cart().items]).toEqual([false, []])
    const { orders } = await register.orders['db:orders:at-register']()
    // The doubtful bill is not lost: it is the one order that waits at the register.
    expect(orders.map(({ id }) => id)).toEqual([orderId])
  },
)

// What is chosen in the dialog, and the outcome noted for the order from outside. After 'back'
// nothing has happened to it, so there is none.
test.each([
  ['receipt', 'moved'],
  ['order', 'cancelled'],
  ['back', null],
] as const)(
  'cancelling an order from outside, somebody chooses %s: it counts as %s',
  async (choice, outcome) => {
    await addProduct(register.product('pizza'))
    await persistAllNewItems()
    const { orderId } = cart()
    const item = { product_id: 'pizza', name: 'Pizza', qty: 1, unit_price: 10, vat_rate: 10 }
    const entry = newIntakeEntry({
      source: 'online',
      id: 'web-1',
      items: [item],
      note: '',
      resolveAction: '',
    })
    // The entry is tied to the sale on screen by its order id; that is how cancelling can tell
    // that somebody outside is waiting for it.
    const cooking = { ...entry, newOrderId: orderId!, localOrderId: orderId, itemsAdded: 1, fired: true }
    register.orders['intake:put']('online:web-1', { ...cooking, resolved: true })
    // Not awaited yet: cancelling stops at the dialog until a choice is made, so waiting here
    // would never end.
    const cancelled = cancelCurrentTicket()
    await vi.waitFor(() => expect(dialogData('outsideOrder')).toBeDefined())
    dialogData('outsideOrder')!.onChoice(choice)
    await cancelled
    expect(register.orders['intake:entries']()['online:web-1']!.outcome).toBe(outcome)
  },
)

test('a coupon has to earn its discount again, and a silent back office takes none away', async () => {
  // Has the coupon checked again when the bill changes, until `end` is called.
  const end = followCoupon()
  let answer: object = { ok: true, discount: 5 }
  shell.answers['coupons:validate-cloud'] = () => answer
  await addProduct(register.product('pizza'))
  // The second coupon is refused because the first is on the bill, not for anything the back
  // office says.
  expect([await applyCouponCode('2810001'), await applyCouponCode('2810002')]).toEqual([true, false])
  expect(toast()).toBe('Only one coupon per ticket: a coupon is already applied.')
  const prepaid = () => usePosScreenStore.getState().orderMeta.prepaid_total
  expect(prepaid()).toBe(5)

  // No connection is no verdict on the coupon, so its 5 stay.
  answer = { ok: false, reason: 'net' }
  await addProduct(register.product('beer'))
  // Waits for the repeated check. Looking earlier would find the 5 whatever the answer does.
  await vi.waitFor(() => expect(shell.called('coupons:validate-cloud')).toHaveLength(2))
  expect(prepaid()).toBe(5)
  // This is a verdict: the discount goes, and the code with it, which leaves room for another
  // coupon.
  answer = { ok: false, reason: 'condition_not_met' }
  await addProduct(register.product('beer'))
  await vi.waitFor(() => expect(prepaid()).toBe(0))
  expect(usePosScreenStore.getState().orderMeta.coupon_code).toBeNull()
  end()
})

test('a credit note pays no more than the payment still asks for, and only once', async () => {
  await addProduct(register.product('pizza'))
  // The note is worth 50, yet the payment asks for 4, so just 4 may be held and taken off.
  shell.answers['gift_cards:cloud-lookup'] = () => ({ ok: true, found: true, kind: 'credit', available: 50 })
  shell.answers['gift_cards:cloud-hold'] = () => ({ ok: true, hold_id: 'hold-0001' })
  shell.answers['gift_cards:order-hold-add'] = () => ({ ok: true })
  expect(await scanVoucherForPayment('avoir', '1234567', 4)).toBe(true)
  // 'told' is neither success nor a plain false: the scan had no effect, and the cashier has
  // already read why.
  expect(await scanVoucherForPayment('avoir', '1234567', 4)).toBe('told')
  expect(cart().items.at(-1)).toMatchObject({ unit_price: -4, credit_note: '234567' })
  // The second scan of the same note must not reserve money again.
  expect(shell.called('gift_cards:cloud-hold')).toEqual([[{ code: '1234567', amount: 4 }]])
  // Nobody has judged this one.
  shell.answers['gift_cards:cloud-lookup'] = () => ({ ok: false, reason: 'net' })
  // Without an answer from the cloud the note is not accepted, and the message speaks of the
  // connection, not of a bad note.
  expect(await scanVoucherForPayment('avoir', '7654321', 4)).toBe('told')
  expect(toast()).toBe('Cloud unreachable — check the connection and try again.')
})

test.each([1.5, -1.5])('a deposit voucher lowers the bill once, answered as %d', async (amount) => {
  shell.answers['vidange:redeem'] = () => ({ ok: true, amount })
  // Both scans start at the same moment, as from a scanner that reads twice, and only one line may
  // come of it. Its price is -1.5 whichever sign the answer had.
  await Promise.all([enterCode('VD100001', 1), enterCode('VD100001', 1)])
  expect(cart().items).toMatchObject([{ product_name: 'VIDANGE', bottles: 'voucher', unit_price: -1.5 }])
})

// A message in the answer is shown as it is, a lost connection has its own text, and anything else
// counts as an invalid voucher.
test.each([
  [{ ok: false, reason: 'net' }, 'Cloud unreachable — check the connection and try again.'],
  [{ ok: false }, 'Invalid deposit voucher'],
  [{ ok: false, message: 'Already paid out' }, 'Already paid out'],
])('a deposit voucher that is answered with %j', async (answer, text) => {
  shell.answers['vidange:redeem'] = () => answer
  await enterCode('VD100001', 1)
  expect(toast()).toBe(text)
})

test('a parked sale comes back with its customer, and with his prices', async () => {
  // The register is opened again because price lists need a module that the common setup does not
  // switch on.
  register = await openRegister({ modules: ['pricelists'] })
  shell.answers['db:customers:get'] = (id: string) => ({ id, name: 'Cem' })
  shell.answers['print:hold'] = () => ({ ok: true })
  await linkCustomer({ id: 'cem', name: 'Cem' } as never)
  cart().setPriceList(2)
  await addProduct(register.product('pizza'))
  await holdTicket()
  // After parking, the next customer starts without a name and on price list 1.
  expect([customer(), cart().priceList]).toEqual([undefined, 1])
  await resumeHold(register.orders['hold:list']()[0]!.code)
  await persistAllNewItems()
  expect([customer(), cart().priceList]).toEqual(['Cem', 2])
  // The screen alone is not enough: the new order's row has to carry the customer and the price
  // list as well.
  expect(register.row('SELECT customer_id, price_list FROM orders WHERE id = ?', cart().orderId!)).toEqual({
    customer_id: 'cem',
    price_list: 2,
  })
})

test('with another customer the bill shows no points; once a part is paid he stays, and the cashier hears why', async () => {
  const { orders, row, run, till } = register
  const customers = customerChannels(till)
  // Customers are read through the real channel on the same till, so the points that `redeem`
  // spends are those in the database.
  shell.answers['db:customers:get'] = customers['db:customers:get']
  run("INSERT INTO customers (id, name, loyalty_points) VALUES ('dan', 'Dan', 20)")
  const [cem, dan] = ['cem', 'dan'].map((id) => customers['db:customers:get'](id))
  await addProduct(register.product('pizza'))
  await persistAllNewItems()
  const order_id = cart().orderId!
  const redeem = () => customers['db:loyalty:redeem']({ order_id, points: 20 })
  const pointsOff = () => usePosScreenStore.getState().orderMeta.prepaid_total

  await linkCustomer(cem!)
  await redeem()
  await reloadCart('test')
  // 20 points take 1 off the bill.
  expect(pointsOff()).toBe(1)
  // The points belong to the customer who left, so the bill loses their 1 as soon as Dan is
  // linked.
  expect([await linkCustomer(dan!), pointsOff(), customer()]).toEqual([true, 0, 'Dan'])

  await redeem()
  // From this payment on the customer is fixed: taking the points off now would raise a bill that
  // is already partly paid.
  await orders['db:orders:add-payment'](order_id, { id: 'card-1', media: 'card', amount: 4 })
  expect([await linkCustomer(cem!), customer(), toast()]).toEqual([
    false,
    'Dan',
    "A part of this bill is paid, and points of Dan are on it: the customer can't be changed any more.",
  ])
  // The refusal must hold in the database too, not only on the screen.
  expect(row('SELECT customer_id FROM orders WHERE id = ?', order_id)).toEqual({ customer_id: 'dan' })
})

test('goods rung up while the slip of a parked sale is printed stay with the next customer', async () => {
  await addProduct(register.product('pizza'))
  let print = (_: object) => {}
  // Hands the promise's resolver to the test, which thereby decides when the printer is done.
  shell.answers['print:hold'] = () => new Promise<object>((done) => (print = done))
  const parking = holdTicket()
  await vi.waitFor(() => expect(shell.called('print:hold')).toHaveLength(1))
  // The next customer's beer is rung up while the printer still works.
  await addProduct(register.product('beer'))
  print({ ok: true })
  await parking
  // Only the parked pizza is gone. Emptying the whole cart when the printer answers would take the
  // beer along.
  expect(cart().items).toMatchObject([{ product_id: 'beer' }])
})

test('goods that come back become a voucher; worth nothing, they leave no line behind', async () => {
  await toggleRefund()
  await addProduct(register.product('beer'))
  expect(cart().items).toMatchObject([{ unit_price: expect.any(Number) }])
  // No voucher could be issued, so the line and the refund mode both have to stay for another try.
  shell.answers['avoir:issue'] = () => ({ ok: false, reason: 'net' })
  await toggleRefund()
  expect([cart().items.length, usePosScreenStore.getState().refundMode]).toEqual([1, true])
  shell.answers['avoir:issue'] = () => ({ ok: true, code: '2900000000000X' })
  // The voucher exists but its slip does not come out. The return still ends, and the dialog must
  // show the code, as the customer has nothing else to go by.
  shell.answers['print:credit-note'] = () => ({ ok: false, reason: 'paper_out' })
  const told = vi.fn()
  useDialogStore.setState({ info: told } as never)
  // Another table was served meanwhile.
  usePosScreenStore.setState({ refundMode: false })
  // The mode is off but a returned line is still on the bill, so this press ends that return and
  // does not start a new one.
  await toggleRefund()
  expect([cart().items.length, usePosScreenStore.getState().refundMode]).toEqual([0, false])
  expect(told.mock.lastCall?.[0]).toContain('2900000000000X')

  await toggleRefund()
  addProductDirect(register.product('shirt'), { id: 'shirt-l', name: 'L', price: 20 } as Variant)
  // Waits until the line is saved before the return is ended.
  await vi.waitFor(() => expect(cart().items[0]?.db_id).toBeTruthy())
  await toggleRefund()
  // The size has to come back into stock, not just the article, so the variant goes along with the
  // goods.
  const back = { product_id: 'shirt', variant_id: 'shirt-l', qty: 1 }
  expect(shell.called('avoir:issue').at(-1)?.[2]).toEqual([back])

  await toggleRefund()
  // Goods worth nothing: -0 becomes 0, `valueOfReturns` gives 0 and no voucher is asked for.
  addLine({ product_id: 'water', product_name: 'RETURN — Water', qty: 1, unit_price: -0, vat_rate: 10 })
  // Marks the line as part of the return by hand, since `addLine` was called directly.
  sale.avoirIds.add(cart().items[0]!.id)
  await toggleRefund()
  // Even without a voucher the line has to go, or it would stand on the next customer's bill.
  expect(cart().items).toEqual([])
})

test('an unknown code is looked for as an article and as a voucher at once', async () => {
  let answer = (_: null) => {}
  shell.answers['db:products:by-barcode'] = () => new Promise<null>((told) => (answer = told))
  const entered = enterCode('123456', 1)
  // The article lookup has not answered yet, so a voucher lookup that is already on its way proves
  // that the two run side by side.
  await vi.waitFor(() => expect(shell.called('codes:resolve')).toHaveLength(1))
  answer(null)
  await entered
  expect(toast()).toBe('Code 123456 not found')
})

test('a scan waits for the one before it', async () => {
  const order: string[] = []
  shell.answers['db:products:by-barcode'] = async (code: string) => {
    order.push(`asked ${code}`)
    // The first lookup is the slow one. Without a queue 222 would be answered before 111.
    await new Promise((done) => setTimeout(done, code === '111' ? 30 : 0))
    order.push(`answered ${code}`)
    return null
  }
  await Promise.all([enterCode('111', 1), enterCode('222', 1)])
  expect(order).toEqual(['asked 111', 'answered 111', 'asked 222', 'answered 222'])
})

// Each code leads to one channel. Two of them begin with 29, and only the answer of
// 'loyalty:is-card' makes the shorter one a loyalty card.
test.each([
  ['29000000000001', 'gift_cards:cloud-lookup'],
  ['VD12', 'vidange:redeem'],
  ['HOLDABCD', 'hold:lookup'],
  ['2912345', 'loyalty:lookup-card'],
  ['123456', 'codes:resolve'],
])('the code %s is asked of %s', async (code, channel) => {
  shell.answers['loyalty:is-card'] = () => ({ isCard: code === '2912345' })
  shell.answers['loyalty:lookup-card'] = () => ({ found: false, customer: null })
  await enterCode(code, 1)
  expect(shell.called(channel)).toHaveLength(1)
})
