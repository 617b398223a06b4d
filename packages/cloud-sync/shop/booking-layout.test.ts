import { openTestStore } from '@zoltpos/local-db/testing'
import { testTill } from '@zoltpos/till/testing'
import { expect, test } from 'vitest'
import { accepted, refused, testCloud, unreachable } from '../line/testing'
import { zoltbookAssignTable, zoltbookCreateReservation } from './booking'
import { zoltbookImportLayout } from './booking-layout'

const table = (id: string, label: string, floorId: string | null, more = {}) => ({
  id,
  label,
  floorId,
  ...more,
})

test("the booking service's rooms and tables find those of the till and are made only once", async () => {
  const day = {
    ok: true,
    floors: [{ id: 'f1', name: 'ÉTAGE' }],
    tables: [table('b1', '1', 'f1', { shape: 'round', seats: 0, width: 0 }), table('b2', '2', null)],
  }
  const till = testTill(openTestStore(), { cloud: testCloud(() => accepted(day)) })
  till.db.write((tx) => {
    tx.prepare("INSERT INTO rooms (id, name) VALUES ('r', 'Étage')").run()
    tx.prepare("INSERT INTO tables (id, room_id, name) VALUES ('t', 'r', '1')").run()
  })
  expect(await zoltbookImportLayout(till)).toEqual({ ok: true, rooms: 1, tables: 2 })
  expect(await zoltbookImportLayout(till)).toEqual({ ok: true, rooms: 0, tables: 2 })
  expect(till.db.prepare('SELECT id, zoltbook_floor_id FROM rooms').all()).toEqual([
    { id: 'r', zoltbook_floor_id: 'f1' },
  ])
  expect(
    till.db.prepare('SELECT name, room_id, seats, width, shape FROM tables ORDER BY name').all(),
  ).toEqual([
    { name: '1', room_id: 'r', seats: 2, width: 120, shape: 'circle' },
    { name: '2', room_id: 'r', seats: 2, width: 120, shape: 'rect' },
  ])
})

test.each([
  [refused(409, 'refused', { code: 'table_taken' }), 'table_taken'],
  [refused(409, 'refused', { message: 'Sorry', code: 'x' }), 'http_409'],
  [unreachable, 'network_error'],
])('a table that can not be assigned says why', async (answer, reason) => {
  const till = { cloud: testCloud(() => answer) }
  expect(await zoltbookAssignTable(till, 't', 'r')).toEqual({ ok: false, reason })
})

test('a reservation is sent under the key that keeps it from being booked twice', async () => {
  const cloud = testCloud(() => accepted({ ok: true, reservationId: 'r1' }))
  const guest = { fullName: 'Anna' }
  const reservation = {
    servicePeriodId: 'p',
    serviceDate: '2027-01-04',
    slotTime: '19:30',
    partySize: 2,
    guest,
  }
  expect(await zoltbookCreateReservation({ cloud }, reservation, 'key-1')).toEqual({
    ok: true,
    reservationId: 'r1',
  })
  expect(cloud.asked[0]?.headers).toEqual({ 'Idempotency-Key': 'key-1' })
})
