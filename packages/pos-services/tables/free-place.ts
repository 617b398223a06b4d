import type { Db } from '@zoltpos/local-db/store'
import type { Room } from './rooms'
import type { Table } from './tables'

type Point = Pick<Table, 'x' | 'y'>
type Size = Pick<Table, 'width' | 'height' | 'rotation'>
type Box = Point & Omit<Size, 'rotation'>

/** The map's grid, and the aisle between two tables. */
const STEP = 20

/** Where a new table stands when nobody says so. */
const USUAL = 100

/**
 * Where a table comes to stand: where it should, unless that hides it or another one, else at the first free place. What is
 * said of its place holds.
 */
export function placeOf(db: Db, table: Size & Pick<Table, 'id' | 'room_id'> & Partial<Point>): Point {
  const { x, y } = table
  const others = db
    .prepare<Point & Size>(
      'SELECT x, y, width, height, rotation FROM tables WHERE room_id = ? AND id <> ? AND active = 1',
    )
    .all(table.room_id, table.id)
    .map(outline)
  if (x != null && y != null) {
    const own = outline({ ...table, x, y })
    if (!others.some((other) => covers(own, other) || covers(other, own))) return { x, y }
  }
  const usual = { x: x ?? USUAL, y: y ?? USUAL }
  const there = outline({ ...table, ...usual })
  const [right, bottom] = sizeOf(db, table.room_id)
  const isFree =
    there.x + there.width <= right &&
    there.y + there.height <= bottom &&
    others.every((other) => aisleBetween(there, other) >= 0)
  if ((x == null || y == null) && isFree) return usual
  const own = outline({ ...table, x: 0, y: 0 })
  const fixed = { x: y == null && x != null ? x + own.x : null, y: x == null && y != null ? y + own.y : null }
  const free = freePlace([right, bottom], own, others, fixed)
  return { x: free.x - own.x, y: free.y - own.y }
}

function sizeOf(db: Db, roomId: string) {
  const room = db.prepare<Room>('SELECT * FROM rooms WHERE id = ?').get(roomId)
  return [room?.width_cm ?? 0, room?.height_cm ?? 0] as const
}

/** Row by row. In a full room it is where the table overlaps the others least. */
function freePlace(
  [right, bottom]: readonly [number, number],
  { width, height }: Box,
  others: Box[],
  fixed: { x: number | null; y: number | null },
): Point {
  let best = { x: 0, y: 0, aisle: Number.NEGATIVE_INFINITY }
  const places = (size: number, end: number, only: number | null) =>
    only === null
      ? Array.from({ length: Math.max(0, Math.floor((end - size) / STEP)) + 1 }, (_, at) => at * STEP)
      : [only]
  for (const y of places(height, bottom, fixed.y))
    for (const x of places(width, right, fixed.x)) {
      const aisle = Math.min(...others.map((other) => aisleBetween({ x, y, width, height }, other)))
      if (aisle >= STEP) return { x, y }
      if (aisle > best.aisle) best = { x, y, aisle }
    }
  return best
}

/** What a turned table takes of the room. */
function outline({ x, y, width, height, rotation }: Point & Size): Box {
  const angle = (rotation * Math.PI) / 180
  const [cos, sin] = [Math.abs(Math.cos(angle)), Math.abs(Math.sin(angle))]
  const [wide, high] = [Math.round(width * cos + height * sin), Math.round(width * sin + height * cos)]
  return { x: x + (width - wide) / 2, y: y + (height - high) / 2, width: wide, height: high }
}

const covers = (a: Box, b: Box) =>
  a.x <= b.x && a.y <= b.y && a.x + a.width >= b.x + b.width && a.y + a.height >= b.y + b.height

/** Below zero: they overlap. */
const aisleBetween = (a: Box, b: Box) =>
  Math.max(b.x - a.x - a.width, a.x - b.x - b.width, b.y - a.y - a.height, a.y - b.y - b.height)
