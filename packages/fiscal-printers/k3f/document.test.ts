/*
 * Runs the K3F client against a simulated printer and checks three things together: what the till
 * is told, which papers came out, and which errands stay in its database. Faults make the printer
 * refuse a command, leave it unanswered or lose it, mostly around 3011, the end of a document,
 * where the till can't see whether the paper came out. Time belongs to the test clock, so waiting
 * and time-outs pass without delay. The thread through the cases is that a sale is printed once,
 * and that a doubtful outcome is reported as OUTCOME_UNKNOWN instead of being guessed.
 */
import { k3fLink } from '@zoltpos/escpos/k3f/link'
import { printNonFiscal } from '@zoltpos/escpos/k3f/printer'
import { errandsOf } from '@zoltpos/local-db/errands'
import { bringOver } from '@zoltpos/local-db/schema/until-1.3/bring-over'
import { openTestStore } from '@zoltpos/local-db/testing'
import { testTill } from '@zoltpos/till/testing'
import { expect, test } from 'vitest'
import type { K3fFault } from '../../../tools/devices/fiscal/k3f'
import { openK3f } from '../../../tools/devices/fiscal/testing'
import type { RtSale } from '../client'
import { asErrands } from '../testing'
import { k3fClient } from './client'

async function openPrinter() {
  const till = testTill(openTestStore())
  const printer = await openK3f({
    now: till.clock.now,
    // When the printer is told to stay silent, ten seconds pass on the till's clock, which is what
    // lets the client's time-out fire.
    onSilence: () => void till.clock.advance(10_000),
  })
  // What the till waits for by itself passes at once; an answer that never comes is onSilence's.
  const { after } = till.clock
  // The step is registered before the clock moves, or the advance would run past it. Waits of
  // 10,000 ms and more are only registered. The original `after` is kept aside because the
  // replacement calls it.
  till.clock.after = (ms, step) => {
    const stop = after(ms, step)
    if (ms < 10_000) void till.clock.advance(ms)
    return stop
  }
  const client = asErrands(till, k3fClient({ host: printer.host, port: printer.port }, till))
  // Four characters only, so 33011 and 33018 both show up as 3301.
  const codes = () => printer.commands.map((command) => command.slice(0, 4))
  return { till, printer, client, codes }
}

/**
 * Comes to 3 × 1.50 + 5.00 − 1.00 = 8.50, paid with 10.00 in cash. Cases below rely on these 850
 * cents, for instance where two documents have to be of the same amount.
 */
const sale = (more: Partial<RtSale> = {}): RtSale => ({
  items: [
    { name: 'Caffè', qty: 3, unitPrice: 1.5, vatRate: 10 },
    { name: 'Spritz', qty: 1, unitPrice: 5, vatRate: 22, discount: 1 },
  ],
  payments: [{ type: 'cash', amount: 10, description: 'CONTANTI' }],
  ...more,
})

const coffee = sale({ items: [{ name: 'Caffè', qty: 1, unitPrice: 2, vatRate: 10 }] })

test('a sale comes out with its departments, discounts and number', async () => {
  const { printer, client } = await openPrinter()
  expect(await client.signSale(sale({ lotteryCode: 'ABCD1234' }))).toEqual({
    ok: true,
    receiptType: 'sale',
    fiscalReceiptNumber: 1,
    fiscalReceiptDate: '2027-01-04',
    fiscalReceiptTime: expect.stringMatching(/^\d\d:\d\d$/),
  })
  // The accent is gone from the paper, and the discount is a line of its own with a negative
  // amount, at the rate of the item it belongs to.
  expect(printer.papers).toMatchObject([
    {
      kind: 'sale',
      totalCents: 850,
      lines: [
        { text: 'Caffe', qty: 3, cents: 450, vatRate: 10 },
        { text: 'Spritz', qty: 1, cents: 500, vatRate: 22 },
        { text: 'Sconto', cents: -100, vatRate: 22 },
      ],
      payments: [{ code: '01', text: 'CONTANTI', cents: 1000 }],
    },
  ])
})

test('the VAT table is read once in ten minutes', async () => {
  const { till, client, codes } = await openPrinter()
  const readings = () => codes().filter((code) => code === '1213').length
  await client.signSale(sale())
  await client.signSale(sale())
  // One reading of the table takes eleven commands, and the second sale adds none. Once ten
  // minutes have passed, the third sale reads it anew, which makes 22.
  expect(readings()).toBe(11)
  await till.clock.advance(10 * 60_000)
  await client.signSale(sale())
  expect(readings()).toBe(22)
})

test('a printer that says nothing about its VAT rates costs one time-out, and the sale goes on', async () => {
  const { printer, client, codes } = await openPrinter()
  printer.fault({ code: '1213', reply: 'none' })
  const at22 = sale({ items: [{ name: 'Spritz', qty: 1, unitPrice: 5, vatRate: 22 }] })
  expect(await client.signSale(at22)).toMatchObject({ ok: true, fiscalReceiptNumber: 1 })
  // A single 1213 goes unanswered and the rest of the table is not asked for, so the guest waits
  // for one time-out and not for eleven.
  expect(codes().slice(0, 3)).toEqual(['1011', '1213', '1017'])
  expect(printer.state.connections).toBe(2)
})

test('a printer that answers nothing is given up before a document is begun', async () => {
  const { printer, client, codes } = await openPrinter()
  printer.fault({ reply: 'none' })
  await expect(client.signSale(sale())).rejects.toMatchObject({ code: 'REPLY_TIMEOUT', retryable: true })
  expect(codes()).toEqual(['1011'])
})

test('goods never land in a department whose rate was never read', async () => {
  const { printer, client } = await openPrinter()
  // Only this one entry stays silent. The rates read before it, 22% and 10%, are known and named
  // in the message, but 4% is not among them, so the sale is refused. Calling what `fault` returns
  // lifts the fault, and the same sale then passes: the incomplete table was not kept for ten
  // minutes.
  const fault = printer.fault({ code: '1213000003', reply: 'none' })
  const at4 = sale({ items: [{ name: 'Latte', qty: 1, unitPrice: 1, vatRate: 4 }] })
  await expect(client.signSale(at4)).rejects.toMatchObject({
    code: 'VAT_NOT_PROGRAMMED',
    message: expect.stringContaining('tabella IVA attuale: 22%, 10%'),
  })
  fault()
  expect(await client.signSale(at4)).toMatchObject({ ok: true })
})

/**
 * Part of the message in the cases where the cashier may simply try again, because no fiscal
 * document was issued.
 */
const nothingIssued = 'nessun documento fiscale emesso'

/** What goes wrong, what the till says about it, and what lies on the counter. */
const troubles: [what: string, faults: K3fFault[], answer: object, papers: string[]][] = [
  [
    'the answer to the end is lost, but the document came out',
    [{ code: '3011', reply: 'none', times: 1 }],
    { ok: true, fiscalReceiptNumber: 2 },
    ['sale', 'sale'],
  ],
  [
    'the line breaks before the end arrives',
    [{ code: '3011', deaf: true, times: 1 }],
    { code: 'CONNECTION_CLOSED', retryable: true, message: expect.stringContaining(nothingIssued) },
    ['sale', 'voided'],
  ],
  [
    'a payment is refused',
    [{ code: '3007', refuse: '05', times: 1 }],
    { code: 'ERR_05', retryable: false, message: expect.stringContaining('documento annullato') },
    ['sale', 'voided'],
  ],
  [
    'the printer is busy with the tax office',
    [{ code: '3301', refuse: '213', times: 1 }],
    { code: 'ERR_213', retryable: true, message: expect.stringContaining(nothingIssued) },
    ['sale'],
  ],
  [
    'an item is not answered, and the document can not be voided',
    [
      { code: '3003', reply: 'none', times: 1 },
      { code: '33018', refuse: '99' },
    ],
    { code: 'DOCUMENT_LEFT_OPEN', retryable: false },
    ['sale'],
  ],
  [
    'the answer to the end is lost, and the printer stays silent',
    [
      { code: '3011', reply: 'none', times: 1 },
      { code: '1011', reply: 'none', after: '3011' },
    ],
    { code: 'OUTCOME_UNKNOWN', retryable: false },
    ['sale', 'sale'],
  ],
  [
    'the cut is not answered',
    [{ code: '3013', reply: 'none', times: 1 }],
    { ok: true, fiscalReceiptNumber: 2 },
    ['sale', 'sale'],
  ],
]

// A sale without trouble goes first, so the papers start with 'sale' and a document that comes out
// under a fault has number 2. The catch turns a rejection into a value, which lets one comparison
// serve for answers and errors alike.
test.each(troubles)('%s', async (_what, faults, answer, papers) => {
  const { printer, client } = await openPrinter()
  await client.signSale(sale())
  for (const fault of faults) printer.fault(fault)
  expect(await client.signSale(sale()).catch((error) => error)).toMatchObject(answer)
  expect(printer.papers.map(({ kind }) => kind)).toEqual(papers)
})

test('an earlier document of the same amount never passes for the one whose end was lost', async () => {
  const { till, printer, client } = await openPrinter()
  await client.signSale(sale())
  await till.clock.advance(120_000)
  printer.fault({ code: '1017', refuse: '99', times: 1 })
  // The printer forgets the document altogether.
  printer.fault({ code: '3011', reply: 'none', times: 1 })
  // Not awaited yet, because the paper has to vanish while the sale is still under way. The
  // expectation is attached at once, so that the rejection already has a handler when it comes.
  const lost = client.signSale(sale())
  const refused = expect(lost).rejects.toMatchObject({ code: 'OUTCOME_UNKNOWN' })
  await printer.hears('3011')
  // Leaves the first sale as the last document on the printer. It has the same 8.50, and taking it
  // for the lost one would report a sale as printed that has no paper.
  printer.papers.pop()
  await refused
})

test('a sale whose end nobody saw is printed once, whoever sells in between', async () => {
  const { till, printer, client } = await openPrinter()
  // The lost answer to 3011 uses itself up after one time; the silence on 1011 lasts until the
  // returned function is called. Together they let the document come out while the till can't find
  // out.
  const lose = () => {
    printer.fault({ code: '3011', reply: 'none', times: 1 })
    return printer.fault({ code: '1011', reply: 'none', after: '3011' })
  }
  const heal = lose()
  await expect(client.signSale(sale(), 'o1')).rejects.toMatchObject({ code: 'OUTCOME_UNKNOWN' })
  // While the printer is silent, its last document must stay the last.
  await expect(client.signSale(coffee, 'o2')).rejects.toMatchObject({
    code: 'REPLY_TIMEOUT',
    retryable: true,
  })
  heal()
  // Number 2 shows that the sale of o1 had come out as number 1, though its till was never told.
  expect(await client.signSale(coffee, 'o2')).toMatchObject({ fiscalReceiptNumber: 2 })
  const card = [{ type: 'card', amount: 8.5 }]
  // The second try for o1 pays by card, yet it gets the result of the first document and prints
  // nothing: there are still two papers.
  expect(await client.signSale(sale({ payments: card }), 'o1')).toMatchObject({
    rt: { fiscalReceiptNumber: 1 },
  })
  expect(printer.papers).toHaveLength(2)

  // Here the end never reaches the printer, so the outcome is known: nothing was issued, and no
  // errand may stay behind to be settled.
  printer.fault({ code: '3011', deaf: true, times: 1 })
  await expect(client.signSale(sale(), 'o3')).rejects.toMatchObject({ code: 'CONNECTION_CLOSED' })
  expect(errandsOf(till.db, 'sale')).toEqual([])
})

test('a document that 1.1 left to a silent printer may still be out', async () => {
  const { till, printer, client } = await openPrinter()
  printer.fault({ code: '3011', reply: 'none', times: 1 })
  printer.fault({ code: '1011', reply: 'none', after: '3011' })
  const unknown = { code: 'OUTCOME_UNKNOWN' }
  await expect(client.signSale(sale(), 'o1')).rejects.toMatchObject(unknown)
  // Takes the phase out of the trail and then brings the database over, which gives an errand as
  // 1.1 would have left it. The printer is still silent, so nothing may conclude that the document
  // is missing.
  till.db.write((tx) => tx.prepare("UPDATE errands SET trail = json_remove(trail, '$.phase')").run())
  till.db.write(bringOver)
  await expect(client.signSale(sale(), 'o1')).rejects.toMatchObject(unknown)
})

test('a document that another one covered is asked for twice before it is printed again', async () => {
  const { till, printer, client } = await openPrinter()
  await client.signSale(sale())
  printer.fault({ code: '3011', reply: 'none', times: 1 })
  const heal = printer.fault({ code: '1011', reply: 'none', after: '3011' })
  await expect(client.signSale(sale(), 'o1')).rejects.toMatchObject({ code: 'OUTCOME_UNKNOWN' })
  heal()
  // A copy with the next number covers the lost document, which is then no longer the last one.
  // settle asks the first time, and the sale asks the second time before it prints.
  printer.papers.push({ ...printer.papers[1]!, number: 3 })
  await client.settle!()
  expect(await client.signSale(sale(), 'o1')).toMatchObject({ ok: true })
  expect(errandsOf(till.db, 'sale')).toEqual([])
})

/** A till dies as its printer hears this. What it leaves in its database is there when it starts again. */
async function dieAt(code: string, { till, printer, client }: Awaited<ReturnType<typeof openPrinter>>) {
  const dying = client.signSale(sale(), 'o1').catch(() => {})
  await printer.hears(code)
  // Read at the moment the command is heard, because the sale carries on to its end in this
  // process. Its trail is put back afterwards, so the database looks as if the till had stopped
  // right there. There must be an errand by then, or `left!` fails.
  const [left] = errandsOf(till.db, 'sale')
  await dying
  till.db.write((tx) =>
    tx
      .prepare(
        "INSERT INTO errands (id, kind, subject, asked, trail, at) VALUES (?, 'sale', 'o1', 'null', ?, 0)",
      )
      .run(left!.id, JSON.stringify(left!.trail)),
  )
}

test('a till that dies while its printer prints finds the document when it starts again', async () => {
  const shop = await openPrinter()
  await dieAt('3011', shop)
  await shop.client.settle!()
  const answer = { rt: { fiscalReceiptNumber: 1 }, found: true }
  // settle found the document and stored its result with the errand, marked as found. The single
  // paper shows that it was not printed a second time.
  expect(errandsOf(shop.till.db, 'sale')).toMatchObject([{ answer }])
  expect(shop.printer.papers).toHaveLength(1)
})

/**
 * Has a database of its own, so it knows nothing of the first till's errands; the two share only
 * the printer.
 */
function openAnother({ host, port }: { host: string; port: number }) {
  const till = testTill(openTestStore())
  return asErrands(till, k3fClient({ host, port }, till))
}

test('what another till printed for the same amount never ends the sale of one that died', async () => {
  const shop = await openPrinter()
  // Nothing of its document was on the printer yet.
  shop.printer.fault({ code: '3301', deaf: true, times: 1 })
  await dieAt('3301', shop)
  await openAnother(shop.printer).signSale(sale())
  await shop.client.settle!()
  // The other till's 8.50 was not taken for this sale: there is no answer, and the emptied trail
  // leaves it free to be printed.
  expect(errandsOf(shop.till.db, 'sale')).toMatchObject([{ trail: null, answer: null }])
})

test('a document that another till voided says nothing about the one before it', async () => {
  const shop = await openPrinter()
  await shop.client.signSale(coffee)
  await dieAt('3011', shop)
  shop.printer.fault({ code: '3007', refuse: '05', times: 1 })
  await expect(openAnother(shop.printer).signSale(coffee)).rejects.toMatchObject({ code: 'ERR_05' })
  // The last thing on the printer is now the other till's voided coffee, which neither proves nor
  // rules out that the sale of o1 came out before it.
  await expect(shop.client.signSale(sale(), 'o1')).rejects.toMatchObject({ code: 'OUTCOME_UNKNOWN' })
})

const reference = { zNumber: 12, docNumber: 1, date: '2027-01-04' }

test('a refund whose end nobody saw comes out once, also when the printer stays silent for longer', async () => {
  const { printer, client } = await openPrinter()
  await client.signSale(sale())
  const giveBack = () => client.signRefund(sale({ refundRef: reference }))
  printer.fault({ code: '3011', reply: 'none', times: 1 })
  // Refused twice, 1011 leaves the first two tries in doubt. The third try gets its answer and
  // finds the refund as number 2, right after the sale, without printing it again.
  printer.fault({ code: '1011', refuse: '99', times: 2, after: '3011' })
  await expect(giveBack()).rejects.toMatchObject({ code: 'OUTCOME_UNKNOWN' })
  await expect(giveBack()).rejects.toMatchObject({ code: 'OUTCOME_UNKNOWN' })
  expect(await giveBack()).toMatchObject({ fiscalReceiptNumber: 2 })
  expect(printer.papers.map(({ kind }) => kind)).toEqual(['sale', 'refund'])
})

test('a sale is given back once and voided once, by its numbers', async () => {
  const { printer, client } = await openPrinter()
  await client.signSale(sale())
  const part = sale({ items: [{ name: 'Caffè', qty: 1, unitPrice: 1.5, vatRate: 10 }], refundRef: reference })
  expect(await client.signRefund(part)).toMatchObject({ ok: true, receiptType: 'refund' })
  expect(await client.signVoid(sale({ refundRef: reference }))).toMatchObject({ receiptType: 'void' })
  // Made up of 7101, A for a void, 0012 and 0001 for the two numbers, 040127 for the date as day,
  // month and year, and the closing 8. Nothing follows, as the reference names no serial.
  expect(printer.commands).toContain('7101A001200010401278')
  await expect(client.signVoid(sale({ refundRef: reference }))).rejects.toMatchObject({
    code: 'REFUND_NOT_ALLOWED',
  })
  await expect(client.signVoid(sale({ refundRef: { ...reference, docNumber: 9 } }))).rejects.toMatchObject({
    code: 'REFUND_DOC_NOT_FOUND',
  })
})

// Each case breaks one rule: no reference at all, a number beyond four digits, a fraction, a
// number with a letter, and a date that is neither ISO nor six digits. All are refused before a
// connection is opened.
test.each([
  [undefined, 'MISSING_REFUND_REF'],
  [{ ...reference, zNumber: 10_000 }, 'BAD_REFUND_REF'],
  [{ ...reference, docNumber: 1.5 }, 'BAD_REFUND_REF'],
  [{ ...reference, docNumber: '12R' }, 'BAD_REFUND_REF'],
  [{ ...reference, date: '4/1/27' }, 'BAD_REFUND_REF'],
])('the reference %j never reaches the printer', async (refundRef, code) => {
  const { printer, client } = await openPrinter()
  await expect(client.signVoid(sale({ refundRef }))).rejects.toMatchObject({ code })
  expect(printer.state.connections).toBe(0)
})

test('a ticket that was cut short keeps neither sales nor tickets from coming out', async () => {
  const { till, printer, client } = await openPrinter()
  // Goes straight to the device, past any client, and begins a ticket that nobody ends. Each of
  // the two leaves a ticket among the papers, ahead of what is printed next.
  const breakOff = () => void printer.device.answer('40011')
  breakOff()
  expect(await client.signSale(sale())).toMatchObject({ fiscalReceiptNumber: 1 })
  breakOff()
  const link = k3fLink({ host: printer.host, port: printer.port }, till)
  expect(await printNonFiscal(link, [{ text: 'CUCINA' }])).toEqual({ ok: true })
  expect(printer.papers.map(({ kind }) => kind)).toEqual(['ticket', 'sale', 'ticket', 'ticket'])
})

/**
 * Begins a document with one pizza for 10.00 and leaves it unfinished, as if a till had gone away
 * in the middle.
 */
const leaveOpen = ({ device }: Awaited<ReturnType<typeof openPrinter>>['printer'], cents = '1000') =>
  device.answer(`33011000000000002${'05Pizza'}${cents.padStart(9, '0')}00`)

test('what an unfinished document left in the printer never reaches the next guest', async () => {
  const { till, printer, client } = await openPrinter()
  leaveOpen(printer)
  // The voided document used up number 1, so the coffee is number 2, and its 2.00 do not include
  // the pizza.
  expect(await client.signSale(coffee)).toMatchObject({ ok: true, fiscalReceiptNumber: 2 })
  expect(printer.papers).toMatchObject([{ kind: 'voided' }, { kind: 'sale', totalCents: 200 }])

  leaveOpen(printer)
  // As long as the void is refused, the coffee must not be put on the open document, so every try
  // fails until the fault is lifted.
  const heal = printer.fault({ code: '33018', refuse: '99' })
  for (let tries = 0; tries < 2; tries++) {
    await expect(client.signSale(coffee)).rejects.toMatchObject({ code: 'DOCUMENT_LEFT_OPEN' })
  }
  heal()
  expect(await client.signSale(coffee)).toMatchObject({ ok: true })

  leaveOpen(printer)
  expect(await client.printZReport()).toMatchObject({ ok: true })

  leaveOpen(printer)
  const link = k3fLink({ host: printer.host, port: printer.port }, till)
  expect(await printNonFiscal(link, [{ text: 'CUCINA' }])).toEqual({ ok: true })
})

test("another till's document is waited for, not voided", async () => {
  const { till, printer, client } = await openPrinter()
  leaveOpen(printer)
  const { after } = till.clock
  till.clock.after = (ms, step) => {
    // The client waits 3000 ms before it judges an open document to be abandoned. In that wait the
    // other till's document gets its payment and its end, so there is nothing left to void. The
    // case hangs on this exact length of the wait.
    if (ms === 3000)
      for (const command of ['3003', '30070100' + '00' + '000001000', '3011']) printer.device.answer(command)
    return after(ms, step)
  }
  await client.signSale(coffee)
  expect(printer.papers).toMatchObject([
    { kind: 'sale', totalCents: 1000 },
    { kind: 'sale', totalCents: 200 },
  ])
})

test('a paper that says another total than the sale is told at once', async () => {
  const { till, printer, client } = await openPrinter()
  // The pizza slips in once the coffee's document is open: 2.00 + 10.00 = 12.00 on the paper,
  // while the sale says 2.00. The payment is raised to 20.00 so that it still covers the total.
  void printer.hears('3301').then(() => leaveOpen(printer))
  await client.signSale({ ...coffee, payments: [{ type: 'cash', amount: 20 }] })
  expect(till.events.sent).toMatchObject([
    { name: 'fdm:messages', args: [[{ params: { number: 1, issued: '12.00 EUR', charged: '2.00 EUR' } }]] },
  ])
})

test('without paper the till says so, whatever it was printing', async () => {
  const { till, printer, client } = await openPrinter()
  printer.device.paperOut = true
  await expect(client.signSale(coffee)).rejects.toMatchObject({ code: 'PAPER_OUT', retryable: true })
  await expect(client.printZReport()).rejects.toMatchObject({ code: 'PAPER_OUT' })
  const link = k3fLink({ host: printer.host, port: printer.port }, till)
  // Tickets report the lack of paper in their answer, where fiscal documents and reports reject.
  expect(await printNonFiscal(link, [])).toMatchObject({ ok: false, message: 'Carta esaurita' })
})

test('paper that ends in the middle is said at every try, and the sale comes out once there is some', async () => {
  const { printer, client } = await openPrinter()
  // The paper runs out once at the item and once at the payment. Three failed tries leave only one
  // unfinished document in each round, which is voided when there is paper again, just before the
  // sale comes out.
  for (const code of ['33011', '3007']) {
    void printer.hears(code).then(() => {
      printer.device.paperOut = true
    })
    for (let tries = 0; tries < 3; tries++) {
      await expect(client.signSale(coffee)).rejects.toMatchObject({ code: 'PAPER_OUT', retryable: true })
    }
    printer.device.paperOut = false
    expect(await client.signSale(coffee)).toMatchObject({ ok: true })
  }
  expect(printer.papers.map(({ kind }) => kind)).toEqual(['voided', 'sale', 'voided', 'sale'])
})

test('what is still open was not closed, though the document before it has the same amount', async () => {
  const { printer, client } = await openPrinter()
  await client.signSale(coffee)
  // With 1017 refused and the end refused too, the last finished document is the earlier coffee,
  // also of 2.00. It must not pass for this one, which is still open.
  printer.fault({ code: '1017', refuse: '99', times: 1 })
  printer.fault({ code: '3011', refuse: '05', times: 1 })
  await expect(client.signSale(coffee)).rejects.toMatchObject({ code: 'ERR_05' })
})

test('a department that the printer has lost is programmed anew', async () => {
  const { printer, client } = await openPrinter()
  await client.signSale(sale())
  // Index 1 is department 02, the one with the 10% that the coffee needs. The expected command
  // programs it again under the name REPARTO 2, preceded by its length, 09.
  printer.device.memory.rates[1] = null
  expect(await client.signSale(sale())).toMatchObject({ ok: true })
  expect(printer.commands).toContain('700902' + '09REPARTO 2' + '00000' + '10')
})

test('what carries no VAT has a department too: gift cards sold, and vouchers that come back', async () => {
  const { printer, client } = await openPrinter()
  const items = [
    { name: 'Buono regalo', qty: 1, unitPrice: 20, vatRate: 0 },
    { name: 'Buono vuoti', qty: 1, unitPrice: -1.5, vatRate: 0 },
  ]
  // A voucher that comes back is an item with a negative price: 20.00 − 1.50 = 18.50, paid
  // exactly.
  await client.signSale(sale({ items, payments: [{ type: 'cash', amount: 18.5 }] }))
  expect(printer.papers).toMatchObject([
    { kind: 'sale', totalCents: 1850, lines: [{ vatRate: 0 }, { vatRate: 0 }] },
  ])
})

test('a lottery code that the printer refuses does not stop the sale', async () => {
  const { till, client } = await openPrinter()
  expect(await client.signSale(sale({ lotteryCode: 'ABCD12' }))).toMatchObject({ ok: true })
  // The log keeps the first two characters of the code and its length, and never the code itself.
  expect(till.log.lines.find((line) => line.includes('lotteria'))).toContain('AB****')
})

test('the link test says all that a technician asks', async () => {
  const { printer, client } = await openPrinter()
  printer.device.cover = true
  expect((await client.testConnection()).message).toBe(
    'K3F stand-in · coperchio APERTO · IVA: 01=22% 02=10% 03=4% 04=5% · RT: matricola=99MEY123456 censito=SI attivato=SI IN SERVIZIO=SI simulazione=NO demo=NO · nessun documento aperto',
  )
})
