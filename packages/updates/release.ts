import { createPublicKey, verify } from 'node:crypto'
import { type Fields, fieldsOf, trimmedOrNull } from '@zoltpos/pos-core/fields'

/** Ed25519 public keys by their id, each as the base64 text of its 32 bytes. */
export type ReleaseKeys = Readonly<Record<string, string>>

/** The keys belong to the build: a setting or a variable could be changed by whoever wants to be trusted. */
export const RELEASE_KEYS: ReleaseKeys = Object.freeze(builtInKeys())

function builtInKeys() {
  const text = process.env.ZOLTPOS_RELEASE_KEYS
  return text ? (fieldsOf(JSON.parse(text)) as Record<string, string>) : {}
}

const RELEASE_LABEL = 'zoltpos-release-v1'
const KEY_HEADER = Buffer.from('302a300506032b6570032100', 'hex')
const KEY_BYTES = 32

export const keyOf = (keys: ReleaseKeys, id: unknown): string | null =>
  typeof id === 'string' && Object.hasOwn(keys, id) ? keys[id]! : null

export function verifySigned(message: Buffer, signature: Buffer, key: string): boolean {
  try {
    const bytes = Buffer.from(key, 'base64')
    if (bytes.length !== KEY_BYTES) return false
    const der = Buffer.concat([KEY_HEADER, bytes])
    return verify(null, message, createPublicKey({ key: der, format: 'der', type: 'spki' }), signature)
  } catch {
    return false
  }
}

export interface Release {
  version: string
  sha256: string
  size: number
}

export interface ReleaseSignature {
  sig: string
  keyId: string
}

/** What a release signature covers. */
export const releaseMessage = ({ version, sha256, size }: Release) =>
  [RELEASE_LABEL, version.trim(), sha256.trim().toLowerCase(), Math.trunc(Number(size)) || 0].join('\n')

export const releaseSignatureRequired = (keys = RELEASE_KEYS) => Object.keys(keys).length > 0

export function verifyReleaseSignature(
  release: Release,
  signed: Partial<ReleaseSignature> | null,
  keys = RELEASE_KEYS,
): boolean {
  const key = keyOf(keys, signed?.keyId)
  if (!key || !signed?.sig) return false
  return verifySigned(Buffer.from(releaseMessage(release)), Buffer.from(signed.sig, 'base64'), key)
}

type ReleaseCheck =
  | { ok: true; signed: boolean }
  | { ok: false; reason: 'release_signature_missing' | 'release_signature_invalid' }

/** A build without keys can't ask for a signature. */
export function checkRelease(
  release: Release,
  signed: Partial<ReleaseSignature> | null,
  keys = RELEASE_KEYS,
): ReleaseCheck {
  if (!releaseSignatureRequired(keys)) return { ok: true, signed: false }
  if (!signed?.sig) return { ok: false, reason: 'release_signature_missing' }
  return verifyReleaseSignature(release, signed, keys)
    ? { ok: true, signed: true }
    : { ok: false, reason: 'release_signature_invalid' }
}

const SHA256 = /^[0-9a-f]{64}$/i

export const isSha256 = (value: unknown): value is string => typeof value === 'string' && SHA256.test(value)

/** The hash that the update server announces for a file; null when it is none. */
export function announcedSha256({ sha256 }: Fields): string | null {
  const hash = trimmedOrNull(sha256)
  return isSha256(hash) ? hash.toLowerCase() : null
}

export function publishedReleaseSignature(file: Fields): ReleaseSignature | null {
  const sig = trimmedOrNull(file.release_signature)
  const keyId = trimmedOrNull(file.release_key_id)
  return sig && keyId ? { sig, keyId } : null
}
