import { ageMs } from '@zoltpos/pos-core/age'

/** The Belgian module accepts time stamps of its own zone only, and close to the real time. */
const FISCAL_ZONE = 'Europe/Brussels'
const LARGEST_SKEW_MS = 120_000
const MEASURE_EVERY_MS = 60_000
/** Whoever has just corrected the clock tries again at once. */
const MEASURE_WRONG_EVERY_MS = 4000

export type ClockProblem =
  { reason: 'timezone'; timeZone: string } | { reason: 'clock'; timeZone: string; skewSeconds: number }

export interface ClockGuard {
  setTimeZone(zone: string | null | undefined): void
  problem(): ClockProblem | null
  refreshServerTime(force: boolean): Promise<void>
}

interface Options {
  /** The `Date` header of the back office's health page, or null. */
  serverDate: () => Promise<string | null>
  /** Gives the till the fiscal zone; a tablet's own settings are asked to change instead. */
  setsZone?: boolean
  now?: () => number
  env?: NodeJS.ProcessEnv
}

export function createClockGuard({
  serverDate,
  setsZone = false,
  now = Date.now,
  env = process.env,
}: Options): ClockGuard {
  let skewMs: number | null = null
  let attemptedAt = Number.NEGATIVE_INFINITY
  let seenAt = now()
  /** A clock that is put back, rightly or by mistake, is known to be elsewhere before anybody has measured it. */
  function look(): number {
    const at = now()
    if (at < seenAt && skewMs !== null) skewMs -= seenAt - at
    seenAt = at
    return at
  }
  const isOff = () => skewMs !== null && Math.abs(skewMs) > LARGEST_SKEW_MS
  // Set as `TZ` on the tablet; a desktop takes the system's.
  const zone = () => env.TZ || Intl.DateTimeFormat().resolvedOptions().timeZone || ''
  return {
    setTimeZone(wanted) {
      if (wanted && wanted !== env.TZ) env.TZ = wanted
    },
    problem() {
      if (setsZone && env.TZ !== FISCAL_ZONE) env.TZ = FISCAL_ZONE
      const timeZone = zone()
      if (timeZone !== FISCAL_ZONE) return { reason: 'timezone', timeZone }
      look()
      if (skewMs === null || !isOff()) return null
      return { reason: 'clock', timeZone, skewSeconds: Math.round(skewMs / 1000) }
    },
    async refreshServerTime(force) {
      const asked = look()
      const everyMs = isOff() ? MEASURE_WRONG_EVERY_MS : MEASURE_EVERY_MS
      if (!force && ageMs(attemptedAt, asked) < everyMs) return
      attemptedAt = asked
      const server = Date.parse((await serverDate().catch(() => null)) ?? '')
      const answered = look()
      if (Number.isFinite(server)) skewMs = (asked + answered) / 2 - server
    },
  }
}
