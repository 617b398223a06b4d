/*
 * Reads a member's shift from the till's own database, in two ways. The slow path waits for a
 * refresh from the staff-shift service before it reads; the gate for selling reads what is stored,
 * answers, and leaves the refresh and the fiscal signing running behind it. A time for each
 * member, kept per till, limits how often the gate starts a refresh.
 */
import {
  hasUnsentPeriod,
  mayBlockSelling,
  refreshZolttydleClock,
  type ShiftState,
  zolttydleClockState,
} from '@zoltpos/cloud-sync/people/timeclock'
import { ageMs } from '@zoltpos/pos-core/age'
import { perTill } from '@zoltpos/runtime/memory'
import type { Till } from '@zoltpos/till/till'
import { recentPeriods, type WorkPeriod } from './periods'
import { fdmCatchUpWork } from './work-events'

export type ClockState = ShiftState & {
  entries: WorkPeriod[]
  /** The back office and the staff-shift service know all of it. */
  synced: boolean
}

export async function clockState(till: Till, staffId: string): Promise<ClockState> {
  const { reached, remote_ok } = await refreshZolttydleClock(till, staffId, 14)
  return {
    ...zolttydleClockState(till.db, staffId),
    entries: recentPeriods(till.db, staffId, till.clock.now()),
    synced: reached && remote_ok && !hasUnsentPeriod(till.db, staffId),
  }
}

const REFRESH_MS = 30_000
const refreshedAt = perTill(() => new Map<string, number>())

/** Whether a member may sell. Answers at once and brings the shift up to date behind it. */
export function clockGate(till: Till, staffId: string): { blocked: boolean; on_break: boolean } {
  const { blocked, on_break } = zolttydleClockState(till.db, staffId)
  const refreshed = refreshedAt(till)
  const now = till.clock.now()
  // A member without an entry counts as refreshed infinitely long ago, so the first check can
  // start a refresh.
  if (
    mayBlockSelling(till.db, staffId) &&
    ageMs(refreshed.get(staffId) ?? Number.NEGATIVE_INFINITY, now) > REFRESH_MS
  ) {
    // Set before the refresh ends, so further checks within 30 seconds start no second one, even
    // when this one fails.
    refreshed.set(staffId, now)
    refreshZolttydleClock(till, staffId, 1).catch(() => {})
  }
  fdmCatchUpWork(till, staffId).catch((error) => till.log.error('[fdm] pointage du téléphone', error))
  return { blocked, on_break }
}
