import { integrityLog } from '@zoltpos/integrity/log'
import type { Tx } from '@zoltpos/local-db/store'
import type { Till } from '@zoltpos/till/till'
import { hashPinLocal, isLegacyPinHash, isValidPin, verifyPinHash } from './pin-hash'
import { pinFailure, pinGate, pinSuccess } from './pin-throttle'

type PinTill = Pick<Till, 'db' | 'clock' | 'log'>

export const pinKeyForStaff = (staffId: string) => `staff:${staffId}`
export const pinKeyForCode = (code: unknown) => `code:${String(code ?? '').trim()}`

/**
 * The one way to check a PIN. While a wait is imposed nobody looks at it and nothing is counted, so an answer tells
 * nothing about it. No step waits for anything: two checks can't slip past the throttle side by side.
 */
export function pinCheck(till: PinTill, key: string, pin: unknown, hash: string | null | undefined): boolean {
  const now = till.clock.now()
  if (!pinGate(till.db, key, now).allowed) return false
  if (!isValidPin(pin) || !hash || !verifyPinHash(pin, hash)) {
    keep(till, (tx) => pinFailure(tx, key, now))
    return false
  }
  keep(till, (tx) => pinSuccess(tx, key))
  if (key.startsWith('staff:')) upgradeLegacyPin(till, key.slice('staff:'.length), pin, hash)
  return true
}

function keep(till: PinTill, step: (tx: Tx) => void) {
  try {
    till.db.write(step)
  } catch (error) {
    till.log.error('[pin] throttle:', error)
  }
}

function upgradeLegacyPin(till: PinTill, staffId: string, pin: string, hash: string) {
  if (!isLegacyPinHash(hash)) return
  try {
    const fresh = hashPinLocal(pin)
    till.db.write((tx) =>
      tx.prepare('UPDATE staff SET pin_hash = ? WHERE id = ? AND pin_hash = ?').run(fresh, staffId, hash),
    )
    integrityLog(till, 'pin_rehashed', { staff_id: staffId })
  } catch (error) {
    till.log.error('[pin] upgrade:', error)
  }
}
