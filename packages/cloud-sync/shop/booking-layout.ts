import { randomUUID } from 'node:crypto'
import { upsertRow } from '@zoltpos/local-db/insert'
import type { Tx } from '@zoltpos/local-db/store'
import { messageOf } from '@zoltpos/pos-core/message-of'
import type { Till } from '@zoltpos/till/till'
import { type BookingFloor, type BookingRefusal, type BookingTable, zoltbookSync } from './booking'
import { markFloorDirty, pushLocalFloor } from './floor'
import { fallbackRoom } from './floor-sync'

type Imported = { ok: true; rooms: number; tables: number }

/** Takes the booking service's rooms and tables into the till's own plan. What it doesn't list stays. */
export async function zoltbookImportLayout(
  till: Till,
  date?: string | null,
): Promise<Imported | BookingRefusal> {
  const day = await zoltbookSync(till, date)
  if (!day.ok) return { ok: false, reason: day.reason || 'sync_failed' }
  const { floors = [], tables = [] } = day
  if (floors.length === 0 && tables.length === 0) return { ok: true, rooms: 0, tables: 0 }
  try {
    const rooms = till.db.write((tx) => {
      markFloorDirty(tx, till.clock.now())
      return importLayout(tx, floors, tables)
    })
    await pushLocalFloor(till)
    return { ok: true, rooms, tables: tables.length }
  } catch (error) {
    return { ok: false, reason: messageOf(error) }
  }
}

/** Answers how many rooms are new to the till or to the booking service. */
function importLayout(tx: Tx, floors: BookingFloor[], tables: BookingTable[]): number {
  const roomOf = new Map<string | null, string>()
  let imported = 0
  floors.forEach((floor, index) => {
    const { roomId, isNew } = importFloor(tx, floor, index)
    roomOf.set(floor.id, roomId)
    if (isNew) imported++
  })
  const homeless = tables.some(({ floorId }) => !roomOf.has(floorId))
  if (homeless && !tx.prepare('SELECT 1 FROM rooms WHERE active = 1').get()) imported++
  const fallback = homeless ? fallbackRoom(tx) : ''
  for (const table of tables) importTable(tx, table, roomOf.get(table.floorId) ?? fallback)
  return imported
}

interface Named {
  id: string
  name: string
}

const sameName = (known: Named[], name: string) =>
  known.find((each) => each.name.toLocaleLowerCase() === name.toLocaleLowerCase())?.id

function importFloor(tx: Tx, { id, name, ordinal }: BookingFloor, index: number) {
  const linked = tx.prepare<Named>('SELECT id FROM rooms WHERE zoltbook_floor_id = ?').get(id)?.id
  const rooms = tx.prepare<Named>('SELECT id, name FROM rooms WHERE active = 1 ORDER BY sort_order')
  const roomId = linked ?? sameName(rooms.all(), name ?? '') ?? randomUUID()
  upsertRow(tx, 'rooms', {
    id: roomId,
    name: name || `Salle ${index + 1}`,
    sort_order: ordinal ?? index,
    zoltbook_floor_id: id,
    active: 1,
  })
  return { roomId, isNew: !linked }
}

function importTable(tx: Tx, table: BookingTable, roomId: string) {
  const linked = tx.prepare<Named>('SELECT id FROM tables WHERE zoltbook_table_id = ?').get(table.id)?.id
  const tables = tx.prepare<Named>('SELECT id, name FROM tables WHERE active = 1 ORDER BY rowid')
  const id = linked ?? sameName(tables.all(), table.label ?? '') ?? randomUUID()
  upsertRow(tx, 'tables', {
    id,
    room_id: roomId,
    name: table.label || 'T',
    seats: Math.max(1, table.seats || 2),
    x: Math.round(table.posX || 0),
    y: Math.round(table.posY || 0),
    width: Math.round(table.width || 120),
    height: Math.round(table.height || 80),
    shape: table.shape === 'round' ? 'circle' : 'rect',
    zoltbook_table_id: table.id,
    active: 1,
  })
}
