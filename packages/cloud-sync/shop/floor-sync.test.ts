/*
 * Plays a till and a simulated back office against each other to pin down which floor plan wins
 * and which tables and rooms stay. One sync has run before each test, so the till has already seen
 * the shop's plan and may push its own. A test then changes the till's database, the back office's
 * plan or both, syncs or pushes, and checks what is left. An edit that must count as the till's
 * own sets the dirty mark in the same transaction, because the sync decides by that mark and by
 * the plan the edit began from.
 */
import { noPeers } from '@zoltpos/till/peers'
import type { TestTill } from '@zoltpos/till/testing'
import { beforeEach, expect, test } from 'vitest'
import type { BackOffice } from '../../../tools/back-office/back-office'
import { connectTill, startConnected } from '../../../tools/back-office/testing'
import { accepted, testCloud } from '../line/testing'
import { getFloorDirty, markFloorDirty, pushLocalFloor } from './floor'
import { floorSync } from './floor-sync'

let office: BackOffice
let till: TestTill
beforeEach(async () => {
  ;({ office, till } = await startConnected())
  // Without this first sync the till has no note of a shop plan, and a push ends with
  // 'shop_floor_unknown'.
  await floorSync(till)
})

const nameOfFirst = () => till.db.prepare("SELECT name FROM tables WHERE id = 'table-1'").get()?.name
const editHere = () =>
  till.db.write((tx) => {
    tx.prepare("UPDATE tables SET name = 'Here' WHERE id = 'table-1'").run()
    markFloorDirty(tx, till.clock.now())
  })
const editThere = () =>
  office.change(({ floor }) => {
    floor.tables[0]!.name = 'There'
    floor.updated_at = '2026-12-31 12:00:00'
  })

test('a plan edited here goes up; a newer one from the back office replaces it, and whoever edited it hears so', async () => {
  const isTold = () => till.events.sent.some(({ name }) => name === 'floor:replaced')
  editHere()
  await floorSync(till)
  expect([nameOfFirst(), office.shop.floor.tables[0]?.name, isTold()]).toEqual(['Here', 'Here', false])

  // Both sides are put back to 2024, so the next edit here begins from '2024-01-01 00:00:00'. The
  // plan of '2026-12-31 12:00:00' is later than that and wins, whatever the till's clock says.
  office.shop.floor.updated_at = '2024-01-01 00:00:00'
  till.settings.set('floor.cloud_seen_at', office.shop.floor.updated_at)
  editHere()
  editThere()
  await floorSync(till)
  expect([nameOfFirst(), till.settings.get('floor.dirty_since'), isTold()]).toEqual(['There', null, true])
})

test('a plan of its own whose answer was lost is nobody else’s, whatever was edited since', async () => {
  const addTable = (id: string) =>
    till.db.write((tx) => {
      tx.prepare("INSERT INTO tables (id, room_id, name) VALUES (?, 'sala', ?)").run(id, id)
      markFloorDirty(tx, till.clock.now())
    })
  // The requests go out but their answers are lost, so the till keeps the digests of both plans
  // and its dirty mark.
  const lost = office.fault({ path: '/api/pos/floor', line: 'drop' })
  for (const id of ['own-1', 'own-2']) {
    addTable(id)
    await pushLocalFloor(till)
  }
  // The back office has taken the first of them last, and keeps more of a table than a till knows.
  office.change(({ floor }) => {
    // Without 'own-2' this is again the first plan that was sent. The colour doesn't count,
    // because the digest covers only the fields that a till sends.
    floor.tables = floor.tables
      .filter(({ id }) => id !== 'own-2')
      .map((table) => ({ ...table, colour: 'red' }))
    floor.updated_at = '2099-01-01 00:00:00'
  })
  lost()
  addTable('own-3')
  // The digest matches a sent plan, so the edit now counts as begun in 2099 and is pushed.
  // Otherwise the later time would win, and 'own-2' and 'own-3' would be closed here.
  await floorSync(till)
  const own = ({ id }: { id: unknown }) => String(id).startsWith('own-')
  const here = till.db.prepare<{ id: string }>('SELECT id FROM tables WHERE active = 1').all()
  expect([here.filter(own).length, office.shop.floor.tables.filter(own).length]).toEqual([3, 3])
})

test('a plan that is still on its way never arrives after a later one', async () => {
  const arrived: unknown[] = []
  const take = (body: unknown) => {
    const { rooms, tables } = body as { rooms: object[]; tables: { name: string }[] }
    arrived.push(tables[0]?.name)
    return accepted({ ok: true, rooms, tables, updated_at: '2027-01-04 09:00:00' })
  }
  let arrive = () => {}
  // The body is recorded only when arrive() is called, so the list shows the order of arrival and
  // not that of sending.
  const cloud = testCloud(({ body }) => new Promise((done) => (arrive = () => done(take(body)))))
  till.cloud = cloud
  editHere()
  const slow = pushLocalFloor(till)
  cloud.reply = ({ body }) => take(body)
  till.db.write((tx) => tx.prepare("UPDATE tables SET name = 'Later' WHERE id = 'table-1'").run())
  const next = pushLocalFloor(till)
  // Leaves a push that didn't wait its turn the time to overtake, which would put 'Later' first.
  await till.clock.advance(1000)
  arrive()
  await Promise.all([slow, next])
  expect(arrived).toEqual(['Here', 'Later'])
})

test('tables that are gone in the back office go here too, but one room always stays', async () => {
  office.change(({ floor }) => {
    floor.rooms = []
    floor.tables = floor.tables.slice(0, 1)
  })
  await floorSync(till)
  const active = (table: string) => till.db.prepare(`SELECT id FROM ${table} WHERE active = 1`).all()
  // No room was sent, so 'table-1' moves to the first open room, 'sala', which therefore isn't
  // empty.
  expect([active('rooms'), active('tables')]).toEqual([[{ id: 'sala' }], [{ id: 'table-1' }]])
})

test('a table with guests, here or at another till, stays on the plan until they have paid', async () => {
  const tables = () =>
    till.db
      .prepare('SELECT id FROM tables WHERE active = 1 ORDER BY id')
      .all()
      .map(({ id }) => id)
  const run = (sql: string) => till.db.write((tx) => tx.prepare(sql).run())
  office.change(({ floor }) => {
    floor.tables = floor.tables.slice(0, 1)
  })
  // The order keeps the default status, which has to be one of those that count as an unpaid bill.
  run("INSERT INTO orders (id, table_id) VALUES ('bill', 'table-2')")
  till.peers = { ...noPeers, holdTable: (id) => id === 'table-3' }
  await floorSync(till)
  expect(tables()).toEqual(['table-1', 'table-2', 'table-3'])

  run("UPDATE orders SET status = 'closed'")
  till.peers = noPeers
  // Nothing was edited here, so the same short plan is taken again, and this time nothing holds
  // tables 2 and 3.
  await floorSync(till)
  expect(tables()).toEqual(['table-1'])
})

test('a back office without a plan gets the one of the till', async () => {
  office.change(({ floor }) => {
    floor.rooms = []
    floor.tables = []
  })
  // The till has no edit waiting; the empty plan alone makes it send its 20 tables.
  expect(await floorSync(till)).toEqual({ ok: true, seeded: 20 })
  expect(office.shop.floor.tables).toHaveLength(20)
})

test('a till that is connected to a shop with a plan takes it over and adds its own tables', async () => {
  const fresh = connectTill(office)
  fresh.db.write((tx) => {
    tx.prepare("INSERT INTO rooms (id, name) VALUES ('yard', 'Yard')").run()
    tx.prepare("INSERT INTO tables (id, room_id, name) VALUES ('own', 'yard', 'Bench')").run()
    markFloorDirty(tx, fresh.clock.now())
  })
  // What follows an edit by two seconds: the till knows nothing of the shop yet.
  expect(await pushLocalFloor(fresh)).toEqual({ ok: false, reason: 'shop_floor_unknown' })
  expect(office.shop.floor.tables).toHaveLength(20)

  // This till must sync first: it takes the 20 tables, keeps its own and pushes 21, which the
  // other till then pulls.
  await floorSync(fresh)
  await floorSync(till)
  const tables = "SELECT COUNT(*) AS n, SUM(id = 'own') AS own FROM tables WHERE active = 1"
  for (const { db } of [fresh, till]) expect(db.prepare(tables).get()).toEqual({ n: 21, own: 1 })
  expect([office.shop.floor.tables.length, getFloorDirty(fresh.db)]).toEqual([21, null])
})
