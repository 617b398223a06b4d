import { randomBytes } from 'node:crypto'
import fs from 'node:fs'
import path from 'node:path'
import { messageOf } from '@zoltpos/pos-core/message-of'
import type { Log } from '@zoltpos/runtime/log'
import { encryptedCopies } from '../backup/names'
import { type KeyProblem, readKey, setKeyFileAside, writeKeyFile } from '../key/key-file'
import type { Protection, SecureStorage } from '../vault'
import { type Connection, isNotADb, type Opener, openEncrypted } from './connection'
import { encryptPlainDatabase, resumeEncryption } from './encrypt'
import { DB_FILE, dbSaltOf, fileKind, fileStamp, removeFiles, sizeOf } from './files'
import { setForeignLogAside } from './foreign-log'
import { migrateLegacyDbName, type Renamed } from './legacy-name'

export interface DatabasePlace {
  dir: string
  backupsDir: string
  open: Opener
  storage: SecureStorage
  /** Off only in development. */
  encrypt: boolean
  platform: NodeJS.Platform
  log: Log
  nowMs: number
}

export interface DbInfo {
  dbPath: string
  encrypted: boolean
  key: Buffer | null
  keyId: string | null
  /** How well the system protects the key file. */
  protection: Protection | null
  renamed: Renamed
  /** Why a plain database could not be encrypted; the next start tries again. */
  encryptionError: string | null
}

export interface DbFailure {
  reason: 'key_unreadable' | 'key_missing' | 'key_mismatch'
  detail: KeyProblem | null
  dir: string
  dbPath: string
  keyId: string | null
  dbSalt: string | null
}

export type Prepared = { ok: true; db: Connection; info: DbInfo } | { ok: false; failure: DbFailure }

/** Finds the database, brings it into its encrypted form and opens it, or says why its key is missing. */
export function prepareDatabase(place: DatabasePlace): Prepared {
  const { dir, open, storage, encrypt, platform, log, nowMs } = place
  const dbPath = path.join(dir, DB_FILE)
  const renamed = migrateLegacyDbName(dir, open, log, nowMs)
  let stored = readKey(dir, storage)
  const known = stored.status === 'ok' ? stored.key : null
  setForeignLogAside(dbPath, known, log, nowMs)
  resumeEncryption(open, dbPath, known, log)
  const kind = fileKind(dbPath)

  const fail = (
    reason: DbFailure['reason'],
    keyId: string | null = null,
    detail: DbFailure['detail'] = null,
  ): Prepared => ({
    ok: false,
    failure: { reason, detail, dir, dbPath, keyId, dbSalt: dbSaltOf(dbPath) },
  })
  const opened = (db: Connection, info: Partial<DbInfo>): Prepared => ({
    ok: true,
    db,
    info: {
      dbPath,
      encrypted: false,
      key: null,
      keyId: null,
      protection: null,
      renamed,
      encryptionError: null,
      ...info,
    },
  })

  if (stored.status === 'unreadable') {
    if (kind === 'encrypted' || kind === 'tombstone' || encryptedCopies(place.backupsDir).length > 0)
      return fail('key_unreadable', stored.keyId, stored.reason)
    // Nothing is locked with this key, so waiting for it to come back would keep the till shut for ever.
    const aside = setKeyFileAside(dir, nowMs)
    log.warn(`[db] clé illisible (${stored.reason}) mise de côté sous ${aside && path.basename(aside)}`)
    stored = { status: 'missing' }
  }
  if (kind === 'absent' || kind === 'empty') makeRoom(dbPath, kind, log, nowMs)
  if (stored.status === 'missing') {
    if (kind === 'encrypted' || kind === 'tombstone') return fail('key_missing')
    if (!encrypt) return opened(open(dbPath), {})
    const key = randomBytes(32)
    const { key_id, protection } = writeKeyFile(dir, key, { storage, platform, nowMs })
    log.info(`[db] clé de base créée (${key_id}, protection ${protection})`)
    stored = { status: 'ok', key, keyId: key_id, protection }
  }

  const { key, keyId, protection } = stored
  if (kind === 'plain') {
    const encryptionError = encrypt ? tryToEncrypt(open, dbPath, key, log) : null
    // A conversion that failed late may still have been finished.
    if (fileKind(dbPath) === 'plain')
      return opened(open(dbPath, { fileMustExist: true }), { keyId, protection, encryptionError })
  }
  try {
    return opened(openEncrypted(open, dbPath, key), { encrypted: true, key, keyId, protection })
  } catch (error) {
    if (isNotADb(error)) return fail('key_mismatch', keyId)
    throw error
  }
}

function tryToEncrypt(open: Opener, file: string, key: Buffer, log: Log): string | null {
  try {
    encryptPlainDatabase(open, file, key, log)
    return null
  } catch (error) {
    const message = messageOf(error)
    log.error(`[db] chiffrement impossible, la base reste en clair : ${message}`)
    resumeEncryption(open, file, key, log)
    return message
  }
}

/** A new database would drop a log beside it, with the last sales of one that is only away: it gets another name. */
function makeRoom(dbPath: string, kind: 'absent' | 'empty', log: Log, nowMs: number) {
  const wal = `${dbPath}-wal`
  if (sizeOf(wal) > 0) {
    const aside = `${wal}.aside-${fileStamp(nowMs)}`
    fs.renameSync(wal, aside)
    const found = kind === 'empty' ? 'vide' : 'absente'
    log.error(`[db] ${DB_FILE} ${found} avec un journal : journal conservé sous ${path.basename(aside)}`)
  }
  removeFiles(dbPath, wal, `${dbPath}-shm`)
}
