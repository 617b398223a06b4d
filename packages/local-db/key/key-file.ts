/*
 * Keeps the database key in one JSON file, sealed by the system's secure storage or, at protection
 * level 'none', as plain hex. `writeKeyFile` ends by calling `readKey`, so one set of checks
 * decides what a usable file is. Bad content is answered as a status with its reason, together
 * with the id the file claims, so a caller can still tell which key is wanted.
 */
import { createHash } from 'node:crypto'
import fs from 'node:fs'
import path from 'node:path'
import { fileStamp, removeFiles, writeFileSafely } from '../file/files'
import { isAvailable, type Protection, type SecureStorage, secureStorageStatus } from '../vault'

const KEY_FILE = 'zoltpos-data.key'

export type KeyProblem = 'corrupt' | 'storage_unavailable' | 'unseal_failed'

/**
 * `keyId` is null in an unreadable file only when its version or its id could not be made out.
 */
type KeyRead =
  | { status: 'ok'; key: Buffer; keyId: string; protection: Protection }
  | { status: 'missing' }
  | { status: 'unreadable'; keyId: string | null; reason: KeyProblem }

/** The escrow service computes the same id, so this text is the same on every till. */
const KEY_ID_LABEL = 'zoltpos-db-key-id-v1:'

/** Names a key without revealing it. */
export const keyIdOf = (key: Buffer) =>
  createHash('sha256').update(KEY_ID_LABEL).update(key).digest('hex').slice(0, 32)

export function readKey(dir: string, storage: SecureStorage): KeyRead {
  const file = path.join(dir, KEY_FILE)
  if (!fs.existsSync(file)) {
    // A `.tmp` without the finished file beside it doesn't count as a key and is cleared.
    removeFiles(`${file}.tmp`)
    return { status: 'missing' }
  }
  const stored = parse(fs.readFileSync(file, 'utf8'))
  // Text that isn't JSON arrives here as null, which the `?.` turns into 'corrupt' like a wrong
  // version.
  if (stored?.v !== 1 || typeof stored.key_id !== 'string')
    return { status: 'unreadable', keyId: null, reason: 'corrupt' }

  const keyId = stored.key_id
  const unreadable = (reason: KeyProblem) => ({ status: 'unreadable', keyId, reason }) as const
  let hex = stored.plain
  // `plain` wins over `sealed`, so a file kept in the clear reads without touching the storage.
  if (typeof hex !== 'string') {
    if (typeof stored.sealed !== 'string') return unreadable('corrupt')
    if (!isAvailable(storage)) return unreadable('storage_unavailable')
    try {
      hex = storage.decryptString(Buffer.from(stored.sealed, 'base64'))
    } catch {
      return unreadable('unseal_failed')
    }
  }
  // `Buffer.from` stops silently at the first character that isn't hex, so the 64 digits, 32
  // bytes, must be checked before decoding.
  if (typeof hex !== 'string' || !/^[0-9a-f]{64}$/i.test(hex)) return unreadable('corrupt')
  const key = Buffer.from(hex, 'hex')
  // Well-formed digits may still be another key; only the recomputed id shows that.
  if (keyIdOf(key) !== keyId) return unreadable('corrupt')
  // Only 'weak' and 'none' are taken over from the file; a missing or unknown value reads as
  // 'strong'.
  const { protection } = stored
  return {
    status: 'ok',
    key,
    keyId,
    protection: protection === 'weak' || protection === 'none' ? protection : 'strong',
  }
}

function parse(text: string): Record<string, unknown> | null {
  try {
    return JSON.parse(text)
  } catch {
    return null
  }
}

interface KeyWriting {
  storage: SecureStorage
  platform: NodeJS.Platform
  nowMs: number
}

/** Throws unless the file reads back: a database must never be locked with a key that is lost. */
export function writeKeyFile(dir: string, key: Buffer, { storage, platform, nowMs }: KeyWriting) {
  const hex = key.toString('hex')
  const protection = secureStorageStatus(storage, platform).level
  const content = {
    v: 1,
    alg: 'sqlcipher4',
    key_id: keyIdOf(key),
    protection,
    created_at: new Date(nowMs).toISOString(),
    ...(protection === 'none'
      ? { plain: hex }
      : { sealed: Buffer.from(storage.encryptString(hex)).toString('base64') }),
  }
  writeFileSafely(path.join(dir, KEY_FILE), JSON.stringify(content, null, 2))
  // Reading through the same storage proves the unsealing too, not just that the bytes reached the
  // disk.
  const read = readKey(dir, storage)
  if (read.status !== 'ok' || read.keyId !== content.key_id)
    throw new Error('key_file_unreadable_after_write')
  return content
}

/** Kept for inspection: it may still open on the machine that wrote it. */
export function setKeyFileAside(dir: string, nowMs: number): string | null {
  const file = path.join(dir, KEY_FILE)
  if (!fs.existsSync(file)) return null
  // A rename keeps the content and frees the name for the next key file.
  const aside = `${file}.unreadable-${fileStamp(nowMs)}`
  fs.renameSync(file, aside)
  return aside
}
