/*
 * Reads work periods from time_clock and adds up hours; nothing here writes. Start times go
 * through SQLite's datetime() before they are sorted or compared, which gives them one form whose
 * text order is the order in time. A period belongs to the local day on which it began, also when
 * it runs past midnight.
 */
import type { Db } from '@zoltpos/local-db/store'
import { localDateISO, localDayBounds, utcStamp } from '@zoltpos/pos-core/time'

export interface WorkPeriod {
  id: string
  staff_id: string
  clock_in: string
  /** Null while it runs. */
  clock_out: string | null
  notes: string | null
  created_at: string
  tenant_id: string
  cloud_pushed_at: string | null
  /** Who opened it; null for this till. */
  external_source: string | null
  /**
   * Finished breaks only; takeBreak adds a running one when it ends.
   */
  break_minutes: number
  on_break_since: string | null
  push_rev: number
  fdm_in_signed: number
  fdm_out_signed: number
}

export type ListedPeriod = WorkPeriod & { staff_name: string; staff_color: string; staff_role: string }

/**
 * What is left out or empty doesn't narrow the list.
 */
export interface PeriodFilter {
  staffId?: string
  /** Local dates, both included. */
  from?: string
  to?: string
}

export interface WorkSummary {
  staff_id: string
  name: string
  color: string
  role: string
  sessions: number
  /**
   * Null, not 0, for a member without a period in the range: SUM over nothing but NULL gives NULL.
   */
  seconds: number | null
}

/**
 * Should several be open, the one that began last counts, and among equal times the row added
 * last.
 */
export const currentPeriod = (db: Db, staffId: string): WorkPeriod | null =>
  db
    .prepare<WorkPeriod>(
      `SELECT * FROM time_clock WHERE staff_id = ? AND clock_out IS NULL
       ORDER BY datetime(clock_in) DESC, rowid DESC LIMIT 1`,
    )
    .get(staffId) ?? null

const daysBefore = (nowMs: number, days: number) => {
  const date = new Date(nowMs)
  // Counts calendar days, not spans of 24 hours, so a clock change can't move the date. Date
  // carries over by itself: 2 March less 3 days is day -1 of March, which is 27 February in a
  // common year.
  return localDateISO(new Date(date.getFullYear(), date.getMonth(), date.getDate() - days))
}

/** The running ones and those of the last two weeks. */
export const recentPeriods = (db: Db, staffId: string, nowMs: number) =>
  db
    .prepare<WorkPeriod>(
      `SELECT * FROM time_clock WHERE staff_id = ? AND (clock_out IS NULL OR datetime(clock_in) >= ?)
       ORDER BY datetime(clock_in) DESC LIMIT 200`,
    )
    .all(staffId, localDayBounds(daysBefore(nowMs, 14)).from)

/**
 * An empty staffId becomes null, and COALESCE then compares the column with itself, which lets
 * everybody through. A missing from is '', which sorts before every date, and a missing to is
 * '9999', which sorts after those in use. The end is exclusive, so "to" passes the end of its day.
 */
export const listPeriods = (db: Db, filter?: PeriodFilter | null) =>
  db
    .prepare<ListedPeriod>(
      `SELECT t.*, s.name AS staff_name, s.color AS staff_color, s.role AS staff_role
       FROM time_clock t JOIN staff s ON s.id = t.staff_id
       WHERE t.staff_id = COALESCE(?, t.staff_id) AND datetime(t.clock_in) >= ? AND datetime(t.clock_in) < ?
       ORDER BY datetime(t.clock_in) DESC LIMIT 500`,
    )
    .all(
      filter?.staffId || null,
      filter?.from ? localDayBounds(filter.from).from : '',
      filter?.to ? localDayBounds(filter.to).until : '9999',
    )

/** Hours of every member, also of one who was struck off at work: "today", "week" for the last seven days, else the running month. Breaks count. */
export function summarisePeriods(db: Db, nowMs: number, range?: string): WorkSummary[] {
  const today = localDateISO(nowMs)
  // Six days back plus today make seven: on the 10th the week starts on the 4th. For the month the
  // day is cut off and replaced by 01.
  const first = range === 'today' ? today : range === 'week' ? daysBefore(nowMs, 6) : `${today.slice(0, 8)}01`
  // The date condition belongs to the join: in WHERE it would drop members who haven't worked in
  // the range, who now appear with 0 sessions. A running period counts up to now, so one begun at
  // 09:00 gives 10800 seconds at 12:00. MAX(0, ...) keeps an end before its start from taking
  // hours away.
  return db
    .prepare<WorkSummary>(
      `SELECT s.id AS staff_id, s.name, s.color, s.role, COUNT(t.id) AS sessions,
         SUM(MAX(0, unixepoch(COALESCE(t.clock_out, ?)) - unixepoch(t.clock_in))) AS seconds
       FROM staff s LEFT JOIN time_clock t ON t.staff_id = s.id AND datetime(t.clock_in) >= ?
       WHERE s.active = 1 OR EXISTS (SELECT 1 FROM time_clock WHERE staff_id = s.id AND clock_out IS NULL) GROUP BY s.id ORDER BY seconds DESC, s.name`,
    )
    .all(utcStamp(nowMs), localDayBounds(first).from)
}
