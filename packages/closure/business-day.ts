import { beSceActive, rtIsEnabled } from '@zoltpos/fiscal-engine/devices'
import { readSetting } from '@zoltpos/local-db/settings'
import type { Db } from '@zoltpos/local-db/store'
import { settingOn } from '@zoltpos/pos-core/setting-switch'
import { type Instant, localDateISO } from '@zoltpos/pos-core/time'

const LATEST_BOUNDARY = 12

/** The hour at which the business day changes: midnight, unless a fiscal device lets a night's sales end later. */
export function dayBoundaryHour(db: Db): number {
  if (!beSceActive(db)) return rtIsEnabled(db) ? nightlyZ(db) : 0
  const stored = readSetting(db, 'fdm.day_change_hour')?.trim()
  const hour = stored ? Number(stored) : 5
  return Number.isFinite(hour) ? Math.min(LATEST_BOUNDARY, Math.max(0, Math.trunc(hour))) : 5
}

/** An Italian printer counts a bar's night until its Z. One that comes later in the morning is that day's own. */
function nightlyZ(db: Db): number {
  const [, hours, minutes] = /^(\d\d):(\d\d)$/.exec(readSetting(db, 'z_auto.time') ?? '') ?? []
  const hour = Number(hours) + Number(minutes) / 60
  return hour <= 4 && settingOn(readSetting(db, 'z_auto.enabled')) ? hour : 0
}

const HOUR = 3_600_000

/** It lasts so many hours after midnight, as for the fiscal module, also in the nights when the clocks change. */
export const businessDay = (at: Instant, hour: number): string => localDateISO(Number(at) - hour * HOUR)

export function addDays(day: string, days: number): string {
  const [year = 0, month = 1, date = 1] = day.split('-').map(Number)
  return dayText(year, month - 1, date + days)
}

const dayText = (...fields: [year: number, month: number, date: number]) =>
  new Date(Date.UTC(...fields)).toISOString().slice(0, 10)

/** A day that the calendar has. */
export const isDay = (text: unknown): text is string =>
  typeof text === 'string' && /^\d{4}-\d{2}-\d{2}$/.test(text) && addDays(text, 0) === text
