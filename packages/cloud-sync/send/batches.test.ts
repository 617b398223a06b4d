/*
 * Checks that what waits for the back office survives bad answers and that one bad entry doesn't
 * block the rest. The tests fill the local tables, mostly with plain SQL, run a flush against a
 * cloud with chosen answers, and then look at what getOutboundPending or the tables still hold.
 * Whether cloud.reachable says yes matters: it separates a line that is down from a single request
 * that gets no answer. The last two tests send nothing and check just what counts as waiting.
 */
import type { Tx } from '@zoltpos/local-db/store'
import { openTestStore } from '@zoltpos/local-db/testing'
import { storeSale } from '@zoltpos/receipt/testing'
import { testTill } from '@zoltpos/till/testing'
import type { Till } from '@zoltpos/till/till'
import { expect, test } from 'vitest'
import { accepted, refused, testCloud, unreachable } from '../line/testing'
import { pushLocalCustomers } from '../people/customers'
import { activityQueue } from '../receipts/activity'
import { retryPendingReceipts } from '../receipts/receipt-upload'
import { retryPendingVoids } from '../receipts/receipt-voids'
import { flushGiftHoldOutbox, queueGiftHoldCommits } from '../tenders/gift-holds'
import { flushGiftCardRefunds, giftCardRefundQueue } from '../tenders/gift-refunds'
import { flushOutbound } from './outbound'
import { getOutboundPending } from './pending'

/**
 * Has a status, unlike a missing network, yet it must end a pass in the same way: the other
 * entries would meet the same answer.
 */
const elsewhere = refused(421, 'wrong_group')
/**
 * Each row gives the key in getOutboundPending, the flush and a fill that leaves two entries. Two
 * are needed to see that a pass stops after its first request. The fills may use write, declared
 * further down, because they run once the module has loaded.
 */
const queues: [string, (till: Till) => Promise<unknown>, (till: Till) => unknown][] = [
  [
    'customers',
    pushLocalCustomers,
    (till) =>
      write(till, "INSERT INTO customers (id, name, pending_push) VALUES ('a', 'A', 1), ('b', 'B', 1)"),
  ],
  [
    'voids',
    retryPendingVoids,
    (till) => {
      // A void is due when its receipt is both voided and uploaded, so the sales are stored first
      // and then marked as such.
      for (const id of ['a', 'b']) storeSale(till.db, { at: till.clock.now(), receipt: { id } })
      write(till, "UPDATE receipts SET voided = 1, cloud_status = 'uploaded'")
    },
  ],
  [
    'giftCards',
    flushGiftHoldOutbox,
    (till) =>
      till.db.write((tx) =>
        queueGiftHoldCommits(
          tx,
          ['hold-0001', 'hold-0002'].map((hold_id) => ({ hold_id, code: 'A', amount: 5 })),
        ),
      ),
  ],
  ['giftCards', flushGiftCardRefunds, (till) => giftCardRefundQueue(till, ['refund-01', 'refund-02'])],
]
const write = (till: Till, sql: string) => till.db.write((tx: Tx) => tx.prepare(sql).run())

test.each(queues)(
  'what waits for the back office (%s) is asked once and kept, without a network or when it has moved',
  async (name, flush, fill) => {
    const cloud = testCloud(() => unreachable)
    const till = testTill(openTestStore(), { cloud })
    await fill(till)
    // The second answer meets the same two entries, which also shows that the first pass left them
    // in place. The list of requests is cleared between the rounds so that each is counted alone.
    for (const answer of [unreachable, elsewhere]) {
      cloud.reply = () => answer
      cloud.asked.length = 0
      await flush(till)
      expect(cloud.asked).toHaveLength(1)
    }
    expect(getOutboundPending(till.db)).toMatchObject({ [name]: 2 })
  },
)

/**
 * Statements that fill the outboxes and tables which the flush reads. They run in this order, so
 * the staff row exists before the clock-in that names it.
 */
const notes = [
  'INSERT INTO cancellation_outbox (id, payload, sent) VALUES (\'m\', \'{"kind":"cash"}\', 0)',
  "INSERT INTO closure_outbox (id, payload) VALUES ('z', '{}')",
  "INSERT INTO loyalty_outbox (id, customer_id, delta) VALUES ('l', 'a', 5)",
  "INSERT INTO catalog_outbox (entity_key, kind, entity_id, payload, updated_at) VALUES ('product:p', 'product', 'p', '{}', '')",
  "INSERT INTO giftcard_hold_outbox (request_id, op, hold_id, code, amount) VALUES ('g', 'commit', 'hold', 'A', 5)",
  "INSERT INTO activity_log (id, action) VALUES ('n', 'drawer.open')",
  "INSERT INTO staff (id, name, pin_hash, role) VALUES ('s', 'S', '', 'waiter')",
  "INSERT INTO time_clock (id, staff_id, clock_in) VALUES ('t', 's', '2027-01-04 08:00:00')",
  "INSERT INTO email_outbox (id, to_email, payload) VALUES ('e', 'ana@shop.example', '{}')",
  "INSERT INTO customers (id, name, pending_push) VALUES ('c', 'C', 1)",
  `INSERT INTO receipt_payment_corrections (id, receipt_id, before_json, after_json) VALUES ('r', 'sale', '[]', '[]')`,
]

test.each([
  ['a page', '<html>We are back soon</html>'],
  ['a list', []],
  ['a refusal', { ok: false }],
])('%s with the status 200 empties no queue', async (_, json) => {
  // Each request gets the same body with a success status, so a queue that went by the status
  // alone would drop its entries.
  const cloud = testCloud(() => accepted(json))
  const till = testTill(openTestStore(), { cloud })
  storeSale(till.db, { at: till.clock.now(), receipt: { id: 'sale' } })
  for (const sql of notes) write(till, sql)
  const before = getOutboundPending(till.db)
  // Proves that the queues are filled before the flush; otherwise the comparison at the end could
  // hold for empty ones.
  expect(before.total).toBe(notes.length)
  // Run with the line reported down and then up, since an entry must stay in both cases.
  for (const isWell of [false, true]) {
    cloud.reachable = async () => isWell
    await flushOutbound(till, true)
  }
  expect(getOutboundPending(till.db)).toEqual(before)
})

test('neither a request that always breaks the line nor many refusals hold up what waits behind them', async () => {
  // One receipt never gets an answer, sixty are refused with 422, and the good one was stored
  // last, behind them all.
  const cloud = testCloud(({ body }) => {
    const { local_receipt_id: id } = body as { local_receipt_id: string }
    if (id === 'broken') return unreachable
    return id === 'good' ? accepted({ token: 't', url: 'https://r' }) : refused(422)
  })
  // As the line itself is up, the silence is put down to the request. That is why the broken
  // receipt is charged an attempt, which a network that is down wouldn't cost it.
  cloud.reachable = async () => true
  const till = testTill(openTestStore(), { cloud })
  // The keys give the ids 0 to 59. The sales are a minute old, so the pass doesn't take them for
  // receipts still on their first way.
  for (const id of ['broken', ...Array(60).keys(), 'good']) {
    storeSale(till.db, { at: till.clock.now() - 60_000, receipt: { id: String(id) } })
  }
  await retryPendingReceipts(till, false)
  const rows =
    "SELECT id, cloud_status, cloud_attempts FROM receipts WHERE id IN ('broken', 'good') ORDER BY id"
  expect(till.db.prepare(rows).all()).toEqual([
    { id: 'broken', cloud_status: 'pending', cloud_attempts: 1 },
    { id: 'good', cloud_status: 'uploaded', cloud_attempts: 1 },
  ])
})

test('what gets no answer has its turn after the others the next time', async () => {
  // Any body that mentions a broken id gets no answer; the good one is accepted without a found
  // field, which tellVoid takes as known.
  const cloud = testCloud(({ body }) => (JSON.stringify(body).includes('broken') ? unreachable : accepted()))
  cloud.reachable = async () => true
  const till = testTill(openTestStore(), { cloud })
  for (const id of ['broken-1', 'broken-2', 'broken-3', 'good'])
    storeSale(till.db, { at: till.clock.now(), receipt: { id } })
  write(till, "UPDATE receipts SET voided = 1, cloud_status = 'uploaded'")
  // Three requests without an answer end this pass before the good one is reached, although the
  // line is up.
  expect(await retryPendingVoids(till)).toEqual({ tried: 3, ok: 0 })
  // The three that got no answer now go last, so the good one is sent first and all four are
  // tried.
  expect(await retryPendingVoids(till)).toEqual({ tried: 4, ok: 1 })
})

test('one action that the back office can’t read doesn’t keep the others here', async () => {
  const cloud = testCloud(({ body }) => {
    const { events } = body as { events: { id: string }[] }
    // A whole request is refused as soon as a7 is in it, so the other nine can get through just in
    // requests without it.
    return events.some(({ id }) => id === 'a7') ? refused(422) : accepted()
  })
  const till = testTill(openTestStore(), { cloud })
  for (let n = 0; n < 10; n++) write(till, `INSERT INTO activity_log (id, action) VALUES ('a${n}', 'x')`)
  await activityQueue.send(till, false)
  // cloud_pushed_at marks what has arrived, and a7 alone must still lack it.
  expect(till.db.prepare('SELECT id FROM activity_log WHERE cloud_pushed_at IS NULL').all()).toEqual([
    { id: 'a7' },
  ])
})

test('an event of the fiscal module counts as waiting until the back office has it', () => {
  const { db } = testTill(openTestStore())
  const event = (id: string, simulated: number) =>
    db.write((tx) =>
      tx
        .prepare(
          `INSERT INTO fdm_events (id, operation, event_label, pos_ticket_no, pos_id, terminal_id, pos_date_time,
             booking_date, booking_period_id, employee_id, fdm_id, fdm_date_time, event_counter, total_counter,
             simulated, input, result)
           VALUES (?, 'SALE', 'N', 1, 'p', 't', '', '', '', '', 'f', '', 1, 1, ?, '{}', '{}')`,
        )
        .run(id, simulated),
    )
  // Two real events and a simulated one. The row in fdm_events_cloud marks a as delivered and the
  // simulated event doesn't count, which leaves b as the 1.
  for (const id of ['a', 'b']) event(id, 0)
  event('practice', 1)
  db.write((tx) => tx.prepare("INSERT INTO fdm_events_cloud (event_id) VALUES ('a')").run())
  expect(getOutboundPending(db).fdmJournal).toBe(1)
})

test('a period that ended after it was sent waits again, in whichever form its times are written', () => {
  const { db } = testTill(openTestStore())
  // Takes the time of sending before the time of the end, while the statement binds them the other
  // way round.
  const period = (id: string, pushed: string, out: string) =>
    db.write((tx) =>
      tx
        .prepare(
          "INSERT INTO time_clock (id, staff_id, clock_in, clock_out, cloud_pushed_at) VALUES (?, 'a', '2027-01-04 08:00:00', ?, ?)",
        )
        .run(id, out, pushed),
    )
  db.write((tx) =>
    tx.prepare("INSERT INTO staff (id, name, pin_hash, role) VALUES ('a', 'A', '', 'waiter')").run(),
  )
  // Sent at 9 and ended at 12, so it is due again. As plain text the order would be wrong: on the
  // same day a T sorts after a space, so 09:00 with a T comes after 12:00 with a space.
  period('late', '2027-01-04T09:00:00.000Z', '2027-01-04 12:00:00')
  period('also late', '2027-01-04 09:00:00', '2027-01-04T12:00:00Z')
  // Sent at 13, after the end at 12, so nothing new is left to tell. The two periods above make
  // the expected 2.
  period('sent', '2027-01-04 13:00:00', '2027-01-04T12:00:00Z')
  expect(getOutboundPending(db).timeclock).toBe(2)
})
