/*
 * Runs the Epson client against a simulated printer over HTTP and compares what the caller is told
 * with what came out on paper. The main rule under test is that a document which may have been
 * printed isn't printed again until the caller has heard that its end is unknown. Faults are
 * queued on the printer before a call, and the open errands in the till's store carry that
 * knowledge from one call to the next, so the order of calls within a test matters.
 */
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { Readable } from 'node:stream'
import { openTestStore } from '@zoltpos/local-db/testing'
import { testTill } from '@zoltpos/till/testing'
import { expect, onTestFinished, test } from 'vitest'
import type { EpsonFault } from '../../../tools/devices/fiscal/epson'
import { openEpson } from '../../../tools/devices/fiscal/testing'
import type { RtSale } from '../client'
import { asErrands } from '../testing'
import { epsonClient, epsonEndpoint } from './client'
import { normaliseEpsonDate, parseRtResponse } from './reply'

async function openPrinter(authorization?: string) {
  const till = testTill(openTestStore())
  const { clock, log } = till
  const printer = await openEpson({
    authorization,
    now: clock.now,
    // When the printer stays silent the clock jumps by 8000 ms, the same span as the timeout in
    // the request path, so no test has to sit it out.
    onSilence: () => void clock.advance(8000),
  })
  // The wrapper supplies the errand, which is why the tests call signSale with the sale alone.
  const client = asErrands(till, epsonClient({ host: printer.host, port: printer.port, authorization }, till))
  return { till, printer, client, log }
}

/**
 * The payments match the lines: 9.00 less 0.50, plus 2.00, plus 350 × 0.0149 = 5.215 rounded to
 * 5.22, makes 15.72, paid as 10 and 5.72.
 */
const sale: RtSale = {
  items: [
    { name: 'Fish & "Chips"', qty: 2, unitPrice: 4.5, vatRate: 10, discount: 0.5 },
    { name: 'Birra', qty: 0.4, unitPrice: 5, vatRate: 22 },
    { name: 'Salame', qty: 350, unitPrice: 0.0149, vatRate: 4 },
  ],
  payments: [
    { type: 'bancomat', amount: 10 },
    { type: 'cash', amount: 5.72, description: 'CONTANTI' },
  ],
}

test('a sale comes out as it was sold, and its number comes back', async () => {
  const { printer, client, log } = await openPrinter('Basic s3cret')
  expect(await client.signSale(sale)).toMatchObject({
    fiscalReceiptNumber: 1,
    fiscalReceiptDate: '2027-01-04',
    zRepNumber: 12,
    serial: '99IEB012345',
  })
  // A unit price that isn't whole cents goes out as one piece at the line's total, with the
  // quantity moved into the text. The beer keeps its 0.4, since its price is whole cents.
  expect(printer.papers).toMatchObject([
    {
      lines: [
        { text: 'Fish & "Chips"', qty: 2, cents: 900, vatRate: 10 },
        { text: 'Sconto', cents: -50 },
        { text: 'Birra', qty: 0.4, cents: 200, vatRate: 22 },
        { text: '350x Salame', qty: 1, cents: 522, vatRate: 4 },
      ],
      payments: [
        { code: '2', text: 'bancomat', cents: 1000 },
        { code: '0', text: 'CONTANTI', cents: 572 },
      ],
    },
  ])
  expect(printer.requests[0]?.path).toBe('/cgi-bin/fpmate.cgi?devid=local_printer&timeout=8000')
  // The authorization must not reach the log, even though it is sent with the request.
  expect(log.lines.join()).not.toContain('s3cret')
})

test('a printer that never ends its answer is heard out no further than it makes sense', {
  timeout: 5000,
}, async () => {
  const babbler = createServer((_ask, reply) => Readable.from(babble()).pipe(reply)).listen(0, '127.0.0.1')
  onTestFinished(() => void babbler.close())
  await new Promise((listening) => babbler.once('listening', listening))
  const { port } = babbler.address() as AddressInfo
  const client = epsonClient({ host: '127.0.0.1', port }, testTill(openTestStore()))
  await expect(client.status()).rejects.toMatchObject({ code: 'NETWORK_ERROR' })
  // Half a million characters of tags that never close: the parser has to give up on them within
  // the test's five seconds.
  expect(parseRtResponse('<serial '.repeat(65_536)).serial).toBeUndefined()
})

/**
 * Endless on purpose, in chunks of 64 KiB; only the client's own limit can end the answer.
 */
function* babble() {
  while (true) yield '<serial '.repeat(8192)
}

/**
 * Not retryable, because asking again could print a second receipt.
 */
const unsure = { code: 'OUTCOME_UNKNOWN', retryable: false }

// The last column counts the papers that came out. A refusal or an HTTP error leaves none; a reply
// that is lost, cut off or unreadable leaves one, so the error must not invite another try.
test.each<[EpsonFault, object, number]>([
  [
    { refuse: { code: 'EPTR', status: 'Paper end, day open' } },
    { code: 'PAPER_OUT', kind: 'device', retryable: true },
    0,
  ],
  [{ refuse: { code: 'X', status: '9' } }, { code: 'COMMAND_ERROR', kind: 'fiscal', retryable: false }, 0],
  [{ httpStatus: 500 }, { code: 'NETWORK_ERROR', retryable: true }, 0],
  [{ httpStatus: 403 }, { code: 'UNAUTHORIZED', retryable: false }, 0],
  [{ reply: 'none' }, unsure, 1],
  [{ reply: 'hang up' }, unsure, 1],
  [{ reply: 'half' }, unsure, 1],
  [{ body: '' }, unsure, 1],
  [{ body: '<?xml version="1.0"?><soapenv:Envelope><soapenv:Body><response succ' }, unsure, 1],
  [{ body: '<html><title>Login</title></html>' }, unsure, 1],
])('%j: nobody is told to sell again what may have been printed', async (fault, error, printed) => {
  const { printer, client } = await openPrinter()
  printer.fault(fault)
  await expect(client.signSale(sale)).rejects.toMatchObject(error)
  expect(printer.papers).toHaveLength(printed)
})

test('what may have been printed is printed again only for somebody who was told', async () => {
  const { till, printer, client } = await openPrinter()
  printer.fault({ reply: 'none', times: 1 })
  await expect(client.signSale(sale)).rejects.toMatchObject(unsure)
  // Number 2 shows that the first sale was printed although its answer was lost. This one may
  // print because the caller has been told.
  expect(await client.signSale(sale)).toMatchObject({ fiscalReceiptNumber: 2 })

  // The till died while the printer printed.
  till.db.write((tx) =>
    tx
      .prepare(
        "INSERT INTO errands (kind, subject, asked, trail, at) VALUES ('sale', 'o1', '\"other\"', '{}', 0)",
      )
      .run(),
  )
  // The open errand is about another sale, yet it still stops this one once: nothing is printed
  // and the count stays at 2. The next call goes through and leaves no errand behind.
  await expect(client.signSale(sale)).rejects.toMatchObject(unsure)
  expect(printer.papers).toHaveLength(2)
  expect(await client.signSale(sale)).toMatchObject({ fiscalReceiptNumber: 3 })
  expect(till.db.prepare('SELECT * FROM errands').all()).toEqual([])
})

// The first error allows another try, but that try prints nothing and reports an unknown outcome.
// Number 1 on the third call shows that neither earlier one reached the paper.
test('after an error of its web server, the next try asks to look at the printer first', async () => {
  const { printer, client } = await openPrinter()
  printer.fault({ httpStatus: 502, times: 1 })
  await expect(client.signSale(sale)).rejects.toMatchObject({ code: 'NETWORK_ERROR', retryable: true })
  await expect(client.signSale(sale)).rejects.toMatchObject(unsure)
  expect(await client.signSale(sale)).toMatchObject({ fiscalReceiptNumber: 1 })
})

test.each<EpsonFault>([{ reply: 'none' }, { body: '' }, { httpStatus: 500 }])(
  'a closure that was answered with %j comes out once',
  async (fault) => {
    const { till, printer, client } = await openPrinter()
    const { requests } = printer
    // A fault with no effect uses up the first request, so that the real one hits the request
    // after it.
    printer.fault({ times: 1 })
    printer.fault({ ...fault, times: 1 })
    await expect(client.printZReport()).rejects.toMatchObject({ name: 'RtError' })
    expect(await client.printZReport()).toMatchObject({ ok: true, zRepNumber: 12 })
    expect(printer.papers).toHaveLength(1)
    expect(await client.printZReport()).toMatchObject({ ok: true, zRepNumber: 13 })
    // After a 500 nothing was printed, so the closure is sent again: failed, repeated, and the
    // next day's make 3. After a lost or empty answer the second call finds the closure already
    // made, which leaves 2.
    expect(requests.filter(({ body }) => body.includes('printZReport'))).toHaveLength(
      fault.httpStatus ? 3 : 2,
    )
    expect(till.db.prepare('SELECT * FROM errands').all()).toEqual([])
  },
)

// The sale in between matters: without it the second closure would be taken for the lost one, and
// answered without a new report.
test('what was sold after a closure whose answer was lost gets one of its own', async () => {
  const { printer, client } = await openPrinter()
  printer.fault({ times: 1 })
  printer.fault({ reply: 'hang up', times: 1 })
  await expect(client.printZReport()).rejects.toMatchObject(unsure)
  await client.signSale(sale)
  await client.printZReport()
  expect(printer.papers.map(({ kind }) => kind)).toEqual(['report', 'sale', 'report'])
})

test('a printer that is away can be asked again', async () => {
  const { printer, client } = await openPrinter()
  await printer.close()
  await expect(client.signSale(sale)).rejects.toMatchObject({ code: 'NETWORK_ERROR', retryable: true })
  // Unlike a sale, the drawer doesn't reject when the printer is away; it answers with a message
  // to show.
  expect(await client.openDrawer()).toEqual({
    ok: false,
    message: 'Erreur réseau lors de la communication avec le RT. Réessayez.',
  })
})

test('a refund is refused before anything is sent; reports, drawer and test get through', async () => {
  const { printer, client } = await openPrinter()
  await expect(client.signRefund(sale)).rejects.toMatchObject({ code: 'REFUND_UNSUPPORTED' })
  expect(printer.requests).toEqual([])
  expect(await client.testConnection()).toEqual({ ok: true, message: 'RT en ligne (99IEB012345)' })
  expect(await client.openDrawer()).toEqual({ ok: true })
  expect(printer.state.drawerOpened).toBe(1)
  expect(await client.printZReport()).toMatchObject({ ok: true, zRepNumber: 12 })
  // The closure itself carries number 12; the status afterwards already tells 13.
  expect(await client.status()).toMatchObject({ online: true, zRepNumber: 13 })
})

// Values may stand in attributes or in elements, and an empty element must not upset the rest.
// Dates are read day first, so 7/3/25 is 7 March 2025, and text that is no date is handed back
// unchanged.
test('a reply is read whatever its quotes, prefixes and capitals', () => {
  const reply = `<x Success='TRUE' fiscalReceiptNumber = "7"><a:zRepNumber unit="1"> 12 </a:zRepNumber><serial/></x>`
  expect(parseRtResponse(reply)).toMatchObject({ success: true, fiscalReceiptNumber: 7, zRepNumber: 12 })
  expect(parseRtResponse('<x success="0"/>').success).toBe(false)
  expect(['7/3/25', '07/03/2025', '2025-03-07T10:00', 'oggi'].map(normaliseEpsonDate)).toEqual([
    '2025-03-07',
    '2025-03-07',
    '2025-03-07',
    'oggi',
  ])
})

// An IPv6 host needs brackets, or its colons would run into the port. A scheme that is given is
// kept as typed, and without a port none is added.
test.each([
  ['10.0.0.5', undefined, 'http://10.0.0.5/'],
  ['fe80::1', 8080, 'http://[fe80::1]:8080/'],
  ['HTTPS://printer', undefined, 'HTTPS://printer/'],
])('the printer at %s with port %s is asked at %s', (host, port, beginning) => {
  expect(epsonEndpoint(host, port, 8000)).toMatch(beginning)
})
