/*
 * Writes edits of the floor plan through the api and then brings the floor store back in line with
 * what is stored. Creating, copying, deleting and restoring reload the floor after the call, while
 * a change to an existing table is drawn first and reloads when a write fails. A failed create or
 * copy call reaches the caller; changing, deleting and restoring catch theirs here.
 */
import type { ListedTable } from '@zoltpos/pos-services/tables/tables'
import { api } from '../shell/api'
import { translator } from '../shell/i18n/translator'
import { uiError } from '../state/dialogs'
import { usePeerTablesStore } from '../state/peer-tables'
import { patchBookingTable, type TableChange } from './booking-link'
import { closeDialog, loadFloor, selectRoom, showTable, tableNow, useFloorStore } from './floor'
import type { Shape, Size } from './sizes'

const LONGEST_NAME = 20

interface TableForm extends Size {
  name: string
  seats: number
  shape: Shape
}

const t = translator.t

export function reportUnsaved(error: unknown) {
  console.error('[tables] edit:', error)
  void uiError(t('common.change_failed'))
}

export async function createTable(form: TableForm) {
  let { roomId } = useFloorStore.getState()
  // A table is stored with a room_id, so without a selected room a default one is made and
  // selected first.
  if (!roomId) {
    roomId = (await api.createRoom({ name: t('tables.default_room') })).id
    selectRoom(roomId)
  }
  await api.createTable({ room_id: roomId, ...form })
  closeDialog()
  await loadFloor()
}

/** Shown at once and written behind it; a failure brings back what is stored. Answers whether it is saved. */
export async function changeTable(tableId: string, change: TableChange): Promise<boolean> {
  // Read before showTable overwrites the row, because patchBookingTable needs the table as it was.
  const before = tableNow(tableId)
  if (!before) return false
  showTable(tableId, change)
  try {
    await api.updateTable(tableId, change)
    await patchBookingTable(before, change)
    return true
  } catch (error) {
    reportUnsaved(error)
    await loadFloor()
    return false
  }
}

export const moveTable = (tableId: string, x: number, y: number) =>
  changeTable(tableId, { x: Math.round(x), y: Math.round(y) })

/** Answers the copy's id. */
export async function duplicateTable(table: ListedTable): Promise<string | undefined> {
  const { room_id, seats, width, height, shape, x, y, name } = table
  // The offset of 20 on both axes keeps the copy from covering its original.
  const copy = await api.createTable({
    room_id,
    seats,
    width,
    height,
    shape,
    x: x + 20,
    y: y + 20,
    name: t('tables.duplicate_name', { name }).slice(0, LONGEST_NAME),
  })
  await loadFloor()
  return copy.id || undefined
}

export async function deleteTable({ id }: ListedTable) {
  closeDialog()
  if (usePeerTablesStore.getState().tables.get(id)?.occupied)
    return void uiError(t('tables.delete_error_peer'))
  try {
    const answer = await api.deleteTable(id)
    // A refusal comes back as an answer without ok, not as an exception, so the catch below does
    // not see it.
    if (!answer.ok) void uiError(refusalText('reason' in answer ? answer.reason : undefined))
  } catch (error) {
    console.error('[tables] delete:', error)
    void uiError(t('tables.delete.error_failed'))
  }
  await loadFloor()
}

function refusalText(reason?: string) {
  if (reason === 'table has an open order') return t('tables.delete.error_open_order')
  return t(reason === 'occupied_on_peer' ? 'tables.delete_error_peer' : 'tables.delete.error_failed')
}

export async function restoreTable(tableId: string) {
  await api.restoreTable(tableId).catch((error) => console.error('[tables] restore:', error))
  await loadFloor()
}
