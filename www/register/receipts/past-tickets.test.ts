/*
 * Runs the store of past tickets against a register with real receipt channels and checks what
 * reopening, copying and refunding do to the cart and the database. Each test starts with one paid
 * ticket, number 1, whose order isn't the one in the register. Reopening waits for the cashier's
 * answer in a dialog, so those tests start it, answer through the dialog store and only then await
 * it.
 */
import '../../shell/testing'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { receiptChannels } from '../../../backend/receipts/channels'
import { translator } from '../../shell/i18n/translator'
import { shell } from '../../shell/testing'
import { useDialogStore } from '../../state/dialogs'
import { addProduct } from '../cart/adding'
import { useCartStore } from '../cart/cart'
import { usePosScreenStore } from '../screen'
import { openRegister } from '../testing'
import { canFixPayment, canReopen, createPastTickets } from './past-tickets'

let shop: Awaited<ReturnType<typeof openRegister>>
let sold: string
/**
 * Does nothing until the first test has entered the register; after that it leaves the visit of
 * the test before.
 */
let leave = () => {}
const cart = () => useCartStore.getState()
const onLoaded = vi.fn()

/** Table 4 had a pizza, paid by card; the register stands at the counter. */
beforeEach(async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  await translator.changeLanguage('en')
  shop = await openRegister()
  const receipts = receiptChannels(shop.till)
  Object.assign(shell.answers, receipts)
  const { id } = shop.orders['db:orders:create']({ type: 'dine-in', table_id: 't4', guests: 3 })
  sold = id
  await shop.add({ order_id: sold, product_id: 'pizza', product_name: 'Pizza', unit_price: 10, vat_rate: 12 })
  await receipts['db:receipts:create']({
    order_id: sold,
    total: 10,
    payments: [{ media: 'card', amount: 10 }],
  })
  leave()
  leave = shop.enter()
  // Entering gives the register an order of its own, but not at once; the tests need it to be
  // there.
  await vi.waitFor(() => expect(cart().orderId).toBeTruthy())
  onLoaded.mockReset()
})
afterEach(() => {
  // A question left open by a failed test would otherwise still stand in the shared store for the
  // next one.
  useDialogStore.getState().cancel()
  vi.restoreAllMocks()
})

/**
 * Makes a new store each time, so a second call sees the ticket as it is in the database by then.
 */
async function openTicket(number = '1') {
  const tickets = createPastTickets(onLoaded).getState
  tickets().typeNumber(number)
  await tickets().search()
  await tickets().open(tickets().list[0]!.id)
  return tickets
}

const asked = (text: string) =>
  vi.waitFor(() => expect(useDialogStore.getState().dialog?.message).toContain(text))

test('a ticket that is taken up again is void, and its order stands in the register', async () => {
  const tickets = await openTicket()
  // Kept now, because reopening puts another order in its place.
  const counter = cart().orderId!
  // Not awaited yet: it can't end before the question below is answered.
  const loading = tickets().load('reopen')
  await asked('Reopen ticket #1?')
  useDialogStore.getState().submit()
  await loading
  expect([cart().orderId, cart().tableId, cart().guests, shop.cart()]).toEqual([
    sold,
    't4',
    3,
    ['1 Pizza 10'],
  ])
  expect(usePosScreenStore.getState().orderMeta.paid_amount).toBe(0)
  expect(onLoaded).toHaveBeenCalled()
  expect(shop.row('SELECT voided FROM receipts')).toEqual({ voided: 1 })
  // Nobody rang anything up on it.
  expect(shop.row('SELECT status FROM orders WHERE id = ?', counter)).toEqual({ status: 'cancelled' })
  // What the guests change now was never on that ticket.
  await shop.orders['db:order-items:remove'](cart().items[0]!.db_id!)
  // The ticket is void by now, so it can be neither reopened nor corrected. It still lists the
  // pizza, although the line was just removed from the order.
  const fresh = await openTicket()
  expect([canReopen(fresh().shown!), canFixPayment(fresh().shown!)]).toEqual([false, false])
  expect([fresh().list[0]!.item_count, fresh().shown!.items]).toMatchObject([1, [{ product_name: 'Pizza' }]])
})

test('a refund can’t be taken up again', async () => {
  await receiptChannels(shop.till)['db:receipts:refund']({
    number: 1,
    items: [{ order_item_id: String(shop.row('SELECT id FROM order_items')!.id), qty: 1 }],
    method: 'cash',
  })
  // The sale was number 1, so its refund is number 2, and the one pizza given back stands on it as
  // -1.
  const tickets = await openTicket('2')
  expect([canReopen(tickets().shown!), tickets().shown!.items]).toMatchObject([false, [{ qty: -1 }]])
})

test('a copy is a new counter sale; the ticket stays', async () => {
  const tickets = await openTicket()
  await tickets().load('duplicate')
  expect([cart().orderId === sold, cart().tableId, shop.cart()]).toEqual([false, null, ['1 Pizza 10']])
  expect(shop.row('SELECT voided FROM receipts')).toEqual({ voided: 0 })
  expect(shell.called('activity:log')).toMatchObject([[{ action: 'ticket.duplicate' }]])
})

test('the fiscal printer asks for the paper of each part of a split bill', async () => {
  const need = { z: false, doc: true }
  const answers = [
    { ok: false, reason: 'rt_ref_required', receipt_id: 'a', need, known: { z: 12 } },
    { ok: false, reason: 'rt_ref_required', receipt_id: 'b', need, known: { z: 12 } },
    { ok: false, reason: 'rt_refused', code: 'X', message: 'no paper' },
  ]
  // Replaces the real channel by three prepared answers, one per call: two ask for a paper, the
  // third refuses.
  shell.answers['db:orders:reopen'] = () => answers.shift()
  const tickets = await openTicket()
  const loading = tickets().load('reopen')
  await asked('Reopen ticket #1?')
  useDialogStore.getState().submit()
  // Only the document number is needed, as `z` is known to be 12; typing "7" gives the paper { z:
  // 12, doc: 7 }.
  for (const doc of ['7', '8']) {
    await vi.waitFor(() => expect(useDialogStore.getState().dialog?.kind).toBe('prompt'))
    useDialogStore.getState().setValue(doc)
    useDialogStore.getState().submit()
  }
  await loading
  // Nothing is void before the last number is there.
  expect(shell.called('db:orders:reopen').at(-1)![2]).toEqual([
    { receipt_id: 'a', z: 12, doc: 7 },
    { receipt_id: 'b', z: 12, doc: 8 },
  ])
  // After the refusal the dialog isn't told to close, the cart is still empty, and the message
  // carries the printer's own words.
  expect([onLoaded.mock.calls, shop.cart(), tickets().message]).toEqual([
    [],
    [],
    { ok: false, text: 'The fiscal printer refused the void: no paper. The receipt stays valid.' },
  ])
})

test('what is in the cart stays there', async () => {
  const tickets = await openTicket()
  // One article is enough for the copy to be refused, and the beer stays as it was.
  await addProduct(shop.product('beer'))
  await tickets().load('duplicate')
  expect([shop.cart(), tickets().message?.ok]).toEqual([['1 Beer 4'], false])
})
