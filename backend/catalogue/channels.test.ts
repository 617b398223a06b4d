/*
 * Drives the catalogue through its channels, as the interface does, against a fresh test store and
 * a back office that is played by `testCloud`. The tests look at both ends: what the lists return
 * afterwards, and which requests reached `cloud.asked`, in which order. Sending happens after the
 * call returns, so tests that count requests first let the event loop turn once. Replacing
 * `cloud.reply` or `cloud.throttled` plays a back office that is unreachable or silent.
 */
import { retryCatalogOutbox } from '@zoltpos/cloud-sync/catalogue/catalog-outbox'
import { productRows } from '@zoltpos/cloud-sync/catalogue/catalogue-rows'
import { accepted, testCloud, unreachable } from '@zoltpos/cloud-sync/line/testing'
import { openTestStore } from '@zoltpos/local-db/testing'
import { testTill } from '@zoltpos/till/testing'
import { beforeEach, expect, test } from 'vitest'
import { catalogueChannels } from './channels'

let cloud = testCloud()
let till = testTill(openTestStore())
let call = catalogueChannels(till)

// The channels keep the till they were built with, so all three are made anew together; a new till
// alone would leave `call` on the old store.
beforeEach(() => {
  cloud = testCloud()
  till = testTill(openTestStore(), { cloud })
  call = catalogueChannels(till)
})

/**
 * Writes straight into the store, for variants and orders, which no catalogue channel creates.
 */
const run = (sql: string, ...values: (string | number | null)[]) =>
  till.db.write((tx) => tx.prepare(sql).run(...values))
const names = async () => (await call['db:products:list']()).rows().map(({ name }) => name)

test('products come in the order of their categories, and go with a category that is switched off', async () => {
  const { id: mains } = call['db:categories:create']({ name: 'Mains' })
  const { id: drinks } = call['db:categories:create']({ name: 'Drinks', printer_target: 'bar' })
  call['db:products:create']({ name: 'Bag', price: 0.1 })
  call['db:products:create']({ name: 'Water', price: 2, category_id: drinks })
  call['db:products:create']({ name: 'Steak', price: 20, category_id: mains })
  call['db:products:create']({ name: 'Soup', price: 5, category_id: mains })
  // Bag was made first but has no category, so it comes last. Steak and Soup lead because Mains
  // was created before Drinks.
  expect(await names()).toEqual(['Steak', 'Soup', 'Water', 'Bag'])

  call['db:categories:update'](mains, { active: 0 })
  expect(await names()).toEqual(['Water', 'Bag'])
  expect((await call['db:categories:list']()).map(({ name }) => name)).toEqual(['Drinks'])
})

test('the articles of a deleted category have none, whatever the back office still says', async () => {
  const { id: mains } = call['db:categories:create']({ name: 'Mains' })
  const { id } = call['db:products:create']({ name: 'Soup', price: 5, category_id: mains })
  // The deletion can't be delivered now, yet it must hold here at once and wait to be sent.
  cloud.reply = () => unreachable
  call['db:categories:delete'](mains)
  await new Promise(setImmediate)
  const listed = async () => (await call['db:products:list']()).rows().map((row) => row.category_id)
  expect(await listed()).toEqual([null])
  // Plays a back office that still lists the category and still puts the soup in it; the row made
  // from that must not bring the category back.
  const toRow = productRows(till.db, 'master', [{ id: mains }])
  expect(toRow({ id, name: 'Soup', price: 5, category_id: mains }, undefined)).toMatchObject({
    category_id: null,
  })
  // Once it has heard that, it names the category no more.
  cloud.reply = () => accepted()
  // The attempts that failed above are in `asked` too, so only what comes after this count is
  // compared. The article has to leave its category before the category itself is deleted.
  const before = cloud.asked.length
  await retryCatalogOutbox(till)
  expect(cloud.asked.slice(before).map(({ path, body }) => [path, body])).toEqual([
    ['/api/pos/products', expect.objectContaining({ id, category_id: null, active: 1 })],
    [`/api/pos/categories/${mains}/delete`, {}],
  ])
})

test('of two articles with one code the first is sold', async () => {
  for (const [name, sort_order] of [
    ['Old', 9],
    ['New', 1],
  ] as const) {
    // The code is given twice, and the article created later wins, since its sort order 1 comes
    // before 9.
    const { id } = call['db:products:create']({ name, price: 5, barcode: '111' })
    call['db:products:update'](id, { sort_order })
  }
  expect(await call['db:products:by-barcode']('111')).toMatchObject({ name: 'New' })
})

test('a till that has articles shows them while the back office is silent', async () => {
  call['db:products:create']({ name: 'Soup', price: 5 })
  // This promise never settles, so a list that waited for the back office would hang the test.
  cloud.throttled = () => new Promise(() => {})
  expect([await names(), await call['db:categories:list']()]).toEqual([['Soup'], []])
})

test('the articles are read again only when one has changed', async () => {
  const { id } = call['db:products:create']({ name: 'Shirt', price: 15 })
  run("INSERT INTO product_variants (id, product_id, name, stock_qty) VALUES ('red', ?, 'Red', 10)", id)
  const list = await call['db:products:list']()
  call['db:variants:consume']('red', 2)
  run("INSERT INTO orders (id) VALUES ('o')")
  // `toBe` asks for the very same object: neither stock taken from a variant nor a new order may
  // cause another read.
  expect(await call['db:products:list']()).toBe(list)
  // Without its one active variant the shirt has none, so the list is read anew. The old list
  // keeps its 1 beside the new 0.
  run("UPDATE product_variants SET active = 0 WHERE id = 'red'")
  expect([list, await call['db:products:list']()].map((each) => each.rows()[0]?.has_variants)).toEqual([1, 0])
})

test('every local change is told to the back office with the whole row', async () => {
  const { id } = call['db:products:create']({ name: 'Soup', price: 5, staff_id: 'ada' })
  // The first patch also tries to change the id, and what is sent must still carry the real one.
  const changes = [
    () => call['db:products:update'](id, { price: 6, id: 'x' }),
    () => call['db:products:update'](id, { created_at: 'never' }),
    () => call['db:products:delete'](id),
    () => call['db:products:restore'](id),
  ]
  for (const change of changes) {
    // What is changed again before it has left is sent once, as it is then.
    await new Promise(setImmediate)
    change()
  }
  await new Promise(setImmediate)
  // One creation and four changes give five requests. The second update names no price, yet its
  // request has the 6 from before, because the stored row is sent and not the patch. A deletion
  // goes to a path of its own with an empty body.
  expect(cloud.asked.map(({ path, body }) => [path, body])).toEqual([
    ['/api/pos/products', expect.objectContaining({ staff_id: 'ada', id, price: 5, vat_rate: 10 })],
    ['/api/pos/products', expect.objectContaining({ id, price: 6, name: 'Soup' })],
    ['/api/pos/products', expect.objectContaining({ id, price: 6 })],
    [`/api/pos/products/${id}/delete`, {}],
    ['/api/pos/products', expect.objectContaining({ id, active: 1 })],
  ])
})

test('a renamed article has its new name in the shop’s own language too, and keeps its translations', async () => {
  const name_translations = JSON.stringify({ it: 'Zuppa', en: 'Soup', nl: 'Soep' })
  const { id } = call['db:products:create']({ name: 'Zuppa', price: 5 })
  call['db:products:update'](id, { name_translations })
  // Only the Italian entry follows the new name, from Zuppa to Minestra; the English and Dutch
  // ones stay as they were stored.
  call['db:products:update'](id, { name: 'Minestra' })
  const [renamed] = till.db.prepare('SELECT name_translations FROM products WHERE id = ?').all(id)
  expect(JSON.parse(String(renamed?.name_translations))).toEqual({ it: 'Minestra', en: 'Soup', nl: 'Soep' })
})

test('a known barcode never waits for the back office, and an unknown one for three seconds', async () => {
  call['db:products:create']({ name: 'Shirt', price: 15, barcode: '111' })
  cloud.throttled = () => new Promise(() => {})
  expect(await call['db:products:by-barcode']('111')).toMatchObject({ name: 'Shirt' })
  // The call is started but not awaited, because its time limit runs on the test clock, which
  // moves only in the next line. Awaiting it here would hang.
  const unknown = call['db:products:by-barcode']('999')
  await till.clock.advance(3_000)
  expect(await unknown).toBeNull()
})

test('a barcode finds the product first, then the variant that carries it, at its own price', async () => {
  const { id } = call['db:products:create']({ name: 'Shirt', price: 15, barcode: '111' })
  const variant =
    'INSERT INTO product_variants (id, product_id, name, price, price_modifier, barcode) VALUES (?,?,?,?,?,?)'
  // Small has no price of its own, so it costs 15 plus 2, which is 17. Large has one: 12.345 is
  // rounded to 12.35 and its modifier of 99 plays no part.
  run(variant, 'small', id, 'Small', null, 2, '111')
  run(variant, 'large', id, 'Large', 12.345, 99, '222')
  expect(call['db:variants:list'](id).map(({ name, price }) => [name, price])).toEqual([
    ['Large', 12.35],
    ['Small', 17],
  ])
  // The modifier counts on a price list too: 14 plus 2 is 16 for Small. List 3 isn't set on the
  // product, so Small shows its ordinary 17 there, while Large, with its own price, has no price
  // for list 2.
  call['db:products:update'](id, { price_list2: 14 })
  expect(call['db:variants:list'](id)).toMatchObject([
    { price: 12.35, price_list2: null },
    { price: 17, price_list2: 16, price_list3: 17 },
  ])
  // Shirt and Small share this code and the product wins; the spaces around the code don't matter.
  expect(await call['db:products:by-barcode'](' 111 ')).not.toHaveProperty('matched_variant')
  expect(await call['db:products:by-barcode']('222')).toMatchObject({
    id,
    matched_variant: { id: 'large', price: 12.35 },
  })
  expect(call['db:variants:codes']()).toMatchObject([
    { name: 'Shirt · Large', barcode: '222' },
    { name: 'Shirt · Small', barcode: '111' },
  ])
  call['db:products:delete'](id)
  expect(await call['db:products:by-barcode']('222')).toBeNull()
})

test('no product takes the code of a gift card or a coupon', () => {
  // Thirteen digits that begin with 29 are still an ordinary barcode. Fourteen that begin with 29
  // or 28 are refused, on creation as well as on a change.
  const { id } = call['db:products:create']({ name: 'Soup', price: 5, barcode: '2912345678901' })
  expect(() => call['db:products:update'](id, { barcode: '29123456789012' })).toThrow('barcode_reserved')
  expect(() => call['db:products:create']({ name: 'X', price: 1, barcode: '28123456789012' })).toThrow(
    'barcode_reserved',
  )
})

test('many products go into the trash and come back, with one trace each way', () => {
  const ids = Array.from({ length: 60 }, (_, i) => call['db:products:create']({ name: `P${i}`, price: 1 }).id)
  // The empty id isn't counted, so 61 entries give 60. Each trace names no more than 50 of them.
  expect(call['db:products:delete-many'](['', ...ids])).toEqual({ ok: true, count: 60 })
  expect(call['db:products:list-deleted']()[0]).toMatchObject({ name: 'P59', category_name: null })
  expect(call['db:products:restore'](ids)).toEqual({ ok: true, count: 60 })
  const traces = till.db.prepare<{ action: string; details: string }>(
    'SELECT action, details FROM activity_log',
  )
  expect(traces.all().map(({ action, details }) => [action, JSON.parse(details).ids.length])).toEqual([
    ['products.delete_many', 50],
    ['products.restore', 50],
  ])
})

test('a variant in the cart takes stock, and only what no order line holds goes back', () => {
  const { id } = call['db:products:create']({ name: 'Shirt', price: 15 })
  run("INSERT INTO product_variants (id, product_id, name, stock_qty) VALUES ('red', ?, 'Red', 10)", id)
  run("INSERT INTO orders (id, status) VALUES ('o', 'open')")
  run(
    `INSERT INTO order_items (id, order_id, product_name, qty, unit_price, variant_id, variant_stock_taken)
     VALUES ('l', 'o', 'Shirt', 3, 15, 'red', 2)`,
  )
  const stock = () => call['db:variants:list'](id)[0]?.stock_qty
  expect(call['db:variants:consume']('red', 2)).toEqual({ ok: true })
  expect(stock()).toBe(8)
  // Taking 2 brought the stock from 10 to 8. Five are offered back, but only those 2 are accepted,
  // so it ends at 10 again and a second release finds nothing left to return.
  expect(call['db:variants:release']('red', 5)).toEqual({ ok: true, released: 2 })
  expect(stock()).toBe(10)
  expect(call['db:variants:release']('red', 5)).toEqual({ ok: true, released: 0 })
  expect(call['db:variants:consume']('red', 0)).toEqual({ ok: false })
})
