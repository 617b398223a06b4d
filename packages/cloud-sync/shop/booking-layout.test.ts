/*
 * Checks how the booking service's floors and tables are merged into the till's own plan, and how
 * assigning a table and making a reservation report back. Most tests use a test cloud that answers
 * from plain objects. The one about two tills needs the back office from the tools folder, since
 * the plan has to travel from one till to the other through it.
 */
import { openTestStore } from '@zoltpos/local-db/testing'
import { testTill } from '@zoltpos/till/testing'
import { expect, test } from 'vitest'
import { connectTill, startConnected } from '../../../tools/back-office/testing'
import { accepted, refused, type TestCloud, testCloud, unreachable } from '../line/testing'
import { zoltbookAssignTable, zoltbookCreateReservation } from './booking'
import { zoltbookImportLayout } from './booking-layout'
import { markFloorDirty, pushLocalFloor } from './floor'
import { floorSync } from './floor-sync'

/**
 * Whatever is in `more` is spread last, so it can also replace the first three fields.
 */
const table = (id: string, label: string, floorId: string | null, more = {}) => ({
  id,
  label,
  floorId,
  ...more,
})

/** The shop's plan is what was sent last. */
function tillWith(day: object, plan: object = { rooms: [], tables: [] }) {
  // Booking paths get the fixed day. Any other request lays its body over `plan` and gets the
  // result back, so a later answer holds what the till sent before. The object a test passes in is
  // changed by this; the default one is made anew for each till.
  const cloud = testCloud(({ path, body }) => {
    if (path.startsWith('/api/zoltbook')) return accepted(day)
    Object.assign(plan, body)
    return accepted({ ok: true, ...plan })
  })
  return testTill(openTestStore(), { cloud })
}

test("the booking service's rooms and tables find those of the till and are made only once", async () => {
  // Made to differ from the till on purpose: the floor is in capitals, b1 has zero seats and
  // width, and b2 has no floor at all.
  const day = {
    ok: true,
    floors: [{ id: 'f1', name: 'ÉTAGE' }],
    tables: [table('b1', '1', 'f1', { shape: 'round', seats: 0, width: 0 }), table('b2', '2', null)],
  }
  const till = tillWith(day)
  till.db.write((tx) => {
    tx.prepare("INSERT INTO rooms (id, name) VALUES ('r', 'Étage')").run()
    tx.prepare("INSERT INTO tables (id, room_id, name) VALUES ('t', 'r', '1')").run()
  })
  expect(await zoltbookImportLayout(till)).toEqual({ ok: true, rooms: 1, tables: 2 })
  // The second import finds the room already linked and counts none, while both tables are counted
  // again although no further row appears.
  expect(await zoltbookImportLayout(till)).toEqual({ ok: true, rooms: 0, tables: 2 })
  expect(till.db.prepare('SELECT id, zoltbook_floor_id FROM rooms').all()).toEqual([
    { id: 'r', zoltbook_floor_id: 'f1' },
  ])
  // The zeros of b1 don't get through: the table has 2 seats and a width of 120. Round becomes
  // circle, a missing shape becomes rect, and b2 lands in the one room there is.
  expect(
    till.db.prepare('SELECT name, room_id, seats, width, shape FROM tables ORDER BY name').all(),
  ).toEqual([
    { name: '1', room_id: 'r', seats: 2, width: 120, shape: 'circle' },
    { name: '2', room_id: 'r', seats: 2, width: 120, shape: 'rect' },
  ])
})

test('a table that another till has just made, and where guests sit, is not made again here', async () => {
  const { office, till } = await startConnected()
  const other = connectTill(office)
  // Both tills start from the same plan. After this only `other` learns of table 99, so the import
  // on `till` has to get it from the back office.
  for (const each of [till, other]) await floorSync(each)
  other.db.write((tx) => {
    tx.prepare("INSERT INTO tables (id, room_id, name) SELECT 'new', id, '99' FROM rooms LIMIT 1").run()
    tx.prepare("INSERT INTO orders (id, table_id) VALUES ('bill', 'new')").run()
    markFloorDirty(tx, other.clock.now())
  })
  await pushLocalFloor(other)
  await zoltbookImportLayout(till)
  // Brings back whatever the import sent. A second 99, or the first one switched off under its
  // guests, would show in the query below, which doesn't filter on active.
  await floorSync(other)
  const named = other.db.prepare("SELECT id, active FROM tables WHERE name = '99'")
  expect(named.all()).toEqual([{ id: 'new', active: 1 }])
})

test('tables of the same name stay in their rooms, and a plan that is known is not sent again', async () => {
  const rooms = [
    { id: 'hall', name: 'Hall' },
    { id: 'yard', name: 'Yard' },
  ]
  const ofShop = [
    { id: 'in', room_id: 'hall', name: '1' },
    { id: 'out', room_id: 'yard', name: '1' },
  ]
  const floors = [
    { id: 'f1', name: 'Hall' },
    { id: 'f2', name: 'Yard' },
  ]
  // Both labels are 1 and the yard's table comes first, so matching by label alone, or by
  // position, would link them the wrong way round.
  const day = { ok: true, floors, tables: [table('b2', '1', 'f2'), table('b1', '1', 'f1')] }
  const till = tillWith(day, { rooms, tables: ofShop })
  const sent = () => (till.cloud as TestCloud).asked.filter(({ path }) => path === '/api/pos/floor').length
  await zoltbookImportLayout(till)
  await zoltbookImportLayout(till)
  expect(
    till.db.prepare('SELECT id, room_id, zoltbook_table_id AS link FROM tables ORDER BY id').all(),
  ).toEqual([
    { id: 'in', room_id: 'hall', link: 'b1' },
    { id: 'out', room_id: 'yard', link: 'b2' },
  ])
  // Two imports, one request to this path: the second had nothing new to tell.
  expect(sent()).toBe(1)
})

// A known code is passed on as the reason, an unknown one such as x gives way to the status, and
// no answer at all becomes network_error.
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
  // The key is the caller's and goes out unchanged. A repeated attempt has to carry the same one
  // to be recognised as the same booking.
  expect(cloud.asked[0]?.headers).toEqual({ 'Idempotency-Key': 'key-1' })
})
