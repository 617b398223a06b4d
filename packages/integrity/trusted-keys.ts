import { createPublicKey, verify } from 'node:crypto'
import type { Db } from '@zoltpos/local-db/store'
import { storedRecord } from '@zoltpos/local-db/stored-json'
import { integrityValue } from './values'

/** Key id (16 hexadecimal digits) → raw Ed25519 public key in base64. */
export type TrustedKeys = Record<string, string>

// The build writes the back office's key into this expression; a build without one trusts the first key it is given.
const builtIn = storedRecord(process.env.ZOLTPOS_CATALOG_KEYS) as TrustedKeys | null

export function trustedKeys(db: Db): TrustedKeys {
  if (builtIn && Object.keys(builtIn).length > 0) return builtIn
  const pinned = storedRecord(integrityValue(db, 'pinned_key'))
  return pinned ? { [String(pinned.key_id)]: String(pinned.public_key) } : {}
}

// A raw key is wrapped as RFC 8410 wants it.
const ED25519_PREFIX = Buffer.from('302a300506032b6570032100', 'hex')

export function verifyEd25519(message: string | Buffer, signature: string, publicKey: string): boolean {
  try {
    const raw = Buffer.from(publicKey, 'base64')
    if (raw.length !== 32) return false
    const key = createPublicKey({
      key: Buffer.concat([ED25519_PREFIX, raw]),
      format: 'der',
      type: 'spki',
    })
    return verify(
      null,
      typeof message === 'string' ? Buffer.from(message) : message,
      key,
      Buffer.from(signature, 'base64'),
    )
  } catch {
    return false
  }
}
