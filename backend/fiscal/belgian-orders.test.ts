/*
 * Plays whole evenings of a Belgian restaurant against a simulated fiscal module and compares what
 * it was asked to sign. Each test opens its own shop, puts orders in its database, changes them
 * through channels or plain SQL, and then reads the module's log. Signed events appear as counter,
 * kind and total, so "2 ORDER -12" is the second event and takes 12 off. A dish without details is
 * one pizza at 10 with 12 % VAT. Faults make the module's answer get lost, to show that nothing is
 * signed twice or forgotten.
 */
import { mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { exportFdmData } from '@zoltpos/fdm/journal/export'
import { closePeerEndedOrders } from '@zoltpos/pos-services/orders/peers/end-copies'
import { knownLinesOf } from '@zoltpos/pos-services/orders/peers/known-lines'
import { allSigned } from '@zoltpos/pos-services/orders/peers/signed-lines'
import { peerOrderSnapshot } from '@zoltpos/pos-services/orders/peers/snapshot'
import { transferTable } from '@zoltpos/pos-services/tables/move'
import { listTables } from '@zoltpos/pos-services/tables/tables'
import { renderTicket } from '@zoltpos/receipt/template'
import { onPaper } from '@zoltpos/receipt/testing'
import { expect, onTestFinished, test, vi } from 'vitest'
import { written } from '../receipts/testing'
import { CASHIER, openBelgianShop } from './testing'

/**
 * Spread into payments, so that each sale has an employee.
 */
const by = { staff_id: CASHIER.id }

test('a table’s order is signed as it changes, and its sale does not sign it again', async () => {
  const { till, order, pay, run, row, signed, fdm } = await openBelgianShop()
  const { syncOrder } = till.fiscal.belgian
  order('o1', [{ qty: 3 }], { table_id: 't4' })
  // Two calls at the same time must lead to one event: the second finds the three pizzas signed
  // already.
  await Promise.all([syncOrder('o1', CASHIER.id), syncOrder('o1', CASHIER.id)])
  // Quantity and price change together: 2 × 10 less 10 % is 18, which is 12 less than the 30 that
  // was signed.
  run("UPDATE order_items SET qty = 2, discount_type = 'percent', discount_value = 10 WHERE order_id = 'o1'")
  await syncOrder('o1', CASHIER.id)
  expect(signed()).toEqual(['1 ORDER 30', '2 ORDER -12'])
  const lines = fdm.log[1]?.input.transaction?.transactionLines
  // A signed line can't be altered, so the two pizzas that stay are taken back at 10 and signed
  // again at 9. The third goes as a correction: -20 + 18 - 10 = -12.
  expect(
    lines?.map(({ mainProduct: { quantity, negQuantityReason } }) => [quantity, negQuantityReason]),
  ).toEqual([
    [-2, 'PRICE_CHANGE'],
    [2, undefined],
    [-1, 'CORRECTION'],
  ])
  written(await pay('o1', 18, by))
  expect(signed().slice(2)).toEqual(['3 SALE 18'])
  // Once the order is paid, no signed lines are kept for it.
  expect(row('SELECT COUNT(*) AS n FROM fdm_order_lines')).toEqual({ n: 0 })
})

test('returned cups and bottles are signed at a table as they are at the sale', async () => {
  const { till, order, pay, run, fdm } = await openBelgianShop()
  run("INSERT INTO products (id, name, price, vat_rate) VALUES ('back', 'Returned cup', -2, 21)")
  const cups = { product_id: 'back', product_name: 'Returned cup', qty: 2, unit_price: -2, vat_rate: 21 }
  const bottles = { product_id: null, product_name: 'Bottles', unit_price: -1, vat_rate: 0 }
  // The pizza at 10, two cups at -2 and one bottle at -1 come to 5, the amount paid below.
  order('o1', [{}, cups, bottles], { table_id: 't4' })
  await till.fiscal.belgian.syncOrder('o1', CASHIER.id)
  written(await pay('o1', 5, by))
  // The log holds two events, the order and the sale. Each line is cut down to quantity, amount
  // and VAT letter for the comparison.
  const [ordered, sold] = fdm.log.map(({ input }) =>
    input.transaction!.transactionLines.map(({ mainProduct: { quantity, vats } }) =>
      [quantity, vats[0]!.price, vats[0]!.label].join(' '),
    ),
  )
  // A price below zero turns into a negative quantity: two cups at -2 are signed as -2 pieces for
  // -4.
  expect(ordered).toEqual(['1 10 B', '-2 -4 A', '-1 -1 X'])
  expect(sold).toEqual(ordered)
})

/** Each event's lines, as an inspector reads them. */
const linesOf = ({ log }: Awaited<ReturnType<typeof openBelgianShop>>['fdm']) =>
  log.map(({ input: { transaction, transfer } }) =>
    (transaction ?? transfer!.from[0]!.transaction).transactionLines.map(
      ({ mainProduct: { quantity, quantityType, productName }, lineTotal }) =>
        `${quantity} ${quantityType} ${productName} ${lineTotal}`,
    ),
  )

test.each([
  ['kg', 1],
  ['g', 1000],
] as const)('each steak weighed in %s comes, moves and goes under its own name', async (unit, factor) => {
  const { till, order, orders, pay, run, fdm, channels } = await openBelgianShop()
  run("UPDATE products SET sold_by_weight = 1, weight_unit = ? WHERE id = 'bag'", unit)
  // Weight and price are both converted, so the amount is the same in either unit: 0.35 kg at
  // 31.90 or 350 g at 0.0319 is 11.165, rounded to 11.17.
  const steak = (kilograms: number) => ({
    product_id: 'bag',
    product_name: `Steak (${(kilograms * factor).toFixed(3)} ${unit})`,
    qty: kilograms * factor,
    unit_price: 31.9 / factor,
  })
  const [small, large] = [steak(0.35), steak(0.42)]
  order('o1', [small, large], { table_id: 't4' })
  await till.fiscal.belgian.syncOrder('o1', CASHIER.id)
  expect(await transferTable(till, 't4', 't5', CASHIER.id)).toMatchObject({ ok: true })
  // The correction is noted before the line goes, so the same removal is known from two places and
  // must still be listed once.
  orders['db:order-corrections:add']({ order_id: 'o1', ...large })
  await orders['db:order-items:remove']('o1-2')
  // Asked before the payment, while the order still has its signed lines.
  const removed = channels['fdm:order-removed']('o1')
  written(await pay('o1', 11.17, by))
  // Four events: the order, the move, the removal and the sale. For the move the side that is left
  // is shown, hence the minus signs. The module gets kilograms even when the shop sells in grams.
  expect(linesOf(fdm)).toEqual([
    [`0.35 KILOGRAM ${small.product_name} 11.17`, `0.42 KILOGRAM ${large.product_name} 13.4`],
    [`-0.35 KILOGRAM ${small.product_name} -11.17`, `-0.42 KILOGRAM ${large.product_name} -13.4`],
    [`-0.42 KILOGRAM ${large.product_name} -13.4`],
    [`0.35 KILOGRAM ${small.product_name} 11.17`],
  ])
  // The quantity stays in the shop's own unit, so this is -420 for grams, while the amount is
  // -13.4 either way.
  expect(removed).toEqual([{ name: large.product_name, qty: -large.qty, amount: -13.4 }])
})

test('a steak that another one replaced is listed once among what was taken off', async () => {
  const { till, order, orders, run, channels } = await openBelgianShop()
  run("UPDATE products SET sold_by_weight = 1, weight_unit = 'kg' WHERE id = 'bag'")
  const steak = (qty: number) => ({
    product_id: 'bag',
    product_name: `Steak (${qty.toFixed(3)} kg)`,
    qty,
    unit_price: 31.9,
  })
  // Only this first steak is ever signed. The one that replaces it has another weight, and so
  // another name, and must not be set off against it.
  order('o1', [steak(0.42)], { table_id: 't4' })
  await till.fiscal.belgian.syncOrder('o1', CASHIER.id)
  orders['db:order-corrections:add']({ order_id: 'o1', ...steak(0.42) })
  await orders['db:order-items:remove']('o1-1')
  orders['db:order-items:add']({ order_id: 'o1', ...steak(0.35), vat_rate: 12 })
  // The steak is missing from the order and also stands among the corrections, yet gives one
  // entry: 0.42 × 31.90 = 13.398, rounded to 13.4.
  expect(channels['fdm:order-removed']('o1')).toEqual([
    { name: 'Steak (0.420 kg)', qty: -0.42, amount: -13.4 },
  ])
})

test('what 1.2 has signed under one name gets its names with the next event, and no event without need', async () => {
  const { till, order, run, fdm } = await openBelgianShop()
  const { syncOrder } = till.fiscal.belgian
  // Same product, price and VAT rate, but two names: the older way of signing counted these as two
  // of one line.
  const pizzas = [{}, { product_name: 'Pizza · L' }]
  for (const [id, table_id, lines] of [
    ['o1', 't4', pizzas],
    ['o2', 't5', [{ qty: 2 }]],
  ] as const) {
    order(id, [...lines], { table_id })
    // Puts in the signed lines as they were stored then: a key without the variant's name, and a
    // quantity of 2 for both orders.
    run(
      `INSERT INTO fdm_order_lines (order_id, line_key, product_id, name, unit_price, vat_rate, qty)
       VALUES (?, 'pizza|10|12', 'pizza', 'Pizza', 10, 12, 2)`,
      id,
    )
    await syncOrder(id, CASHIER.id)
    // The second call must find nothing left to sign.
    await syncOrder(id, CASHIER.id)
  }
  // Only the first order leads to an event, which swaps one plain pizza for "Pizza · L" and adds
  // up to 0. The second really has two plain pizzas, so it agrees with what was signed.
  expect(linesOf(fdm)).toEqual([['-1 PIECE Pizza -10', '1 PIECE Pizza · L 10']])
})

test('the guest who pays the rest has returned as many bottles as stand on the bill', async () => {
  const { order, pay, fdm } = await openBelgianShop()
  const bottles = { product_id: null, product_name: 'Bottles', qty: 4, unit_price: -0.5, vat_rate: 0 }
  // The bill is 10 + 30 - 2 = 38. One guest pays the pizza alone, which leaves 28 with all four
  // bottles still on it.
  order('o1', [{}, { product_name: 'Steak', unit_price: 30 }, bottles], { table_id: 't4' })
  const pizza = { order_item_id: 'o1-1', product_name: 'Pizza', qty: 1, unit_price: 10, vat_rate: 12 }
  written(await pay('o1', 10, { ...by, split_mode: 'items', split_lines: [pizza] }))
  written(await pay('o1', 28, by))
  // The sale of the rest has to carry the full -2 for the bottles, and nothing of the pizza that
  // is already paid: 30 - 2 = 28.
  expect(linesOf(fdm).at(-1)).toEqual(['1 PIECE Steak 30', '-4 PIECE Bottles -2'])
})

test('guests see on their bill what they get for bottles beyond the goods, also after others have paid', async () => {
  const { till, order, orders, pay, signed, fdm } = await openBelgianShop()
  const bottles = { product_name: 'Bottles', bottles: 'returned', qty: 80, unit_price: -0.5, vat_rate: 0 }
  // Hands in 80 bottles worth 40, signs the bill before payment and returns the lines of that last
  // event.
  const askForBill = async (id: string) => {
    orders['db:order-items:add']({ order_id: id, ...bottles })
    await till.fiscal.belgian.signPreBill(id, CASHIER.id)
    return linesOf(fdm).at(-1)
  }
  // The bottles are worth more than the pizza, so the bill ends at -30. They are not cut down to
  // the price of the goods.
  expect(await askForBill(order('o1', [{}], { table_id: 't4' }))).toEqual([
    '1 PIECE Pizza 10',
    '-80 PIECE Bottles -40',
  ])
  order('o2', [{}, { product_name: 'Steak', unit_price: 30 }], { table_id: 't5' })
  const pizza = { order_item_id: 'o2-1', product_name: 'Pizza', qty: 1, unit_price: 10, vat_rate: 12 }
  // With the pizza paid, only the steak at 30 is left to set the bottles off against.
  written(await pay('o2', 10, { ...by, split_mode: 'items', split_lines: [pizza] }))
  expect(await askForBill('o2')).toEqual(['1 PIECE Steak 30', '-80 PIECE Bottles -40'])

  // 40 for the bottles less 30 for the steak leaves 10 to hand out in cash.
  expect(await orders['db:orders:give-back']('o2')).toMatchObject({ cash: 10 })
  // Nothing is left to pay after that, yet the order still ends with a signed sale, of 0 and
  // without payments.
  written(await pay('o2', 0, { ...by, payments: [] }))
  expect(signed().at(-1)).toMatch('SALE 0')
})

test('an order whose answer was lost is not signed again with the next dish', async () => {
  const { till, fdm, order, run, signed } = await openBelgianShop()
  const { syncOrder } = till.fiscal.belgian
  order('o1', [{}], { table_id: 't4' })
  // The module signs the event but hangs up before it answers, so the till can't tell whether it
  // went through.
  fdm.fault({ reply: 'hang up', times: 1 })
  await expect(syncOrder('o1', CASHIER.id)).rejects.toThrow('Network error')
  run(
    "INSERT INTO order_items (id, order_id, product_id, product_name, qty, unit_price, vat_rate) VALUES ('b', 'o1', 'beer', 'Beer', 1, 4, 21)",
  )
  await syncOrder('o1', CASHIER.id)
  await syncOrder('o1', CASHIER.id)
  // The pizza appears once, from the call that failed. The next one adds just the beer at 4, and
  // the one after that adds nothing.
  expect(signed()).toEqual(['1 ORDER 10', '2 ORDER 4'])
})

test('parties that join another table are signed there, and a cancelled order takes everything back', async () => {
  const { till, order, fdm, signed, row } = await openBelgianShop()
  const { cancelOrder } = till.fiscal.belgian
  order('o1', [{}], { table_id: 't4' })
  order('o2', [{ qty: 2 }], { table_id: 't5' })
  // Neither order has been signed yet, so the move has to sign both before it can change the
  // table.
  const move = () => transferTable(till, 't4', 't5', CASHIER.id)
  // The answer is lost: asked again, nothing is signed twice.
  fdm.fault({ operation: 'SignCostCenterChange', reply: 'hang up', times: 1 })
  expect(await move()).toMatchObject({ ok: false, retryable: true })
  expect(await move()).toMatchObject({ ok: true, mode: 'merged' })
  // One change of table in spite of two attempts: the second picks up the event whose answer was
  // lost.
  expect(signed()).toEqual(['1 ORDER 10', '2 ORDER 20', '3 COST_CENTER_CHANGE'])
  // The move takes 10 away from table 4 and adds 10 at table 5, so the total of what is signed
  // stays the same.
  expect(fdm.log[2]?.input.transfer).toMatchObject({
    from: [{ costCenter: { id: '4', reference: 'o1' }, transaction: { transactionTotal: -10 } }],
    to: [{ costCenter: { id: '5', reference: 'o2' }, transaction: { transactionTotal: 10 } }],
  })
  // The pizza from the first order now counts with the two of the second.
  expect(row('SELECT order_id, qty FROM fdm_order_lines')).toEqual({ order_id: 'o2', qty: 3 })

  // The first call takes back 3 × 10 = 30. The second finds nothing signed any more and must not
  // do it again.
  await cancelOrder('o2', CASHIER.id)
  await cancelOrder('o2', CASHIER.id)
  expect(signed().slice(3)).toEqual(['4 ORDER -30'])
})

test('a bill that is closed with an unpaid dish ends at the module too, or stays open', async () => {
  const { till, order, orders, pay, fdm, signed, row } = await openBelgianShop()
  order('o1', [{}, { product_name: 'Steak', unit_price: 30 }], { table_id: 't4' })
  await till.fiscal.belgian.syncOrder('o1', CASHIER.id)
  const split_lines = [{ order_item_id: 'o1-1', product_name: 'Pizza', qty: 1, unit_price: 10, vat_rate: 12 }]
  written(await pay('o1', 10, { ...by, split_mode: 'items', split_lines }))
  // The pizza is paid and the steak at 30 is not. Closing gives the steak up, which the module has
  // to be told.
  const close = () => orders['db:orders:update']('o1', { status: 'closed', give_up_rest: true })
  fdm.fault({ operation: 'SignOrder', reply: 'hang up', times: 1 })
  expect(await close()).toMatchObject({ ok: false, reason: 'fiscal_error' })
  // The order may not close as long as the till has no answer, or the steak would stay open at the
  // module.
  expect(row('SELECT status FROM orders')).toEqual({ status: 'open' })
  expect(await close()).toEqual({ ok: true })
  // The second attempt finishes the event that was signed before the connection broke, so the
  // steak is taken back once.
  expect(signed()).toEqual(['1 ORDER 40', '2 SALE 10', '3 ORDER -30'])
})

test('guests who leave after their pre-bill leave no order open at the module, unless they order again', async () => {
  const { till, order, orders, run, signed, row } = await openBelgianShop()
  const { signPreBill } = till.fiscal.belgian
  const state = () => row("SELECT status FROM orders WHERE id = 'o1'")
  order('o1', [{}], { table_id: 't4' })
  // Signs the order first, since nothing was signed before, and then the bill: events 1 and 2.
  await signPreBill('o1', CASHIER.id)
  expect(await orders['db:order-items:remove']('o1-1')).toEqual({ ok: true })
  // Makes the order look old, so that it isn't spared for having just been opened.
  run("UPDATE orders SET created_at = '2027-01-04 08:00:00'")
  // Listing the tables also ends orders that guests have left empty. It isn't waited for, so the
  // soup below is added right after that work may have started.
  listTables(till)
  await orders['db:order-items:add']({
    order_id: 'o1',
    id: 'again',
    product_name: 'Soup',
    unit_price: 5,
    vat_rate: 12,
  })
  // Leaves time for a cancellation to happen, if the soup hadn't prevented it.
  await till.clock.advance(60_000)
  expect(state()).toEqual({ status: 'open' })
  expect(await orders['db:order-items:remove']('again')).toEqual({ ok: true })
  listTables(till)
  // Listed twice on purpose: one cancellation may come of it, not two.
  listTables(till)
  // The cancellation runs in the background, so the state has to be waited for.
  await vi.waitFor(() => expect(state()).toEqual({ status: 'cancelled' }))
  // The pizza is taken back once. The soup came and went without being signed, so it doesn't
  // appear.
  expect(signed()).toEqual(['1 ORDER 10', '2 PRE_BILL 10', '3 ORDER -10'])
})

test('a move whose answer got lost is taken back when others are served first', async () => {
  const { till, order, pay, fdm, signed, rows } = await openBelgianShop()
  order('o1', [{}], { table_id: 't4' })
  order('o2', [{ qty: 2 }], { table_id: 't5' })
  const known = () => rows('SELECT order_id, qty FROM fdm_order_lines ORDER BY order_id')
  fdm.fault({ operation: 'SignCostCenterChange', reply: 'hang up', times: 1 })
  // The module has signed the move, but the till reports a failure and leaves the guests where
  // they were.
  expect(await transferTable(till, 't4', 't5', CASHIER.id)).toMatchObject({ ok: false })
  // This sale needs the module next, so the open question of the move must be settled before it.
  written(await pay(order('o3', [{ qty: 3 }]), 30, by))
  expect(signed().slice(2)).toEqual(['3 COST_CENTER_CHANGE', '4 COST_CENTER_CHANGE', '5 SALE 30'])
  // The fourth event is the third one turned round: 10 leaves table 5 and returns to table 4,
  // under the first order's reference.
  expect(fdm.log[3]?.input.transfer).toMatchObject({
    from: [{ costCenter: { id: '5' }, transaction: { transactionTotal: -10 } }],
    to: [{ costCenter: { id: '4', reference: 'o1' }, transaction: { transactionTotal: 10 } }],
  })
  // The till's own record agrees with that: each order has the lines it had before the move.
  expect(known()).toEqual([
    { order_id: 'o1', qty: 1 },
    { order_id: 'o2', qty: 2 },
  ])
  // The move can still be made later, as a new event, and the paid bill then holds all three
  // pizzas: 10 + 20 = 30.
  expect(await transferTable(till, 't4', 't5', CASHIER.id)).toMatchObject({ ok: true })
  written(await pay('o2', 30, by))
  expect(signed().slice(5)).toEqual(['6 COST_CENTER_CHANGE', '7 SALE 30'])
})

test('two tills at one table sign each dish once, and what one of them takes off too', async () => {
  // Each till has its own database and its own module, so what one has signed reaches the other
  // only through the snapshot below.
  const [ada, bob] = [await openBelgianShop(), await openBelgianShop()]
  const tell = async (from: typeof ada, to: typeof ada) => {
    // Turned into text and back, so the tills share no objects, just as when the order travels
    // between machines.
    const told = JSON.parse(JSON.stringify(peerOrderSnapshot(from.till.db, 'o1')))
    await to.orders['db:orders:adopt-peer']({ order_id: 'o1', table_id: 't4', ...told })
  }
  const fire = ({ orders }: typeof ada) => orders['db:orders:fire-all']('o1', CASHIER.id)
  ada.order('o1', [{}, { product_id: 'beer', product_name: 'Beer', unit_price: 4, vat_rate: 21 }], {
    table_id: 't4',
  })
  await fire(ada)
  await tell(ada, bob)
  const { items } = bob.orders['db:orders:get']('o1')!
  const beer = items.find(({ product_name }) => product_name === 'Beer')!
  await bob.orders['db:order-items:remove'](beer.id)
  const lunch = { product_id: 'bag', product_name: 'Bag', qty: 1, unit_price: 2, vat_rate: 21 }
  bob.orders['db:order-items:add']({ order_id: 'o1', ...lunch })
  await fire(bob)
  // Bob signs only his own changes: the beer goes for -4 and the bag comes for 2. The pizza was
  // signed by Ada and is not signed again.
  expect([ada.signed(), bob.signed()]).toEqual([['1 ORDER 14'], ['1 ORDER -2']])

  await tell(bob, ada)
  // Bob has signed everything that is new to Ada, so this adds no event to her list.
  await fire(ada)
  // The pizza at 10 and the bag at 2. Her sale covers the bag too, although Bob's module signed
  // it.
  written(await ada.pay('o1', 12, by))
  expect(ada.signed()).toEqual(['1 ORDER 14', '2 SALE 12'])
})

// Both cases expect the same list of events. The second number is how many answers get lost while
// the later dishes are signed.
test.each([
  ['', 0],
  [', though the answer got lost', 1],
])('what was ordered while another till took the money is signed once%s', async (_, lost) => {
  const { till, order, orders, pay, row, run, signed, fdm } = await openBelgianShop()
  const add = (product_id: string, product_name: string, qty: number, unit_price: number, vat_rate: number) =>
    orders['db:order-items:add']({ order_id: 'o1', product_id, product_name, qty, unit_price, vat_rate })
  const fire = (id: string) => orders['db:orders:fire-all'](id, CASHIER.id)
  order('o1', [{}], { table_id: 't4' })
  await fire('o1')
  // What the other till knows when it takes the money: one pizza. Whatever is added from here on
  // is not covered by that payment.
  const known = knownLinesOf(till.db, 'o1')
  await add('pizza', 'Pizza', 1, 10, 12)
  await add('beer', 'Beer', 2, 4, 21)
  if (lost) fdm.fault({ reply: 'hang up', times: lost })
  // Signs the second pizza and two beers, 10 + 8 = 18, before the till learns that the order is
  // closed.
  await fire('o1')
  await add('bag', 'Bag', 1, 1, 21)
  // The order ends with the single pizza that was paid. The dishes beyond it move to a new order,
  // together with what has been signed of them.
  closePeerEndedOrders(till, [{ order_id: 'o1', status: 'closed', known }])

  const { id } = row<{ id: string }>("SELECT id FROM orders WHERE status = 'in-progress'")!
  // Only the bag is new to the module, so this signs 1 and not the whole order again.
  await fire(id)
  run("UPDATE order_items SET qty = 1 WHERE product_id = 'beer'")
  // One beer less is signed as -4 before the sale. What is left is 10 + 4 + 1 = 15.
  written(await pay(id, 15, by))
  expect(signed()).toEqual(['1 ORDER 10', '2 ORDER 18', '3 ORDER 1', '4 ORDER -4', '5 SALE 15'])
  // Should the first bill be taken up again, it doesn't miss what left it.
  expect(allSigned(till.db, 'o1')).toMatchObject([{ name: 'Pizza', qty: 1 }])
})

test('a bill before payment and a copy say that they are no receipts', async () => {
  const { till, order, pay, fdm, signed } = await openBelgianShop()
  const { signPreBill, signCopy, eventLayout, receiptLayout } = till.fiscal.belgian
  order('o1', [{}], { table_id: 't4' })
  const bill = await signPreBill('o1', CASHIER.id)
  // Prints a layout the way a ticket is printed and returns its lines of text.
  const blocks = (layout: ReturnType<typeof eventLayout>) =>
    onPaper(layout!('', (template) => renderTicket(template, {})))
  const paper = blocks(eventLayout(bill!.eventId!))
  expect(paper.slice(0, 2)).toEqual(['PRO FORMA', 'ADDITION PROVISOIRE'])
  expect(paper.at(-3)).toBe("CECI N'EST PAS UN TICKET DE CAISSE T.V.A. VALABLE")
  // Nothing has been paid at this point, so the bill may not name a way of paying.
  expect(paper.join()).not.toContain('Mode de paiement')

  const { id } = written(await pay('o1', 10, by))
  const copy = await signCopy(id, CASHIER.id)
  expect(signed()).toEqual(['1 ORDER 10', '2 PRE_BILL 10', '3 SALE 10', '4 COPY'])
  // The copy refers to the sale, which is event 3, and not to the bill before it.
  expect(fdm.log[3]?.input.fdmRef).toMatchObject({ totalCounter: 3 })
  expect(blocks(receiptLayout(id, copy!.eventId!))).toEqual(expect.arrayContaining(['COPIE', 'TICKET COPIE']))
})

test('lines taken off an order are listed once, whether the module knows of them or not', async () => {
  const { till, order, run, channels } = await openBelgianShop()
  const removed = channels['fdm:order-removed']
  // Writes to the list of removed dishes directly, as a second source beside the difference
  // between the order and its signed lines.
  const logged = (orderId: string, qty: number) =>
    run(
      "INSERT INTO order_removed_items (id, order_id, product_name, qty, unit_price) VALUES (?, ?, 'Pizza', ?, 10)",
      `${orderId}-${qty}`,
      orderId,
      qty,
    )
  order('o1', [{ qty: 5 }], { table_id: 't4' })
  await till.fiscal.belgian.syncOrder('o1', CASHIER.id)
  run("UPDATE order_items SET qty = 4 WHERE order_id = 'o1'")
  logged('o1', 1)
  // The first removal is signed here; the second below is not. Both have to be counted, each of
  // them once.
  await till.fiscal.belgian.syncOrder('o1', CASHIER.id)
  run("UPDATE order_items SET qty = 2 WHERE order_id = 'o1'")
  logged('o1', 2)
  // One and two pizzas make three, for 30, although the log and the signed lines both know of
  // them.
  expect(removed('o1')).toEqual([{ name: 'Pizza', qty: -3, amount: -30 }])
  expect(removed('')).toEqual([])
})

test('what guests take away after all is not listed as taken off, signed or not', async () => {
  const { till, order, run, channels, fdm } = await openBelgianShop()
  const removed = () => channels['fdm:order-removed']('o1')
  const { syncOrder } = till.fiscal.belgian
  order('o1', [{ qty: 3 }], { table_id: 't4' })
  await syncOrder('o1', CASHIER.id)
  // What going takeaway does to a line: another rate and price, the same quantity. Nothing has
  // been taken off, so the list stays empty.
  run("UPDATE order_items SET vat_rate = 6, unit_price = 9.5 WHERE order_id = 'o1'")
  expect(removed()).toEqual([])
  run("UPDATE order_items SET qty = 2 WHERE order_id = 'o1'")
  // The missing pizza counts at 10, the price at which it was signed, and not at the new 9.50.
  const gone = [{ name: 'Pizza', qty: -1, amount: -10 }]
  expect(removed()).toEqual(gone)
  await syncOrder('o1', CASHIER.id)
  // The new price requires taking back all three at 10 and signing the two that stay at 9.50,
  // which makes 19.
  expect(linesOf(fdm)[1]).toEqual(['2 PIECE Pizza 19', '-3 PIECE Pizza -30'])
  // Signing the change must not alter the list: the two pizzas that came back under the new price
  // are not counted as gone.
  expect(removed()).toEqual(gone)
})

test('a menu that its guests take away after all goes at the rates at which it came', async () => {
  const { till, order, run, orders, fdm } = await openBelgianShop()
  const { syncOrder } = till.fiscal.belgian
  // Gives the dishes a takeaway rate that differs from the one at the table; it shows as letter C
  // below.
  run('UPDATE products SET vat_rate_takeaway = 6')
  run("UPDATE combos SET vat_rate = 12 WHERE id = 'lunch'")
  order('o1', [{ product_id: null, combo_id: 'lunch', product_name: 'Lunch', unit_price: 12 }], {
    table_id: 't4',
  })
  await syncOrder('o1', CASHIER.id)
  // The second price list stands for takeaway, so the menu changes its rates without changing its
  // contents.
  await orders['db:orders:update']('o1', { price_list: 2 })
  await syncOrder('o1', CASHIER.id)
  const signed = fdm.log.map(({ input: { transaction } }) =>
    transaction!.transactionLines.map(({ subProducts = [] }) =>
      subProducts.flatMap(({ vats }) => vats.map(({ label, price }) => `${label} ${price}`)),
    ),
  )
  // What comes back must carry the letters of the first event, B and A, while the same dishes are
  // signed anew under C. Taking them back under C would leave the old rates open.
  expect(signed).toEqual([
    [['B 10', 'A 4']],
    [
      ['C 10', 'C 4'],
      ['B -10', 'A -4'],
    ],
  ])
})

test('an inspector gets every event, every report and every receipt', async () => {
  const { order, pay, belgian, till } = await openBelgianShop()
  const { id } = written(await pay(order('o1'), 10, by))
  await till.fiscal.belgian.signReports('z', { staffId: CASHIER.id })
  const folder = mkdtempSync(join(tmpdir(), 'zolt-export-'))
  // Registered before the export, so the folder is removed even when a check below fails.
  onTestFinished(() => rmSync(folder, { recursive: true }))
  const { dir, ...counts } = await exportFdmData(belgian, folder)
  // The two reports are events as well: with the sale that makes three.
  expect(counts).toEqual({ events: 3, reports: 2 })
  const read = (name: string) => JSON.parse(readFileSync(join(dir, name), 'utf8'))
  const [sale] = read('fdm_events.json')
  // The export names the employee by national number, not by the till's own id.
  expect(sale).toMatchObject({ employee_id: CASHIER.insz, input: { employeeId: CASHIER.insz } })
  expect(read('receipts.json')).toMatchObject([{ id, fdm_event_id: sale.id }])
  // The numbers at the end follow the sale, which was event 1.
  expect(readdirSync(join(dir, 'reports'))).toEqual([
    '2027-01-04_REPORT_TURNOVER_Z_2.json',
    '2027-01-04_REPORT_USER_Z_3.json',
  ])
  // An SQLite database starts with these 15 characters, so the export holds a real copy of it and
  // not an empty file.
  expect(readFileSync(join(dir, 'zoltpos.db')).subarray(0, 15).toString()).toBe('SQLite format 3')
})
