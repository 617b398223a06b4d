/*
 * Tests the conversation with a K3F printer from single frames up to whole tickets, against a
 * simulated device. `connect` builds a printer, a clock moved by hand and a link between them;
 * faults set on the printer then make it refuse, delay or fall silent. Results are checked on both
 * sides: what the till is told, and which commands and sequence numbers the printer has received.
 * The last test goes through the adapter and compares the paper itself.
 */
import { handClock } from '@zoltpos/runtime/clock'
import { memoryLog } from '@zoltpos/runtime/log'
import { noPeers } from '@zoltpos/till/peers'
import { expect, test } from 'vitest'
import { openK3f } from '../../../tools/devices/fiscal/testing'
import { k3fPrinter } from './k3f-printer'
import { k3fLink } from './link'
import { printNonFiscal, showDisplay, status } from './printer'

async function connect() {
  const clock = handClock()
  // When the printer keeps silent, the clock jumps ahead ten seconds, more than the eight that the
  // adapter allows, so timeouts are reached without real waiting.
  const printer = await openK3f({ onSilence: () => void clock.advance(10_000) })
  const till = { clock, log: memoryLog(), peers: noPeers }
  return { printer, clock, till, link: k3fLink(printer, till) }
}

test('a reply that comes byte by byte is one reply', async () => {
  const { printer, link } = await connect()
  printer.state.singleBytes = true
  expect(await status(link)).toMatchObject({ ok: true, message: 'Pronta', serial: '12345678' })
  // Polled, because the till may have its answer before the printer has seen the last reply
  // confirmed.
  await expect.poll(() => printer.state.unconfirmed).toBe(0)
})

test('after 99 the numbers of a conversation go on at 01', async () => {
  const { printer, link } = await connect()
  await link.session(async (exec) => {
    // Numbers 00 to 99 serve the first 100 commands. The 101st gets 01, so 00 occurs only at the
    // start of a conversation.
    for (let sent = 0; sent < 101; sent++) await exec('1009')
  })
  expect([printer.sequences[0], ...printer.sequences.slice(-2)]).toEqual(['00', '99', '01'])
})

test('a frame that the printer did not understand is sent once more, with its number', async () => {
  const { printer, link } = await connect()
  const ask = () => link.session((exec) => exec('1009'))
  // After one NAK the repeat succeeds and the printer lists a single number, so the frame went out
  // again under the same one. Two in a row exhaust the attempts and end in NACK.
  printer.fault({ nak: true, times: 1 })
  expect(await ask()).toBe('100900000')
  expect(printer.sequences).toEqual(['00'])
  printer.fault({ nak: true, times: 2 })
  await expect(ask()).rejects.toMatchObject({ code: 'NACK', retryable: false })
})

// Code 213 has an explanation, which is added to the message, and may be tried again. Code 17 has
// none and gives the bare number.
test.each([
  [
    '213',
    { code: 'ERR_213', retryable: true, message: expect.stringMatching(/ on 1009 — stampante occupata/) },
  ],
  ['17', { code: 'ERR_17', retryable: false, message: 'K3F error ERR17 on 1009' }],
])('refusal %s says what it means', async (refuse, error) => {
  const { printer, link } = await connect()
  printer.fault({ refuse })
  await expect(link.session((exec) => exec('1009'))).rejects.toMatchObject(error)
})

test('a late reply is never taken for the answer to the next command', async () => {
  const { printer, clock, link } = await connect()
  printer.fault({ code: '1013', delayMs: 20, times: 1 })
  const answers = await link.session(async (exec, renew) => {
    // Set up before the command goes out, so that its arrival can't be missed.
    const arrived = printer.hears('1013')
    // Turned into its code at once: the rejection comes while the test awaits other things and
    // would otherwise count as unhandled.
    const late = exec('1013').catch((error) => error.code)
    await arrived
    await clock.advance(10_000)
    // After the timeout this connection is finished, so the command fails without reaching the
    // printer. That is why only one 1009 is listed below, the one sent after `renew`.
    const next = await exec('1009').catch((error) => error.code)
    await renew()
    return [await late, next, await exec('1009')]
  })
  expect(answers).toEqual(['REPLY_TIMEOUT', 'CONNECTION_CLOSED', '100900000'])
  expect(printer.commands).toEqual(['1013', '1009'])
})

test('a printer that is not there is told apart from one that hangs up', async () => {
  const { printer, link } = await connect()
  // A deaf printer still accepts the connection, so the failure is CONNECTION_CLOSED. Once it is
  // shut down, connecting itself fails, and that counts as retryable.
  printer.fault({ deaf: true })
  await expect(link.session((exec) => exec('1009'))).rejects.toMatchObject({ code: 'CONNECTION_CLOSED' })
  await printer.close()
  await expect(link.session((exec) => exec('1009'))).rejects.toMatchObject({
    code: 'CONNECT_FAILED',
    kind: 'network',
    retryable: true,
  })
})

test('who speaks to the same printer waits for the conversation that runs', async () => {
  const { printer, till, link } = await connect()
  // A separate link to the same printer, so the waiting can't come from state held inside one link
  // object.
  const other = k3fLink(printer, till)
  await Promise.all([
    link.session(async (exec) => {
      await exec('1009')
      await exec('1013')
    }),
    showDisplay(other, '      CIAO', ''),
  ])
  // The display command is started alongside the session, yet comes after both of its commands,
  // not between them.
  expect(printer.commands.map((command) => command.slice(0, 4))).toEqual(['1009', '1013', '7007'])
  expect(printer.device.display).toEqual(['      CIAO'.padEnd(20), ''.padEnd(20)])
})

test('a ticket that breaks off is closed all the same, over a new connection where it must', async () => {
  const { printer, link } = await connect()
  // The first opening is refused once, and the longer form that follows it is accepted. Then the
  // first text line gets no reply.
  printer.fault({ code: '40011', refuse: '03', times: 1 })
  printer.fault({ code: '4003', reply: 'none', times: 1 })
  expect(await printNonFiscal(link, [{ text: 'Pizza' }, { text: 'Birra' }])).toMatchObject({
    ok: false,
    message: 'K3F timeout waiting reply to 4003',
  })
  // "Birra" is not sent after the failure, but the closing commands still are. The answer keeps
  // the error of the line that failed, not that of the closing. In the text command, 05 is the
  // length of "Pizza".
  expect(printer.commands).toEqual(['40011', '400110000000000', '4003105Pizza', '4004', '3013'])
})

test('a ticket reaches the paper in the width of its font', async () => {
  const { printer, till } = await connect()
  const address = `tcp://127.0.0.1:${printer.port}/`
  // Port 9 must lose to the port in the address, or nothing would connect. Pitch 5 leaves 16
  // columns.
  const adapter = k3fPrinter({ host: address, port: 9, pitch: '5' }, till)
  expect(
    await adapter.printReceipt([
      { kind: 'image', base64: '' },
      { kind: 'text', text: 'Caffè', align: 'C', bold: true },
      { kind: 'two-col', left: 'TOTALE', right: '18,00' },
      { kind: 'two-col', left: 'Pizza Margherita', right: '8,00' },
      { kind: 'text', text: ' - SENZA pesto di pistacchio' },
      { kind: 'qrcode', data: 'https://x' },
      { kind: 'text', text: 'Scansiona il QR', readsCode: true },
      { kind: 'separator', char: '=' },
      { kind: 'feed', lines: 2 },
      { kind: 'barcode', data: '123' },
      { kind: 'barcode', data: 'HOLD1' },
      { kind: 'text', text: 'HOLD1' },
      { kind: 'cut' },
    ]),
  ).toEqual({ ok: true })
  // "Pizza Margherita" fills all 16 columns, so its price moves to a row of its own. "123" leaves
  // 13 free and gets 6 blanks in front. HOLD1 appears once, as the text, because its barcode is
  // dropped.
  expect(printer.papers[0]?.lines.map(({ text }) => text)).toEqual([
    '     Caffe',
    'TOT.       18,00',
    'Pizza Margherita',
    '            8,00',
    ' - SENZA pesto',
    'di pistacchio',
    '================',
    '',
    '',
    '      123',
    'HOLD1',
  ])
  expect(await adapter.printRaw(new Uint8Array())).toEqual({ ok: false, reason: 'unsupported_on_k3f' })
  printer.device.paperOut = true
  // The status keeps its general reason and puts the trouble into the message, whereas a print
  // that meets the same condition reports `paper_end`.
  expect(await adapter.status()).toEqual({ ok: false, reason: 'printer_error', message: 'Carta esaurita' })
  expect(await adapter.printReceipt([])).toMatchObject({ ok: false, reason: 'paper_end', answered: true })
  printer.device.paperOut = false
  printer.fault({ refuse: '213' })
  expect(await adapter.printReceipt([])).toMatchObject({ reason: 'k3f_print_failed', answered: true })
  await printer.close()
  // Nobody replied this time, so the mark must be absent altogether, not merely false.
  expect(await adapter.printReceipt([])).not.toHaveProperty('answered')
})
