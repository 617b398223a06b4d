/*
 * Checks what happens when a closed order is opened again: its receipts are voided, its stock
 * comes back, and its money either stays with the order or is named in the answer. One set of
 * tests writes a closed order with two receipts straight into the database and controls the fiscal
 * printer by hand. The others sell through the counter, so that real payment lines exist before
 * the order is reopened. In both, the state afterwards is read back through the order channels,
 * mostly to see which receipts are voided and which payments wait on the bill.
 */
import type { RawPaymentLine } from '@zoltpos/pos-core/payments'
import { closePeerEndedOrders } from '@zoltpos/pos-services/orders/peers/end-copies'
import { noFiscalDevices, type RtReference } from '@zoltpos/till/fiscal'
import { expect, test } from 'vitest'
import { openCounter, written } from '../receipts/testing'
import { openShop } from './testing'

type Printed = Awaited<ReturnType<typeof noFiscalDevices.italian.voidReceipt>>

/** A fiscal printer that answers when the test says so. */
function openVoidPrinter() {
  const asked: { receiptId: string; reference: RtReference | null }[] = []
  // This does nothing until `voidReceipt` has been called, and each call replaces it with its own
  // promise's resolver. A test therefore has to see the request in `asked` before it answers; an
  // earlier answer would be lost and the call would hang.
  let answer = (_printed: Printed) => {}
  const voidReceipt = (receiptId: string, reference: RtReference | null) => {
    asked.push({ receiptId, reference })
    return new Promise<Printed>((done) => {
      answer = done
    })
  }
  const fiscal = { ...noFiscalDevices, italian: { ...noFiscalDevices.italian, voidReceipt } }
  // The wrapper looks `answer` up at the moment of the call. Returning the variable itself would
  // hand out the function that does nothing.
  return { fiscal, asked, answer: (printed: Printed) => answer(printed) }
}

/** A closed order of three pizzas, cashed with two receipts. */
async function openClosedOrder(fiscal = noFiscalDevices) {
  const shop = openShop({ fiscal })
  const { id } = shop.orders['db:orders:create']({ table_id: 't4' })
  await shop.orders['db:order-items:add']({
    order_id: id,
    product_id: 'pizza',
    product_name: 'Pizza',
    qty: 3,
    unit_price: 10,
  })
  for (const [number, receipt] of ['first', 'second'].entries()) {
    shop.run(
      `INSERT INTO receipts (id, order_id, receipt_number, payment_method, total, vat_breakdown)
       VALUES (?, ?, ?, 'cash', 15, '{}')`,
      receipt,
      id,
      number + 1,
    )
  }
  // The 30 paid has to be on the order before it is closed, because closing is refused while
  // something is due. Stock counts as already taken for three pizzas, although the inventory row
  // still says 50. Giving the three back therefore makes 53, the number that the first test looks
  // for.
  shop.run(
    `UPDATE orders SET paid_amount = 30, split_people = 2, split_paid_slices = 2, inventory_applied = 1,
       inventory_applied_lines = '{"pizza":3}' WHERE id = ?`,
    id,
  )
  await shop.orders['db:orders:update'](id, { status: 'closed' })
  const voided = () =>
    shop.till.db
      .prepare<{ id: string }>('SELECT id FROM receipts WHERE voided = 1 ORDER BY id')
      .all()
      .map((receipt) => receipt.id)
  return { ...shop, id, voided }
}

type Shop = Awaited<ReturnType<typeof openClosedOrder>>

test('a reopened order is in service again, with nothing paid and its stock back', async () => {
  const { orders, id, voided, version, row, told } = await openClosedOrder()
  // However many fields and receipts a reopening touches, the version goes up by exactly one.
  const before = version(id) ?? 0
  expect(await orders['db:orders:reopen'](id, 'ada')).toEqual({ ok: true })
  expect(orders['db:orders:get'](id)).toMatchObject({
    status: 'in-progress',
    closed_at: null,
    paid_amount: 0,
    split_people: null,
    split_paid_slices: 0,
    inventory_applied: 0,
    inventory_applied_lines: null,
    version: before + 1,
  })
  expect(voided()).toEqual(['first', 'second'])
  expect(row('SELECT qty FROM inventory')).toEqual({ qty: 53 })
  expect(told.at(-1)?.state?.payload).toMatchObject({ occupied: true, order_id: id })
  expect(await orders['db:orders:reopen'](id, 'ada')).toEqual({ ok: false, reason: 'order is not closed' })
})

test('a refusal of the fiscal printer stops there; the next call goes on with the rest', async () => {
  const printer = openVoidPrinter()
  const { orders, id, voided } = await openClosedOrder(printer.fiscal)
  // This call is left pending on purpose: the printer holds it, so the next call finds a reopening
  // under way and is turned away. The reference given here goes with the first receipt only; the
  // second is asked for with null.
  const refused = orders['db:orders:reopen'](id, 'ada', { z: 7, doc: 12 })
  expect(await orders['db:orders:reopen'](id)).toEqual({ ok: false, reason: 'reopen_in_progress' })
  const asked = (times: number) => expect.poll(() => printer.asked.length).toBe(times)
  await asked(1)
  printer.answer({ ok: true })
  await asked(2)
  // The first receipt is void by now and stays so, while the order remains closed. The answer
  // names the receipt that stopped the work, so that the next call can bring the reference for it.
  printer.answer({ ok: false, fiscal_error: true, reason: 'rt_ref_required', need: { z: true, doc: true } })
  expect(await refused).toMatchObject({ ok: false, reason: 'rt_ref_required', receipt_id: 'second' })
  expect([orders['db:orders:get'](id).status, voided()]).toEqual(['closed', ['first']])

  const again = orders['db:orders:reopen'](id, 'ada', { receipt_id: 'second', z: 8, doc: 13 })
  await asked(3)
  // A printer that says the receipt was voided before counts as success, so a repeated call can
  // finish.
  printer.answer({ ok: true, already_voided: true })
  expect(await again).toEqual({ ok: true })
  // Three requests in all: the receipt that was voided in the first round is not sent to the
  // printer again.
  expect(printer.asked).toMatchObject([
    { receiptId: 'first', reference: { z: 7, doc: 12 } },
    { receiptId: 'second', reference: null },
    { receiptId: 'second', reference: { z: 8, doc: 13 } },
  ])
  expect(voided()).toEqual(['first', 'second'])
})

test.each([
  [
    'has_refunds',
    (shop: Shop) =>
      shop.run(
        `INSERT INTO receipts (id, order_id, receipt_number, payment_method, total, vat_breakdown, refund_of)
         VALUES ('refund', ?, 3, 'cash', -10, '{}', 'second')`,
        shop.id,
      ),
  ],
  [
    'paid_elsewhere',
    (shop: Shop) => {
      // The order is put back in service first, so that it is the other till's message that closes
      // it.
      shop.run(`UPDATE orders SET status = 'in-progress'`)
      closePeerEndedOrders(shop.till, [{ order_id: shop.id, status: 'closed' }])
    },
  ],
  [
    'fdm_use_refund',
    (shop: Shop) =>
      shop.run(
        `INSERT INTO fdm_events (id, operation, event_label, pos_ticket_no, pos_id, terminal_id, pos_date_time,
           booking_date, booking_period_id, employee_id, fdm_id, fdm_date_time, event_counter, total_counter, input,
           result, receipt_id)
         VALUES ('e', 'SALE', '', 1, '', '', '', '', '', '', '', '', 1, 1, '{}', '{}', 'second')`,
      ),
  ],
])('%s: nothing is voided', async (reason, happens) => {
  const printer = openVoidPrinter()
  const shop = await openClosedOrder(printer.fiscal)
  happens(shop)
  expect(await shop.orders['db:orders:reopen'](shop.id)).toMatchObject({ ok: false, reason })
  // In two of the cases only the second receipt stands in the way, yet the first is not voided
  // either. The obstacles have to be found before the printer is asked for anything, or the order
  // would be left half undone.
  expect([printer.asked, shop.voided(), shop.orders['db:orders:get'](shop.id).status]).toEqual([
    [],
    [],
    'closed',
  ])
})

test('a bill whose table has other guests by now is taken up at the counter', async () => {
  const { orders, id } = await openClosedOrder()
  // The closed order has left its table, so new guests can be seated there. Reopening must not
  // push them out: the old bill loses its table and becomes a counter order.
  const others = orders['db:orders:create']({ table_id: 't4' })
  expect(await orders['db:orders:reopen'](id)).toMatchObject({ ok: true })
  expect(orders['db:orders:get'](id)).toMatchObject({
    status: 'in-progress',
    type: 'counter',
    table_id: null,
  })
  expect(orders['db:orders:open-for-table']('t4')).toMatchObject({ id: others.id })
})

test('a card that paid at the terminal has paid for the bill that is taken up again', async () => {
  const shop = openCounter()
  shop.order('o1')
  const visa = { id: 'o1:1', media: 'card', amount: 10, automatic: true } as const
  written(await shop.pay('o1', 10, { payments: [visa] }))
  expect(await shop.orders['db:orders:reopen']('o1')).toEqual({ ok: true })
  expect(shop.orders['db:orders:money-taken']('o1')).toMatchObject({ payments: [visa], onCards: 10 })
  // The same line, with its id, pays the new receipt, so the card is not charged a second time.
  written(await shop.pay('o1', 10, { payments: [visa] }))
})

/**
 * The meal card and the paper voucher share this very line. Only the module switched on in the
 * test tells them apart.
 */
const meal = { media: 'meal_voucher', amount: 10, qty: 1 } as const

test.each([
  ['a card that the cashier saw accepted', { media: 'card', amount: 10 }, null, true],
  [
    'a card that was entered as a correction',
    { media: 'cash', amount: 10 },
    { media: 'card', amount: 10 },
    true,
  ],
  ['a meal card', meal, null, true],
  ['a paper voucher', meal, null, false],
] as [string, RawPaymentLine, RawPaymentLine | null, boolean][])(
  'nobody charges again what a terminal would have to charge: %s',
  async (name, paid, corrected, comesBack) => {
    const { till, run, order, pay, orders, receipts } = openCounter()
    if (name === 'a meal card')
      run("INSERT INTO feature_flags (key, enabled) VALUES ('module.viva_terminal', 1)")
    order('o1')
    const { id: receiptId } = written(await pay('o1', 10, { payments: [paid] }))
    if (corrected) await receipts['db:receipts:correct-payment']({ receiptId, payments: [corrected] })
    const { media, amount } = corrected ?? paid
    const told = { ok: true, paid: [{ media, label: null, amount }] }
    // Money that stays on the order is left out of the answer. Money that does not stay is listed
    // under `paid`, so that the cashier knows what to hand back.
    expect(await orders['db:orders:reopen']('o1')).toEqual(comesBack ? { ok: true } : told)
    const { payments, onCards } = orders['db:orders:money-taken']('o1')!
    expect([payments.map((line) => line.media), onCards]).toEqual(comesBack ? [[media], 10] : [[], 0])
    if (!comesBack) return
    await till.clock.advance(1000)
    // Paying with the lines that waited covers the 10 in full, and a second reopening brings them
    // back once more.
    written(await pay('o1', 10, { payments }))
    expect(await orders['db:orders:reopen']('o1')).toEqual({ ok: true })
    expect(await orders['db:orders:give-back']('o1', { all: true })).toMatchObject({ cash: 0, cards: 10 })
    expect(await orders['db:orders:delete']('o1')).toEqual({ ok: true })
  },
)

test('how it was paid is not corrected any more while it is taken up again', async () => {
  const { order, pay, orders, receipts } = openCounter()
  const { id: receiptId } = written(await pay(order('o1'), 10, { payments: [{ media: 'card', amount: 10 }] }))
  // Both calls start together, the reopening first. The correction gets its answer from a receipt
  // that is void by then, and the card payment waits on the order unchanged.
  const [reopened, corrected] = await Promise.all([
    orders['db:orders:reopen']('o1'),
    receipts['db:receipts:correct-payment']({ receiptId, payments: [{ media: 'cash', amount: 10 }] }),
  ])
  expect([reopened, corrected]).toEqual([{ ok: true }, { ok: false, reason: 'voided' }])
  expect(orders['db:orders:money-taken']('o1')).toMatchObject({ toHandBack: 10, onCards: 10 })
})

test('the guests’ cash is told, and once, also when the clock was ahead and is right again', async () => {
  const { till, order, orders, pay } = openCounter()
  const reopen = () => orders['db:orders:reopen']('o1', 'ada')
  const HOUR = 3_600_000
  await till.clock.advance(30 * HOUR)
  written(await pay(order('o1'), 10))
  const paid = [{ media: 'cash', label: null, amount: 10 }]
  expect(await reopen()).toEqual({ ok: true, paid })
  written(await pay('o1', 10))
  // The second receipt now bears a later time than the moment of its reopening. The answer must
  // still be its own 10, not nothing, and not 20 with the first receipt counted again.
  till.clock.putBack(29 * HOUR)
  expect(await reopen()).toEqual({ ok: true, paid })
})

test('what comes back to the order is what its receipt was paid with in the end; everything else is named', async () => {
  const shop = openCounter()
  const visa = { id: 'o1:1', media: 'card', amount: 10, automatic: true } as const
  const platform = { media: 'other', label: 'Bike', amount: 3 } as const
  shop.order('o1', [{ qty: 2 }])
  const { id } = written(
    await shop.pay('o1', 20, {
      payments: [visa, platform, { media: 'card', amount: 2 }, { media: 'meal_voucher', amount: 5, qty: 1 }],
    }),
  )
  // Both lists add up to 20. The correction drops the terminal's 10, the card's 2 and the
  // voucher's 5, and puts 4 by card and 13 in cash in their place.
  const payments = [platform, { media: 'card', amount: 4 }, { media: 'cash', amount: 13 }]
  expect(await shop.receipts['db:receipts:correct-payment']({ receiptId: id, payments })).toMatchObject({
    ok: true,
  })
  expect(await shop.orders['db:orders:reopen']('o1')).toEqual({
    ok: true,
    paid: [
      { media: 'other', label: 'Bike', amount: 3 },
      { media: 'cash', label: null, amount: 13 },
    ],
  })
  // Only the 4 by card from the correction waits on the order. With the 3 and the 13 named above
  // that makes 20, so nothing is lost or counted twice.
  expect(shop.orders['db:orders:money-taken']('o1')).toMatchObject({ toHandBack: 4, onCards: 4 })
})
