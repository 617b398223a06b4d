/*
 * Gives shape to what a till and its booking service tell each other about tables, reservations
 * and free times. An `Answer` resolves to a result whose `ok` is true or to a `BookingRefusal`
 * whose `ok` is false, so testing `ok` is what lets TypeScript reach the other fields. Tables,
 * floors and reservations come as flat lists that refer to each other by id.
 */
import type { Till } from '@zoltpos/till/till'

// The tenant's table-booking service, reached through the back office.

export interface BookingRefusal {
  ok: false
  reason: string
}

export interface BookingTable {
  id: string
  label: string
  floorId: string | null
  shape: string
  seats: number
  posX: number
  posY: number
  width: number
  height: number
  status: string
  currentReservationId: string | null
}

export interface Reservation {
  id: string
  slotTime: string
  status: string
  partySize: number
  guest: { fullName: string; phone?: string | null }
  specialRequests?: string | null
  assignedTableId: string | null
  diningDurationMinutes?: number | null
}

/**
 * An empty `reservations` means that nobody has booked only if `reservations_ok` isn't false, so
 * check that before treating tables as free.
 */
export interface BookingDay {
  ok: true
  floors: { id: string; name: string; ordinal?: number }[]
  tables: BookingTable[]
  reservations: Reservation[]
  /** False: the booking service left the reservations out. */
  reservations_ok?: boolean
}

/**
 * Has no date of its own: whoever turns a slot into a `NewReservation` must still know the day it
 * was asked for, to fill in `serviceDate`.
 */
export interface BookingSlot {
  servicePeriodId: string
  servicePeriodName?: string
  slotTime: string
  available: boolean
}

/**
 * The guest's wishes go inside `guest` here, while a `Reservation` has them beside it.
 */
export interface NewReservation {
  servicePeriodId: string
  serviceDate: string
  slotTime: string
  partySize: number
  guest: { fullName: string; phone?: string; email?: string; specialRequests?: string }
}

/**
 * Each field may be left out. A table's floor, status and reservation aren't in the list, so a
 * patch that names them in a literal doesn't compile.
 */
export type TablePatch = Partial<
  Pick<BookingTable, 'posX' | 'posY' | 'width' | 'height' | 'seats' | 'label' | 'shape'>
>

type Answer<T> = Promise<T | BookingRefusal>

export async function zoltbookSync(_till: Till, _date?: string | null): Answer<BookingDay> {
  throw new Error('not built: zoltbookSync')
}

export async function zoltbookPatchTable(
  _till: Till,
  _tableId: string,
  _patch: TablePatch,
): Answer<{ ok: true }> {
  throw new Error('not built: zoltbookPatchTable')
}

export async function zoltbookImportLayout(
  _till: Till,
  _date?: string | null,
): Answer<{ ok: true; rooms: number; tables: number }> {
  throw new Error('not built: zoltbookImportLayout')
}

export async function zoltbookAssignTable(
  _till: Till,
  _tableId: string,
  _reservationId: string,
): Answer<{ ok: true }> {
  throw new Error('not built: zoltbookAssignTable')
}

export async function zoltbookUnassignTable(
  _till: Till,
  _tableId: string,
  _reservationId?: string | null,
): Answer<{ ok: true }> {
  throw new Error('not built: zoltbookUnassignTable')
}

export async function zoltbookAvailability(
  _till: Till,
  _date: string,
  _partySize: number,
): Answer<{ ok: true; slots: BookingSlot[] }> {
  throw new Error('not built: zoltbookAvailability')
}

export async function zoltbookCreateReservation(
  _till: Till,
  _reservation: NewReservation,
  _idempotencyKey: string,
): Answer<{ ok: true; reservationId: string }> {
  throw new Error('not built: zoltbookCreateReservation')
}
