/*
 * Opens keys that the cloud has sealed to a public key of this till. X25519 gives a shared secret,
 * HKDF makes a sealing key of it that is bound to one request, and ChaCha20-Poly1305 opens each
 * entry with that. A bad cloud key throws, since nothing could be opened, while a bad entry costs
 * only itself.
 */
import {
  createDecipheriv,
  createPublicKey,
  diffieHellman,
  generateKeyPairSync,
  hkdfSync,
  type KeyObject,
} from 'node:crypto'
import { fieldsOf } from '@zoltpos/pos-core/fields'
import { keyIdOf } from './key-file'

/** The cloud seals with the same text before the request's id. */
export const SEAL_LABEL = 'zoltpos-db-key-recovery-v1:'

export interface Ephemeral {
  privateKey: KeyObject
  /** The raw 32 bytes. */
  publicKey: Buffer
}

/** A fresh X25519 pair for each request. */
export function newEphemeral(): Ephemeral {
  const { privateKey, publicKey } = generateKeyPairSync('x25519')
  return { privateKey, publicKey: rawPublicKey(publicKey) }
}

/**
 * In a JWK, `x` is the raw public key in base64url, so no DER header has to be cut off.
 */
export const rawPublicKey = (key: KeyObject) =>
  Buffer.from(String(key.export({ format: 'jwk' }).x), 'base64url')

/** The keys that were sealed to this till; an entry that doesn't open or isn't the key it names is left out. */
export function openSealedKeys(
  { privateKey, publicKey }: Ephemeral,
  requestId: string,
  epk: unknown,
  entries: unknown,
): Buffer[] {
  const cloudKey = Buffer.from(typeof epk === 'string' ? epk : '', 'base64')
  if (cloudKey.length !== 32) throw new Error('bad_epk')
  // Salt and info must match the sealing side exactly: the cloud's key before the till's, then the
  // label before the request's id.
  const sealingKey = Buffer.from(
    hkdfSync(
      'sha256',
      sharedSecret(privateKey, cloudKey),
      Buffer.concat([cloudKey, publicKey]),
      SEAL_LABEL + requestId,
      32,
    ),
  )
  return (Array.isArray(entries) ? entries : []).flatMap(
    (entry) => openEntry(sealingKey, requestId, entry) ?? [],
  )
}

function sharedSecret(privateKey: KeyObject, cloudKey: Buffer) {
  // Node throws both for a key it can't import and for an agreement that fails; callers see one
  // error for either.
  try {
    const jwk = { kty: 'OKP', crv: 'X25519', x: cloudKey.toString('base64url') }
    return diffieHellman({ privateKey, publicKey: createPublicKey({ key: jwk, format: 'jwk' }) })
  } catch {
    throw new Error('bad_epk')
  }
}

function openEntry(sealingKey: Buffer, requestId: string, entry: unknown): Buffer | null {
  const { key_id, nonce, ct } = fieldsOf(entry)
  if (typeof key_id !== 'string' || typeof nonce !== 'string' || typeof ct !== 'string') return null
  try {
    // The last 16 bytes are the tag: a key of 32 bytes makes 48 in all.
    const sealed = Buffer.from(ct, 'base64')
    const opener = createDecipheriv('chacha20-poly1305', sealingKey, Buffer.from(nonce, 'base64'), {
      authTagLength: 16,
    })
    // Binds the entry to its request and its name, so changing `key_id` makes the tag fail.
    opener.setAAD(Buffer.from(`${requestId}:${key_id}`), { plaintextLength: sealed.length - 16 })
    opener.setAuthTag(sealed.subarray(-16))
    // `final` throws when the tag doesn't match, so no unauthenticated bytes get past this line.
    const key = Buffer.concat([opener.update(sealed.subarray(0, -16)), opener.final()])
    return key.length === 32 && keyIdOf(key) === key_id ? key : null
  } catch {
    return null
  }
}
