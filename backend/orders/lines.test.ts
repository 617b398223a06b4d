/*
 * Exercises the order handlers against a shop opened per test, checking what they answer and what
 * they leave in the database. Most tests start from one order, send line changes through the
 * `db:order-items:*` handlers, then read totals, version, stock or log rows back with SQL. Because
 * the tables are read directly, a wrong side effect shows up even when the handler's answer looks
 * right. Handlers that change lines are awaited, while creating an order and logging a correction
 * answer at once.
 */
import { expect, test } from 'vitest'
import { openShop } from './testing'

const shirt = { product_id: 'shirt', product_name: 'Shirt', unit_price: 20, variant_id: 'shirt-l' }
const pizza = { product_id: 'pizza', product_name: 'Pizza', unit_price: 10, vat_rate: 12 }

/**
 * Each call opens its own shop with one order in it, which is why later queries can read `orders`
 * or `order_items` without a WHERE. Fields in `order` win over the default table `t4`.
 */
function openOrder(order = {}) {
  const shop = openShop()
  return { ...shop, id: shop.orders['db:orders:create']({ table_id: 't4', ...order }).id }
}

test('each change of the lines recomputes the order and raises its version by one', async () => {
  const { orders, add, id, version, row, told } = openOrder()
  const totals = () => row('SELECT subtotal, vat_total, total FROM orders')
  const line = await add({ ...pizza, order_id: id, qty: 2 })
  // Prices include VAT: 2 × 10 = 20 at 12 % gives 20 / 1.12 = 17.86 net and 2.14 VAT.
  expect(totals()).toEqual({ subtotal: 17.86, vat_total: 2.14, total: 20 })
  await orders['db:order-items:update'](line.id, { qty: 1 })
  // The new order counts as version 1, so the add makes it 2 and this update 3.
  expect([version(id), totals()]).toEqual([3, { subtotal: 8.93, vat_total: 1.07, total: 10 }])
  await orders['db:order-items:remove'](line.id, 'ada')
  expect([version(id), totals()]).toEqual([4, { subtotal: 0, vat_total: 0, total: 0 }])
  expect(told.at(-1)?.state?.payload).toMatchObject({ order_id: id, items: [], deleted_ids: [line.id] })
})

test('a line that is sent again, because its answer got lost, is one line', async () => {
  const { orders, add, id } = openOrder()
  const line = { ...pizza, id: 'a', order_id: id }
  const first = await add(line)
  // The id chosen by the sender marks the repeat. The second call gets the first answer back and
  // its different qty is ignored, so a retry cannot alter the line.
  expect(await add({ ...line, qty: 2 })).toEqual(first)
  expect(orders['db:order-items:list'](id).map(({ qty }) => qty)).toEqual([1])
})

test('whoever rings an article up says how it was weighed, and nothing else of it', async () => {
  const { add, id, row, run } = openOrder()
  run("UPDATE products SET sold_by_weight = 1, weight_unit = 'hg' WHERE id = 'pizza'")
  // Only `unit` and `weighed` are taken from this. Station and VAT rates come back as the shop's
  // own values, and the unknown key `untaxed` is dropped.
  const said = { unit: 'hg', weighed: true, station: 'none', untaxed: true, vat: { here: 0, takeaway: 0 } }
  await add({ ...pizza, order_id: id, qty: 4, ordered_as: JSON.stringify(said) })
  const { ordered_as } = row<{ ordered_as: string }>('SELECT ordered_as FROM order_items')!
  expect(JSON.parse(ordered_as)).toMatchObject({
    ...{ id: 'pizza', unit: 'hg', weighed: true, station: 'kitchen', vat: { here: 12, takeaway: 6 } },
  })
  expect(ordered_as).not.toContain('untaxed')
})

test('a barcode is neither a quantity nor a price, whoever sends it', async () => {
  const { orders, add, id, row } = openOrder()
  const refused = { ok: false, reason: 'impossible_amount' }
  const line = await add({ ...pizza, order_id: id })
  for (const slip of [{ qty: 5_410_041_001_204 }, { unit_price: 8_000_000_000_316 }]) {
    // A refusal is returned as a value, not thrown, and adding and updating share the same limit.
    expect(await orders['db:order-items:add']({ ...pizza, order_id: id, ...slip })).toEqual(refused)
    expect(await orders['db:order-items:update'](line.id, slip)).toEqual(refused)
  }
  // Still one pizza at 10, so none of the four refused calls touched the order.
  expect(row('SELECT total FROM orders')).toEqual({ total: 10 })
})

test('an order that was given up while the guests still chose comes back with its first line', async () => {
  const { orders, add, id, version, row } = openOrder()
  const status = () => row('SELECT status, closed_at FROM orders')
  await orders['db:orders:update'](id, { status: 'cancelled' })
  const line = await add({ ...pizza, order_id: id })
  // Reopening also clears `closed_at`, and it shares one version step with the line: created 1,
  // cancelled 2, line added 3.
  expect([status(), version(id)]).toEqual([{ status: 'open', closed_at: null }, 3])
  await orders['db:orders:update'](id, { status: 'cancelled' })
  // By now the order has held a line, so cancelling it is final and a further line is refused.
  expect(await orders['db:order-items:add']({ ...pizza, order_id: id, parent_item_id: line.id })).toEqual({
    ok: false,
    reason: 'order_ended',
  })
  expect(status()).toMatchObject({ status: 'cancelled' })
})

test.each([
  ['dine-in', 1, 12],
  ['dine-in', 2, 6],
  ['delivery', 1, 6],
] as const)('a pizza on a %s order with price list %i is sold at %i %%', async (type, price_list, rate) => {
  const { add, id } = openOrder({ type, price_list })
  // The rate sent with the line, 21, loses to the one that follows from order type and price list.
  expect((await add({ ...pizza, order_id: id, vat_rate: 21 })).vat_rate).toBe(rate)
})

test.each([
  ['12345', null],
  ['123456', '123456'],
  ['12345A', null],
])('a line that sells gift card %s keeps %s', async (gift_card_code, kept) => {
  const { orders, add, id } = openOrder()
  await add({ order_id: id, product_name: 'Card', unit_price: 50, gift_card_code })
  expect(orders['db:order-items:list'](id)[0]?.gift_card_code).toBe(kept)
})

test('variant stock follows its line: from the pool first, back only what the line held too much', async () => {
  const { orders, add, id, run, row } = openOrder()
  const stock = () => ({
    ...row('SELECT stock_qty FROM product_variants'),
    ...row('SELECT variant_stock_taken AS taken FROM order_items'),
    pool: row<{ qty: number }>('SELECT qty FROM variant_stock_holds')?.qty,
  })
  run(`INSERT INTO variant_stock_holds VALUES ('shirt-l', 3)`)
  const line = await add({ ...shirt, order_id: id, qty: 2 })
  expect(stock()).toEqual({ stock_qty: 10, taken: 2, pool: 1 })
  await orders['db:order-items:update'](line.id, { qty: 5 })
  // Three more are needed: the pool gives its last 1, its row disappears, and the stock gives the
  // other 2, going from 10 to 8.
  expect(stock()).toEqual({ stock_qty: 8, taken: 5, pool: undefined })
  // Makes the line hold less than its quantity of 5, so that returns must go by
  // `variant_stock_taken` and not by the change in qty.
  run('UPDATE order_items SET variant_stock_taken = 3')
  await orders['db:order-items:update'](line.id, { qty: 4 })
  // Going from 5 to 4 returns nothing, as the line holds only 3.
  expect(stock()).toMatchObject({ stock_qty: 8, taken: 3 })
  await orders['db:order-items:update'](line.id, { qty: 2 })
  // Now 3 are held for a quantity of 2, so one goes back: 8 becomes 9.
  expect(stock()).toMatchObject({ stock_qty: 9, taken: 2 })
  await orders['db:order-items:remove'](line.id)
  // Removing the line returns the 2 it still held, to the stock and not to the pool.
  expect(row('SELECT stock_qty FROM product_variants')).toEqual({ stock_qty: 11 })
})

test('a change that the database refuses leaves line, stock and order as they were', async () => {
  const { orders, add, id, version, row } = openOrder()
  const line = await add({ ...shirt, order_id: id, qty: 2 })
  const before = version(id)
  // The cast gets an unknown status past the type checker, so the refusal comes at run time. The
  // valid qty in the same call must be undone with it.
  const change = orders['db:order-items:update'](line.id, { qty: 5, status: 'burnt' as 'sent' })
  await expect(change).rejects.toThrow()
  expect(version(id)).toBe(before)
  expect(row('SELECT stock_qty FROM product_variants')).toEqual({ stock_qty: 10 })
})

test('a voided line is traced with its amount', async () => {
  const { orders, add, id, row } = openOrder()
  const line = await add({ order_id: id, product_name: 'Soup', unit_price: 6, qty: 2 })
  await orders['db:order-items:remove'](line.id, 'ada')
  expect(
    row(`SELECT staff_id, entity_id, details FROM activity_log WHERE action = 'cart.item_void'`),
  ).toEqual({
    staff_id: 'ada',
    entity_id: id,
    details: '{"product_name":"Soup","qty":2,"amount":12,"high":true}',
  })
  // Removing a line that is already gone still answers ok, so a repeated removal does no harm.
  expect(await orders['db:order-items:remove'](line.id)).toEqual({ ok: true })
})

test('corrections are logged at the price paid; without a table the sale corrects them too', () => {
  const { orders, id, till } = openOrder()
  const counter = orders['db:orders:create']({ type: 'counter' }).id
  const soup = { product_name: 'Soup', unit_price: 6, qty: 1.00049 }
  const rows = (sql: string) => till.db.prepare(sql).all()
  // The lower of the two prices is logged: here 5 instead of 6, while a net price of 7 below
  // leaves it at 6. The quantity 1.00049 is stored as 1.
  expect(orders['db:order-corrections:add']({ ...soup, order_id: id, net_unit_price: 5 })).toEqual({
    ok: true,
  })
  expect(orders['db:order-corrections:add']({ ...soup, order_id: counter, net_unit_price: 7 })).toEqual({
    ok: true,
  })
  expect(rows('SELECT order_id, qty, unit_price FROM order_removed_items ORDER BY rowid')).toEqual([
    { order_id: id, qty: 1, unit_price: 5 },
    { order_id: counter, qty: 1, unit_price: 6 },
  ])
  // Both orders get a row in `order_removed_items`, but only the counter order, which has no
  // table, gets one here as well.
  expect(rows('SELECT order_id, qty, unit_price FROM order_corrections')).toEqual([
    { order_id: counter, qty: 1, unit_price: 6 },
  ])
  orders['db:orders:update'](counter, { status: 'refunded' })
  // Refused in turn: an order already refunded, a quantity of zero and a price of zero.
  for (const bad of [{ order_id: counter }, { order_id: id, qty: 0 }, { order_id: id, unit_price: 0 }]) {
    expect(orders['db:order-corrections:add']({ ...soup, ...bad })).toEqual({ ok: false })
  }
})
