import type { Till } from '@zoltpos/till/till'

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
  active: number
}

export interface TableOrder {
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
export type DeletedTable = Table & { room_name: string | null }
export type TableDeletion =
  { ok: true } | { ok: false; reason: 'table has an open order' | 'occupied_on_peer' }

export function listTables(_till: Till): ListedTable[] {
  throw new Error('not built: listTables')
}

export function createTable(_till: Till, _table: NewTable): { id: string } {
  throw new Error('not built: createTable')
}

export function updateTable(_till: Till, _id: string, _patch: TablePatch): { ok: true } {
  throw new Error('not built: updateTable')
}

export async function deleteTable(_till: Till, _id: string): Promise<TableDeletion> {
  throw new Error('not built: deleteTable')
}

export function listDeletedTables(_till: Till): DeletedTable[] {
  throw new Error('not built: listDeletedTables')
}

export function restoreTable(_till: Till, _id: string): { ok: true } {
  throw new Error('not built: restoreTable')
}
