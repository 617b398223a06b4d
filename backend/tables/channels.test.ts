/*
 * Runs the table channels against a test store and checks both what they answer and what they
 * leave in the database. `start` makes a new till and binds a new `call` to it before each test,
 * and the helpers work on whichever till is current. A test that needs another cloud, peer or
 * fiscal device therefore calls `start` again first and seats its guests afterwards, since the
 * earlier store is dropped. Those outside parties are functions in the test, so they can refuse,
 * stay silent or change the store halfway through a move. Tests move time themselves by advancing
 * the till's clock.
 */
import { accepted, refused, testCloud } from '@zoltpos/cloud-sync/line/testing'
import { openTestStore } from '@zoltpos/local-db/testing'
import { FdmError } from '@zoltpos/pos-core/fiscal-belgium/fdm-error'
import { updateOrder } from '@zoltpos/pos-services/orders/update'
import type { CloudAnswer } from '@zoltpos/till/cloud'
import { type FdmTableMove, noFiscalDevices } from '@zoltpos/till/fiscal'
import { noPeers } from '@zoltpos/till/peers'
import { testTill } from '@zoltpos/till/testing'
import type { Till } from '@zoltpos/till/till'
import { beforeEach, describe, expect, test } from 'vitest'
import { correctDiscountedTotals } from '../start/until-1.3/discounted-totals'
import { tableChannels } from './channels'

let till = testTill(openTestStore())
/**
 * Bound to one till, so it has to be replaced together with `till`; otherwise the channels would
 * work on the old store while the helpers read the new one.
 */
let call = tableChannels(till)

/**
 * The till is assigned before the first `run`, because `run` writes to the current till. The room
 * and its tables A, B and C are what every test starts from.
 */
function start(doors: Partial<Till> = {}) {
  till = testTill(openTestStore(), doors)
  call = tableChannels(till)
  run("INSERT INTO rooms (id, name) VALUES ('room', 'Room')")
  for (const id of ['A', 'B', 'C'])
    run("INSERT INTO tables (id, room_id, name) VALUES (?, 'room', ?)", id, id)
}
beforeEach(() => start())

/**
 * Looks up `till` when it is called, not when it is defined. A callback written before `start`
 * therefore still writes to the store that `start` makes.
 */
const run = (sql: string, ...values: (string | number | null)[]) =>
  till.db.write((tx) => tx.prepare(sql).run(...values))

/** An order with one line of 10.00, created some minutes ago. */
function seat(id: string, table: string, fields: Record<string, string | number> = {}, minutesAgo = 1) {
  // Cuts the ISO time to the form that the store's dates have: with the clock at 09:00:00, one
  // minute ago becomes `2027-01-04 08:59:00`.
  const created = new Date(till.clock.now() - minutesAgo * 60_000)
    .toISOString()
    .slice(0, 19)
    .replace('T', ' ')
  run("INSERT INTO orders (id, table_id, status, created_at) VALUES (?, ?, 'open', ?)", id, table, created)
  // A column name can't be a bound parameter, so it is put into the SQL itself; only the value is
  // bound. Pass column names written in the test. `total` is not worked out here, so it stays as
  // inserted until a service recalculates it.
  for (const [field, value] of Object.entries(fields))
    run(`UPDATE orders SET ${field} = ? WHERE id = ?`, value, id)
  // The line takes the id of its order, so after a merge the line ids tell which order each came
  // from.
  run(
    "INSERT INTO order_items (id, order_id, product_name, qty, unit_price) VALUES (?, ?, 'Soup', 1, 10)",
    id,
    id,
  )
}
/**
 * A kitchen ticket for order `a`: `local_ref` joins the order id and the station, which is how a
 * ticket for the bar differs from one for the kitchen.
 */
const soup = (status: string, station = 'kitchen') => ({
  ...{ id: `${station} ${status}`, local_ref: `a:${station}`, station, status },
  items: [{ name: 'Soup', qty: 1 }],
})
const order = (id: string) => till.db.prepare('SELECT * FROM orders WHERE id = ?').get(id)
const linesOf = (id: string) =>
  till.db
    .prepare<{ id: string }>('SELECT id FROM order_items WHERE order_id = ? ORDER BY id')
    .all(id)
    .map((l) => l.id)

test('a discount is off what the floor plan shows', async () => {
  seat('o', 'A')
  await updateOrder(till, 'o', { discount_type: 'percent', discount_value: 10 })
  expect(call['db:tables:list']()[0]).toMatchObject({ order: { id: 'o', total: 9 } })
})

test('so is one that an earlier release has left on it', () => {
  // Written straight into the row, so the discount is there but the total was never recalculated:
  // the state that the correction looks for.
  seat('o', 'A', { discount_type: 'percent', discount_value: 10 })
  correctDiscountedTotals(till)
  expect(call['db:tables:list']()[0]).toMatchObject({ order: { total: 9 } })
  const corrected = order('o')
  // A second run finds the stored total equal to the calculated one and skips the order. The whole
  // row is compared, so a needless write that touched any column would show.
  correctDiscountedTotals(till)
  expect(order('o')).toEqual(corrected)
})

test('the floor shows the newest order of a table, names the others, and frees tables that nobody ordered at', () => {
  seat('old', 'A', {}, 30)
  seat('new', 'A', { paid_amount: 4 }, 20)
  // At 09:00 this order without lines is eleven minutes old and is cancelled by listing the
  // tables. The one below is nine minutes old and stays, so guests who have only just sat down
  // keep their table.
  run("INSERT INTO orders (id, table_id, created_at) VALUES ('empty', 'B', '2027-01-04 08:49:00')")
  run("INSERT INTO orders (id, table_id, created_at) VALUES ('fresh', 'C', '2027-01-04 08:51:00')")
  const [a, b, c] = call['db:tables:list']()
  // The conflict list includes the order that is shown, newest first, and is empty for a table
  // without orders.
  expect(a).toMatchObject({ order: { id: 'new', paid_amount: 4 }, conflict_order_ids: ['new', 'old'] })
  expect(b).toMatchObject({ order: null, conflict_order_ids: [] })
  expect(c).toMatchObject({ order: { id: 'fresh' } })
  expect(order('empty')).toMatchObject({ status: 'cancelled', closed_at: '2027-01-04 09:00:00' })
})

test('a party that moves to an empty table keeps its order', async () => {
  seat('o', 'A')
  expect(await call['tables:transfer']('A', 'B', 'ada')).toEqual({
    ok: true,
    mode: 'transferred',
    targetOrderId: 'o',
  })
  expect(order('o')).toMatchObject({ table_id: 'B', version: 1, status: 'open' })
  // Table A has nothing left to move by now, whereas moving B onto itself succeeds without doing
  // anything.
  expect(await call['tables:transfer']('A', 'B')).toEqual({ ok: false, reason: 'no source order' })
  expect(await call['tables:transfer']('B', 'B')).toEqual({ ok: true, mode: 'noop' })
})

test('an order that joins another brings everything it holds', async () => {
  run("INSERT INTO customers (id, name) VALUES ('ada', 'Ada')")
  const fixed = { discount_type: 'fixed', discount_value: 2 }
  const hold = JSON.stringify([{ hold_id: 'hold-0001', code: 'G1', amount: 3 }])
  // Each field here has its own way of being joined: amounts and guests add up, notes are put one
  // under the other, and applied stock is added per product, so `p` becomes 2 + 1 = 3 while `q`
  // stays 1.
  seat('from', 'A', {
    ...fixed,
    customer_id: 'ada',
    prepaid_total: 1,
    prepaid_lines: '[{"media":"cash","amount":1}]',
    inventory_applied: 1,
    inventory_applied_lines: '{"p":2}',
    gift_holds: hold,
    notes: 'No nuts',
    guests: 4,
  })
  seat('into', 'B', {
    ...fixed,
    notes: 'Birthday',
    guests: 2,
    inventory_applied: 1,
    inventory_applied_lines: '{"p":1,"q":1}',
  })
  expect(await call['tables:transfer']('A', 'B')).toMatchObject({ mode: 'merged', targetOrderId: 'into' })
  expect(linesOf('into')).toEqual(['from', 'into'])
  expect(order('into')).toMatchObject({
    // 20.00 of soup, both discounts of 2.00, 1.00 prepaid.
    total: 15,
    discount_value: 4,
    customer_id: 'ada',
    prepaid_lines: '[{"media":"cash","amount":1}]',
    inventory_applied_lines: '{"p":3,"q":1}',
    gift_holds: hold,
    notes: 'Birthday\nNo nuts',
    guests: 6,
    version: 2,
  })
  // The source is emptied of what moved, so money, stock and gift holds don't count on two orders.
  // Its notes stay, with a mark that names the order it went into.
  expect(order('from')).toMatchObject({
    status: 'cancelled',
    prepaid_total: 0,
    inventory_applied: 0,
    gift_holds: null,
    notes: 'No nuts\n[merged into into]',
  })
})

test('two tables are put on one bill at a third', async () => {
  seat('a', 'A')
  seat('b', 'B')
  // The repeated A, the target C and the empty name all drop out, as the logged sources show. C
  // has no order, so `a` moves there and keeps its id, then `b` joins it: 10.00 + 10.00 = 20.00.
  const merged = await call['tables:merge'](['A', 'B', 'A', 'C', ''], 'C')
  expect(merged).toEqual({ ok: true, mode: 'merged', targetOrderId: 'a' })
  expect(order('a')).toMatchObject({ table_id: 'C', total: 20 })
  expect(linesOf('a')).toEqual(['a', 'b'])
  expect(till.db.prepare('SELECT action, entity_id, details FROM activity_log').all()).toEqual([
    {
      action: 'tables.merge',
      entity_id: 'a',
      details: '{"source_tables":["A","B"],"target_table":"C","merged_into":"a"}',
    },
  ])
  expect(await call['tables:merge'](['C'], 'C')).toEqual({ ok: true, mode: 'noop' })
})

/**
 * Never settles, so a move that asks such a list can finish only by giving up on the answer.
 */
const silence = new Promise<never>(() => {})
// Each row replaces one answer of a kitchen display that has finished the soup. Only when the
// ticket is gone from the list, and the history has it as served for the same order and station,
// does the dish arrive as served; every doubt leaves it `sent`.
test.each([
  ['served', 'finished at the display', {}],
  ['sent', 'still being made', { list: accepted({ tickets: [soup('new')] }) }],
  ['sent', 'unknown to the list', { history: accepted({ tickets: [] }) }],
  ['sent', 'of another station', { history: accepted({ tickets: [soup('served', 'bar')] }) }],
  ['sent', 'on a list without a history', { history: refused(404) }],
  ['sent', 'on a list that does not answer', { list: silence }],
  ['sent', 'changed, and the list has not heard of it', { push: refused(500) }],
])('a dish of a party that joins another is %s there when it is %s', async (status, _, answers) => {
  const known = { list: accepted({ tickets: [] }), history: accepted({ tickets: [soup('served')] }) }
  const all: Record<string, CloudAnswer | Promise<CloudAnswer>> = { ...known, ...answers }
  // Takes the word after `kds` and one more character as the key, so a path ending in
  // `kds/history` gets the `history` answer. Other requests, and a push without an answer of its
  // own, are simply accepted.
  start({ cloud: testCloud(({ path }) => all[path.match(/kds.(\w+)/)?.[1] ?? ''] ?? accepted()) })
  seat('a', 'A')
  seat('b', 'B')
  run("UPDATE order_items SET status = 'sent'")
  // Marks the order as having a change that the display was not told of, which is what makes the
  // row with the refused push matter.
  run("INSERT INTO kitchen_undelivered (order_id) VALUES ('a')")
  // Not awaited yet: the silent list would hold the test up for good unless the clock is advanced
  // while the move is under way.
  const moving = call['tables:transfer']('A', 'B')
  await till.clock.advance(0)
  await till.clock.advance(3000)
  expect(await moving).toMatchObject({ mode: 'merged' })
  // Sorted by id, so the moved dish comes first. The dish that was already at the target stays
  // `sent` in every case.
  expect(till.db.prepare('SELECT status FROM order_items ORDER BY id').all()).toEqual([
    { status },
    { status: 'sent' },
  ])
})

// Reason, source fields, target fields. Two percentages join only when they are equal, and 10
// percent does not match a fixed 10. Different customers are a hindrance only once loyalty has
// been redeemed, as the rows with and without `loyalty_redeemed` show.
test.each([
  ['source_has_payments', { peer_paid_amount: 5 }, { peer_paid_amount: 5 }],
  ['source_has_discount', { discount_type: 'percent', discount_value: 10 }, {}],
  [
    'source_has_discount',
    { discount_type: 'percent', discount_value: 10 },
    { discount_type: 'fixed', discount_value: 10 },
  ],
  ['different_customers', { customer_id: 'ada', loyalty_redeemed: 5 }, { customer_id: 'bob' }],
  [undefined, { customer_id: 'ada' }, { customer_id: 'bob' }],
  [
    undefined,
    { discount_type: 'percent', discount_value: 10 },
    { discount_type: 'percent', discount_value: 10 },
  ],
])('joining is refused with %s when something would be lost', async (reason, source, target) => {
  for (const id of ['ada', 'bob']) run('INSERT INTO customers (id, name) VALUES (?, ?)', id, id)
  seat('a', 'A', source)
  seat('b', 'B', target)
  const moved = await call['tables:transfer']('A', 'B')
  // A successful move has no `reason`, hence the check before reading it; `undefined` in the table
  // stands for a merge that went through.
  expect('reason' in moved ? moved.reason : undefined).toBe(reason)
  expect(order('a')?.status).toBe(reason ? 'open' : 'cancelled')
})

/** Runs `meanwhile` while the fiscal module signs the move. */
function signing(meanwhile: (move: FdmTableMove) => void): Partial<Till> {
  const belgian = {
    ...noFiscalDevices.belgian,
    signTableMove: async (move: FdmTableMove) => {
      // Gives control back once, so `meanwhile` runs after the caller has begun to wait and not
      // inside its call. What it throws comes out as a rejected signature.
      await null
      meanwhile(move)
      return null
    },
  }
  return { fiscal: { ...noFiscalDevices, belgian } }
}

test('guests who sit down at the target while the device signs are not overrun', async () => {
  // B is empty when the move begins and taken when the signature arrives. The answer has to be
  // `merged`, so the target must be looked up again after signing.
  start(signing(() => seat('late', 'B')))
  seat('a', 'A')
  expect(await call['tables:transfer']('A', 'B')).toMatchObject({ mode: 'merged', targetOrderId: 'late' })
  expect(linesOf('late')).toEqual(['a', 'late'])
})

test('an order that is closed while the device signs is not moved, nor is the next one at its table', async () => {
  start(
    signing(() => {
      // After signing, the open order at A is `next`. The move must hold on to the order that was
      // signed for, not to whatever the table has by then.
      run("UPDATE orders SET status = 'closed' WHERE id = 'a'")
      seat('next', 'A')
    }),
  )
  seat('a', 'A')
  expect(await call['tables:transfer']('A', 'B')).toEqual({ ok: false, reason: 'no source order' })
  expect(order('next')?.table_id).toBe('A')
})

test('two people who move the same party have one move signed', async () => {
  const signed: string[][] = []
  start(signing(({ srcOrderIds }) => signed.push(srcOrderIds)))
  seat('a', 'A')
  // Both calls start before either has finished. The first one wins, and the second must find the
  // table empty without having asked the device for a signature.
  const moves = await Promise.all([call['tables:transfer']('A', 'B'), call['tables:transfer']('A', 'C')])
  expect(moves).toMatchObject([{ ok: true }, { reason: 'no source order' }])
  expect(signed).toEqual([['a']])
})

test('nothing moves when the device refuses', async () => {
  start(
    signing(() => {
      throw new FdmError('FDM plein', { code: 'BUFFER_FULL' })
    }),
  )
  seat('a', 'A')
  // The device's error comes back as an answer with its code and message; the call does not
  // reject.
  expect(await call['tables:transfer']('A', 'B')).toEqual({
    ok: false,
    fiscal_error: true,
    code: 'BUFFER_FULL',
    retryable: false,
    message: 'FDM plein',
  })
  expect(order('a')?.table_id).toBe('A')
})

test('rooms have a sensible size and go only when they are empty', () => {
  // A blank name gets the default one, a width of 50 is raised to 100, and the height that was
  // left out becomes 700.
  const { id } = call['db:rooms:create']({ name: ' ', width_cm: 50 })
  expect(call['db:rooms:list']().find((room) => room.id === id)).toMatchObject({
    name: 'Nuova sala',
    sort_order: 1,
    width_cm: 100,
    height_cm: 700,
  })
  expect(call['db:rooms:delete']('room')).toEqual({ ok: false, reason: 'room has active tables' })
  expect(call['db:rooms:delete'](id)).toEqual({ ok: true })
})

test('a table goes into the trash only when no till has guests at it', async () => {
  // What the other till says. With `null` it has given no answer, and that does not block a
  // deletion.
  let answer: object | null = { tables: [{ id: 'A' }] }
  const cloud = testCloud(() =>
    accepted({ states: [{ entity_type: 'table', entity_id: 'B', payload: { occupied: true } }] }),
  )
  start({
    cloud,
    peers: {
      ...noPeers,
      scope: () => 'shop',
      list: () => [{ id: 'bar', url: 'http://bar' }],
      ask: async () => answer && { ...answer },
    },
  })
  expect(await call['db:tables:delete']('A')).toEqual({ ok: false, reason: 'occupied_on_peer' })
  answer = null
  expect(await call['db:tables:delete']('A')).toEqual({ ok: true })
  expect(await call['db:tables:delete']('B')).toEqual({ ok: false, reason: 'occupied_on_peer' })
  // A cloud that fails is treated like a silent peer: B, refused a moment ago, can now be deleted.
  cloud.reply = () => refused(500)
  expect(await call['db:tables:delete']('B')).toEqual({ ok: true })
  seat('c', 'C')
  expect(await call['db:tables:delete']('C')).toEqual({ ok: false, reason: 'table has an open order' })
  expect(call['db:tables:list-deleted']().map(({ id, room_name }) => [id, room_name])).toEqual([
    ['B', 'Room'],
    ['A', 'Room'],
  ])
  // Hides the room by hand, as the channel refuses while C is still active. Restoring A must bring
  // the room back too, or the table would be in a room that isn't listed.
  run("UPDATE rooms SET active = 0 WHERE id = 'room'")
  call['db:tables:restore']('A')
  expect(call['db:rooms:list']().map(({ id }) => id)).toContain('room')
  expect(call['db:tables:list']().map(({ id }) => id)).toEqual(['A', 'C'])
})

test('the table that was deleted last lies on top of the trash, however much is in it', async () => {
  // Twenty older ones and the two deleted below make 22, while the list stops at 20. The latest
  // deletions must come first, or they could be the ones cut off.
  for (let n = 0; n < 20; n++)
    run("INSERT INTO tables (id, room_id, name, active) VALUES (?, 'room', 'Old', 0)", `old ${n}`)
  for (const id of ['B', 'A']) await call['db:tables:delete'](id)
  const trash = call['db:tables:list-deleted']().map(({ id }) => id)
  expect([trash.slice(0, 2), trash.length]).toEqual([['A', 'B'], 20])
})

describe('a new table', () => {
  const places = () =>
    call['db:tables:list']().map(({ name, x, y, width, height }) => `${name} ${x},${y} ${width}×${height}`)
  const add = (name: string, fields: object = {}) =>
    call['db:tables:create']({ room_id: 'hall', name, ...fields })
  // Runs after the outer `beforeEach`, so it clears A, B and C from the new store and leaves the
  // list to the tables that a test adds.
  beforeEach(() => {
    run('UPDATE tables SET active = 0')
    run("INSERT INTO rooms (id, name, width_cm, height_cm) VALUES ('hall', 'Hall', 400, 200)")
  })

  test('has its usual place where that is free, and keeps what was said of it', () => {
    add('1')
    add('2', { x: 240 })
    add('3', { x: 240 })
    // Table 3 asks for an `x` that is taken at the usual height, so only `y` gives way: it goes
    // from 100 to 0.
    expect(places()).toEqual(['1 100,100 120×80', '2 240,100 120×80', '3 240,0 120×80'])
  })

  test('takes the first free place, whatever the sizes, and each room has its own', () => {
    add('1', { x: 0, y: 0 })
    add('2', { shape: 'circle', width: 100, height: 100 })
    add('3', { width: 200, height: 80 })
    add('4', { width: 90, height: 60 })
    call['db:tables:create']({ room_id: 'room', name: 'other' })
    // Table 3 can't have 100,100 and lands at 140,0, which is 20 beyond the right edge of table 1.
    // Table 4 lands at 220,100, 20 beyond the circle that ends at 200.
    expect(places()).toEqual([
      '1 0,0 120×80',
      '2 100,100 100×100',
      '3 140,0 200×80',
      '4 220,100 90×60',
      'other 100,100 120×80',
    ])
  })

  test('is never hidden: not in a full room, not as a second copy, not when it is taken back from the trash', () => {
    // At most six tables of 120×80 fit into 400×200, so the later ones have to overlap something.
    // Even then no two may share a position, or one would cover the other.
    for (const name of ['1', '2', '3', '4', '5', '6', '7', '8', '9']) add(name)
    const { id } = add('copy', { x: 20, y: 20 })
    add('copy', { x: 20, y: 20 })
    run('UPDATE tables SET active = 0 WHERE id = ?', id)
    add('new', { x: 20, y: 20 })
    call['db:tables:restore'](id)
    const all = places().map((place) => place.split(' ')[1])
    // Nine, two copies and `new` make twelve; the copy that went into the trash is counted again
    // once it is restored.
    expect(new Set(all).size).toBe(12)
  })

  test('keeps clear of one that is turned', () => {
    // Turned about its centre at 80,100, it covers 0 to 160 across and 80 to 120 down. The new
    // table therefore starts at 180; going by the unturned width it would have come closer.
    add('turned', { x: 60, y: 20, width: 40, height: 160, rotation: 90 })
    add('new')
    expect(places()[1]).toBe('new 180,0 120×80')
  })
})

test('a burst of edits sends the plan once, and an edit made during the push is sent too', async () => {
  let updated_at = '2027-01-04 08:00:00'
  // A request with a body is the push, one without is the question about the cloud's plan. Echoing
  // the body makes the answer hold as many rooms and tables as were sent.
  const cloud = testCloud(({ body }) => {
    if (body) updated_at = '2027-01-04 09:00:02'
    return accepted({ ok: true, ...(body as object), updated_at })
  })
  start({ cloud })
  // Equal to the cloud's `updated_at`, so the till has already seen the newest plan there.
  till.settings.set('floor.cloud_seen_at', '2027-01-04 08:00:00')
  call['db:tables:update']('A', { shape: 'circle' })
  await till.clock.advance(1500)
  call['db:tables:update']('A', { x: 12.6 })
  // The second edit starts the two seconds anew: the push is due at 1500 + 2000 = 3500, and at
  // 3499 nothing has been asked.
  await till.clock.advance(1999)
  expect(cloud.asked).toHaveLength(0)
  await till.clock.advance(1)
  // Lets the pending promises of the push run to their end, which advancing the clock by itself
  // need not do.
  await new Promise(setImmediate)
  expect(cloud.asked).toMatchObject([
    { path: '/api/pos/tables' },
    { path: '/api/pos/floor', body: { tables: [{ id: 'A', shape: 'round', x: 13 }, {}, {}] } },
  ])
  expect(call['db:floor:status']()).toMatchObject({ dirty_since: null, last_error: null })

  cloud.reply = ({ body }) => {
    if (!body) return accepted({ ok: true, updated_at })
    // Moves the time on by 5 ms, so this edit is later than the one being sent. The finished push
    // must not clear its mark.
    till.clock.advance(5)
    call['db:tables:update']('B', { x: 1 })
    return accepted(body)
  }
  call['db:tables:update']('A', { x: 2 })
  await till.clock.advance(2000)
  await new Promise(setImmediate)
  expect(cloud.asked).toHaveLength(4)
  expect(call['db:floor:status']().dirty_since).not.toBeNull()
})

test('a back office that keeps only a part of the plan leaves it marked, with what went wrong', async () => {
  // Answers with one room and two tables although the plan has one room and three tables. The
  // request is accepted, so only the counts give the loss away.
  start({ cloud: testCloud(() => accepted({ rooms: [{}], tables: [{}, {}] })) })
  till.settings.set('floor.cloud_seen_at', '2027-01-04 08:00:00')
  call['db:tables:update']('A', { x: 2 })
  await till.clock.advance(2000)
  const { dirty_since, last_error } = call['db:floor:status']()
  expect(dirty_since).toBe('2027-01-04 09:00:00.000')
  expect(last_error).toMatch(
    /^2027-01-04 09:00:02 — le serveur a gardé 1\/2 au lieu de 1\/3 \(salles\/tables\)/,
  )
})
