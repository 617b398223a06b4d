/*
 * Holds back the answer to a first push while the period is closed and pushed again, then checks
 * in which order the two entries arrived.
 */
import { openTestStore } from '@zoltpos/local-db/testing'
import { testTill } from '@zoltpos/till/testing'
import { expect, test } from 'vitest'
import { accepted, testCloud } from '../line/testing'
import { pushTimeclockBatch } from './timeclock'

test('a clock-in that is still on its way never arrives after its clock-out', async () => {
  const arrived: unknown[] = []
  const cloud = testCloud()
  const till = testTill(openTestStore(), { cloud })
  const write = (sql: string) => till.db.write((tx) => tx.prepare(sql).run())
  write("INSERT INTO staff (id, name, pin_hash, role) VALUES ('ada', 'Ada', '', 'waiter')")
  write("INSERT INTO time_clock (id, staff_id, clock_in) VALUES ('t', 'ada', '2027-01-04 08:00:00')")
  let arrive = () => {}
  const take = (body: unknown) => {
    const { entries } = body as { entries: { clock_out_at: unknown }[] }
    arrived.push(entries[0]!.clock_out_at)
    return accepted({ ok: true })
  }
  // The entry is recorded when `arrive` is called, not when it is sent, so a later push could
  // overtake it.
  cloud.reply = ({ body }) => new Promise((done) => (arrive = () => done(take(body))))
  const slow = pushTimeclockBatch(till)
  cloud.reply = ({ body }) => take(body)
  // With a higher `push_rev` the first push can't mark the period as sent, and the second still
  // finds it waiting.
  write("UPDATE time_clock SET clock_out = '2027-01-04 08:01:00', push_rev = push_rev + 1")
  const next = pushTimeclockBatch(till)
  // A second push that didn't wait its turn would arrive now, with the clock-out ahead of the
  // null.
  await till.clock.advance(1000)
  arrive()
  await Promise.all([slow, next])
  expect(arrived).toEqual([null, '2027-01-04 08:01:00'])
})
