/*
 * Closes days by hand and by the automatic loop, on a test store with a clock that moves only when
 * a test advances it. Each test starts at 21:55 on 6 January 2027 with one receipt of 10, and the
 * back office asks for the Z at 22:00. The results are read from three places: the receipts in the
 * store, the events sent to the interface, and the requests in `cloud.asked`. Printers and fiscal
 * devices are absent unless a test puts its own in.
 */
import { accepted, type TestCloud, testCloud } from '@zoltpos/cloud-sync/line/testing'
import type { Store } from '@zoltpos/local-db/store'
import { openTestStore } from '@zoltpos/local-db/testing'
import { RtError } from '@zoltpos/pos-core/fiscal-italy/rt-error'
import { utcStamp } from '@zoltpos/pos-core/time'
import { onPaper, storeSale } from '@zoltpos/receipt/testing'
import { type HandClock, handClock } from '@zoltpos/runtime/clock'
import { addCashMovement, cashSummary } from '@zoltpos/sale-flow/cash'
import { type FdmReports, noFiscalDevices } from '@zoltpos/till/fiscal'
import { closedPrinter } from '@zoltpos/till/printer'
import { testTill } from '@zoltpos/till/testing'
import { beforeEach, expect, test, vi } from 'vitest'
import { openCounter, written } from '../receipts/testing'
import { startAutoZ, tellInterruptedZ } from './auto-z'
import { closureChannels } from './channels'
import { publishTerminalReports } from './terminal-reports'

const MINUTE = 60_000
const reports: FdmReports = {
  turnover: { eventId: 't' },
  user: { eventId: 'u' },
  bookingDate: '2027-01-06',
  bookingPeriodId: 'p',
  reportNo: 4,
}

let db: Store
let clock: HandClock
let printed: string[]
let cloud: TestCloud

beforeEach(() => {
  db = openTestStore()
  // Five minutes before the Z is due, so a few minutes on the clock separate "not yet" from
  // "closed".
  clock = handClock(new Date(2027, 0, 6, 21, 55).getTime())
  printed = []
  cloud = testCloud(() => accepted({ enabled: true, time: '22:00' }))
  storeSale(db, { at: new Date(2027, 0, 6, 12), receipt: { id: 'a', total: 10, amount_cash: 10 } })
})

const printer = {
  ...closedPrinter,
  // Keeps what would be on paper in `printed`, so that tests can check the order of lines and that
  // nothing came out.
  async print(lines: Parameters<typeof onPaper>[0]) {
    printed.push(...onPaper(lines))
    return { ok: true } as const
  },
}

/**
 * Replaces single methods of the Belgian module; the rest behaves as on a till without fiscal
 * devices.
 */
const belgian = (module: Partial<(typeof noFiscalDevices)['belgian']>) => ({
  ...noFiscalDevices,
  belgian: { ...noFiscalDevices.belgian, ...module },
})

/**
 * One receipt without a closing time is enough to call the day open.
 */
const isOpen = () => db.prepare('SELECT 1 FROM receipts WHERE closed_z_at IS NULL').get() !== undefined

test('a till without printer and fiscal devices closes its day and makes a backup', async () => {
  const afterZ = vi.fn()
  const channels = closureChannels(testTill(db, { clock }), afterZ)
  expect(await channels['closure:do']({ type: 'x', manual: true })).toMatchObject({
    ok: true,
    print_failed: false,
    fdm: null,
    totals: { revenue: 10 },
  })
  // The X leaves the receipt open and starts no backup; the Z after it does both, once.
  expect([isOpen(), afterZ.mock.calls.length]).toEqual([true, 0])
  expect(await channels['closure:do']({ type: 'z' })).toMatchObject({ ok: true, print_failed: false })
  expect([isOpen(), afterZ.mock.calls.length]).toEqual([false, 1])
})

test('a paid kiosk order whose kitchen works from paper is over with the day; a cake for tomorrow is not', async () => {
  const { till, order, pay, rows } = openCounter()
  // The three orders differ in one point each: the cake didn't come from a kiosk, and Kiosk 8
  // hasn't paid. Only the first is both from a kiosk and paid, so the Z ends that one alone.
  order('k', [{}], { type: 'takeaway', customer_name: 'Kiosk 7', origin_device: 'KIOSK-1' })
  order('cake', [{}], { type: 'takeaway', customer_name: 'Emma' })
  order('unpaid', [{}], { type: 'takeaway', customer_name: 'Kiosk 8', origin_device: 'KIOSK-1' })
  for (const id of ['k', 'cake']) written(await pay(id, 10))
  const open = () => rows("SELECT id FROM orders WHERE status <> 'closed'")
  expect(open()).toHaveLength(3)
  expect(await closureChannels(till)['closure:do']({ type: 'z' })).toMatchObject({ ok: true })
  expect(open()).toEqual([{ id: 'cake' }, { id: 'unpaid' }])
})

test('the fiscal report is printed before the till’s own, and a failing printer is told', async () => {
  const fiscal = belgian({
    signReports: async () => reports,
    reportLines: () => [{ kind: 'text', text: 'FDM' }],
  })
  const close = (door: typeof closedPrinter) =>
    closureChannels(testTill(db, { clock, fiscal, printer: door }))['closure:do']({ type: 'z' })
  expect(await close(printer)).toMatchObject({
    ok: true,
    fdm: { turnoverEventId: 't', userEventId: 'u', bookingDate: '2027-01-06', reportNo: 4 },
  })
  expect(printed.slice(0, 3)).toEqual(['FDM', 'ZoltPos', 'CLÔTURE Z'])
  // A jam is no refusal: the answer is still ok and only says that the paper is missing.
  const jammed = { ...closedPrinter, print: async () => ({ ok: false, reason: 'paper_jam' }) as const }
  expect(await close(jammed)).toMatchObject({ ok: true, print_failed: true })
})

test.each([
  ['x', belgian({ signReports: () => Promise.reject(new Error('no card')) }), 'FDM X: no card', true],
  ['z', belgian({ signReports: () => Promise.reject(new Error('no card')) }), 'FDM Z: no card', true],
  [
    'z',
    {
      ...noFiscalDevices,
      italian: {
        ...noFiscalDevices.italian,
        zReport: () => Promise.reject(new RtError('no paper', { code: 'PAPER_OUT' })),
      },
    },
    'RT Z: no paper',
    undefined,
  ],
])(
  'a %s that the fiscal device refuses closes and prints nothing',
  async (type, fiscal, reason, fiscal_error) => {
    const answer = await closureChannels(testTill(db, { clock, fiscal, printer }))['closure:do']({ type })
    // The reason has the prefix of the device that refused, and the totals come along although
    // nothing was closed. `fiscal_error` is set for the Belgian refusals and absent for the
    // Italian one, which brings its own code and message instead.
    expect(answer).toMatchObject({ ok: false, reason, totals: { revenue: 10 } })
    expect('fiscal_error' in answer ? answer.fiscal_error : undefined).toBe(fiscal_error)
    if (reason.startsWith('RT')) expect(answer).toMatchObject({ code: 'PAPER_OUT', message: 'no paper' })
    expect([isOpen(), printed]).toEqual([true, []])
  },
)

test('the day closes by itself at the time that the back office set, once', async () => {
  const till = testTill(db, { clock, cloud, printer })
  startAutoZ(till)
  // It is 21:59 now and the day must still be open; ten minutes later, at 22:09, it must be
  // closed.
  await clock.advance(4 * MINUTE)
  expect(isOpen()).toBe(true)
  await clock.advance(10 * MINUTE)
  expect(isOpen()).toBe(false)
  expect(till.events.sent).toEqual([
    { name: 'z-auto:status', args: [{ status: 'done', date: '2027-01-06', revenue: 10, tickets: 1 }] },
  ])
  // The settings are read once, as 14 minutes is less than the half hour they are kept; the other
  // request reports the Z. The loop passes several times after 22:00, yet one report is printed.
  expect(cloud.asked.map(({ path }) => path)).toEqual(['/api/pos/z-auto', '/api/pos/z-auto/event'])
  expect(printed.filter((line) => line === 'CLÔTURE Z')).toHaveLength(1)
})

test('a report that didn’t come out at night is told to whoever comes in the morning', async () => {
  const jammed = { ...closedPrinter, print: async () => ({ ok: false, reason: 'paper_out' }) as const }
  const till = testTill(db, { clock, cloud, printer: jammed })
  startAutoZ(till)
  await clock.advance(14 * MINUTE)
  // The Z counts as done, and the event itself carries the missing print.
  expect(till.events.sent).toMatchObject([{ args: [{ status: 'done', tickets: 1, print_failed: true }] }])
})

test('the takings that went out before the float was counted stay listed, and off the sum', async () => {
  const till = testTill(db, { clock })
  await closureChannels(till)['closure:do']({ type: 'z' })
  // The 150 leaves before the opening float of 100 is counted a minute later. The float therefore
  // already reflects it: 100 is expected and not minus 50, while both movements stay in the list,
  // newest first.
  await addCashMovement(till, { type: 'out', amount: 150 })
  await clock.advance(MINUTE)
  await addCashMovement(till, { type: 'opening', amount: 100 })
  const listed = [{ amount: 100 }, { amount: 150 }]
  expect(cashSummary(till)).toMatchObject({ expected: 100, cash_sales: 0, cash_out: 0, movements: listed })
})

test('where the day changes at night, a bar’s evening keeps its float and its cash until then', async () => {
  cloud.reply = () => accepted({ enabled: true, time: '23:59' })
  const till = testTill(db, { clock, cloud })
  till.settings.set('fdm.sce_enabled', '1')
  startAutoZ(till)
  await addCashMovement(till, { type: 'opening', amount: 150 })
  // It is 01:55 on the next calendar day, but the sale still belongs to the evening before: a
  // float of 150 plus 10 and 20 makes 180.
  await clock.advance(4 * 60 * MINUTE)
  storeSale(db, { at: clock.now(), receipt: { id: 'night', total: 20, amount_cash: 20 } })
  expect(cashSummary(till)).toMatchObject({ opening: 150, expected: 180 })
  // At 04:55 nothing may have been sent. Ten minutes later the business day has changed, and one Z
  // covers both receipts, 30 in all, under the date of the 6th.
  await clock.advance(3 * 60 * MINUTE)
  expect(till.events.sent).toEqual([])
  await clock.advance(10 * MINUTE)
  const done = { status: 'done', date: '2027-01-06', revenue: 30, tickets: 2 }
  expect(till.events.sent.map(({ args }) => args[0])).toEqual([done])
})

test('the day closes also while nobody can say whose the till’s new token is', async () => {
  const till = testTill(db, { clock, printer })
  till.settings.set('pos_token', 'new')
  // No back office is set up to answer here, so the time comes from the till's own settings.
  till.settings.set('z_auto.time', '22:00')
  startAutoZ(till)
  await clock.advance(14 * MINUTE)
  expect(isOpen()).toBe(false)
})

test('a clock that was ahead and is put right leaves no automatic Z out, and no receipt', async () => {
  const till = testTill(db, { clock, cloud, printer })
  startAutoZ(till)
  // The clock runs to 21:55 on the 7th, and the Z of the 6th is made on the way. After it is put
  // back, the 6th comes a second time, with a sale on a day that already has its Z. By 22:05 on
  // the 7th each of the receipts must be closed all the same.
  await clock.advance(24 * 60 * MINUTE)
  storeSale(db, { at: clock.now(), receipt: { id: 'ahead', total: 10, amount_cash: 10 } })
  clock.putBack(24 * 60 * MINUTE)
  await clock.advance(10 * MINUTE)
  storeSale(db, { at: clock.now(), receipt: { id: 'next', total: 10, amount_cash: 10 } })
  await clock.advance(24 * 60 * MINUTE)
  expect(isOpen()).toBe(false)
})

test('a receipt that is dated ahead closes no day on which nothing was sold', async () => {
  const till = testTill(db, { clock, cloud, printer })
  startAutoZ(till)
  await clock.advance(40 * 60 * MINUTE)
  // It is 13:55 on the 8th and this receipt bears the 9th. Nothing was sold on the 7th, so there
  // is no day to close yet.
  storeSale(db, { at: clock.now() + 24 * 60 * MINUTE, receipt: { id: 'ahead', total: 10, amount_cash: 10 } })
  await clock.advance(20 * MINUTE)
  expect(isOpen()).toBe(true)
  storeSale(db, { at: clock.now(), receipt: { id: 'today', total: 10, amount_cash: 10 } })
  // This ends at 14:15 on the 9th, before the Z of that day is due. The receipt dated ahead is
  // closed nevertheless, after the real sale of the 8th has given that day its Z.
  await clock.advance(24 * 60 * MINUTE)
  expect(isOpen()).toBe(false)
})

test('a refused automatic Z is told each time and comes again after ten minutes', async () => {
  const fiscal = belgian({ signAutoZ: () => Promise.reject(new Error('no card')) })
  const till = testTill(db, { clock, cloud, fiscal })
  startAutoZ(till)
  // At 22:15 there have been two attempts, the first when the Z fell due and the second ten
  // minutes later. Each failure is told, and the day stays open.
  await clock.advance(20 * MINUTE)
  const failed = { status: 'failed', date: '2027-01-06', reason: 'no card' }
  expect(till.events.sent.map(({ args }) => args[0])).toEqual([failed, failed])
  expect(isOpen()).toBe(true)
})

test('yesterday’s Z comes as soon as the fiscal printer is on again, but not each minute when it refuses', async () => {
  const printerIs = { on: false, refusing: true }
  let asked = 0
  const italian = {
    ...noFiscalDevices.italian,
    isReady: async () => printerIs.on,
    async zReport() {
      asked++
      if (!printerIs.on || printerIs.refusing) throw new Error('no report')
    },
  }
  startAutoZ(testTill(db, { clock, cloud, fiscal: { ...noFiscalDevices, italian } }))
  // The printer is off when the Z falls due, so one attempt fails, and no other follows in these
  // minutes.
  await clock.advance(12 * MINUTE)
  expect(asked).toBe(1)
  printerIs.on = true
  // Now that it is on, the loop tries without waiting out the ten minutes. It is refused by a
  // printer that is ready, so the following minutes bring no further attempt.
  await clock.advance(3 * MINUTE)
  expect(asked).toBe(2)
  printerIs.on = false
  // With the printer off, only the ordinary retry is left, which makes the third attempt. It fails
  // because of the printer again, so the loop watches once more for its return.
  await clock.advance(10 * MINUTE)
  expect(asked).toBe(3)
  Object.assign(printerIs, { on: true, refusing: false })
  await clock.advance(MINUTE)
  expect(isOpen()).toBe(false)
})

test('a till that isn’t connected, or follows another one, leaves the day open', async () => {
  startAutoZ(testTill(db, { clock }))
  // Both tills work on the same receipts, so the day stays open only if neither closes it: the
  // first has no back office, the second has one but is a terminal.
  startAutoZ(testTill({ ...db }, { clock, cloud, fiscal: belgian({ isTerminal: () => true }) }))
  await clock.advance(60 * MINUTE)
  expect(isOpen()).toBe(true)
})

test('a Z that a stop of the till cut short is reported after the next start', async () => {
  // A row that still says `running` is what a Z leaves behind when the till stops in the middle of
  // it.
  db.write((tx) =>
    tx
      .prepare(
        `INSERT INTO z_closures (id, business_date, source, status) VALUES ('z', '2027-01-05', 'auto', 'running')`,
      )
      .run(),
  )
  const till = testTill(db, { clock, cloud })
  tellInterruptedZ(till)
  expect(cloud.asked[0]?.body).toEqual({
    type: 'needs_review',
    business_date: '2027-01-05',
    z_id: 'z',
    reason: 'interrupted',
  })
  // The back office was told at once; the interface hears of it after 15 seconds, when its windows
  // are open.
  await clock.advance(15_000)
  expect(till.events.sent[0]?.args).toEqual([{ status: 'needs_review', date: '2027-01-05' }])
})

test('a terminal makes no Z: what a kiosk’s guests have paid leaves its board when the next day begins', async () => {
  const shop = openCounter({ clock, fiscal: belgian({ isTerminal: () => true }) })
  shop.till.settings.set('fdm.sce_enabled', true)
  const created_at = utcStamp(clock.now())
  const fields = { type: 'takeaway', customer_name: '7', status: 'in-progress', created_at }
  written(await shop.pay(shop.order('kiosk-7', [{}], fields), 10))
  shop.order('kiosk-8', [{}], fields)
  const stop = startAutoZ(shop.till)
  const left = () =>
    shop.rows("SELECT id FROM orders WHERE status <> 'closed' ORDER BY id").map(({ id }) => id)
  // At 04:55 the business day hasn't changed yet, so both orders are still there. Ten minutes
  // later the paid one is gone, and the unpaid one stays.
  await clock.advance(7 * 60 * MINUTE)
  expect(left()).toEqual(['kiosk-7', 'kiosk-8'])
  await clock.advance(10 * MINUTE)
  expect(left()).toEqual(['kiosk-8'])
  stop()
})

test('reports of terminals are printed, and the cashier reads which were not', async () => {
  // Only the report with the event `t` has lines to print. The other gives an empty list, which
  // counts as not printed, so the result is 1 and its notice sends the cashier to the list of
  // reports.
  const reportLines = (id: string) => (id === 't' ? [{ kind: 'text', text: 'FDM' } as const] : [])
  const till = testTill(db, { fiscal: belgian({ reportLines }), printer })
  const missing = { ...reports, turnover: { eventId: 'gone' }, supplementary: true }
  expect(await publishTerminalReports(till, [{ ...reports, supplementary: false }, missing])).toBe(1)
  const [notices] = till.events.sent[0]!.args as [{ message: string }[]]
  expect(notices.map(({ message }) => message)).toEqual([
    'Rapport Z n° 4 du 2027-01-06 (ventes des terminaux), imprimé',
    'Rapport Z supplémentaire n° 4 (AM art. 25) pour le 2027-01-06 — impression impossible, voir la liste des rapports',
  ])
})
