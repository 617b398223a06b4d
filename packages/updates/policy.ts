import { msLeft } from '@zoltpos/pos-core/age'
import { isBehindCritical } from '@zoltpos/pos-core/versions'

/** When a prepared update may end the till: as soon as nobody is being served, at night, or only by hand. */
export type ApplyMode = 'seamless' | 'night' | 'manual'

const HOURS = /^\s*(\d{1,2}):(\d\d)\s*$/

/** Minutes since midnight; null when the text is no time. */
export function parseHM(text: unknown): number | null {
  const [, hours, minutes] = HOURS.exec(typeof text === 'string' ? text : '') ?? []
  if (!hours || Number(hours) > 23 || Number(minutes) > 59) return null
  return Number(hours) * 60 + Number(minutes)
}

interface NightWindow {
  start: string | null
  end: string | null
}

export const DEFAULT_WINDOW = { start: '03:30', end: '04:00' }

/** Both ends belong to the window, which may lie across midnight. */
export function inWindow(now: Date, { start, end }: NightWindow): boolean {
  const minute = now.getHours() * 60 + now.getMinutes()
  const from = parseHM(start) ?? parseHM(DEFAULT_WINDOW.start)!
  const until = parseHM(end) ?? parseHM(DEFAULT_WINDOW.end)!
  return from <= until ? from <= minute && minute <= until : minute >= from || minute <= until
}

export function shouldApply(mode: ApplyMode, idle: boolean, now: Date, window: NightWindow): boolean {
  if (mode === 'manual') return false
  return inWindow(now, window) || (mode === 'seamless' && idle)
}

/** What somebody answered to an update that the back office calls critical. */
export interface CriticalDecision {
  critical: string
  appVersion: string
  decidedFor: string
  decision: string
  dueAt: number
}

/** It can be put off until ten in the evening, which may be as far away as this when clocks change. */
const LATEST_MS = 25 * 3_600_000

/** As long as the question is open or put off, nothing is installed behind the back of whoever has to answer it. */
export function criticalInstallHold(asked: CriticalDecision, now: number): boolean {
  if (!isBehindCritical(asked.appVersion, asked.critical)) return false
  if (asked.decidedFor !== asked.critical) return true
  if (asked.decision === 'now') return false
  return asked.decision !== 'scheduled' || msLeft(asked.dueAt, LATEST_MS, now) > 0
}

/** Somebody has chosen a time, and it has come. */
export const criticalIsDue = (asked: CriticalDecision, now: number) =>
  asked.decision === 'scheduled' &&
  isBehindCritical(asked.appVersion, asked.critical) &&
  !criticalInstallHold(asked, now)
