/*
 * Checks the PIN of a staff member before a clock action. The throttle is asked before the PIN is
 * compared and once more after a wrong one, both times under the same key.
 */
import { openPeriod } from '@zoltpos/cloud-sync/people/timeclock'
import type { Db } from '@zoltpos/local-db/store'
import type { Till } from '@zoltpos/till/till'
import { pinCheck, pinKeyForStaff } from '../staff/pin-check'
import { pinGate } from '../staff/pin-throttle'
import type { PinRefusal } from './answers'

/** `leaves`: who was struck off the staff list while he was at work may still end that. */
export const isStaff = (db: Db, staffId: string, leaves: boolean): boolean =>
  memberOf(db, staffId, leaves) !== undefined

/**
 * An open period makes up for active = 0 only when the caller passes leaves.
 */
const memberOf = (db: Db, staffId: string, leaves: boolean) =>
  db
    .prepare<{ pin_hash: string }>('SELECT pin_hash FROM staff WHERE id = ? AND (active = 1 OR ?)')
    .get(staffId, leaves && openPeriod(db, staffId) ? 1 : 0)

export function timeclockPin(
  till: Till,
  staffId: string,
  pin: unknown,
  leaves = false,
): { ok: true } | PinRefusal {
  // Returns before the throttle, so a missing PIN is never compared.
  if (!pin) return { ok: false, reason: 'pin_required' }
  const key = pinKeyForStaff(staffId)
  const before = pinGate(till.db, key, till.clock.now())
  if (!before.allowed) return closed(before.locked ? 'pin_locked' : 'pin_wait', before.retryAfterMs)
  if (pinCheck(till, key, pin, memberOf(till.db, staffId, leaves)?.pin_hash)) return { ok: true }
  // The wrong PIN just given may have been the one that locks; then the caller hears that at once.
  // A mere wait is still answered with bad_pin and shows at the next try.
  const after = pinGate(till.db, key, till.clock.now())
  if (!after.allowed && after.locked) return closed('pin_locked', after.retryAfterMs)
  return { ok: false, reason: 'bad_pin' }
}

/**
 * Rounded up, so that nobody is sent back too early: 1200 ms become 2 s.
 */
const closed = (reason: 'pin_locked' | 'pin_wait', ms: number) => ({
  ok: false as const,
  reason,
  retry_after_s: Math.ceil(ms / 1000),
})
