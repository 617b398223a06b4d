/*
 * Lists, creates, changes, deletes and restores the tables of the floor plan. Writes go through
 * editFloor, and deleting only sets active to 0, so the row stays for listDeletedTables and
 * restoreTable. Creating and restoring both ask placeOf for the position, on the same tx that then
 * stores it. Deleting and restoring are also written to the activity log, and the list of deleted
 * tables takes its order from there.
 */
import { randomUUID } from 'node:crypto'
import { cloudShapeOf } from '@zoltpos/cloud-sync/shop/floor'
import { logActivity } from '@zoltpos/local-db/activity'
import { insertRow } from '@zoltpos/local-db/insert'
import type { Db } from '@zoltpos/local-db/store'
import { buildUpdate } from '@zoltpos/local-db/update'
import { numberOf } from '@zoltpos/pos-core/money'
import type { Till } from '@zoltpos/till/till'
import { activeOrderOf } from '../orders/bill/order'
import { cancelAbandonedOrders } from '../orders/cancel'
import { editFloor } from './edit-floor'
import { placeOf } from './free-place'
import { peerHoldsTable } from './peer-holds-table'

export interface Table {
  id: string
  room_id: string
  name: string
  seats: number
  x: number
  y: number
  width: number
  height: number
  shape: 'rect' | 'circle'
  rotation: number
  /** The back office knows one shape more. */
  shape_cloud: 'rect' | 'round' | 'square' | null
  /** The same table in the booking service. */
  zoltbook_table_id: string | null
  active: number
}

/**
 * What a listed table shows of its order. paid_amount is 0 where the database has null.
 */
interface TableOrder {
  table_id: string
  id: string
  status: 'open' | 'in-progress' | 'ready'
  total: number
  guests: number
  created_at: string
  paid_amount: number
}

export interface ListedTable extends Table {
  order: TableOrder | null
  /** All active orders of a table that has more than one, newest first. */
  conflict_order_ids: string[]
}

export type NewTable = Pick<Table, 'room_id' | 'name'> & Partial<Table>
export type TablePatch = Partial<Omit<Table, 'id'>>
/**
 * room_name is null only where the room has no row or no name; a room that was deleted still gives
 * its name.
 */
export type DeletedTable = Table & { room_name: string | null }
type TableDeletion = { ok: true } | { ok: false; reason: 'table has an open order' | 'occupied_on_peer' }

const WRITABLE = [
  'room_id',
  'name',
  'seats',
  'x',
  'y',
  'width',
  'height',
  'shape',
  'rotation',
  'shape_cloud',
  'active',
]

/**
 * Abandoned orders are cancelled before anything is read, or their tables would still show as
 * taken. The active orders are then read once and grouped by table, which saves a query for each
 * table.
 */
export function listTables(till: Till): ListedTable[] {
  cancelAbandonedOrders(till)
  const orders = new Map<string, TableOrder[]>()
  // The rows come newest first and push keeps that order, so the first of each group is the
  // newest.
  for (const order of activeTableOrders(till.db)) {
    const others = orders.get(order.table_id)
    if (others) others.push(order)
    else orders.set(order.table_id, [order])
  }
  return till.db
    .prepare<Table>('SELECT * FROM tables WHERE active = 1')
    .all()
    .map((table) => {
      const own = orders.get(table.id) ?? []
      // With orders A of 12:00 and B of 12:30 the table shows B and the conflict list is B, A.
      // With a single order the list is empty.
      return {
        ...table,
        order: own[0] ?? null,
        conflict_order_ids: own.length > 1 ? own.map(({ id }) => id) : [],
      }
    })
}

/** Newest first. */
const activeTableOrders = (db: Db) =>
  db
    .prepare<TableOrder>(
      `SELECT table_id, id, status, total, guests, created_at, COALESCE(paid_amount, 0) AS paid_amount FROM orders
       WHERE status IN ('open', 'in-progress', 'ready') AND table_id IS NOT NULL
       ORDER BY created_at DESC, rowid DESC`,
    )
    .all()

/**
 * Gives back the id it made itself. What the caller leaves out gets a default: 4 seats, 120 by 80,
 * a rectangle.
 */
export function createTable(till: Till, table: NewTable): { id: string } {
  const id = randomUUID()
  const shape = table.shape ?? 'rect'
  const { room_id, x, y } = table
  // Worked out once, because placeOf needs the same measures that the row gets.
  const size = {
    width: table.width ?? 120,
    height: table.height ?? 80,
    rotation: numberOf(table.rotation),
  }
  editFloor(till, (tx) =>
    insertRow(tx, 'tables', {
      id,
      room_id,
      name: table.name,
      seats: table.seats ?? 4,
      ...placeOf(tx, { id, room_id, x, y, ...size }),
      ...size,
      shape,
      shape_cloud: table.shape_cloud ?? cloudShapeOf(shape),
    }),
  )
  return { id }
}

/**
 * A patch with only shape also sets shape_cloud to fit. One that brings its own shape_cloud, or
 * doesn't touch the shape, goes through as it is: { seats: 6 } changes the seats alone.
 */
export function updateTable(till: Till, id: string, patch: TablePatch): { ok: true } {
  // A square of the back office must not survive that somebody makes the table round here.
  const whole =
    'shape' in patch && !('shape_cloud' in patch)
      ? { ...patch, shape_cloud: cloudShapeOf(patch.shape) }
      : patch
  // WRITABLE names the columns a patch may set; zoltbook_table_id is not among them.
  const update = buildUpdate('tables', whole, WRITABLE, id)
  editFloor(till, (tx) => update && tx.prepare(update.sql).run(...update.params))
  return { ok: true }
}

/**
 * Looks for an active order here, then asks the other tills and the cloud, then looks here again.
 * The local check comes first because it needs no network and spares the wait when the answer is
 * clear.
 */
export async function deleteTable(till: Till, id: string): Promise<TableDeletion> {
  const busy = { ok: false, reason: 'table has an open order' } as const
  if (activeOrderOf(till.db, id)) return busy
  if (await peerHoldsTable(till, id)) return { ok: false, reason: 'occupied_on_peer' }
  // Somebody may have sat down while the other tills were asked.
  if (activeOrderOf(till.db, id)) return busy
  // No await stands between the last check and this call. Putting one there would again leave time
  // for an order to be opened.
  editFloor(till, (tx) => tx.prepare('UPDATE tables SET active = 0 WHERE id = ?').run(id))
  // listDeletedTables sorts by exactly this action and entity_id. A table without such an entry
  // has NULL there, which SQLite puts last in descending order, so it could drop out of the 20
  // shown.
  logActivity(till, { action: 'tables.delete', entity: 'table', entity_id: id })
  return { ok: true }
}

/** The last that somebody deleted here come first: one of them may have been a mistake. */
export const listDeletedTables = ({ db }: Till): DeletedTable[] =>
  db
    .prepare<DeletedTable>(
      `SELECT t.*, r.name AS room_name FROM tables t LEFT JOIN rooms r ON r.id = t.room_id
       WHERE t.active = 0
       ORDER BY (SELECT MAX(rowid) FROM activity_log WHERE action = 'tables.delete' AND entity_id = t.id) DESC, t.id DESC
       LIMIT 20`,
    )
    .all()

/**
 * All steps share one tx: table and room become active, then the row is read back and gets a
 * position. The log entry follows once editFloor has returned.
 */
export function restoreTable(till: Till, id: string): { ok: true } {
  editFloor(till, (tx) => {
    tx.prepare('UPDATE tables SET active = 1 WHERE id = ?').run(id)
    // In a room that was deleted meanwhile nobody would see it.
    tx.prepare('UPDATE rooms SET active = 1 WHERE id = (SELECT room_id FROM tables WHERE id = ?)').run(id)
    // A new table may stand where it stood.
    const table = tx.prepare<Table>('SELECT * FROM tables WHERE id = ?').get(id)
    // For an unknown id the two updates matched no row, and there is nothing to place.
    if (!table) return
    // placeOf gets the whole row, with the old x and y and the table's own id, and its answer
    // replaces the old position.
    const { x, y } = placeOf(tx, table)
    tx.prepare('UPDATE tables SET x = ?, y = ? WHERE id = ?').run(x, y, id)
  })
  logActivity(till, { action: 'tables.restore', entity: 'table', entity_id: id })
  return { ok: true }
}
