/*
 * Runs Belgian sales, split bills and refunds through the shop's own order and receipt channels,
 * with a signing module that can be told to refuse, hang or lose its answer. Each test opens a
 * fresh shop, puts an order on it, pays it and then compares three places: the answer to the
 * cashier, the rows in the database and what the module holds. signed() gives the module's side as
 * "number, type, amount", so a sale signed twice, a skipped number or a missing reversal shows up
 * in one comparison. Faults are set before the payment that should meet them, and the order of the
 * payments matters, because an event without an answer has to be settled before the next one is
 * signed.
 */
import { billOf } from '@zoltpos/bill/totals'
import { createVault } from '@zoltpos/local-db/vault'
import { stillDue } from '@zoltpos/pos-services/orders/money/due'
import { renderReceiptTicket } from '@zoltpos/receipt/receipt-ticket'
import { onPaper } from '@zoltpos/receipt/testing'
import { memoryLog } from '@zoltpos/runtime/log'
import { closedPrinter, type PrinterDoor } from '@zoltpos/till/printer'
import { expect, test } from 'vitest'
import type { FdmFault } from '../../tools/fdm/module'
import { closureChannels } from '../closures/channels'
import { written } from '../receipts/testing'
import { CASHIER, openBelgianShop } from './testing'

/**
 * Goes into pay as its last argument so that a sale has a cashier, whose name and number end up on
 * the ticket, as in "Utilisateur: Ada (012)".
 */
const by = { staff_id: CASHIER.id }

/**
 * Gives a printAt that keeps each job as one array of text lines and reports success whatever the
 * station, so a test can count the jobs as well as read them.
 */
const printerTo =
  (papers: string[][]): PrinterDoor['printAt'] =>
  async (_station, lines) => {
    papers.push(onPaper(lines))
    return { ok: true }
  }

test('a sale is signed before its receipt is written, and the ticket shows the signature', async () => {
  const { till, order, pay, row, signed } = await openBelgianShop()
  const receipt = written(await pay(order('o1', [{ qty: 2 }]), 20, by))
  expect(receipt).toMatchObject({ fiscal_status: 'success' })
  expect(signed()).toEqual(['1 SALE 20'])
  // simulated is 0 here, so the stored event counts as signed by the module, and receipt_id ties
  // it to the receipt that was written with it.
  expect(row('SELECT receipt_id, amount, simulated FROM fdm_events')).toEqual({
    receipt_id: receipt.id,
    amount: 20,
    simulated: 0,
  })
  const paper = onPaper(renderReceiptTicket(till, receipt.id)!.lines)
  expect(paper[0]).toBe('TICKET DE CAISSE T.V.A.')
  expect(paper).toContain('2  Pizza | 20,00  B')
  // Prices include VAT: 20.00 at 12% is 20 / 1.12 = 17.86 net, which leaves 2.14 of tax.
  expect(paper).toContain('12,00% B    17,86    2,14   20,00')
  expect(paper).toContain('Utilisateur: Ada (012)')
  expect(paper).toContain('Ticket n°: 000001')
})

// Both rows are clear refusals, where the module did answer. Nothing was signed, so the number may
// be used again, unlike in the LOST cases below, where nobody knows.
test.each<[string, FdmFault, object]>([
  [
    'refuses',
    { refuse: { code: 'FDM_LOCKED', message: 'Locked' } },
    { code: 'FDM_LOCKED', message: 'Locked' },
  ],
  [
    'refuses with status 500',
    { refuse: { code: 'RTC_SYNC_FAILED', status: 500 } },
    { code: 'RTC_SYNC_FAILED', retryable: true },
  ],
])('when the module %s, nothing is sold and its number goes to the next sale', async (_, fault, refusal) => {
  const { fdm, order, pay, row, signed } = await openBelgianShop()
  // times: 1 uses the fault up on the first request, so the second payment below meets a module
  // that works.
  fdm.fault({ ...fault, times: 1 })
  expect(await pay(order('o1'), 10, by)).toMatchObject({
    ok: false,
    fiscal_error: true,
    reason: 'fdm_refused',
    ...refusal,
  })
  expect(row('SELECT COUNT(*) AS n FROM receipts')).toEqual({ n: 0 })
  // o1 is passed by its id and not through order() again, because the refused payment left the
  // order open.
  written(await pay('o1', 10, by))
  expect(signed()).toEqual(['1 SALE 10'])
})

/**
 * Faults after which the till can't tell whether the module signed. The third element marks those
 * where the payment doesn't end by itself; the tests hand such a payment to waitInVain instead of
 * simply awaiting it.
 */
const LOST: [string, FdmFault, silent?: true][] = [
  ['hangs up', { reply: 'hang up' }],
  ['answers half', { reply: 'half' }],
  ['does not answer', { reply: 'none' }, true],
  ['hears nothing', { deaf: true }, true],
  ['does not know the till', { httpStatus: 401 }],
]

test.each(LOST)('when the module %s, the same sale asked again is signed once', async (_, fault, silent) => {
  const { fdm, order, pay, signed, numbers, waitInVain } = await openBelgianShop()
  fdm.fault({ ...fault, times: 1 })
  // Not awaited yet: for a silent fault the promise has to be handed over while it is still
  // pending.
  const first = pay(order('o1'), 10, by)
  expect(await (silent ? waitInVain(first) : first)).toMatchObject({ ok: false, fiscal_error: true })
  written(await pay('o1', 10, by))
  expect(signed()).toEqual(['1 SALE 10'])
  // One number for two attempts. The second payment repeats the first request under number 1, so
  // the module can recognise it whether or not it had signed it before.
  expect(numbers()).toEqual([1])
})

// Same faults as above, but the cashier moves on to another order. The open event is first brought
// to a known state and then reversed, so the module's total holds only what was really sold.
test.each(LOST)(
  'when the module %s and another sale follows, the abandoned one is taken back',
  async (_, fault, silent) => {
    const { fdm, order, pay, signed, numbers, row, waitInVain } = await openBelgianShop()
    fdm.fault({ ...fault, times: 1 })
    const first = pay(order('o1'), 10, by)
    expect(await (silent ? waitInVain(first) : first)).toMatchObject({ ok: false })
    written(await pay(order('o2', [{ qty: 3 }]), 30, by))
    // The abandoned 10 and its reversal cancel out, 10 - 10 + 30 = 30, and o2 has to wait for
    // number 3. Only o2 gets a receipt, as the count below shows.
    expect(signed()).toEqual(['1 SALE 10', '2 SALE -10', '3 SALE 30'])
    expect(numbers()).toEqual([1, 2, 3])
    expect(row('SELECT COUNT(*) AS n FROM receipts')).toEqual({ n: 1 })
  },
)

// The reversal is itself an event that can lose its answer. It must be repeated under its own
// number 2 until it is answered; reversing the reversal would put the first sale back into the
// totals.
test('a reversal whose answer is lost is neither taken back nor forgotten', async () => {
  const { fdm, order, pay, signed } = await openBelgianShop()
  fdm.fault({ reply: 'hang up', times: 1 })
  await pay(order('o1'), 10, by)
  // The replay is answered, the reversal after it isn't.
  const restore = fdm.fault({ operation: 'SignSale', reply: 'hang up' })
  await pay(order('o2', [{ qty: 3 }]), 30, by)
  // A second failed attempt while the fault still holds. It must not use a new number, or o2 would
  // not end up at 3.
  await pay('o2', 30, by)
  restore()
  written(await pay('o2', 30, by))
  // o1 was reversed but never paid, so it can still be sold, now as a new event with number 4.
  written(await pay('o1', 10, by))
  expect(signed()).toEqual(['1 SALE 10', '2 SALE -10', '3 SALE 30', '4 SALE 10'])
})

// Puts goods sold by weight, a promotion, a line discount, a menu, a bill discount and a prepaid
// amount on one bill, because each of them rounds. The signed lines, the payment and the bill must
// still agree to the cent.
test('what can be sold adds up to the cent, whatever was taken off it', async () => {
  const { till, order, pay, run, fdm } = await openBelgianShop()
  run("UPDATE products SET sold_by_weight = 1, weight_unit = 'kg' WHERE id = 'bag'")
  run(
    "INSERT INTO promotions (id, name, type, value, applies_to, applies_id) VALUES ('p', 'Happy hour', 'percent', 50, 'product', 'beer')",
  )
  run("UPDATE combo_items SET menu_price = 9 WHERE id = 'lunch-1'")
  run("UPDATE combo_items SET menu_price = 3 WHERE id = 'lunch-2'")
  // Two equal weighed lines make rounding visible: 0.237 x 12.50 = 2.9625 is 2.96 per line and
  // 5.92 for both, while rounding their sum would give 5.93.
  order(
    'o1',
    [
      { product_id: 'bag', product_name: 'Olives', qty: 0.237, unit_price: 12.5, vat_rate: 6 },
      { product_id: 'bag', product_name: 'Olives', qty: 0.237, unit_price: 12.5, vat_rate: 6 },
      { product_id: 'beer', product_name: 'Beer', qty: 1, unit_price: 3.33, vat_rate: 21 },
      { qty: 3, unit_price: 9.99, discount_type: 'percent', discount_value: 15 },
      { product_id: null, combo_id: 'lunch', product_name: 'Lunch', unit_price: 12 },
    ],
    { discount_type: 'percent', discount_value: 7, prepaid_total: 5 },
  )
  // The amount comes from the bill itself, so the test checks that the till and the signed event
  // agree and doesn't depend on a total worked out by hand.
  const { total } = billOf(till.db, 'o1', till.clock.now())
  written(await pay('o1', total, by))
  const { transaction, financials } = fdm.log[0]!.input
  expect(transaction?.transactionTotal).toBe(total)
  expect(financials).toMatchObject([{ type: 'CASH', amount: total }])
  // The gaps skip the second olives and the pizza; the signed lines keep the order of the bill.
  const [olives, , beer, , lunch] = transaction!.transactionLines
  expect(olives).toMatchObject({
    mainProduct: { quantityType: 'KILOGRAM', quantity: 0.237, unitPrice: 12.5 },
  })
  // Reductions of the whole bill have the scope EVENT, while the promotion belongs to this line.
  // Half of 3.33 is 1.665, which is taken off as 1.67.
  expect(beer?.mainProduct.vats[0]?.priceChanges).toMatchObject([
    { name: 'Remise addition 7%', scope: 'EVENT' },
    { name: 'Happy hour', scope: 'LINE', amount: -1.67 },
    { name: 'Coupon', scope: 'EVENT' },
  ])
  expect(lunch?.subProducts?.map(({ productName }) => productName)).toEqual(['Pizza', 'Beer'])
})

// The discount is 10% of 53.45, so 48.105 is left and is paid as 48.11, a reduction of 5.34. The
// ham can give up no more than its 3.45 and ends at 0; the other 1.89 comes off the gift card, 50
// - 1.89 = 48.11.
test('a price label is a piece, and what taxed goods can’t carry of a discount goes onto the others', async () => {
  const { order, pay, run, fdm } = await openBelgianShop()
  run("UPDATE products SET sold_by_weight = 1, weight_unit = 'kg' WHERE id = 'bag'")
  // The ham has no qty although its product is sold by the kilogram. It must be signed as one
  // PIECE at the label's price, not as a kilogram at 3.45.
  const lines = [
    { product_id: 'bag', product_name: 'Ham', unit_price: 3.45, vat_rate: 6 },
    {
      product_id: null,
      product_name: 'Gift card',
      unit_price: 50,
      vat_rate: 0,
      gift_card_code: '29000000000001',
    },
  ]
  written(await pay(order('o1', lines, { discount_type: 'percent', discount_value: 10 }), 48.11, by))
  const [ham, card] = fdm.log[0]!.input.transaction!.transactionLines
  expect(ham).toMatchObject({
    mainProduct: { quantityType: 'PIECE', quantity: 1, unitPrice: 3.45 },
    lineTotal: 0,
  })
  expect(card).toMatchObject({ lineTotal: 48.11 })
})

// The rate is checked before anything reaches the module: the log's first entry, read at the end,
// is the later sale that went through.
test('an article at a rate that Belgium doesn’t have is refused, and leaves nothing once it is off the bill', async () => {
  const { order, orders, pay, fdm } = await openBelgianShop()
  order('o1', [{}, { product_id: null, product_name: 'New', unit_price: 5, vat_rate: 10 }])
  expect(await pay('o1', 15, by)).toMatchObject({ ok: false, code: 'BE_VAT_RATE_INVALID' })
  const taken = { order_id: 'o1', product_name: 'New', qty: 1, unit_price: 5, vat_rate: 10 }
  expect(orders['db:order-corrections:add'](taken)).toEqual({ ok: true })
  // Line ids are the order's id and the position counted from 1, so o1-2 is the article with the
  // wrong rate. The correction added just before records its removal and must not become a line of
  // the sale.
  await orders['db:order-items:remove']('o1-2')
  written(await pay('o1', 10, by))
  expect(fdm.log[0]?.input.transaction?.transactionLines).toHaveLength(1)
})

// An order on a table is signed as an ORDER for the whole bill before its parts are sold: 2 x 10 +
// 4 = 24, then 14 and 10. Each part must list only its own articles and quantities.
test('the parts of a split bill are signed as what they are', async () => {
  const { order, pay, signed, fdm, row } = await openBelgianShop()
  order('o1', [{ qty: 2 }, { product_id: 'beer', product_name: 'Beer', unit_price: 4, vat_rate: 21 }], {
    table_id: 't4',
  })
  const part = (id: string, qty: number, unit_price: number) => ({ order_item_id: id, qty, unit_price })
  written(
    await pay('o1', 14, {
      ...by,
      split_mode: 'items',
      split_lines: [part('o1-1', 1, 10), part('o1-2', 1, 4)],
    }),
  )
  written(await pay('o1', 10, { ...by, split_mode: 'items', split_lines: [part('o1-1', 1, 10)] }))
  expect(signed()).toEqual(['1 ORDER 24', '2 SALE 14', '3 SALE 10'])
  const sold = fdm.log[1]!.input.transaction!.transactionLines
  expect(sold.map(({ mainProduct }) => [mainProduct.productName, mainProduct.quantity])).toEqual([
    ['Pizza', 1],
    ['Beer', 1],
  ])
  // Once both parts are paid, no order lines are left waiting for the module.
  expect(row('SELECT COUNT(*) AS n FROM fdm_order_lines')).toEqual({ n: 0 })
})

// The soup of 15 is paid by a credit note of -15, so the last receipt is worth 0 and takes no
// money. It must still be signed, or the module would never hear that the soup was sold.
test('the module hears of a dish that a credit note paid for after the others had paid theirs', async () => {
  const { order, pay, add, signed, fdm, row } = await openBelgianShop()
  order('o1', [{ unit_price: 20 }, { product_name: 'Soup', unit_price: 15 }])
  const split_lines = [{ order_item_id: 'o1-1', product_name: 'Pizza', qty: 1, unit_price: 20, vat_rate: 12 }]
  written(await pay('o1', 20, { ...by, split_mode: 'items', split_lines }))
  await add({
    order_id: 'o1',
    product_name: 'BON À AVOIR 123456',
    credit_note: '123456',
    unit_price: -15,
    vat_rate: 0,
  })
  written(await pay('o1', 0, { ...by, payments: [] }))
  expect(signed()).toEqual(['1 SALE 20', '2 SALE 0'])
  expect(fdm.log.at(-1)!.input.transaction?.transactionLines).toMatchObject([
    { mainProduct: { productName: 'Soup' }, lineTotal: 15 },
    { lineTotal: -15 },
  ])
  // The credit note has a rate of 0 and so doesn't lower the tax on the soup: 15 at 12% holds 15 x
  // 12 / 112 = 1.61.
  expect(row('SELECT vat_breakdown FROM receipts WHERE total = 0')?.vat_breakdown).toContain('"vat":1.61')
})

// A free dish is not left out or sent at price 0: the module gets the price of 15 and a change of
// -15. The part of the pizza is paid first so that the dish stands alone on a receipt of 0.
test('a dish on the house is signed at its price and taken off, also after others have paid theirs', async () => {
  const { order, pay, fdm } = await openBelgianShop()
  const free = { discount_type: 'percent', discount_value: 100 } as const
  order('o1', [{ unit_price: 20 }, { product_name: 'Soup', unit_price: 15, ...free }])
  const split_lines = [{ order_item_id: 'o1-1', product_name: 'Pizza', qty: 1, unit_price: 20, vat_rate: 12 }]
  written(await pay('o1', 20, { ...by, split_mode: 'items', split_lines }))
  written(await pay('o1', 0, { ...by, payments: [] }))
  expect(fdm.log.at(-1)!.input.transaction?.transactionLines).toMatchObject([
    { mainProduct: { productName: 'Soup', vats: [{ price: 15, priceChanges: [{ amount: -15 }] }] } },
  ])
})

// With dishes priced at 0 there is nothing to divide the menu's price by. Since both dishes share
// one rate, the whole price goes to that rate, and the 21 set on the combo and on the added lines
// is overruled.
test('a menu is paid at its price when its dishes have none, at the one rate that they have', async () => {
  const { orders, pay, run, row, fdm } = await openBelgianShop()
  run("UPDATE products SET price = 0, vat_rate = 12, vat_rate_takeaway = 6 WHERE id IN ('pizza', 'beer')")
  run("UPDATE combos SET vat_rate = 21 WHERE id = 'lunch'")
  const { id } = orders['db:orders:create']({ type: 'counter' })
  const lunch = { order_id: id, combo_id: 'lunch', product_name: 'Lunch', unit_price: 17, vat_rate: 21 }
  const menu = await orders['db:order-items:add'](lunch)
  const cheese = { order_id: id, product_name: '+ Cheese', unit_price: 1, vat_rate: 21 }
  // add can also answer without an id, so the check narrows the type before the cheese is hung
  // under the menu.
  await orders['db:order-items:add']({ ...cheese, parent_item_id: 'id' in menu ? menu.id : null })
  const rates = () => row('SELECT group_concat(vat_rate) AS rates FROM order_items')?.rates
  expect(rates()).toBe('12.0,12.0')
  // Changing the order's type must move the lines that are already on it to the takeaway rate,
  // including the cheese, which follows its menu.
  await orders['db:orders:update'](id, { type: 'takeaway' })
  expect(rates()).toBe('6.0,6.0')
  written(await pay(id, 18, by))
  // The menu is sent as a SINGLE_PRODUCT because all of it has one rate, 6% under label C. The
  // cheese keeps a line of its own: 17 + 1 = 18.
  expect(fdm.log.at(-1)!.input.transaction).toMatchObject({
    transactionTotal: 18,
    transactionLines: [
      { lineType: 'SINGLE_PRODUCT', mainProduct: { vats: [{ label: 'C', price: 17 }] } },
      { mainProduct: { vats: [{ label: 'C', price: 1 }] } },
    ],
  })
})

// Only the beer has a price of its own, 2.50 at 21%. The other 18.50 of the menu's 21 goes to the
// stew and the flan, both at 12%.
test('the dishes of the day carry what a menu costs beyond the others, however it is paid and given back', async () => {
  const { order, pay, run, receipts, rows } = await openBelgianShop()
  run(
    "INSERT INTO products (id, name, price, vat_rate) VALUES ('stew', 'Stew', 0, 12), ('flan', 'Flan', 0, 12)",
  )
  run("UPDATE products SET price = 2.5 WHERE id = 'beer'")
  run("UPDATE combo_items SET product_id = 'stew', product_name = 'Stew' WHERE id = 'lunch-1'")
  run(
    "INSERT INTO combo_items (id, combo_id, product_id, product_name) VALUES ('lunch-3', 'lunch', 'flan', 'Flan')",
  )
  const menu = { product_id: null, combo_id: 'lunch', product_name: 'Lunch', unit_price: 21 }
  order('o1', [menu])
  written(await pay('o1', 21, by))
  // Two menus shared equally by two guests come to 21 each, so each share must be booked exactly
  // like the single menu of o1.
  order('o2', [{ ...menu, qty: 2 }])
  for (const guest of [1, 2]) {
    const split_lines = [{ order_item_id: 'o2-1', qty: 1, unit_price: 21 }]
    written(await pay('o2', 21, { ...by, split_mode: 'equal', split_paid_slices: guest, split_lines }))
  }
  const refund = { method: 'cash', staffId: CASHIER.id, items: [{ order_item_id: 'o1-1', qty: 1 }] }
  expect(await receipts['db:receipts:refund']({ number: 1, ...refund })).toMatchObject({ total: -21 })
  const booked = rows('SELECT vat_breakdown FROM receipts ORDER BY rowid') as { vat_breakdown: string }[]
  // 18.50 / 1.12 = 16.52 with 1.98 of tax, and 2.50 / 1.21 = 2.07 with 0.43. A refund must be the
  // same figures with the sign turned, or the two would not cancel out.
  const sold = { 12: { base: 16.52, vat: 1.98 }, 21: { base: 2.07, vat: 0.43 } }
  const back = { 12: { base: -16.52, vat: -1.98 }, 21: { base: -2.07, vat: -0.43 } }
  expect(booked.map(({ vat_breakdown }) => JSON.parse(vat_breakdown))).toEqual([sold, sold, sold, back])
})

// The menu's price is 11 for the pizza and 1 for the beer, so a guest who pays 1.50 of the 12 pays
// for a twelfth of beer, 0.125, booked as 0.12. All eight must carry both rates in the same way,
// so that no guest pays for the pizza or the beer alone.
test('guests who share a menu pay its VAT rates together', async () => {
  const { order, pay, run, fdm } = await openBelgianShop()
  run("UPDATE combo_items SET menu_price = 11 WHERE id = 'lunch-1'")
  run("UPDATE combo_items SET menu_price = 1 WHERE id = 'lunch-2'")
  order('o1', [{ product_id: null, combo_id: 'lunch', product_name: 'Lunch', unit_price: 12 }])
  const split_lines = [{ order_item_id: 'o1-1', qty: 1, unit_price: 1.5 }]
  for (let guest = 1; guest <= 8; guest++) {
    written(await pay('o1', 1.5, { ...by, split_mode: 'equal', split_lines }))
  }
  // vatCalc lists the rates in rising order here, so index 1 is the beer's 21%.
  const beer = fdm.log.map(({ answer }) => (answer.vatCalc as { totalAmount: number }[])[1]?.totalAmount)
  expect(beer).toEqual(Array(8).fill(0.12))
})

test('change is not money that the shop kept, a rounded bill has its rounding, and a tip stands apart', async () => {
  const { order, pay, fdm, till } = await openBelgianShop()
  order('o1', [{ unit_price: 9.98 }])
  // The guest gives 50 for a bill of 10: 10 is kept and 40 goes back. The entry with is_change
  // must not reach the module as a payment.
  const cash = [
    { media: 'cash', amount: 10 },
    { media: 'cash', amount: 40, is_change: true },
  ]
  written(
    await pay('o1', 10, {
      ...by,
      payments: cash,
      tip: 2,
      split_lines: [{ order_item_id: 'o1-1', qty: 1, unit_price: 10 }],
      split_reason: 'rounding',
    }),
  )
  // The article costs 9.98, and the 0.02 that brings it to 10 is sent as ROUNDING and not as a
  // sale. The list must match in length too, so a fourth entry for the change would fail here.
  expect(fdm.log[0]?.input.financials).toMatchObject([
    { type: 'CASH', amount: 9.98, amountType: 'PAYMENT', drawer: { id: '1' } },
    { type: 'CASH', amount: 0.02, amountType: 'ROUNDING' },
    { type: 'CASH', amount: 2, amountType: 'TIP' },
  ])
  // The module's Z says 9.98.
  expect(await closureChannels(till)['closure:do']()).toMatchObject({
    totals: { revenue: 10, rounding: 0.02 },
  })
})

// Three articles less 10% come to 27, so one of them gives back 9 and not its list price of 10.
test('a refund gives back what was signed; only a whole one names the sale', async () => {
  const { order, pay, receipts, fdm, signed, till } = await openBelgianShop()
  order('o1', [{ qty: 3, discount_type: 'percent', discount_value: 10 }])
  written(await pay('o1', 27, by))
  const refund = (qty: number) =>
    receipts['db:receipts:refund']({
      number: 1,
      method: 'cash',
      staffId: CASHIER.id,
      items: [{ order_item_id: 'o1-1', qty }],
    })
  const first = await refund(1)
  expect(first).toMatchObject({ ok: true, total: -9 })
  expect(fdm.log[1]?.input).toMatchObject({
    transaction: {
      transactionLines: [{ mainProduct: { quantity: -1, negQuantityReason: 'REFUND' }, lineTotal: -9 }],
    },
    financials: [{ amount: -9 }],
  })
  // Only one of three articles came back, so the event doesn't point to the sale as a whole. The
  // ticket still prints which sale it belongs to.
  expect(fdm.log[1]?.input.fdmRef).toBeUndefined()
  const paper = onPaper(renderReceiptTicket(till, (first as { id: string }).id)!.lines)
  expect(paper).toEqual(expect.arrayContaining(['REMBOURSEMENT', "Informations FDM d'origine :"]))

  order('o2', [{ qty: 1 }])
  written(await pay('o2', 10, by))
  // The refund of o1 took number 2, so o2 was signed as 3, and 3 is the number to ask for.
  await receipts['db:receipts:refund']({
    number: 3,
    method: 'card',
    staffId: CASHIER.id,
    items: [{ order_item_id: 'o2-1', qty: 1 }],
  })
  // Everything on this sale is returned, so the refund names the original event by its counter.
  expect(fdm.log[3]?.input.fdmRef).toMatchObject({ totalCounter: 3 })
  expect(signed()).toEqual(['1 SALE 27', '2 SALE -9', '3 SALE 10', '4 SALE -10'])
})

// The refund is worth 0. No money moves, but the returned article still needs a receipt and a
// ticket that calls itself a refund.
test('what was free comes back with a ticket that says so', async () => {
  const { order, pay, receipts, till } = await openBelgianShop()
  order('o1', [{ unit_price: 0 }, {}])
  written(await pay('o1', 10, by))
  const items = [{ order_item_id: 'o1-1', qty: 1 }]
  const refund = { number: 1, method: 'cash', staffId: CASHIER.id, items }
  const { id } = written(await receipts['db:receipts:refund'](refund))
  expect(onPaper(renderReceiptTicket(till, id)!.lines)).toContain('REMBOURSEMENT')
})

// After 2.95 prepaid, 0.01 of the 2.96 is due, which rounding to 0.05 turns into 0 to pay. The
// module still signs the cent, so the refund must give back -0.01 and not fail for want of a
// payment.
test('what points have paid but for a cent that no coin pays comes back', async () => {
  const { till, order, pay, receipts, signed } = await openBelgianShop()
  till.settings.set('cash_rounding', '0.05')
  order('o1', [{ unit_price: 2.96 }], { prepaid_total: 2.95 })
  const { paper_number: number } = written(await pay('o1', 0, { payments: [], staff_id: CASHIER.id }))
  const items = [{ order_item_id: 'o1-1', qty: 1 }]
  written(await receipts['db:receipts:refund']({ number, items, method: 'cash', staffId: CASHIER.id }))
  expect(signed()).toEqual(['1 SALE 0.01', '2 SALE -0.01'])
})

// Follows the number printed on the ticket, which differs from the till's own receipt count as
// soon as an order has been signed in between.
test('a ticket is found by the number that stands on it, and its refund is a ticket of its own', async () => {
  const papers: string[][] = []
  const printer = { ...closedPrinter, printAt: printerTo(papers) }
  const { order, pay, receipts, till } = await openBelgianShop({ printer })
  order('o1', [{ product_name: 'Lobster', unit_price: 30 }], { table_id: 't4' })
  order('o2', [{ product_name: 'Coffee', unit_price: 3 }])
  // The table's order has the first number, and the till counts only receipts.
  expect(written(await pay('o1', 30, by))).toMatchObject({ receipt_number: 1, paper_number: 2 })
  expect(written(await pay('o2', 3, by))).toMatchObject({ receipt_number: 2, paper_number: 3 })
  // Looking up 2 finds the lobster of 30, although the till calls that receipt 1. The answer shows
  // the printed number in receipt_number.
  expect(receipts['db:receipts:refund-lookup']({ number: 2 })).toMatchObject({
    receipt: { receipt_number: 2, total: 30 },
  })
  expect(receipts['db:receipts:history']({ number: 3 })).toMatchObject([{ receipt_number: 3, total: 3 }])
  // Number 1 was signed for the table's order, which is no sale and so can't be refunded.
  expect(receipts['db:receipts:refund-lookup']({ number: 1 })).toMatchObject({ ok: false })
  // Signed numbers go on over the turn of the year.
  await till.clock.advance(365 * 24 * 3_600_000)
  expect(receipts['db:receipts:refund-lookup']({ number: 3 })).toMatchObject({ receipt: { total: 3 } })

  const items = [{ order_item_id: 'o2-1', qty: 1 }]
  const refund = { number: 3, method: 'cash', staffId: CASHIER.id, items }
  expect(await receipts['db:receipts:refund'](refund)).toMatchObject({ ok: true, total: -3 })
  // Only the refund came out of this printer, in one job, and it must not bear a wording that
  // denies that it is a receipt.
  expect(papers).toHaveLength(1)
  expect(papers[0]).toContain('REMBOURSEMENT')
  expect(papers[0]?.join()).not.toMatch(/RESO|PRO FORMA|PAS UN TICKET/)
})

// Menu prices of 11 and 1 for two menus less 15% give 18.70 at 12% and 1.70 at 21%, together
// 20.40. Each refunded menu takes back exactly half of both.
test('a menu brings back the VAT that was charged for it', async () => {
  const { order, pay, run, receipts, fdm, rows } = await openBelgianShop()
  run("UPDATE combo_items SET menu_price = 11 WHERE id = 'lunch-1'")
  run("UPDATE combo_items SET menu_price = 1 WHERE id = 'lunch-2'")
  const lunch = { product_id: null, combo_id: 'lunch', product_name: 'Lunch', unit_price: 12 }
  order('o1', [{ ...lunch, qty: 2, discount_type: 'percent', discount_value: 15 }])
  written(await pay('o1', 20.4, by))
  for (const _ of [1, 2]) {
    await receipts['db:receipts:refund']({
      number: 1,
      method: 'cash',
      staffId: CASHIER.id,
      items: [{ order_item_id: 'o1-1', qty: 1 }],
    })
  }
  const recorded = rows('SELECT vat_breakdown FROM receipts') as { vat_breakdown: string }[]
  // Only the sale and the first refund are compared here; the module's answers below cover the
  // second refund as well, and 18.70 - 9.35 - 9.35 leaves 0.
  expect(recorded.slice(0, 2).map(({ vat_breakdown }) => JSON.parse(vat_breakdown))).toEqual([
    { 12: { base: 16.7, vat: 2 }, 21: { base: 1.4, vat: 0.3 } },
    { 12: { base: -8.35, vat: -1 }, 21: { base: -0.7, vat: -0.15 } },
  ])
  const vat = (a: number, b: number) => ({ vatCalc: [{ totalAmount: a }, { totalAmount: b }] })
  expect(fdm.log.map(({ answer }) => answer)).toMatchObject([
    vat(18.7, 1.7),
    vat(-9.35, -0.85),
    vat(-9.35, -0.85),
  ])
})

// The beer is sold for 5 and the pizza for its full 10. Spreading the 5 off over the bill would
// give 7.50 each and a wrong refund for the pizza.
test('a promotion for one article lowers no other, neither in the sale nor in what comes back', async () => {
  const { till, order, pay, run, receipts, fdm } = await openBelgianShop()
  run(
    "INSERT INTO promotions (id, name, type, value, applies_to, applies_id) VALUES ('p', 'Beer', 'percent', 50, 'product', 'beer')",
  )
  // Nor is it asked for once more when somebody fetches the rest.
  order('o1', [{}, { product_id: 'beer', product_name: 'Beer', unit_price: 10, vat_rate: 21 }], {
    type: 'takeaway',
    pickup_time: '20:00',
  })
  written(await pay('o1', 15, by))
  const items = [{ order_item_id: 'o1-1', qty: 1 }]
  const back = await receipts['db:receipts:refund']({ number: 1, method: 'cash', staffId: CASHIER.id, items })
  // Returning a paid article must leave nothing due. If the refund counted as money not yet paid,
  // the till would ask for 10 again at pickup.
  expect([written(back).total, stillDue(till.db, 'o1', till.clock.now())]).toEqual([-10, 0])
  const signed = fdm.log.map(({ input }) => input.transaction!.transactionLines.map((line) => line.lineTotal))
  expect(signed).toEqual([[10, 5], [-10]])
})

// The bill is 2 x 10 + 4 x 5 = 40, so each of four guests pays 10: 5 for pizza and 5 for beer, a
// quarter of every article.
test('a guest who paid a share gets back what he paid for an article, as it was signed', async () => {
  const { order, pay, receipts, fdm } = await openBelgianShop()
  order('o1', [{ qty: 2 }, { product_id: 'beer', product_name: 'Beer', qty: 4, unit_price: 5, vat_rate: 21 }])
  const part = (id: string, unit_price: number) => ({ order_item_id: id, qty: 1, unit_price })
  const split_lines = [part('o1-1', 5), part('o1-2', 5)]
  for (const slice of [1, 2, 3, 4]) {
    written(
      await pay('o1', 10, {
        ...by,
        split_mode: 'equal',
        split_people: 4,
        split_paid_slices: slice,
        split_lines,
      }),
    )
  }
  const refund = {
    number: 1,
    method: 'cash',
    staffId: CASHIER.id,
    items: [{ order_item_id: 'o1-2', qty: 2 }],
  }
  // A guest's share of one beer is 1.25, so two of them return 2.50. It is signed as half a beer
  // at the full price of 5, and so needs no discount line to explain the amount.
  expect(await receipts['db:receipts:refund'](refund)).toMatchObject({ ok: true, total: -2.5 })
  const { transaction } = fdm.log.at(-1)!.input
  expect(transaction?.transactionLines).toMatchObject([
    { mainProduct: { productName: 'Beer', quantity: -0.5, unitPrice: 5 }, lineTotal: -2.5 },
  ])
  expect(JSON.stringify(transaction)).not.toContain('Remise')
})

// Three payments start at once while the module hears nothing. Those behind the first must fail
// along with it and not begin a wait of their own.
test('when the module hangs, nobody who waits behind the first waits longer', async () => {
  const { till, fdm, order, pay, waitInVain, signed } = await openBelgianShop()
  const restore = fdm.fault({ deaf: true })
  const asked = ['o1', 'o2', 'o3'].map((id) => pay(order(id), 10, by))
  expect(await waitInVain(Promise.all(asked))).toMatchObject([{ ok: false }, { ok: false }, { ok: false }])
  // Of the three payments only one message went out, so the two others were turned away without
  // asking the module.
  expect(fdm.state.heard).toBe(1)
  restore()
  // Time has to pass after the failure before the next payment is made. The sale then gets number
  // 1, with no reversal before it.
  await till.clock.advance(1000)
  written(await pay('o2', 10, by))
  expect(signed()).toEqual(['1 SALE 10'])
})

test('a sale that was signed while the disk was full is written later, and the module isn’t asked again', async () => {
  const { fdm, order, pay, run, signed, numbers } = await openBelgianShop()
  // The trigger makes the insert of the event fail after the module has signed, which is the
  // moment when its answer could get lost.
  run("CREATE TRIGGER full BEFORE INSERT ON fdm_events BEGIN SELECT RAISE(ABORT, 'disk full'); END")
  expect(await pay(order('o1'), 10, by)).toMatchObject({ ok: false, message: 'disk full' })
  run('DROP TRIGGER full')
  written(await pay('o1', 10, by))
  // heard stays at 1: the second payment is written from the answer that was kept, under the same
  // number, without a new request.
  expect([signed(), numbers(), fdm.state.heard]).toEqual([['1 SALE 10'], [1], 1])
})

// A refused reversal must not block the sale that caused it. o2 takes the number that the reversal
// had asked for, and the reversal is tried again before the next sale.
test('a reversal that the module refuses stays owed, and the shop goes on selling', async () => {
  const { fdm, order, pay, signed } = await openBelgianShop()
  fdm.fault({ reply: 'hang up', times: 1 })
  await pay(order('o1'), 10, by)
  // Faults are met in the order in which they are set. This empty one lets the replay of o1 pass
  // undisturbed, so that the refusal below meets the reversal.
  fdm.fault({ times: 1 })
  fdm.fault({ refuse: { code: 'INVALID_REQUEST' }, times: 1 })
  // The second gets its receipt while the third has the first taken back.
  const both = [pay(order('o2', [{ qty: 2 }]), 20, by), pay(order('o3', [{ qty: 3 }]), 30, by)]
  for (const answer of await Promise.all(both)) written(answer)
  written(await pay(order('o4', [{ qty: 4 }]), 40, by))
  // The 10 is taken back once and late, between o2 and o3. After that nothing is owed, so o4
  // follows directly.
  expect(signed()).toEqual(['1 SALE 10', '2 SALE 20', '3 SALE -10', '4 SALE 30', '5 SALE 40'])
})

// With half an answer the till can't settle event 1, and asking again gives only an error. Waiting
// for it would stop every later sale, so it is put aside and no reversal is sent.
test.each(['INTERNAL_ERROR', 'CORRUPT_RECORD_ENCOUNTERED'])(
  'an event that the module answers with %s again is set aside with its number, and the shop goes on selling',
  async (code) => {
    const { till, fdm, order, pay, signed, channels } = await openBelgianShop()
    fdm.fault({ reply: 'half', times: 1 })
    expect(await pay(order('o1'), 10, by)).toMatchObject({ ok: false })
    fdm.fault({ refuse: { code }, times: 2 })
    written(await pay(order('o2', [{ qty: 2 }]), 20, by))
    written(await pay('o1', 10, by))
    // The module did sign number 1, so that number is spent; o2 goes on with 2, and o1 is sold
    // anew as 3.
    expect(signed()).toEqual(['1 SALE 10', '2 SALE 20', '3 SALE 10'])
    expect(channels['fdm:journal']().map(({ pos_ticket_no }) => pos_ticket_no)).toEqual([3, 2, 1])
    const told = till.events.sent.filter(({ name }) => name === 'fdm:messages')
    // The cashier is told once and by number, because what became of event 1 is left open.
    expect(told).toMatchObject([{ args: [[{ code: 'ZOLT_EVENT_SET_ASIDE', params: { number: 1 } }]] }])
  },
)

// Stands in for the system's key storage. Changing machine makes everything sealed before
// unreadable, as when the data is moved to another computer, and the hex keeps the number from
// showing in the sealed text.
test('no national number lies on the disk in the clear, and one that can’t be read is not replaced by nothing', async () => {
  let machine = 'this'
  const storage = {
    isEncryptionAvailable: () => true,
    encryptString: (text: string) => Buffer.from(`${machine}:${Buffer.from(text).toString('hex')}`),
    decryptString(sealed: Buffer) {
      const [by, text = ''] = sealed.toString().split(':')
      if (by !== machine) throw new Error('sealed elsewhere')
      return Buffer.from(text, 'hex').toString()
    },
  }
  const vault = createVault(storage, { platform: 'linux', log: memoryLog() })
  const { till, fdm, order, pay, signed, channels } = await openBelgianShop({ vault })
  fdm.fault({ reply: 'hang up', times: 1 })
  await pay(order('o1'), 10, by)
  // An event without an answer is kept in the settings so that it can be repeated, and it contains
  // the cashier's national number; that field has to be sealed there too.
  const pending = till.settings.get('fdm.pending')
  expect(pending).toContain('"employeeId":"ss:')
  expect(pending).not.toContain(CASHIER.insz)
  machine = 'another'
  // The sale must fail here. Going on with an empty employee number would sign an event for
  // nobody.
  expect(await pay('o1', 10, by)).toMatchObject({ ok: false, fiscal_error: true })
  machine = 'this'
  // What was begun on the other machine can't be read here either, and must not stop every sale for good.
  written(await pay('o1', 10, by))
  // Number 1 was signed before its answer was lost. Number 2 never reached the module but is not
  // given out again, so the sale goes on with 3.
  expect(signed()).toEqual(['1 SALE 10', '3 SALE 10'])
  const unreadable = { reason: expect.stringContaining('INSZ') }
  // The journal lists the newest event first and keeps both unreadable ones with the reason, so
  // the gap in the signed numbers can be explained.
  expect(channels['fdm:journal']()).toMatchObject([
    { pos_ticket_no: 3, fdm_id: 'DEMO0000001' },
    { pos_ticket_no: 2, ...unreadable },
    { pos_ticket_no: 1, ...unreadable },
  ])
  expect(JSON.stringify(till.db.prepare('SELECT * FROM fdm_events').all())).not.toContain(CASHIER.insz)
})

test('what the law wants the cashier to see is shown once a day', async () => {
  const { till, fdm, order, pay } = await openBelgianShop()
  // Set without times, so the warning comes with all three sales, and only the till's own memory
  // of the day can hold it back.
  fdm.fault({ warning: { code: 'BUFFER_NEAR_FULL', message: 'Nearly full' } })
  expect(await pay(order('o1'), 10, by)).toMatchObject({ fdm: { messages: ['Nearly full'] } })
  await pay(order('o2'), 10, by)
  const shown = () =>
    till.events.sent.filter(({ name }) => name === 'fdm:messages').map(({ args }) => args[0])
  const notice = [{ code: 'BUFFER_NEAR_FULL', message: 'Nearly full', level: 'warning' }]
  // Two sales but one notice. The first payment's answer carried the text as well, besides the
  // event that shows it.
  expect(shown()).toEqual([notice])
  // After a full day the same warning counts as new, and the third sale brings it up once more.
  await till.clock.advance(24 * 3_600_000)
  await pay(order('o3'), 10, by)
  expect(shown()).toEqual([notice, notice])
})
