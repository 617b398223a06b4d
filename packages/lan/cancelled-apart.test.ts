/*
 * Plays through a table that is cancelled at one till while others keep serving it, and checks
 * what is left on which bill once they hear of it. part gives each till its own copy of order-1
 * and leaves it alone; a test then acts on the copies apart. The news arrives later by one of
 * several ways: polling through heal, events or states passed to takePeerNews, or the question a
 * till asks before it acts. The tills share one hand-moved clock, so polling happens when a test
 * advances it.
 */
import { fireAll } from '@zoltpos/pos-services/kitchen/fire'
import { activeOrderOf, type OrderLine, orderById } from '@zoltpos/pos-services/orders/bill/order'
import { cancelOrder } from '@zoltpos/pos-services/orders/cancel'
import { addOrderItem, removeOrderItem, updateOrderItem } from '@zoltpos/pos-services/orders/lines'
import { peerOrderSnapshot } from '@zoltpos/pos-services/orders/peers/snapshot'
import { takeOverTable } from '@zoltpos/pos-services/tables/take-over'
import { handClock } from '@zoltpos/runtime/clock'
import { createReceipt } from '@zoltpos/sale-flow/create-receipt'
import { afterEach, expect, test, vi } from 'vitest'
import { takePeerNews } from './peers/news'
import { startLanPeer } from './peers/poll'
import { meet, type ShopTill, seat, shopTill, toldOffice } from './testing'

// A table is cancelled at one till while another one, which doesn't hear of it, goes on serving it.

const clock = handClock()
/**
 * Emptied by splice after each test, so no server is stopped twice.
 */
const open: ShopTill[] = []
afterEach(() => Promise.all(open.splice(0).map(({ lan }) => lan.stopServer())))

/** Each has the order of one soup for 10.00 on table 5, and none hears the others. */
async function part(...names: string[]) {
  const tills = await Promise.all(names.map((name) => shopTill({ clock, name })))
  for (const till of tills) {
    seat(till, 'order-1')
    // Meeting just itself leaves a till without any other in its list.
    meet([till])
  }
  open.push(...tills)
  // With two names the third place is undefined, whatever the type says; only tests that name
  // three tills may use it.
  return tills as [ShopTill, ShopTill, ShopTill]
}

const add = ({ till }: ShopTill, product_name: string, unit_price: number) =>
  addOrderItem(till, { order_id: 'order-1', product_name, unit_price, status: 'sent' })

const pay = ({ till }: ShopTill, total: number, more = {}) =>
  createReceipt(till, { order_id: 'order-1', total, payments: [{ media: 'cash', amount: total }], ...more })

/**
 * Sums up table 5 in words: an empty list for a free table, otherwise whether the bill is still
 * order-1, followed by its lines.
 */
const served = ({ till }: ShopTill) => {
  const order = activeOrderOf(till.db, 'table-5')
  if (!order) return []
  const lines = till.db
    .prepare<OrderLine>('SELECT * FROM order_items WHERE order_id = ?')
    .all(order.id)
    .map(({ qty, product_name }) => `${qty} ${product_name}`)
  return [order.id === 'order-1' ? 'the same bill' : 'a new bill', ...lines]
}

/**
 * Lets the tills hear each other again. Every attempt moves the clock by four seconds, so the
 * pollers get their turn until the expectation holds.
 */
async function heal(tills: ShopTill[], expected: () => void) {
  for (const { till, lan } of tills) startLanPeer(till, lan)
  meet(tills)
  await vi.waitFor(async () => {
    await clock.advance(4000)
    expected()
  })
}

test.each<[string, (bar: ShopTill, terrace: ShopTill) => unknown]>([
  ['the other till', (bar, terrace) => heal([bar, terrace], () => expect(served(terrace)).toHaveLength(2))],
  [
    'the back office',
    (bar, terrace) => takePeerNews(terrace.till, { events: toldOffice(bar), states: [], complete: true }),
  ],
  [
    'its question before a payment',
    async (bar, terrace) => {
      // Nobody polls here, so the question before the payment is the one way the news can come. 70
      // is the soup for 10 and the steak for 60.
      meet([bar, terrace])
      expect(await pay(terrace, 70)).toMatchObject({ reason: 'order_ended' })
    },
  ],
])('what a cancelled table ordered at another till stands on a bill: heard from %s', async (_, hear) => {
  const [bar, terrace] = await part('Bar', 'Terrace')
  // Dishes the terrace never hears of; they must not turn up on its new bill.
  for (const dish of ['Salad', 'Pizza', 'Cake']) await add(bar, dish, 9)
  expect(await cancelOrder(bar.till, 'order-1')).toEqual({ ok: true })
  await add(terrace, 'Steak', 60)
  await hear(bar, terrace)
  expect(served(terrace)).toEqual(['a new bill', '1 Steak'])
  expect(activeOrderOf(terrace.till.db, 'table-5')).toMatchObject({ total: 60, status: 'in-progress' })
  // The soup was cancelled with the table and stays on the old bill, at 10; the steak alone moves
  // to the new one, at 60.
  expect(orderById(terrace.till.db, 'order-1')).toMatchObject({ status: 'cancelled', total: 10 })
})

/** Before the kitchen has it. */
async function change({ till }: ShopTill, qty: number) {
  till.db.write((tx) => tx.prepare("UPDATE order_items SET status = 'pending'").run())
  expect(await updateOrderItem(till, 'order-1-1', { qty })).toEqual({ ok: true })
}

// The last column is what the terrace still serves. Three soups against one cancelled leave two. A
// quantity lowered to 0.5 at the bar before cancelling doesn't make the terrace's full soup a new
// order. If the table was emptied dish by dish, or a guest has paid half at the terrace, the same
// bill goes on.
test.each<[string, (bar: ShopTill) => unknown, (terrace: ShopTill) => unknown, string[]]>([
  ['more of a dish', () => {}, (terrace) => change(terrace, 3), ['a new bill', '2 Soup']],
  ['what was lowered there', (bar) => change(bar, 0.5), () => {}, []],
  ['nothing new', (bar) => add(bar, 'Cake', 9), () => {}, []],
  [
    'a steak on a table that was emptied there',
    ({ till }) => removeOrderItem(till, 'order-1-1'),
    (terrace) => add(terrace, 'Steak', 60),
    ['the same bill', '1 Steak'],
  ],
  [
    'a payment',
    (bar) => add(bar, 'Cake', 9),
    (terrace) => pay(terrace, 5, { split_people: 2, split_paid_slices: 1 }),
    ['the same bill', '1 Soup'],
  ],
])('a table is cancelled at one till; another one has %s', async (_, atBar, atTerrace, left) => {
  const [bar, terrace] = await part('Bar', 'Terrace')
  await atBar(bar)
  expect(await cancelOrder(bar.till, 'order-1')).toEqual({ ok: true })
  // Comes after the cancellation and without knowing of it, as the tills haven't met yet.
  await atTerrace(terrace)
  await heal([bar, terrace], () => expect(served(terrace)).toEqual(left))
})

test('what was ordered on a cancelled table can be paid where it was cancelled, though its till sleeps', async () => {
  const [bar, terrace] = await part('Bar', 'Terrace')
  expect(await cancelOrder(bar.till, 'order-1')).toEqual({ ok: true })
  await add(terrace, 'Steak', 60)
  // Through JSON and back, as it would arrive over the network.
  const payload = JSON.parse(JSON.stringify(peerOrderSnapshot(terrace.till.db, 'order-1')))
  const table = { entity_type: 'table', entity_id: 'table-5', payload: { order_id: 'order-1', ...payload } }
  // The bar gets the terrace's table as a mere state and can't ask the terrace anything, for they
  // haven't met.
  takePeerNews(bar.till, { events: [], states: [table], complete: true })
  const id = await takeOverTable(bar.till, 'table-5')
  expect(served(bar)).toEqual(['a new bill', '1 Steak'])
  // The bar's new bill must keep its id when the terrace comes back, or the steak would stand on
  // two bills.
  await heal([bar, terrace], () =>
    expect(activeOrderOf(terrace.till.db, 'table-5')).toMatchObject({ id, total: 60 }),
  )
})

test('who asks before he acts on a cancelled table acts on what was ordered there since', async () => {
  const [bar, terrace, kitchen] = await part('Bar', 'Terrace', 'Kitchen')
  expect(await cancelOrder(bar.till, 'order-1')).toEqual({ ok: true })
  // Both add a steak to their own copy; the status is left out so that fireAll has something to
  // send.
  for (const { till } of [terrace, kitchen])
    await addOrderItem(till, { order_id: 'order-1', product_name: 'Steak', unit_price: 60 })
  meet([bar, terrace])
  // The question before firing brings the cancellation. One dish is fired, the steak, from a new
  // bill.
  expect(await fireAll(terrace.till, 'order-1')).toEqual({ ok: true, fired: 1 })
  expect(served(terrace)).toEqual(['a new bill', '1 Steak'])
  // He sees the steak, and cancels it too.
  meet([bar, kitchen])
  // The kitchen hears of the bar's cancellation on asking, but its own cancel covers the steak
  // too, so no new bill remains.
  expect(await cancelOrder(kitchen.till, 'order-1')).toEqual({ ok: true })
  expect(served(kitchen)).toEqual([])
})

test('a cancelled table stays so at a till that knew none of its dishes, though another one still serves them', async () => {
  const [bar, terrace, kitchen] = await part('Bar', 'Terrace', 'Kitchen')
  // The bar keeps the order with its total of 10 but loses its lines, so it has no dishes to
  // compare with.
  bar.till.db.write((tx) => tx.prepare('DELETE FROM order_items').run())
  expect(await cancelOrder(terrace.till, 'order-1')).toEqual({ ok: true })
  meet([bar, terrace, kitchen])
  // Only the bar polls. It hears of the cancellation from the terrace and of a served soup from
  // the kitchen, and must not open the table again.
  startLanPeer(bar.till, bar.lan)
  await vi.waitFor(async () => {
    await clock.advance(4000)
    expect(orderById(bar.till.db, 'order-1')).toMatchObject({ status: 'cancelled', total: 10 })
  })
})
