import type { ListedTable } from '@zoltpos/pos-services/tables/tables'
import { create } from 'zustand'
import { translator } from '../shell/i18n/translator'
import { usePeerTablesStore } from '../state/peer-tables'
import { showToast } from '../ui/toast'
import type { TableChange } from './booking-link'
import { openDialog, tableNow } from './floor'
import { ended, type Gesture, moved, nudged, type Pointer } from './layout-editing'
import { changeTable, duplicateTable, moveTable, reportUnsaved } from './plan-edits'
import { type Size, sizeOf } from './sizes'
import { isTableOccupied } from './state'

const TOAST_MS = 1400
const DOUBLE_TAP_MS = 400

interface MapEditing {
  gesture: Gesture | null
  selectedId: string | null
}

/** What a finger does on the map. Each table reads only what is about itself. */
export const useMapEditing = create<MapEditing>(() => ({ gesture: null, selectedId: null }))

const { getState: now, setState: set } = useMapEditing

export const deselect = () => set({ selectedId: null })
export const endEditing = () => set({ gesture: null, selectedId: null })

const say = (text: string) => showToast('ok', text, TOAST_MS)

export function startDrag(table: ListedTable, pointer: Pointer, canvas: Size) {
  const { id: tableId, x, y } = table
  const start = { x, y }
  set({
    gesture: {
      kind: 'drag',
      tableId,
      from: pointer,
      snapping: !pointer.exact,
      ...start,
      start,
      size: sizeOf(table),
      canvas,
    },
  })
}

export function startResize(table: ListedTable, pointer: Pointer) {
  const start = sizeOf(table)
  set({
    gesture: {
      kind: 'resize',
      tableId: table.id,
      from: pointer,
      snapping: !pointer.exact,
      shape: table.shape,
      ...start,
      start,
    },
  })
}

export const follow = (pointer: Pointer) =>
  set(({ gesture }) => ({ gesture: gesture && moved(gesture, pointer) }))

let lastTap = { tableId: '', at: 0 }

export function finish(pointer: Pointer) {
  const { gesture } = now()
  if (!gesture) return
  set({ gesture: null })
  const outcome = ended(moved(gesture, pointer), pointer)
  if (!outcome) return
  const { tableId } = outcome
  if (outcome.kind === 'move') {
    void moveTable(tableId, outcome.x, outcome.y)
    return say(translator.t('tables.map.moved_toast'))
  }
  if (outcome.kind === 'resize') {
    const { width, height } = outcome
    void changeTable(tableId, { width, height })
    return say(`${width} × ${height}`)
  }
  const at = Date.now()
  const table = tableNow(tableId)
  if (table && lastTap.tableId === tableId && at - lastTap.at < DOUBLE_TAP_MS)
    openDialog({ kind: 'table', table })
  lastTap = { tableId, at }
  set({ selectedId: tableId })
}

/** A change from the bar of the selected table. */
export async function editSelected(tableId: string, change: TableChange) {
  if (await changeTable(tableId, change)) say(translator.t('tables.map.saved_toast'))
}

export async function duplicateSelected(table: ListedTable) {
  const copy = await duplicateTable(table).catch(reportUnsaved)
  if (!copy) return
  set({ selectedId: copy })
  say(translator.t('tables.map.duplicated_toast'))
}

export function deleteSelected(table: ListedTable) {
  if (isTableOccupied(table, usePeerTablesStore.getState().tables.get(table.id)))
    return say(translator.t('tables.map.occupied_toast'))
  openDialog({ kind: 'delete', table })
  deselect()
}

/** Answers whether the key meant the map. */
export function pressKey({ key, shiftKey }: KeyboardEvent): boolean {
  const table = tableNow(now().selectedId ?? '')
  if (!table) return false
  if (key === 'Escape') deselect()
  else if (key === 'Delete' || key === 'Backspace') deleteSelected(table)
  else {
    const place = nudged(table, key, shiftKey)
    if (!place) return false
    void moveTable(table.id, place.x, place.y)
  }
  return true
}
