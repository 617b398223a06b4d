/*
 * Takes zoltbookSync through answers and refusals in turn on one till, so each step rests on what
 * the earlier ones left in memory.
 */
import { openTestStore } from '@zoltpos/local-db/testing'
import { testTill } from '@zoltpos/till/testing'
import { expect, test } from 'vitest'
import { accepted, refused, testCloud } from '../line/testing'
import { zoltbookSync } from './booking'

test('a reserved table stays so while the booking service is away, also on a page that was just loaded', async () => {
  const cloud = testCloud()
  const till = testTill(openTestStore(), { cloud })
  const day = { ok: true, tables: [{ id: 'b4' }], reservations: [{ id: 'r', assignedTableId: 'b4' }] }
  cloud.reply = () => refused(503)
  expect(await zoltbookSync(till, '2027-01-04')).not.toHaveProperty('last.tables')
  cloud.reply = () => accepted(day)
  expect(await zoltbookSync(till)).toMatchObject(day)
  cloud.reply = () => refused(503)
  expect(await zoltbookSync(till, '2027-01-04')).toMatchObject({ ok: false, last: day })
  // The empty list is marked as left out, so the reservation kept from the answer before takes its
  // place.
  cloud.reply = () => accepted({ ...day, reservations: [], reservations_ok: false })
  expect(await zoltbookSync(till)).toMatchObject({ ...day, reservations_ok: false })
  // A day later the kept answer lies before today and is dropped, so the refusal comes without
  // one.
  await till.clock.advance(24 * 3_600_000)
  cloud.reply = () => refused(503)
  expect(await zoltbookSync(till)).not.toHaveProperty('last.tables')
})
