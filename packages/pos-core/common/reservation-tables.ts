// How the booking service's reservations hold its tables. Times are minutes of one local day.

export interface HeldTable {
  id: string
  /** "19:30", with or without seconds. */
  slotTime: string
  /**
   * Null, missing or 0 means the default length.
   */
  diningDurationMinutes?: number | null
  assignedTableId?: string | null
  status: string
}

/** A reservation in one of these holds its table. */
const ACTIVE_RESERVATION_STATUSES = ['hold', 'pending_payment', 'confirmed', 'seated']
const DEFAULT_DINING_MINUTES = 90

export const isActiveReservation = ({ status }: Pick<HeldTable, 'status'>) =>
  ACTIVE_RESERVATION_STATUSES.includes(status)

/**
 * No date is looked at, so reservations that are compared must be of the same day.
 */
function reservationInterval({
  slotTime,
  diningDurationMinutes,
}: Pick<HeldTable, 'slotTime' | 'diningDurationMinutes'>) {
  // Seconds are dropped, and a part that is no number counts as 0.
  const [hours, minutes] = (slotTime || '0:0').split(':').map((part) => Number(part) || 0)
  const start = (hours ?? 0) * 60 + (minutes ?? 0)
  // The end may pass 1440: 23:30 with 90 minutes runs from 1410 to 1500, and so still overlaps
  // 23:45.
  return { start, end: start + (diningDurationMinutes || DEFAULT_DINING_MINUTES) }
}

/** Who else has the table while this reservation would need it. */
export function findTableConflict<R extends HeldTable>(
  reservation: HeldTable,
  tableId: string,
  others: readonly R[],
): R | undefined {
  const wanted = reservationInterval(reservation)
  return others.find((other) => {
    // Its own entry is passed over, so a reservation can be moved to a time that overlaps its old
    // one.
    if (other.id === reservation.id || other.assignedTableId !== tableId || !isActiveReservation(other))
      return false
    const held = reservationInterval(other)
    // Both comparisons are strict, so a table held from 12:00 to 13:30 is free for 13:30.
    return held.start < wanted.end && held.end > wanted.start
  })
}

/**
 * Compares text, which puts times in order as long as hours have two digits: "9:30" would come
 * after "19:30".
 */
const byText = (a: string, b: string) => (a < b ? -1 : a > b ? 1 : 0)

export const compareSlots = (a: Pick<HeldTable, 'slotTime'>, b: Pick<HeldTable, 'slotTime'>) =>
  byText(a.slotTime ?? '', b.slotTime ?? '')

/** What each table shows: its earliest reservation that is seated or not over yet. */
export function currentReservationByTable<R extends HeldTable>(
  reservations: readonly R[],
  now?: number,
): Map<string, R> {
  const shown = new Map<string, R>()
  // Sorting comes first because the first reservation that qualifies keeps the table.
  for (const reservation of reservations.toSorted(compareSlots)) {
    const { assignedTableId, status } = reservation
    if (!assignedTableId || shown.has(assignedTableId) || !isActiveReservation(reservation)) continue
    // Without now nothing is over; with it, a reservation is over in the very minute it ends,
    // unless its guests are seated.
    const isOver = now !== undefined && status !== 'seated' && reservationInterval(reservation).end <= now
    if (!isOver) shown.set(assignedTableId, reservation)
  }
  return shown
}

/**
 * Ignores case and accents, so T2 and t2 compare as equal and a stable sort leaves them as they
 * came.
 */
const labels = new Intl.Collator(undefined, { numeric: true, sensitivity: 'base' })

/** T2 before T10. */
export const compareTableLabels = (a: { label: string }, b: { label: string }) =>
  labels.compare(a.label, b.label)

interface SlotGroup<Slot> {
  id: string
  name?: string
  slots: Slot[]
}

/**
 * Groups stand in the order in which their ids first appear, and slots keep their order within
 * them; nothing is sorted here. A group's name comes from its first slot.
 */
export function groupSlotsByPeriod<Slot extends { servicePeriodId: string; servicePeriodName?: string }>(
  slots: readonly Slot[],
): SlotGroup<Slot>[] {
  const groups = new Map<string, SlotGroup<Slot>>()
  for (const slot of slots) {
    const { servicePeriodId: id, servicePeriodName: name } = slot
    const group = groups.get(id) ?? { id, name, slots: [] }
    groups.set(id, group)
    group.slots.push(slot)
  }
  return [...groups.values()]
}
