/*
 * Runs the takeaway store against a shop opened for each test, whose order handlers are installed
 * as the shell's answers. Orders are created, selected and handed on with the store's own
 * functions, and the paths they navigate to are collected in `visited`. A call made straight to
 * `shop.orders` changes an order behind the store's back, as another till would. The store learns
 * of it with the next load, so the tests can hand `moveOn` an order that is out of date.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { openShop } from '../../backend/orders/testing'
import { translator } from '../shell/i18n/translator'
import { shell } from '../shell/testing'
import { useConfigStore } from '../state/config'
import { useDialogStore } from '../state/dialogs'
import {
  activeOrders,
  completedToday,
  createTakeaway,
  loadTakeaway,
  moveOn,
  selectOrder,
  type TakeawayOrder,
  useTakeawayStore,
} from './takeaway'

let shop: ReturnType<typeof openShop>
let visited: string[]
const go = (path: string) => void visited.push(path)
const orders = () => useTakeawayStore.getState().orders

// The store's list is read only after `loadTakeaway` has replaced it, so orders of an earlier
// test's shop don't count here.
beforeEach(async () => {
  await translator.changeLanguage('en')
  shell.reset()
  shop = openShop()
  visited = []
  Object.assign(shell.answers, shop.orders)
})

const form = { customer_name: 'Emma', customer_phone: '', pickup_time: '13:30' }

test('two quick taps create one order, and an unpaid one is paid before it leaves', async () => {
  // Both calls start before either has an answer, so `oneAtATime` has to drop the second.
  await Promise.all([createTakeaway(go, form), createTakeaway(go, form)])
  await loadTakeaway()
  expect(orders()).toMatchObject([{ customer_name: 'Emma', pickup_time: '13:30', price_list: 2 }])
  const receipts = vi.fn(() => 0)
  shell.answers['db:receipts:count-for-order'] = receipts
  await shop.orders['db:orders:update'](orders()[0]!.id, { status: 'ready' })
  const ready = { ...orders()[0]!, status: 'ready' } as TakeawayOrder
  // The list still says 'open' after the direct update, so the ready order is built by hand. With
  // 0 receipts it goes to payment and is not closed.
  await moveOn(go, ready)
  expect(visited).toEqual(['/pos', '/pos?pay=1'])

  shell.answers['db:receipts:count-for-order'] = () => Promise.reject(new Error('line'))
  // A count that fails is not taken for 0: the order stays active and a message appears.
  await moveOn(go, ready)
  expect(useDialogStore.getState().dialog?.message).toContain('has not been closed')
  expect(activeOrders(orders())).toHaveLength(1)

  receipts.mockReturnValue(1)
  shell.answers['db:receipts:count-for-order'] = receipts
  await moveOn(go, ready)
  expect([activeOrders(orders()).length, completedToday(orders()).length]).toEqual([0, 1])
})

test('an order that somebody else has handed on goes no step back, and shows it', async () => {
  await createTakeaway(go, form)
  await loadTakeaway()
  await selectOrder(orders()[0]!)
  const selected = () => useTakeawayStore.getState().selected
  const waiting = selected()!
  await shop.orders['db:orders:update'](waiting.id, { status: 'ready' })
  // `waiting` still says 'open' while the stored order is 'ready', so `handOn` stops at the
  // comparison; the reload afterwards brings both the list and the selection up to date.
  await moveOn(go, waiting)
  expect([selected()?.status, orders()[0]?.status]).toEqual(['ready', 'ready'])

  await shop.orders['db:orders:update'](waiting.id, { status: 'cancelled' })
  await loadTakeaway()
  expect(selected()).toBeNull()
})

test('whoever starts the next order while one is still being sent starts both', async () => {
  await createTakeaway(go, form)
  await createTakeaway(go, { ...form, customer_name: 'Tom' })
  await loadTakeaway()
  // The queue runs them one by one. Neither is about to be closed, so a changed register counter
  // would not hold them back.
  await Promise.all((orders() as TakeawayOrder[]).map((order) => moveOn(go, order)))
  expect(orders().map(({ status }) => status)).toEqual(['in-progress', 'in-progress'])

  // Paid at the register, one guest after the other.
  shell.answers['db:receipts:count-for-order'] = () => 0
  for (const { id } of orders()) await shop.orders['db:orders:update'](id, { status: 'ready' })
  await loadTakeaway()
  visited = []
  // Both calls note the same `atRegister`. The first opens the payment and raises it, so the
  // second finds another number and only reloads: one path, not two.
  await Promise.all((orders() as TakeawayOrder[]).map((order) => moveOn(go, order)))
  expect(visited).toEqual(['/pos?pay=1'])
})

test('of two quick taps on orders the last one stays on screen', async () => {
  await createTakeaway(go, form)
  await createTakeaway(go, { ...form, customer_name: 'Tom' })
  await loadTakeaway()
  const [tom, emma] = orders()
  // Tom is selected last, so Emma's answer no longer matches the selected id and is dropped. The
  // empty `items` prove that the whole order was read, as the list has no lines.
  await Promise.all([selectOrder(emma!), selectOrder(tom!)])
  expect(useTakeawayStore.getState().selected).toMatchObject({ customer_name: 'Tom', items: [] })
})

test('who starts preparing has the ticket; of what was added at last a drink is handed over, and a dish is cooked', async () => {
  useConfigStore.setState({ flags: new Set(['module.kitchen']) })
  await createTakeaway(go, form)
  await loadTakeaway()
  const [order] = orders()
  const order_id = order!.id
  const lines = () =>
    shop.till.db.prepare('SELECT product_name, status FROM order_items ORDER BY rowid').all()
  // Reads the order anew for each step, because `moveOn` does nothing with a status that is out of
  // date.
  const step = async () => moveOn(go, shop.orders['db:orders:get'](order_id) as TakeawayOrder)
  await shop.add({ order_id, product_name: 'Soup', unit_price: 5 })
  await step()
  expect(lines()).toEqual([{ product_name: 'Soup', status: 'sent' }])
  await shop.add({ order_id, product_id: 'beer', product_name: 'Beer', unit_price: 3 })
  await shop.add({ order_id, product_name: 'Pizza', unit_price: 9 })
  // From 'in-progress' to 'ready' nothing is fired or served, so beer and pizza are both still
  // pending afterwards.
  await step()
  shell.answers['db:receipts:count-for-order'] = () => 0
  // Now the order would close: the beer is marked served first, then 0 receipts lead to the
  // payment.
  await step()
  expect(visited.at(-1)).toBe('/pos?pay=1')
  // Stands for what the payment sends. Only the pizza is still pending, and firing it takes the
  // order from 'ready' back to 'in-progress'.
  await shop.orders['db:orders:fire-all'](order_id)
  expect(lines()).toEqual([
    { product_name: 'Soup', status: 'sent' },
    { product_name: 'Beer', status: 'served' },
    { product_name: 'Pizza', status: 'sent' },
  ])
  expect(shop.row('SELECT status FROM orders')).toEqual({ status: 'in-progress' })
})
