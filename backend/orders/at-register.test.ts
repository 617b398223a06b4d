/*
 * Checks which open orders the register lists, given the modules that are switched on. An order
 * that another page shows stays off the list, and comes onto it when that page's module is off or
 * the page cannot show it. The tests create orders through the same channels as the interface,
 * then add lines, pay and close, and read the list again after each step.
 */
import { accepted, testCloud } from '@zoltpos/cloud-sync/line/testing'
import { fetchDeliveryOrders } from '@zoltpos/cloud-sync/orders/remote-orders'
import type { IntakeEntry } from '@zoltpos/pos-core/intake'
import type { NewOrder } from '@zoltpos/pos-services/orders/bill/answers'
import { writePhoneOrder } from '@zoltpos/pos-services/orders/outside/phone-order'
import { expect, test } from 'vitest'
import { openCounter } from '../receipts/testing'

/**
 * The one delivery the platform still knows: `delivery-d1` below matches it, `delivery-d0` does
 * not.
 */
const delivery = { id: 'd1', status: 'confirmed', handled_here: true, lines: [], items: [], total: 10 }

async function openShopWith(modules: string[]) {
  const cloud = testCloud(() => accepted({ ok: true, orders: [delivery], count: 1 }))
  const shop = openCounter({ cloud })
  // Every flag goes off first, so that only the modules given count, whatever the database starts
  // with.
  shop.run('UPDATE feature_flags SET enabled = 0')
  for (const module of modules)
    shop.run('INSERT OR REPLACE INTO feature_flags (key, enabled) VALUES (?, 1)', `module.${module}`)
  // Comes after the flags, so that the delivery is fetched with the test's modules in force.
  await fetchDeliveryOrders(shop.till)
  const names = () => {
    // The counter's current order shows as `counter`; others by customer, else table, else source.
    // A guest's order with neither name nor table therefore reads `self`.
    const { orders, counter } = shop.orders['db:orders:at-register']()
    return orders.map(({ id, customer_name, table_name, source }) =>
      id === counter ? 'counter' : (customer_name ?? table_name ?? source),
    )
  }
  return { ...shop, names }
}

const kiosk = { source: 'kiosk', kiosk: '1' } as const
const uber = { source: 'delivery', platform: 'ubereats' } as const
const EVERY = ['tables', 'takeaway', 'kiosk', 'self_order', 'delivery_integrations']

// The third column names the one module to switch off, null for none; the last one is what the
// register lists while the order is unpaid.
test.each<[string, NewOrder, without: string | null, string[]]>([
  [
    "a guest's order by QR code without a table",
    { type: 'counter', origin: { source: 'self' } },
    null,
    ['self'],
  ],
  [
    "a guest's order for a table that is gone",
    { table_id: 'old', table_label: 'Table 9', origin: { source: 'self' } },
    null,
    ['Table 9'],
  ],
  ["a named customer's copy", { type: 'counter', customer_name: 'Cem' }, null, ['Cem']],
  ['an order at a table', { table_id: 't4' }, null, []],
  ['an order at a table, without a floor plan', { table_id: 't4' }, 'tables', ['4']],
  ['a web order', { type: 'takeaway', customer_name: 'Emma' }, null, []],
  ['a web order without a takeaway page', { type: 'takeaway', customer_name: 'Emma' }, 'takeaway', ['Emma']],
  ['a delivery', { id: 'delivery-d1', type: 'delivery', customer_name: 'Uber 1', origin: uber }, null, []],
  [
    'a delivery that the platform has forgotten',
    { id: 'delivery-d0', type: 'delivery', customer_name: 'Uber 0', origin: uber },
    null,
    ['Uber 0'],
  ],
  ["a kiosk's guest", { id: 'kiosk-k1', type: 'counter', customer_name: 'Kiosk 1', origin: kiosk }, null, []],
  [
    "a kiosk's guest, with the kiosks switched off",
    { id: 'kiosk-k1', type: 'counter', customer_name: 'Kiosk 1', origin: kiosk },
    'kiosk',
    ['Kiosk 1'],
  ],
])('%s stands at the register unless another page has it, until it is paid', async (_, order, off, there) => {
  const { orders, add, pay, names, till } = await openShopWith(EVERY.filter((module) => module !== off))
  const { id } = orders['db:orders:create'](order)
  // `kiosk-k1` gives the source `kiosk` and the outside id `k1`. For an order without a given id
  // the parts mean nothing, and no intake entry is written.
  const [source, outsideId] = id.split('-') as [IntakeEntry['source'], string]
  // Only a kiosk's order waits to be rung up; a delivery's entry carries null here.
  const toRingUp = source === 'kiosk' ? { localOrderId: id, at: till.clock.now() } : null
  const entry = { source, newOrderId: id, localOrderId: id, fired: true, resolved: true, toRingUp }
  if (order.id) orders['intake:put'](`${source}:${outsideId}`, entry as IntakeEntry)
  // An order without lines is not listed, even where the register will have it.
  expect(names()).toEqual([])
  await add({ order_id: id, product_name: 'Soup', unit_price: 5 })
  expect(names()).toEqual(there)
  await pay(id, 5)
  await orders['db:orders:update'](id, { status: 'closed' })
  expect(names()).toEqual([])
  // Paying has ended the wait of a kiosk's order. For the other sources there is no entry under
  // this key, which gives null as well.
  expect(orders['intake:entries']()[`kiosk:${outsideId}`]?.toRingUp ?? null).toBeNull()
})

test("what a waiter's phone sends for nobody's table is no part of the next sale at the counter", async () => {
  const { till, orders, add, names } = await openShopWith(EVERY)
  const line = { product_id: null, product_name: 'Soup', qty: 1, unit_price: 5, vat_rate: 12, notes: null }
  const phone = { customer_name: null, origin_device: null, adds_to_ready: true, lines: [line] }
  await writePhoneOrder(till, { ...phone, table_id: 'gone' })
  // The phone's order is listed but does not become the counter's, so the next sale cannot pick it
  // up.
  expect(orders['db:orders:at-register']()).toMatchObject({ counter: null, count: 1 })
  const { id } = orders['db:orders:create']({ type: 'counter' })
  await add({ order_id: id, product_name: 'Beer', unit_price: 4 })
  // Two orders are listed and the count is 1: it leaves out the counter's own.
  expect([names(), orders['db:orders:at-register']().count]).toEqual([['phone', 'counter'], 1])
})

// The `retail_ui` flag outweighs the page modules, which are all on here too.
test('in the shop layout no other page is in sight, and the register lists them all', async () => {
  const { orders, add, names, pay } = await openShopWith([...EVERY, 'retail_ui'])
  for (const order of [{ table_id: 't4' }, { type: 'takeaway', customer_name: 'Emma' }] as const) {
    const { id } = orders['db:orders:create'](order)
    await add({ order_id: id, product_name: 'Soup', unit_price: 5 })
  }
  expect(names()).toEqual(['4', 'Emma'])
  const [table, emma] = orders['db:orders:at-register']().orders.map(({ id }) => id) as [string, string]
  await orders['db:orders:add-payment'](table, { id: 'gift', media: 'gift_card', amount: 2 })
  // The gift card paid 2 of the table's 5, which leaves 3; nothing is paid on Emma's 5.
  expect(orders['db:orders:at-register']().orders.map(({ due }) => due)).toEqual([3, 5])
  await pay(emma, 5)
  expect(await orders['db:orders:update'](emma, { status: 'closed' })).toEqual({ ok: true })
})

test('of two bills on one table the floor plan opens one, and the register has the other', async () => {
  const { orders, add, names } = await openShopWith(EVERY)
  for (const name of ['Soup', 'Beer']) {
    const { id } = orders['db:orders:create']({ table_id: 't4' })
    await add({ order_id: id, product_name: name, unit_price: 5 })
  }
  // Both bills would read `4`, so a single entry shows that just one of them is listed.
  expect(names()).toEqual(['4'])
})

test("a kiosk's takeaway leaves the kiosk's list with its receipt, although it is still to be fetched", async () => {
  const { orders, order, pay, till, row } = await openShopWith(EVERY)
  order('k', [{}], { type: 'takeaway', customer_name: 'Kiosk 1', origin_device: 'KIOSK-1' })
  const toRingUp = { localOrderId: 'k', at: till.clock.now() }
  orders['intake:put']('kiosk:k', { source: 'kiosk', newOrderId: 'k', toRingUp } as IntakeEntry)
  const waits = () => orders['intake:entries']()['kiosk:k']?.toRingUp?.localOrderId
  expect(waits()).toBe('k')
  await pay('k', 10)
  // The payment clears `toRingUp` but leaves the order open, because the two are separate: one is
  // the kiosk's list, the other the handing over.
  expect([waits(), row("SELECT status FROM orders WHERE id = 'k'")]).toEqual([undefined, { status: 'open' }])
})

test('what is added to a takeaway order that is paid and ready joins it: only handing it over ends it', async () => {
  const { orders, order, pay } = await openShopWith(EVERY)
  order('e', [{}], { type: 'takeaway', customer_name: 'Emma' })
  await pay('e', 10)
  await orders['db:orders:update']('e', { status: 'ready' })
  await orders['db:order-items:add']({ order_id: 'e', product_name: 'Beer', unit_price: 4 })
  // The order keeps its status `ready` and holds both items; a new line neither reopens it nor
  // starts another order.
  expect(orders['db:orders:get']('e')).toMatchObject({ status: 'ready', items: [{}, {}] })
})
