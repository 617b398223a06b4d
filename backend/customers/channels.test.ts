/*
 * Runs the handlers of `customerChannels` against a test store, a cloud that answers from a script
 * and a clock moved by `advance`. A test sets `cloud.reply` to choose what the back office says
 * and reads `cloud.asked` to see what was sent; rows are also written and read with plain SQL. The
 * tests go from searching and pushing customers, through erasing them and spending points, to gift
 * cards and vouchers whose answers fail or get lost.
 */
import { accepted, refused, testCloud, unreachable } from '@zoltpos/cloud-sync/line/testing'
import { ensureCustomerOnCloud, pushLocalCustomers } from '@zoltpos/cloud-sync/people/customers'
import { openTestStore } from '@zoltpos/local-db/testing'
import type { Customer } from '@zoltpos/pos-services/customers/customers'
import type { CloudAnswer } from '@zoltpos/till/cloud'
import { testTill } from '@zoltpos/till/testing'
import { beforeEach, expect, test } from 'vitest'
import { customerChannels } from './channels'

/**
 * Replaced before each test. The helpers below read these variables when they are called, so they
 * follow the replacement; a handler taken out of `call` at module level would stay on the first
 * till.
 */
let cloud = testCloud()
let till = testTill(openTestStore())
let call = customerChannels(till)
beforeEach(() => {
  cloud = testCloud()
  till = testTill(openTestStore(), { cloud })
  call = customerChannels(till)
})

const run = (sql: string, ...values: (string | number | null)[]) =>
  till.db.write((tx) => tx.prepare(sql).run(...values))
const customer = (id: string) => call['db:customers:get'](id)!

test('a customer is found by any part of name, phone, e-mail or card, until deleted', async () => {
  const ada = call['db:customers:create']({ name: 'Ada', email: 'a_b@c.be', loyalty_card: ' 291 ' }).id
  const bob = call['db:customers:create']({ name: 'Bob', phone: '0471', country: ' be ', language: 'nl' }).id
  expect(customer(ada)).toMatchObject({ language: 'fr', country: 'IT', loyalty_card: '291', pending_push: 1 })
  expect(customer(bob)).toMatchObject({ language: 'nl', country: 'BE' })
  const found = async (search?: string) =>
    (await call['db:customers:list']({ search })).map(({ name }) => name)
  // `b` finds Ada by her e-mail and Bob by his name. `%` finds nobody: as a wildcard of SQL it
  // would match both, so it has to be taken literally.
  expect(await Promise.all(['b', '047', '291', 'a_b', '%', ''].map(found))).toEqual([
    ['Ada', 'Bob'],
    ['Bob'],
    ['Ada'],
    ['Ada'],
    [],
    ['Ada', 'Bob'],
  ])
  expect(call['loyalty:lookup-card'](' 291 ')).toMatchObject({
    found: true,
    card: '291',
    customer: { id: ada },
  })
  call['db:customers:delete'](ada)
  expect(await found()).toEqual(['Bob'])
  expect(call['loyalty:lookup-card']('291')).toEqual({ found: false, card: '291', customer: null })
  const eve = call['db:customers:create']({ name: 'Eve', loyalty_card: '291' }).id
  expect(call['loyalty:lookup-card']('291')).toMatchObject({ customer: { id: eve } })
})

test('people are found and sorted as somebody types their names and numbers', async () => {
  run("INSERT OR REPLACE INTO settings (key, value) VALUES ('app_language', 'it')")
  for (const [name, phone] of [
    ['Zoé', '+32 475/12.34.56'],
    ['eva', null],
    ['Élodie', '0475 12 34 56'],
    ['Œrsted', '+39 06 123 4567'],
  ] as const)
    call['db:customers:create']({ name, phone })
  const found = async (search?: string) =>
    (await call['db:customers:list']({ search })).map(({ name }) => name)
  // Case and accents don't count, and `oers` finds `Œ` as two letters. `061234567` is found inside
  // the digits of a number that was typed with spaces.
  expect(await Promise.all(['élodie', 'elodie', 'ÉLODIE', 'oers', '061234567'].map(found))).toEqual([
    ...Array(3).fill(['Élodie']),
    ...Array(2).fill(['Œrsted']),
  ])
  // The leading `0`, `+32` and `0032` count as the same start, so each way of writing the number
  // finds both people, and `475 123` matches digits common to both.
  for (const number of ['0475123456', '475 123', '+32475123456', '0032 475 12 34 56'])
    expect(await found(number)).toEqual(['Élodie', 'Zoé'])
  expect(await found('')).toEqual(['Élodie', 'eva', 'Œrsted', 'Zoé'])
  expect((await call['db:customers:list']())[0]?.language).toBe('it')
})

test('a burst of edits is pushed once, and a change made on the way is pushed again', async () => {
  const { id } = call['db:customers:create']({ name: 'Ada' })
  // One millisecond short of the two seconds an edit waits, so nothing has left yet and the update
  // below goes out in the same request.
  await till.clock.advance(1999)
  call['db:customers:update'](id, { phone: '1', country: ' ' })
  // Changes the row while its request is under way. The body was made before that, so it still
  // says 0 points, and the row must stay marked because `vegan` has not been sent.
  cloud.reply = ({ path }) => {
    if (path === '/api/pos/customers')
      run('UPDATE customers SET loyalty_points = 7, notes = ? WHERE id = ?', 'vegan', id)
    return accepted()
  }
  await till.clock.advance(2000)
  expect(cloud.asked.map(({ body }) => body)).toEqual([
    expect.objectContaining({
      full_name: 'Ada',
      phone: '1',
      country: 'IT',
      loyalty_points: 0,
      receipt_pref: '',
    }),
  ])
  expect(customer(id).pending_push).toBe(1)
  // This push makes the reply write the same points and notes again. They are no change this time,
  // so the mark is cleared.
  call['db:customers:update'](id, { email: 'a@b.c' })
  await till.clock.advance(2000)
  expect(customer(id).pending_push).toBe(0)
})

test('a customer whose older copy is still on its way is sent after it', async () => {
  const { id } = call['db:customers:create']({ name: 'Ada', phone: 'old' })
  const office: Record<string, unknown> = {}
  let arrive = () => {}
  const slowly = new Promise<void>((done) => (arrive = done))
  cloud.reply = async ({ body }) => {
    // Only the older copy is held up. If the newer one didn't wait for it, `new` would land first
    // and `old` would overwrite it.
    if ((body as Customer).phone === 'old') await slowly
    Object.assign(office, body)
    return accepted()
  }
  const older = pushLocalCustomers(till)
  await till.clock.advance(0)
  call['db:customers:update'](id, { phone: 'new' })
  const newer = ensureCustomerOnCloud(till, id)
  await till.clock.advance(0)
  arrive()
  await Promise.all([older, newer])
  expect([office.phone, customer(id).pending_push]).toEqual(['new', 0])
})

test('points edited by hand reach the back office as a difference', () => {
  const { id } = call['db:customers:create']({ name: 'Ada' })
  // From 0 to 12 gives 12, from 12 to 5 gives -7, and the third edit leaves the points at 5, so it
  // adds no row.
  call['db:customers:update'](id, { loyalty_points: 12 })
  call['db:customers:update'](id, { loyalty_points: 5 })
  call['db:customers:update'](id, { loyalty_points: 5, visits: 3 })
  expect(till.db.prepare('SELECT delta, reason FROM loyalty_outbox ORDER BY rowid').all()).toEqual([
    { delta: 12, reason: 'edit' },
    { delta: -7, reason: 'edit' },
  ])
})

test('the list asked from the back office never overwrites what waits here, and comes without it too', async () => {
  const { id } = call['db:customers:create']({ name: 'Ada' })
  cloud.reply = () =>
    accepted({
      customers: [
        { id, full_name: 'Old Ada' },
        { id: 'bob', full_name: 'Bob' },
      ],
    })
  // Neither name contains `a&b`, so the list is empty, yet Bob from the answer has been stored, as
  // the second refresh shows.
  const names = async () => (await call['db:customers:refresh']({ search: ' a&b ' })).map(({ name }) => name)
  expect(await names()).toEqual([])
  expect(cloud.asked[0]?.path).toBe('/api/pos/customers?search=a%26b&limit=200')
  cloud.reply = () => unreachable
  // Without an answer the list comes from the store. Ada still waits to be pushed, so her name
  // here won over `Old Ada`.
  expect((await call['db:customers:refresh']()).map(({ name }) => name)).toEqual(['Ada', 'Bob'])
})

test('a customer is forgotten here only after the back office has forgotten them', async () => {
  const { id } = call['db:customers:create']({ name: 'Ada', phone: '1', loyalty_card: '291' })
  cloud.reply = () => unreachable
  expect(await call['customers:erase']({ id })).toEqual({ ok: false, reason: 'network_error', status: 0 })
  expect(customer(id)).toMatchObject({ name: 'Ada', active: 1 })
  cloud.reply = () => accepted()
  expect(await call['customers:erase']({ id: ` ${id} `, label: ' ' })).toEqual({ ok: true })
  // The row stays behind emptied, and its mark is off so that the blanks aren't pushed as an edit.
  expect(customer(id)).toMatchObject({
    name: '-',
    phone: null,
    loyalty_card: null,
    active: 0,
    pending_push: 0,
  })
  expect(await call['customers:erase']({ id: ' ' })).toEqual({ ok: false, reason: 'no_customer' })
})

test('an edit that is still on its way doesn’t bring an erased customer back', async () => {
  const { id } = call['db:customers:create']({ name: 'Ada' })
  const arrived: string[] = []
  let arrive = () => {}
  cloud.reply = ({ path }) => {
    const take = () => {
      arrived.push(path)
      return accepted()
    }
    // A path counts as arrived when it is answered: the erasure at once, the push only when
    // `arrive` is called.
    return path.endsWith('erase') ? take() : new Promise((done) => (arrive = () => done(take())))
  }
  await till.clock.advance(2_000)
  const erased = call['customers:erase']({ id })
  // A second passes with the push still held. An erasure that didn't wait would be first in
  // `arrived`, and the late push could bring the customer back.
  await till.clock.advance(1_000)
  arrive()
  expect(await erased).toEqual({ ok: true })
  expect(arrived).toEqual(['/api/pos/customers', `/api/customers/${id}/erase`])
})

function order(due: number, points: number) {
  run("INSERT INTO customers (id, name, loyalty_points) VALUES ('ada', 'Ada', ?)", points)
  run("INSERT INTO orders (id, customer_id) VALUES ('o', 'ada')")
  run(
    "INSERT INTO order_items (id, order_id, product_name, qty, unit_price) VALUES ('l', 'o', 'Soup', 1, ?)",
    due,
  )
}
const redeem = (points: number) => call['db:loyalty:redeem']({ order_id: 'o', points })

test('points pay no more than is due', async () => {
  order(10, 500)
  // Asking for more than the balance of 500 is refused, even though the 10 euros due would need
  // only 200.
  expect(await redeem(600)).toEqual({ ok: false, reason: 'insufficient' })
  // 20 points are worth a euro: 300 would pay 15, but 10 is due, so 200 are taken and 300 of the
  // 500 remain.
  expect(await redeem(300)).toEqual({ ok: true, debited: 200, euros: 10, capped: true })
  expect(customer('ada')).toMatchObject({ loyalty_points: 300, pending_push: 0 })
  expect(till.db.prepare('SELECT total, prepaid_total, loyalty_redeemed FROM orders').get()).toEqual({
    total: 0,
    prepaid_total: 10,
    loyalty_redeemed: 200,
  })
  expect(await redeem(1)).toEqual({ ok: false, reason: 'nothing_due' })
  // The points are checked before the amount due, which is 0 by now and would give `nothing_due`.
  expect(await redeem(Number.NaN)).toEqual({ ok: false, reason: 'insufficient' })
  expect(await call['db:loyalty:redeem']({ order_id: 'x', points: 1 })).toEqual({
    ok: false,
    reason: 'no_customer',
  })
})

test('what a promotion takes off is not due', async () => {
  order(10, 500)
  run("INSERT INTO promotions (id, name, type, value) VALUES ('p', 'Half', 'percent', 50)")
  // Half of 10 leaves 5 due, which is 100 points at 20 a euro.
  expect(await redeem(500)).toMatchObject({ debited: 100, euros: 5 })
})

test.each([
  ['29123456', { isCard: true, reserved: false }],
  ['2912345678', { isCard: false, reserved: true }],
  ['HOLDAB12', { isCard: false, reserved: true }],
  ['77123', { isCard: false, reserved: false }],
])('the code %s: %j', (code, kind) => {
  expect(call['loyalty:is-card'](code)).toEqual({ ...kind, prefix: '29' })
})

test('an article whose code begins like a card is an article', () => {
  run("INSERT INTO products (id, name, price, barcode) VALUES ('tea', 'Tea', 3, '29123456')")
  expect(call['loyalty:is-card']('29123456').isCard).toBe(false)
})

const lost = unreachable
// Only the fields named are compared. A 404 with no body or with the message about a route means
// that holds aren't offered, whereas one with its own `error` is an answer about the card. An
// accepted answer that can't be used, such as a page or a note without a code, must still give a
// reason.
test.each<[keyof ReturnType<typeof customerChannels>, CloudAnswer, object]>([
  [
    'gift_cards:cloud-lookup',
    accepted({ ok: true, found: 1, balance: 20, kind: 'credit' }),
    { available: 20, kind: 'credit' },
  ],
  ['gift_cards:cloud-lookup', accepted('<html>'), { reason: 'net' }],
  ['gift_cards:cloud-hold', accepted({ ok: true, available: 5 }), { ok: true, available: 5 }],
  ['gift_cards:cloud-hold', refused(404, 'x', null), { reason: 'holds_unavailable' }],
  [
    'gift_cards:cloud-hold',
    refused(404, 'x', { message: 'Route not found: POST' }),
    { reason: 'holds_unavailable' },
  ],
  ['gift_cards:cloud-hold', refused(404, 'x', { error: 'no_card' }), { reason: 'no_card' }],
  [
    'gift_cards:cloud-hold',
    refused(409, 'x', { reason: 'insufficient_balance', available: 3 }),
    { available: 3 },
  ],
  ['gift_cards:cloud-redeem', accepted({ ok: true, balance: 1 }), { ok: true, balance: 1 }],
  ['gift_cards:cloud-redeem', accepted({ ok: false, reason: 'expired' }), { reason: 'expired' }],
  ['avoir:issue', accepted({ ok: true, code: 'A1', balance: 5 }), { code: 'A1' }],
  ['avoir:issue', accepted({ ok: true }), { reason: 'http_200' }],
  ['codes:resolve', accepted({ ok: true, kind: 'coupon' }), { kind: 'coupon' }],
  ['codes:resolve', lost, { reason: 'net' }],
  ['vidange:redeem', refused(409, 'x', { ok: false, message: 'Déjà utilisé' }), { message: 'Déjà utilisé' }],
  ['vidange:deposit', accepted({ ok: true, deposit_price: 0.3 }), { deposit_price: 0.3 }],
  ['coupons:validate-cloud', accepted({ ok: true }), { reason: 'no_company' }],
])('%s answers what the back office says: %j', async (channel, answer, expected) => {
  cloud.reply = () => answer
  const argument = { code: ' g1 ', amount: 5, cart_total: 1, items: [] }
  const ask = call[channel] as (argument: unknown) => Promise<object>
  expect(await ask(/cloud-(hold|redeem)|coupons/.test(channel) ? argument : ' g1 ')).toMatchObject(expected)
})

test('a debit whose answer got lost is taken back, and so is a hold', async () => {
  cloud.reply = () => unreachable
  expect(await call['gift_cards:cloud-redeem']({ code: 'g', amount: 5 })).toEqual({
    ok: false,
    reason: 'net',
  })
  expect(await call['gift_cards:cloud-hold']({ code: 'g', amount: 5 })).toEqual({ ok: false, reason: 'net' })
  // The till makes both ids itself and sends them along, so a request without an answer can still
  // be named when it is undone.
  const [debit, hold] = cloud.asked.map(({ body }) => body as Record<string, string>)
  expect(till.db.prepare('SELECT request_id FROM giftcard_refund_outbox').all()).toEqual([
    { request_id: debit?.request_id },
  ])
  expect(till.db.prepare('SELECT op, hold_id FROM giftcard_hold_outbox').all()).toEqual([
    { op: 'release', hold_id: hold?.hold_id },
  ])
})

test('a refund waits until the back office gives a clear answer', async () => {
  cloud.reply = () => refused(500)
  const ask = ['debit-0001', 'short', 'debit-0001', 'debit-0002']
  // `short` is not taken as an id and the double counts once, which makes 2. A 500 leaves open
  // whether the money went back, so both stay queued.
  expect(await call['gift_cards:refund-queue'](ask)).toEqual({ ok: true, queued: 2, refunded: 0 })
  cloud.reply = ({ body }) =>
    (body as { request_id: string }).request_id === 'debit-0001' ? refused(404) : accepted()
  // Both waiting refunds are sent. The 404 settles `debit-0001` without counting as refunded, the
  // other is accepted, and neither is kept.
  expect(await call['gift_cards:refund-queue'](['debit-0001'])).toEqual({ ok: true, queued: 1, refunded: 1 })
  expect(till.db.prepare('SELECT * FROM giftcard_refund_outbox').all()).toEqual([])
})
