/*
 * Maps the channel names for rooms, tables and the floor plan to the services that do the work,
 * with the same till passed to each. Arguments go through unchanged, and the result, be it a value
 * or a promise, goes back as it is. Refusals such as `{ ok: false, reason }` therefore come from
 * the services, and a rule about tables belongs there.
 */
import { floorStatus } from '@zoltpos/cloud-sync/shop/floor'
import { mergeTables, transferTable } from '@zoltpos/pos-services/tables/move'
import {
  createRoom,
  deleteRoom,
  listRooms,
  type RoomPatch,
  updateRoom,
} from '@zoltpos/pos-services/tables/rooms'
import {
  createTable,
  deleteTable,
  listDeletedTables,
  listTables,
  type NewTable,
  restoreTable,
  type TablePatch,
  updateTable,
} from '@zoltpos/pos-services/tables/tables'
import { takeOverTable } from '@zoltpos/pos-services/tables/take-over'
import type { Till } from '@zoltpos/till/till'

/**
 * The till is fixed when this is called, so another till needs another set of channels.
 */
export const tableChannels = (till: Till) => ({
  'db:rooms:list': () => listRooms(till),
  'db:rooms:create': (room: RoomPatch) => createRoom(till, room),
  'db:rooms:update': (id: string, patch: RoomPatch) => updateRoom(till, id, patch),
  'db:rooms:delete': (id: string) => deleteRoom(till, id),

  'db:tables:list': () => listTables(till),
  'db:tables:create': (table: NewTable) => createTable(till, table),
  'db:tables:update': (id: string, patch: TablePatch) => updateTable(till, id, patch),
  'db:tables:delete': (id: string) => deleteTable(till, id),
  'db:tables:list-deleted': () => listDeletedTables(till),
  'db:tables:restore': (id: string) => restoreTable(till, id),

  'db:tables:take-over': (tableId: string) => takeOverTable(till, tableId),
  'tables:transfer': (source: string, target: string, staffId?: string | null) =>
    transferTable(till, source, target, staffId),
  'tables:merge': (sources: string[], target: string, staffId?: string | null) =>
    mergeTables(till, sources, target, staffId),

  'db:floor:status': () => floorStatus(till),
})
