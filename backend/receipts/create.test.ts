/*
 * Checks the way from a payment to a written receipt: what is refused, what a device or the back
 * office adds, and which rows come out of it. Each test opens a counter of its own, places orders
 * and pays them, sometimes with fiscal devices or a cloud made for the case. An accepted answer is
 * compared with the database, and a refused one with the absence of rows and used numbers.
 * Refusals that concern the order or the payment come as answers with a reason, not as exceptions,
 * so the tests compare them as values.
 */
import { accepted, testCloud } from '@zoltpos/cloud-sync/line/testing'
import { updateOrder } from '@zoltpos/pos-services/orders/update'
import { noFiscalDevices } from '@zoltpos/till/fiscal'
import { expect, test, vi } from 'vitest'
import { receiptDocument } from './documents'
import { openCounter, written } from './testing'

/**
 * Queries that several tests share: the first shows whether a receipt was written, the second what
 * the integrity log says.
 */
const count = {
  receipts: 'SELECT COUNT(*) AS n FROM receipts',
  log: 'SELECT kind, details FROM integrity_log',
}

test('a paid order becomes a numbered receipt with everything that belongs to it', async () => {
  const { till, order, pay, row, rows, run } = openCounter()
  run("INSERT OR REPLACE INTO feature_flags (key, enabled) VALUES ('module.loyalty', 1)")
  order('o1', [{ qty: 2 }], { customer_id: 'cem' })
  // The 999 in cash and the method sent along contradict the payment lines. The lines win, as the
  // row below shows.
  const answer = written(
    await pay('o1', 20, {
      amount_cash: 999,
      payment_method: 'card',
      payments: [
        { media: 'contanti', amount: 12 },
        { media: 'meal_voucher', amount: 8, qty: 1 },
        { media: 'cash', amount: 8, is_change: true },
      ],
      vat_breakdown: { 12: { base: 17.86, vat: 2.14 } },
      lottery_code: ' ABC ',
    }),
  )
  expect(answer).toMatchObject({ receipt_number: 1, fiscal_status: 'skipped', fdm: null, rt: null })
  // 12 in cash for the bill and 8 that went back as change make the 20 that was handed over. Cash
  // and meal vouchers together are a mixed payment, and the blanks around the lottery code are
  // gone.
  expect(row('SELECT * FROM receipts')).toMatchObject({
    id: answer.id,
    receipt_year: 2027,
    payment_method: 'mixed',
    amount_cash: 20,
    amount_card: 0,
    amount_change: 8,
    total: 20,
    vat_breakdown: '{"12":{"base":17.86,"vat":2.14}}',
    lottery_code: 'ABC',
    fiscal_footer: null,
    cloud_status: 'disabled',
    created_at: '2027-01-04 09:00:00',
    loyalty_earned: 20,
  })
  // The Italian word for cash is stored under the same name as the English one, so later sums find
  // both. The change keeps a line of its own.
  expect(rows('SELECT media, amount, is_change, qty FROM receipt_payments ORDER BY rowid')).toEqual([
    { media: 'cash', amount: 12, is_change: 0, qty: null },
    { media: 'meal_voucher', amount: 8, is_change: 0, qty: 1 },
    { media: 'cash', amount: 8, is_change: 1, qty: null },
  ])
  // What was taken from the stock is noted on the order by product, which lets the goods be
  // counted once however many receipts the order gets.
  expect(row('SELECT paid_amount, inventory_applied_lines AS taken FROM orders')).toEqual({
    paid_amount: 20,
    taken: '{"pizza":2}',
  })
  expect(row("SELECT qty FROM inventory WHERE product_id = 'pizza'")).toEqual({ qty: 48 })
  // 20 points were there and the sale of 20 earns another 20.
  expect(row("SELECT loyalty_points FROM customers WHERE id = 'cem'")).toEqual({ loyalty_points: 40 })
  expect(row('SELECT seq, receipt_id FROM integrity_receipts')).toEqual({ seq: 1, receipt_id: answer.id })
  expect(row('SELECT doc_type, status, id FROM fiscal_documents')).toMatchObject({
    id: answer.fiscal_document_id,
    doc_type: 'commercial_doc',
  })
  expect(till.settings.get('receipt_counter')).toBe('1')
  // The points are logged before the receipt that earned them.
  expect(rows('SELECT action FROM activity_log ORDER BY rowid')).toEqual([
    { action: 'loyalty.earn' },
    { action: 'receipt.create' },
  ])
})

test('numbers follow one another and start again with the year', async () => {
  const { till, order, pay, receipts } = openCounter()
  // Asking for the next number doesn't use it up: the first sale still gets 1.
  expect(receipts['db:receipts:next-number']()).toEqual({ number: 1, year: 2027 })
  const numbers = []
  for (const id of ['o1', 'o2']) numbers.push(written(await pay(order(id), 10)).receipt_number)
  // 365 days on from 4 January 2027 it is 4 January 2028, so the count begins again at 1.
  await till.clock.advance(365 * 24 * 3_600_000)
  numbers.push(written(await pay(order('o3'), 10)).receipt_number)
  expect(numbers).toEqual([1, 2, 1])
})

// A row holds the name of the case, what it changes in an otherwise good sale, and the refusal it
// must bring.
test.each([
  ['no such order', { order_id: 'nobody' }, { reason: 'order_not_found' }],
  ['no order at all', { order_id: '' }, { reason: 'order_not_found' }],
  ['no payment', { payments: [] }, { reason: 'invalid_payments', message: 'no_lines' }],
  [
    'a nameless other medium',
    { payments: [{ media: 'shells', amount: 10 }] },
    { reason: 'invalid_payments', message: 'label_required' },
  ],
])('%s: refused before a device is asked, and no number is used up', async (_, sale, refusal) => {
  // The spy has to stay uncalled. A device that had signed would hold a sale for which there is no
  // receipt.
  const signSale = vi.fn()
  const fiscal = { ...noFiscalDevices, belgian: { ...noFiscalDevices.belgian, signSale } }
  const { order, pay, row, receipts } = openCounter({ fiscal })
  order('o1')
  expect(await pay('o1', 10, sale)).toEqual({ ok: false, ...refusal })
  expect(signSale).not.toHaveBeenCalled()
  expect(row(count.receipts)).toEqual({ n: 0 })
  expect(receipts['db:receipts:next-number']().number).toBe(1)
})

test('an order paid on another till, and a cashier who is off duty, are refused', async () => {
  const { till, order, pay, run, row } = openCounter()
  // The order is open in this till's own table; only the note from the other till says that it is
  // closed.
  run("INSERT INTO peer_closed_orders (order_id, status) VALUES ('o1', 'closed')")
  expect(await pay(order('o1'), 10)).toEqual({ ok: false, reason: 'paid_elsewhere' })
  // Both settings count together: clocking in is required, and this cashier is one of those it
  // applies to. Nothing says that she has clocked in.
  till.settings.set('cloud.zolttydle.require_clock', '1')
  till.settings.set('cloud.zolttydle.linked_staff', ['ada'])
  expect(await pay(order('o2'), 10, { clock_staff_id: 'ada' })).toEqual({
    ok: false,
    reason: 'not_clocked_in',
  })
  expect(row(count.receipts)).toEqual({ n: 0 })
})

test('takeaway that is paid in advance stays in the queue until it is handed over', async () => {
  const { till, order, pay, row } = openCounter()
  order('named', [{ qty: 2 }], { type: 'takeaway', customer_name: 'Rossi' })
  order('switched', [{ qty: 2 }], { type: 'takeaway' })
  written(await pay('named', 20))
  written(await pay('switched', 20))
  const statusOf = (id: string) => row(`SELECT status FROM orders WHERE id = '${id}'`)?.status
  // Both orders are paid in full. The one with a customer's name stays open, as somebody will come
  // for it, while the one without is closed by the payment.
  expect([statusOf('named'), statusOf('switched')]).toEqual(['open', 'closed'])
  // Nor does the register end it, which only knows that it is paid.
  expect(await updateOrder(till, 'named', { status: 'closed' })).toMatchObject({ reason: 'to_be_made' })
  // Ready is the step between: after it the same request to close, refused just before, goes
  // through.
  await updateOrder(till, 'named', { status: 'ready' })
  expect(await updateOrder(till, 'named', { status: 'closed' })).toEqual({ ok: true })
})

test('money that misses the total by a few cents was taken, and is recorded as it is', async () => {
  const { order, pay, row } = openCounter()
  written(await pay(order('o1'), 10, { payments: [{ media: 'card', amount: 9.5 }] }))
  // The total stays at 10 and the card at 9.50. Raising the payment to the total would record
  // money that nobody received.
  expect(row('SELECT total, amount_card FROM receipts')).toEqual({ total: 10, amount_card: 9.5 })
})

test('an answer that got lost is given again, not a second receipt', async () => {
  const { order, pay, row } = openCounter()
  order('o1', [{ qty: 2 }])
  const again = { payment_id: 'dialog-1' }
  // Both requests start before either has an answer, so looking for a finished receipt wouldn't be
  // enough to keep them apart.
  const [first, second] = await Promise.all([pay('o1', 20, again), pay('o1', 20, again)])
  expect(second).toEqual(first)
  expect(await pay('o1', 20, again)).toEqual(first)
  // Another payment id is a new attempt to pay, and the order owes nothing any more.
  expect(await pay('o1', 20, { payment_id: 'dialog-2' })).toEqual({
    ok: false,
    reason: 'already_paid',
    message: 'déjà encaissé, ticket 1',
  })
  expect(row(count.receipts)).toEqual({ n: 1 })
})

test('an order sold without the promotions of the day owes all of it, and its ticket names none', async () => {
  const { order, pay, run, receipts } = openCounter()
  // With this promotion the bill would be 10 and the first payment would settle it.
  run("INSERT INTO promotions (id, name, type, value) VALUES ('p', 'Happy hour', 'percent', 50)")
  order('o1', [{ qty: 2 }])
  // A promotion total of 0 says that none was given, so 10 of the 20 are still owed and a second
  // receipt follows.
  written(await pay('o1', 10, { promo_total: 0 }))
  const rest = written(await pay('o1', 10, { promo_total: 0 }))
  expect(rest.receipt_number).toBe(2)
  expect(JSON.stringify(await receipts['db:receipts:paper'](rest.id))).not.toContain('Happy hour')
  expect(await pay('o1', 5, { promo_total: 0 })).toMatchObject({ reason: 'already_paid' })
})

test('equal parts of a bill are told apart, the same part asked twice is not', async () => {
  const { order, pay, row, rows } = openCounter()
  order('o1', [{ qty: 3 }])
  // Each part is 10 of 30 and has its own payment id and slice number.
  const part = (slice: number) =>
    pay('o1', 10, {
      payment_id: `dialog-${slice}`,
      split_mode: 'equal',
      split_people: 3,
      split_paid_slices: slice,
      split_lines: [{ order_item_id: 'o1-1', product_id: 'pizza', product_name: 'Pizza', unit_price: 10 }],
    })
  const first = written(await part(1))
  // Asking for part 1 again brings back its receipt. Without that, a lost answer would be paid as
  // the next part.
  expect(written(await part(1)).id).toBe(first.id)
  written(await part(2))
  written(await part(3))
  expect(rows('SELECT receipt_number, split_mode FROM receipts')).toHaveLength(3)
  expect(row('SELECT paid_amount, split_people, split_paid_slices FROM orders')).toEqual({
    paid_amount: 30,
    split_people: 3,
    split_paid_slices: 3,
  })
  // Three receipts name the pizza, but the stock falls by the 3 that were ordered, from 50 to 47.
  expect(row("SELECT qty FROM inventory WHERE product_id = 'pizza'")).toEqual({ qty: 47 })
})

test('one window takes a part of the bill while another takes all of it: nothing is paid twice', async () => {
  const { order, pay, run } = openCounter()
  run("INSERT OR REPLACE INTO settings (key, value) VALUES ('cash_rounding', '0.05')")
  order('o1', [{ qty: 3, unit_price: 9.99 }])
  written(await pay('o1', 9.99, { split_people: 3, split_paid_slices: 1 }))
  // The whole is 3 times 9.99, which is 29.97. One part is paid, so 19.98 is due, and the answer
  // names both sums.
  expect(await pay('o1', 29.97)).toMatchObject({ reason: 'paid_in_part', asked: 29.97, due: 19.98 })
  // Rounded to 5 cents, 19.98 becomes 20, and the rest is taken at that sum.
  written(await pay('o1', 20))
})

test('a dish taken off at another window, after this one had read the bill, isn’t paid', async () => {
  const { order, pay, run, row } = openCounter()
  order('o1', [{}, {}])
  const { revision: order_revision } = row<{ revision: number }>('SELECT revision FROM orders')!
  run("DELETE FROM order_items WHERE id = 'o1-2'")
  // The window asks for the 20 it had on its screen and sends the revision it had read, so the
  // refusal can say that the order changed.
  expect(await pay('o1', 20, { order_revision })).toEqual({ ok: false, reason: 'order_changed' })
  // The same old revision passes when the sum is right: 10 for the dish that is left.
  written(await pay('o1', 10, { order_revision }))
})

test('a bill that a credit note covers wasn’t paid in cash', async () => {
  const { order, pay, row } = openCounter()
  order('o1', [
    {},
    {
      product_id: null,
      product_name: 'BON À AVOIR 123456',
      credit_note: '123456',
      unit_price: -10,
      vat_rate: 0,
    },
  ])
  // The credit of 10 takes up the whole bill. With nothing owed, an empty list of payments is
  // accepted, which for a bill of 10 is refused as `no_lines`.
  written(await pay('o1', 0, { payments: [] }))
  expect(row('SELECT payment_method, amount_cash FROM receipts')).toEqual({
    payment_method: 'voucher',
    amount_cash: 0,
  })
})

/**
 * Makes devices that answer each sale with the given values, null meaning that the device adds
 * nothing. The casts allow an answer with only the fields that a test needs.
 */
const signed = (fdm: object | null, rt: object | null = null) => ({
  ...noFiscalDevices,
  belgian: { ...noFiscalDevices.belgian, signSale: async () => fdm as never },
  italian: { ...noFiscalDevices.italian, signSale: async () => rt as never },
})

test('a training sale takes no number and leaves stock, chain and loyalty alone', async () => {
  const { order, pay, row, receipts } = openCounter({
    fiscal: signed({ footer: ['TRAINING'], qr: null, training: true }),
  })
  // One shirt of eleven is in the cart.
  const shirt = { product_id: 'shirt', variant_id: 'shirt-l', variant_stock_taken: 1, unit_price: 0 }
  // The order also holds 5 of a gift card, so the test can see what becomes of money set aside for
  // a sale that doesn't count.
  order('o1', [{}, shirt], {
    customer_id: 'cem',
    gift_holds: '[{"hold_id":"hold-0001","code":"AV1","amount":5}]',
  })
  // 0 marks a receipt outside the numbering, and the next real sale still gets 1.
  expect(written(await pay('o1', 10))).toMatchObject({ receipt_number: 0, fiscal_status: 'skipped' })
  expect(row('SELECT training, cloud_status, fiscal_footer FROM receipts')).toEqual({
    training: 1,
    cloud_status: 'disabled',
    fiscal_footer: '["TRAINING"]',
  })
  // The hold is given up, not spent, so the card keeps its 5.
  expect(row('SELECT op, hold_id FROM giftcard_hold_outbox')).toEqual({ op: 'release', hold_id: 'hold-0001' })
  expect(row("SELECT qty FROM inventory WHERE product_id = 'pizza'")).toEqual({ qty: 50 })
  // The shirt that the cart had taken is back in stock.
  expect(row("SELECT stock_qty FROM product_variants WHERE id = 'shirt-l'")).toEqual({ stock_qty: 11 })
  expect(row('SELECT COUNT(*) AS n FROM integrity_receipts')).toEqual({ n: 0 })
  expect(row("SELECT loyalty_points FROM customers WHERE id = 'cem'")).toEqual({ loyalty_points: 20 })
  expect(receipts['db:receipts:next-number']().number).toBe(1)
})

test('what the printer signed stands on the receipt; a refusal leaves nothing', async () => {
  const printer = signed(null, { fiscalReceiptNumber: 34, zRepNumber: 12, serial: 'ABC' })
  const { order, pay, row, till } = openCounter({ fiscal: printer })
  expect(written(await pay(order('o1'), 10))).toMatchObject({
    fiscal_status: 'success',
    rt: { serial: 'ABC' },
  })
  // The footer is made from the number and the serial that the printer gave. It gave no date, so
  // the till's own is noted and marked as local.
  expect(row('SELECT fiscal_footer, rt_ref FROM receipts')).toEqual({
    fiscal_footer: '["RT Doc. n° 34","Matricola ABC"]',
    rt_ref: '{"z":12,"doc":34,"serial":"ABC","date":"2027-01-04","date_src":"local"}',
  })
  // Serial, Z number and document number together name the document: ABC, 12 and 34.
  expect(row('SELECT external_id FROM fiscal_documents')).toEqual({ external_id: 'ABC/12-34' })

  // Exchanged on the open till, so the second sale meets a printer that has run out of paper.
  till.fiscal.italian.signSale = async () => {
    throw Object.assign(new Error('carta esaurita'), { code: 'PAPER_OUT', retryable: true })
  }
  // The code and the hint that a retry may help pass from the error to the answer. The cashier
  // needs them to know what to do next.
  expect(await pay(order('o2'), 10)).toEqual({
    ok: false,
    fiscal_error: true,
    reason: 'rt_refused',
    message: 'carta esaurita',
    code: 'PAPER_OUT',
    retryable: true,
  })
  expect(row(count.receipts)).toEqual({ n: 1 })
})

test('a step that only accompanies the receipt never costs it', async () => {
  const { order, pay, run, row, rows, till } = openCounter()
  written(await pay(order('o1'), 10))
  run('DROP TABLE integrity_receipts')
  // A view under the name of the table can still be read but takes no insert, so only the writing
  // of the chain fails.
  run('CREATE VIEW integrity_receipts AS SELECT 1 AS receipt_id')
  run("UPDATE merchant_tax_profile SET country = 'FR'")
  expect(written(await pay(order('o2'), 10))).toMatchObject({ receipt_number: 2, fiscal_status: 'failed' })
  // The counter of the chain stays at 1. Had it moved on without its entry, the chain would have a
  // gap.
  expect(row('SELECT seq FROM integrity_chain_state')).toEqual({ seq: 1 })
  expect(rows(count.log).at(-1)).toMatchObject({ kind: 'chain_write_failed' })
  expect(till.log.lines.join()).toContain('[fiscal] fiscalize failed unexpectedly')
})

test('the back office gets the receipt at once, and a silent one holds the till up for a second in all', async () => {
  const cloud = testCloud(() => accepted({ ok: true, token: 't', url: 'https://r/1' }))
  const { order, pay, row, till } = openCounter({ cloud })
  written(await pay(order('o1'), 10, { coupon_code: 'TEN' }))
  expect(row('SELECT cloud_status, cloud_url FROM receipts')).toEqual({
    cloud_status: 'uploaded',
    cloud_url: 'https://r/1',
  })
  const upload = cloud.asked.find((ask) => ask.path === '/api/pos/receipts/upload')?.body
  expect(upload).toMatchObject({ receipt_number: 1, coupon_code: 'TEN', integrity: { v: 1 }, voided: false })
  // The first upload goes without the PDF, so the sale needn't wait for it to be made; it follows
  // in a later request.
  expect(upload).not.toHaveProperty('pdf_base64')
  // The first PDF loads its writer, which takes a busy machine a while.
  await vi.waitFor(() => expect(cloud.asked.at(-1)?.body).toHaveProperty('pdf_base64'), 10_000)

  // Neither the price list nor the upload is answered.
  cloud.reply = () => new Promise(() => {})
  await till.clock.advance(61_000)
  let answered = false
  // The flag shows whether the sale has been answered without waiting for it, which would stop the
  // test for good while the clock stands still.
  const answer = pay(order('o2'), 10).finally(() => {
    answered = true
  })
  await till.clock.advance(900)
  expect(answered).toBe(false)
  // 900 and 100 make the full second. The steps of 0 let the work that hangs on the timer run to
  // its end.
  for (const ms of [100, 0, 0]) await till.clock.advance(ms)
  expect(answered).toBe(true)
  expect(written(await answer).receipt_number).toBe(2)

  // The next customers don't wait for it, until it answers in time again.
  const begun = till.clock.now()
  const next = pay(order('o3'), 10)
  await till.clock.advance(0)
  expect([written(await next).receipt_number, till.clock.now() - begun]).toEqual([3, 0])
  cloud.reply = () => accepted({ ok: true, token: 't', url: 'https://r/4' })
  await pay(order('o4'), 10)
  await pay(order('o5'), 10)
  // Only the second sale after the back office answers again is looked at; that one is uploaded in
  // time as before.
  expect(row("SELECT cloud_status FROM receipts WHERE order_id = 'o5'")).toEqual({ cloud_status: 'uploaded' })
})

test('an address from the back office that runs a script is neither kept nor shown', async () => {
  const cloud = testCloud(() => accepted({ ok: true, token: 't', url: 'javascript:alert(1)' }))
  const { order, pay, row, run, till } = openCounter({ cloud })
  const { id } = written(await pay(order('o1'), 10))
  // The upload was accepted, but its address wasn't, so the receipt goes on waiting as if nothing
  // had come back.
  expect(row('SELECT cloud_status, cloud_url FROM receipts')).toEqual({
    cloud_status: 'pending',
    cloud_url: null,
  })
  // Puts the address into the row directly, past the check on arrival, to see that reading it
  // checks again.
  run("UPDATE receipts SET cloud_status = 'uploaded', cloud_url = 'javascript:alert(1)'")
  // With the stored link turned down, the receipt is offered from the till itself, and no local
  // server is running here.
  await expect(receiptDocument(till, id)).rejects.toThrow('Server locale non attivo')
})

test('a sale waits for the back office also while the token of the till can not be opened', async () => {
  const { order, pay, row, till } = openCounter()
  till.settings.set('pos_token', 'enc:v1:c2VhbGVkIGVsc2V3aGVyZQ==')
  await pay(order('o1'), 10)
  // Pending, not disabled: a token is there even if it can't be read now, and a receipt marked as
  // disabled wouldn't be waiting for the back office.
  expect(row('SELECT cloud_status FROM receipts')).toEqual({ cloud_status: 'pending' })
})
