import type { Room } from '@zoltpos/pos-services/tables/rooms'
import type { DeletedTable, ListedTable } from '@zoltpos/pos-services/tables/tables'
import { create } from 'zustand'
import { api } from '../shell/api'
import { isCurrentStaffPrivileged, useAuthStore } from '../state/auth'
import { usePeerTablesStore } from '../state/peer-tables'
import { usePhoneEventsStore } from '../state/phone-events'
import { followBookings } from './booking-link'

const VIEW_KEY = 'zoltpos-tables-view'
const RELOAD_MS = 15_000

type FloorView = 'grid' | 'map'

/** What lies over the plan. */
type FloorDialog =
  | { kind: 'guests'; table: ListedTable }
  | { kind: 'delete'; table: ListedTable }
  | { kind: 'table'; table: ListedTable | null }
  | { kind: 'trash' | 'rooms' | 'qr' }

interface Floor {
  loading: boolean
  rooms: Room[]
  tables: ListedTable[]
  deleted: DeletedTable[]
  roomId: string | null
  view: FloorView
  editing: boolean
  dialog: FloorDialog | null
}

export const useFloorStore = create<Floor>(() => ({
  loading: true,
  rooms: [],
  tables: [],
  deleted: [],
  roomId: null,
  view: localStorage.getItem(VIEW_KEY) === 'map' ? 'map' : 'grid',
  editing: false,
  dialog: null,
}))

const { getState: floor, setState: set } = useFloorStore

export const openDialog = (dialog: FloorDialog) => set({ dialog })
export const closeDialog = () => set({ dialog: null })
export const selectRoom = (roomId: string) => set({ roomId })

export function chooseView(view: FloorView) {
  localStorage.setItem(VIEW_KEY, view)
  set(view === 'grid' ? { view, editing: false } : { view })
}

export const toggleEditing = () => set(({ editing }) => ({ editing: !editing }))

/** The owner may take the right away while somebody uses it. */
function endEditsWithRight() {
  if (isCurrentStaffPrivileged()) return
  set(({ dialog }) => ({
    editing: false,
    dialog: dialog?.kind === 'table' || dialog?.kind === 'rooms' ? null : dialog,
  }))
}

let asked = 0

/** A failure keeps what is shown. */
export async function loadFloor() {
  const own = ++asked
  void reportUnsentEdits()
  try {
    const [rooms, tables, deleted] = await Promise.all([
      api.getRooms(),
      api.getTables(),
      api.listDeletedTables(),
    ])
    // A table moved meanwhile would jump back for a moment.
    if (own !== asked) return
    set(({ roomId }) => ({
      rooms,
      tables,
      deleted,
      roomId: rooms.some(({ id }) => id === roomId) ? roomId : (rooms[0]?.id ?? null),
    }))
  } catch (error) {
    console.error('[tables] load:', error)
  } finally {
    set({ loading: false })
  }
}

async function reportUnsentEdits() {
  const status = await api.invoke('db:floor:status').catch(() => null)
  if (status?.dirty_since) console.warn('[tables] plan not sent since', status.dirty_since, status.last_error)
}

/** Shows a change at once; the next load brings what is stored. */
export function showTable(tableId: string, change: Partial<ListedTable>) {
  asked++
  set(({ tables }) => ({
    tables: tables.map((table) => (table.id === tableId ? { ...table, ...change } : table)),
  }))
}

/** Keeps the plan fresh while it is on screen. Answers the function that ends it. */
export function followFloor(withBookings: boolean): () => void {
  set({ editing: false, dialog: null })
  void loadFloor()
  const timer = setInterval(loadFloor, RELOAD_MS)
  const stops = [
    useAuthStore.subscribe(endEditsWithRight),
    usePhoneEventsStore.subscribe(() => void loadFloor()),
    api.onFloorReplaced(() => void loadFloor()),
    // A bill that another till has cashed is closed here too.
    usePeerTablesStore.subscribe(({ endedOrders }, before) => {
      if (endedOrders !== before.endedOrders) void loadFloor()
    }),
    withBookings ? followBookings(loadFloor) : () => {},
  ]
  return () => {
    clearInterval(timer)
    for (const stop of stops) stop()
  }
}

export const tableNow = (tableId: string) => floor().tables.find(({ id }) => id === tableId)
