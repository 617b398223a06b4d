import { randomUUID } from 'node:crypto'
import type { Tx } from '@zoltpos/local-db/store'
import { messageOf } from '@zoltpos/pos-core/message-of'
import type { Till } from '@zoltpos/till/till'
import { asking, writeAnswer } from '../line/question'
import { type BookingFloor, type BookingRefusal, type BookingTable, zoltbookSync } from './booking'
import { markFloorDirty, pushLocalFloor } from './floor'
import { fallbackRoom, floorSync, putOnPlan } from './floor-sync'

type Imported = { ok: true; rooms: number; tables: number }

/** Takes the booking service's rooms and tables into the till's own plan. What it doesn't list stays. */
export async function zoltbookImportLayout(
  till: Till,
  date?: string | null,
): Promise<Imported | BookingRefusal> {
  // A table that another till has just made would be made again, and the one with the guests would go. Asked after the
  // booking service, the plan would be the newer answer and keep that one's from its tables.
  const shop = await floorSync(till)
  if (!shop.ok) return shop
  return asking(till, async (question) => {
    const day = await zoltbookSync(till, date)
    if (!day.ok) return { ok: false, reason: day.reason || 'sync_failed' }
    const { floors = [], tables = [] } = day
    if (floors.length === 0 && tables.length === 0) return { ok: true, rooms: 0, tables: 0 }
    try {
      const done = till.db.write((tx) => {
        const imported = writeAnswer(till, question, (answer) => importLayout(answer, floors, tables))
        // A plan that is sent without need takes the place of what others are changing.
        if (imported?.isNews) markFloorDirty(tx, till.clock.now())
        return imported
      })
      if (!done) return { ok: false, reason: 'till_changed' }
      if (done.isNews) await pushLocalFloor(till)
      return { ok: true, rooms: done.rooms, tables: tables.length }
    } catch (error) {
      return { ok: false, reason: messageOf(error) }
    }
  })
}

/** `rooms`: how many are new to the till or to the booking service. */
function importLayout(tx: Tx, floors: BookingFloor[], tables: BookingTable[]) {
  const roomOf = new Map<string | null, string>()
  let rooms = 0
  let isNews = false
  floors.forEach((floor, index) => {
    const room = importFloor(tx, floor, index)
    roomOf.set(floor.id, room.id)
    if (!room.isLinked) rooms++
    isNews ||= room.isNews
  })
  const homeless = tables.some(({ floorId }) => !roomOf.has(floorId))
  if (homeless && !tx.prepare('SELECT 1 FROM rooms WHERE active = 1').get()) rooms++
  const fallback = homeless ? fallbackRoom(tx) : ''
  const listed = new Set(tables.map(({ id }) => id))
  for (const table of tables) {
    if (importTable(tx, table, roomOf.get(table.floorId) ?? fallback, listed)) isNews = true
  }
  return { rooms, isNews }
}

interface Named {
  id: string
  name: string
}

const isNamed = (name: string) => (known: Named) =>
  known.name.toLocaleLowerCase() === name.toLocaleLowerCase()

function importFloor(tx: Tx, { id: link, name, ordinal }: BookingFloor, index: number) {
  const linked = tx.prepare<Named>('SELECT id FROM rooms WHERE zoltbook_floor_id = ?').get(link)?.id
  const rooms = tx.prepare<Named>('SELECT id, name FROM rooms WHERE active = 1 ORDER BY sort_order')
  const id = linked ?? rooms.all().find(isNamed(name ?? ''))?.id ?? randomUUID()
  const isNews = putOnPlan(tx, 'rooms', {
    id,
    name: name || `Salle ${index + 1}`,
    sort_order: ordinal ?? index,
    zoltbook_floor_id: link,
    active: 1,
  })
  return { id, isLinked: linked !== undefined, isNews }
}

/** `listed`: every table of the booking service. One of them may bear the same name in another room. */
function importTable(tx: Tx, table: BookingTable, roomId: string, listed: ReadonlySet<string>): boolean {
  const known = tx
    .prepare<Named & { active: number; link: string | null }>(
      `SELECT id, name, active, zoltbook_table_id AS link FROM tables WHERE active = 1 OR zoltbook_table_id = ?
       ORDER BY active DESC, zoltbook_table_id IS ? DESC, room_id = ? DESC, rowid`,
    )
    .all(table.id, table.id, roomId)
    .find(
      (each) =>
        each.link === table.id || (isNamed(table.label ?? '')(each) && !(each.link && listed.has(each.link))),
    )
  return putOnPlan(tx, 'tables', {
    id: known?.id ?? randomUUID(),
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
