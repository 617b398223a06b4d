/*
 * Runs the phone routes over real HTTP against a till that is set up anew for each test. The
 * helpers take a phone through pairing and approval, and the tests then check both what the phone
 * is answered and what ends up in the till's database. Covered are pairing and lock-out, the menu
 * with its pictures, orders and their refusals, and the seating of tables.
 */
import { afterEach, beforeEach, expect, test } from 'vitest'
import { type ShopTill, shopTill } from '../testing'
import { addPhoneDevice, listPhoneDevices, resolvePhoneDevice } from './devices'

let bar: ShopTill
beforeEach(async () => {
  bar = await shopTill()
  // One product on sale, one that is inactive and must neither show nor sell, and a table in its
  // room.
  bar.till.db.write((tx) => {
    tx.prepare("INSERT INTO products (id, name, price, vat_rate) VALUES ('soup', 'Soup', 6.5, 10)").run()
    tx.prepare(
      "INSERT INTO products (id, name, price, vat_rate, active) VALUES ('old', 'Old', 5, 10, 0)",
    ).run()
    tx.prepare("INSERT INTO rooms (id, name) VALUES ('room', 'Room')").run()
    tx.prepare("INSERT INTO tables (id, room_id, name) VALUES ('table-5', 'room', '5')").run()
  })
})
afterEach(() => bar.lan.stopServer())

async function ask(path: string, { token = '', body }: { token?: string; body?: object } = {}) {
  const answer = await fetch(bar.url + path, {
    method: body ? 'POST' : 'GET',
    headers: { 'x-phone-token': token, ...(body && { 'Content-Type': 'application/json' }) },
    body: body && JSON.stringify(body),
  })
  // The JSON is spread over the HTTP status, so an answer with its own status field hides the
  // number: pairing gives 'pending', while a refusal gives 401.
  return { status: answer.status, ...(await answer.json()) }
}

/**
 * With null as address, the remembered choice, if there is one, decides which URL is offered.
 */
const startPairing = () => bar.lan.pairing.start(null, bar.lan.urlOf)

/**
 * Takes the same steps as a real phone, because the token can be fetched only after the approval.
 */
async function pairedPhone() {
  const { id } = await ask('/phone/pair', { body: { code: startPairing().code, hardware_id: 'phone-1' } })
  resolvePhoneDevice(bar.till.db, id, 'approve')
  const { token } = await ask(`/phone/pair/${id}`)
  return { id, token }
}

test('a phone is let in by its code and by somebody at the till', async () => {
  const { code, url } = startPairing()
  expect(url).toBe(bar.url)
  // Lower case and blanks around the code must not matter, as people type it by hand.
  const body = { code: ` ${code.toLowerCase()} `, device_name: "Sara's phone" }
  const { id, status } = await ask('/phone/pair', { body })
  expect(status).toBe('pending')
  // The same body fails the second time, since the first pairing used up the code.
  expect(await ask('/phone/pair', { body })).toMatchObject({ status: 401, reason: 'invalid_code' })
  expect(listPhoneDevices(bar.till.db)).toMatchObject([
    { id, device_name: "Sara's phone", status: 'pending' },
  ])
  expect((await ask(`/phone/pair/${id}`)).token).toBeNull()

  resolvePhoneDevice(bar.till.db, id, 'approve')
  const { token } = await ask(`/phone/pair/${id}`)
  expect((await ask('/phone/tables', { token })).tables).toMatchObject([{ name: '5', occupied: false }])

  resolvePhoneDevice(bar.till.db, id, 'revoke')
  expect((await ask('/phone/tables', { token })).status).toBe(401)
  // The row and its token still exist, but a revoked phone isn't told the token any more.
  expect((await ask(`/phone/pair/${id}`)).token).toBeNull()
  // One that the back office knows can't be locked out here.
  expect(resolvePhoneDevice(bar.till.db, 'paired elsewhere', 'revoke')).toEqual({ ok: false })
})

test('a phone can be locked out however many newer ones there are', async () => {
  const { id } = await pairedPhone()
  for (let n = 0; n < 60; n++)
    addPhoneDevice(bar.till.db, { code: 'x', name: `Phone ${n}`, hardwareId: null })
  // The list runs from new to old, so the first phone must come last, behind the 60 added later. A
  // limit on the query would drop it.
  expect(listPhoneDevices(bar.till.db).at(-1)).toMatchObject({ id, status: 'approved' })
})

test('a code lives five minutes, and nobody guesses it', async () => {
  const { code } = startPairing()
  // One millisecond past the 300,000 that a code lives.
  await bar.till.clock.advance(300_001)
  expect((await ask('/phone/pair', { body: { code } })).reason).toBe('invalid_code')
  // Nine wrong tries plus the expired one above make ten, the most that one client gets in a
  // minute. The eleventh is therefore refused although its code is right.
  for (let tries = 1; tries < 10; tries++) await ask('/phone/pair', { body: { code: 'WRONG' } })
  expect((await ask('/phone/pair', { body: { code: startPairing().code } })).reason).toBe('too_many_requests')
})

test('a picture travels on its own, and the menu says when it is another one', async () => {
  const { token } = await pairedPhone()
  const show = (bytes: string) => {
    const url = `data:image/png;base64,${Buffer.from(bytes).toString('base64')}`
    bar.till.db.write((tx) => tx.prepare("UPDATE products SET image_url = ? WHERE id = 'soup'").run(url))
  }
  const versions = []
  // Both texts have 27 characters, so the length in image_version is equal and only the sample
  // from the middle can tell them apart. Each data URL has 58 characters; the sample takes 12 from
  // position 29, where the third letter of 'red' and 'new' already makes a difference.
  for (const picture of ['a red soup, seen from above', 'a new soup, seen from above']) {
    show(picture)
    const { products } = await ask('/phone/menu', { token })
    // The embedded picture is left out as null, and the inactive product doesn't appear at all.
    expect(products).toMatchObject([{ id: 'soup', name: 'Soup', price: 6.5, image_url: null }])
    versions.push(products[0].image_version)
    const image = await fetch(`${bar.url}/phone/products/soup/image`, { headers: { 'x-phone-token': token } })
    expect([image.headers.get('content-type'), await image.text()]).toEqual(['image/png', picture])
  }
  expect(versions[0]).not.toBe(versions[1])
})

test("a waiter's order is on the table with the till's prices and its total", async () => {
  const { token } = await pairedPhone()
  // The price of 0.01 is a lie that the till has to ignore.
  const items = [{ product_id: 'soup', qty: 2, unit_price: 0.01, notes: 'no salt' }]
  const first = await ask('/phone/orders', { token, body: { table_id: 'table-5', items } })
  const second = await ask('/phone/orders', { token, body: { table_id: 'table-5', items } })
  // The second order joins the one still open on the table instead of starting another.
  expect(second.order_id).toBe(first.order_id)
  // Two orders of 2 pieces at 6.5 make 26.
  expect(bar.till.db.prepare('SELECT total, type, table_id FROM orders').all()).toEqual([
    { total: 26, type: 'dine-in', table_id: 'table-5' },
  ])
  expect(
    bar.till.db
      .prepare('SELECT product_name, unit_price, notes, status, origin_device FROM order_items')
      .get(),
  ).toEqual({
    product_name: 'Soup',
    unit_price: 6.5,
    notes: 'no salt',
    status: 'pending',
    origin_device: 'phone-1',
  })
  expect(bar.till.events.sent.at(-1)).toMatchObject({
    name: 'phone:event',
    args: [{ type: 'order.items_added', order_id: first.order_id, count: 1, table_id: 'table-5' }],
  })
})

test('a phone sells what is kept without VAT at the price of the till', async () => {
  const { token } = await pairedPhone()
  bar.till.db.write((tx) => tx.prepare('UPDATE products SET price_includes_vat = 0, vat_rate = 21').run())
  // 6.5 plus 21% is 7.865, rounded to 7.87. The order below has to come to the same amount as the
  // menu shows.
  expect((await ask('/phone/menu', { token })).products).toMatchObject([{ id: 'soup', price: 7.87 }])
  await ask('/phone/orders', { token, body: { items: [{ product_id: 'soup', qty: 1 }] } })
  expect(bar.till.db.prepare('SELECT total FROM orders').get()).toEqual({ total: 7.87 })
})

// The last two cases begin with a good line, so an order written line by line would leave
// something behind and be noticed.
test.each([
  [[], 'empty'],
  [[{ product_id: 'soup', qty: 1000 }], 'bad_qty'],
  [
    [
      { product_id: 'soup', qty: 1 },
      { product_id: 'soup', qty: 'x' },
    ],
    'bad_qty',
  ],
  [
    [
      { product_id: 'soup', qty: 1 },
      { product_id: 'old', qty: 1 },
    ],
    'unknown_product',
  ],
])('an order with %j is refused whole', async (items, reason) => {
  const { token } = await pairedPhone()
  expect(await ask('/phone/orders', { token, body: { items } })).toMatchObject({ status: 400, reason })
  // No order row at all may exist, not even an empty one.
  expect(bar.till.db.prepare('SELECT 1 FROM orders').get()).toBeUndefined()
})

test('a tap seats guests, another one frees the table unless something was ordered', async () => {
  const { token } = await pairedPhone()
  const tap = () => ask('/phone/tables/table-5/toggle', { token, body: { guests: 250 } })
  // 250 guests are cut to 99.
  expect(await tap()).toMatchObject({ occupied: true, guests: 99 })
  expect(await tap()).toMatchObject({ occupied: false })
  // The second tap freed the table, so it is seated again before something is ordered.
  await tap()
  // Half a portion is a valid quantity and is enough to keep the table from being freed.
  await ask('/phone/orders', {
    token,
    body: { table_id: 'table-5', items: [{ product_id: 'soup', qty: 0.5 }] },
  })
  expect(await tap()).toMatchObject({ status: 409, reason: 'has_items' })
})
