/*
 * Checks the life of an order through its channels: creating, updating, closing, copying, listing
 * and looking up by id. Each test opens its own shop and compares what a channel answers with the
 * rows in the database and with `told`, the messages meant for the other tills. Updates share one
 * rule, a version that starts at 1 and rises with each accepted patch, so that a writer with an
 * old copy can be refused.
 */
import { localDateISO } from '@zoltpos/pos-core/time'
import { expect, test } from 'vitest'
import { openShop } from './testing'

const pizza = { product_id: 'pizza', product_name: 'Pizza', unit_price: 10, vat_rate: 12 }

test('an order starts open and drops a table or staff member that is gone', () => {
  const { orders, told } = openShop()
  // Neither id exists, so both become null instead of failing the order, and the negative prepaid
  // amount becomes 0. Without a table there is nothing to tell the other tills.
  const { id } = orders['db:orders:create']({ table_id: 'gone', staff_id: 'gone', prepaid_total: -3 })
  expect(orders['db:orders:get'](id)).toMatchObject({
    type: 'dine-in',
    status: 'open',
    table_id: null,
    staff_id: null,
    prepaid_total: 0,
    version: 1,
    items: [],
  })
  expect(told).toEqual([])
})

test('an unknown order has no fields but an empty list of lines', () => {
  // The answer is an object even for an unknown id, so a caller must look for a field such as `id`
  // to know whether the order exists.
  expect(openShop().orders['db:orders:get']('none')).toEqual({ items: [] })
})

test('every accepted update raises the version by one, even one that names nothing known', async () => {
  const { orders, version } = openShop()
  const { id } = orders['db:orders:create']({ table_id: 't4' })
  await orders['db:orders:update'](id, { guests: 3 })
  await orders['db:orders:update'](id, { colour: 'red' } as object)
  // Creation gives 1 and the two updates before this make it 3, so the expected version fits. The
  // unknown `colour` counted as well.
  expect(await orders['db:orders:update'](id, { notes: 'x', expected_version: 3 })).toEqual({ ok: true })
  expect(version(id)).toBe(4)
})

test('a writer who knows an older version changes nothing', async () => {
  const { orders, version, row } = openShop()
  const { id } = orders['db:orders:create']({})
  await orders['db:orders:update'](id, { notes: 'newer' })
  expect(
    await orders['db:orders:update'](id, { status: 'closed', notes: 'older', expected_version: 1 }),
  ).toEqual({
    ok: false,
    reason: 'version conflict',
    currentVersion: 2,
  })
  expect(version(id)).toBe(2)
  expect(row('SELECT status, notes FROM orders')).toEqual({ status: 'open', notes: 'newer' })
})

test('closing tells the other tills which order ended', async () => {
  const { orders, told, row } = openShop()
  const { id } = orders['db:orders:create']({ table_id: 't4' })
  await orders['db:orders:update'](id, { status: 'closed' })
  // Only the last message is compared, since earlier steps may have told something too. It holds
  // both the event, with the order that ended, and the new state of the table, whose null payload
  // means that no order is on it.
  expect(told.at(-1)).toMatchObject({
    event: {
      event_type: 'table.changed',
      payload: {
        table_id: 't4',
        table_name: '4',
        occupied: false,
        ended_order_id: id,
        ended_status: 'closed',
      },
    },
    state: { entity_type: 'table', entity_id: 't4', payload: null },
  })
  expect(row<{ closed_at: string }>('SELECT closed_at FROM orders')?.closed_at).toBe(
    '2027-01-04T09:00:00.000Z',
  )
})

test('a change of service gives the lines its VAT rate and back', async () => {
  const { orders } = openShop()
  const { id } = orders['db:orders:create']({})
  // Returns the rates of all lines in their order, pizza first, so each step also shows that the
  // corkage keeps its 21.
  const rateAfter = async (patch: object) => {
    await orders['db:orders:update'](id, patch)
    return orders['db:order-items:list'](id).map((line) => line.vat_rate)
  }
  await orders['db:order-items:add']({ ...pizza, order_id: id })
  await orders['db:order-items:add']({ order_id: id, product_name: 'Corkage', unit_price: 5, vat_rate: 21 })
  expect(await rateAfter({ type: 'takeaway' })).toEqual([6, 21])
  expect(await rateAfter({ type: 'dine-in' })).toEqual([12, 21])
  // The type is dine-in again by now, so it is the price list alone that brings the pizza from 12
  // to 6.
  expect(await rateAfter({ price_list: 3 })).toEqual([6, 21])
})

test.each(['1', ''])(
  'kiosk "%s" sells sizes out of the same stock, and what this till hasn’t heard of yet',
  async (kiosk) => {
    const { orders, add, row } = openShop()
    const origin = { source: 'kiosk', kiosk } as const
    const { id: order_id } = orders['db:orders:create']({ type: 'counter', origin })
    const shirt = { product_id: 'shirt', product_name: 'Shirt · L', unit_price: 20, variant_id: 'shirt-l' }
    await add({ ...shirt, order_id, qty: 2, origin })
    // This product is not in the till's own data, so the name, price and rate sent with the line
    // have to be enough.
    await add({ order_id, product_id: 'brand-new', product_name: 'New', unit_price: 3, vat_rate: 12, origin })
    expect(row('SELECT stock_qty FROM product_variants')).toEqual({ stock_qty: 8 })
    // 2 × 20 + 3 = 43: the unknown product is on the bill like any other.
    expect(orders['db:orders:get'](order_id).total).toBe(43)
    orders['db:orders:delete'](order_id)
  },
)

test('a copy is a counter order with the same goods, nothing sent, nothing paid', async () => {
  const { orders, add, told } = openShop()
  const { id } = orders['db:orders:create']({ table_id: 't4', guests: 4, prepaid_total: 5 })
  const line = await add({ ...pizza, order_id: id, qty: 2, course: 2 })
  await orders['db:order-items:update'](line.id, {
    status: 'served',
    discount_type: 'percent',
    discount_value: 50,
  })
  // Counted after the source order is finished, so that the comparison below sees only what
  // copying itself would send.
  const before = told.length
  const copy = orders['db:orders:duplicate']({ source_order_id: id, staff_id: 'ada' })
  // The discount goes along, so the total is 2 × 10 less 50 %, which is 10. What belongs to the
  // first visit doesn't: the table, the prepaid 5 and the served status, which starts again as
  // pending.
  expect(orders['db:orders:get'](copy.ok ? copy.id : '')).toMatchObject({
    type: 'counter',
    status: 'open',
    table_id: null,
    staff_name: 'Ada',
    guests: 4,
    prepaid_total: 0,
    total: 10,
    items: [{ product_name: 'Pizza', qty: 2, course: 2, status: 'pending', discount_value: 50 }],
  })
  expect(told.length).toBe(before)
  expect(orders['db:orders:duplicate']({ source_order_id: 'none' })).toEqual({
    ok: false,
    reason: 'order not found',
  })
})

test('a copy has its menus and add-ons, but sells no gift card again, nor takes a credit twice', async () => {
  const { orders, add } = openShop()
  const { id } = orders['db:orders:create']({})
  const card = { order_id: id, product_name: 'Card', unit_price: 50, gift_card_code: '123456' }
  await add(card)
  const [bottles, note] = [{ bottles: 'returned' as const }, { credit_note: '123456' }]
  for (const credit of [bottles, note])
    await add({ order_id: id, product_name: 'Back', unit_price: -3, ...credit })
  // The gift card and both credits are left out, and as nothing else is on the order yet, there is
  // nothing to copy.
  expect(orders['db:orders:duplicate']({ source_order_id: id })).toEqual({ ok: false, reason: 'empty_order' })
  const menu = await add({ order_id: id, product_name: 'Lunch', unit_price: 12, combo_id: 'lunch' })
  await add({ order_id: id, product_name: '+ Ice', unit_price: 1, parent_item_id: menu.id })
  const copy = orders['db:orders:duplicate']({ source_order_id: id })
  const items = orders['db:order-items:list'](copy.ok ? copy.id : '')
  // The add-on must point to the menu's line in the copy. With the old id it would hang on a line
  // of the source order.
  expect(items).toMatchObject([
    { combo_id: 'lunch', combo_components: ['Pizza', 'Beer'] },
    { product_name: '+ Ice', parent_item_id: items[0]?.id },
  ])
})

test('lists keep active orders, a status, a type or a local day, newest first', async () => {
  const { orders, run } = openShop()
  // Written straight into the table, because the order of the list and the day filter depend on
  // created_at.
  const stamps = { old: '2027-01-02 22:59:59', night: '2027-01-03 23:30:00', day: '2027-01-04 12:00:00' }
  for (const [id, at] of Object.entries(stamps)) {
    run(`INSERT INTO orders (id, type, status, created_at) VALUES (?, 'takeaway', 'open', ?)`, id, at)
  }
  await orders['db:orders:update']('day', { status: 'closed' })
  await orders['db:orders:update']('old', { type: 'counter' })
  const ids = (filter: object) => orders['db:orders:list'](filter).map((order) => order.id)
  expect(ids({})).toEqual(['day', 'night', 'old'])
  // `active` wins over `status`: the closed order is left out even though its status is asked for.
  expect(ids({ active: true, status: 'closed' })).toEqual(['night', 'old'])
  expect(ids({ status: 'closed' })).toEqual(['day'])
  expect(ids({ active: true, type: 'takeaway' })).toEqual(['night'])
  // The day is worked out with the local time zone, so the test holds in any zone. Another order
  // may fall on the same local day, hence toContain.
  expect(ids({ date: localDateISO(Date.parse('2027-01-03T23:30:00Z')) })).toContain('night')
  expect(ids({ date: '2027-01-20' })).toEqual([])
})

test('a list without a day shows every active order, and of the ended ones the newest', () => {
  const { orders, till } = openShop()
  till.db.write((tx) => {
    const insert = tx.prepare(
      `INSERT INTO orders (id, type, status, created_at) VALUES (?, 'takeaway', ?, ?)`,
    )
    // Makes 250 orders: the oldest is still active and the other 249 are closed. The numbers all
    // have three digits, so the dates sort correctly as text.
    for (let day = 100; day < 350; day++)
      insert.run(`${day}`, day === 100 ? 'ready' : 'closed', `2027-${day}`)
  })
  const ids = orders['db:orders:list']({ type: 'takeaway' }).map((order) => order.id)
  // The newest 200 closed ones, 349 down to 150, and the active 100 make 201. A plain limit would
  // have dropped the oldest order, which is still being worked on.
  expect([ids.length, ids[0], ids.at(-2), ids.at(-1)]).toEqual([201, '349', '150', '100'])
})

test('of many ids the first 500 are looked up', () => {
  const { orders } = openShop()
  const { id } = orders['db:orders:create']({})
  const noise = Array.from({ length: 499 }, (_, index) => `x${index}`)
  // Here the real id is number 500 and is found. One more in front makes it number 501, and it is
  // ignored without an error, so a caller with more ids has to ask in parts.
  expect(orders['db:orders:ids-exist']([...noise, id])).toEqual([id])
  expect(orders['db:orders:ids-exist']([...noise, 'y', id])).toEqual([])
})
