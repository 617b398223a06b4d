/*
 * Sells orders at a test counter, gives parts of them back through the refund channel, and checks
 * what that does to money, VAT, stock, loyalty points, kitchen tickets and paper. Most tests take
 * the same path: order stores the lines, pay turns them into a receipt, refund names lines by ids
 * such as o1-1, and the tables are read afterwards. A refund is a receipt of its own with a total
 * of zero or less, and it can be voided like a sale. Each test opens its own counter, so receipt
 * numbers and stock start afresh.
 */
import { buildLocalKdsTickets } from '@zoltpos/lan/peers/kitchen'
import { buildReceiptTicketContext } from '@zoltpos/receipt/context'
import { onPaper } from '@zoltpos/receipt/testing'
import type { RefundRequest } from '@zoltpos/sale-flow/prepare-refund'
import { noFiscalDevices } from '@zoltpos/till/fiscal'
import { closedPrinter, type PrinterDoor } from '@zoltpos/till/printer'
import type { Till } from '@zoltpos/till/till'
import { expect, test, vi } from 'vitest'
import { customerChannels } from '../customers/channels'
import { openPrinters } from '../orders/testing'
import { openCounter, written } from './testing'

/**
 * Adds a short refund call and a look at the pizza stock, which starts at 50. Refunds go to
 * receipt 1 in cash unless `more` says otherwise, as it is spread last. The channel's answer comes
 * back untouched, so a refusal can be compared as it is; where a refund has to succeed, the tests
 * pass it through written.
 */
function open(doors: Partial<Till> = {}) {
  const counter = openCounter(doors)
  const refund = (items: [line: string, qty: number][], more: Partial<RefundRequest> = {}) =>
    counter.receipts['db:receipts:refund']({
      number: 1,
      method: 'cash',
      items: items.map(([order_item_id, qty]) => ({ order_item_id, qty })),
      ...more,
    })
  const stock = () => counter.row("SELECT qty FROM inventory WHERE product_id = 'pizza'")?.qty
  return { ...counter, refund, stock }
}

test('a receipt is given back in steps, each a receipt of its own, until nothing is left', async () => {
  const { printer, papers } = openPrinters('receipt')
  const { order, pay, refund, row, rows, stock, receipts } = open({ printer })
  await pay(order('o1', [{ qty: 3 }]), 30)
  expect(written(await refund([['o1-1', 2]], { reason: 'cold', staffId: 'ada' }))).toMatchObject({
    receipt_number: 2,
    total: -20,
    fdm: null,
  })
  // 50 less the 3 sold, plus the 2 given back.
  expect(stock()).toBe(49)
  // Prices include VAT, so 20 at 12% splits into 20 / 1.12 = 17.86 and 2.14, both negative here.
  // The amount stands under the way the money went back, not spread over the others.
  expect(row('SELECT * FROM receipts WHERE refund_of IS NOT NULL')).toMatchObject({
    total: -20,
    amount_cash: -20,
    amount_card: 0,
    payment_method: 'cash',
    vat_breakdown: '{"12":{"base":-17.86,"vat":-2.14}}',
    notes: 'RESO scontrino 1/2027 — cold',
    split_mode: 'refund',
  })
  expect(row('SELECT meta FROM integrity_receipts WHERE seq = 2')).toEqual({ meta: '{"refund":true}' })
  expect(papers[0]?.text).toContain('RESO / NOTA DI CREDITO')

  expect(receipts['db:receipts:refund-lookup']({ number: 1 })).toMatchObject({
    receipt: { refunded_total: 20 },
    refunded_qty: { 'o1-1': 2 },
  })
  written(await refund([['o1-1', 1]]))
  // The third pizza went back just before, so the same request now exceeds what is left of the
  // line.
  expect(await refund([['o1-1', 1]])).toEqual({ ok: false, reason: 'qty_exceeds_sold' })
  // Number 2 is itself a refund, and a refund can't be looked up to be refunded again.
  expect(receipts['db:receipts:refund-lookup']({ number: 2 })).toEqual({ ok: false, reason: 'not_found' })
  // The order keeps what was paid for it; the money given back shows in the refund receipts alone.
  expect(rows('SELECT paid_amount FROM orders')).toEqual([{ paid_amount: 30 }])
})

// 3 x 3.33 less 10% is 8.991, paid as 8.99. Rounding each piece to 3.00 first would give back
// 9.00, a cent more than was taken.
test('everything back from a discounted receipt is exactly what was paid', async () => {
  const { order, pay, refund } = open()
  order('o1', [{ qty: 3, unit_price: 3.33 }], { discount_type: 'percent', discount_value: 10 })
  await pay('o1', 8.99)
  expect(written(await refund([['o1-1', 3]])).total).toBe(-8.99)
})

// The credit line of -2 turns into +2 when it comes back. The pizza gives -8.18 and -0.82 at 10%,
// the credit 1.65 and 0.35 at 21%, together the -7 that was paid. Merging the lines under one rate
// would misstate both.
test('a credit line among the goods keeps its own VAT rate, and is charged again', async () => {
  const slip: string[] = []
  // Catches the lines meant for the printer and answers that printing worked, so the slip can be
  // read below.
  const printAt: PrinterDoor['printAt'] = async (_, lines) => {
    slip.push(...onPaper(lines))
    return { ok: true }
  }
  const { order, pay, refund, row } = open({ printer: { ...closedPrinter, printAt } })
  order('o1', [
    { unit_price: 9, vat_rate: 10 },
    { product_id: null, unit_price: -2, vat_rate: 21 },
  ])
  await pay('o1', 7)
  written(
    await refund([
      ['o1-1', 1],
      ['o1-2', 1],
    ]),
  )
  expect(
    JSON.parse(String(row('SELECT vat_breakdown FROM receipts WHERE total < 0')?.vat_breakdown)),
  ).toEqual({
    10: { base: -8.18, vat: -0.82 },
    21: { base: 1.65, vat: 0.35 },
  })
  expect(slip.filter((line) => line.startsWith('1 x'))).toEqual([
    '1 x Pizza | -9,00 EUR',
    '1 x Pizza | 2,00 EUR',
  ])
})

// Starts at 48 after the sale. The second refund has to add its own piece although the first
// already returned one from the same line.
test('goods that come back one after the other are all in stock again', async () => {
  const { order, pay, refund, stock } = open()
  await pay(order('o1', [{ qty: 2 }]), 20)
  for (const left of [49, 50]) {
    written(await refund([['o1-1', 1]]))
    expect(stock()).toBe(left)
  }
})

// Two pizzas, 20 in all, are paid in two halves, and both receipts name the whole line. Each
// refund asks for quantity 2 and returns its own 10, but the goods were taken once: stock goes
// from 48 to 50, not to 52.
test('the parts of a bill split equally never put more back into stock than was taken', async () => {
  const { order, pay, refund, stock, receipts, rows } = open()
  order('o1', [{ qty: 2 }])
  for (const part of [1, 2]) {
    await pay('o1', 10, {
      split_mode: 'equal',
      split_paid_slices: part,
      split_lines: [{ order_item_id: 'o1-1', product_name: 'Pizza', unit_price: 10 }],
    })
  }
  expect(stock()).toBe(48)
  written(await refund([['o1-1', 2]]))
  const second = written(await refund([['o1-1', 2]], { number: 2 }))
  expect(stock()).toBe(50)
  expect(rows('SELECT total FROM receipts WHERE total < 0')).toEqual([{ total: -10 }, { total: -10 }])

  // The second put nothing back, so nothing is taken out again with it.
  receipts['db:receipts:void'](second.id!)
  expect(stock()).toBe(50)
})

test('what was sold at the rate of the table comes back at it, though the rest became a takeaway meanwhile', async () => {
  const { order, pay, refund, rows } = open()
  order('o1', [{ qty: 2, vat_rate: 6 }])
  const pizza = { order_item_id: 'o1-1', product_name: 'Pizza', qty: 1, unit_price: 10, vat_rate: 12 }
  await pay('o1', 10, { split_mode: 'items', split_paid_slices: 1, split_lines: [pizza] })
  written(await refund([['o1-1', 1]]))
  expect(rows('SELECT vat_breakdown AS vat FROM receipts WHERE total < 0')).toEqual([
    { vat: '{"12":{"base":-8.93,"vat":-1.07}}' },
  ])
})

// The order holds three pizzas, but this receipt was paid for one. The limit comes from the
// receipt, so asking for two is refused although the order line would allow it.
test('a part of a bill split by items gives back only what it sold', async () => {
  const { order, pay, refund } = open()
  order('o1', [{ qty: 3 }])
  await pay('o1', 10, {
    split_mode: 'items',
    split_paid_slices: 1,
    split_lines: [{ order_item_id: 'o1-1', product_name: 'Pizza', unit_price: 10 }],
  })
  expect(await refund([['o1-1', 2]])).toEqual({ ok: false, reason: 'qty_exceeds_sold' })
  expect(written(await refund([['o1-1', 1]])).total).toBe(-10)
})

// The variant's stock starts at 10, and the order records one piece as taken without lowering it.
// So the refund makes it 11, and voiding the refund takes it back to 10.
test('variant stock goes back to the variant, and out again when the refund is voided', async () => {
  const { order, pay, refund, row, receipts } = open()
  const shirts = () => row("SELECT stock_qty FROM product_variants WHERE id = 'shirt-l'")?.stock_qty
  order('o1', [{ product_id: 'shirt', unit_price: 20, variant_id: 'shirt-l', variant_stock_taken: 1 }])
  await pay('o1', 20)
  const { id } = written(await refund([['o1-1', 1]], { method: 'card' }))
  expect(shirts()).toBe(11)
  // A sale can't be voided while a refund of it stands; the refund has to be voided first.
  expect(receipts['db:receipts:void'](String(row('SELECT id FROM receipts WHERE total > 0')?.id))).toEqual({
    ok: false,
    reason: 'has_refunds',
  })
  expect(receipts['db:receipts:void'](id!)).toEqual({ ok: true })
  expect(shirts()).toBe(10)
  // Voiding the refund also frees the quantity, so the same line can be given back once more.
  written(await refund([['o1-1', 1]]))
})

test('each receipt of a split bill lists and gives back only what it sold', async () => {
  const { order, pay, refund, receipts, rows } = open()
  order('o1', [
    { qty: 3, unit_price: 2 },
    { product_name: 'Wine', unit_price: 7 },
  ])
  const wine = { order_item_id: 'o1-2', product_name: 'Wine', qty: 1, unit_price: 7, vat_rate: 12 }
  // The second payment sells the three pieces as one line of 6, while the order has 3 at 2.
  // History shows the line as it was sold, but the refund lookup offers the order's quantity of 3,
  // so one piece gives back 2.
  const bread = { order_item_id: 'o1-1', product_name: 'Pizza', qty: 1, unit_price: 6, vat_rate: 12 }
  const first = written(
    await pay('o1', 7, { split_mode: 'items', split_paid_slices: 1, split_lines: [wine] }),
  )
  const rest = written(await pay('o1', 6, { split_lines: [bread], split_reason: 'balance' }))
  const listed = ({ id }: { id: string }) => {
    const detail = receipts['db:receipts:detail'](id)
    return (
      detail.ok &&
      detail.items.map(({ qty, product_name, unit_price }) => `${qty} ${product_name} ${unit_price}`)
    )
  }
  expect([listed(first), listed(rest)]).toEqual([['1 Wine 7'], ['1 Pizza 6']])
  expect(receipts['db:receipts:history']().map(({ item_count }) => item_count)).toEqual([1, 1])

  expect(receipts['db:receipts:refund-lookup']({ number: 2 })).toMatchObject({
    items: [{ id: 'o1-1', qty: 3 }],
  })
  expect(await refund([['o1-2', 1]], { number: 2 })).toEqual({ ok: false, reason: 'qty_exceeds_sold' })
  expect(written(await refund([['o1-1', 1]], { number: 2 })).total).toBe(-2)
  // Two sales and one refund: the refused request left no receipt behind.
  expect(rows('SELECT id FROM receipts')).toHaveLength(3)
})

test.each<Record<string, string>>([{}, { type: 'takeaway', pickup_time: '20:00' }])(
  'points that paid for a part are their owner’s again, with what they paid for: %j',
  async (fields) => {
    const { till, order, pay, refund, row } = open()
    order('o1', [{}, { product_name: 'Soup', unit_price: 6 }], { customer_id: 'cem', ...fields })
    await customerChannels(till)['db:loyalty:redeem']({ order_id: 'o1', points: 20 })
    await pay('o1', 15)
    const points = () => row("SELECT loyalty_points AS points FROM customers WHERE id = 'cem'")?.points
    const told = [points()]
    // Arguments are evaluated from left to right, so the points are read after the refund has been
    // written.
    for (const line of ['o1-1', 'o1-2']) told.push(written(await refund([[line, 1]])).total, points())
    expect(told).toEqual([0, -9.38, 12, -5.62, 20])
  },
)

// The olives were not refunded and stay on the order, but they hang on the refunded pizza through
// parent_item_id. Firing the order must therefore send nothing.
test('nobody makes an add-on whose dish was refunded before it was fetched', async () => {
  const { orders, order, pay, refund } = open()
  const olives = { product_name: '+ Olives', unit_price: 1, parent_item_id: 'o1-1' }
  order('o1', [{}, olives], { type: 'takeaway', pickup_time: '20:00' })
  await pay('o1', 11)
  written(await refund([['o1-1', 1]]))
  expect(orders['db:order-items:list']('o1')).toMatchObject([{ product_name: '+ Olives' }])
  expect(await orders['db:orders:fire-all']('o1')).toEqual({ ok: true, fired: 0 })
})

// With 10 as the parameter, a credit note line of -10 pays for half the bill. That line isn't
// refunded with the dishes, and it must not keep the ticket open: one ticket remains after the
// pizza and none after the soup.
test.each([0, 10])(
  'once guests have given everything back, nobody goes on making it: %i paid by credit note',
  async (byNote) => {
    const { till, orders, order, pay, refund } = open()
    const note = { product_id: null, product_name: 'Credit note', credit_note: '000001', unit_price: -byNote }
    order('o1', [{}, { product_name: 'Soup' }, note])
    await orders['db:orders:fire-all']('o1')
    await pay('o1', 20 - byNote)
    await orders['db:orders:update']('o1', { status: 'closed' })
    const toMake = () => buildLocalKdsTickets(till.db, '2000').length
    written(await refund([['o1-1', 1]]))
    expect(toMake()).toBe(1)
    written(await refund([['o1-2', 1]]))
    expect(toMake()).toBe(0)
  },
)

// The sauce is ordered third but belongs to the steak, so it has to move up before the menu.
// Paper, receipt detail and refund lookup must agree on that order. The wine stays unpaid and must
// appear in none of them.
test('an add-on stands under its own dish, however late it was ordered: on paper, in past tickets and refunds', async () => {
  const { order, pay, receipts, till } = open()
  const goods = [
    { product_name: 'Steak', unit_price: 20 },
    { product_id: null, combo_id: 'lunch', product_name: 'Menu', unit_price: 12 },
    { product_name: 'Pepper sauce', unit_price: 2, parent_item_id: 'o1-1' },
  ]
  order('o1', [...goods, { product_name: 'Wine', unit_price: 7 }])
  // Line ids follow the position in the order, counted from 1, so the sauce at index 2 is o1-3.
  const split_lines = goods.map(({ product_name, unit_price }, at) => ({
    order_item_id: `o1-${at + 1}`,
    ...{ product_name, unit_price, qty: 1, vat_rate: 12 },
  }))
  const { id } = written(await pay('o1', 34, { split_mode: 'items', split_paid_slices: 1, split_lines }))
  const detail = receipts['db:receipts:detail'](id)
  const found = receipts['db:receipts:refund-lookup']({ number: 1 })
  const sold = found.ok ? found.items : []
  const names = (lines: readonly { product_name: string }[] = []) => lines.map((line) => line.product_name)
  const right = ['Steak', 'Pepper sauce', 'Menu']
  expect(buildReceiptTicketContext(till, id)?.basket?.map(({ name }) => name)).toEqual(right)
  expect([names(detail.ok ? detail.items : []), names(sold)]).toEqual([right, right])
  // By its menu it is named in the cashier's language.
  expect(sold[2]).toMatchObject({ combo_id: 'lunch' })
})

// The free pizza gives a refund of 0 that still counts: it is written and puts the pizza back,
// from 49 to 50. The beer's refund keeps its full 10.
test('an article that was free comes back alone', async () => {
  const { order, pay, refund, stock } = open()
  order('o1', [{ unit_price: 0 }, { product_id: 'beer', product_name: 'Beer' }])
  await pay('o1', 10)
  const free = written(await refund([['o1-1', 1]]))
  expect([free.total, stock()]).toEqual([0, 50])
  expect(written(await refund([['o1-2', 1]])).total).toBe(-10)
})

// At 20 points to the euro, 320 points cover the whole 16, so there is no money to return and no
// way of paying to choose. The pizza brings back 10/16 of them, 200, and the soup the other 120.
// Voiding the first refund takes the 200 away again and returns the stock from 49 to 48, since
// both lines are the pizza product.
test('what points alone have paid comes back for them, and a mistake takes them again', async () => {
  const { till, order, pay, refund, row, receipts, stock, run } = open()
  run("UPDATE customers SET loyalty_points = 320 WHERE id = 'cem'")
  order('o1', [{}, { product_name: 'Soup', unit_price: 6 }], { customer_id: 'cem' })
  await customerChannels(till)['db:loyalty:redeem']({ order_id: 'o1', points: 320 })
  await pay('o1', 0, { payments: [] })
  const points = () => row("SELECT loyalty_points AS points FROM customers WHERE id = 'cem'")?.points
  const ask = { number: 1, items: [{ order_item_id: 'o1-1', qty: 1 }] }
  expect(await receipts['db:receipts:refund-preview'](ask)).toMatchObject({ total: 0, ways: [], points: 200 })
  const pizza = written(await refund([['o1-1', 1]]))
  const told = [points(), stock()]
  expect(receipts['db:receipts:void'](pizza.id)).toEqual({ ok: true })
  told.push(points(), stock())
  // The soup goes first this time, so the shares are checked in the other order as well: 120, then
  // 320.
  for (const line of ['o1-2', 'o1-1']) {
    written(await refund([[line, 1]]))
    told.push(points())
  }
  expect(told).toEqual([200, 49, 0, 48, 120, 320])
})

// The bill is 9.67 + 35.90 = 45.57. At 20 points to the euro, 911 points make 45.55, which leaves
// 0.02 to pay. The wine's share of those two cents rounds to 0.02, so nothing but points is left
// for the pizza. All 1000 must be back at the end.
test('where points paid all but two cents, the last article comes back for its points alone', async () => {
  const { till, order, pay, refund, row, run } = open()
  run("UPDATE customers SET loyalty_points = 1000 WHERE id = 'cem'")
  order('o1', [{ unit_price: 9.67 }, { product_name: 'Wine', qty: 2, unit_price: 17.95 }], {
    customer_id: 'cem',
  })
  await customerChannels(till)['db:loyalty:redeem']({ order_id: 'o1', points: 1000 })
  written(await pay('o1', 0.02))
  expect([written(await refund([['o1-2', 2]])).total, written(await refund([['o1-1', 1]])).total]).toEqual([
    -0.02, 0,
  ])
  expect(row("SELECT loyalty_points AS points FROM customers WHERE id = 'cem'")).toEqual({ points: 1000 })
})

// The 20 points take 1 off a bill of 20, so each dish carries 10 points and costs 9.50. The pizza
// is paid and keeps its share; the soup is given up, and its 10 points return to the customer.
test('points don’t pay for what is given up with the bill', async () => {
  const { till, order, pay, orders, row } = open()
  order('o1', [{}, { product_name: 'Soup', unit_price: 10 }], { customer_id: 'cem' })
  await customerChannels(till)['db:loyalty:redeem']({ order_id: 'o1', points: 20 })
  const pizza = { order_item_id: 'o1-1', product_name: 'Pizza', qty: 1, unit_price: 9.5 }
  await pay('o1', 9.5, { split_mode: 'items', split_lines: [pizza] })
  expect(await orders['db:orders:update']('o1', { status: 'closed', give_up_rest: true })).toEqual({
    ok: true,
  })
  expect(row("SELECT loyalty_points AS points FROM customers WHERE id = 'cem'")).toEqual({ points: 10 })
})

// The pizza was paid in full before the points were redeemed, so they belong to the bread on
// receipt 2 alone. Sharing them over the whole order would return some with the pizza.
test('points that paid for one guest’s dish don’t come back with another’s', async () => {
  const { till, order, pay, refund, row } = open()
  order('o1', [{}, { product_name: 'Bread', unit_price: 1 }], { customer_id: 'cem' })
  const split_lines = [{ order_item_id: 'o1-1', product_name: 'Pizza', qty: 1, unit_price: 10, vat_rate: 12 }]
  written(await pay('o1', 10, { split_mode: 'items', split_lines }))
  await customerChannels(till)['db:loyalty:redeem']({ order_id: 'o1', points: 20 })
  // The points cover the bread entirely, so its receipt is written without a payment.
  written(await pay('o1', 0, { payments: [] }))
  const points = () => row("SELECT loyalty_points AS points FROM customers WHERE id = 'cem'")?.points
  const before = Number(points())
  written(await refund([['o1-1', 1]]))
  expect(points()).toBe(before)
  written(await refund([['o1-2', 1]], { number: 2 }))
  expect(points()).toBe(before + 20)
})

// Three shirts are sold, but two are recorded as taken from stock, so two come back: 10 becomes
// 12, not 13. The 20 paid doesn't divide evenly by three, and however the refund splits the cents,
// the count must not depend on it.
test('three for twenty euros: as many come back as were taken, whatever lines the cents make', async () => {
  const { order, pay, refund, row } = open()
  const shirt = { product_id: 'shirt', variant_id: 'shirt-l', variant_stock_taken: 2 }
  order('o1', [{ ...shirt, qty: 3, unit_price: 10, discount_type: 'fixed', discount_value: 10 }])
  await pay('o1', 20)
  written(await refund([['o1-1', 3]]))
  expect(row("SELECT stock_qty FROM product_variants WHERE id = 'shirt-l'")).toEqual({ stock_qty: 12 })
})

test('a dish taken off after one guest had paid is back in stock when the bill ends', async () => {
  const { order, pay, orders, stock, row } = open()
  order('o1', [{}, {}, { unit_price: 5 }])
  await pay('o1', 20)
  // The first payment takes all three pizzas from stock, although it covers 20 of the 25.
  expect(stock()).toBe(47)
  await orders['db:order-items:remove']('o1-3')
  expect(await orders['db:orders:update']('o1', { status: 'closed' })).toEqual({ ok: true })
  // With the third pizza removed the 20 paid is enough to close the order, and closing returns
  // that one piece.
  expect([stock(), row('SELECT status FROM orders')?.status]).toEqual([48, 'closed'])
})

// The same two pizzas are refunded and then taken off the order, two occasions to put them back.
// Stock has to end at 50, not at 52.
test('what was refunded while the bill goes on is back in stock, once, when it is taken off', async () => {
  const { order, pay, refund, orders, stock } = open()
  order('o1', [{ qty: 2 }, { product_id: 'beer', product_name: 'Beer' }])
  await pay('o1', 20, { split_paid_slices: 1 })
  written(await refund([['o1-1', 2]]))
  // While the bill is open the refund leaves the stock alone; the pieces return once the line is
  // gone and the bill is paid.
  expect(stock()).toBe(48)
  await orders['db:order-items:remove']('o1-1')
  // Two thirds of the beer are paid.
  expect(await orders['db:orders:update']('o1', { status: 'closed' })).toMatchObject({ due: 3.34 })
  written(await pay('o1', 3.34))
  expect(stock()).toBe(50)
})

// The copy takes its own two shirts, 10 to 8. What the source order recorded as taken must not
// pass for the copy's.
test('a sale that is made once more takes its sizes from stock', async () => {
  const { order, orders, row } = open()
  order('o1', [{ product_id: 'shirt', variant_id: 'shirt-l', variant_stock_taken: 2, qty: 2 }])
  orders['db:orders:duplicate']({ source_order_id: 'o1' })
  expect(row("SELECT stock_qty FROM product_variants WHERE id = 'shirt-l'")).toEqual({ stock_qty: 8 })
})

test('what the table cannot store, and what a device refuses, is refused before anything is written', async () => {
  const signRefund = vi.fn(async () => {
    throw new Error('module unreachable')
  })
  const { order, pay, refund, rows } = open({
    fiscal: { ...noFiscalDevices, belgian: { ...noFiscalDevices.belgian, signRefund } },
  })
  await pay(order('o1'), 10)
  expect(await refund([['o1-1', 1]], { method: 'shells' })).toEqual({ ok: false, reason: 'invalid_method' })
  // The method is checked before the device is asked, as a signature for a refund that can't be
  // stored would have no receipt.
  expect(signRefund).not.toHaveBeenCalled()
  // The device's exception becomes an answer with its message instead of a rejected call, and the
  // sale remains the one receipt.
  expect(await refund([['o1-1', 1]])).toEqual({
    ok: false,
    fiscal_error: true,
    retryable: false,
    message: 'module unreachable',
  })
  expect(rows('SELECT id FROM receipts')).toHaveLength(1)
})

test('one refund of a receipt at a time; one that was signed but not written is reported', async () => {
  // Is replaced by the resolver of the device's promise once a refund asks for a signature. Until
  // the test calls it, that refund hangs between signing and writing.
  let sign = (_: unknown) => {}
  const belgian = {
    ...noFiscalDevices.belgian,
    signRefund: () => new Promise<never>((done) => (sign = done as typeof sign)),
  }
  const { order, pay, refund, run, row } = open({ fiscal: { ...noFiscalDevices, belgian } })
  await pay(order('o1'), 10)
  // Not awaited, because it can't finish before sign is called below. The second request meets it
  // halfway and is refused.
  const first = refund([['o1-1', 1]])
  expect(await refund([['o1-1', 1]])).toEqual({ ok: false, reason: 'refund_in_progress' })
  // Makes the insert fail after the device has been asked, so the signature exists but the receipt
  // can't be written.
  run("CREATE TRIGGER full BEFORE INSERT ON receipts BEGIN SELECT RAISE(ABORT, 'disk full'); END")
  sign({ footer: ['VAT 123'], qr: null })
  await expect(first).rejects.toThrow('disk full')
  // The call rejects, yet the log entry keeps the total, the signed footer and the error, from
  // which the lost receipt can be traced.
  const { details } = row("SELECT details FROM activity_log WHERE action = 'receipt.write_failed'")!
  expect(JSON.parse(String(details))).toMatchObject({
    total: -10,
    fiscal_footer: ['VAT 123'],
    error: 'disk full',
  })
})
