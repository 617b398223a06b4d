import { type Fields, fieldsOf, recordsOf, textOf } from '@zoltpos/pos-core/fields'
import { localDateISO } from '@zoltpos/pos-core/time'
import { perTill } from '@zoltpos/runtime/memory'
import type { CloudAnswer, CloudRequest } from '@zoltpos/till/cloud'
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

export interface BookingFloor {
  id: string
  name: string
  ordinal?: number
}

interface BookingDay {
  ok: true
  floors: BookingFloor[]
  tables: BookingTable[]
  reservations: Reservation[]
  /** False: the booking service left the reservations out. */
  reservations_ok?: boolean
}

export interface BookingSlot {
  servicePeriodId: string
  servicePeriodName?: string
  slotTime: string
  available: boolean
}

export interface NewReservation {
  servicePeriodId: string
  serviceDate: string
  slotTime: string
  partySize: number
  guest: { fullName: string; phone?: string; email?: string; specialRequests?: string }
}

export type TablePatch = Partial<
  Pick<BookingTable, 'posX' | 'posY' | 'width' | 'height' | 'seats' | 'label' | 'shape'>
>

type Answer<T> = Promise<T | BookingRefusal>
type Asking = Pick<Till, 'cloud'>

/** Refusals that a screen has its own words for. */
const NAMED = ['table_taken', 'reservation_inactive', 'capacity_exhausted', 'name_required', 'bad_email']

function refusalOf({ status, json }: CloudAnswer & { ok: false }): BookingRefusal {
  const { message, code } = fieldsOf(json)
  const named = [message, code].find((text) => NAMED.includes(textOf(text)))
  return { ok: false, reason: textOf(named) || `http_${status}` }
}

/** The members of an answer, or why there are none. */
async function ask({ cloud }: Asking, request: CloudRequest, named = true): Promise<Fields | BookingRefusal> {
  const answer = await cloud.request({ timeoutMs: 15_000, ...request })
  if (answer.ok) return answer.json
  if (answer.status === 0) return { ok: false, reason: answer.reason }
  // The service's own word, which a screen may show.
  if (answer.status < 300) return { ...fieldsOf(answer.json), ok: false, reason: answer.reason }
  return named ? refusalOf(answer) : { ok: false, reason: `http_${answer.status}` }
}

const tablePath = (tableId: string, action = '') =>
  `/api/zoltbook/tables/${encodeURIComponent(tableId)}${action}`

/** By date, as long as that isn't over. */
const saidLast = perTill(() => new Map<string, BookingDay>())

/**
 * While the service is away or leaves the reservations out, what it said last counts, also for a page that was just loaded:
 * a reserved table that looks free goes to somebody else.
 */
export async function zoltbookSync(
  till: Pick<Till, 'cloud' | 'db' | 'clock'>,
  date?: string | null,
): Promise<BookingDay | (BookingRefusal & { last?: BookingDay })> {
  const path = `/api/zoltbook/sync${date ? `?date=${encodeURIComponent(date)}` : ''}`
  const answer = (await ask(till, { path }, false)) as BookingDay | BookingRefusal
  const days = saidLast(till)
  const today = localDateISO(till.clock.now())
  for (const day of days.keys()) if (day < today) days.delete(day)
  const last = days.get(date || today)
  if (!answer.ok) return { ...answer, last }
  const day =
    answer.reservations_ok === false && last ? { ...answer, reservations: last.reservations } : answer
  days.set(date || today, day)
  return day
}

export const zoltbookPatchTable = (till: Asking, tableId: string, patch: TablePatch) =>
  ask(till, { method: 'PATCH', path: tablePath(tableId), body: patch, timeoutMs: 10_000 }, false) as Answer<{
    ok: true
  }>

export const zoltbookAssignTable = (till: Asking, tableId: string, reservationId: string) =>
  ask(till, {
    method: 'POST',
    path: tablePath(tableId, '/assign'),
    body: { reservationId },
    timeoutMs: 10_000,
  }) as Answer<{ ok: true }>

/** Without a reservation the table is freed of all of them. */
export const zoltbookUnassignTable = (till: Asking, tableId: string, reservationId?: string | null) =>
  ask(till, {
    method: 'POST',
    path: tablePath(tableId, '/unassign'),
    body: reservationId ? { reservationId } : {},
    timeoutMs: 10_000,
  }) as Answer<{ ok: true }>

export async function zoltbookAvailability(
  till: Asking,
  date: string,
  partySize: number,
): Answer<{ ok: true; slots: BookingSlot[] }> {
  const query = new URLSearchParams({ date, partySize: String(partySize) })
  const answer = await ask(till, { path: `/api/zoltbook/availability?${query}` })
  if (isRefusal(answer)) return answer
  return { ok: true, slots: (recordsOf(answer.slots) ?? []) as unknown as BookingSlot[] }
}

/** The same key again, after an answer that got lost, books nothing twice. */
export async function zoltbookCreateReservation(
  till: Asking,
  reservation: NewReservation,
  idempotencyKey: string,
): Answer<{ ok: true; reservationId: string }> {
  const answer = await ask(till, {
    method: 'POST',
    path: '/api/zoltbook/reservations',
    body: reservation,
    headers: { 'Idempotency-Key': idempotencyKey },
  })
  return isRefusal(answer) ? answer : { ok: true, reservationId: textOf(answer.reservationId) }
}

const isRefusal = (answer: Fields | BookingRefusal): answer is BookingRefusal =>
  answer.ok === false && typeof answer.reason === 'string'

/** The back office brings the booking service's work times and shifts up to date; the next pull brings them here. */
export async function zoltbookPullTimeclock({ cloud }: Asking) {
  await cloud.request({ path: '/api/zoltbook/timeclock/pull', timeoutMs: 15_000 })
  await cloud.request({ path: '/api/zoltbook/shifts/pull', timeoutMs: 15_000 })
}
