/*
 * Checks that a row the back office won't take holds up only itself, and that the till can tell a
 * lasting refusal from passing trouble. The helpers fill a queue with bad rows ahead of good ones
 * and build a cloud that turns down a whole request if it holds a single bad row. Good rows
 * therefore get through only once a pass has parted them from the bad ones. Time moves by the
 * till's clock, which the tests advance by hand to end a rest.
 */
import { appendToLog } from '@zoltpos/integrity/log'
import { openTestStore } from '@zoltpos/local-db/testing'
import type { CloudAnswer } from '@zoltpos/till/cloud'
import { type TestTill, testTill } from '@zoltpos/till/testing'
import { expect, test } from 'vitest'
import { accepted, refused, type TestCloud, testCloud, unreachable } from '../line/testing'
import { flushIntegrityEvents } from '../receipts/integrity-events'
import { drainAllOutboxes, flushOutbound } from './outbound'
import { getOutboundPending, getRefused } from './pending'

const HOUR = 3_600_000

/** Each queue that sends many rows in one request, with `count` rows: the oldest ones are called "bad". */
const queues: Record<string, (till: TestTill, bad: number, good: number) => void> = {
  activity: (till, bad, good) =>
    fill(till, bad, good, "INSERT INTO activity_log (id, action, created_at) VALUES (?, 'x', ?)"),
  timeclock(till, bad, good) {
    till.db.write((tx) =>
      tx.prepare("INSERT INTO staff (id, name, pin_hash, role) VALUES ('s', 'S', '', 'waiter')").run(),
    )
    fill(till, bad, good, "INSERT INTO time_clock (id, staff_id, clock_in) VALUES (?, 's', ?)")
  },
  // COUNT(*) is taken before each insert, so total_counter runs 0, 1, 2 and so on without a third
  // parameter.
  fdmJournal: (till, bad, good) =>
    fill(
      till,
      bad,
      good,
      `INSERT INTO fdm_events (id, fdm_date_time, operation, event_label, pos_ticket_no, pos_id, terminal_id,
         pos_date_time, booking_date, booking_period_id, employee_id, fdm_id, event_counter, total_counter,
         simulated, input, result)
       SELECT ?, ?, 'SALE', 'N', 1, 'p', 't', '', '', '', '', 'f', 1, COUNT(*), 0, '{}', '{}' FROM fdm_events`,
    ),
}

/**
 * Every statement passed in must take the id first and the time second. The bad rows get the
 * lowest n and so the earliest times, which puts them at the head. Row 61 is stamped 01:01; the
 * single hour digit holds for up to 600 rows.
 */
function fill(till: TestTill, bad: number, good: number, sql: string) {
  till.db.write((tx) => {
    const insert = tx.prepare(sql)
    for (let n = 0; n < bad + good; n++) {
      insert.run(
        `${n < bad ? 'bad' : 'good'}-${n}`,
        `2027-01-04 0${Math.floor(n / 60)}:${String(n % 60).padStart(2, '0')}:00`,
      )
    }
  })
}

/**
 * Searches the whole body as text, so it finds a bad id at whatever depth a queue puts it.
 */
const isBad = (body: unknown) => JSON.stringify(body).includes('"bad-')
/**
 * The quote before id keeps fields such as staff_id out of the list.
 */
const idsOf = (body: unknown) => [...JSON.stringify(body).matchAll(/"id":"([^"]+)"/g)].map(([, id]) => id)

/** A back office that is well, and answers so to everything that holds a bad row. */
function picky(answer: CloudAnswer): TestCloud {
  const cloud = testCloud(({ body }) =>
    isBad(body) ? answer : accepted({ ok: true, accepted: idsOf(body) }),
  )
  // drainAllOutboxes asks this first and sends nothing if the answer is no.
  cloud.reachable = async () => true
  return cloud
}

const answers: [string, CloudAnswer][] = [
  ['an error', refused(500)],
  ['a firewall’s page', refused(403, 'http_403', undefined)],
  ['a refusal with the status 200', refused(200, 'bad_row')],
  ['no answer', unreachable],
]

test.each(
  Object.keys(queues).flatMap((name) => answers.map(([said, answer]) => [name, said, answer] as const)),
)('%s: %s for one row leaves nothing else here', async (name, _, answer) => {
  const till = testTill(openTestStore(), { cloud: picky(answer) })
  queues[name]!(till, 1, 150)
  await flushOutbound(till, false)
  // One pass has to be enough: of 151 rows, 150 are gone and only the bad one at the head still
  // waits.
  expect(getOutboundPending(till.db)).toMatchObject({ [name]: 1, total: 1 })
})

test.each(Object.keys(queues))(
  '%s: a hundred refused rows hold up the others for minutes at most, and rest for a while',
  async (name) => {
    const cloud = picky(refused(500))
    const till = testTill(openTestStore(), { cloud })
    queues[name]!(till, 100, 250)
    // Each turn stands for one of the 60 s passes of startOutbound. The clock isn't advanced, so
    // the loop itself ends no rest.
    for (let minute = 0; minute < 6; minute++) await flushOutbound(till, false)
    expect(getOutboundPending(till.db)[name as 'activity']).toBe(100)
    for (let minute = 0; minute < 40; minute++) await flushOutbound(till, false)
    cloud.asked.length = 0
    await flushOutbound(till, false)
    // Not one request: all hundred rows rest by now, and a pass that isn't immediate leaves them
    // alone.
    expect(cloud.asked).toEqual([])

    await till.clock.advance(HOUR)
    cloud.reply = ({ body }) => accepted({ ok: true, accepted: idsOf(body) })
    await flushOutbound(till, false)
    expect(getOutboundPending(till.db).total).toBe(0)
  },
)

test('events of the integrity log follow each other past one that is refused', async () => {
  const cloud = picky(refused(500))
  const till = testTill(openTestStore(), { cloud })
  till.db.write((tx) => {
    for (const id of ['bad-1', 'good-1', 'good-2']) {
      appendToLog(tx, till.clock.now(), 'price_override', { details: { id } })
    }
  })
  expect(await flushIntegrityEvents(till)).toBe(2)
})

test.each([401, 429])('a %i is about no row: nothing is split, and nothing rests', async (status) => {
  const cloud = testCloud(() => refused(status))
  const till = testTill(openTestStore(), { cloud })
  queues.activity!(till, 0, 10)
  for (let n = 0; n < 6; n++) await flushOutbound(till, false)
  // Six passes, six requests. Splitting the ten rows would have made more, and resting them would
  // have made fewer.
  expect(cloud.asked).toHaveLength(6)
})

test('what is refused for good is known as such, what only failed isn’t', async () => {
  const cloud = picky(refused(422))
  const till = testTill(openTestStore(), { cloud })
  queues.activity!(till, 2, 3)
  await drainAllOutboxes(till)
  expect([getOutboundPending(till.db).total, getRefused(till)]).toMatchObject([2, { activity: 2, total: 2 }])

  // A back office in trouble refuses nothing for good, unless that lasts.
  queues.timeclock!(till, 0, 1)
  cloud.reply = () => refused(500)
  for (let n = 0; n < 5; n++) await drainAllOutboxes(till)
  expect(getRefused(till)).toMatchObject({ total: 0 })
  await till.clock.advance(HOUR)
  // Nothing is sent between this check and the one before, so time alone makes the difference. The
  // two activity rows, left out while the office was in trouble, count again too.
  expect(getRefused(till)).toMatchObject({ activity: 2, timeclock: 1 })
  // Nobody there knows this till any more.
  till.db.write((tx) => tx.prepare("INSERT INTO closure_outbox (id, payload) VALUES ('z', '{}')").run())
  cloud.reply = () => refused(401)
  await drainAllOutboxes(till)
  // The closure was written a moment ago, yet it counts: 2 activity, 1 timeclock and 1 closure
  // make 4, so everything that waits is taken as refused.
  expect(getRefused(till)).toMatchObject({ closures: 1, total: 4 })
})
