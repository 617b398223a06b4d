import type { Db } from '@zoltpos/local-db/store'
import type { Room } from './rooms'
import type { Table } from './tables'

type Point = Pick<Table, 'x' | 'y'>
type Size = Pick<Table, 'width' | 'height' | 'rotation'>
type Box = Point & Omit<Size, 'rotation'>

/** The map's grid, and the aisle between two tables. */
const STEP = 20

/** Where a table comes to stand: where it should, unless that hides it or another one, else at the first free place. */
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
  const own = outline({ ...table, x: 0, y: 0 })
  const free = freePlace(db, table.room_id, own, others)
  return { x: free.x - own.x, y: free.y - own.y }
}

/** Row by row. In a full room it is where the table overlaps the others least. */
function freePlace(db: Db, roomId: string, { width, height }: Box, others: Box[]): Point {
  const room = db.prepare<Room>('SELECT * FROM rooms WHERE id = ?').get(roomId)
  const [right, bottom] = [room?.width_cm ?? 0, room?.height_cm ?? 0]
  let best = { x: 0, y: 0, aisle: Number.NEGATIVE_INFINITY }
  for (let y = 0; y === 0 || y + height <= bottom; y += STEP)
    for (let x = 0; x === 0 || x + width <= right; x += STEP) {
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
