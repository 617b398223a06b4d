/*
 * Checks what an order accepts when several things happen to it at once or in an unusual sequence:
 * paying against cancelling, moving, adding, closing and cooking. Many tests start a call without
 * awaiting it, start others behind it, and then expect the later ones to see the state that the
 * first one left. The test clock has to be moved by hand for delayed work to run, and a held
 * signature or an unreachable cloud keeps a call or a ticket pending. Results are read from the
 * answers, the database and the requests that reached the cloud.
 */
import { accepted, testCloud, unreachable } from '@zoltpos/cloud-sync/line/testing'
import { resumeCooks } from '@zoltpos/pos-services/kitchen/cooks'
import { noFiscalDevices } from '@zoltpos/till/fiscal'
import { testTill } from '@zoltpos/till/testing'
import type { Till } from '@zoltpos/till/till'
import bcrypt from 'bcrypt'
import { expect, test } from 'vitest'
import { customerChannels } from '../customers/channels'
import { openCounter, written } from '../receipts/testing'
import { staffChannels } from '../staff/channels'
import { tableChannels } from '../tables/channels'

function open(doors: Partial<Till> = {}) {
  const shop = openCounter(doors)
  const status = (id: string) => shop.row('SELECT status FROM orders WHERE id = ?', id)?.status
  return {
    ...shop,
    tables: tableChannels(shop.till),
    customers: customerChannels(shop.till),
    status,
    /** Pizzas on table 4. */
    async seat(qty = 1) {
      // The order goes through the channel like a real one, so table 4 is occupied until it ends.
      // A test that seats guests twice has to end or move the first order before.
      const { id } = shop.orders['db:orders:create']({ table_id: 't4' })
      await shop.add({ order_id: id, product_id: 'pizza', product_name: 'Pizza', unit_price: 10, qty })
      return id
    },
  }
}

/** A fiscal module that signs sales when the test says so. */
function slowSigning() {
  let sign = () => {}
  const signSale = () =>
    new Promise<null>((done) => {
      // Each sale that is to be signed puts its own resolver here. Signing before a sale has asked
      // does nothing, and that payment would then wait for ever.
      sign = () => done(null)
    })
  const fiscal = { ...noFiscalDevices, belgian: { ...noFiscalDevices.belgian, signSale } }
  return { fiscal, sign: () => sign() }
}

test('a bill that is being paid is neither cancelled nor moved, and takes no more dishes', async () => {
  const { fiscal, sign } = slowSigning()
  const { orders, tables, seat, pay, status, row, till } = open({ fiscal })
  const id = await seat()
  // The payment starts first and is held at its signature, so the three calls below come while it
  // is still unfinished.
  const paying = pay(id, 10)
  const others = Promise.all([
    orders['db:orders:delete'](id),
    tables['tables:transfer']('t4', 't5'),
    orders['db:order-items:add']({ order_id: id, product_name: 'Late beer', unit_price: 4 }),
  ])
  // Lets the pending work run until the payment asks for its signature; only then does `sign` have
  // something to resolve.
  await till.clock.advance(0)
  sign()
  expect(written(await paying).receipt_number).toBe(1)
  // All three are answered according to the finished payment: the order has ended, and table 4 no
  // longer has an order to move.
  expect(await others).toEqual([
    { ok: false, reason: 'order_ended' },
    { ok: false, reason: 'no source order' },
    { ok: false, reason: 'order_ended' },
  ])
  expect([status(id), row('SELECT COUNT(*) AS n FROM order_items')]).toEqual(['closed', { n: 1 }])
})

test('what was cancelled or merged away before its payment had its turn is not sold', async () => {
  const { orders, tables, order, seat, pay, row } = open()
  const id = await seat()
  const cancelling = orders['db:orders:delete'](id)
  // The cancelling is started but not awaited, so the payment comes second and finds the order
  // ended.
  expect(await pay(id, 10)).toEqual({ ok: false, reason: 'order_ended' })
  await cancelling
  const merged = await seat()
  order('other', [{}], { table_id: 't5' })
  // Table 5 has an order of its own, so the move merges the two. The order from table 4 has ended
  // afterwards and can neither be paid nor take a dish.
  await tables['tables:transfer']('t4', 't5')
  expect(await pay(merged, 10)).toEqual({ ok: false, reason: 'order_ended' })
  const beer = { order_id: merged, product_name: 'Beer', unit_price: 4 }
  expect(await orders['db:order-items:add'](beer)).toEqual({ ok: false, reason: 'order_ended' })
  expect(row('SELECT COUNT(*) AS n FROM receipts')).toEqual({ n: 0 })
})

test('an order on which something is due is closed only by somebody who gives that up', async () => {
  const { orders, seat, pay, row, status } = open()
  const id = await seat(2)
  await pay(id, 12.5)
  // Two pizzas make 20, and 12.5 is paid, which leaves 7.5. The same amount is written to the
  // activity log once somebody gives it up.
  const refused = { ok: false, reason: 'still_due', due: 7.5 }
  expect(await orders['db:orders:update'](id, { status: 'closed' })).toEqual(refused)
  expect(await orders['db:orders:update'](id, { status: 'closed', give_up_rest: true })).toEqual({ ok: true })
  expect(status(id)).toBe('closed')
  expect(row("SELECT details FROM activity_log WHERE action = 'order.rest_given_up'")).toEqual({
    details: '{"amount":7.5}',
  })
})

test('where a supervisor has to agree, the till itself asks for his leave, once for each bill', async () => {
  const { till, orders, order, pay, receipts, run } = open()
  // The shop already has an Ada who is a waiter; replacing her makes her a cashier, who needs
  // leave. The hash uses bcrypt's lowest cost to keep the test quick.
  run(
    `INSERT OR REPLACE INTO staff (id, name, pin_hash, role, cashier_code) VALUES
       ('ada', 'Ada', '', 'cashier', '1'), ('mia', 'Mia', '${bcrypt.hashSync('1234', 4)}', 'manager', '9')`,
  )
  // New staff channels are made for each call, so the leave reaches the order and receipt channels
  // through nothing but the till they share.
  const agree = (right: string) => staffChannels(till)['db:staff:verify-supervisor']('9', '1234', right)
  const giveUp = (id: string, given_up_by: string) =>
    orders['db:orders:update'](id, { status: 'closed', give_up_rest: true, given_up_by })
  const needed = { ok: false, reason: 'supervisor_needed' }
  for (const id of ['o1', 'o2', 'o3', 'o4', 'o5']) order(id)
  // Leave is tied to the right it was asked for: leave to reprint does not let Ada give up a rest.
  await agree('reprint')
  expect(await giveUp('o1', 'ada')).toEqual(needed)
  await agree('ticket_cancel')
  // One leave covers one bill. It is used up by `o1`, so `o2` is refused to Ada, while Mia as a
  // manager needs none.
  expect([await giveUp('o1', 'ada'), await giveUp('o2', 'ada'), await giveUp('o2', 'mia')]).toEqual([
    { ok: true },
    needed,
    { ok: true },
  ])
  // At two windows at the same time.
  await Promise.all([agree('ticket_cancel'), agree('ticket_cancel')])
  // Leave that was given twice at the same moment counts twice; the second does not overwrite the
  // first.
  expect([await giveUp('o4', 'ada'), await giveUp('o5', 'ada')]).toEqual([{ ok: true }, { ok: true }])

  const { id: receiptId } = written(await pay('o3', 10))
  const correct = (media: string) =>
    receipts['db:receipts:correct-payment']({ receiptId, payments: [{ media, amount: 10 }], staffId: 'ada' })
  // Changing the payment to a card needs no leave, changing it to `other` does, and under a right
  // of its own.
  expect([await correct('card'), await correct('other')]).toMatchObject([{ ok: true }, needed])
  await agree('payment_other')
  expect(await correct('other')).toMatchObject({ ok: true })
})

test('only what no coin pays may be missing from a bill', async () => {
  const { pay, order, status, till } = open()
  till.settings.set('cash_rounding', '0.05')
  // The missing 0.03 rounds to 0.05, which a coin can pay, so the bill stays open and the rest
  // gets a second receipt. With 10.02 the missing 0.02 rounds to 0, and the bill closes at once.
  await pay(order('o1', [{ unit_price: 10.03 }]), 10)
  expect(status('o1')).toBe('open')
  expect(written(await pay('o1', 0.03)).receipt_number).toBe(2)
  await pay(order('o2', [{ unit_price: 10.02 }]), 10)
  expect([status('o1'), status('o2')]).toEqual(['closed', 'closed'])
})

test('a paid order that nobody closed takes in no goods, also after its happy hour', async () => {
  const { orders, pay, order, run, status, till } = open()
  run("INSERT INTO promotions (id, name, type, value) VALUES ('p', 'Happy hour', 'percent', 50)")
  // Happy hour halves the 10, so 5 pays the whole bill.
  written(await pay(order('o1'), 5, { promo_total: 5 }))
  // Puts the order back to open behind the till's back, as if it had been paid and never closed.
  run("UPDATE orders SET status = 'open', closed_at = NULL")
  await till.clock.advance(3_600_000)
  run("UPDATE promotions SET ends_at = '2027-01-04T09:30:00.000Z'")
  const next = { order_id: 'o1', product_name: 'Beer', unit_price: 4 }
  // At the full price 5 would seem to be due again. The order still counts as paid: the beer is
  // refused, and the attempt closes the order.
  expect(await orders['db:order-items:add'](next)).toEqual({ ok: false, reason: 'order_ended' })
  expect(status('o1')).toBe('closed')
  expect(await orders['db:order-items:add']({ ...next, order_id: 'gone' })).toEqual({
    ok: false,
    reason: 'order_not_found',
  })
})

test('a dish that is ready after the guests have paid does not seat them again', async () => {
  const { orders, seat, pay } = open()
  const id = await seat()
  await pay(id, 10)
  expect(await orders['db:orders:update'](id, { status: 'ready' })).toEqual({
    ok: false,
    reason: 'order_ended',
  })
  expect(orders['db:orders:open-for-table']('t4')).toBeNull()
})

test('points go back to whoever redeemed them, and take their discount along', async () => {
  const { orders, customers, add, seat, run, row } = open()
  run("INSERT INTO customers (id, name, loyalty_points) VALUES ('dan', 'Dan', 0)")
  const id = await seat()
  run("UPDATE orders SET customer_id = 'cem', prepaid_total = 1 WHERE id = ?", id)
  // Twenty points are worth 1, which is added to the 1 paid in advance. The order is then passed
  // on to Dan, yet the points must return to Cem, who redeemed them.
  await customers['db:loyalty:redeem']({ order_id: id, points: 20 })
  run("UPDATE orders SET customer_id = 'dan' WHERE id = ?", id)
  await orders['db:order-items:remove'](orders['db:order-items:list'](id)[0]!.id)
  await orders['db:orders:delete'](id)
  expect(row("SELECT loyalty_points FROM customers WHERE id = 'cem'")).toEqual({ loyalty_points: 20 })
  await add({ order_id: id, product_name: 'Soup', unit_price: 5 })
  // The euro that was paid in advance is still there.
  expect(row('SELECT prepaid_total, loyalty_redeemed, total FROM orders WHERE id = ?', id)).toEqual({
    prepaid_total: 1,
    loyalty_redeemed: 0,
    total: 4,
  })
})

test('paying ends what is ready; what still has to be cooked stays on the kitchen list', async () => {
  const tickets: object[] = []
  // The answer refers to the array itself, so tickets that are pushed later show up in the next
  // list that is fetched.
  const cloud = testCloud(({ path }) => accepted(path.endsWith('/list') ? { tickets } : {}))
  const { orders, seat, pay, till } = open({ cloud })
  const id = await seat()
  await orders['db:orders:fire-all'](id)
  tickets.push(
    { id: 'k', local_ref: `${id}:kitchen`, status: 'new' },
    { id: 'b', local_ref: `${id}:bar`, status: 'ready' },
  )
  // Not awaited here, because the clock has to move while the payment is under way.
  const paying = pay(id, 10)
  await till.clock.advance(5_000)
  await paying
  await till.clock.advance(1_000)
  const told = cloud.asked.filter(({ method, path }) => method === 'POST' && path.includes('/kds/'))
  expect(told.map(({ path }) => path)).toEqual(
    expect.arrayContaining(['/api/pos/kds/push', '/api/pos/kds/b/status']),
  )
  // Closing by reference would also end what is still to be cooked, so only the finished bar
  // ticket gets a new status, and ticket `k` is not touched.
  expect(told.map(({ path }) => path)).not.toContain('/api/pos/kds/close-by-ref')
  expect(told.some(({ path }) => path.includes('/k/'))).toBe(false)
})

test('a dish that the kitchen list could not take is sent again, also by the next start of the till', async () => {
  const cloud = testCloud(() => unreachable)
  const { orders, seat, till } = open({ cloud })
  const id = await seat()
  await orders['db:orders:fire-all'](id)
  await till.clock.advance(1_000)
  expect(cloud.asked).toHaveLength(1)
  await till.clock.advance(10_000)
  // The first attempt failed, and ten seconds later the ticket has been sent once more without
  // anybody asking for it.
  expect(cloud.asked).toHaveLength(2)

  const next = testCloud()
  // A second till on the same database stands for the restart. What is still to be sent has to
  // come from the store, as nothing else is carried over.
  const restarted = testTill(till.db, { cloud: next })
  resumeCooks(restarted)
  await restarted.clock.advance(1_000)
  expect(next.asked.map(({ path }) => path)).toEqual(['/api/pos/kds/push'])
  resumeCooks(restarted)
  await restarted.clock.advance(60_000)
  // The cloud accepted the ticket, so a further resume finds nothing to send, even after a minute.
  expect(next.asked).toHaveLength(1)
})

test('a dish that is sent while nobody knows whose the till’s new token is reaches the list once that is known', async () => {
  const cloud = testCloud(() => unreachable)
  cloud.token = () => null
  const { orders, seat, till } = open({ cloud })
  till.settings.set('pos_token', 'new')
  await orders['db:orders:fire-all'](await seat())
  await till.clock.advance(1_000)
  // The till holds this very object, so its members are replaced in place. `cloud.asked` is then
  // the new cloud's list, which holds only what is sent from now on.
  Object.assign(cloud, testCloud())
  await till.clock.advance(10_000)
  expect(cloud.asked.map(({ path }) => path)).toEqual(['/api/pos/kds/push'])
})

test('guests who owe nothing for a moment stay at their table, and order on', async () => {
  const { orders, seat, pay, add, row, status } = open()
  const id = await seat()
  const soup = await add({ order_id: id, product_name: 'Soup', unit_price: 5 })
  written(await pay(id, 10))
  // Without the soup the order comes to 10, and 10 is paid. Owing nothing through a removal does
  // not end it, so the salad still goes on the same bill: 16 in total, 10 of it paid.
  await orders['db:order-items:remove'](soup.id)
  await add({ order_id: id, product_name: 'Salad', unit_price: 6 })
  expect([status(id), row('SELECT total, paid_amount FROM orders')]).toEqual([
    'open',
    { total: 16, paid_amount: 10 },
  ])
})

test('an order that has ended keeps what it was sold as', async () => {
  const { orders, seat, pay, row } = open()
  const id = await seat()
  written(await pay(id, 10))
  const change = (patch: object) => orders['db:orders:update'](id, patch)
  // These patches would alter what the sale was: takeaway, for one, would move the pizza from 12
  // to 6 percent VAT.
  for (const patch of [{ type: 'takeaway' }, { table_id: 't5' }, { prepaid_total: 3 }, { price_list: 2 }]) {
    expect(await change(patch)).toEqual({ ok: false, reason: 'order_ended' })
  }
  // Repeating the status that the order already has is no change, so notes and customer can still
  // be saved along with it.
  expect(await change({ status: 'closed', notes: 'kind guests', customer_id: 'cem' })).toEqual({ ok: true })
  expect(
    row('SELECT o.type, o.notes, i.vat_rate FROM orders o JOIN order_items i ON i.order_id = o.id'),
  ).toEqual({
    type: 'dine-in',
    notes: 'kind guests',
    vat_rate: 12,
  })
  const other = await seat()
  await orders['db:orders:delete'](other)
  // A cancelled order cannot be turned into a closed one, which would make it look like a sale.
  expect(await orders['db:orders:update'](other, { status: 'closed' })).toEqual({
    ok: false,
    reason: 'order_ended',
  })
})

test('a bill below the smallest coin is paid with nothing, once', async () => {
  const { pay, order, status, till } = open()
  till.settings.set('cash_rounding', '0.05')
  const nothing = { payments: [], payment_method: 'cash', payment_id: 'dialog-1' }
  const first = written(await pay(order('o1', [{ unit_price: 0.02 }]), 0, nothing))
  // The 0.02 rounds to 0, so an empty payment closes the bill. The second call carries the same
  // payment id and gets the first receipt back instead of a new one.
  expect([status('o1'), written(await pay('o1', 0, nothing)).id]).toEqual(['closed', first.id])
})

test('points that a smaller bill has no use for are back with their owner', async () => {
  const { orders, customers, seat, run, row, pay } = open()
  const id = await seat()
  run("UPDATE orders SET customer_id = 'cem' WHERE id = ?", id)
  await customers['db:loyalty:redeem']({ order_id: id, points: 20 })
  // The 20 points were worth 1, but the bill is now only 0.6. That takes 12 points, so the other 8
  // go back to Cem, and 0 is left to pay.
  await orders['db:order-items:update'](orders['db:order-items:list'](id)[0]!.id, { unit_price: 0.6 })
  written(await pay(id, 0, { payments: [] }))
  expect(row("SELECT loyalty_points FROM customers WHERE id = 'cem'")).toEqual({ loyalty_points: 8 })
  expect(row('SELECT status, loyalty_redeemed, prepaid_total FROM orders')).toEqual({
    status: 'closed',
    loyalty_redeemed: 12,
    prepaid_total: 0.6,
  })
})
