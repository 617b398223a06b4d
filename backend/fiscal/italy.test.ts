/*
 * Runs a till's sales, refunds, voids and day closures against a pretend Italian fiscal printer,
 * and compares what came out on paper with what the database holds. A test starts from its own
 * openBar, which hands out the till, its channels, the list of printed papers and ways to disturb
 * the printer. Many tests follow one path: a payment whose answer is lost, a second attempt, then
 * a check that no second paper was printed. The later tests move the till's clock to see which
 * sales, voids and drawer money end up in which Z. Order matters within a test, as calls share one
 * database, one printer and one clock.
 */
import { billOf } from '@zoltpos/bill/totals'
import { dueAutoDay } from '@zoltpos/closure/auto-day'
import { recoverInterruptedZ } from '@zoltpos/closure/run'
import { applyItConfig, itConfigSnapshot } from '@zoltpos/fiscal-printers/config'
import { pushPoleDisplay } from '@zoltpos/fiscal-printers/pole-display'
import { unknownVoid } from '@zoltpos/fiscal-printers/reference'
import { splitByItems, splitRatioOf } from '@zoltpos/pos-core/bill-split'
import { stillDue } from '@zoltpos/pos-services/orders/money/due'
import { writePhoneOrder } from '@zoltpos/pos-services/orders/outside/phone-order'
import { transferTable } from '@zoltpos/pos-services/tables/move'
import { linesSold } from '@zoltpos/receipt/sale-pricing'
import { finishLateAnswers, finishWhatWasCutShort, finishWhatWasSigned } from '@zoltpos/sale-flow/cut-short'
import { expect, test } from 'vitest'
import { closureChannels } from '../closures/channels'
import { autoZ } from '../closures/close'
import { written } from '../receipts/testing'
import { openBar } from './testing'

test('a discounted bill is printed to the cent, and its receipt knows the number', async () => {
  const { order, pay, papers, row, k3f } = await openBar()
  const discount = { discount_type: 'percent', discount_value: 10 }
  // Both discounts apply, the line's first: 3 x 3.33 = 9.99, less 1 is 8.99, less 10% is 8.091, so
  // 8.09 is charged. Any other order or an early rounding would give a sum that differs from the
  // paper's.
  const id = order('o1', { qty: 3, unit_price: 3.33, discount_type: 'fixed', discount_value: 1 }, discount)
  // The change counts towards what was handed over: 8.09 + 1.91 makes the 1000 cents that the
  // paper shows as cash, while its total stays 809.
  const payments = [
    { media: 'cash', amount: 8.09 },
    { media: 'cash', amount: 1.91, is_change: true },
  ]
  const receipt = written(await pay(id, 8.09, { payments, lottery_code: ' ABCD1234 ' }))
  expect(receipt).toMatchObject({ fiscal_status: 'success', rt: { fiscalReceiptNumber: 1 } })
  expect(papers).toMatchObject([{ totalCents: 809, payments: [{ text: 'CONTANTI', cents: 1000 }] }])
  // The lottery code was given with spaces around it, and must reach the printer without them.
  expect(k3f.commands).toContain('301908ABCD1234')
  // The z is null because the answer to a sale gave only the document's number. Later refunds and
  // voids therefore have to ask for the closure number.
  expect(row('SELECT fiscal_footer, rt_ref FROM receipts')).toEqual({
    fiscal_footer: '["RT Doc. n° 1"]',
    rt_ref: '{"z":null,"doc":1,"serial":null,"date":"2027-01-04","date_src":"device"}',
  })
})

test('bottles that come back before anything is sold are taken off the goods', async () => {
  const { pay, papers, counter } = await openBar()
  // The returned bottle stands first on the order but last on the paper, since a deduction needs
  // goods before it to be taken from. 0.345 x 19.9 = 6.8655 becomes 687 cents, and less 50 that is
  // the 6.37 paid.
  const lines = [
    { product_name: 'Vuoto', unit_price: -0.5, vat_rate: 10 },
    { product_name: 'Prosciutto', qty: 0.345, unit_price: 19.9, vat_rate: 10 },
  ]
  written(await pay(counter.order('o1', lines), 6.37))
  expect(papers[0]?.lines).toMatchObject([
    { text: '0.345x Prosciutto', cents: 687 },
    { text: 'Vuoto', cents: -50 },
  ])
})

test.each(['epson_fp', 'custom_k3f'] as const)(
  'newspapers are outside VAT, whatever rate stands beside them: %s',
  async (protocol) => {
    const { till, orders, pay, papers, run, row } = await openBar(protocol)
    // The product carries a rate of 21 next to its out-of-scope mark. The mark has to win, also
    // over the 21 that the order lines below send along.
    run(
      "INSERT INTO products (id, name, price, vat_rate, vat_out_of_scope) VALUES ('daily', 'Daily', 2, 21, 1)",
    )
    const { id } = orders['db:orders:create']({ type: 'counter' })
    const daily = { product_id: 'daily', product_name: 'Daily', unit_price: 2, vat_rate: 21 }
    // The register goes on with the rate that it is answered.
    expect(await orders['db:order-items:add']({ order_id: id, ...daily })).toMatchObject({ vat_rate: 0 })
    // The same newspaper comes in by a second way, an order from outside for table t4. It makes an
    // order of its own, so the payment below covers only the first one's 2 euros.
    const phone = { table_id: 't4', customer_name: null, origin_device: null, adds_to_ready: true }
    await writePhoneOrder(till, { ...phone, lines: [{ ...daily, qty: 1, notes: null }] })
    expect(row('SELECT group_concat(vat_rate) AS rates FROM order_items')).toEqual({ rates: '0.0,0.0' })
    written(await pay(id, 2))
    expect(papers).toMatchObject([{ lines: [{ text: 'Daily', cents: 200, vatRate: 0 }] }])
  },
)

test('weighed goods are one piece with its weight, also for one of several guests and when a part comes back', async () => {
  const { till, pay, papers, counter, receipts, run } = await openBar()
  // The product itself is marked as sold by weight, so the line's quantity is in grams: 350 x
  // 0.0249 = 8.715, charged as 8.72.
  run("UPDATE products SET sold_by_weight = 1, weight_unit = 'g' WHERE id = 'bag'")
  const trout = {
    product_id: 'bag',
    product_name: 'Trota (350.000 g)',
    qty: 350,
    unit_price: 0.0249,
    vat_rate: 10,
  }
  counter.order('o1', [trout, { vat_rate: 10 }])
  const { lines, total } = billOf(till.db, 'o1', till.clock.now())
  // One guest takes all 350 grams and leaves the other dish on the bill. The split must keep the
  // weighed line whole, or the paper would list 350 pieces.
  const split_lines = splitByItems(lines, { 'o1-1': 350 }, splitRatioOf(lines, total))
  const { paper_number: number } = written(await pay('o1', 8.72, { split_mode: 'items', split_lines }))
  // A refund counts in the same unit as the sale, so 100 means grams: 100 x 0.0249 = 2.49. The
  // weight inside the printed name is rewritten from 350.000 to 100.000 to match.
  const items = [{ order_item_id: 'o1-1', qty: 100 }]
  expect(await receipts['db:receipts:refund']({ number, method: 'cash', rtZ: 12, items })).toMatchObject({
    total: -2.49,
  })
  expect(papers.map((paper) => paper.lines)).toMatchObject([
    [{ text: 'Trota (350.000 g)', qty: 1, cents: 872 }],
    [{ text: 'Trota (100.000 g)', qty: 1, cents: 249 }],
  ])
})

test.each(['epson_fp', 'custom_k3f'] as const)(
  'eight hectograms of steak are no eight steaks: %s',
  async (protocol) => {
    const { pay, papers, counter } = await openBar(protocol)
    // The steak's quantity is the weight written in its name, so it prints as one piece of 8 x
    // 3.19 = 25.52. The bread has no weight in its name and keeps its quantity of 2, which shows
    // that the rule doesn't touch ordinary lines.
    const lines = [
      { product_name: 'Bistecca (8.000 hg)', qty: 8, unit_price: 3.19, vat_rate: 10 },
      { product_name: 'Pane', qty: 2, unit_price: 1.5, vat_rate: 10 },
    ]
    written(await pay(counter.order('o1', lines), 28.52))
    expect(papers[0]?.lines).toMatchObject([
      { text: 'Bistecca (8.000 hg)', qty: 1, cents: 2552 },
      { text: 'Pane', qty: 2, cents: 300 },
    ])
  },
)

test('what was charged must be what the lines say, or nothing is printed', async () => {
  const { order, pay, papers } = await openBar()
  // The order's line is worth 10. Paying 5 leaves 5.00 of goods that nothing explains, and paying
  // 12 brings 2.00 too much. Both are refused before anything goes to the printer, so the list of
  // papers stays empty.
  expect(await pay(order('o1'), 5)).toMatchObject({
    reason: 'rt_refused',
    code: 'SALE_INCONSISTENT',
    message: expect.stringContaining('5.00 EUR di articoli non incassati, di cui solo 0.00 EUR'),
  })
  expect(await pay(order('o2'), 12)).toMatchObject({ message: expect.stringContaining('Incasso 2.00 EUR') })
  expect(papers).toEqual([])
})

// The same 15 euros are covered in two ways: as a sum prepaid on the order, or as a line with a
// negative price. The bill is 20 + 15 - 15, so the first guest's 20 for the dish leaves nothing to
// pay.
test.each([
  ['custom_k3f', { prepaid_total: 15 }, []],
  ['epson_fp', {}, [{ product_id: null, product_name: 'Vuoto', unit_price: -15, vat_rate: 0 }]],
] as const)(
  'what is left of a bill and costs nothing is printed without what others have paid: %s',
  async (protocol, fields, credits) => {
    const { counter, pay, papers } = await openBar(protocol)
    const dish = { unit_price: 20, vat_rate: 10 }
    const soup = { product_name: 'Soup', unit_price: 15, vat_rate: 22 }
    counter.order('o1', [dish, soup, ...credits], fields)
    const split_lines = [{ order_item_id: 'o1-1', product_name: 'Pizza', qty: 1, ...dish }]
    written(await pay('o1', 20, { split_mode: 'items', split_lines }))
    // A bill with nothing left to pay still needs this last payment to end it. Its paper lists the
    // soup at 1500 cents and takes 1500 off again, with a cash payment of 0 though no payment was
    // sent.
    written(await pay('o1', 0, { payments: [] }))
    expect(papers[1]).toMatchObject({
      totalCents: 0,
      payments: [{ text: 'CONTANTI', cents: 0 }],
      lines: [{ text: 'Soup', cents: 1500 }, { cents: -1500 }],
    })
  },
)

test.each([
  ['a credit note', { credit_note: '000001', unit_price: -7.5 }, {}],
  ['returned bottles', { bottles: 'returned', unit_price: -7.5 }, {}],
  ['points', null, { prepaid_total: 7.5 }],
])(
  'a dish came off after one guest had paid half of it, and the rest is covered: by %s',
  async (_, credit, fields) => {
    const { counter, pay, papers, run, row } = await openBar()
    counter.order('o1', [
      { unit_price: 22, vat_rate: 10 },
      { product_name: 'Soup', unit_price: 7, vat_rate: 10 },
    ])
    // The bill is 22 + 7 = 29, so one of two equal shares is 14.50, spread over both dishes as 11
    // + 3.50.
    const half = { split_mode: 'equal', split_people: 2, split_paid_slices: 1 }
    const split_lines = [
      { order_item_id: 'o1-1', product_name: 'Pizza', qty: 1, unit_price: 11, vat_rate: 10 },
      { order_item_id: 'o1-2', product_name: 'Soup', qty: 1, unit_price: 3.5, vat_rate: 10 },
    ]
    written(await pay('o1', 14.5, { ...half, split_lines }))
    // Without the soup the bill is 22, of which 14.50 is paid, so 7.50 remains. That is exactly
    // what each of the three credits covers. The first paper still holds half a soup that is no
    // longer on the order, and the closing document has to balance despite that.
    expect(await counter.orders['db:order-items:remove']('o1-2')).toEqual({ ok: true })
    // Points are a sum on the order itself, while the other two credits are added as lines with a
    // negative price. Each case therefore uses only one of the two steps here.
    for (const [field, value] of Object.entries(fields)) run(`UPDATE orders SET ${field} = ?`, value)
    if (credit)
      await counter.add({
        ...{ order_id: 'o1', product_id: null, product_name: 'Credit', qty: 1, vat_rate: 0 },
        ...credit,
      })
    written(await pay('o1', 0, { payments: [] }))
    expect(papers[1]).toMatchObject({ totalCents: 0 })
    expect(row('SELECT status FROM orders')).toEqual({ status: 'closed' })
  },
)

test('a refund asks for the closure that the receipt does not know, and takes only a real number', async () => {
  const { order, pay, papers, receipts, rows } = await openBar()
  const payments = [{ media: 'card_debit', amount: 20, label: 'Bancontact' }]
  const { receipt_number: number } = written(await pay(order('o1', { qty: 2 }), 20, { payments }))
  // One of the two pizzas comes back. Without more fields the refund gives no closure number,
  // which is what the first call below is after.
  const refund = (more = {}) =>
    receipts['db:receipts:refund']({
      number,
      items: [{ order_item_id: 'o1-1', qty: 1 }],
      method: 'card',
      ...more,
    })
  // Only the missing half is asked for: the document's number is known from the sale, the
  // closure's is not.
  expect(await refund()).toMatchObject({
    reason: 'rt_ref_required',
    need: { z: true, doc: false },
    known: { z: null, doc: 1 },
  })
  // Two different refusals: 12345 is turned down as a reference, while 13 is acceptable as a
  // number but no such document is found. Neither may leave a refund in the receipts, hence the
  // count of 1 afterwards.
  expect(await refund({ rtZ: 12_345 })).toMatchObject({ reason: 'rt_refused', code: 'BAD_REFUND_REF' })
  expect(await refund({ rtZ: 13 })).toMatchObject({ reason: 'rt_refused', code: 'REFUND_DOC_NOT_FOUND' })
  expect(rows('SELECT * FROM receipts')).toHaveLength(1)
  expect(await refund({ rtZ: 12 })).toMatchObject({ ok: true, total: -10 })
  // The refund was asked for with the plain method card, yet its paper names the debit card with
  // which the sale was paid.
  expect(papers).toMatchObject([
    { kind: 'sale' },
    { kind: 'refund', totalCents: 1000, of: { z: 12, number: 1 }, payments: [{ text: 'CARTA DI DEBITO' }] },
  ])
})

test('a document that only the cashier can find ends its sale, once the printer didn’t confirm it', async () => {
  const { order, pay, papers, loseAnswer, row } = await openBar('epson_fp')
  const id = order('o1')
  // This is what a cashier reads off the paper by eye: closure 12, document 1.
  const seen = { rt_seen: { z: 12, doc: 1 } }
  loseAnswer()
  // Nobody ends a sale without a document by typing a number beforehand.
  expect(await pay(id, 10, seen)).toMatchObject({ ok: false, code: 'OUTCOME_UNKNOWN' })
  // The same call is accepted now, because the first attempt left an open question that this
  // number answers. The sale is written down without printing again, so one paper remains.
  written(await pay(id, 10, seen))
  expect(papers).toHaveLength(1)
  // The typed closure number is kept, so this receipt knows its z. The date's source is local
  // here, unlike the device in a sale that the printer confirmed.
  expect(row('SELECT rt_ref FROM receipts')).toEqual({
    rt_ref: '{"z":12,"doc":1,"serial":null,"date":"2027-01-04","date_src":"local"}',
  })
})

test('whoever was told to look at the printer is told once more after a power cut: he may not have heard it', async () => {
  const { till, order, pay, papers, loseAnswer } = await openBar('epson_fp')
  const id = order('o1')
  loseAnswer()
  expect(await pay(id, 10)).toMatchObject({ code: 'OUTCOME_UNKNOWN' })
  // Stands for the till's restart. The open question must survive it, and the next payment without
  // a number has to raise it again instead of printing.
  await finishWhatWasCutShort(till)
  expect(await pay(id, 10)).toMatchObject({ code: 'OUTCOME_UNKNOWN' })
  written(await pay(id, 10, { rt_seen: { z: 12, doc: 1 } }))
  expect(papers).toHaveLength(1)
})

test.each(['epson_fp', 'custom_k3f'] as const)(
  'the number of another guest’s document on the %s ends no sale, and the question comes again',
  async (protocol) => {
    const { order, pay, papers, loseAnswer, rows } = await openBar(protocol)
    // Document 1 now belongs to the first guest's receipt, which is what makes the same number
    // wrong for the second order.
    written(await pay(order('o1'), 10))
    const id = order('o2')
    loseAnswer()
    expect(await pay(id, 10)).toMatchObject({ code: 'OUTCOME_UNKNOWN' })
    const misread = await pay(id, 10, { rt_seen: { z: 12, doc: 1 } })
    expect(misread).toMatchObject({ reason: 'rt_refused', code: 'BAD_REFUND_REF' })
    // A refused number must not use up the question. If it did, this call would print a second
    // paper for o2; instead the sale waits for the right number, 2.
    expect(await pay(id, 10)).toMatchObject({ code: 'OUTCOME_UNKNOWN' })
    written(await pay(id, 10, { rt_seen: { z: 12, doc: 2 } }))
    expect(papers).toHaveLength(2)
    expect(rows("SELECT json_extract(rt_ref, '$.doc') AS doc FROM receipts")).toEqual([
      { doc: 1 },
      { doc: 2 },
    ])
  },
)

// The three cases differ in who finds the document and which amount is sent. The beer makes the
// bill 14 while the paper says 10. An amount of 14 is therefore answered with a reason and not
// with a receipt, but the receipt for the 10 is written all the same.
test.each([
  // The printer tells by itself, as soon as it is asked again.
  { protocol: 'custom_k3f', again: 14, seen: {}, answer: { reason: 'already_paid' } },
  { protocol: 'epson_fp', again: 10, seen: { rt_seen: { z: 12, doc: 1 } }, answer: { receipt_number: 1 } },
  {
    protocol: 'epson_fp',
    again: 14,
    seen: { rt_seen: { z: 12, doc: 1 } },
    answer: { reason: 'paid_in_part' },
  },
] as const)(
  'a dish that comes after the paper is not on its receipt, and is still owed: %o',
  async ({ protocol, again, seen, answer }) => {
    const { till, order, pay, papers, loseAnswer, row, add } = await openBar(protocol)
    const id = order('o1')
    const heal = loseAnswer()
    expect(await pay(id, 10)).toMatchObject({ code: 'OUTCOME_UNKNOWN' })
    heal()
    // The beer arrives between the paper and its receipt. The receipt has to be made from what was
    // printed, not from the order as it stands now.
    await add({ order_id: id, product_id: 'beer', product_name: 'Beer', unit_price: 4, vat_rate: 22 })
    expect(await pay(id, again, seen)).toMatchObject(answer)
    expect(papers).toHaveLength(1)
    const receipt = row<{ id: string; total: number }>('SELECT id, total FROM receipts')!
    expect(linesSold(till.db, receipt.id, id)).toMatchObject([{ product_name: 'Pizza', qty: 1 }])
    // However the sale was found, the sums must agree with the paper: 10 on the receipt and the
    // beer's 4 still due.
    expect([receipt.total, stillDue(till.db, id, till.clock.now())]).toEqual([10, 4])
  },
)

test.each([
  { cashedThere: false, receipts: 1 },
  { cashedThere: true, receipts: 0 },
])('a document found at a shared printer is of the till that cashed the order: %o', async (shop) => {
  const { till, order, pay, loseAnswer, run, rows } = await openBar()
  const id = order('o1')
  const heal = loseAnswer()
  expect(await pay(id, 10)).toMatchObject({ code: 'OUTCOME_UNKNOWN' })
  heal()
  // Another till has already closed the same order. The found document then counts as that till's,
  // and a receipt here would book the sale twice.
  if (shop.cashedThere) {
    run("UPDATE orders SET status = 'closed'")
    run("INSERT INTO peer_closed_orders (order_id, status) VALUES ('o1', 'closed')")
  }
  await finishWhatWasSigned(till)
  expect(rows('SELECT id FROM receipts')).toHaveLength(shop.receipts)
  // In both cases the unfinished sale is settled and doesn't come up again, whether or not it led
  // to a receipt.
  expect(rows("SELECT id FROM errands WHERE kind = 'sale' AND record IS NULL")).toEqual([])
})

// Four ways to take a bill away from its guest, each passing through a different channel. All of
// them have to ask about the document first.
test.each<[string, (bar: Awaited<ReturnType<typeof openBar>>) => Promise<unknown>]>([
  ['cancelled', ({ orders }) => orders['db:orders:delete']('o1', 'ada')],
  ['called off from outside', ({ orders }) => orders['db:orders:update']('o1', { status: 'cancelled' })],
  [
    'parked',
    async ({ orders }) => {
      const items = [{ product_id: 'pizza', product_name: 'Pizza', qty: 1, unit_price: 10 }]
      const hold = await orders['hold:create']({ items, total: 10, orderId: 'o1' })
      return orders['db:orders:delete']('o1', 'ada', hold.ok ? hold.code : null)
    },
  ],
  ['put on another table’s bill', ({ till }) => transferTable(till, 't4', 't5', 'ada')],
])('a bill whose document may be out isn’t %s: its guest would pay once more', async (_, act) => {
  const bar = await openBar()
  const { order, pay, loseAnswer, papers, rows } = bar
  order('o1', {}, { table_id: 't4' })
  order('o2', {}, { table_id: 't5' })
  const heal = loseAnswer()
  expect(await pay('o1', 10)).toMatchObject({ code: 'OUTCOME_UNKNOWN' })
  // While the printer stays silent, the answer is that a document may exist. Once it answers
  // again, the same act is refused because the document does exist.
  expect(await act(bar)).toMatchObject({ ok: false, fiscal_error: true, code: 'DOCUMENT_UNCONFIRMED' })
  heal()
  await bar.till.clock.advance(10_000)
  expect(await act(bar)).toMatchObject({ ok: false, fiscal_error: true, code: 'DOCUMENT_ISSUED' })
  // Paying is the way out that remains. It writes the receipt for the paper already printed, so o1
  // closes with one paper, and o2 stays open and untouched by the refused transfer.
  written(await pay('o1', 10))
  expect(papers).toHaveLength(1)
  expect(rows('SELECT status FROM orders ORDER BY id')).toEqual([{ status: 'closed' }, { status: 'open' }])
})

test('what a card paid isn’t given back for a bill that can’t be cancelled, as its document may be out', async () => {
  const { order, orders, pay, loseAnswer, papers } = await openBar()
  const payments = [{ id: 'c1', media: 'card', amount: 10 }] as const
  const heal = loseAnswer()
  expect(await pay(order('o1'), 10, { payments: [...payments] })).toMatchObject({ code: 'OUTCOME_UNKNOWN' })
  // The card's 10 is recorded on the order after the unclear answer, so there is money that a
  // cancellation would want to return.
  await orders['db:orders:add-payment']('o1', payments[0])
  heal()
  expect(await orders['db:orders:give-back']('o1', { all: true })).toMatchObject({ code: 'DOCUMENT_ISSUED' })
  // The refusal must come before any money moves: the 10 is still held on the card and can pay for
  // the document below.
  expect(orders['db:orders:money-taken']('o1')).toMatchObject({ onCards: 10 })
  written(await pay('o1', 10, { payments: [...payments] }))
  expect(papers).toHaveLength(1)
})

test('a printer that finds a bill’s document while a dish is added to it prints no second one for the first', async () => {
  const { order, orders, pay, k3f, loseAnswer, papers } = await openBar()
  const heal = loseAnswer()
  expect(await pay(order('o1'), 10)).toMatchObject({ code: 'OUTCOME_UNKNOWN' })
  heal()
  const beer = { order_id: 'o1', product_id: 'beer', product_name: 'Beer', unit_price: 4, vat_rate: 22 }
  await orders['db:order-items:add'](beer)
  // One more answer is lost during the retry itself. The old document must still be recognised,
  // and the new amount of 14 must not be printed on top of it.
  k3f.fault({ code: '1011', reply: 'none', times: 1 })
  expect(await pay('o1', 14)).toMatchObject({ code: 'DOCUMENT_ISSUED' })
  expect(await pay('o1', 14)).toMatchObject({ reason: 'already_paid' })
  // The first 10 is settled by the paper that was found, so only 14 - 10 = 4 is left for a second
  // document with the beer alone.
  written(await pay('o1', 4))
  expect(papers.map(({ totalCents }) => totalCents)).toEqual([1000, 400])
})

test('a bill is cancelled when nothing came out of the printer', async () => {
  const { order, orders, pay, k3f } = await openBar()
  // To the cashier this looks the same as a lost answer, OUTCOME_UNKNOWN. The difference shows
  // once the printer answers again: it has no document for the bill, so cancelling is allowed.
  k3f.fault({ code: '3011', deaf: true, times: 1 })
  const heal = k3f.fault({ code: '1011', reply: 'none', after: '3011' })
  expect(await pay(order('o1'), 10)).toMatchObject({ code: 'OUTCOME_UNKNOWN' })
  heal()
  expect(await orders['db:orders:delete']('o1', 'ada')).toEqual({ ok: true })
})

test('where the printer can’t tell, a bill is cancelled by whoever was told to look at it', async () => {
  const { till, order, orders, pay, loseAnswer } = await openBar('epson_fp')
  const cancel = () => orders['db:orders:delete']('o1', 'ada')
  loseAnswer()
  expect(await pay(order('o1'), 10)).toMatchObject({ code: 'OUTCOME_UNKNOWN' })
  await finishWhatWasCutShort(till)
  // After the restart the first attempt to cancel only repeats the question, as nobody may have
  // seen it before. The second attempt counts as the answer of someone who has looked, since this
  // printer can't settle it by itself.
  expect(await cancel()).toMatchObject({ ok: false, code: 'OUTCOME_UNKNOWN' })
  expect(await cancel()).toEqual({ ok: true })
})

test('a void that nobody saw through is never printed twice', async () => {
  const { order, pay, papers, orders, row, close, loseAnswer } = await openBar()
  const { id } = written(await pay(order('o1'), 10))
  close('o1')
  const reopen = () => orders['db:orders:reopen']('o1', 'ada', { receipt_id: id, z: 12 })
  const unknown = "SELECT value FROM settings WHERE key LIKE 'rt.void_unknown.%'"

  const heal = loseAnswer()
  expect(await reopen()).toMatchObject({ ok: false, code: 'VOID_OUTCOME_UNKNOWN', receipt_id: id })
  // The void's reference is stored before its outcome is known. That record is what lets the next
  // attempt look for the paper instead of printing another.
  expect(row(unknown)?.value).toContain('"doc":1,"z":12')
  heal()
  // The second call finds the void that was already printed: the papers hold one, the receipt is
  // marked void, the stored question is gone, and the log says that it was recovered and not newly
  // made.
  expect(await reopen()).toMatchObject({ ok: true })
  expect(papers).toMatchObject([{ kind: 'sale' }, { kind: 'void', payments: [{ text: 'CONTANTI' }] }])
  expect(row(unknown)).toBeUndefined()
  expect(row('SELECT voided FROM receipts')).toEqual({ voided: 1 })
  expect(row("SELECT 1 AS found FROM activity_log WHERE action = 'receipt.rt_void_recovered'")).toBeDefined()
})

// Two pizzas at 10 bring the stock from 50 to 48. With a single receipt the void reopens the whole
// bill and the goods return. With two guests only the first share is undone: the other guest's 10
// stays paid and the stock stays at 48.
test.each([
  { guests: 1, left: { status: 'in-progress', paid_amount: 0, split_people: null }, stock: 50 },
  { guests: 2, left: { status: 'in-progress', paid_amount: 10, split_people: 2 }, stock: 48 },
])('a void that comes through for nobody opens its bill again: $guests', async ({ guests, left, stock }) => {
  const { till, order, orders, pay, loseAnswer, row, rows } = await openBar()
  order('o1', { qty: 2 }, { table_id: 't4' })
  // One share of two is 2 x 5 = 10, so two slices make up the 20. With one guest the lines aren't
  // used and the full 20 is paid at once.
  const split_lines = [{ order_item_id: 'o1-1', qty: 2, unit_price: 5, vat_rate: 10 }]
  for (let slice = 1; slice <= guests; slice++) {
    const share = { split_mode: 'equal', split_people: 2, split_paid_slices: slice, split_lines }
    written(await pay('o1', 20 / guests, guests > 1 ? share : {}))
  }
  const papers = rows('SELECT id FROM receipts').map(({ id }) => ({ receipt_id: String(id), z: 12 }))
  const heal = loseAnswer()
  expect(await orders['db:orders:reopen']('o1', 'ada', papers)).toMatchObject({
    code: 'VOID_OUTCOME_UNKNOWN',
  })
  heal()
  // Nobody asks for the reopening again here. The till finds the void by itself and has to finish
  // what the interrupted request began, and only for the receipt whose void was printed.
  await finishLateAnswers(till)
  expect(row('SELECT status, paid_amount, split_people FROM orders')).toEqual(left)
  expect(row('SELECT qty FROM inventory')).toEqual({ qty: stock })
  // The staff must hear that a bill opened again without them, so a message naming receipt 1 goes
  // out after some time.
  await till.clock.advance(5000)
  expect(till.events.sent).toContainEqual({
    name: 'fdm:messages',
    args: [[expect.objectContaining({ code: 'ZOLT_RT_REOPENED', params: { number: 1 } })]],
  })
  // The guest, or the one whose share was undone, pays again. Stock ends at 48 in both cases, so
  // the goods are taken off once and not twice.
  written(await pay('o1', 20 / guests))
  expect(row('SELECT status FROM orders')).toEqual({ status: 'closed' })
  expect(row('SELECT qty FROM inventory')).toEqual({ qty: 48 })
})

test('a split bill is void once each paper is known, with the payments that were printed', async () => {
  const { order, orders, receipts, pay, papers, rows } = await openBar()
  const id = order('o1', { qty: 2 })
  const pizza = { order_item_id: 'o1-1', product_name: 'Pizza', qty: 1, unit_price: 10, vat_rate: 10 }
  const part = { split_mode: 'items', split_lines: [pizza], payments: [{ media: 'card', amount: 10 }] }
  const first = written(await pay(id, 10, part))
  const second = written(await pay(id, 10, part))
  const payments = [{ media: 'cash', amount: 10 }]
  // The second receipt is changed from card to cash in the till only. Its printed document still
  // says card, and the void has to repeat what was printed.
  expect(await receipts['db:receipts:correct-payment']({ receiptId: second.id, payments })).toMatchObject({
    ok: true,
  })
  const known = { receipt_id: first.id, z: 12 }
  // One closure number is missing, so nothing is voided at all, not even the first receipt whose
  // number is known. Voiding it right away would leave a half-voided bill if the second number
  // couldn't be found.
  expect(await orders['db:orders:reopen'](id, 'ada', [known])).toMatchObject({
    reason: 'rt_ref_required',
    receipt_id: second.id,
    need: { z: true, doc: false },
  })
  expect(rows('SELECT 1 FROM receipts WHERE voided = 1')).toEqual([])
  const all = [known, { receipt_id: second.id, z: 12 }]
  expect(await orders['db:orders:reopen'](id, 'ada', all)).toMatchObject({ ok: true })
  expect(papers.slice(2)).toMatchObject([
    { kind: 'void', payments: [{ text: 'CARTA' }] },
    { kind: 'void', payments: [{ text: 'CARTA' }] },
  ])
})

test('a void that the printer refuses leaves nothing behind', async () => {
  const { order, pay, orders, row, close } = await openBar()
  written(await pay(order('o1'), 10))
  close('o1')
  const refused = { ok: false, reason: 'rt_refused', code: 'REFUND_DOC_NOT_FOUND' }
  // A refusal is a clear answer, unlike silence. No stored question may remain, or the next
  // attempt would search for a void that doesn't exist.
  expect(await orders['db:orders:reopen']('o1', 'ada', { z: 9 })).toMatchObject(refused)
  expect(row("SELECT 1 FROM settings WHERE key LIKE 'rt.void%'")).toBeUndefined()
})

test('the other family prints sales and closures, and says what it can not do', async () => {
  const { till, order, pay, papers, receipts, orders, close } = await openBar('epson_fp')
  const { receipt_number: number } = written(await pay(order('o1'), 10))
  close('o1')
  expect(
    await receipts['db:receipts:refund']({
      number,
      items: [{ order_item_id: 'o1-1', qty: 1 }],
      method: 'cash',
    }),
  ).toMatchObject({ reason: 'rt_refused', code: 'REFUND_UNSUPPORTED' })
  expect(await orders['db:orders:reopen']('o1', 'ada')).toMatchObject({ code: 'VOID_UNSUPPORTED' })
  // A till that dies as it asks isn't told ever after that nobody knows.
  till.settings.set(unknownVoid(till.db.prepare<{ id: string }>('SELECT id FROM receipts').get()!.id), {})
  expect(await orders['db:orders:reopen']('o1', 'ada')).toMatchObject({ code: 'VOID_UNSUPPORTED' })
  // Closures do work with this protocol, and the report is the only paper besides the sale: the
  // refused refund and voids printed nothing.
  await till.fiscal.italian.zReport()
  expect(papers).toMatchObject([{ kind: 'sale', z: 12, number: 1 }, { kind: 'report' }])
})

test('the simulator signs nothing fiscal, so nothing is taken back on paper either', async () => {
  const { till, order, pay, orders, close, papers } = await openBar()
  // The mode is accepted with spaces and a capital letter. The sale that follows is written as
  // skipped and simulated, with no paper.
  applyItConfig(till, { mode: ' Simulator ' })
  expect(written(await pay(order('o1'), 10))).toMatchObject({
    fiscal_status: 'skipped',
    rt: { simulated: true },
  })
  // The printer is real again when the bill is reopened. What counts is how the receipt was made,
  // so the void goes through without a closure number and without a paper.
  applyItConfig(till, { mode: 'production' })
  close('o1')
  expect(await orders['db:orders:reopen']('o1', 'ada')).toMatchObject({ ok: true })
  expect(papers).toEqual([])
})

test('the settings keep what the screen leaves out, and never show the password', async () => {
  const { till } = await openBar()
  applyItConfig(till, { protocol: 'epson_fp', port: 8080, token: 's3cret' })
  // The second call leaves out protocol and port, which must stay as they were. Its unknown mode
  // ends as production, and the password saved before is kept.
  applyItConfig(till, { mode: 'nonsense', host: null, token: '' })
  // This goes to the screen, so the password appears only as hasToken; its value can be read
  // through the secret store alone.
  expect(itConfigSnapshot(till.settings)).toEqual({
    rtEnabled: true,
    mode: 'production',
    protocol: 'epson_fp',
    host: '',
    port: '8080',
    deviceName: '',
    hasToken: true,
  })
  expect(till.settings.secret('rt.token')).toBe('s3cret')
})

test('the link test names what it tested', async () => {
  const { till, fiscal, k3f } = await openBar()
  expect(await fiscal['rt:test']()).toMatchObject({ ok: true, protocol: 'custom_k3f', simulated: false })
  expect(await till.fiscal.italian.isReady()).toBe(true)
  await k3f.close()
  expect(await till.fiscal.italian.isReady()).toBe(false)
  expect(await fiscal['rt:test']()).toMatchObject({
    ok: false,
    message: expect.stringContaining('connect failed'),
  })
  // With the printer switched off in the settings the test answers from the simulated one, so it
  // succeeds although the connection is closed.
  applyItConfig(till, { rtEnabled: false })
  expect(await fiscal['rt:test']()).toMatchObject({ ok: true, message: 'RT simulé en ligne (STMRT99999999)' })
})

test('the pole shows the newest state of a burst, once, and is given back when the shop rests', async () => {
  const { till, k3f } = await openBar()
  // Each poll moves the till's clock on by 400 ms, so that a delayed update gets its chance to be
  // sent before the display is read.
  const display = async () => {
    await till.clock.advance(400)
    return k3f.device.display
  }
  const seen = () => expect.poll(display)
  // Three pushes in a row, each with only part of the state. They are merged: the last brings the
  // cart but no total, and the 1.20 of the second is still shown. One display command goes out for
  // all three.
  pushPoleDisplay(till, { mode: 'idle', business_name: 'Bar' })
  pushPoleDisplay(till, { mode: 'cart', total: 1.2 })
  pushPoleDisplay(till, { cart: [{ product_name: 'Caffè', qty: 1 }] })
  // Each row is 20 characters wide, the name to the left and the amount to the right, and the
  // accent is dropped from the name.
  await seen().toEqual(['Caffe'.padEnd(20), 'EUR 1.20'.padStart(20)])
  expect(k3f.commands.filter((command) => command.startsWith('7007'))).toHaveLength(1)

  pushPoleDisplay(till, { total: 2.4 })
  await seen().toContain('EUR 2.40'.padStart(20))
  pushPoleDisplay(till, { veille: true })
  await seen().toBeNull()
})

test.each(['custom_k3f', 'epson_fp'] as const)(
  'the till’s Z has what the %s closed: the sale that it was printing, not the next',
  async (protocol) => {
    const { till, order, pay, papers, rows, printer } = await openBar(protocol)
    const { 'closure:do': close } = closureChannels(till)
    written(await pay(order('o1'), 10))
    // The delay keeps the second sale in the printer long enough for the closure to be asked for
    // in the middle of it.
    printer.fault({ delayMs: 30, times: 1 })
    const isPrinting = new Promise<void>((heard) => printer.onChange(heard))
    const printed = pay(order('o2'), 10)
    await isPrinting
    // Both are started without waiting in between, so they queue behind the sale in progress.
    // Awaiting the closure first would hide whether the third sale can slip in before it.
    const [z, next] = [close({ type: 'z' }), pay(order('o3'), 10)]
    expect(await z).toMatchObject({ ok: true, totals: { revenue: 20 } })
    written(await printed)
    written(await next)
    expect(papers.map(({ kind }) => kind)).toEqual(['sale', 'sale', 'report', 'sale'])
    // The till must draw its line where the printer did: o1 and o2 make the 20 of the Z, and o3,
    // printed after the report, waits for the next.
    expect(rows('SELECT order_id FROM receipts WHERE closed_z_id IS NULL')).toEqual([{ order_id: 'o3' }])
  },
)

test('an automatic Z at night has what the printer closed, after midnight too', async () => {
  const { till, order, pay, rows } = await openBar()
  till.clock.advance(new Date(2027, 0, 4, 23).getTime() - till.clock.now())
  written(await pay(order('o1'), 10))
  await till.clock.advance(2 * 3_600_000)
  written(await pay(order('o2'), 10))
  await till.clock.advance(2 * 3_600_000)
  // It is 03:00 on the 5th, and the second sale was made at 01:00. The printer's Z takes
  // everything since its last one, so the Z named after the 4th must hold both sales and leave
  // none open.
  expect(await autoZ(till, '2027-01-04')).toMatchObject({ ok: true, totals: { revenue: 20 } })
  expect(rows('SELECT 1 FROM receipts WHERE closed_z_id IS NULL')).toEqual([])
})

/** The fiscal printer was off overnight. Yesterday took 155 and left it there; this morning brought 165, and has no Z yet. */
async function openMorningAfter() {
  const shop = await openBar()
  const { till, order, pay, receipts, orders, close, run } = shop
  // Expected drawer for the 4th: 100 + 50 + 5 = 155. For the 5th: 150 + 20 - 5 = 165, the 5 being
  // yesterday's second sale voided this morning.
  const openWith = (amount: number) => receipts['db:cash:add']({ type: 'opening', amount })
  await openWith(100)
  written(await pay(order('o1', { unit_price: 50 }), 50))
  written(await pay(order('o2', { unit_price: 5 }), 5))
  await till.clock.advance(24 * 3_600_000)
  await openWith(150)
  written(await pay(order('o3', { unit_price: 20 }), 20))
  close('o2')
  expect(await orders['db:orders:reopen']('o2', 'ada', { z: 12, doc: 2 })).toMatchObject({ ok: true })
  const yesterday = () => autoZ(till, '2027-01-04')
  const today = () => closureChannels(till)['closure:do']({ type: 'z' })
  return {
    ...shop,
    yesterday,
    today,
    drawer: receipts['db:cash:summary'],
    /** The printer has closed the day, and the till dies before it has. */
    async cutShort(z: () => Promise<unknown>) {
      // The trigger makes the last step fail, after the printer's part is over. It has to be
      // dropped before the recovery, which otherwise would meet the same error.
      run(
        "CREATE TRIGGER cut BEFORE UPDATE OF status ON z_closures WHEN NEW.status = 'done' BEGIN SELECT RAISE(ABORT, 'cut'); END",
      )
      await expect(z()).rejects.toThrow('cut')
      run('DROP TRIGGER cut')
      expect(recoverInterruptedZ(till)).toHaveLength(1)
    },
  }
}

test.each([false, true])(
  'yesterday’s late Z takes this morning’s sales, and leaves what is in the drawer to today, whose Z was cut short: %s',
  async (isCutShort) => {
    const { order, pay, yesterday, today, drawer, cutShort } = await openMorningAfter()
    // Revenue covers all that the printer closed, 50 + 5 + 20 - 5 = 70, but the drawer's figures
    // stop at yesterday's 155. This morning's cash of 15 is passed on as next_drawer.
    expect(await yesterday()).toMatchObject({
      totals: { revenue: 70, opening: 100, expected_drawer: 155, next_drawer: 15 },
    })
    expect(drawer()).toMatchObject({ opening: 150, cash_sales: 15, expected: 165 })
    written(await pay(order('o4', { unit_price: 7 }), 7))
    if (isCutShort) await cutShort(today)
    // Today's revenue is only the new 7, since the 15 was already in yesterday's Z. The drawer
    // still counts it: 150 + 15 + 7 = 172. A Z that was cut short and done again must give the
    // same figures.
    expect(await today()).toMatchObject({
      totals: { revenue: 7, cash: 7, from_last_z: 15, expected_drawer: 172 },
    })
    expect(drawer()).toMatchObject({ expected: 0 })
  },
)

test('when yesterday’s late Z is cut short, today’s has all of both days', async () => {
  const { yesterday, today, drawer, cutShort } = await openMorningAfter()
  await cutShort(yesterday)
  // The printer has closed already, so the day isn't closed a second time. The sales stay without
  // a Z and fall to today's.
  expect(await yesterday()).toEqual({ ok: true, skipped: 'already' })
  const { totals } = await today()
  // Both openings are added, 100 + 150 = 250, and with the revenue of 70 the drawer should hold
  // 320. Nothing is passed on between days, so late and next_drawer stay unset.
  expect(totals).toMatchObject({ revenue: 70, opening: 250, voided_total: 5, expected_drawer: 320 })
  expect([totals.late, totals.next_drawer, drawer().expected]).toEqual([undefined, undefined, 0])
})

test('a bar’s night is in the drawer, and on the evening’s list, until its Z is due', async () => {
  const { till, order, pay, receipts } = await openBar()
  // This time moves the end of the business day. A sale at 02:00 on the 5th then still belongs to
  // the 4th, in the list as well as in the drawer.
  till.settings.set('z_auto.time', '03:30')
  written(await pay(order('o1'), 10))
  await till.clock.advance(new Date(2027, 0, 5, 2).getTime() - till.clock.now())
  written(await pay(order('o2'), 10))
  await receipts['db:cash:add']({ type: 'out', amount: 15 })
  const closures = closureChannels(till)
  const listed = (date: string) => receipts['db:receipts:history']({ date }).length
  const today = closures['closure:today']
  expect([today(), listed('2027-01-04'), listed('2027-01-05')]).toEqual(['2027-01-04', 2, 0])
  // Without a type this only shows the figures: the same 20 is still there for the automatic Z
  // further down.
  expect(await closures['closure:do']({})).toMatchObject({ totals: { date: '2027-01-04', revenue: 20 } })
  await till.clock.advance(1.5 * 3_600_000)
  // It is now 03:30 exactly, the time at which the 4th falls due. The 3.5 is the same time in
  // hours. The drawer should hold 20 - 15 = 5.
  const due = dueAutoDay(till.db, till.clock.now(), { enabled: true, time: '03:30' }, 3.5)
  const run = await autoZ(till, due!)
  expect(run).toMatchObject({ totals: { date: '2027-01-04', cash: 20, cash_out: 15, expected_drawer: 5 } })
  expect(today()).toBe('2027-01-05')
})

test('what the printer voids after its Z is in the next one, of whatever day', async () => {
  const { till, order, pay, orders, close } = await openBar()
  till.clock.advance(new Date(2027, 0, 4, 23).getTime() - till.clock.now())
  written(await pay(order('o1'), 10))
  close('o1')
  await autoZ(till, '2027-01-04')
  written(await pay(order('o2'), 10))
  await till.clock.advance(2 * 3_600_000)
  expect(await orders['db:orders:reopen']('o1', 'ada', { z: 12, doc: 1 })).toMatchObject({ ok: true })
  const { 'closure:do': closeDay } = closureChannels(till)
  // The next Z has the second sale of 10 and the void of the first, -10, so its revenue is 0. Only
  // the sale counts as a ticket. The void belongs here although its sale was in the Z before.
  expect(await closeDay({ type: 'z', date: '2027-01-04' })).toMatchObject({
    totals: { revenue: 0, tickets: 1 },
  })
})

test('the first sale after a day off is no reason to close that day', async () => {
  const { till, order, pay } = await openBar()
  const due = () => dueAutoDay(till.db, till.clock.now(), { enabled: true, time: '23:59' }, 0)
  written(await pay(order('o1'), 10))
  // The day before the first sale had none, so nothing is due. A day later the 4th has a sale and
  // no Z, and it is the 4th that is named.
  expect(due()).toBeNull()
  await till.clock.advance(24 * 3_600_000)
  expect(due()).toBe('2027-01-04')
})

test('a bill that a credit note covers ends with a document, though a dish came off after one guest had paid', async () => {
  const { counter, papers, pay, row } = await openBar()
  const note = {
    product_id: null,
    product_name: 'Credit note',
    credit_note: '777777',
    unit_price: -9.6,
    vat_rate: 0,
  }
  // The bill is 2 x 10 + 4 - 9.60 = 14.40, so one of three equal shares is 4.80.
  counter.order('o1', [{ qty: 2, vat_rate: 10 }, { unit_price: 4, vat_rate: 22 }, note])
  const split_lines = [{ order_item_id: 'o1-1', product_name: 'Pizza', unit_price: 4.8, vat_rate: 10 }]
  written(await pay('o1', 4.8, { split_mode: 'equal', split_people: 3, split_paid_slices: 1, split_lines }))
  // With one pizza less the bill is 10 + 4 - 9.60 = 4.40, below the 4.80 already paid. What is
  // left must be taken as nothing and not as a negative sum, so the closing document comes to 0
  // and the order can end.
  await counter.orders['db:order-items:update']('o1-1', { qty: 1 })
  written(await pay('o1', 0, { payments: [] }))
  expect(papers.map(({ totalCents }) => totalCents)).toEqual([480, 0])
  expect(row('SELECT status FROM orders')).toEqual({ status: 'closed' })
})
