/*
 * Brings the floor plans of the till and the back office into line by fetching the shop's plan and
 * deciding which of the two survives. A till without an edit takes the fetched plan; an edited one
 * pushes its own unless the fetched plan is later than the one the edit began from; an empty plan
 * is filled with the till's tables, if it has any. Taking a plan writes its rooms, its tables and
 * the sync marks, then deals with the tables and rooms that it left out. Those marks are settings
 * shared with the push, which sends nothing until a shop plan was noted as seen.
 */
import { randomUUID } from 'node:crypto'
import { isKnownRow, writeNews } from '@zoltpos/local-db/insert'
import type { Tx, Value } from '@zoltpos/local-db/store'
import { type Fields, numberOr, oneOf, recordsOf, textOf } from '@zoltpos/pos-core/fields'
import type { Till } from '@zoltpos/till/till'
import { asking, type Question, writeAnswer } from '../line/question'
import { isAbout } from '../line/refusals'
import {
  beginFromOwnFloor,
  CLOUD_SHAPES,
  type FloorPlan,
  floorEditedSince,
  getFloorDirty,
  knowsShopFloor,
  markFloorDirty,
  noteAdoptedFloor,
  notePushFailure,
  noteSeenFloor,
  planSize,
  pushLocalFloor,
} from './floor'

type FloorSync = { ok: true; pulled?: number; seeded?: number } | { ok: false; reason: string }

/** After a pull: the newer of the two plans wins, and a back office without a plan gets the till's. */
export const floorSync = (till: Till): Promise<FloorSync> => asking(till, (question) => sync(till, question))

async function sync(till: Till, question: Question): Promise<FloorSync> {
  const { db, cloud, log } = till
  if (!cloud.token()) return { ok: false, reason: 'no_pos_token' }
  const answer = await cloud.request({ path: '/api/pos/tables', timeoutMs: 15_000, background: true })
  if (!answer.ok) {
    // With an edit waiting, a failed pull is also a failed push: the edit can't go up before the
    // two plans are compared.
    if (getFloorDirty(db)) notePushFailure(till, answer)
    return { ok: false, reason: answer.status ? `http_${answer.status}` : 'net' }
  }
  const sent = answer.json
  // Must come before the lists are read: the `?? []` below would make an empty plan of an answer
  // without lists, and an empty plan makes the till push its own.
  if (!isAbout(sent, 'rooms', 'tables')) return { ok: false, reason: 'bad_payload' }
  const rooms = recordsOf(sent.rooms) ?? []
  const tables = recordsOf(sent.tables) ?? []
  const plan = { rooms, tables, cloudTime: textOf(sent.updated_at).trim() }
  const isEmpty = rooms.length === 0 && tables.length === 0
  if (!knowsShopFloor(db)) {
    if (!isEmpty) return joinShopFloor(till, question, plan)
    // The shop has no plan that a push could overwrite. Noting it as seen, even with an empty
    // time, is what lets the push below go out.
    writeAnswer(till, question, (tx) => noteSeenFloor(tx, plan.cloudTime))
  }

  const dirtySince = getFloorDirty(db)
  if (dirtySince) {
    // Has to run before the comparison, since it may move the base that floorEditedSince reads.
    db.write((tx) => beginFromOwnFloor(tx, plan, plan.cloudTime))
    // The times are compared as text, which works because they run from year to second. A base of
    // '2024-01-01 00:00:00' loses to '2026-12-31 12:00:00'; an equal or absent time means that
    // nothing newer is there, so the till pushes.
    if (!plan.cloudTime || plan.cloudTime <= floorEditedSince(db))
      return pushed(await pushLocalFloor(till), 'push_failed')
    log.info(
      `[floor] plan cloud plus récent que la retouche locale (${plan.cloudTime} > ${dirtySince}) → on adopte le plan du magasin`,
    )
  }
  // An edited till gets here too when the newer plan is empty: its tables go up instead of being
  // closed.
  if (isEmpty) {
    const { n = 0 } =
      db.prepare<{ n: number }>('SELECT COUNT(*) AS n FROM tables WHERE active = 1').get() ?? {}
    if (n === 0) return { ok: true, pulled: 0 }
    const seeded = pushed(await pushLocalFloor(till), 'seed_failed')
    return seeded.ok ? { ok: true, seeded: n } : seeded
  }
  const taken = takePlan(till, question, plan, (tx) => closeOtherTables(till, tx, tables))
  // Nothing was taken, so an edit keeps its dirty mark and the next sync compares again.
  if (!taken) return EDITED_SINCE
  if (dirtySince) till.events.emit('floor:replaced')
  return { ok: true, pulled: tables.length }
}

interface Plan extends FloorPlan {
  cloudTime: string
}

/** A plan is taken whole or not at all: null when somebody moved a table while it was on its way. */
const takePlan = <T>(till: Till, question: Question, plan: Plan, others: (tx: Tx) => T) =>
  writeAnswer(
    till,
    question,
    (tx) => {
      adoptPlan(tx, plan)
      // Clears the dirty mark before `others` runs, because joinShopFloor may set it anew there.
      // The other way round, the till's own tables would never be marked for the push.
      noteAdoptedFloor(tx, plan.cloudTime)
      const found = others(tx)
      // Comes last: whether a room is empty is known only once the tables that were left out are
      // closed or kept.
      closeEmptyRooms(tx, plan.rooms)
      // Wrapped, so that a `false` from `others` can be told from the null of a plan that wasn't
      // taken.
      return { found }
    },
    { whole: true },
  )

const EDITED_SINCE: FloorSync = { ok: false, reason: 'edited_since' }

/** The first plan that a till sees of its shop is taken over; the tables that the till had before join it. */
async function joinShopFloor(till: Till, question: Question, plan: Plan): Promise<FloorSync> {
  const taken = takePlan(till, question, plan, (tx) => {
    const hasOwn = otherTables(tx, plan.tables).length > 0
    // The plan was noted as seen just before, so this edit begins from it and the next sync
    // doesn't take it for an older one.
    if (hasOwn) markFloorDirty(tx, till.clock.now())
    return hasOwn
  })
  if (!taken) return EDITED_SINCE
  return taken.found
    ? pushed(await pushLocalFloor(till), 'push_failed')
    : { ok: true, pulled: plan.tables.length }
}

const pushed = (answer: { ok: boolean; reason?: string }, otherwise: string): FloorSync =>
  answer.ok ? { ok: true } : { ok: false, reason: answer.reason || otherwise }

/** Writes a room or a table that the till doesn't have so. Answers whether it was one. */
export function putOnPlan(tx: Tx, table: 'rooms' | 'tables', row: Record<string, Value>): boolean {
  // Read before the write, since the answer compares the new row with what stood there.
  const known = tx.prepare(`SELECT * FROM ${table} WHERE id = ?`).get(row.id)
  writeNews(tx, table, row, known)
  return !isKnownRow(row, known)
}

function adoptPlan(tx: Tx, { rooms, tables }: Plan) {
  // Rooms go first: a table without a sent room may be put into the first of them.
  for (const room of rooms) {
    putOnPlan(tx, 'rooms', {
      id: textOf(room.id),
      name: textOf(room.name) || 'Salle',
      sort_order: numberOr(room.ordinal, 0),
      width_cm: planSize(room.width_cm, 1000),
      height_cm: planSize(room.height_cm, 700),
      active: 1,
    })
  }
  const sentRooms = idsOf(rooms)
  for (const table of tables) {
    const room = textOf(table.room_id)
    // The till draws only circles and rectangles. A 'square' is kept as 'rect' with 'square'
    // beside it in shape_cloud, so that a later push sends back the same word.
    const shape = oneOf(table.shape, CLOUD_SHAPES, 'rect')
    putOnPlan(tx, 'tables', {
      id: textOf(table.id),
      room_id: sentRooms.has(room) ? room : fallbackRoom(tx, rooms),
      name: textOf(table.name) || 'T',
      seats: numberOr(table.seats, 0) || 2,
      x: numberOr(table.x, 0),
      y: numberOr(table.y, 0),
      width: numberOr(table.width, 0) || 100,
      height: numberOr(table.height, 0) || 80,
      rotation: Math.round(numberOr(table.rotation, 0)),
      shape: shape === 'round' ? 'circle' : 'rect',
      shape_cloud: shape,
      active: 1,
    })
  }
}

const idsOf = (items: Fields[]) => new Set(items.map(({ id }) => textOf(id)))

function otherTables(tx: Tx, tables: Fields[]) {
  const sent = idsOf(tables)
  return activeIn(tx, 'SELECT id FROM tables WHERE active = 1').filter(({ id }) => !sent.has(id))
}

/** No table goes from under its guests: while it has a bill, here or at another till, it stands on the plan. */
function closeOtherTables({ peers }: Till, tx: Tx, tables: Fields[]) {
  const sent = idsOf(tables)
  const bills = tx
    .prepare("SELECT table_id FROM orders WHERE status IN ('open', 'in-progress', 'ready')")
    .all()
  const isTaken = new Set(bills.map(({ table_id }) => table_id))
  // Closed tables are read as well, because one that has a bill must come back.
  const known = tx.prepare<{ id: string; room_id: string }>('SELECT id, room_id FROM tables').all()
  for (const { id, room_id } of known) {
    if (sent.has(id)) continue
    const stays = isTaken.has(id) || peers.holdTable(id)
    // Touches a row only if it changes: a table that stays is set to 1 where it was 0, one that
    // goes is set to 0 where it was 1.
    tx.prepare('UPDATE tables SET active = ? WHERE id = ? AND active = ?').run(
      Number(stays),
      id,
      Number(!stays),
    )
    // A table that is kept needs an open room, even if the back office dropped that room.
    if (stays) tx.prepare('UPDATE rooms SET active = 1 WHERE id = ? AND active = 0').run(room_id)
  }
}

const activeIn = (tx: Tx, sql: string) => tx.prepare<{ id: string }>(sql).all()

/** For a table whose room the back office didn't send. */
export function fallbackRoom(tx: Tx, rooms: Fields[] = []): string {
  // The first sent room is preferred, then the open one that sorts first; an empty id falls
  // through to the next choice.
  const known =
    textOf(rooms[0]?.id) ||
    tx.prepare<{ id: string }>('SELECT id FROM rooms WHERE active = 1 ORDER BY sort_order LIMIT 1').get()?.id
  if (known) return known
  const id = randomUUID()
  tx.prepare("INSERT INTO rooms (id, name, sort_order) VALUES (?, 'Salle', 0)").run(id)
  return id
}

/** The last room always stays: the floor plan needs one to stand on. */
function closeEmptyRooms(tx: Tx, rooms: Fields[]) {
  const sent = idsOf(rooms)
  const empty = activeIn(
    tx,
    `SELECT id FROM rooms r WHERE active = 1
     AND NOT EXISTS (SELECT 1 FROM tables t WHERE t.room_id = r.id AND t.active = 1)`,
  )
  let open = activeIn(tx, 'SELECT id FROM rooms WHERE active = 1').length
  for (const { id } of empty) {
    // A room that the back office sent stays open, even without tables.
    if (sent.has(id)) continue
    // With two open rooms, both empty and neither sent, one is closed and the count falls to 1, so
    // the other stays.
    if (open <= 1) return
    tx.prepare('UPDATE rooms SET active = 0 WHERE id = ?').run(id)
    open--
  }
}
