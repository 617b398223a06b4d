import { createHash } from 'node:crypto'
import bcrypt from 'bcrypt'

// Databases of older releases hold hashes with this salt. It only verifies them: the next login replaces each.
const OLD_SALT = 'bistro-kv-pepr'
const LOCAL = 'L:'

export const isValidPin = (pin: unknown): pin is string => typeof pin === 'string' && /^\d{4}$/.test(pin)

const hashPin = (pin: string) => createHash('sha256').update(`${pin}${OLD_SALT}`).digest('hex')

export const isLegacyPinHash = (hash: unknown): hash is string =>
  typeof hash === 'string' && /^[0-9a-f]{64}$/.test(hash)

export const hashPinLocal = (pin: string) => `${LOCAL}${bcrypt.hashSync(pin, 10)}`

/** Synchronous on purpose: nothing may run between reading the throttle, looking at the PIN and counting a failure. */
export function verifyPinHash(pin: string, stored: unknown): boolean {
  if (typeof stored !== 'string') return false
  const hash = stored.startsWith(`${LOCAL}$2`) ? stored.slice(LOCAL.length) : stored
  if (!/^\$2[aby]\$/.test(hash)) return isLegacyPinHash(hash) && hash === hashPin(pin)
  try {
    // The library knows "$2y$", which some back offices write, only by its other name.
    return bcrypt.compareSync(pin, hash.replace('$2y$', '$2b$'))
  } catch {
    return false
  }
}
