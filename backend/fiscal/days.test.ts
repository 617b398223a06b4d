/*
 * Lives through days of sales, corrected payments and day closings at a Belgian shop, then
 * compares what the till reports with what the fiscal module has logged. A plan pairs hours with
 * acts; `live` moves the clock to each hour and runs the act there, so days and hours have to be
 * given in rising order. The acts share two lists, the receipts sold and the totals of the till's
 * own Zs, which later acts and the helpers at the end read back. In these tests the till may close
 * twice a day while the module's Zs each carry a booking date of their own, so a sale can be
 * booked ahead of the calendar.
 */
import { dueAutoDay } from '@zoltpos/closure/auto-day'
import type { ClosureTotals } from '@zoltpos/closure/totals'
import type { EventInput } from '@zoltpos/fdm/event'
import { r2 } from '@zoltpos/pos-core/money'
import { onPaper } from '@zoltpos/receipt/testing'
import { closedPrinter, type PrinterDoor } from '@zoltpos/till/printer'
import type { Till } from '@zoltpos/till/till'
import { expect, test } from 'vitest'
import { closureChannels } from '../closures/channels'
import { autoZ } from '../closures/close'
import { written } from '../receipts/testing'
import { CASHIER, openBelgianShop } from './testing'

const HOUR = 3_600_000

/** A Belgian shop from 4 January on. What each Z says of cash and cards is added up, the till's and the module's. */
async function openForDays(doors: Partial<Till> = {}) {
  const shop = await openBelgianShop(doors)
  const { till, order, pay, receipts, fdm } = shop
  const own: ClosureTotals[] = []
  const sold: string[] = []
  const acts = {
    // The next order takes its id from the length of the list: o0, then o1. The receipt's id is
    // kept because `correct` works on the last one, and so needs a sale before it.
    async sell() {
      sold.push(written(await pay(order(`o${sold.length}`), 10, { staff_id: CASHIER.id })).id!)
    },
    /** The last guest had paid by card. */
    async correct() {
      const payments = [{ media: 'card', amount: 10 }]
      const correction = { receiptId: sold.at(-1)!, payments, staffId: CASHIER.id }
      expect(await receipts['db:receipts:correct-payment'](correction)).toMatchObject({ ok: true })
    },
    async close() {
      const answer = await closureChannels(till)['closure:do']({ type: 'z', staffId: CASHIER.id })
      expect(answer).toMatchObject({ ok: true })
      own.push(answer.totals)
    },
    /** The Z that is due by itself. */
    async auto() {
      const day = dueAutoDay(till.db, till.clock.now(), { enabled: true, time: '23:30' }, 5)
      const z = await autoZ(till, day!)
      // Without this throw a plan could go on after a closing that was skipped, and `own` would
      // lack a Z without anybody noticing.
      if (!z.ok || z.skipped) throw new Error('not closed')
      own.push(z.totals)
    },
  }
  const signed = (operation: string) =>
    fdm.log
      .filter((event) => event.operation === operation)
      .map(({ input }) => input as unknown as EventInput)
  // Adds up one means of payment over all Zs that the module has logged, rounding at every step so
  // that the sum can be compared exactly with the till's.
  const ofModule = (media: string) =>
    signed('REPORT_TURNOVER_Z')
      .flatMap(({ turnover }) => turnover!.payments)
      .filter(({ id }) => id === media)
      .flatMap(({ amount }) => amount)
      .reduce((sum, { totalAmount }) => r2(sum + totalAmount), 0)
  const ofTill = (media: 'cash' | 'card') => own.reduce((sum, totals) => r2(sum + totals[media]), 0)
  return {
    ...shop,
    own,
    /** Hours after midnight of the day of January on which each thing is done. */
    async live(date: number, plan: Plan) {
      for (const [hour, act] of plan) {
        // Hours may run past 24: 25.5 on the 4th is 1530 minutes after its midnight, half past one
        // on the 5th. Rounding to whole minutes makes 8.01 one minute past eight.
        const at = new Date(2027, 0, date, 0, Math.round(hour * 60)).getTime()
        await till.clock.advance(at - till.clock.now())
        await acts[act]()
      }
    },
    /** By how many days the module dates each sale later than its business day. */
    ahead: () =>
      signed('SALE').map(({ bookingDate, posDateTime }) => {
        // Taking four hours off leaves a sale at one in the night of the 5th with the 4th. If the
        // module books it on the 5th, the difference below is 1.
        const [day] = new Date(Date.parse(posDateTime) - 4 * HOUR).toISOString().split('T')
        return (Date.parse(bookingDate) - Date.parse(day!)) / (24 * HOUR)
      }),
    closed: () => signed('REPORT_TURNOVER_Z').map(({ bookingDate }) => bookingDate.slice(-2)),
    takings: () => ({
      module: [ofModule('cash'), ofModule('card')],
      till: [ofTill('cash'), ofTill('card')],
    }),
  }
}

type Plan = readonly (readonly [hour: number, act: 'sell' | 'correct' | 'close' | 'auto'])[]

/**
 * The correction comes after the last Z of the day, so it has to be counted by a later one.
 */
const LUNCH_AND_DINNER: Plan = [
  [12, 'sell'],
  [15, 'close'],
  [19, 'sell'],
  [23, 'close'],
  [23.5, 'correct'],
]
const BAR: Plan = [
  [20, 'sell'],
  [23.5, 'auto'],
  [25, 'sell'],
  [25.5, 'close'],
]

// In both plans the first Z uses up the booking date of the day, so the second sale is booked on
// the next date, one day ahead. The next day's first sale joins that same date, which brings the
// difference back to 0 instead of letting it grow by one a day.
test.each([
  ['after lunch and after dinner', LUNCH_AND_DINNER, [0, 1]],
  ['by itself before midnight and by hand at half past one', BAR, [0, 1]],
])('a shop that closes %s stays in step with the calendar', async (_, plan, ahead) => {
  const { live, ahead: isAhead, closed, takings } = await openForDays()
  const days = [4, 5, 6, 7, 8, 9, 10, 11, 12]
  for (const day of days) await live(day, plan)
  expect(isAhead()).toEqual(days.flatMap(() => ahead))
  // A day off, and one on which nobody thinks of the Z.
  await live(14, [[12, 'sell']])
  await live(15, [
    [12, 'sell'],
    [15, 'close'],
  ])
  expect(isAhead().slice(-2)).toEqual([0, 0])
  // One Z for every date without a gap: the dinner of the 12th was booked on the 13th, and the
  // 14th, which nobody closed, is signed all the same.
  expect(closed()).toEqual(['04', '05', '06', '07', '08', '09', '10', '11', '12', '13', '14', '15'])
  const { module, till } = takings()
  expect(module).toEqual(till)
})

test('a till that its extra Zs have put days ahead comes back, and one whose clock was a year ahead can close', async () => {
  const { till, live, ahead, closed } = await openForDays()
  till.settings.set('fdm.last_z_booking_date', '2027-01-06')
  for (const day of [4, 5, 6, 7, 8]) await live(day, LUNCH_AND_DINNER)
  // With the 6th stored as the last Z, sales from the 4th on are booked on the 7th: 3, 2 and 1
  // days ahead, until the calendar gets there. The lunch Z of the 7th closes that date, and from
  // then on the usual 0 and 1 return.
  expect(ahead()).toEqual([3, 3, 2, 2, 1, 1, 0, 1, 0, 1])
  expect(closed()).toEqual(['07', '08'])
  till.settings.set('fdm.last_z_booking_date', '2028-01-20')
  till.db.write((tx) => tx.prepare("DELETE FROM settings WHERE key = 'fdm.booking_period_id'").run())
  await live(9, LUNCH_AND_DINNER.slice(0, 2))
  // The last two digits belong to 21 January 2028, the day after the stored date, although the
  // clock stands at 9 January 2027.
  expect(closed()).toEqual(['07', '08', '21'])
})

function paperOf() {
  const papers: string[][] = []
  const printer: PrinterDoor = {
    ...closedPrinter,
    async print(lines) {
      papers.push(onPaper(lines))
      return { ok: true }
    },
  }
  return { papers, printer }
}

test('the paper of a day’s second Z says that the module’s follows, also when it is printed again', async () => {
  const { papers, printer } = paperOf()
  const { till, live } = await openForDays({ printer })
  await live(4, LUNCH_AND_DINNER)
  const follows = 'Z du module fiscal : à suivre'
  // Two closings give three papers. The note is on the last one, that of the dinner Z, for which
  // the module has not signed yet.
  expect(papers.map((paper) => paper.includes(follows))).toEqual([false, false, true])
  // Also where it holds nothing but a payment that was put right.
  await live(4, [[23.9, 'close']])
  expect(papers.at(-1)).toContain(follows)
  const closures = closureChannels(till)
  const second = closures['closure:reports']('2027-01-04').at(-1)!
  await closures['closure:print-report'](second.id)
  expect(papers.at(-1)).toContain(follows)
  await live(5, LUNCH_AND_DINNER.slice(0, 2))
  expect(papers.at(-1)).not.toContain(follows)
  // The paper before the till's own sums up two sales of 10, the dinner of the 4th and the lunch
  // of the 5th, which share a booking date.
  expect(papers.at(-2)).toContain('Event N (2) | 20,00')
})

test('a Z that the morning’s first guest has the module sign is printed with the till’s own', async () => {
  const { papers, printer } = paperOf()
  const { live } = await openForDays({ printer })
  await live(4, [[20, 'sell']])
  await live(5, [
    [8, 'sell'],
    [8.01, 'auto'],
  ])
  expect(papers.map((paper) => paper.includes("Z CHIFFRE D'AFFAIRES"))).toEqual([true, false])
})

test('a Z that comes the morning after says how its day ended, as the module’s does', async () => {
  const { live, own, takings } = await openForDays()
  await live(4, [
    [19, 'sell'],
    [20, 'sell'],
  ])
  await live(5, [
    [9, 'correct'],
    [10, 'auto'],
  ])
  // Both sides still count the corrected sale as cash, since the correction was made on the 5th
  // and this Z is about the 4th.
  expect(takings()).toEqual({ module: [20, 0], till: [20, 0] })
  // The money of that card was never in the drawer.
  expect(own[0]).toMatchObject({ expected_drawer: 10 })
  await live(5, [
    [12, 'sell'],
    [23, 'close'],
  ])
  // The second Z takes 10 of cash in with the new sale and 10 out with the correction, so cash
  // stays at 20 and the card gets its 10. The drawer still expects the 10 of the new sale.
  expect(takings()).toEqual({ module: [20, 10], till: [20, 10] })
  expect(own[1]).toMatchObject({ expected_drawer: 10 })
})
