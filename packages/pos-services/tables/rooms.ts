import type { Till } from '@zoltpos/till/till'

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
export type RoomDeletion = { ok: true } | { ok: false; reason: 'room has active tables' }

export function listRooms(_till: Till): Room[] {
  throw new Error('not built: listRooms')
}

export function createRoom(_till: Till, _room: RoomPatch): { id: string } {
  throw new Error('not built: createRoom')
}

export function updateRoom(_till: Till, _id: string, _patch: RoomPatch): { ok: true } {
  throw new Error('not built: updateRoom')
}

export function deleteRoom(_till: Till, _id: string): RoomDeletion {
  throw new Error('not built: deleteRoom')
}
