/*
 * Lists the staff and checks codes and PINs against the local database. The async functions first
 * try to refresh the employees; when that fails they go on with the rows that are there. Both
 * sign-in checks then run through `memberWithPin`, which finds the member, picks the throttle key
 * and has the PIN checked without awaiting anything in between. `pinLock` derives its key the same
 * way, so it reports on the row that the failed check wrote.
 */
import { ensureEmployeesFresh } from '@zoltpos/cloud-sync/people/employees'
import type { Db } from '@zoltpos/local-db/store'
import { byName } from '@zoltpos/pos-core/catalog'
import { isSupervisorStaff, type StaffRole } from '@zoltpos/pos-core/staff-roles'
import type { Till } from '@zoltpos/till/till'
import { giveLeave } from './leave'
import { pinCheck, pinKeyForCode, pinKeyForStaff } from './pin-check'
import { pinGate } from './pin-throttle'

export interface StaffMember {
  id: string
  name: string
  role: StaffRole
  color: string
  active: number
  is_supervisor: number
  cashier_code: string | null
}

type SignedIn = Pick<StaffMember, 'id' | 'name' | 'role' | 'color' | 'is_supervisor'>

type StaffTill = Pick<Till, 'db' | 'clock' | 'log'>
type StoredMember = StaffMember & { pin_hash: string }

/** Somebody who was taken on in the back office a moment ago can sign in. */
const refresh = (till: Till) => ensureEmployeesFresh(till).catch(() => false)

const supervisor = (member: StoredMember) => Number(isSupervisorStaff(member))

export async function listStaff(till: Till): Promise<StaffMember[]> {
  await refresh(till)
  return till.db
    .prepare<StoredMember>('SELECT * FROM staff')
    .all()
    .sort(byName)
    .map((member) => {
      // Picked one by one, so that `pin_hash` stays out of the answer.
      const { id, name, role, color, active, cashier_code } = member
      return { id, name, role, color, active, is_supervisor: supervisor(member), cashier_code }
    })
}

export async function findByCode(
  till: Till,
  code: string,
): Promise<Pick<StaffMember, 'id' | 'name' | 'color'> | null> {
  await refresh(till)
  const member = staffByCode(till.db, code)
  return member ? { id: member.id, name: member.name, color: member.color } : null
}

/** The active member with that code; 5, 05 and 005 are the same. */
function staffByCode(db: Db, code: unknown): StoredMember | undefined {
  const typed = String(code ?? '').trim()
  if (!typed) return undefined
  const members = db
    .prepare<StoredMember & { cashier_code: string }>(
      'SELECT * FROM staff WHERE active = 1 AND cashier_code IS NOT NULL ORDER BY rowid',
    )
    .all()
  // An exact match anywhere goes before a padded one. With "5" and "005" both in use, typing 005
  // finds the second; typing 05 equals neither, and the lower rowid wins.
  return (
    members.find((member) => member.cashier_code.trim() === typed) ??
    members.find((member) => normCashierCode(member.cashier_code) === normCashierCode(typed))
  )
}

const normCashierCode = (code: string) => {
  const trimmed = code.trim()
  // "5" becomes "005", while "1234" and "A5" stay as they are.
  return /^\d+$/.test(trimmed) ? trimmed.padStart(3, '0') : trimmed
}

/**
 * Keyed by member once the code is known, so that trying 5, 05 and 005 in turn adds to one count.
 */
const pinKeyOf = (code: unknown, member: StoredMember | undefined) =>
  member ? pinKeyForStaff(member.id) : pinKeyForCode(code)

/** Null also while a wait is imposed; `pinLock` tells which. */
function memberWithPin(till: StaffTill, code: unknown, pin: unknown): StoredMember | null {
  const member = staffByCode(till.db, code)
  // Called without a member too: the missing hash then counts as a failure under the typed code.
  const right = pinCheck(till, pinKeyOf(code, member), pin, member?.pin_hash)
  return (right && member) || null
}

export async function verifyCodePin(till: Till, code: string, pin: string): Promise<SignedIn | null> {
  await refresh(till)
  const member = memberWithPin(till, code, pin)
  if (!member) return null
  const { id, name, role, color } = member
  return { id, name, role, color, is_supervisor: supervisor(member) }
}

export async function verifySupervisor(
  till: Till,
  code: string,
  pin: string,
  right?: string,
): Promise<Pick<StaffMember, 'id' | 'name'> | null> {
  await refresh(till)
  const member = memberWithPin(till, code, pin)
  // A right PIN of somebody else is refused here, though its failures have been cleared by then.
  if (!member || !isSupervisorStaff(member)) return null
  if (right) giveLeave(till, right)
  return { id: member.id, name: member.name }
}

export type PinLockQuestion = string | { staffId?: string; code?: string }

/** What the login screen asks after a failure, to tell a wrong PIN from a wait or a lock. */
export function pinLock(till: StaffTill, question: PinLockQuestion) {
  const { staffId, code } = typeof question === 'string' ? { code: question } : (question ?? {})
  const key = staffId ? pinKeyForStaff(staffId) : pinKeyOf(code, staffByCode(till.db, code))
  const gate = pinGate(till.db, key, till.clock.now())
  if (gate.allowed) return { locked: false, wait: false, retry_after_s: 0 }
  // Rounded up, so that 1 ms left says 1 second and not 0.
  return { locked: gate.locked, wait: !gate.locked, retry_after_s: Math.ceil(gate.retryAfterMs / 1000) }
}
