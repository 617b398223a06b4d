/**
 * Names the roles of staff and answers two questions about them; the supervisor check falls back
 * on the admin check, so a manager passes without the flag.
 */
export const STAFF_ROLES = ['admin', 'manager', 'waiter', 'cashier', 'kitchen'] as const
export type StaffRole = (typeof STAFF_ROLES)[number]

export const isAdminRole = (role: string | null | undefined): boolean =>
  role === 'admin' || role === 'manager'

/** Supervisors pass every gate that asks for one. */
export const isSupervisorStaff = (
  staff: { role?: string | null; is_supervisor?: unknown } | null | undefined,
): boolean => !!staff && (Number(staff.is_supervisor) === 1 || isAdminRole(staff.role))
