import { ageMs } from '@zoltpos/pos-core/age'
import { type FixedRight, PROTECTED_BY, protectedActions, type ShopRight } from '@zoltpos/pos-core/rights'
import { isSupervisorStaff } from '@zoltpos/pos-core/staff-roles'
import { perTill } from '@zoltpos/runtime/memory'
import type { Till } from '@zoltpos/till/till'

type LeaveTill = Pick<Till, 'db' | 'settings' | 'clock'>

/** As long as it takes to print or to sign what comes before. */
const LEAVE_MS = 5 * 60_000

const given = perTill(() => new Map<string, number[]>())

const leavesFor = (till: LeaveTill, right: string) =>
  (given(till).get(right) ?? []).filter((at) => ageMs(at, till.clock.now()) < LEAVE_MS)

/** A supervisor has just typed his PIN for this, perhaps at two windows. */
export const giveLeave = (till: LeaveTill, right: string) =>
  void given(till).set(right, [...leavesFor(till, right), till.clock.now()])

/** Whether a cashier may do what the shop protects; a supervisor's leave is for one time. Without any, nobody could agree. */
export function mayDo(till: LeaveTill, right: ShopRight, staffId: string | null | undefined): boolean {
  const isProtected = protectedActions(PROTECTED_BY.map((key) => till.settings.get(key))).includes(right)
  return !isProtected || hasLeave(till, right, staffId)
}

/** For what is protected in every shop. */
export function hasLeave(
  till: LeaveTill,
  right: ShopRight | FixedRight,
  staffId: string | null | undefined,
): boolean {
  const supervisors = till.db
    .prepare<{ id: string; role: string; is_supervisor: number }>(
      'SELECT id, role, is_supervisor FROM staff WHERE active = 1',
    )
    .all()
    .filter(isSupervisorStaff)
  if (supervisors.length === 0 || supervisors.some(({ id }) => id === staffId)) return true
  const [leave, ...others] = leavesFor(till, right)
  given(till).set(right, others)
  return leave !== undefined
}
