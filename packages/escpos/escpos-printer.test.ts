/*
 * Runs the ESC/POS adapter against a simulated printer whose condition each test sets or changes
 * on the way. `connectPrinter` hands out both ends: the adapter to print with, and the device on
 * which tickets, open lines and drawer kicks are counted. Tests that call `watch` also follow the
 * faults that the network reports, in `shown` or `network.list()`. Several tests depend on the
 * order of their steps, because a job must already be waiting, or a fault already be known, when
 * the next call is made.
 */
import { createConnection } from 'node:net'
import type { TicketLine } from '@zoltpos/till/ticket-line'
import { expect, test, vi } from 'vitest'
import type { PrinterAdapter } from './adapter'
import { connectPrinter, textOn } from './testing'

/**
 * The accents and the euro sign make this ticket need more than plain ASCII, so the comparisons of
 * paper text below cover the encoding too.
 */
const ticket: TicketLine[] = [
  { kind: 'text', text: 'Pizzeria Mezzaluna', align: 'C', bold: true },
  { kind: 'two-col', left: '2 x Crème brûlée', right: '12,00 €' },
  { kind: 'cut' },
]

/**
 * Takes the printer as its argument so that a list of printers can be mapped straight to print
 * jobs.
 */
const print = (printer: PrinterAdapter) => printer.printReceipt(ticket)

// Each row gives a condition, the answer it must lead to and the number of whole tickets on the
// device. `begun` marks the failures where part of the ticket may already be on paper; a silent
// printer still prints, but its success is `unconfirmed`.
test.each([
  ['healthy', {}, { ok: true }, 1],
  ['low on paper', { paper: 'low' }, { ok: true }, 1],
  ['one that can’t name its jobs', { noJobNames: true }, { ok: true }, 1],
  ['one that never answers', { silent: true }, { ok: true, unconfirmed: true }, 1],
  ['without paper', { paper: 'out' }, { ok: false, reason: 'paper_end' }, 0],
  ['open', { coverOpen: true }, { ok: false, reason: 'cover_open' }, 0],
  ['running out of paper', { linesLeft: 1 }, { ok: false, reason: 'paper_end', begun: true }, 0],
  ['whose line breaks', { breaksAfter: 40 }, { ok: false, reason: 'offline', begun: true }, 0],
] as const)('a printer %s', async (_name, condition, answer, printed) => {
  // Both ways of connecting must give the same answer, so each row runs once without and once with
  // a line of its own.
  for (const dedicated of [false, true]) {
    const { device, printer, watch, network } = await connectPrinter({ condition, dedicated })
    if (dedicated) watch()
    expect(await printer.printReceipt(ticket)).toEqual(answer)
    // The device may finish its count after the answer has come, so the count is polled. Where 0
    // is expected, the first look already passes.
    await vi.waitFor(() => expect(device.tickets).toHaveLength(printed))
    expect(network.isDedicated(device.address)).toBe(dedicated)
  }
})

test('nothing of a ticket reaches a printer that can’t print, so none comes out later', async () => {
  const { device, printer } = await connectPrinter({ condition: { paper: 'out' } })
  await printer.printReceipt(ticket)
  device.change({ paper: 'full' })
  expect(await printer.printReceipt(ticket)).toEqual({ ok: true })
  // One ticket is on the device, so the refused one left nothing behind. The second row fills 42
  // columns: 16 letters, 19 blanks and 7 for the price. The eight empty rows match the two feeds
  // of four lines in the Epson `cut`.
  expect(textOn(device)).toEqual([
    ['Pizzeria Mezzaluna', `2 x Crème brûlée${' '.repeat(19)}12,00 €`, ...Array(8).fill('')],
  ])
})

test('two tickets at once come out one after the other', async () => {
  const { device, printer } = await connectPrinter()
  // Remembers the highest number of lines open at any one time; looking only at the end would miss
  // an overlap that is already over.
  let most = 0
  device.onChange(() => {
    most = Math.max(most, device.lines.size)
  })
  // The method is passed without its object, which works because the adapter's functions use no
  // `this`. The index and the array that `map` adds are ignored.
  const answers = await Promise.all([ticket, ticket].map(printer.printReceipt))
  expect([answers, device.tickets.length, most]).toEqual([[{ ok: true }, { ok: true }], 2, 1])
})

test('two tills at a printer that takes one caller at a time lose no ticket', async () => {
  const { device, printer } = await connectPrinter({ condition: { oneCaller: true } })
  // A second till with its own connection state, but at the same device, so the two can only meet
  // at the printer.
  const other = await connectPrinter({ shared: device })
  const answers = await Promise.all([printer, other.printer, printer, other.printer].map(print))
  expect([answers, device.tickets.length]).toEqual([Array(4).fill({ ok: true }), 4])
})

test('a ticket that waits for another till keeps neither the drawer nor anybody at a dead printer waiting', async () => {
  const { device, printer, watch, network } = await connectPrinter({ condition: { oneCaller: true } })
  // A bare socket plays the other till and holds the only place. The test waits until the device
  // has seen it, or the ticket could get in first.
  const another = createConnection(device.port, '127.0.0.1')
  await vi.waitFor(() => expect(device.lines.size).toBe(1))
  let isOut = false
  // The flag shows whether the ticket is still waiting, without awaiting it.
  const waiting = print(printer).finally(() => {
    isOut = true
  })
  // The drawer must give its answer while the ticket still waits; queued behind it, this call
  // would hang, since the socket is only released afterwards.
  expect(await printer.openDrawer()).toMatchObject({ ok: false, reason: 'drawer_failed' })
  expect(isOut).toBe(false)
  another.destroy()
  expect(await waiting).toEqual({ ok: true })

  watch()
  await device.close()
  // The first print finds the printer dead and leaves the fault on record. Only the second is
  // timed: it must not wait for a line again.
  await print(printer)
  expect(network.list()).toMatchObject([{ fault: 'offline' }])
  const asked = Date.now()
  await print(printer)
  // Whoever waits for its line does so for five seconds.
  expect(Date.now() - asked).toBeLessThan(4000)
})

test('a printer that nobody can reach is no printed ticket', async () => {
  const { device, printer, watch, shown } = await connectPrinter()
  watch()
  await device.close()
  const answer = await printer.printReceipt(ticket)
  expect(answer).toMatchObject({ ok: false, reason: 'print_failed' })
  // The port differs from run to run, so the message is matched by pattern.
  expect(answer.message).toMatch(/^imprimante injoignable 127.0.0.1:\d+ \(auto→ECONNREFUSED\)$/)
  expect(shown.at(-1)).toMatchObject([{ fault: 'offline' }])
})

test('a printer with a line of its own reports its troubles, and gets all jobs on that line', async () => {
  const { device, printer, watch, shown } = await connectPrinter({ dedicated: true })
  // Undefined until something is shown, and null once the printer is known to be well, so
  // `toBeNull` doesn't pass merely because no report has come.
  const fault = () => shown.at(-1)?.[0]?.fault
  watch()
  await printer.printReceipt(ticket)
  device.change({ paper: 'out' })
  await vi.waitFor(() => expect(fault()).toBe('paper_end'))
  expect(await printer.printReceipt(ticket)).toEqual({ ok: false, reason: 'paper_end' })
  device.change({ paper: 'full' })
  await vi.waitFor(() => expect(fault()).toBeNull())
  // Three different jobs start at once and must share the one open line. The ticket refused for
  // lack of paper isn't counted, which leaves two.
  const answers = await Promise.all([printer.printReceipt(ticket), printer.openDrawer(), printer.reset()])
  expect(answers).toEqual([{ ok: true }, { ok: true }, { ok: true }])
  expect([device.tickets.length, device.drawer, device.lines.size]).toEqual([2, 1, 1])
})

test('a line that broke comes back by itself, and nobody is told of a short break', async () => {
  const { device, printer, watch, shown } = await connectPrinter({ dedicated: true })
  watch()
  await printer.printReceipt(ticket)
  device.pullLine()
  await vi.waitFor(() => expect(device.lines.size).toBe(1))
  expect(await printer.printReceipt(ticket)).toEqual({ ok: true })
  // A single report without a fault is all that was shown: the broken line came back before
  // anybody was told.
  expect(shown.flat().map(({ fault }) => fault)).toEqual([null])
})

test('after a ticket that broke off, the next one begins on a line of its own', async () => {
  const { device, printer } = await connectPrinter({ condition: { breaksAfter: 34 } })
  expect(await printer.printReceipt(ticket)).toEqual({ ok: false, reason: 'offline', begun: true })
  device.change({ breaksAfter: null })
  expect(await printer.printReceipt(ticket)).toEqual({ ok: true })
  // The empty row comes first because the broken ticket may have stopped in the middle of a line;
  // the name must not be appended to its remains.
  expect(textOn(device)[0]!.slice(0, 2)).toEqual(['', 'Pizzeria Mezzaluna'])
})

test('a printer that reports nothing by itself is asked until its trouble is over', async () => {
  const { device, printer, watch, shown } = await connectPrinter({
    dedicated: true,
    condition: { noReports: true, coverOpen: true },
  })
  watch()
  await vi.waitFor(() => expect(shown.at(-1)?.[0]?.fault).toBe('cover_open'))
  // The device doesn't announce this change, so the print that follows has to succeed without a
  // report, and the fault must be gone by the time it answers.
  device.change({ coverOpen: false })
  expect(await printer.printReceipt(ticket)).toEqual({ ok: true })
  expect(shown.at(-1)?.[0]?.fault).toBeNull()
})
