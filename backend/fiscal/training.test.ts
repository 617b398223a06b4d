/*
 * Checks that practice and real business stay apart while the `fdm.training` setting is switched
 * on and off. A ticket takes its mode from the moment its first dish is rung up, and staff can
 * then work on it only in that mode, whereas orders that guests send from outside stay real. The
 * fixtures open a shop, ring something up in one mode and flip the setting; the tests then try the
 * tills' channels and read the module's log to see what was signed, and whether as training.
 */
import { testCloud } from '@zoltpos/cloud-sync/line/testing'
import { buildLocalKdsTickets } from '@zoltpos/lan/peers/kitchen'
import type { OrderOrigin } from '@zoltpos/pos-services/orders/bill/answers'
import { writePhoneOrder } from '@zoltpos/pos-services/orders/outside/phone-order'
import { chargeOnce } from '@zoltpos/pos-services/orders/peers/paid-there'
import { clockIn } from '@zoltpos/pos-services/timeclock/clock'
import { addCashMovement } from '@zoltpos/sale-flow/cash'
import { expect, test } from 'vitest'
import { closureChannels } from '../closures/channels'
import { autoZ } from '../closures/close'
import { customerChannels } from '../customers/channels'
import { openPrinters } from '../orders/testing'
import { written } from '../receipts/testing'
import { tableChannels } from '../tables/channels'
import { terminalChannels } from '../terminals/channels'
import { CASHIER, openBelgianShop } from './testing'

const by = { staff_id: CASHIER.id }

/** One order begun for real, one in training, and a paid receipt. */
async function openSchool() {
  // The order of the steps matters. The receipt and the fired order are signed for real, as events
  // 1 and 2, before training goes on, and the second ticket is begun after that. Later tests skip
  // those two with `slice(2)`, and training is still on when they start.
  const shop = await openBelgianShop()
  const { till, orders, pay, order, receipts } = shop
  const begin = (table: string) => {
    const { id } = orders['db:orders:create']({ type: 'dine-in', table_id: table })
    const pizza = { product_id: 'pizza', product_name: 'Pizza', qty: 1, unit_price: 10, vat_rate: 12 }
    orders['db:order-items:add']({ order_id: id, ...pizza })
    return id
  }
  const { id: receiptId } = written(await pay(order('o1'), 10, by))
  const real = begin('t4')
  expect(await orders['db:orders:fire-all'](real, CASHIER.id)).toMatchObject({ ok: true })
  till.settings.set('fdm.training', '1')
  const practice = begin('t5')
  return { ...shop, receiptId, real, practice, receipts, customers: customerChannels(till) }
}

test('real receipts, points, vouchers and tables are out of reach in training', async () => {
  const { receiptId, real, receipts, customers, orders, pay, signed, row } = await openSchool()
  const items = [{ order_item_id: 'o1-1', qty: 1 }]
  // Refusals come in two shapes: receipts and payments answer with a `code`, the customer channels
  // with a `reason`.
  const training = { ok: false, code: 'FDM_TRAINING' }
  expect(await receipts['db:receipts:refund']({ number: 1, method: 'cash', items })).toMatchObject(training)
  const card = [{ media: 'card', amount: 10 }] as const
  expect(
    await receipts['db:receipts:correct-payment']({ receiptId, payments: [...card], staffId: CASHIER.id }),
  ).toMatchObject(training)
  const refused = { ok: false, reason: 'training' }
  expect(await customers['db:loyalty:redeem']({ order_id: real, points: 5 })).toEqual(refused)
  expect(await customers['avoir:issue'](5)).toEqual(refused)
  expect(await customers['vidange:redeem']('VD1')).toEqual(refused)
  expect(await customers['gift_cards:cloud-redeem']({ code: 'GC1', amount: 5 })).toEqual(refused)

  const isReal = { ok: false, code: 'FDM_ORDER_IS_REAL' }
  expect(await pay(real, 10, by)).toMatchObject(isReal)
  expect(await orders['db:orders:delete'](real, CASHIER.id)).toMatchObject(isReal)
  // The log still holds just the two events of the fixture, so none of the refused calls had
  // anything signed.
  expect(signed()).toEqual(['1 SALE 10', '2 ORDER 10'])
  expect(row('SELECT COUNT(*) AS n FROM receipts')).toEqual({ n: 1 })
})

test("whoever practises charges no guest's card", async () => {
  const { till, practice } = await openSchool()
  till.settings.set('payterm.enabled', '1')
  const terminals = terminalChannels(till)
  const training = { ok: false, code: 'FDM_TRAINING' }
  expect(await terminals['viva:pay'](1000, practice)).toMatchObject(training)
  // No order is named here, so the refusal comes from the till's mode and not from the ticket's.
  expect(await terminals['viva:pay'](1000, null)).toMatchObject(training)
  expect(await terminals['payterm:pay'](1000, 'debit', practice)).toMatchObject(training)
  expect(await terminals['payterm:pay'](1000, 'refund')).toMatchObject(training)
  till.settings.set('fdm.training', '0')
  // The same call outside training gets as far as the missing configuration, which shows that
  // training is checked before it.
  expect(await terminals['viva:pay'](1000, null)).toEqual({ ok: false, code: 'NOT_CONFIGURED' })
})

test('cooks read on paper, on displays and at other tills that nobody eats what is practised', async () => {
  const { till, real, practice, orders } = await openSchool()
  const { printer, papers } = openPrinters('kitchen')
  const cloud = testCloud()
  // The printer and the cloud are put in before the practice order is fired, so they see that
  // order but not the real one, which was fired in `openSchool`.
  Object.assign(till, { printer, cloud })
  await orders['db:orders:update'](practice, { notes: 'No nuts!' })
  await orders['db:orders:fire-all'](practice, CASHIER.id)
  await till.clock.advance(900)
  // The warning goes above the cook's own note, so the note isn't lost. Paper, display and the
  // tickets for other tills must all carry this same text.
  const note = 'FORMATION : NE PAS PRÉPARER\nNo nuts!'
  expect(papers).toMatchObject([{ text: expect.arrayContaining(['1 x Pizza', note]) }])
  expect(cloud.asked.find(({ path }) => path.endsWith('/kds/push'))?.body).toMatchObject({ note })
  const tickets = buildLocalKdsTickets(till.db).map((ticket) => [ticket.local_ref, ticket.note])
  // The real order has no note at all, so the warning doesn't spill over to tickets that have to
  // be cooked.
  expect(Object.fromEntries(tickets)).toEqual({ [real]: null, [practice]: note })
})

test('practice ends as practice, and what was begun so is never paid for real', async () => {
  const { till, practice, real, pay, orders, fdm, row } = await openSchool()
  expect(await orders['db:orders:fire-all'](practice, CASHIER.id)).toMatchObject({ ok: true })
  await addCashMovement(till, { type: 'in', amount: 5, staffId: CASHIER.id })
  await clockIn(till, CASHIER.id)
  till.settings.set('fdm.training', '0')
  // Refused before anything is signed: the log below has no entry for this attempt.
  expect(await pay(practice, 10, by)).toMatchObject({ ok: false, code: 'FDM_ORDER_IS_TRAINING' })
  written(await pay(real, 10, by))
  till.settings.set('fdm.training', '1')
  // A practice receipt bears number 0.
  expect(written(await pay(practice, 10, by))).toMatchObject({ receipt_number: 0 })
  // In order: the two events of the fixture, the practice order, the cash movement, the clocking
  // in, the real sale and the practice sale. Clocking in is signed as real although training is
  // on, because the hours are truly worked.
  expect(fdm.log.map(({ operation, isTraining }) => [operation, isTraining])).toEqual([
    ['SALE', false],
    ['ORDER', false],
    ['ORDER', true],
    ['MONEY_IN_OUT', true],
    ['WORK_IN', false],
    ['SALE', false],
    ['SALE', true],
  ])
  expect(row('SELECT SUM(training) AS practised FROM receipts')).toEqual({ practised: 1 })
})

test('the ticket that waits on the screen is begun by its first dish, not by its page', async () => {
  const { till, orders, pay, order } = await openBelgianShop()
  // Both tickets are created before training starts, and neither has a dish yet.
  const { id } = orders['db:orders:create']({ type: 'counter' })
  const online = orders['db:orders:create']({ type: 'takeaway', origin: { source: 'online' } })
  till.settings.set('fdm.training', '1')
  const add = (order_id: string, origin?: OrderOrigin) =>
    orders['db:order-items:add']({
      order_id,
      origin,
      product_id: 'pizza',
      product_name: 'Pizza',
      unit_price: 10,
      vat_rate: 12,
    })
  // The first dish is rung up in training, so the ticket becomes practice although its page was
  // opened before.
  await add(id)
  expect(written(await pay(id, 10, by))).toMatchObject({ receipt_number: 0 })
  // A guest who orders from outside doesn't practise.
  await add(online.id, { source: 'online' })
  // The guest's dish came in during training too, but its origin keeps the ticket real; the till
  // takes the money for it once training is over.
  expect(await pay(online.id, 10, by)).toMatchObject({ code: 'FDM_ORDER_IS_REAL' })
  till.settings.set('fdm.training', '0')
  written(await pay(online.id, 10, by))
  written(await pay(order('o1'), 10, by))
})

test('a practised Z closes nothing, and nobody has to close what was practised', async () => {
  const { till, pay, order, fdm, receipts } = await openBelgianShop()
  const { 'closure:do': close } = closureChannels(till)
  const z = () => close({ type: 'z', staffId: CASHIER.id, manual: true })
  // Leaves training switched on, so whatever follows runs in training until the test turns it off.
  const practise = async (id: string) => {
    till.settings.set('fdm.training', '1')
    written(await pay(order(id), 10, by))
  }
  const days = () => fdm.log.map(({ operation, input }) => `${operation} ${input.bookingDate}`)
  written(await pay(order('lunch'), 10, by))

  await practise('before')
  // The Z is refused but still shows its totals: 10 from lunch and not 20, as the practised 10
  // doesn't count.
  expect(await z()).toMatchObject({ ok: false, code: 'FDM_TRAINING', totals: { revenue: 10 } })
  // The automatic Z reports success with a reason for skipping, where the manual one is refused.
  expect(await autoZ(till, '2027-01-04')).toEqual({ ok: true, skipped: 'training' })
  // An X closes nothing, so it is allowed in training, and it too leaves the practised sale out.
  expect(await close({ type: 'x', staffId: CASHIER.id })).toMatchObject({ ok: true, totals: { revenue: 10 } })
  expect(receipts['db:cash:summary']()).toMatchObject({ expected: 10 })
  // Newest first: the practised receipt is listed and marked, though no total contains it.
  expect(receipts['db:receipts:history']()).toMatchObject([{ training: 1 }, { training: 0 }])
  till.settings.set('fdm.training', '0')
  // The first real Z gets number 1, so the refused one used up no number.
  expect(await z()).toMatchObject({ ok: true, fdm: { reportNo: 1 } })

  await practise('after')
  expect(await z()).toMatchObject({ ok: false, code: 'FDM_TRAINING' })
  till.settings.set('fdm.training', '0')
  // After the Z only a practised sale has been added. That doesn't open a new day, so there is
  // nothing to close.
  expect(await z()).toMatchObject({ ok: false, code: 'FDM_DAY_CLOSED' })
  await till.clock.advance(24 * 3_600_000)
  written(await pay(order('tomorrow'), 10, by))
  // The next real sale is booked on its own calendar day, not held back by what was practised.
  expect(days().at(-1)).toBe('SALE 2027-01-05')
})

test('in training no line of a real order changes', async () => {
  const { real, practice, orders, till } = await openSchool()
  const soup = { product_id: 'pizza', product_name: 'Pizza', unit_price: 10, vat_rate: 12 }
  const isReal = { ok: false, reason: 'order_is_real' }
  // The line is already with the kitchen, as `openSchool` fired the real order.
  const [line] = orders['db:orders:get'](real).items
  expect(await orders['db:order-items:add']({ order_id: real, ...soup })).toEqual(isReal)
  expect(await orders['db:order-items:update'](line!.id, { qty: 2 })).toEqual(isReal)
  expect(await orders['db:order-items:remove'](line!.id)).toEqual(isReal)
  // The kitchen goes on cooking, and guests go on ordering from outside.
  expect(await orders['db:order-items:update'](line!.id, { status: 'ready' })).toEqual({ ok: true })
  expect(
    await orders['db:order-items:add']({ order_id: real, ...soup, origin: { source: 'self' } }),
  ).toMatchObject({
    vat_rate: 12,
  })
  expect(await orders['db:order-items:add']({ order_id: practice, ...soup })).toMatchObject({ vat_rate: 12 })
  // The pizza and the dish that came with origin 'self'; the refused dish left no line.
  expect(orders['db:orders:get'](real).items).toHaveLength(2)
  till.settings.set('fdm.training', '0')
  // The very line that was locked can be changed again once training is off.
  expect(await orders['db:order-items:update'](line!.id, { unit_price: 12 })).toEqual({ ok: true })
})

/** Rung up, and nothing of it signed yet. */
async function openUnsigned(trainingBefore: '0' | '1') {
  // The ticket gets its dish in one mode and the setting is then flipped, so a test always meets a
  // ticket of the other mode. With '0' that is a real bill seen in training, with '1' a practice
  // ticket seen afterwards. The flip has to come last, since the first dish decides the mode.
  // Nothing is fired, so the module's log is still empty.
  const shop = await openBelgianShop()
  const { till, orders, run } = shop
  till.settings.set('fdm.training', trainingBefore)
  const { id } = orders['db:orders:create']({ type: 'dine-in', table_id: 't4' })
  const pizza = { product_id: 'pizza', product_name: 'Pizza', qty: 1, unit_price: 10, vat_rate: 12 }
  await orders['db:order-items:add']({ order_id: id, ...pizza })
  // With a customer on the ticket, the later attempt to set `customer_id` to null would be a real
  // change.
  run("UPDATE orders SET customer_id = 'cem' WHERE id = ?", id)
  till.settings.set('fdm.training', trainingBefore === '1' ? '0' : '1')
  return { ...shop, id, pizza, tables: tableChannels(till), customers: customerChannels(till) }
}

test.each([
  ["a guest's bill in training", '0', 'order_is_real', 'FDM_ORDER_IS_REAL'],
  ['a practice ticket for real', '1', 'order_is_training', 'FDM_ORDER_IS_TRAINING'],
] as const)('nobody changes, pays or moves %s', async (_case, before, reason, code) => {
  const { till, orders, tables, id, pizza, fdm } = await openUnsigned(before)
  const [line] = orders['db:orders:get'](id).items
  // The channels that edit a ticket answer with `reason`; those that charge, fire, move or delete
  // answer with `code`. Each row of the table names both.
  const refused = { ok: false, reason }
  expect(await orders['db:order-items:add']({ order_id: id, ...pizza })).toEqual(refused)
  expect(await orders['db:order-items:update'](line!.id, { notes: 'No salt' })).toEqual(refused)
  expect(await orders['db:order-items:remove'](line!.id)).toEqual(refused)
  // Each patch goes alone, so one that slipped through couldn't hide behind another's refusal.
  for (const patch of [
    { discount_type: 'percent', discount_value: 50 },
    { customer_id: null },
    { notes: 'Birthday' },
    { table_id: 't5' },
    { status: 'closed', give_up_rest: true },
  ] as const)
    expect(await orders['db:orders:update'](id, patch)).toEqual(refused)
  expect(await orders['db:orders:set-coupon'](id, { code: 'C', euros: 5 })).toMatchObject(refused)
  const charged: number[] = []
  // The callback stands for the card terminal. `charged` stays empty, so the refusal comes before
  // any money moves.
  expect(await chargeOnce(till, id, 1000, async () => charged.push(1000))).toMatchObject({ ok: false, code })
  expect(charged).toEqual([])
  expect(await orders['db:orders:fire-all'](id, CASHIER.id)).toMatchObject({ ok: false, code })
  expect(await tables['tables:transfer']('t4', 't5', CASHIER.id)).toMatchObject({ ok: false, code })
  expect(await orders['db:orders:delete'](id, CASHIER.id, 'HOLD')).toMatchObject({ ok: false, code })
  // Cooks go on with what they have.
  expect(await orders['db:orders:update'](id, { status: 'ready' })).toEqual({ ok: true })
  // One pizza at 10 and no notes: neither the added dish nor the 50 percent left a trace.
  // `other_mode` tells the screen why the ticket is locked.
  expect(orders['db:orders:get'](id)).toMatchObject({ total: 10, notes: null, other_mode: reason })
  expect(fdm.log).toEqual([])
})

test("in training a guest's bill isn't cancelled, unless the guest does so from outside; a free table can be left", async () => {
  // A real bill, seen while training is on.
  const { orders, id } = await openUnsigned('0')
  const cancelled = { status: 'cancelled' } as const
  expect(await orders['db:orders:delete'](id, CASHIER.id)).toMatchObject({ code: 'FDM_ORDER_IS_REAL' })
  expect(await orders['db:orders:update'](id, cancelled)).toEqual({ ok: false, reason: 'order_is_real' })
  const origin = { source: 'delivery' } as const
  // The same status was refused a moment ago; the origin alone makes the difference.
  expect(await orders['db:orders:update'](id, { ...cancelled, origin })).toEqual({ ok: true })
  // Nothing has been rung up on this ticket, so it has no mode that could stand in the way of
  // deleting it.
  const empty = orders['db:orders:create']({ type: 'dine-in', table_id: 't5', origin: null })
  expect(await orders['db:orders:delete'](empty.id, CASHIER.id)).toEqual({ ok: true })
})

test('what was practised is cleared away after training, and no real event tells of it', async () => {
  const { till, practice, orders, fdm } = await openSchool()
  await orders['db:orders:fire-all'](practice, CASHIER.id)
  const counter = orders['db:orders:create']({ type: 'counter' }).id
  // The dish makes this a practice ticket, and it isn't fired, unlike the one above.
  await orders['db:order-items:add']({ order_id: counter, product_name: 'Soup', unit_price: 5, vat_rate: 12 })
  // While training is on, this is the ticket that the register takes up again.
  expect(orders['db:orders:at-register']().counter).toBe(counter)
  till.settings.set('fdm.training', '0')
  // It stands in the list, and the next guest gets a ticket of his own.
  expect(orders['db:orders:at-register']()).toMatchObject({
    counter: null,
    orders: expect.arrayContaining([expect.objectContaining({ id: counter, training: 1 })]),
  })
  // Practice tickets may be deleted outside training, though they can't be changed or paid there.
  for (const id of [practice, counter])
    expect(await orders['db:orders:delete'](id, CASHIER.id)).toEqual({ ok: true })
  // One entry is the firing, the other comes from the clearing away. That second one is signed as
  // training although the setting is already off: the ticket's mode counts, not the till's.
  expect(fdm.log.slice(2).map(({ operation, isTraining }) => [operation, isTraining])).toEqual([
    ['ORDER', true],
    ['ORDER', true],
  ])
  expect(orders['db:orders:at-register']().orders.map(({ id }) => id)).not.toContain(counter)
})

test('nobody hands back what was paid in practice, with a receipt or without', async () => {
  const { till, practice, pay, orders, receipts } = await openSchool()
  // A share of 2 is paid by receipt; then 4 by card and 3 by meal voucher are put down without
  // one.
  const split_lines = [{ product_name: 'Pizza', qty: 1, unit_price: 2, vat_rate: 12 }]
  written(await pay(practice, 2, { ...by, split_mode: 'equal', split_lines }))
  await orders['db:orders:add-payment'](practice, { id: 'c', media: 'card', amount: 4 })
  await orders['db:orders:add-payment'](practice, { id: 'm', media: 'meal_voucher', amount: 3, qty: 1 })
  // To hand back are 4 + 3 = 7, of which 4 on cards. The 2 from the receipt is told apart.
  expect(orders['db:orders:money-taken'](practice)).toMatchObject({ receipts: 2, toHandBack: 7, onCards: 4 })
  till.settings.set('fdm.training', '0')
  // Out of training the same payments count for nothing, so nobody opens the drawer for money that
  // was never taken.
  expect(orders['db:orders:money-taken'](practice)).toMatchObject({ receipts: 0, toHandBack: 0, onCards: 0 })
  expect(await orders['db:orders:give-back'](practice, { all: true })).toMatchObject({ cash: 0, cards: 0 })
  expect(await orders['db:orders:delete'](practice, CASHIER.id)).toEqual({ ok: true })
  // Neither giving back nor deleting has left a movement in the cash summary.
  expect(receipts['db:cash:summary']()).toMatchObject({ cash_out: 0, movements: [] })
})

test('guests who order from their table are served for real, whoever practises there', async () => {
  const { till, real, practice, orders, pay, fdm } = await openSchool()
  const { 'db:tables:take-over': seated } = tableChannels(till)
  // This origin marks what guests order themselves; it is what lets the calls below work on real
  // tickets during training.
  const origin = { source: 'self' } as const
  const soup = { product_name: 'Soup', unit_price: 5, vat_rate: 12, origin }
  // Skips the two events that `openSchool` had signed.
  const signed = () => fdm.log.slice(2).map(({ operation, isTraining }) => [operation, isTraining])

  // The real order on the table is handed over, so the guest's dish joins it.
  expect(await seated('t4')).toBe(real)
  const added = await orders['db:order-items:add']({ order_id: real, ...soup })
  // Only the new line is fired; the pizza went to the kitchen before.
  expect(await orders['db:orders:fire-all'](real, CASHIER.id, [added.id!])).toEqual({ ok: true, fired: 1 })

  // The table has an order, but a practised one, so the guest is told there is none and gets a
  // ticket of his own below.
  expect(await seated('t5')).toBeNull()
  // Even with the ticket's id in hand, a guest's dish can't be put on a practice ticket.
  expect(await orders['db:order-items:add']({ order_id: practice, ...soup })).toMatchObject({ ok: false })
  const own = orders['db:orders:create']({ type: 'dine-in', table_id: 't5', origin }).id
  const line = await orders['db:order-items:add']({ order_id: own, ...soup })
  expect(await orders['db:orders:fire-all'](own, CASHIER.id, [line.id!])).toEqual({ ok: true, fired: 1 })
  expect(signed()).toEqual([
    ['ORDER', false],
    ['ORDER', false],
  ])
  // The practice ticket is still to be found.
  expect(orders['db:orders:at-register']().orders.map(({ id }) => id)).toEqual([practice])
  till.settings.set('fdm.training', '0')
  written(await pay(own, 5, by))
  // The pizza at 10 and the guest's soup at 5.
  written(await pay(real, 15, by))
})

test("a phone's dishes after training don't join what was practised on their table", async () => {
  const { till, practice, orders } = await openSchool()
  const phone = {
    table_id: 't5',
    customer_name: null,
    origin_device: 'PHONE-1',
    adds_to_ready: true,
    lines: [
      { product_id: 'pizza', product_name: 'Pizza', qty: 1, unit_price: 10, vat_rate: 12, notes: null },
    ],
  }
  // Training is still on, so the phone's dish joins the practice ticket that stands on the same
  // table.
  expect(await writePhoneOrder(till, phone)).toBe(practice)
  till.settings.set('fdm.training', '0')
  // The same message after training opens a new order, although the practice ticket is still on
  // that table.
  const id = await writePhoneOrder(till, phone)
  expect(orders['db:orders:get'](id!)).toMatchObject({ training: 0, items: [{ product_name: 'Pizza' }] })
  // Its own pizza and the phone's first one; the second went elsewhere.
  expect(orders['db:orders:get'](practice).items).toHaveLength(2)
  // From now on the phone finds the real order on the table and adds to it, so no third ticket
  // appears.
  expect(await writePhoneOrder(till, phone)).toBe(id)
})

test('a parked sale is taken up in the mode in which it was rung up', async () => {
  const { till, orders } = await openBelgianShop()
  const items = [{ product_name: 'Soup', qty: 1, unit_price: 5 }]
  // Gives the code under which the sale is taken up again, or an empty string if parking fails.
  const park = async () => {
    const hold = await orders['hold:create']({ items })
    return hold.ok ? hold.code : ''
  }
  const real = await park()
  till.settings.set('fdm.training', '1')
  const practice = await park()
  // A refused lookup doesn't use the parked sale up: this code works below, once training is off.
  expect(await orders['hold:lookup'](real)).toEqual({ ok: false, reason: 'order_is_real' })
  expect(await orders['hold:lookup'](practice)).toMatchObject({ ok: true })
  till.settings.set('fdm.training', '0')
  expect(await orders['hold:lookup'](practice)).toEqual({ ok: false, reason: 'order_is_training' })
  expect(await orders['hold:lookup'](real)).toMatchObject({ ok: true })
})

test("what somebody gave off an empty ticket in training isn't off the next guest's bill", async () => {
  const { till, orders, row } = await openBelgianShop()
  const { id } = orders['db:orders:create']({ type: 'counter' })
  till.settings.set('fdm.training', '1')
  // The ticket has no dish yet, so it has no mode and the discount is accepted.
  await orders['db:orders:update'](id, { discount_type: 'percent', discount_value: 50 })
  till.settings.set('fdm.training', '0')
  await orders['db:order-items:add']({ order_id: id, product_name: 'Soup', unit_price: 5, vat_rate: 12 })
  // The first dish is real and costs the full 5; had the practised 50 percent stayed, the total
  // would be 2.50.
  expect(row('SELECT total, training FROM orders WHERE id = ?', id)).toEqual({ total: 5, training: 0 })
})

test('whoever leaves training has the module asked for the answer that is missing', async () => {
  const { practice, orders, fdm, channels, real, pay } = await openSchool()
  await orders['db:orders:add-payment'](practice, { id: 'c', media: 'cash', amount: 30 })
  // The module breaks off once while the money is handed back, so the till is left without an
  // answer for a training event.
  fdm.fault({ operation: 'SignMoneyInOut', reply: 'hang up', times: 1 })
  expect(await orders['db:orders:give-back'](practice, by)).toMatchObject({ ok: false })
  // Training ends through the configuration channel here, not by writing the setting as elsewhere,
  // because this way out has to settle the open answer first.
  expect(await channels['fdm:config:set']({ be: { training: false } })).toEqual({ ok: true, refused: [] })
  // With that settled, a real sale can be signed again.
  written(await pay(real, 10, by))
})
