import type { Till } from '@zoltpos/till/till'

export type StaffRole = 'admin' | 'manager' | 'waiter' | 'cashier' | 'kitchen'

export interface StaffMember {
  id: string
  name: string
  role: StaffRole
  color: string
  active: number
  is_supervisor: number
  cashier_code: string | null
}

export type SignedIn = Pick<StaffMember, 'id' | 'name' | 'role' | 'color' | 'is_supervisor'>

export async function listStaff(_till: Till): Promise<StaffMember[]> {
  throw new Error('not built: listStaff')
}

export async function findByCode(
  _till: Till,
  _code: string,
): Promise<Pick<StaffMember, 'id' | 'name' | 'color'> | null> {
  throw new Error('not built: findByCode')
}

export async function verifyCodePin(_till: Till, _code: string, _pin: string): Promise<SignedIn | null> {
  throw new Error('not built: verifyCodePin')
}

export async function verifySupervisor(
  _till: Till,
  _code: string,
  _pin: string,
): Promise<Pick<StaffMember, 'id' | 'name'> | null> {
  throw new Error('not built: verifySupervisor')
}

export type PinLockQuestion = string | { staffId?: string; code?: string }

export function pinLock(
  _till: Till,
  _question: PinLockQuestion,
): { locked: boolean; wait: boolean; retry_after_s: number } {
  throw new Error('not built: pinLock')
}
