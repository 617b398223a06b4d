/*
 * Runs closure sending, the automatic Z settings and payment corrections on a test till with a
 * scripted cloud. A test sets the answer, runs a flush, then compares the requests in
 * `cloud.asked` or the rows left in the store. Together the tests pin down which answers finish a
 * record and which keep it waiting.
 */
import { enqueueZ, type ZArchive } from '@zoltpos/closure/outbox'
import { openTestStore } from '@zoltpos/local-db/testing'
import { storeSale } from '@zoltpos/receipt/testing'
import type { CloudAnswer, CloudRequest } from '@zoltpos/till/cloud'
import { testTill } from '@zoltpos/till/testing'
import { expect, test } from 'vitest'
import { accepted, refused, testCloud, unreachable } from '../line/testing'
import { fetchZAutoConfig, flushClosures } from './closures'
import { flushPaymentCorrections } from './payment-corrections'

// 'no' is not a boolean and '7:30' lacks a digit, so neither is stored and a fresh store shows its
// fallback, as it does without a connection: on, at 23:59.
test.each([
  [accepted({ enabled: false, time: '07:30' }), { enabled: false, time: '07:30' }],
  [accepted({ enabled: 'no', time: '7:30' }), { enabled: true, time: '23:59' }],
  [unreachable, { enabled: true, time: '23:59' }],
])('the automatic Z after the answer %j', async (answer, config) => {
  const till = testTill(openTestStore(), { cloud: testCloud(() => answer) })
  expect(await fetchZAutoConfig(till)).toEqual(config)
})

test('a Z made without a connection is sent later, once', async () => {
  const cloud = testCloud(() => refused(421))
  const till = testTill(openTestStore(), { cloud })
  till.db.write((tx) => enqueueZ(tx, 'z1', { type: 'z' } as ZArchive))
  await flushClosures(till)
  cloud.reply = () => accepted()
  // Both calls share one run; separate runs would each read the waiting row and post z1 twice. The
  // flush after them finds nothing left, so with the 421 before there are two requests in all.
  await Promise.all([flushClosures(till), flushClosures(till)])
  await flushClosures(till)
  expect(cloud.asked.map(({ path, body }) => ({ path, body }))).toEqual(
    [1, 2].map(() => ({ path: '/api/pos/closure', body: { type: 'z', id: 'z1' } })),
  )
})

test('an archive that is refused moves behind the others', async () => {
  const cloud = testCloud()
  const till = testTill(openTestStore(), { cloud })
  till.db.write((tx) => {
    for (const id of ['a', 'b', 'b', 'c']) enqueueZ(tx, id, { type: 'z' } as ZArchive)
  })
  const pass = async (answers: Record<string, CloudAnswer>) => {
    cloud.asked.length = 0
    const idOf = ({ body }: CloudRequest) => (body as { id: string }).id
    cloud.reply = (ask) => answers[idOf(ask)] ?? accepted()
    await flushClosures(till)
    return cloud.asked.map(idOf)
  }
  // b is accepted and leaves. The 400 is noted against a and puts it last, while the dead line
  // isn't held against c: the next pass asks c, then a.
  expect(await pass({ a: refused(400), c: unreachable })).toEqual(['a', 'b', 'c'])
  expect(await pass({})).toEqual(['c', 'a'])
  expect(await pass({})).toEqual([])
})

test.each([
  [accepted(), 'sent'],
  [refused(422), 'refused'],
  [refused(404), 'pending'],
  [refused(429), 'pending'],
  [unreachable, 'pending'],
])('a payment correction after the answer %j', async (answer, status) => {
  const till = testTill(openTestStore(), { cloud: testCloud(() => answer) })
  const { receiptId } = storeSale(till.db, { at: till.clock.now() })
  // No cloud_status is given. The flush reads only 'pending' rows, so this relies on that being
  // the column's default.
  till.db.write((tx) =>
    tx
      .prepare(
        `INSERT INTO receipt_payment_corrections (id, receipt_id, before_json, after_json)
         VALUES ('c', ?, '[]', '[]')`,
      )
      .run(receiptId),
  )
  await flushPaymentCorrections(till)
  const row = till.db.prepare('SELECT cloud_status FROM receipt_payment_corrections').get()
  expect(row?.cloud_status).toBe(status)
})
