/*
 * Takes a Belgian shop through its working days and checks the X and Z reports: which events the
 * module signed, under which booking date, and what stands on paper. `openDay` gives each test a
 * fresh shop with shortcuts to sell for 10.00 and to close. Most checks read the module's log in
 * order, because a Z moves what follows it to the next booking day. Some tests make the module or
 * the printer fail, and then ask again.
 */
import { dueAutoDay } from '@zoltpos/closure/auto-day'
import { onPaper } from '@zoltpos/receipt/testing'
import { addCashMovement } from '@zoltpos/sale-flow/cash'
import { closedPrinter, type PrinterDoor } from '@zoltpos/till/printer'
import { noErrand } from '@zoltpos/till/testing'
import type { Till } from '@zoltpos/till/till'
import { expect, test, vi } from 'vitest'
import { closureChannels } from '../closures/channels'
import { written } from '../receipts/testing'
import { CASHIER, openBelgianShop } from './testing'

const HOUR = 3_600_000
const by = { staff_id: CASHIER.id }

async function openDay(doors: Partial<Till> = {}) {
  const shop = await openBelgianShop(doors)
  const { till, order, pay, fdm } = shop
  const closures = closureChannels(till, () => {})
  // Numbers the orders o1, o2 and so on within one shop, so that each sale has an id of its own.
  let sold = 0
  return {
    ...shop,
    close: (type: 'x' | 'z') => closures['closure:do']({ type, staffId: CASHIER.id, manual: true }),
    sell: async () => written(await pay(order(`o${++sold}`), 10, by)),
    /** What the module signed: operation and day. */
    days: () => fdm.log.map(({ operation, input }) => `${operation} ${input.bookingDate}`),
  }
}

test('an X reads the day, a Z closes it, and a second Z signs nothing', async () => {
  const { till, close, sell, days, fdm } = await openDay()
  await till.fiscal.belgian.signWork(CASHIER.id, 'IN', noErrand)
  await sell()
  await sell()
  // An X takes no number, so the Z after it is still the first.
  expect(await close('x')).toMatchObject({ ok: true, fdm: { reportNo: null } })
  const z = await close('z')
  expect(z).toMatchObject({ ok: true, fdm: { reportNo: 1, bookingDate: '2027-01-04' } })
  expect(await close('z')).toMatchObject({ ok: false, code: 'FDM_DAY_CLOSED' })
  // The evening ends after the Z: that alone is nothing to close.
  await till.fiscal.belgian.signDrawerOpen(CASHIER.id)
  await addCashMovement(till, { type: 'out', amount: 20, staffId: CASHIER.id })
  await till.fiscal.belgian.signWork(CASHIER.id, 'OUT', noErrand)
  expect(await close('z')).toMatchObject({ ok: false, code: 'FDM_DAY_CLOSED' })
  // Work in, two sales, two reports for the X and two for the Z, then drawer, cash movement and
  // work out. Neither refused Z added anything.
  expect(fdm.log).toHaveLength(10)
  // The clock still stands on the 4th. It is the Z that moves the booking date on.
  expect(days().at(-1)).toBe('WORK_OUT 2027-01-05')

  const { turnoverEventId, userEventId } = (z as { fdm: { turnoverEventId: string; userEventId: string } })
    .fdm
  // A report comes in two halves, turnover and users, and the paper needs the event ids of both.
  // Of the 20.00 at 12%, 20 / 1.12 = 17.86 is net and 2.14 is VAT.
  const paper = onPaper(till.fiscal.belgian.reportLines(turnoverEventId, userEventId))
  expect(paper).toEqual(
    expect.arrayContaining([
      "Z CHIFFRE D'AFFAIRES",
      'Event N (2) | 20,00',
      '12,00% B    17,86    2,14   20,00',
      '  Food | 20,00',
      '  Espèces | 20,00',
      'Tickets de formation | 0 / 0,00',
      `Ada - NISS ${CASHIER.insz}`,
      '  Présence IN 04.01.2027 10:00',
    ]),
  )

  await sell()
  expect(days().at(-1)).toBe('SALE 2027-01-05')
})

test('a day that nobody closed gets its Z before the first sale of the next', async () => {
  const { till, sell, days } = await openDay()
  await sell()
  // 04:59 on the next morning is still the same day.
  await till.clock.advance(19 * HOUR - 60_000)
  await sell()
  // The shop opened at 10:00, so 19 hours later it is 05:00 and the day turns. The third sale
  // first brings both Z reports, still dated the 4th, and is then booked on the 5th.
  await till.clock.advance(60_000)
  await sell()
  expect(days()).toEqual([
    'SALE 2027-01-04',
    'SALE 2027-01-04',
    'REPORT_TURNOVER_Z 2027-01-04',
    'REPORT_USER_Z 2027-01-04',
    'SALE 2027-01-05',
  ])
})

test('a Z whose second half got lost is whole when somebody asks again, and is not made twice', async () => {
  const { sell, close, days, fdm } = await openDay()
  await sell()
  // Only the users' half fails, and only once, so the turnover half is already signed when the Z
  // is asked for again.
  fdm.fault({ operation: 'SignReportUserZ', reply: 'hang up', times: 1 })
  expect(await close('z')).toMatchObject({ ok: false, fiscal_error: true })
  expect(await close('z')).toMatchObject({ ok: true, fdm: { reportNo: 1 } })
  // The sale and one report of each kind: the second attempt added just the half that was lacking,
  // under the same number 1.
  expect(days()).toHaveLength(3)
})

test('a Z that didn’t come out of the printer is printed from the list of its day', async () => {
  const papers: string[][] = []
  const printer: PrinterDoor = {
    ...closedPrinter,
    async print(lines) {
      // Kept before the answer is given, so the failed papers can be compared too. The first two,
      // both halves of the Z, run out of paper; later ones succeed.
      papers.push(onPaper(lines))
      return papers.length > 2 ? { ok: true } : { ok: false, reason: 'paper_end' }
    },
  }
  const { till, sell, close } = await openDay({ printer })
  await sell()
  // The Z stands although its paper failed: the day is closed and only the printing is left to do.
  expect(await close('z')).toMatchObject({ ok: true, print_failed: true })
  const closures = closureChannels(till)
  const reports = closures['closure:reports']('2027-01-04')
  // Both halves are listed, but only one bears the number.
  expect(reports).toMatchObject([{ report_no: 1 }, { report_no: null }])
  // Somebody takes the shop over meanwhile.
  till.settings.set('cloud.company_name', 'Bar Bob')
  for (const { id } of reports) expect(await closures['closure:print-report'](id)).toEqual({ ok: true })
  // Same text as at closing, although the company's name has changed since: a reprint shows the
  // shop as it was.
  expect(papers.slice(2)).toEqual(papers.slice(0, 2))
  expect(closures['closure:reports']('2027-01-05')).toEqual([])
})

test('the automatic Z closes what is open up to its day, once', async () => {
  const { till, sell, days, run } = await openDay()
  const { signAutoZ } = till.fiscal.belgian
  await sell()
  expect(await signAutoZ('2027-01-04')).toMatchObject({ reportNo: 1, bookingDate: '2027-01-04' })
  // Asking again for a closed day is no error, and the log stays at three entries: the sale and
  // the two reports.
  expect(await signAutoZ('2027-01-04')).toBe('already')
  expect(days()).toHaveLength(3)
  // In training there is no automatic Z, which the null tells apart from 'already'.
  run("INSERT INTO settings (key, value) VALUES ('fdm.training', '1')")
  expect(await signAutoZ('2027-01-05')).toBeNull()
})

test('training is signed as training, and counts in no turnover', async () => {
  const { till, channels, sell, close, row, fdm } = await openDay()
  channels['fdm:config:set']({ be: { training: true } })
  const receipt = await sell()
  expect(receipt).toMatchObject({ fdm: { training: true } })
  // The receipt is marked in the till's own table as well, and its cloud status is disabled.
  expect(row('SELECT training, cloud_status FROM receipts')).toEqual({
    training: 1,
    cloud_status: 'disabled',
  })
  expect(fdm.log[0]?.answer).toMatchObject({ fdmRef: { eventLabel: 'T' } })
  channels['fdm:config:set']({ be: { training: false } })
  // A normal sale in the same day, so that the Z has one of each: 10.00 as turnover and 10.00
  // counted apart as training.
  await sell()
  const { fdm: z } = (await close('z')) as { fdm: { turnoverEventId: string; userEventId: string } }
  const paper = onPaper(till.fiscal.belgian.reportLines(z.turnoverEventId, z.userEventId))
  expect(paper).toEqual(expect.arrayContaining(['Event N (1) | 10,00', 'Tickets de formation | 1 / 10,00']))
})

test('a report names each medium, not the card that paid first', async () => {
  const { till, order, pay, close } = await openDay()
  order('gifts', [{ unit_price: 10 }])
  // Two media make up the 10.00. Their labels hold a card number and a brand, neither of which may
  // reach the report.
  const payments = [
    { media: 'gift_card', amount: 6, label: '29316766139177' },
    { media: 'card_debit', amount: 4, label: 'Kiosque · Bancontact' },
  ]
  written(await pay('gifts', 10, { ...by, payments }))
  const x = (await close('x')) as { fdm: { turnoverEventId: string; userEventId: string } }
  const { turnoverEventId, userEventId } = x.fdm
  const paper = onPaper(till.fiscal.belgian.reportLines(turnoverEventId, userEventId))
  expect(paper).toEqual(expect.arrayContaining(['  Carte cadeau | 6,00', '  Carte de débit | 4,00']))
  // The lines are joined first, so the labels are looked for in the whole paper.
  expect(paper.join()).not.toMatch(/29316766139177|Bancontact/)
})

test('a payment that is corrected after its Z stands in the next one, for the module and for the till', async () => {
  const { till, sell, close, receipts } = await openDay()
  const { id } = await sell()
  await close('z')
  await till.clock.advance(24 * HOUR)
  await sell()
  // The first sale was paid in cash and is already in a closed Z. It becomes a card payment only
  // now, a day later.
  const payments = [{ media: 'card', amount: 10 }]
  const correction = { receiptId: id, payments, staffId: CASHIER.id }
  expect(await receipts['db:receipts:correct-payment'](correction)).toMatchObject({ ok: true })
  const z = await close('z')
  // Revenue is the second sale alone. Its 10 in cash less the 10 moved away leaves 0, and the card
  // has 10 without a sale of its own that day.
  expect(z.totals).toMatchObject({ revenue: 10, cash: 0, card: 10, expected_drawer: 10 })
  const { turnoverEventId, userEventId } = (z as { fdm: { turnoverEventId: string; userEventId: string } })
    .fdm
  const paper = onPaper(till.fiscal.belgian.reportLines(turnoverEventId, userEventId))
  expect(paper).toEqual(expect.arrayContaining(['  Espèces | 0,00', '  Carte | 10,00']))
})

test('the till’s Z has what the module closed: the sale that it was signing, not the next', async () => {
  const { till, close, order, pay, fdm, days } = await openDay()
  // The delay keeps the first sale under way long enough for the Z to be asked for in the middle
  // of it.
  fdm.fault({ operation: 'SignSale', delayMs: 30, times: 1 })
  const signed = pay(order('a'), 10, by)
  // Waits until the module has received the sale, not until it has answered. Looking every
  // millisecond matters, as the answer comes after only 30.
  await vi.waitFor(() => expect(fdm.state.heard).toBe(1), { interval: 1 })
  // Both start before either is awaited, so the Z and the next sale queue up behind the sale that
  // is being signed.
  const [z, next] = [close('z'), pay(order('b'), 10, by)]
  expect(await z).toMatchObject({ ok: true, totals: { revenue: 10 } })
  written(await signed)
  written(await next)
  expect(days().map((day) => day.split(' ')[0])).toEqual([
    'SALE',
    'REPORT_TURNOVER_Z',
    'REPORT_USER_Z',
    'SALE',
  ])
  // The till must draw the line where the module did: order a belongs to the Z, b is still open.
  const open = till.db.prepare('SELECT order_id FROM receipts WHERE closed_z_id IS NULL').all()
  expect(open).toEqual([{ order_id: 'b' }])
})

test('what is sold after a Z is the next day’s for the module, and no automatic Z of the till takes it', async () => {
  const { till, close, sell } = await openDay()
  await sell()
  expect(await close('z')).toMatchObject({ ok: true })
  await sell()
  // Asks whether an automatic Z set for 23:00 is due at the given moment, and for which day.
  const due = (at: number) => dueAutoDay(till.db, at, { enabled: true, time: '23:00' }, 5)
  const night = new Date(2027, 0, 4, 23).getTime()
  // At 23:00 on the 4th the late sale is left alone, since it counts for the 5th; 24 hours later
  // that day is due.
  expect([due(night), due(night + 24 * HOUR)]).toEqual([null, '2027-01-05'])
})

test('a module that isn’t initialised yet answers its test, and says what it lacks', async () => {
  const { channels, fdm } = await openBelgianShop()
  expect(await channels['fdm:test']()).toMatchObject({ ok: true, initialized: true })
  // The module still answers, so the test returns what is lacking instead of throwing.
  fdm.fault({ lacks: 'RTC not set' })
  expect(await channels['fdm:test']()).toMatchObject({ ok: false, initialized: false, lacks: 'RTC not set' })
})
