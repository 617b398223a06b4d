/*
 * Ties the tables of the floor plan to those of a booking service. While the plan is on screen,
 * timers import the service's layout and sync today's reservations into the store, where each
 * table looks up its mark. Edits go the other way, as patches to the service. Both directions find
 * the service's table by the stored id first and by the lower-case name otherwise.
 */
import { currentReservationByTable } from '@zoltpos/pos-core/reservation-tables'
import type { ListedTable } from '@zoltpos/pos-services/tables/tables'
import { create } from 'zustand'
import { localIsoDate } from '../format/time'
import { api } from '../shell/api'
import { oneAtATime } from '../shell/turns'
import { askBookings } from '../state/booking-days'
import { useConfigStore } from '../state/config'
import type { Shape } from './sizes'
import type { BookingMark } from './state'

const SYNC_MS = 60_000
const IMPORT_MS = 600_000

type Linked = Pick<ListedTable, 'name' | 'zoltbook_table_id'>

interface Bookings {
  /** Tables of the booking service: lower-case label → id. */
  tables: ReadonlyMap<string, string>
  /** By the booking service's table. */
  marks: ReadonlyMap<string, BookingMark>
  /** There may be other reservations by now. */
  isStale: boolean
}

/** What the booking service last said of this shop's tables; a failure keeps it. */
export const useBookingStore = create<Bookings>(() => ({
  tables: new Map(),
  marks: new Map(),
  isStale: false,
}))

/** A linked table is found by its id alone: another one may bear the same name. */
const bookingTableOf = (table: Linked, tables: Bookings['tables']) =>
  table.zoltbook_table_id || tables.get(table.name.toLowerCase())

/**
 * A table that has neither an id nor a known name has no mark, and neither has a linked one
 * without a current reservation.
 */
export function markOf(table: Linked, { tables, marks }: Bookings): BookingMark | undefined {
  const id = bookingTableOf(table, tables)
  return id ? marks.get(id) : undefined
}

/**
 * A failed run ends as a warning, so the sync after the first import still takes place and the
 * timers go on.
 */
const once = (run: () => Promise<unknown>) =>
  oneAtATime(() => run().catch((error) => console.warn('[tables] booking service:', error)))

export async function syncBookingMarks() {
  const { tables, reservations, error } = await askBookings(localIsoDate())
  if (error) console.warn('[tables] booking service:', error)
  const now = new Date()
  // The time of day goes in as minutes since local midnight: 19:30 is 1170.
  const current = currentReservationByTable(reservations, now.getHours() * 60 + now.getMinutes())
  // An empty table list leaves the known labels in place, while the marks are replaced on each
  // sync. Of two tables with the same label in lower case, the later one wins.
  useBookingStore.setState({
    ...(tables.length > 0 && {
      tables: new Map(tables.map(({ id, label }) => [(label ?? '').toLowerCase(), id])),
    }),
    marks: new Map(
      [...current].map(([tableId, { guest, partySize, slotTime }]) => [
        tableId,
        { guestName: guest?.fullName || '—', partySize: partySize ?? 0, slotTime },
      ]),
    ),
    isStale: error !== null,
  })
}

async function importBookingLayout(changed: () => unknown) {
  const answer = await api.invoke('zoltbook:import-layout')
  // The plan is told to load again only after an import that succeeded.
  if (answer?.ok) await changed()
  else console.warn('[tables] booking layout:', answer?.reason)
}

/** While the plan is on screen. Answers the function that ends it. */
export function followBookings(layoutChanged: () => unknown): () => void {
  const sync = once(syncBookingMarks)
  const importLayout = once(() => importBookingLayout(layoutChanged))
  let over = false
  // The layout comes first, then the marks. If the plan is closed during the import, the sync is
  // not started.
  void importLayout().then(() => (over ? undefined : sync()))
  const timers = [setInterval(sync, SYNC_MS), setInterval(importLayout, IMPORT_MS)]
  return () => {
    over = true
    for (const timer of timers) clearInterval(timer)
  }
}

export interface TableChange {
  name?: string
  seats?: number
  x?: number
  y?: number
  width?: number
  height?: number
  shape?: Shape
}

/** An edit that the booking service doesn't learn of is undone by the next import. */
export async function patchBookingTable(before: Linked, change: TableChange) {
  if (!useConfigStore.getState().flags.has('module.zoltbook')) return
  // Looked up by the table as it was before the edit, because the service still knows a renamed
  // table by its old label.
  const id = bookingTableOf(before, useBookingStore.getState().tables)
  if (!id) return
  const { name, seats, x, y, width, height, shape } = change
  // Positions and sizes are sent as whole numbers, 12.6 as 13. What was not edited stays undefined
  // and is filtered out below.
  const whole = (value?: number) => (value === undefined ? undefined : Math.round(value))
  const patch = {
    posX: whole(x),
    posY: whole(y),
    width: whole(width),
    height: whole(height),
    seats,
    label: name,
    shape: shape && (shape === 'circle' ? ('round' as const) : ('rect' as const)),
  }
  // Only undefined is dropped, so a move to position 0 is still sent.
  const given = Object.fromEntries(Object.entries(patch).filter(([, value]) => value !== undefined))
  if (Object.keys(given).length === 0) return
  // A refusal and an exception both end as a warning; the caller doesn't learn of either.
  try {
    const answer = await api.invoke('zoltbook:patch-table', id, given)
    if (!answer?.ok) console.warn('[tables] booking service:', answer?.reason)
  } catch (error) {
    console.warn('[tables] booking service:', error)
  }
}
