import { beSceActive } from '@zoltpos/fiscal-engine/devices'
import { readSetting } from '@zoltpos/local-db/settings'
import type { Db, Tx } from '@zoltpos/local-db/store'
import { ageMs } from '@zoltpos/pos-core/age'
import { type Instant, localDayBounds, localStamp, readStamp, utcStamp } from '@zoltpos/pos-core/time'
import { addDays, businessDay } from './business-day'
import { type ClosedPeriod, isEmpty, zSnapshot } from './totals'

/** When the day closes by itself. */
export interface AutoZConfig {
  enabled: boolean
  /** "HH:MM" on the till's wall. */
  time: string
}

const MINUTE = 60_000
const HOUR = 60 * MINUTE
const END_OF_TIME = Date.UTC(9999, 11, 31)
/** Of whoever has chosen no time. */
export const LAST_MINUTE = '23:59'

/**
 * A time soon after the day's beginning belongs to the night that ends it. The last minute is that of the business day: where
 * it changes at night, guests are still served at midnight.
 */
export function autoDueAt(day: string, { time }: Pick<AutoZConfig, 'time'>, hour: number): number {
  const dayEnds = readStamp(localDayBounds(day, hour).until)!
  if (time === LAST_MINUTE || !/^\d{2}:\d{2}$/.test(time)) return dayEnds - MINUTE
  const [hours = 0, minutes = 0] = time.split(':').map(Number)
  // The day changes with this Z, also in the nights when the clocks change.
  if (hours + minutes / 60 === hour) return dayEnds
  const [year = 0, month = 1, date = 1] = day.split('-').map(Number)
  const wall = (days: number, atHour: number, atMinute: number) =>
    new Date(year, month - 1, date + days, atHour, atMinute).getTime()
  const sameDay = wall(0, hours, minutes)
  return sameDay > wall(0, hour + 4, 0) ? sameDay : wall(1, hours, minutes)
}

/**
 * The business day that an automatic Z has to close now. A till that was off at the time catches up; older days
 * than yesterday's wait for the next Z, which takes everything that is open.
 */
export function dueAutoDay(
  db: Db,
  now: Instant,
  config: AutoZConfig,
  hour: number,
  retryMinutes = 10,
): string | null {
  if (!config.enabled) return null
  const isDue = (day: string) => autoDueAt(day, config, hour) <= Number(now)
  const today = businessDay(now, hour)
  const day = [today, addDays(today, -1), addDays(today, -2)].find(isDue)
  if (!day || hasRun(db, day) || wentOnAsNextDay(db, day) || !hasSold(db, { day, hour, source: 'auto' }, now))
    return null
  const failedAt = readStamp(lastFailure(db, day), 'local')
  return failedAt !== null && ageMs(failedAt, Number(now)) < retryMinutes * MINUTE ? null : day
}

/** What a clock that was ahead closed by itself isn't the Z of an evening that is still to come. */
export const forgetEarlyRuns = (tx: Tx, now: Instant) =>
  void tx
    .prepare(
      `UPDATE z_closures SET status = 'early' WHERE source = 'auto' AND status = 'done' AND created_at > ?`,
    )
    .run(localStamp(Number(now) + HOUR))

/** A receipt that is dated ahead of now is today's: an older day's Z takes it along, but isn't made for it. */
function hasSold(db: Db, day: ClosedPeriod, now: Instant): boolean {
  const isOver = localDayBounds(day.day, day.hour).until <= utcStamp(now)
  return !isEmpty(zSnapshot(db, day, isOver ? END_OF_TIME : now))
}

const hasRun = (db: Db, day: string) =>
  db
    .prepare(
      `SELECT 1 FROM z_closures
       WHERE business_date = ? AND source = 'auto' AND status IN ('running', 'done', 'needs_review')`,
    )
    .get(day) !== undefined

/** What is sold after a Z that somebody made is the next day's for the fiscal module, and so it is here. */
const wentOnAsNextDay = (db: Db, day: string) =>
  beSceActive(db) &&
  (readSetting(db, 'fdm.last_z_booking_date') ?? '') >= day &&
  db
    .prepare(`SELECT 1 FROM z_closures WHERE business_date = ? AND source = 'manual' AND status = 'done'`)
    .get(day) !== undefined

const lastFailure = (db: Db, day: string) =>
  db
    .prepare<{ at: string | null }>(
      `SELECT MAX(finished_at) AS at FROM z_closures
       WHERE business_date = ? AND source = 'auto' AND status = 'failed'`,
    )
    .get(day)?.at
