import { createHash } from 'node:crypto'
import { readSetting, writeSetting } from '@zoltpos/local-db/settings'
import type { Db, Tx } from '@zoltpos/local-db/store'
import { storedList } from '@zoltpos/local-db/stored-json'
import { type Fields, fieldsOf, numberOr, oneOf, recordsOf, textOf } from '@zoltpos/pos-core/fields'
import { numberOf } from '@zoltpos/pos-core/money'
import { isoStamp, utcStamp } from '@zoltpos/pos-core/time'
import { inTurn } from '@zoltpos/runtime/memory'
import type { CloudAnswer } from '@zoltpos/till/cloud'
import type { Till } from '@zoltpos/till/till'
import { deliver, noteOutcome } from '../line/delivery'
import type { Queue } from '../line/queue'

// The floor plan is edited here and in the back office. The newer edit wins, and the plan always travels whole.

const DIRTY_SINCE = 'floor.dirty_since'
/** The back office's plan that the edit started from. */
const DIRTY_BASE = 'floor.dirty_base'
const CLOUD_SEEN = 'floor.cloud_seen_at'
/** Digests of the plans that were sent since the back office last answered: it may have taken any of them. */
const SENT = 'floor.sent'
const PUSH_ERROR = 'floor.last_push_error'
/** The plan as a row of its queue. */
const FLOOR = 'floor'

export const CLOUD_SHAPES = ['rect', 'round', 'square'] as const

/** Belongs into the transaction that changes a room or a table. */
export function markFloorDirty(tx: Tx, nowMs: number) {
  if (!getFloorDirty(tx)) keep(tx, DIRTY_BASE, readSetting(tx, CLOUD_SEEN) ?? '')
  keep(tx, DIRTY_SINCE, isoStamp(nowMs).replace('T', ' ').replace('Z', ''))
}

export const getFloorDirty = (db: Db): string | null => readSetting(db, DIRTY_SINCE) || null

/** A till that was just connected may have tables of its own, but it doesn't know those of the shop. */
export const knowsShopFloor = (db: Db): boolean => readSetting(db, CLOUD_SEEN) !== null

/** An edit is as old as the plan that it began from: only a later plan was made without knowing of it. */
export const floorEditedSince = (db: Db): string =>
  readSetting(db, DIRTY_BASE)?.trim() || (getFloorDirty(db) ?? '').trim()

/**
 * The back office may have this till's own plan though its answer was lost: that is what later edits began from, nobody
 * else's work.
 */
export function beginFromOwnFloor(tx: Tx, plan: FloorPlan, cloudTime: string) {
  if (storedList(readSetting(tx, SENT)).includes(digestOf(plan))) keep(tx, DIRTY_BASE, cloudTime)
}

function noteSentFloor(tx: Tx, plan: FloorPlan) {
  const sent = new Set(storedList<string>(readSetting(tx, SENT)))
  writeSetting(tx, SENT, [...sent.add(digestOf(plan))])
}

export interface FloorPlan {
  rooms: Fields[]
  tables: Fields[]
}

const TEXTS = ['id', 'name', 'room_id', 'shape']
/** What the till sends of each; the back office may know more of them. */
const SENT_FIELDS = {
  rooms: ['id', 'name', 'ordinal', 'width_cm', 'height_cm'],
  tables: ['id', 'room_id', 'name', 'seats', 'shape', 'x', 'y', 'width', 'height', 'rotation'],
}

function digestOf(plan: FloorPlan): string {
  const read = (row: Fields, name: string) =>
    TEXTS.includes(name) ? textOf(row[name]) : numberOr(row[name], 0)
  const sent = (kind: keyof FloorPlan) =>
    plan[kind].map((row) => JSON.stringify(SENT_FIELDS[kind].map((name) => read(row, name)))).sort()
  return createHash('sha256')
    .update(JSON.stringify([sent('rooms'), sent('tables')]))
    .digest('hex')
}

/** Belongs into the transaction that takes the plan over: an edit that begins from it must not look older. */
export function noteAdoptedFloor(tx: Tx, cloudTime: string) {
  keep(tx, DIRTY_SINCE, null)
  keep(tx, DIRTY_BASE, null)
  noteSeenFloor(tx, cloudTime)
}

export function noteSeenFloor(tx: Tx, cloudTime: string) {
  keep(tx, CLOUD_SEEN, cloudTime)
  keep(tx, SENT, null)
}

const keep = (tx: Tx, key: string, value: string | null) =>
  value === null ? tx.prepare('DELETE FROM settings WHERE key = ?').run(key) : writeSetting(tx, key, value)

interface FloorStatus {
  dirty_since: string | null
  last_error: string | null
  base: string
  on_backup: boolean
  company: string | null
  company_id: string | null
}

export const floorStatus = ({ db, cloud }: Pick<Till, 'db' | 'cloud'>): FloorStatus => ({
  dirty_since: readSetting(db, DIRTY_SINCE),
  last_error: readSetting(db, PUSH_ERROR),
  base: cloud.base(),
  on_backup: cloud.onBackup(),
  company: readSetting(db, 'cloud.company_name'),
  company_id: readSetting(db, 'cloud.company_id'),
})

type FloorPush =
  | { ok: true; serverRooms: number; serverTables: number }
  | { ok: false; reason: string; serverRooms?: number; serverTables?: number }

/** After what is already on its way: an older plan that arrives last would undo the newer one. */
export const pushLocalFloor = (till: Till): Promise<FloorPush> => inTurn(till, 'floor push', () => push(till))

/** The whole plan: it replaces that of the shop, so a till that has never seen that one sends none. */
async function push(till: Till): Promise<FloorPush> {
  if (!till.cloud.token()) return { ok: false, reason: 'no_pos_token' }
  if (!knowsShopFloor(till.db)) return { ok: false, reason: 'shop_floor_unknown' }
  const dirtySince = getFloorDirty(till.db)
  const plan = localPlan(till.db)
  till.db.write((tx) => noteSentFloor(tx, plan))
  const answer = await deliver(till, { path: '/api/pos/floor', body: plan })
  if (!answer.ok) return { ok: false, reason: notePushFailure(till, answer) }
  const kept = fieldsOf(answer.json)
  const count = (list: unknown) => (Array.isArray(list) ? list.length : -1)
  const counts = { serverRooms: count(kept.rooms), serverTables: count(kept.tables) }
  if (counts.serverRooms !== plan.rooms.length || counts.serverTables !== plan.tables.length) {
    const size = Buffer.byteLength(JSON.stringify(plan))
    const reason =
      `le serveur a gardé ${counts.serverRooms}/${counts.serverTables} au lieu de ` +
      `${plan.rooms.length}/${plan.tables.length} (salles/tables) @ ${till.cloud.base()} · corps envoyé ${size} o · réponse: ${beginningOf(answer)}`
    till.log.warn('[floor] push accepté mais incomplet:', reason)
    notePushError(till, reason)
    // What is left of a plan is no newer one either.
    const left = { rooms: recordsOf(kept.rooms) ?? [], tables: recordsOf(kept.tables) ?? [] }
    till.db.write((tx) => noteSentFloor(tx, left))
    noteOutcome(till, FLOOR, { ok: false, status: 200, reason })
    return { ok: false, reason, ...counts }
  }
  noteOutcome(till, FLOOR, answer)
  const cloudTime = textOf(kept.updated_at).trim()
  till.db.write((tx) => {
    noteSeenFloor(tx, cloudTime)
    clearFloorDirtyIfUnchanged(tx, dirtySince, cloudTime)
    keep(tx, PUSH_ERROR, null)
  })
  return { ok: true, ...counts }
}

/** An edit stays here: the back office has refused it, or nobody could ask whether it has a newer plan. */
export function notePushFailure(till: Till, answer: Extract<CloudAnswer, { ok: false }>): string {
  noteOutcome(till, FLOOR, answer)
  const base = till.cloud.base()
  const told = beginningOf(answer)
  const reason = answer.status
    ? `HTTP ${answer.status} @ ${base}${told && ` · ${told}`}`
    : `net @ ${base} · ${answer.reason}`
  till.log.warn(answer.status ? '[floor] push refusé par le cloud:' : '[floor] push impossible:', reason)
  notePushError(till, reason)
  return reason
}

const beginningOf = ({ json }: CloudAnswer) => (json === undefined ? '' : JSON.stringify(json).slice(0, 300))

const notePushError = ({ db, clock }: Till, reason: string) =>
  db.write((tx) => keep(tx, PUSH_ERROR, `${utcStamp(clock.now())} — ${reason}`))

/** An edit made during the push stays marked, now starting from the plan that the back office just took. */
function clearFloorDirtyIfUnchanged(tx: Tx, pushed: string | null, cloudTime: string) {
  const dirtySince = getFloorDirty(tx)
  if (!dirtySince) return
  if (dirtySince === pushed) keep(tx, DIRTY_SINCE, null)
  keep(tx, DIRTY_BASE, dirtySince === pushed ? null : cloudTime)
}

function localPlan(db: Db): FloorPlan {
  const rooms = db.prepare('SELECT * FROM rooms WHERE active = 1 ORDER BY sort_order, rowid').all()
  const tables = db.prepare('SELECT * FROM tables WHERE active = 1 ORDER BY rowid').all()
  const whole = (value: unknown, absent = 0) => Math.round(numberOf(value ?? absent))
  return {
    rooms: rooms.map((room) => ({
      id: room.id,
      name: room.name,
      ordinal: numberOf(room.sort_order),
      width_cm: planSize(room.width_cm, 1000),
      height_cm: planSize(room.height_cm, 700),
    })),
    tables: tables.map((table) => ({
      id: table.id,
      room_id: table.room_id,
      name: table.name,
      seats: whole(table.seats),
      shape: oneOf(table.shape_cloud, CLOUD_SHAPES, cloudShapeOf(table.shape)),
      x: whole(table.x),
      y: whole(table.y),
      width: whole(table.width, 100),
      height: whole(table.height, 80),
      rotation: whole(table.rotation),
    })),
  }
}

/** A room is never too small to hold a table. */
export const planSize = (given: unknown, usual: number) => Math.max(100, numberOf(given) || usual)

/** The back office's word for the shape of a table here. */
export const cloudShapeOf = (shape: unknown) => (shape === 'circle' ? 'round' : 'rect')

export const floorQueue: Queue = {
  name: 'floor',
  outbox: 'floor',
  send: pushLocalFloor,
  waiting: (db, among = [FLOOR]) => Number(getFloorDirty(db) !== null && among.includes(FLOOR)),
}
