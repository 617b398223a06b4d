import type { BookingTable, Reservation } from '@zoltpos/cloud-sync/shop/booking'
import {
  compareSlots,
  compareTableLabels,
  findTableConflict,
  isActiveReservation,
} from '@zoltpos/pos-core/reservation-tables'
import { localDateISO } from '@zoltpos/pos-core/time'
import { create } from 'zustand'
import { api } from '../shell/api'
import { translator } from '../shell/i18n/translator'
import { askBookings, knownBookings } from '../state/booking-days'
import { uiError } from '../state/dialogs'

const POLL_MS = 60_000

interface Reservations {
  date: string
  loading: boolean
  tables: BookingTable[]
  all: Reservation[]
  error: string | null
  /** The reservations whose table is being changed. */
  busy: readonly string[]
  creating: boolean
}

export const todayIsoDate = () => localDateISO(new Date())

/** From noon to noon, so that a change of the clocks neither skips nor repeats a day. */
export function shiftIsoDate(date: string, days: number): string {
  const noon = new Date(`${date}T12:00:00`)
  noon.setDate(noon.getDate() + days)
  return localDateISO(noon)
}

const fresh = (date: string): Reservations => ({
  ...lists(knownBookings(date)),
  date,
  loading: true,
  error: null,
  busy: [],
  creating: false,
})

const lists = ({ tables, reservations }: ReturnType<typeof knownBookings>) => ({
  tables: tables.toSorted(compareTableLabels),
  all: reservations.toSorted(compareSlots),
})

export const useReservationsStore = create<Reservations>(() => fresh(todayIsoDate()))

const { getState: now, setState: set } = useReservationsStore

let asked = 0

/** What is shown stays until the booking service says something else. */
export async function loadReservations({ silent = false } = {}) {
  const own = ++asked
  const { date } = now()
  if (!silent) set({ loading: true })
  const { error, ...day } = await askBookings(date)
  // An answer for a day that was left changes nothing.
  if (own === asked && date === now().date) set({ ...lists(day), error, loading: false })
}

let poll: ReturnType<typeof setInterval> | undefined

function follow() {
  clearInterval(poll)
  const since = todayIsoDate()
  poll = setInterval(() => {
    const today = todayIsoDate()
    // The page was left open overnight.
    if (since < today && now().date < today) showDate(today)
    else void loadReservations({ silent: true })
  }, POLL_MS)
  void loadReservations()
}

/** Begins a visit to the page. Answers the function that ends it. */
export function openReservations(): () => void {
  set(fresh(todayIsoDate()))
  follow()
  return () => {
    clearInterval(poll)
    asked++
  }
}

export function showDate(date: string) {
  if (date === now().date) return
  set({ ...lists(knownBookings(date)), date, error: null })
  follow()
}

export const listedReservations = (all: Reservation[]) =>
  all.filter(({ status }) => status !== 'cancelled' && status !== 'no_show')

export const coversOf = (all: Reservation[]) =>
  all.filter(isActiveReservation).reduce((sum, { partySize }) => sum + (partySize || 0), 0)

interface TableChoice {
  id: string
  text: string
  locked: boolean
}

/** The tables that a party could take, and what speaks against each. */
export function tableChoices(
  reservation: Reservation,
  tables: BookingTable[],
  all: Reservation[],
): TableChoice[] {
  const { t } = translator
  return tables
    .filter(({ id }) => id !== reservation.assignedTableId)
    .map(({ id, label, seats, status }) => {
      const other = findTableConflict(reservation, id, all)
      const note = other
        ? t('reservations.table_taken', {
            time: other.slotTime.slice(0, 5),
            name: other.guest?.fullName || '—',
          })
        : status === 'out_of_service'
          ? t('reservations.out_of_service')
          : (seats ?? 0) < reservation.partySize && t('reservations.too_small')
      return {
        id,
        text: `${label} · ${seats ?? 0}p${note ? ` — ${note}` : ''}`,
        locked: !!other || status === 'out_of_service',
      }
    })
}

async function changeTable(
  reservation: Reservation,
  call: () => Promise<{ ok: boolean; reason?: string } | null>,
) {
  const { id } = reservation
  if (now().busy.includes(id)) return
  set(({ busy }) => ({ busy: [...busy, id] }))
  try {
    const answer = await call()
    if (!answer?.ok) void uiError(refusalText(answer?.reason))
    await loadReservations({ silent: true })
  } catch (error) {
    console.error('[reservations] table:', error)
    void uiError(refusalText())
  } finally {
    set(({ busy }) => ({ busy: busy.filter((other) => other !== id) }))
  }
}

function refusalText(reason?: string) {
  const { t } = translator
  if (reason === 'table_taken') return t('reservations.table_taken_error')
  return t('reservations.assign_failed') + serverNumber(reason)
}

/** Whoever is called for help asks for it; all other codes are the till's own. */
export function serverNumber(reason = '') {
  const [, number] = /^http_(\d+)$/.exec(reason) ?? []
  return number ? ` (${number})` : ''
}

export const assignTable = (reservation: Reservation, tableId: string) =>
  changeTable(reservation, () => api.invoke('zoltbook:assign-table', tableId, reservation.id))

export async function releaseTable(reservation: Reservation) {
  const { assignedTableId, id } = reservation
  if (assignedTableId)
    await changeTable(reservation, () => api.invoke('zoltbook:unassign-table', assignedTableId, id))
}

export const openNewReservation = () => set({ creating: true })
export const closeNewReservation = () => set({ creating: false })

export function reservationCreated(date: string) {
  set({ creating: false })
  if (date === now().date) void loadReservations({ silent: true })
  else showDate(date)
}
