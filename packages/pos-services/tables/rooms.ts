/*
 * Keeps the rooms of the floor plan. Reads go straight to the database, while each write runs
 * inside editFloor on the tx it hands out. A deleted room keeps its row with active = 0, so
 * restoreTable can bring it back together with one of its tables.
 */
import { randomUUID } from 'node:crypto'
import { planSize } from '@zoltpos/cloud-sync/shop/floor'
import { buildUpdate } from '@zoltpos/local-db/update'
import { byPlace } from '@zoltpos/pos-core/catalog'
import type { Till } from '@zoltpos/till/till'
import { editFloor } from './edit-floor'

export interface Room {
  id: string
  name: string
  sort_order: number
  active: number
  /** Size of the plan, at least 100 each way. */
  width_cm: number
  height_cm: number
}

export type RoomPatch = Partial<Omit<Room, 'id'>>
type RoomDeletion = { ok: true } | { ok: false; reason: 'room has active tables' }

const WRITABLE = ['name', 'sort_order', 'active', 'width_cm', 'height_cm']

export const listRooms = ({ db }: Till) =>
  db.prepare<Room>('SELECT * FROM rooms WHERE active = 1').all().sort(byPlace)

/**
 * Without a sort_order the room goes to the end: after 1, 2 and 5 it gets 6, the very first gets
 * 1. Deleted rooms count in that maximum too. A blank name becomes "Nuova sala".
 */
export function createRoom(till: Till, room: RoomPatch): { id: string } {
  const id = randomUUID()
  editFloor(till, (tx) =>
    tx
      .prepare(
        `INSERT INTO rooms (id, name, sort_order, width_cm, height_cm)
         VALUES (?, ?, COALESCE(?, (SELECT COALESCE(MAX(sort_order), 0) + 1 FROM rooms)), ?, ?)`,
      )
      .run(
        id,
        String(room.name ?? '').trim() || 'Nuova sala',
        room.sort_order,
        planSize(room.width_cm, 1000),
        planSize(room.height_cm, 700),
      ),
  )
  return { id }
}

export function updateRoom(till: Till, id: string, patch: RoomPatch): { ok: true } {
  const update = buildUpdate('rooms', patch, WRITABLE, id)
  // When buildUpdate gives nothing to write, no statement runs and the answer is still ok.
  editFloor(till, (tx) => update && tx.prepare(update.sql).run(...update.params))
  return { ok: true }
}

export function deleteRoom(till: Till, id: string): RoomDeletion {
  // Only active tables keep a room from being deleted; those deleted before stay attached to it.
  if (till.db.prepare('SELECT 1 FROM tables WHERE room_id = ? AND active = 1 LIMIT 1').get(id)) {
    return { ok: false, reason: 'room has active tables' }
  }
  editFloor(till, (tx) => tx.prepare('UPDATE rooms SET active = 0 WHERE id = ?').run(id))
  return { ok: true }
}
