/*
 * Runs closures against a real store and checks what they count, which documents they mark and
 * what they queue for the back office. Sales and cash movements are written with chosen times, the
 * till gets a clock set by hand, and the fiscal device and printer are replaced by functions that
 * answer, refuse or hang. Some tests call `zTotals` on a fresh snapshot instead, which lets them
 * add documents step by step without closing anything. The last one works on a database file, to
 * go back to copies of it.
 */
import fs from 'node:fs'
import { appendReceiptToChain } from '@zoltpos/integrity/chain'
import { backupDatabase } from '@zoltpos/local-db/backup/backups'
import { initDatabase } from '@zoltpos/local-db/database'
import { emptyFolder } from '@zoltpos/local-db/file/fixtures'
import type { Store } from '@zoltpos/local-db/store'
import { openTestStore } from '@zoltpos/local-db/testing'
import { utcStamp } from '@zoltpos/pos-core/time'
import { storeSale } from '@zoltpos/receipt/testing'
import { handClock } from '@zoltpos/runtime/clock'
import { testTill } from '@zoltpos/till/testing'
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { dueAutoDay } from './auto-day'
import { recoverInterruptedZ, runZ, serialize, type ZActs } from './run'
import { zSnapshot, zTotals } from './totals'

const today = '2027-01-06'
/**
 * Local time in January 2027. Hour 24 rolls over to midnight of the next day, so `at(24) - 1000`
 * is the last second of the 6th.
 */
const at = (hour: number, day = 6) => new Date(2027, 0, day, hour).getTime()
const manual = { day: today, hour: 0, source: 'manual' } as const
const auto = { day: today, hour: 0, source: 'auto' } as const
/**
 * A till without fiscal reports whose printer works; tests override the one act they are about.
 */
const acts: ZActs = { fiscal: async () => null, print: async () => true }

let db: Store
let till: ReturnType<typeof testTill>

beforeEach(() => {
  db = openTestStore()
  till = testTill(db, { clock: handClock(at(14)) })
})

const sell = (id: string, soldAt: number, receipt = {}) =>
  storeSale(db, { at: soldAt, receipt: { id, total: 10, amount_cash: 10, ...receipt } })

/**
 * Unless told otherwise, a movement lies at noon of the day before `today`.
 */
const move = (id: string, type: string, amount: number, movedAt = at(12, 5)) =>
  db.write((tx) =>
    tx
      .prepare('INSERT INTO cash_movements (id, type, amount, created_at) VALUES (?, ?, ?, ?)')
      .run(id, type, amount, utcStamp(movedAt)),
  )

/** Receipt → the Z that closed it, if one has. */
const closedBy = () =>
  Object.fromEntries(
    db
      .prepare<{ id: string; z: string | null }>('SELECT id, closed_z_id AS z FROM receipts ORDER BY id')
      .all()
      .map(({ id, z }) => [id, z]),
  )

/**
 * The archive has no `id` field of its own, so the spread leaves the queue's id, which is that of
 * the Z.
 */
const archives = () =>
  db
    .prepare<{ id: string; payload: string }>('SELECT id, payload FROM closure_outbox')
    .all()
    .map(({ id, payload }) => ({ id, ...JSON.parse(payload) }))

test('the totals of a day: change stays out of the cash, refunds and voids are told apart', () => {
  sell('a', at(10), { total: 42.5, amount_cash: 50, amount_change: 7.5 })
  sell('b', at(11), { total: 30, amount_cash: 0, amount_card: 10, payment_method: 'mixed' })
  sell('c', at(12), { total: -5, amount_cash: -5, refund_of: 'a' })
  sell('d', at(12), { total: 8, amount_cash: 8, voided: 1 })
  sell('e', at(12), { total: 99, amount_cash: 99, training: 1 })
  db.write((tx) =>
    tx
      .prepare(
        `INSERT INTO receipt_payments (id, receipt_id, media, amount) VALUES ('p', 'b', 'gift_card', 19)`,
      )
      .run(),
  )
  move('m1', 'opening', 100)
  move('m2', 'in', 20)
  move('m3', 'out', 50)
  // Revenue is 42.5 + 30 - 5 = 67.5 and cash 50 - 7.5 - 5 = 37.5. Card 10 and gift card 19 leave 1
  // of the revenue unexplained. The drawer is 37.5 + 100 + 20 - 50 = 107.5, with movements from
  // the day before, as no Z has closed them.
  expect(zTotals(db, zSnapshot(db, { day: today, hour: 0 }, at(14)), today)).toEqual({
    date: today,
    revenue: 67.5,
    tickets: 3,
    cash: 37.5,
    card: 10,
    other: 19,
    others: { gift_card: 19 },
    unexplained: 1,
    refunds: 5,
    refund_count: 1,
    voided_total: 8,
    voided_count: 1,
    opening: 100,
    cash_in: 20,
    cash_out: 50,
    expected_drawer: 107.5,
  })
})

test('a Z takes everything that no Z has closed, older days and training too, and each document once', async () => {
  sell('old', at(9, 3))
  // Sold at the very instant the clock shows, which still belongs to this Z.
  sell('morning', at(14))
  sell('at once', at(14))
  sell('training', at(10), { training: 1 })
  const selling = async () => sell('later', at(14))
  // All three wait in the same queue, so the sale comes after the first Z has finished. It bears
  // the same time as the earlier ones, yet goes to the second Z: the mark on the receipt decides,
  // not the clock.
  const [first, , second] = await Promise.all([
    runZ(till, manual, acts),
    serialize(till, selling),
    runZ(till, manual, acts),
  ])
  if (!first.ok || first.skipped || !second.ok || second.skipped) throw new Error('not closed')
  expect(closedBy()).toEqual({
    old: first.id,
    morning: first.id,
    'at once': first.id,
    training: first.id,
    later: second.id,
  })
  expect([first.totals.tickets, second.totals.tickets]).toEqual([3, 1])
  // The window opens at the oldest counted receipt because that lies before the day's own start.
  expect(archives()[0]).toMatchObject({
    id: first.id,
    receipt_ids: ['old', 'morning', 'at once'],
    training_ids: ['training'],
    window_from: '2027-01-03 09:00:00',
    window_to: '2027-01-06 14:00:00',
  })
})

test('a device that refuses closes nothing; the automatic Z tries again after ten minutes', async () => {
  sell('a', at(9))
  till.clock = handClock(at(23))
  // The rejection comes back as a result with `ok: false`; `finish` is not reached, so the receipt
  // stays unmarked.
  const refuse = { ...acts, fiscal: () => Promise.reject(new Error('paper')) }
  expect(await runZ(till, auto, refuse)).toMatchObject({ ok: false, reason: 'paper' })
  expect(closedBy()).toEqual({ a: null })
  const due = (minutes: number) =>
    dueAutoDay(db, at(23) + minutes * 60_000, { enabled: true, time: '22:00' }, 0)
  expect([due(9), due(10)]).toEqual([null, today])
})

test('a till killed while the device works leaves the documents to the next Z', async () => {
  sell('a', at(9))
  // The device never answers, so the run stays behind as `running`, its first transaction already
  // committed.
  void runZ(till, auto, { ...acts, fiscal: () => new Promise(() => {}) })
  await till.clock.advance(0)

  // The hanging run never gives up its turn. The restarted till therefore gets a store object of
  // its own over the same data, or its Z would wait forever.
  const restarted = testTill({ ...db }, { clock: handClock(at(23)) })
  expect(recoverInterruptedZ(restarted)).toMatchObject([{ business_date: today }])
  // The first call has changed the status, so there is nothing left to recover.
  expect(recoverInterruptedZ(restarted)).toEqual([])
  expect(dueAutoDay(db, at(23), { enabled: true, time: '22:00' }, 0)).toBeNull()
  // The interrupted run still holds this day, so `begin` cannot insert another one. The receipt
  // stays open until the next day's Z takes it.
  expect(await runZ(restarted, auto, acts)).toEqual({ ok: true, skipped: 'already' })
  expect(closedBy()).toEqual({ a: null })

  const next = await runZ(restarted, { ...auto, day: '2027-01-07' }, acts)
  expect(next).toMatchObject({ ok: true, totals: { tickets: 1 } })
  expect(archives()).toMatchObject([{ business_date: '2027-01-07', receipt_ids: ['a'] }])
})

test('a till killed while the report prints has closed the day, and the back office will hear of it', async () => {
  sell('a', at(9))
  // Printing comes after the transaction that marks the receipts and queues the archive, so a stop
  // here loses neither.
  void runZ(till, manual, { ...acts, print: () => new Promise(() => {}) })
  await till.clock.advance(0)
  expect(recoverInterruptedZ(till)).toEqual([])
  expect(closedBy().a).toBe(archives()[0]?.id)
})

test('a receipt that is voided while the device works is not in the takings', async () => {
  sell('a', at(9))
  sell('b', at(9))
  const voiding = async () => {
    db.write((tx) => tx.prepare(`UPDATE receipts SET voided = 1 WHERE id = 'a'`).run())
    return null
  }
  // At the start both receipts counted, for 20. The second count, after the device, finds 10 in
  // takings and 10 voided, and the stored totals must be replaced too.
  const run = await runZ(till, manual, { ...acts, fiscal: voiding })
  expect(run).toMatchObject({ totals: { revenue: 10, voided_total: 10 } })
  expect(db.prepare('SELECT totals_json FROM z_closures').get()?.totals_json).toContain('"revenue":10,')
})

test('a day without sales has a manual Z but no automatic one', async () => {
  sell('training', at(9), { training: 1 })
  expect(await runZ(till, auto, acts)).toEqual({ ok: true, skipped: 'empty' })
  expect(await runZ(till, manual, acts)).toMatchObject({ ok: true, totals: { tickets: 0 } })
  // Practice receipts are marked although they are not counted, or they would stay open for good.
  expect(closedBy().training).not.toBeNull()
})

test('the float for the next morning waits for its day, however many nights that is', async () => {
  const config = { enabled: true, time: '23:59' }
  const closeBy = async (now: number) => {
    till.clock = handClock(now)
    const day = dueAutoDay(db, now, config, 0)
    return day && runZ(till, { ...auto, day }, acts)
  }
  sell('a', at(13))
  await runZ(till, manual, acts)
  move('bank', 'out', 10, at(22))
  move('float', 'opening', 100, at(23))
  move('coins', 'in', 5, at(23) + 1000)
  // Only the 10 for the bank belongs to this evening. The float, and the coins added a second
  // after it, stay open.
  expect(await closeBy(at(24) - 1000)).toMatchObject({ totals: { expected_drawer: -10, opening: 0 } })
  // A float alone doesn't make a day due.
  expect(await closeBy(at(24, 7) - 1000)).toBeNull()
  sell('b', at(10, 8), { total: 20, amount_cash: 20 })
  // Two nights later, the first sale brings them in: 100 + 5 + 20 = 125.
  expect(await closeBy(at(24, 8) - 1000)).toMatchObject({ totals: { opening: 100, expected_drawer: 125 } })
})

test('takings that go out after the Z are not missing beside the float that is counted at once', () => {
  const drawer = () => zTotals(db, zSnapshot(db, { day: today, hour: 0 }, at(12)), today).expected_drawer
  move('coins', 'in', 20, at(1))
  move('float', 'opening', 100, at(3))
  expect(drawer()).toBe(120)
  move('takings', 'out', 300, at(2))
  // The 300 left before the float was counted, with just 20 there to cover it. What is missing
  // before a float counts as zero, so 100 remains, not -180.
  expect(drawer()).toBe(100)
  move('tip', 'out', 5, at(4))
  // After the float, money that goes out does lower the drawer.
  expect(drawer()).toBe(95)
  sell('card', at(1), { total: 300, amount_cash: 0, amount_card: 300 })
  expect(drawer()).toBe(95)
  // They came from this drawer.
  sell('a', at(1), { total: 300, amount_cash: 300 })
  // Now the sale covers the takings: 20 + 300 - 300 leaves 20, and with 100 - 5 that makes 115.
  expect(drawer()).toBe(115)
  const giveBack = (now: number) =>
    db.write((tx) =>
      tx.prepare("UPDATE receipts SET voided = 1, voided_at = ? WHERE id = 'a'").run(utcStamp(now)),
    )
  giveBack(at(5))
  // Voided after the float, the 300 is paid out of the counted drawer: 115 - 300. Voided before
  // it, as below, it only adds to a shortfall that counts as zero.
  expect(drawer()).toBe(-185)
  giveBack(at(2))
  expect(drawer()).toBe(95)
})

test('nor are they missing in the morning when a guest came after the Z', () => {
  move('takings', 'out', 300, at(21, 5))
  sell('late', at(22, 5))
  move('float', 'opening', 100, at(9))
  // The shortfall must be gone before the late sale is added; clearing it at the float alone would
  // swallow these 10 and give 100.
  expect(zTotals(db, zSnapshot(db, manual, at(12)), today)).toMatchObject({ cash: 10, expected_drawer: 110 })
})

test('a float that is counted in takes the place of what days without a sale had left, and of nothing else', async () => {
  const drawer = (now: number) => zTotals(db, zSnapshot(db, { day: today, hour: 0 }, now), today)
  // An evening's takings, which its Z had counted.
  move('bank', 'out', 300, at(22, 3))
  // For a dish that a card had paid: its terminal still has the money.
  move('dish', 'out', 10, at(22, 3))
  const paidWith = JSON.stringify([{ media: 'card', amount: 10 }])
  db.write((tx) => tx.prepare("UPDATE cash_movements SET paid_with = ? WHERE id = 'dish'").run(paidWith))
  move('monday', 'opening', 100, at(9, 4))
  move('coins', 'in', 5, at(10, 4))
  move('practice', 'opening', 30, at(8))
  db.write((tx) => tx.prepare("UPDATE cash_movements SET training = 1 WHERE id = 'practice'").run())
  expect(drawer(at(9))).toMatchObject({ opening: 100, expected_drawer: 105, card: 10 })
  move('today', 'opening', 90, at(9))
  move('more', 'opening', 20, at(10))
  sell('a', at(11))
  // Today's 90 replaces Monday's 100 and its 5 in coins, while the second count of today adds to
  // the first: 90 + 20, plus the sale of 10.
  expect(drawer(at(12))).toMatchObject({ opening: 110, cash_in: 0, expected_drawer: 120 })
  // Monday's sales, which no Z has closed, are in the drawer with their float.
  sell('b', at(11, 4))
  // Monday had a sale, so its float counts again: 100 + 5 + 10 and 90 + 20 + 10 make 235.
  expect(drawer(at(12))).toMatchObject({ opening: 210, expected_drawer: 235 })
  // One of the Saturday before, when nothing was sold, isn't.
  move('saturday', 'opening', 100, at(9, 2))
  expect(drawer(at(12))).toMatchObject({ opening: 210, expected_drawer: 235 })
  db.write((tx) => tx.prepare("DELETE FROM receipts WHERE id = 'b'").run())
  await runZ(till, manual, acts)
  // Movements that were replaced or only practice are closed as well, so they can't turn up in a
  // later Z.
  expect(db.prepare('SELECT 1 FROM cash_movements WHERE closed_z_id IS NULL').get()).toBeUndefined()
})

test.each([
  ['before the time', at(21), null],
  ['at the time', at(22), today],
  ['the next morning', at(8, 7), today],
  ['two days later', at(23, 8), '2027-01-08'],
])('which day is due %s', (_, now, day) => {
  // A missed day stays due the next morning, but once a later day's time has come, that day is
  // named instead, and there is one Z for both.
  sell('a', at(9))
  expect(dueAutoDay(db, now, { enabled: true, time: '22:00' }, 0)).toBe(day)
  expect(dueAutoDay(db, now, { enabled: false, time: '22:00' }, 0)).toBeNull()
})

test('whichever backups somebody goes back to, the next Z has what none has counted, and nothing else', async () => {
  const place = emptyFolder()
  let minute = 0
  // Only `Date` is faked; real timers keep running for the asynchronous backup.
  vi.useFakeTimers({ toFake: ['Date'] })
  onTestFinished(() => void vi.useRealTimers())
  // Each step happens a minute after the last, so no two share a time.
  const next = () => {
    vi.setSystemTime(at(9) + ++minute * 60_000)
    return Date.now()
  }
  const open = () => {
    next()
    db = initDatabase({ ...place, locale: 'it' })
  }
  const goBackTo = (copy: string) => {
    db.close()
    fs.copyFileSync(copy, place.file('zoltpos-data.db'))
    open()
  }
  const backup = async (name: string) => {
    const copy = place.file(`backups/${name}.db`)
    await backupDatabase(db, copy)
    return copy
  }
  // Unlike `sell`, this also puts the receipt into the integrity chain.
  const sellNext = (id: string) => {
    const soldAt = next()
    sell(id, soldAt)
    db.write((tx) => appendReceiptToChain(tx, id, null, soldAt))
  }
  const close = () => runZ(testTill(db, { clock: handClock(next()) }), manual, acts)
  const uncounted = () => Object.entries(closedBy()).flatMap(([id, z]) => (z ? [] : [id]))
  open()
  // Its clock was a year ahead.
  sell('ahead', at(9) + 365 * 86_400_000, { closed_z_at: '2027-01-05 23:00:00', closed_z_id: 'z' })
  sellNext('first')
  const morning = await backup('morning')
  sellNext('a')
  const noon = await backup('noon')

  for (const id of ['b', 'c']) {
    goBackTo(morning)
    // The first round closes `first` together with `b`. In the second round the copy is the same,
    // but that Z must be remembered, so `first` is not open again.
    expect(uncounted()).toEqual(id === 'b' ? ['first'] : [])
    sellNext(id)
    await close()
  }
  goBackTo(noon)
  // Both Zs were made from the morning copy, which had no `a`, so none has counted it.
  expect(uncounted()).toEqual(['a'])

  sellNext('d')
  const afternoon = await backup('afternoon')
  await close()
  goBackTo(afternoon)
  // The Z made after this copy had taken both `a` and `d`.
  expect(uncounted()).toEqual([])

  goBackTo(morning)
  sellNext('e')
  await close()
  // Its day has a Z that the till had lost when it made this one.
  goBackTo(afternoon)
  expect(uncounted()).toEqual([])
  db.close()
})
