/*
 * Checks what can happen to a receipt after the sale, and what the drawer, the invoices, the lists
 * and the PDFs make of it. Each test opens a counter of its own, so nothing carries over between
 * them. The usual path is to place an order, pay it, take the id from the written answer, call a
 * channel with it, and then compare both the answer and the rows in the database. An order line
 * costs 10 unless it says otherwise, which the sums rely on. Days pass by moving the till's clock.
 */
import { accepted, testCloud } from '@zoltpos/cloud-sync/line/testing'
import { utcStamp } from '@zoltpos/pos-core/time'
import { readPdf } from '@zoltpos/receipt/testing'
import { handClock } from '@zoltpos/runtime/clock'
import { receiptPdf } from '@zoltpos/sale-flow/receipt-pdf'
import { noFiscalDevices } from '@zoltpos/till/fiscal'
import { expect, test, vi } from 'vitest'
import { closureChannels } from '../closures/channels'
import { openCounter, written } from './testing'

test('voiding the only receipt of an order puts everything back; voiding one of two keeps the goods sold', async () => {
  const { order, pay, receipts, row, run } = openCounter()
  run("INSERT OR REPLACE INTO feature_flags (key, enabled) VALUES ('module.loyalty', 1)")
  order('o1', [{ qty: 2 }], { customer_id: 'cem' })
  // The slice number tells the two payments of 10 apart; they are otherwise the same request.
  const part = (slice: number) => pay('o1', 10, { split_paid_slices: slice })
  const [first, second] = [written(await part(1)), written(await part(2))]
  const now = () =>
    row(`SELECT paid_amount AS paid, (SELECT qty FROM inventory WHERE product_id = 'pizza') AS stock,
           (SELECT loyalty_points FROM customers WHERE id = 'cem') AS points FROM orders`)
  // Two pizzas for 20 take the stock from 50 to 48 and the points from 20 to 40. The first void
  // gives back 10 in money and 10 points but no goods, because a receipt still stands on the
  // order. Only the second brings the stock back to 50.
  expect(now()).toEqual({ paid: 20, stock: 48, points: 40 })
  expect(receipts['db:receipts:void'](first.id, 'wrong table', 'ada')).toEqual({ ok: true })
  expect(now()).toEqual({ paid: 10, stock: 48, points: 30 })
  // A second void must be refused, or the money and the points would be taken back twice.
  expect(receipts['db:receipts:void'](first.id)).toEqual({ ok: false, reason: 'already voided' })
  expect(receipts['db:receipts:void'](second.id)).toEqual({ ok: true })
  expect(now()).toEqual({ paid: 0, stock: 50, points: 20 })
  expect(receipts['db:receipts:void']('nobody')).toEqual({ ok: false, reason: 'receipt not found' })
})

test('an add-on stands under its own dish, on the bill and on the receipt', async () => {
  const { order, pay, receipts } = openCounter()
  // Without a product the lines are told apart by name alone, which is what the paper is searched
  // for below.
  const sold = { product_id: null, unit_price: 5 }
  order('o1', [
    { ...sold, product_name: 'Pasta' },
    { ...sold, product_name: 'Soup' },
    { ...sold, product_name: '+ Egg', parent_item_id: 'o1-1' },
  ])
  const { id } = written(await pay('o1', 15))
  const paper = JSON.stringify(await receipts['db:receipts:paper'](id))
  // The egg was entered last but names the first line as its parent, so it moves up in front of
  // the soup.
  expect(paper.match(/Pasta|Soup|Egg/g)).toEqual(['Pasta', 'Egg', 'Soup'])
})

test('a receipt that a fiscal device has is not voided in the books alone', async () => {
  const { order, pay, receipts, run, till } = openCounter()
  const { id } = written(await pay(order('o1'), 10))
  // This row is what ties the receipt to the device. The sale itself was made without one, so the
  // event is put in by hand.
  run(
    `INSERT INTO fdm_events (id, operation, event_label, pos_ticket_no, pos_id, terminal_id, pos_date_time,
       booking_date, booking_period_id, employee_id, fdm_id, fdm_date_time, event_counter, total_counter, input,
       result, receipt_id)
     VALUES ('e1', 'SALE', 'N', 1, 'P', 'T', '', '', '', '', 'F', '', 1, 1, '{}', '{}', ?)`,
    id,
  )
  expect(receipts['db:receipts:void'](id)).toMatchObject({ fiscal_error: true, code: 'FDM_USE_REFUND' })
  // The event from above is still there, so the changed answer shows that the rule for the RT
  // printer is looked at before the one for the FDM.
  till.settings.set('rt.enabled', '1')
  expect(receipts['db:receipts:void'](id)).toMatchObject({ reason: 'rt_requires_annullo' })
})

test('a payment is corrected to another medium, never to another amount', async () => {
  // The device answers null here, and the correction is written all the same.
  const signPaymentCorrection = vi.fn(async (_: unknown) => null)
  const belgian = { ...noFiscalDevices.belgian, signPaymentCorrection }
  const { order, pay, receipts, row, rows } = openCounter({ fiscal: { ...noFiscalDevices, belgian } })
  // The guest hands over 50 for a bill of 20: one line holds the 20 that stays, the other the 30
  // that goes back.
  const payments = [
    { media: 'cash', amount: 20 },
    { media: 'cash', amount: 30, is_change: true },
  ]
  const { id: receiptId } = written(await pay(order('o1', [{ qty: 2 }]), 20, { payments }))
  const correct = (lines: { media: string; amount: number }[]) =>
    receipts['db:receipts:correct-payment']({ receiptId, payments: lines, staffId: 'ada' })

  // A single cent of difference is enough for a refusal.
  expect(await correct([{ media: 'card', amount: 19.99 }])).toEqual({ ok: false, reason: 'amount_mismatch' })
  // The 30 of change doesn't count in the comparison, so 20 in cash is what the receipt already
  // says.
  expect(await correct([{ media: 'cash', amount: 20 }])).toEqual({ ok: false, reason: 'no_change' })
  expect(await correct([{ media: 'card', amount: 20 }])).toMatchObject({ ok: true })
  // Three corrections were asked for and one was signed: the two refusals never reached the
  // device.
  expect(signPaymentCorrection).toHaveBeenCalledTimes(1)
  expect(signPaymentCorrection.mock.calls[0]![0]).toMatchObject({
    before: [{ media: 'cash', amount: 20 }],
    after: [{ media: 'card', amount: 20 }],
  })
  // The line for the change goes together with the cash it belonged to.
  expect(rows('SELECT media, amount, is_change FROM receipt_payments')).toEqual([
    { media: 'card', amount: 20, is_change: 0 },
  ])
  // The sums on the receipt itself have to follow the payment lines, or the two would tell
  // different stories.
  expect(row('SELECT payment_method, amount_cash, amount_card, amount_change FROM receipts')).toEqual({
    payment_method: 'card',
    amount_cash: 0,
    amount_card: 20,
    amount_change: 0,
  })
  // The comparison is with the corrected payment, no longer with the one of the sale.
  expect(await correct([{ media: 'card', amount: 20 }])).toEqual({ ok: false, reason: 'no_change' })
})

test('a receipt of an early release, which has only sums, names what it was paid with before', async () => {
  const { order, pay, receipts, run, row } = openCounter()
  const { id: receiptId } = written(await pay(order('o1'), 10))
  // What remains are the method and the amounts on the receipt row, from which the earlier payment
  // has to be worked out.
  run('DELETE FROM receipt_payments')
  const correct = (media: string) =>
    receipts['db:receipts:correct-payment']({ receiptId, payments: [{ media, amount: 10 }] })
  // This refusal is the proof that 10 in cash was read from the sums; with no known payment, cash
  // would have passed as a change.
  expect(await correct('cash')).toEqual({ ok: false, reason: 'no_change' })
  expect(await correct('card')).toMatchObject({ ok: true })
  expect(row('SELECT before_json FROM receipt_payment_corrections')?.before_json).toContain('"cash"')
})

test('a correction that was signed but not written is written when it is asked again', async () => {
  const signPaymentCorrection = vi.fn(async () => ({ footer: [], qr: null }))
  const belgian = { ...noFiscalDevices.belgian, signPaymentCorrection }
  const { order, pay, receipts, run, rows, till } = openCounter({ fiscal: { ...noFiscalDevices, belgian } })
  const { id: receiptId } = written(await pay(order('o1'), 10))
  till.settings.set('fdm.sce_enabled', '1')
  const correct = () =>
    receipts['db:receipts:correct-payment']({ receiptId, payments: [{ media: 'card', amount: 10 }] })
  // The trigger lets the signing succeed and then makes the write fail, which is the gap between
  // the two that matters here.
  run("CREATE TRIGGER full BEFORE INSERT ON receipt_payments BEGIN SELECT RAISE(ABORT, 'disk full'); END")
  await expect(correct()).rejects.toThrow('disk full')
  run('DROP TRIGGER full')
  expect(await correct()).toMatchObject({ ok: true })
  // Two attempts, one signature: the second attempt takes up the first one's, so the device
  // doesn't record the same correction twice.
  expect(signPaymentCorrection).toHaveBeenCalledTimes(1)
  expect(rows('SELECT media FROM receipt_payments')).toEqual([{ media: 'card' }])
})

test('the drawer should hold what was put in, less what was taken out, and the cash that was taken', async () => {
  const { order, pay, receipts, till, rows } = openCounter()
  // The cast lets the loop at the end try a type that the compiler would turn down.
  const add = (type: string, amount: number) =>
    receipts['db:cash:add']({ type: type as 'in', amount, staffId: 'ada' })
  await pay(order('o1'), 10, {
    payments: [
      { media: 'cash', amount: 10 },
      { media: 'cash', amount: 40, is_change: true },
    ],
  })
  expect(await add('opening', 150)).toEqual({ ok: true })
  expect(await add('out', -50)).toEqual({ ok: true })
  // From here on movements are for training. The 7 put in next appears in the list, marked as
  // such, but not in the sums.
  till.settings.set('fdm.training', '1')
  expect(await add('in', 7)).toEqual({ ok: true })
  // 150 at the opening, less 50 taken out, plus 10 from the sale make 110. The 40 of change isn't
  // counted, and the -50 that was entered is kept as 50 under its type.
  expect(receipts['db:cash:summary']()).toMatchObject({
    date: '2027-01-04',
    opening: 150,
    cash_in: 0,
    cash_out: 50,
    cash_sales: 10,
    expected: 110,
    movements: [
      { type: 'in', training: 1 },
      { type: 'out', amount: 50, staff_name: 'Ada' },
      { type: 'opening' },
    ],
  })
  // Three movements stand in the list but two messages wait, so training isn't reported.
  expect(rows('SELECT id FROM cancellation_outbox')).toHaveLength(2)

  // An amount below half a cent is refused like one that is no number. The upper limit itself is
  // allowed: 1,000,000 passes and one cent more doesn't.
  for (const [type, amount, reason] of [
    ['gift', 5, 'invalid'],
    ['in', 0.004, 'invalid'],
    ['in', Number.NaN, 'invalid'],
    ['in', 1_000_000.01, 'amount_too_large'],
  ] as const) {
    expect(await add(type, amount)).toEqual({ ok: false, reason })
  }
  expect(await add('in', 1_000_000)).toEqual({ ok: true })
})

test('half an hour after midnight the drawer holds what the X report says, and after the Z nothing is open', async () => {
  const { order, pay, receipts, till } = openCounter({ clock: handClock(new Date(2027, 0, 4, 23).getTime()) })
  const { 'closure:do': close } = closureChannels(till)
  await receipts['db:cash:add']({ type: 'opening', amount: 150 })
  written(await pay(order('o1'), 10))
  // From 23:00 this leads to 00:30 on the next day, so the two sales fall on different dates but
  // in the same open period.
  await till.clock.advance(90 * 60_000)
  written(await pay(order('o2'), 10))
  // 150 at the opening and two sales of 10 make 170. The X only reads: the summary after it still
  // has everything, until the Z ends the period.
  expect((await close({ type: 'x' })).totals.expected_drawer).toBe(170)
  expect(receipts['db:cash:summary']()).toMatchObject({ expected: 170, movements: [{ amount: 150 }] })
  await close({ type: 'z' })
  expect(receipts['db:cash:summary']()).toMatchObject({ expected: 0, movements: [] })
})

test('at a terminal, whose Z the main till makes, the drawer is counted from one day to the next', async () => {
  // A terminal has no Z of its own to start the count afresh, so the date has to do it.
  const belgian = { ...noFiscalDevices.belgian, isTerminal: () => true }
  const { order, pay, receipts, till } = openCounter({ fiscal: { ...noFiscalDevices, belgian } })
  await receipts['db:cash:add']({ type: 'opening', amount: 150 })
  const { id } = written(await pay(order('o1'), 10))
  expect(receipts['db:cash:summary']()).toMatchObject({ expected: 160 })
  await till.clock.advance(24 * 60 * 60_000)
  expect(receipts['db:cash:summary']()).toMatchObject({ expected: 0, movements: [], media: [] })
  written(await pay(order('o2'), 10))
  written(await pay(order('o3'), 10))
  expect(receipts['db:receipts:void'](id)).toEqual({ ok: true })
  // Two sales make 20, and the 10 handed back for yesterday's receipt comes out of today's drawer.
  // A void counts on the day it is made, not on the day of its sale.
  expect(receipts['db:cash:summary']()).toMatchObject({ expected: 10 })
  await till.clock.advance(24 * 60 * 60_000)
  expect(receipts['db:cash:summary']()).toMatchObject({ expected: 0 })
})

test('money in the drawer is recorded with its message to the back office, or not at all', async () => {
  const { receipts, run, rows } = openCounter()
  // Only the message fails here. The movement has to be undone with it, since a drawer that
  // differs from what the back office knows couldn't be explained later.
  run("CREATE TRIGGER full BEFORE INSERT ON cancellation_outbox BEGIN SELECT RAISE(ABORT, 'disk full'); END")
  await expect(receipts['db:cash:add']({ type: 'in', amount: 5 })).rejects.toThrow('disk full')
  expect(rows('SELECT id FROM cash_movements')).toEqual([])
  // The note about the failure outlives the undone write, so it can't be part of the same
  // transaction.
  expect(rows('SELECT action FROM activity_log')).toEqual([{ action: 'cash.write_failed' }])
})

const customer = { name: 'Ada Spa', vat: '01234567890', address: 'Via Po', cap: '10100', city: 'Torino' }

test('a paid receipt becomes one invoice, numbered by the year', async () => {
  const { order, pay, receipts, till, run, row } = openCounter()
  const payments = [
    { media: 'cash', amount: 20 },
    { media: 'card', amount: 30 },
  ]
  const { id: receipt_id } = written(await pay(order('o1', [{ qty: 5, vat_rate: 0 }]), 50, { payments }))
  const invoice = () => receipts['db:invoices:create-from-receipt']({ receipt_id, customer })
  // The customer is complete, so it is the merchant's own data that holds the invoice back.
  expect(invoice()).toMatchObject({ reason: 'emittente_incomplete' })
  for (const [key, value] of Object.entries({
    restaurant_name: 'Bar',
    restaurant_vat: 'IT09876543210',
    restaurant_street: 'Via Roma',
    restaurant_zip: '20100',
    restaurant_city: 'Milano',
  })) {
    till.settings.set(key, value)
  }
  // An empty customer gets the list of fields still to be filled in. The VAT number isn't among
  // them.
  expect(receipts['db:invoices:create-from-receipt']({ receipt_id, customer: {} })).toEqual({
    ok: false,
    reason: 'customer_incomplete',
    missing: ['nome', 'indirizzo', 'cap', 'comune'],
  })
  const made = written(invoice())
  expect(made).toMatchObject({ number: 1, year: 2027 })
  const { sdi_xml, merchant_snapshot } = row('SELECT sdi_xml, merchant_snapshot FROM invoices')!
  // MP01 is the code for cash and MP08 the one for cards in the Italian invoice format. Each
  // stands before its own amount, and together they make the 50 of the receipt.
  expect(String(sdi_xml).match(/Pagamento>(MP01|MP08|\d+\.\d\d)/g)).toEqual([
    'Pagamento>MP01',
    'Pagamento>20.00',
    'Pagamento>MP08',
    'Pagamento>30.00',
  ])
  // The running code is made of the year and the number, 2027 and 1 giving Y27N1. The country
  // prefix is taken off the VAT number.
  expect(JSON.parse(String(merchant_snapshot))).toMatchObject({
    progressivo: 'Y27N1',
    vatNumber: '09876543210',
  })
  // The refusal carries the id of the invoice that exists, so a caller can go on to it.
  expect(invoice()).toEqual({ ok: false, reason: 'invoice already exists', id: made.id })
  // The last day of a range belongs to it: `to` with the day of the invoice finds it, and `from`
  // with the day after doesn't.
  expect(receipts['db:invoices:list']({ to: '2027-01-04' })).toMatchObject([{ id: made.id, total: 50 }])
  expect(receipts['db:invoices:list']({ from: '2027-01-05' })).toEqual([])

  run("UPDATE merchant_tax_profile SET country = 'BE'")
  // The receipt has its invoice by now, so the country must be asked about before that is looked
  // up.
  expect(invoice()).toEqual({ ok: false, reason: 'invoicing_not_available' })
})

test('receipts are found by number and local day, newest first; a list of all of them misses none', async () => {
  const { order, pay, receipts, run, till } = openCounter()
  const { id } = written(await pay(order('o1', [{}, {}]), 20))
  await till.clock.advance(24 * 3_600_000)
  const cheque = { media: 'check', amount: 10 }
  await pay(order('o2'), 10, { payments: [cheque] })
  const history = receipts['db:receipts:history']
  // Only a medium without an amount column of its own is named here; the cash receipt has null.
  expect(history().map(({ other_media }) => other_media)).toEqual(['check', null])
  expect(history().map((receipt) => receipt.receipt_number)).toEqual([2, 1])
  expect(history({ date: '2027-01-04' })).toMatchObject([{ id, item_count: 2, order_status: 'closed' }])
  expect(history({ number: 2 })).toHaveLength(1)
  // Two receipts are there, so a negative limit is raised to 1. It must not reach SQLite, where it
  // would mean no limit at all.
  expect(history({ limit: -5 })).toHaveLength(1)
  expect(receipts['db:receipts:list']({ date: '2027-01-05' })).toHaveLength(1)
  expect(receipts['db:receipts:detail'](id)).toMatchObject({
    ok: true,
    receipts_on_order: 1,
    items: [{}, {}],
  })
  expect(receipts['db:receipts:detail']('nobody')).toEqual({ ok: false, reason: 'not_found' })

  // Numbers 3 to 300 join the two that were sold, which makes 300 and goes beyond both limits of
  // the history.
  run(`WITH RECURSIVE many(n) AS (SELECT 3 UNION ALL SELECT n + 1 FROM many WHERE n < 300)
       INSERT INTO receipts (id, order_id, receipt_number, payment_method, total) SELECT n, 'o1', n, 'cash', 1 FROM many`)
  expect(history({ limit: 500 })).toHaveLength(200)
  // 0 counts as no limit given and brings the usual 60, while 500 is cut down to 200.
  expect(history({ limit: 0 })).toHaveLength(60)
  expect(receipts['db:receipts:list']()).toHaveLength(300)
})

test('what was taken off a bill stands between the lines of its past ticket and its total', async () => {
  const { order, pay, receipts, run } = openCounter()
  const lines = order('o1', [{}, {}])
  // The discount is set before the payment, as the bill must already come to 18: two dishes at 10,
  // less 10 percent of 20.
  run("UPDATE orders SET discount_type = 'percent', discount_value = 10 WHERE id = 'o1'")
  const { id } = written(await pay(lines, 18))
  expect(receipts['db:receipts:detail'](id)).toMatchObject({
    receipt: { total: 18 },
    deductions: [{ kind: 'discount', amount: 2 }],
  })
})

test('a day lists all that its Z has, however much that is, and a Belgian night with its evening', async () => {
  const at = (day: number, hour: number) => new Date(2027, 0, day, hour).getTime()
  // The clock stands at two in the night of the 10th, an hour at which the two ways of counting
  // days disagree.
  const { order, receipts, run, till } = openCounter({ clock: handClock(at(10, 2)) })
  order('o1')
  // Rows are written straight into the table, since 255 sales one by one would add nothing. They
  // all hang on the one order placed above.
  const sell = (first: number, last: number, soldAt: number) =>
    run(
      `WITH RECURSIVE many(n) AS (SELECT ? UNION ALL SELECT n + 1 FROM many WHERE n < ?)
       INSERT INTO receipts (id, order_id, receipt_number, payment_method, total, created_at)
       SELECT n, 'o1', n, 'cash', 1, ? FROM many`,
      ...[first, last, utcStamp(soldAt)],
    )
  // 250 receipts of the evening are more than the 200 that the history gives without a date, so a
  // limit left in place would show.
  sell(1, 250, at(9, 21))
  sell(251, 255, at(10, 1))
  const { 'closure:today': today, 'closure:do': close } = closureChannels(till)
  const listed = () => receipts['db:receipts:history']({ date: today() }).length
  expect([today(), listed()]).toEqual(['2027-01-10', 5])
  till.settings.set('fdm.sce_enabled', '1')
  // The setting alone moves the night to the 9th, and the 5 of the 10th join the 250 of the
  // evening. List and Z must agree on this, or a cashier couldn't check one against the other.
  expect([today(), listed()]).toEqual(['2027-01-09', 255])
  expect(await close()).toMatchObject({ totals: { date: '2027-01-09', tickets: 255 } })
})

test('a receipt whose template fails still says the VAT of what was charged', async () => {
  // Throwing here forces the receipt onto its simple layout.
  const receiptLayout = () => {
    throw new Error('no layout')
  }
  const belgian = { ...noFiscalDevices.belgian, receiptLayout }
  const { order, pay, run, till } = openCounter({ fiscal: { ...noFiscalDevices, belgian } })
  const halfPrice = { discount_type: 'percent', discount_value: 50 }
  order('o1', [{ unit_price: 20, vat_rate: 21, ...halfPrice }, { vat_rate: 6 }])
  const { id } = written(await pay('o1', 20))
  const sums = async () => {
    const [texts = []] = readPdf(await receiptPdf(till, id))
    // Takes two labels, each with its amount after it.
    return texts.slice(texts.indexOf('Sous-total'), texts.indexOf('Sous-total') + 4)
  }
  // Half of 20 at 21 percent is 8.26 and 1.74, and 10 at 6 percent is 9.43 and 0.57. Together that
  // is 17.69 and 2.31, so the discount comes off before the VAT is worked out. The euro sign is
  // byte 80 in the encoding of the PDF.
  expect(await sums()).toEqual(['Sous-total', '\x80 17.69', 'TVA', '\x80 2.31'])
  // As a menu is signed, whose dishes have other rates than its line.
  run(`UPDATE receipts SET vat_breakdown = '{"6":{"base":18.87,"vat":1.13}}'`)
  // The stored breakdown goes before the rates of the lines, which haven't changed.
  expect(await sums()).toEqual(['Sous-total', '\x80 18.87', 'TVA', '\x80 1.13'])
})

test('a guest gets bill and receipt as links: from the back office when it has them, else from this till', async () => {
  const published: string[] = []
  // Stands in for the till's own server and notes the file names, so that the end of the test can
  // tell what was offered locally.
  const publishPdf = (bytes: Buffer, name: string) => {
    expect(readPdf(bytes).flat()).toContain('Mezzaluna')
    published.push(name)
    return { token: 't', url: `http://till/pdf/${name}` }
  }
  const { order, pay, receipts, till } = openCounter()
  till.peers.publishPdf = publishPdf
  till.settings.set('cloud.company_name', 'Mezzaluna')
  order('order-000001')
  // The file name has only the end of the long order id; the short id further down stays whole.
  expect(await receipts['pdf:preconto']('order-000001')).toMatchObject({
    url: 'http://till/pdf/preconto-000001.pdf',
    qr: expect.stringMatching(/^data:image\/png/),
  })
  const { id } = written(await pay('order-000001', 10))
  expect(await receipts['pdf:receipt'](id)).toMatchObject({
    source: 'lan',
    url: 'http://till/pdf/scontrino-1.pdf',
  })
  // These two channels throw for an unknown id, where voiding or asking for the details answers
  // with a reason.
  await expect(receipts['pdf:receipt']('nobody')).rejects.toThrow('Scontrino non trovato')
  await expect(receipts['pdf:preconto']('nobody')).rejects.toThrow('Ordine non trovato')

  till.cloud = testCloud(() => accepted({ ok: true, token: 't', url: 'https://r/2' }))
  const online = written(await pay(order('o2'), 10))
  expect(await receipts['pdf:receipt'](online.id)).toMatchObject({ source: 'cloud', url: 'https://r/2' })
  expect(await receipts['pdf:preconto']('o2')).toMatchObject({ url: 'https://r/2' })
  // The bill of the second order was put on the till's server as well, although the guest got the
  // link of the back office. Its receipt wasn't.
  expect(published).toEqual(['preconto-000001.pdf', 'scontrino-1.pdf', 'preconto-o2.pdf'])
})
