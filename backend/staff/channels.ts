/*
 * Maps the staff channel names to the staff services, binding each to one till so that callers
 * pass just the remaining arguments. PINs, waits and locks are judged in those services, not here.
 */
import {
  findByCode,
  listStaff,
  type PinLockQuestion,
  pinLock,
  verifyCodePin,
  verifySupervisor,
} from '@zoltpos/pos-services/staff/staff'
import type { Till } from '@zoltpos/till/till'

export const staffChannels = (till: Till) => ({
  'db:staff:list': () => listStaff(till),
  'db:staff:find-by-code': (code: string) => findByCode(till, code),
  'db:staff:verify-code-pin': (code: string, pin: string) => verifyCodePin(till, code, pin),
  'db:staff:verify-supervisor': (code: string, pin: string, right?: string) =>
    verifySupervisor(till, code, pin, right),
  'db:staff:pin-lock': (question: PinLockQuestion) => pinLock(till, question),
})
