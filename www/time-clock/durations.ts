/*
 * Turns work periods into seconds and seconds into text for both time clock views. The current
 * time is passed in as milliseconds, so an open period grows with whatever clock the caller uses.
 */
import { pad2 } from '@zoltpos/pos-core/time'
import type { WorkPeriod } from '@zoltpos/pos-services/timeclock/periods'
import { parseServerTimestamp } from '../format/time'

/**
 * Whole minutes, rounded down; a negative or unreadable number counts as 0. 3725 seconds are 62
 * minutes, which gives [1, '02'].
 */
const parts = (seconds: number) => {
  const minutes = Math.floor(Math.max(0, Math.floor(seconds || 0)) / 60)
  return [Math.floor(minutes / 60), pad2(minutes % 60)] as const
}

/** "1h 02m" */
export function formatClockDuration(seconds: number): string {
  const [hours, minutes] = parts(seconds)
  return `${hours}h ${minutes}m`
}

/** "1h 02" */
export function formatWorkedTime(seconds: number): string {
  const [hours, minutes] = parts(seconds)
  return `${hours}h ${minutes}`
}

const at = (stamp: string | null) => parseServerTimestamp(stamp).getTime()

/** From clock-in to clock-out, breaks included; 0 when a time can't be read. */
export const spanSeconds = (
  { clock_in, clock_out }: Pick<WorkPeriod, 'clock_in' | 'clock_out'>,
  now: number,
) => Math.max(0, ((clock_out ? at(clock_out) : now) - at(clock_in)) / 1000 || 0)

type Worked = Pick<WorkPeriod, 'clock_in' | 'clock_out' | 'on_break_since' | 'break_minutes'>

/** Without the breaks, the running one included. */
export function netWorkedSeconds(period: Worked, now: number): number {
  const { clock_out, on_break_since, break_minutes } = period
  // The running break is taken off on top of `break_minutes`. An open span of 28800 s with 30
  // break minutes and a break begun 600 s ago leaves 28800 - 600 - 1800 = 26400 s, or "7h 20".
  const running = !clock_out && on_break_since ? (now - at(on_break_since)) / 1000 : 0
  return Math.max(0, spanSeconds(period, now) - running - (break_minutes || 0) * 60)
}

const SOURCES: Record<string, string> = { zolttydle: 'ZoltTydle', zoltbook: 'ZoltBook' }

/**
 * An unknown source shows under its own name; none at all gives '', so callers can put their own
 * text behind `||`.
 */
export const clockSourceLabel = (source: string | null | undefined) => SOURCES[source ?? ''] ?? source ?? ''
