/*
 * Turns a plain database into an encrypted one by way of a copy beside it, which is verified
 * before two renames put it in place. The plain file is shredded last. After an interruption,
 * `resumeEncryption` tells from the names that are present how far it came, and either completes
 * the swap or puts the plain file back.
 */
import fs from 'node:fs'
import path from 'node:path'
import type { Log } from '@zoltpos/runtime/log'
import {
  checkIntegrity,
  countObjects,
  isNotADb,
  keyText,
  type Opener,
  openEncrypted,
  tableCounts,
  useCipher,
} from './connection'
import { fileKind, fsyncDir, fsyncFile, removeFiles, shredFile, sizeOf } from './files'

// The plain database stays on the disk, under one name or the other, until the encrypted one was read back.
const copyOf = (file: string) => `${file}.encrypting`
const safetyOf = (file: string) => `${file}.plain-safety`

const removeCopy = (file: string) => {
  const copy = copyOf(file)
  removeFiles(copy, `${copy}-journal`, `${copy}-wal`, `${copy}-shm`)
}

export function encryptPlainDatabase(open: Opener, file: string, key: Buffer, log: Log) {
  const copy = copyOf(file)
  removeCopy(file)
  const counts = checkPlain(open, file)
  // Only the main file is copied, so rows still in the log would be missing from the copy.
  if (sizeOf(`${file}-wal`) > 0) throw new Error('wal_not_checkpointed')

  const { atime, mtime } = fs.statSync(file)
  fs.copyFileSync(file, copy)
  encryptInPlace(open, copy, key)
  verifyEncryptedCopy(open, copy, key, counts)
  // The content has to be on the disk before the renames make this copy the database.
  fsyncFile(copy)

  // Until the second rename there is no file under the real name. That gap is what
  // `resumeEncryption` recognizes.
  fs.renameSync(file, safetyOf(file))
  // A log of the plain database must not lie beside the encrypted one.
  removeFiles(`${file}-wal`, `${file}-shm`)
  fs.renameSync(copy, file)
  fsyncDir(path.dirname(file))
  try {
    // The age of a backup is the time of its file.
    fs.utimesSync(file, atime, mtime)
  } catch {}
  shredFile(safetyOf(file))

  const tables = Object.keys(counts).length
  const rows = Object.values(counts).reduce((sum, count) => sum + count, 0)
  log.info(`[db] ${path.basename(file)} chiffrée (${tables} tables, ${rows} lignes vérifiées)`)
  return { tables, rows }
}

function checkPlain(open: Opener, file: string) {
  const connection = open(file, { fileMustExist: true })
  try {
    connection.pragma('wal_checkpoint(TRUNCATE)')
    checkIntegrity(connection)
    return tableCounts(connection)
  } finally {
    connection.close()
  }
}

function encryptInPlace(open: Opener, copy: string, key: Buffer) {
  const connection = open(copy, { fileMustExist: true })
  try {
    // The copy inherits the journal mode from its header, and a database in WAL mode can't be
    // rekeyed.
    connection.pragma('journal_mode = DELETE')
    useCipher(connection)
    connection.rekey(keyText(key))
  } finally {
    connection.close()
  }
}

export function verifyEncryptedCopy(
  open: Opener,
  copy: string,
  key: Buffer,
  counts: Record<string, number> | null,
) {
  if (fileKind(copy) !== 'encrypted') throw new Error('copy_not_encrypted')

  const keyed = openEncrypted(open, copy, key, { fileMustExist: true })
  try {
    checkIntegrity(keyed)
    // Both sides list their tables by name, so equal counts give equal text; `{"sold":3}` against
    // `{"sold":4}` is refused.
    if (counts && JSON.stringify(tableCounts(keyed)) !== JSON.stringify(counts))
      throw new Error('row_counts_differ')
  } finally {
    keyed.close()
  }

  // Opened once more without a key, where failure is the good result. Only the error for a file
  // that is no database counts; a successful read falls through to the last throw.
  const keyless = open(copy, { fileMustExist: true })
  try {
    countObjects(keyless)
  } catch (error) {
    if (isNotADb(error)) return
    throw error
  } finally {
    keyless.close()
  }
  throw new Error('copy_readable_without_key')
}

/** Finishes or undoes a conversion that was interrupted, whatever the moment. */
export function resumeEncryption(open: Opener, file: string, key: Buffer | null, log: Log) {
  const safety = safetyOf(file)
  if (['absent', 'empty'].includes(fileKind(file)) && fs.existsSync(safety)) {
    // The row counts were lost with the interrupted run, so this check does without them.
    if (key && isGoodCopy(open, copyOf(file), key)) {
      fs.renameSync(copyOf(file), file)
      log.info(`[db] chiffrement de ${path.basename(file)} terminé après interruption`)
    } else {
      fs.renameSync(safety, file)
      log.warn(`[db] chiffrement de ${path.basename(file)} interrompu : base en clair remise en place`)
    }
    fsyncDir(path.dirname(file))
  }
  // The plain file goes only after the encrypted one has opened with this very key.
  if (key && fs.existsSync(safety) && fileKind(file) === 'encrypted' && opens(open, file, key))
    shredFile(safety)
  // By now a copy is superfluous or damaged, but while the database is absent it is kept.
  if (fileKind(file) !== 'absent') removeCopy(file)
}

function isGoodCopy(open: Opener, copy: string, key: Buffer) {
  if (!fs.existsSync(copy)) return false
  try {
    verifyEncryptedCopy(open, copy, key, null)
    return true
  } catch {
    return false
  }
}

/**
 * Any error gives false, even one that has nothing to do with the key, and the plain file then
 * stays.
 */
export function opens(open: Opener, file: string, key: Buffer) {
  try {
    openEncrypted(open, file, key, { fileMustExist: true }).close()
    return true
  } catch {
    return false
  }
}
