import { hearSoon } from '@zoltpos/cloud-sync/line/delivery'
import {
  type ClockAction,
  hasUnsentPeriod,
  pushTimeclockBatch,
  refreshZolttydleClock,
  sendZolttydleClock,
  zolttydleClockState,
  zolttydleLinked,
} from '@zoltpos/cloud-sync/people/timeclock'
import type { Till } from '@zoltpos/till/till'

/**
 * Asked before an action, it brings the periods that the staff-shift service keeps. Where a question gets no answer
 * nothing is asked for that might be done all the same: the till keeps the action itself.
 */
export const hearZolttydle = async (till: Till, staffId: string): Promise<boolean> =>
  zolttydleLinked(till.db, staffId) && (await refreshZolttydleClock(till, staffId, 1)).reached

/** A period that was refused before may be taken as it is now. */
const CHANGED = { most: 2, immediate: true }

/** Sends local work periods; nobody waits for it. */
export function clockPushNow(till: Till) {
  pushTimeclockBatch(till, CHANGED).catch((error) => till.log.error('[timeclock] push error:', error))
}

/**
 * Tells the staff-shift service of an action. "told" and "conflict": its own periods count and are here already.
 * "queue": the till keeps the action itself.
 */
export async function tellZolttydle(
  till: Till,
  staffId: string,
  action: ClockAction,
): Promise<'told' | 'queue' | 'conflict'> {
  if (!zolttydleLinked(till.db, staffId)) return 'queue'
  // The service must not hear of a start before the end of the period before it.
  await hearSoon(till, pushTimeclockBatch(till, CHANGED)).catch(() => null)
  if (hasUnsentPeriod(till.db, staffId)) return 'queue'
  const sent = await sendZolttydleClock(till, staffId, action)
  if (sent !== 'unreachable') return sent === 'conflict' ? 'conflict' : 'told'
  // The answer was lost, the action perhaps not.
  const { reached } = await refreshZolttydleClock(till, staffId, 1)
  return reached && isDone(till, staffId, action) ? 'told' : 'queue'
}

function isDone({ db }: Till, staffId: string, action: ClockAction): boolean {
  const { open, on_break } = zolttydleClockState(db, staffId)
  if (action === 'stop') return !open
  return action === 'break_start' ? on_break : Boolean(open) && !on_break
}
