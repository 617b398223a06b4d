/*
 * Decides which start times exist, which are free and whether a guest's booking is acceptable.
 * Both validateBooking and freeSlots read times through parseSlot and use the same opening hours
 * and step. Nothing here knows the database: the caller passes in the duration, the busy spans and
 * the current time.
 */
import { type Fields, textOf } from '@zoltpos/pos-core/fields'
import { localStamp, pad2 } from '@zoltpos/pos-core/time'

// When a guest may book, and what a booking must say. Times are the shop's own, compared as texts.

const OPENS = 8 * 60
/**
 * Minutes since midnight, like the opening time: 22 × 60 = 1320.
 */
const CLOSES = 22 * 60
const STEP = 15
const LONGEST = 14 * 60
const HORIZON_MS = 60 * 24 * 3_600_000

export interface Booking {
  start_at: string
  end_at: string
  customer_name: string
  customer_phone: string
  customer_email: string | null
  notes: string | null
}

/** A local time; null for one that no clock of this shop shows, such as the hour that summer time skips. */
function parseSlot(value: unknown): Date | null {
  // Seconds must be 00. Without a match the list is empty, and so is parts.
  const [, ...parts] = /^(\d{4})-(\d\d)-(\d\d) (\d\d):(\d\d):00$/.exec(textOf(value)) ?? []
  if (parts.length === 0) return null
  const [year = 0, month = 1, day = 1, hour = 0, minute = 0] = parts.map(Number)
  const at = new Date(year, month - 1, day, hour, minute)
  // Date rolls over what doesn't exist: 30 February becomes 2 March, whose stamp differs from the
  // text that came in.
  return localStamp(at) === value ? at : null
}

export const isIsoDate = (value: unknown): boolean => parseSlot(`${textOf(value)} 00:00:00`) !== null

const text = (value: unknown, longest: number) =>
  typeof value === 'string' ? value.trim().slice(0, longest) : ''

export function validateBooking(
  body: Fields,
  durationMinutes: number,
  now: number,
): { ok: false; reason: string } | ({ ok: true } & Booking) {
  const refused = (reason: string) => ({ ok: false, reason }) as const
  // LONGEST equals the opening hours, 840 minutes, so a service of 900 could never fit.
  if (!Number.isInteger(durationMinutes) || durationMinutes <= 0 || durationMinutes > LONGEST) {
    return refused('bad_service')
  }
  const start = parseSlot(body.start_at)
  if (!start) return refused('bad_start')
  const minute = start.getHours() * 60 + start.getMinutes()
  // 21:45 is minute 1305; with 30 minutes it ends at 1335, after 1320, and is refused.
  if (minute < OPENS || minute % STEP !== 0 || minute + durationMinutes > CLOSES)
    return refused('outside_hours')
  if (start.getTime() <= now) return refused('in_past')
  if (start.getTime() > now + HORIZON_MS) return refused('too_far')

  const customer_name = text(body.customer_name, 60)
  const customer_phone = text(body.customer_phone, 20)
  const customer_email = text(body.customer_email, 80)
  if (!customer_name) return refused('missing_name')
  if (!/^[\d+().\s/-]{4,20}$/.test(customer_phone)) return refused('bad_phone')
  if (customer_email && !/^[^\s@]+@[^\s@]+\.[^\s@]+$/.test(customer_email)) return refused('bad_email')
  return {
    ok: true,
    start_at: localStamp(start),
    end_at: localStamp(start.getTime() + durationMinutes * 60_000),
    customer_name,
    customer_phone,
    customer_email: customer_email || null,
    notes: text(body.notes, 200) || null,
  }
}

const clockText = (minute: number) => `${pad2(Math.floor(minute / 60))}:${pad2(minute % 60)}:00`

export interface Busy {
  start_at: string
  end_at: string
}

/** The times of a day at which the service would fit between what is booked. */
export function freeSlots(
  date: string,
  durationMinutes: number,
  busy: readonly Busy[],
  now: number,
): string[] {
  const slots: string[] = []
  // A duration of zero or less gives no slots at all.
  for (let minute = OPENS; durationMinutes > 0 && minute + durationMinutes <= CLOSES; minute += STEP) {
    const start = `${date} ${clockText(minute)}`
    const end = `${date} ${clockText(minute + durationMinutes)}`
    const at = parseSlot(start)
    if (!at || at.getTime() < now) continue
    // Comparing texts works because date and time are zero-padded and run from year to second.
    if (!busy.some(({ start_at, end_at }) => start < end_at && end > start_at)) slots.push(start)
  }
  return slots
}
