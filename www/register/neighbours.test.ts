/*
 * Opens a register on a test shop, lets it work as in a sale, and checks two outgoing ends: what
 * reaches the customer's screen, and what happens to the open bill when another till reports a
 * change. A test usually opens a table for an order id and starts a visit with `shop.enter()`,
 * whose returned function ends it. News from other tills goes in through `applyFromPeer`, while
 * `shop.run` changes the stored order behind the register's back. Results are read from the shared
 * stores, from the recorded shell calls and from `shop.visited`, so the stores' state must fit
 * before a test starts.
 */
import '../shell/testing'
import { billOf } from '@zoltpos/bill/totals'
import type { OrderOrigin } from '@zoltpos/pos-services/orders/bill/answers'
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import { uiLocale } from '../format/locale'
import { createPayment } from '../payment/payment'
import { pushCustomerDisplay } from '../shell/customer-display'
import { translator } from '../shell/i18n/translator'
import { shell } from '../shell/testing'
import { useDialogStore } from '../state/dialogs'
import { usePeerTablesStore } from '../state/peer-tables'
import { useUnreadStore } from '../state/unread'
import { requireVoidReason, useVoidReasonStore } from '../state/void-reasons'
import { useToast } from '../ui/toast'
import { addProduct } from './cart/adding'
import { currentBill, parsePrepaidLines } from './cart/bill'
import { useCartStore } from './cart/cart'
import { changeQty } from './cart/quantities'
import { applyCatalogToCart, switchPriceList } from './cart/repricing'
import { persistAllNewItems } from './cart/saving'
import { takeUnits } from './cart/units'
import { printPreconto } from './closing/preconto'
import { thankCustomer } from './customer-display'
import { openDialog } from './dialogs/open'
import { registerPayable } from './dialogs/register-payable'
import { changeOrder, reloadCart, sayPaidThere } from './order'
import { usePosScreenStore } from './screen'
import { openDialogs, openRegister } from './testing'

// What the register tells the customer's screen, and what it hears from the other tills.

type Shop = Awaited<ReturnType<typeof openRegister>>
let shop: Shop
const cart = () => useCartStore.getState()

beforeEach(async () => {
  // This store outlives a single test, and one test below expects the list to be empty, so what an
  // earlier test left in it has to go.
  useUnreadStore.setState({ news: [] })
  shop = await openRegister()
})

describe("the customer's screen", () => {
  // The outer hook runs first, so the register is opened on real timers and the clock is faked
  // after that.
  beforeEach(() => vi.useFakeTimers())
  afterEach(() => vi.useRealTimers())

  // Updates without a mode, such as those that might carry just a language, are dropped, so that
  // the lists below show the changes of mode in the order they were sent.
  const shown = () =>
    shell
      .called('customer-display:update')
      .map(([state]) => state as { mode?: string; total?: number })
      .filter(({ mode }) => mode)
  const modes = () => shown().map(({ mode }) => mode)
  // The async variant also lets promises settle between timers; with the plain one, awaited work
  // in the register would not get its turn.
  const wait = (ms: number) => vi.advanceTimersByTimeAsync(ms)

  test('follows the sale from the first line to the payment', async () => {
    shop.openTable('t4')
    const leave = shop.enter()
    // Whoever was thanked before has gone.
    await wait(60_000)
    await addProduct(shop.product('pizza'))
    await wait(10)
    openDialog('payment')
    // The pizza costs 10 and the gift card has paid 4 of it, so the screen has to ask for 6 and
    // not for the whole bill.
    usePosScreenStore.setState({ prepaidLines: [{ media: 'gift_card', amount: 4 }] })
    await wait(10)
    expect(modes().at(0)).toBe('idle')
    expect(shown().at(-1)).toMatchObject({ mode: 'payment', total: 6 })
    leave()
    expect(modes().at(-1)).toBe('idle')
  })

  // The thanks begin at 0 ms, the first visit ends at 3000 and the second is still running at
  // 6000. Neither leaving nor entering may send another mode in that time; the pizza ends the
  // thanks with `cart`.
  test('thanks for its time while the register rests, and no longer than until the next article', async () => {
    thankCustomer()
    let leave = shop.enter()
    await wait(3000)
    leave()
    expect(modes()).toEqual(['thanks'])
    leave = shop.enter()
    await wait(3000)
    expect(modes()).toEqual(['thanks'])
    await addProduct(shop.product('pizza'))
    await wait(10)
    expect(modes()).toEqual(['thanks', 'cart'])
    leave()
    expect(modes()).toEqual(['thanks', 'cart', 'idle'])
  })

  test('speaks the customer’s language as long as he is there, if it can', async () => {
    // The language in force is the last one sent: an update that names none leaves the earlier one
    // standing.
    const language = () =>
      shell
        .called('customer-display:update')
        .reduce((last, [state]) => (state as { lang?: string }).lang ?? last, '')
    // Starts a visit and puts a customer with this language on the order. It hands back the
    // function that ends the visit, so that the caller can thank him before or not at all.
    const serve = async (code: string) => {
      const leave = shop.enter()
      await wait(500)
      const customer = { id: 'c', name: 'Cem', language: code }
      usePosScreenStore.setState(({ orderMeta }) => ({ orderMeta: { ...orderMeta, customer } as never }))
      await wait(10)
      return leave
    }
    const own = uiLocale()
    // It must differ from the till's own language, or a switch could not be told from no switch:
    // with `nl` as the till's own, the customer speaks `it`.
    const other = own === 'nl' ? 'it' : 'nl'
    let leave = await serve(other)
    expect(language()).toBe(other)
    leave()
    expect(language()).toBe(own)
    leave = await serve(other)
    // Thanked before the visit ends, he still reads his language after `leave()`. Without thanks,
    // as above, leaving brings the till's own back at once; here it has to be back after 7000 ms.
    thankCustomer()
    leave()
    expect(language()).toBe(other)
    await wait(7000)
    expect(language()).toBe(own)
    // For this language the screen is expected to stay with the till's own instead of switching.
    leave = await serve('de')
    expect(language()).toBe(own)
    leave()
  })

  // Leaving normally sends `idle`, as the first test shows. After `closed` it must not, or the
  // screen would open again behind the person who logged out.
  test('stays closed when somebody logs out at the register', async () => {
    const leave = shop.enter()
    await wait(500)
    pushCustomerDisplay({ mode: 'closed' })
    leave()
    expect(modes().at(-1)).toBe('closed')
  })
})

describe('other tills', () => {
  // What another till sends about a table: its order, a revision and the lines, here two soups at
  // 5, so 10 in all. Customer, note and guests aren't part of it.
  const change = (orderId: string, revision: number, table = 't4') =>
    usePeerTablesStore.getState().applyFromPeer({
      states: [
        {
          entity_type: 'table',
          entity_id: table,
          payload: {
            occupied: true,
            order_id: orderId,
            revision,
            items: [{ id: 'peer-line', product_name: 'Soup', qty: 2, unit_price: 5, vat_rate: 10 }],
          },
        },
      ],
    })

  // The pizza is still unsaved when the change arrives. It has to be written once, before their
  // lines take its place in the cart; the other way round it would be lost unwritten.
  test('a change of theirs comes in once, behind what this register still had to write', async () => {
    const order = shop.openTable('t4')
    const leave = shop.enter()
    await addProduct(shop.product('pizza'))
    change(order, 2)
    await persistAllNewItems()
    expect(shell.called('db:order-items:add')).toHaveLength(1)
    expect(shop.cart()).toEqual(['2 Soup 5'])
    // The same revision again must not be adopted a second time, so the count of adoptions stays
    // at one.
    change(order, 2)
    await persistAllNewItems()
    expect(shell.called('db:orders:adopt-peer')).toHaveLength(1)
    leave()
  })

  test('a bill that they moved goes on here at its new table', async () => {
    const order = shop.openTable('t4')
    const leave = shop.enter()
    // The stored order moves first, so that the register finds it at the same table that the
    // message names.
    shop.run("UPDATE orders SET table_id = 't5' WHERE id = ?", order)
    change(order, 2, 't5')
    await vi.waitFor(() => expect(shop.cart()).toEqual(['2 Soup 5']))
    expect(cart()).toMatchObject({ tableId: 't5', tableName: '5' })
    leave()
  })

  test('who sits at a table, and what they noted there, is known here, too', async () => {
    const order = shop.openTable('t4')
    const leave = shop.enter()
    // The order holds just the customer's id. As he isn't on the screen yet, his name has to be
    // fetched through this channel.
    shell.answers['db:customers:get'] = (id: string) => ({ id, name: 'Cem' })
    // These three values reach the register by reading the order again, since the message itself
    // doesn't carry them.
    shop.run("UPDATE orders SET customer_id = 'cem', notes = 'No nuts', guests = 3 WHERE id = ?", order)
    change(order, 2)
    const { getState } = usePosScreenStore
    await vi.waitFor(() => expect(getState().orderMeta.customer?.name).toBe('Cem'))
    expect([getState().orderMeta.notes, cart().guests]).toEqual(['No nuts', 3])
    // At a table an empty note or customer counts as an answer. The register must not fall back on
    // what its screen showed before, as it does for a counter sale.
    shop.run("UPDATE orders SET customer_id = NULL, notes = '' WHERE id = ?", order)
    change(order, 3)
    await vi.waitFor(() => expect(getState().orderMeta).toMatchObject({ customer: null, notes: '' }))
    leave()
  })

  // The payment is started for a beer at 4, and then the bill becomes two soups, 10. Validating
  // has to stop with a message that names the new amount, before a receipt is made.
  test('a dish that they add while a guest pays is told before his money is taken for it', async () => {
    const order = shop.openTable('t4')
    const leave = shop.enter()
    await addProduct(shop.product('beer'))
    await persistAllNewItems()
    openDialog('payment')
    const payment = createPayment(registerPayable()).getState()
    change(order, 2)
    await vi.waitFor(() => expect(shop.cart()).toEqual(['2 Soup 5']))
    payment.validate()
    // The separator depends on the language of the till, so the pattern takes 10,00 as well as
    // 10.00.
    expect(useDialogStore.getState().dialog?.message).toMatch(/\b10[,.]00/)
    expect(shell.called('db:receipts:create')).toEqual([])
    leave()
  })

  test('an order that they were paid for leaves this register, also during its payment', async () => {
    const order = shop.openTable('t4')
    const leave = shop.enter()
    openDialog('payment')
    // A question that waits for an answer while the order ends. It must be settled as not to
    // proceed, or the removal that awaits it would hang or go on with an order that is gone.
    const removal = requireVoidReason(9, 'Pizza', true)
    await vi.waitFor(() => expect(useVoidReasonStore.getState().pending).not.toBeNull())
    usePeerTablesStore
      .getState()
      .applyFromPeer({ events: [{ event_type: 'order.ended', payload: { order_id: order } }] })
    // Nothing is awaited between the event and this check: cart, dialogs and page have to be left
    // in the same turn.
    expect([cart().orderId, openDialogs(), shop.visited]).toEqual([null, [], ['/']])
    expect(await removal).toEqual({ proceed: false })
    expect(useUnreadStore.getState().news.at(-1)).toMatchObject({ kind: 'info' })
    leave()
  })

  // The cashier already has the message in a dialog when the event comes. The order still leaves
  // the cart, but no news is added that would tell the same thing twice.
  test('whoever was refused to take its money reads only once that they were paid for an order', async () => {
    const order = shop.openTable('t4')
    const leave = shop.enter()
    void useDialogStore.getState().error(translator.t('tables.paid_elsewhere'))
    usePeerTablesStore
      .getState()
      .applyFromPeer({ events: [{ event_type: 'order.ended', payload: { order_id: order } }] })
    expect([cart().orderId, useUnreadStore.getState().news]).toEqual([null, []])
    useDialogStore.getState().submit()
    leave()
  })

  // The stored status decides, not the message: while the order is open, a repeated `order.ended`
  // leaves it on the register, and once it is closed the same event takes it away.
  test('an order that they took up again leaves this register once it is paid again', async () => {
    const order = shop.openTable('t4')
    const tellEnded = () =>
      usePeerTablesStore
        .getState()
        .applyFromPeer({ events: [{ event_type: 'order.ended', payload: { order_id: order } }] })
    tellEnded()
    const leave = shop.enter()
    // The back office repeats what the other till had said.
    tellEnded()
    // A full reading of the order is awaited here, so the check sees what is left after the
    // repeated event.
    await reloadCart('')
    expect(cart().orderId).toBe(order)
    shop.run("UPDATE orders SET status = 'closed' WHERE id = ?", order)
    tellEnded()
    await vi.waitFor(() => expect([cart().orderId, shop.visited]).toEqual([null, ['/']]))
    leave()
  })

  test('a bill for a table that was paid or cancelled meanwhile leads away from it', async () => {
    const order = shop.openTable('t4')
    const leave = shop.enter()
    await addProduct(shop.product('pizza'))
    await persistAllNewItems()
    // The printer's answer says no more than that the order has ended. That it was cancelled, and
    // not paid, has to come from its stored status.
    shell.answers['print:preconto'] = () => ({ ok: false, reason: 'order_ended' })
    shop.run("UPDATE orders SET status = 'cancelled' WHERE id = ?", order)
    await printPreconto()
    expect([cart().orderId, openDialogs(), shop.visited]).toEqual([null, [], ['/']])
    expect(useUnreadStore.getState().news.at(-1)?.message).toBe(translator.t('tables.cancelled_elsewhere'))
    leave()
  })

  test('whoever hands out a bill hears of money that waits for its receipt at another till', async () => {
    shop.openTable('t4')
    await addProduct(shop.product('pizza'))
    // Another till holds 4 for this table without a receipt yet. The bill is still printed and its
    // dialog stays open, with the message over it.
    shell.answers['db:orders:paid-there'] = () => 4
    await printPreconto()
    const said = () => useDialogStore.getState().dialog
    await vi.waitFor(() => expect(said()?.kind).toBe('error'))
    expect(openDialogs()).toEqual(['preconto'])
    // Each till would send the cashier to the other.
    usePosScreenStore.setState({ prepaidLines: [{ media: 'card', amount: 5 }] })
    useDialogStore.getState().submit()
    await sayPaidThere('preconto')
    expect(said()?.message).toContain(translator.t('pos.split_bill'))
  })
})

test('what was priced elsewhere keeps its price, whatever promotion, catalogue or price list the till has', async () => {
  shop.run(
    `INSERT INTO promotions (id, name, type, value, applies_to) VALUES ('half', 'Happy hour', 'percent', 50, 'all')`,
  )
  // The promotion is stored for the bill that the back end adds up, and set on the screen for the
  // cart's own sum. `due` compares the two, so both need it.
  usePosScreenStore.setState({ promotions: await shell.answers['db:promotions:list']!() } as never)
  const order_id = shop.openTable('t4')
  await addProduct(shop.product('pizza'))
  await persistAllNewItems()
  const due = () => {
    const { total } = billOf(shop.till.db, order_id, shop.till.clock.now())
    return [currentBill().amountDue, total]
  }
  expect(due()).toEqual([5, 5])

  const pizza = { order_id, product_id: 'pizza', product_name: 'Pizza', unit_price: 10, vat_rate: 10 }
  // Adds one more pizza at 10 from the given origin. Kiosk, online and delivery lines count in
  // full, 5 + 10 + 10 + 10 = 35, while the table's own QR order gets the half price and makes it
  // 40.
  const add = async (origin: OrderOrigin) => {
    await shop.orders['db:order-items:add']({ ...pizza, origin })
    await reloadCart('test')
    return due()
  }
  expect(await add({ source: 'kiosk', kiosk: '1' })).toEqual([15, 15])
  expect(await add({ source: 'online' })).toEqual([25, 25])
  expect(await add({ source: 'delivery', platform: 'ubereats' })).toEqual([35, 35])
  // The guest at a QR code sits at the table, and pays like everybody there.
  expect(await add({ source: 'self' })).toEqual([40, 40])

  const prices = () => cart().items.map(({ unit_price }) => unit_price)
  // The first and the last line follow the catalogue to 12, being the till's own and the QR order;
  // the three between them were priced elsewhere and stay at 10.
  applyCatalogToCart([{ ...shop.product('pizza'), price: 12 }])
  expect(prices()).toEqual([12, 10, 10, 10, 12])
  switchPriceList(2)
  expect(prices()).toEqual([10, 10, 10, 10, 10])
  await persistAllNewItems()
})

// Two pizzas from the kiosk keep their 10 each. The one added here is a line of the till at half
// price, so the bill is 20 + 5 = 25.
test('one more of a dish that was priced elsewhere is sold by the till', async () => {
  const half = { id: 'p', name: 'Happy hour', type: 'percent', value: 50, applies_to: 'all' }
  usePosScreenStore.setState({ promotions: [half] })
  const order_id = shop.openTable('t4')
  const pizza = { product_id: 'pizza', product_name: 'Pizza', unit_price: 10, vat_rate: 10, qty: 2 }
  await shop.orders['db:order-items:add']({ order_id, ...pizza, origin: { source: 'kiosk', kiosk: '1' } })
  await reloadCart('test')
  await addProduct(shop.product('pizza'))
  expect(currentBill().amountDue).toBe(25)
  await shop.orders['db:orders:fire-all'](order_id)
  await reloadCart('test')
  // Raising the kiosk line from 2 to 3 must not sell the third at the kiosk's price: 20 + 5 + 5 =
  // 30.
  await changeQty(cart().items[0]!, 3)
  expect(currentBill().amountDue).toBe(30)
  // Of the two that were paid, one gets a note.
  takeUnits(cart().items[0]!, 1, { notes: 'no onion' })
  await persistAllNewItems()
  await reloadCart('test')
  expect(currentBill().amountDue).toBe(30)
})

test('a discount on a bill that another till has ended is refused in words', async () => {
  // No table is opened here: saving the pizza is what gives the cart the order id that is used
  // below.
  await addProduct(shop.product('pizza'))
  await persistAllNewItems()
  shop.run("UPDATE orders SET status = 'closed' WHERE id = ?", cart().orderId)
  expect(await changeOrder({ discount_type: 'fixed', discount_value: 2 })).toBe(false)
  expect(useToast.getState().toast?.text).toMatch('encaissée sur une autre caisse')
})

test('payments taken before checkout are read with care', () => {
  const stored = [
    { media: 'gift_card', amount: 10, hold_id: 'h', redeem_id: 7 },
    { media: 'gift_card', amount: 0 },
    { media: 'bitcoin', amount: 5 },
    null,
  ]
  // An array has to match in length, too, so this also proves that the amount of zero, the unknown
  // medium and the null were dropped.
  expect(parsePrepaidLines(JSON.stringify(stored))).toMatchObject([
    { media: 'gift_card', amount: 10, hold_id: 'h' },
  ])
  // Broken JSON, JSON that is no list, and no value at all give an empty list. Showing an order
  // passes its stored text straight in, so a throw would keep the order from opening.
  expect([parsePrepaidLines('{'), parsePrepaidLines('{}'), parsePrepaidLines(null)]).toEqual([[], [], []])
})
