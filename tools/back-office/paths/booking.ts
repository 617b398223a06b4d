/*
 * Answers booking calls from the shop's own state: bookings lie in `shop.bookings` by date, tables
 * in `shop.floor`. The day view, the free slots and a new booking all go through `bookingsOf`,
 * which fills a date on first use, so they work on the same list. Seating searches the dates
 * filled so far, so a booking can be seated only after its day was looked at or booked into. Table
 * ids get a prefix on the way out and are matched with it on the way back.
 */
import { randomUUID } from 'node:crypto'
import { localDateISO } from '@zoltpos/pos-core/time'
import { type Answer, type Ask, done, type Paths, refuse } from '../answers'
import type { Item, Shop } from '../shop'

// The booking service behind the back office. Its tables are the shop's own, under ids of their own.

const bookingId = (tableId: string) => `book-${tableId}`
/**
 * Compares prefixed ids instead of cutting the prefix off, so a bare `table-1` or an undefined id
 * finds nothing.
 */
const ownTable = (shop: Shop, id?: string) => shop.floor.tables.find((table) => bookingId(table.id) === id)
/**
 * Only these two free their seats. A waitlisted, unpaid or completed booking still counts in its
 * slot.
 */
const isOver = ({ status }: Item) => status === 'cancelled' || status === 'no_show'

/**
 * `guest` is a position in `shop.customers`, not an id. `table` is the shop's own id, and null
 * means not seated yet.
 */
const EVENING: [
  time: string,
  guest: number,
  party: number,
  table: string | null,
  status: string,
  wish?: string,
][] = [
  ['12:30', 0, 2, 'table-1', 'completed'],
  ['19:00', 1, 4, 'table-3', 'confirmed'],
  ['19:30', 2, 2, 'table-2', 'confirmed', 'Compleanno, una candela'],
  ['20:00', 3, 6, null, 'confirmed', 'Seggiolone'],
  ['20:30', 4, 8, 'table-12', 'pending_payment'],
  ['21:00', 5, 2, null, 'waitlist'],
]

/** Each day has its guests, from the first look on. */
function bookingsOf(shop: Shop, date: string): Item[] {
  // `??=` builds the list once for a date and then keeps it: the random ids stay the same between
  // calls, and later bookings and seatings aren't overwritten.
  shop.bookings[date] ??= EVENING.map(([slotTime, guest, partySize, table, status, wish]) => ({
    id: randomUUID(),
    slotTime,
    partySize,
    status,
    guest: { fullName: String(shop.customers[guest]?.full_name ?? 'Ospite'), phone: '+39 055 123 456' },
    specialRequests: wish ?? null,
    assignedTableId: table && bookingId(table),
  }))
  return shop.bookings[date]!
}

const allBookings = (shop: Shop) => Object.values(shop.bookings).flat()

function day({ shop, query }: Ask): Answer {
  // An empty date falls back to today too, which `??` would let through.
  const reservations = bookingsOf(shop, query.date || localDateISO(Date.now()))
  return {
    json: {
      ok: true,
      reservations_ok: true,
      reservations,
      floors: shop.floor.rooms.map(({ id, name, ordinal }) => ({ id, name, ordinal })),
      tables: shop.floor.tables.map((table) => ({
        id: bookingId(table.id),
        label: table.name,
        floorId: table.room_id,
        shape: table.shape === 'round' || table.shape === 'circle' ? 'round' : 'rect',
        seats: table.seats,
        posX: table.x,
        posY: table.y,
        width: table.width,
        height: table.height,
        status: 'available',
        currentReservationId: null,
      })),
    },
  }
}

/**
 * Each hour gives two slots, so lunch runs from 12:00 to 13:30 and dinner from 19:00 to 21:30, ten
 * slots in all.
 */
const PERIODS = [
  { servicePeriodId: 'lunch', servicePeriodName: 'Pranzo', hours: [12, 13] },
  { servicePeriodId: 'dinner', servicePeriodName: 'Cena', hours: [19, 20, 21] },
]
/**
 * Counted over the whole shop, whatever the tables hold. At 20:00 the sample evening has a party
 * of 6, so 6 more still fit (12) and 7 don't (13).
 */
const GUESTS_PER_SLOT = 12

function slots({ shop, query }: Ask): Answer {
  const booked = bookingsOf(shop, query.date!).filter((each) => !isOver(each))
  // A party counts only in the slot in which it starts; the next half hour doesn't know of it.
  const taken = (time: string) =>
    booked
      .filter(({ slotTime }) => slotTime === time)
      .reduce((sum, { partySize }) => sum + Number(partySize), 0)
  return {
    json: {
      ok: true,
      slots: PERIODS.flatMap(({ hours, ...period }) =>
        hours
          .flatMap((hour) => [`${hour}:00`, `${hour}:30`])
          .map((slotTime) => ({
            ...period,
            slotTime,
            available: taken(slotTime) + Number(query.partySize) <= GUESTS_PER_SLOT,
          })),
      ),
    },
  }
}

function book({ shop, headers, body }: Ask): Answer {
  const guest = body.guest as { fullName?: string; email?: string; specialRequests?: string }
  if (!guest?.fullName) return refuse(400, 'name_required')
  if (guest.email && !/^\S+@\S+\.\S+$/.test(guest.email)) return { status: 400, json: { code: 'bad_email' } }
  // The caller's idempotency key becomes the id of the booking, so a request sent again finds the
  // first one and gets the same answer without a second entry.
  const id = String(headers['idempotency-key'])
  const reservations = bookingsOf(shop, String(body.serviceDate))
  if (!reservations.some((each) => each.id === id)) {
    const { slotTime, partySize } = body
    const { specialRequests } = guest
    reservations.push({
      id,
      slotTime,
      partySize,
      guest,
      specialRequests,
      status: 'confirmed',
      assignedTableId: null,
    })
  }
  return { json: { reservationId: id } }
}

/**
 * One handler for both directions; the table must exist for unassigning too. The id is stored with
 * its prefix, as `bookingsOf` does it.
 */
const seat =
  (assign: boolean) =>
  ({ shop, params: [tableId], body }: Ask): Answer => {
    const reservation = allBookings(shop).find(({ id }) => id === body.reservationId)
    if (!reservation || !ownTable(shop, tableId)) return refuse(404, 'not_found')
    reservation.assignedTableId = assign ? tableId : null
    return { json: done }
  }

export const bookingPaths: Paths = {
  'GET /api/zoltbook/sync': day,
  'GET /api/zoltbook/availability': slots,
  'POST /api/zoltbook/reservations': book,
  'POST /api/zoltbook/tables/:id/assign': seat(true),
  'POST /api/zoltbook/tables/:id/unassign': seat(false),
  'PATCH /api/zoltbook/tables/:id': ({ shop, params: [id], body }) => {
    const table = ownTable(shop, id)
    if (!table) return refuse(404, 'not_found')
    const names = {
      posX: 'x',
      posY: 'y',
      width: 'width',
      height: 'height',
      seats: 'seats',
      label: 'name',
      shape: 'shape',
    }
    // Only fields that are both listed here and present in the body are written: a partial patch
    // leaves the rest alone, and a 0 is taken as sent.
    for (const [theirs, ours] of Object.entries(names)) if (theirs in body) table[ours] = body[theirs]
    return { json: done }
  },
}
