/*
 * Follows orders through several visits to the register: which one a visit opens, which ones wait
 * in the list, and that lines, notes and customers stay with the order they were said of. Orders
 * are made through the back end's channels and put into the cart by id, as another page would do;
 * `shop.enter()` then starts the visit that reads them. Results are compared both on the screen
 * and in the stored rows, because an order may look right in the cart and still have been written
 * to another.
 */
import '../shell/testing'
import { beforeEach, expect, test, vi } from 'vitest'
import { receiptChannels } from '../../backend/receipts/channels'
import { translator } from '../shell/i18n/translator'
import { shell } from '../shell/testing'
import { useDialogStore } from '../state/dialogs'
import { loadOrdersAtRegister, useOrdersAtRegister } from '../state/orders-at-register'
import { useToast } from '../ui/toast'
import { addProduct } from './cart/adding'
import { useCartStore } from './cart/cart'
import { persistAllNewItems, persistOrder } from './cart/saving'
import { closeTicket } from './closing/close-ticket'
import { linkCustomer } from './codes/codes'
import { takeUp } from './leaving'
import { changeOrderMeta, openPayment, reloadCart } from './order'
import { type Customer, usePosScreenStore } from './screen'
import { openDialogs, openRegister } from './testing'

let shop: Awaited<ReturnType<typeof openRegister>>
let receipts: ReturnType<typeof receiptChannels>
const cart = () => useCartStore.getState()
/**
 * Closes a bill without taking money: the order it is used for already has a receipt over its full
 * amount.
 */
const close = {
  method: 'cash',
  cash: 0,
  card: 0,
  cardMedia: 'card',
  cardAutomatic: false,
  extra: [],
} as const

beforeEach(async () => {
  // Some tests look for English words in dialogs and toasts.
  await translator.changeLanguage('en')
  shop = await openRegister()
  receipts = receiptChannels(shop.till)
  // The register's receipt calls now reach the same till as the orders, so a payment made in a
  // test counts when the order is read.
  Object.assign(shell.answers, receipts)
})

/**
 * Makes an order with one soup at 5 behind the register's back; the cart knows nothing of it until
 * its id is set or taken up.
 */
async function order(fields: Parameters<(typeof shop.orders)['db:orders:create']>[0]) {
  const { id } = shop.orders['db:orders:create'](fields)
  await shop.add({ order_id: id, product_name: 'Soup', unit_price: 5 })
  return id
}

const listed = async () => {
  await loadOrdersAtRegister()
  return useOrdersAtRegister.getState().orders.map(({ id }) => id)
}

test('whoever opens a waiting bill finds his own sale in the list, and at the next visit on the screen', async () => {
  const waiting = await order({ type: 'counter', origin: { source: 'self' } })
  const leave = shop.enter()
  await vi.waitFor(() => expect(cart().orderId).toBeTruthy())
  const own = cart().orderId
  await addProduct(shop.product('beer'))
  // The beer has not been saved explicitly. Taking up another bill must leave it with the
  // cashier's own order, which the next visit proves.
  await takeUp(waiting)
  // The list holds the bill on the screen as well; leaving that one out is up to the component
  // that shows it.
  expect([cart().orderId, shop.cart(), await listed()]).toEqual([waiting, ['1 Soup 5'], [waiting, own]])
  leave()
  const end = shop.enter()
  await vi.waitFor(() => expect(shop.cart()).toEqual(['1 Beer 4']))
  await persistAllNewItems()
  expect([shop.stored(waiting), shop.stored(own!)]).toEqual([['1 Soup 5'], ['1 Beer 4']])
  end()
})

test.each(['in-progress', 'ready'] as const)(
  'a paid takeaway order that is %s opens for more goods',
  async (status) => {
    const id = await order({ type: 'takeaway', customer_name: 'Emma' })
    // The receipt covers the whole 5. An order paid in full could be closed on opening, but
    // somebody still comes for this one, so it has to stay open.
    await receipts['db:receipts:create']({ order_id: id, total: 5, payments: [{ media: 'cash', amount: 5 }] })
    await shop.orders['db:orders:update'](id, { status })
    cart().setOrder(id)
    const leave = shop.enter()
    await vi.waitFor(() => expect(shop.cart()).toEqual(['1 Soup 5']))
    await addProduct(shop.product('beer'))
    await persistAllNewItems()
    expect([cart().orderId, shop.stored(id)]).toEqual([id, ['1 Soup 5', '1 Beer 4']])
    leave()
  },
)

test('an order that has ended hands its customer and its note to nobody', async () => {
  shell.answers['db:customers:get'] = (id: string) => ({ id, name: 'Cem' })
  const id = await order({ type: 'counter', notes: 'No nuts' })
  shop.run("UPDATE orders SET customer_id = 'cem', status = 'closed' WHERE id = ?", id)
  cart().setOrder(id)
  const leave = shop.enter()
  // The cart passes through null between the ended order and the new one, so both are excluded
  // before going on.
  await vi.waitFor(() => expect([null, id]).not.toContain(cart().orderId))
  await addProduct(shop.product('beer'))
  await persistAllNewItems()
  // Reading the ended order puts its customer and note on the screen for a moment. At the counter,
  // an order without its own falls back on what the screen has, so leftovers would show up here.
  await reloadCart('test')
  expect(usePosScreenStore.getState().orderMeta).toMatchObject({ customer: null, notes: '' })
  leave()
})

test('what is said of a whole order stays with it, though another table is opened before it is written', async () => {
  const [nuts, other] = [shop.openTable('t4'), shop.openTable('t5')]
  // The table t5 was opened last, so the cart is set back to the order of t4 first.
  cart().setOrder(nuts, 't4', 't4')
  const leave = shop.enter()
  // Holds back the writing of lines until `goOn()`. The note and the customer are thus still under
  // way when the other table is opened.
  const goOn = shop.slow('db:order-items:add')
  await addProduct(shop.product('beer'))
  const note = changeOrderMeta({ notes: 'No nuts' })
  const customer = persistOrder().then((id) => linkCustomer({ id: 'cem', name: 'Cem' } as Customer, id))
  cart().setOrder(other, 't5', 't5')
  goOn()
  await Promise.all([note, customer])
  const saidOf = (id: string) => shop.row('SELECT notes, customer_id FROM orders WHERE id = ?', id)
  expect(saidOf(nuts)).toEqual({ notes: 'No nuts', customer_id: 'cem' })
  expect(saidOf(other)).toEqual({ notes: null, customer_id: null })
  // The screen belongs to the other table by now: the note is written to its order but must not
  // appear here.
  expect(usePosScreenStore.getState().orderMeta).toMatchObject({ notes: '', customer: null })
  leave()
})

test('a paid order that somebody still has to fetch says so when its bill is closed', async () => {
  const id = await order({ type: 'takeaway', customer_name: 'Emma' })
  await receipts['db:receipts:create']({ order_id: id, total: 5, payments: [{ media: 'cash', amount: 5 }] })
  cart().setOrder(id)
  const leave = shop.enter()
  await vi.waitFor(() => expect(shop.cart()).toEqual(['1 Soup 5']))
  // Closing succeeds and yet the order stays open: the dialog has to tell the cashier that it ends
  // with the handing over.
  expect(await closeTicket({ ...close, extra: [] })).toBe(true)
  expect(useDialogStore.getState().dialog?.message).toContain('Delivered')
  expect(shop.orders['db:orders:get'](id)).toMatchObject({ status: 'open' })
  leave()
})

test('neither does a practice ticket come back after training, nor a sale of before into it', async () => {
  const practise = (on: boolean) => {
    for (const key of ['fdm.sce_enabled', 'fdm.training']) shop.till.settings.set(key, on ? '1' : '0')
  }
  // One visit that must start with an empty order other than `before`, sells a beer and returns
  // the order's id. With null, whichever order comes first will do.
  const visit = async (before: string | null) => {
    const leave = shop.enter()
    await vi.waitFor(() => expect([null, before]).not.toContain(cart().orderId))
    const id = cart().orderId!
    expect(shop.cart()).toEqual([])
    await addProduct(shop.product('beer'))
    await persistAllNewItems()
    leave()
    return id
  }
  const real = await visit(null)
  practise(true)
  const practice = await visit(real)
  practise(false)
  const leave = shop.enter()
  // Back from training, the practice ticket is still in the cart. The visit has to put it aside
  // and return to the real sale.
  await vi.waitFor(() => expect(cart().orderId).toBe(real))

  // Chosen on purpose, the practice ticket does open, but just to be looked at: the pizza is
  // refused in cart and store, and the payment dialog stays shut.
  await takeUp(practice)
  await addProduct(shop.product('pizza'))
  await persistAllNewItems()
  expect([shop.cart(), shop.stored(practice)]).toEqual([['1 Beer 4'], ['1 Beer 4']])
  expect(useToast.getState().toast?.text).toMatch('begun in training mode')
  await openPayment()
  expect(openDialogs()).toEqual([])
  leave()
})
