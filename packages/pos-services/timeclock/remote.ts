/*
 * Starts or stops work for a request from afar, without a PIN. It checks the member and the fiscal
 * state of the till first, then joins the same queue per member as the till's own screens.
 */
import { beSceActive } from '@zoltpos/fiscal-engine/devices'
import type { Till } from '@zoltpos/till/till'
import type { ClockInAnswer, ClockOutAnswer } from './answers'
import { clockIn, clockOut } from './clock'
import { isStaff } from './pin'

type RemoteRefusal = { ok: false; reason: 'unknown_employee' | 'fdm_inactive' | 'fdm_training' }

/** A phone asks through the back office, because only a till can have work signed. */
export async function remoteClock(
  till: Till,
  staffId: string,
  action: 'start' | 'stop',
): Promise<ClockInAnswer | ClockOutAnswer | RemoteRefusal> {
  // Somebody struck off while at work can still stop, but not start.
  if (!isStaff(till.db, staffId, action === 'stop')) return { ok: false, reason: 'unknown_employee' }
  if (!beSceActive(till.db)) return { ok: false, reason: 'fdm_inactive' }
  if (till.settings.flag('fdm.training')) return { ok: false, reason: 'fdm_training' }
  // Strict, so a repeated start or stop is refused, and so is work that comes back unsigned.
  return action === 'start' ? clockIn(till, staffId, null, true) : clockOut(till, staffId, true)
}
