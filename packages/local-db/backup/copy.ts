import fs from 'node:fs'
import path from 'node:path'
import { type Opener, openEncrypted } from '../file/connection'
import { fileKind, fsyncDir, fsyncFile, removeFiles } from '../file/files'

export interface Copy {
  target: string
  /** A decrypted copy, for those who may read it without the till. */
  plain: boolean
  key: Buffer | null
}

/** The target appears complete or not at all. `vacuumInto` writes a consistent copy of the database. */
export function writeCopy(vacuumInto: (part: string) => void, { target, plain, key }: Copy, open: Opener) {
  const part = `${target}.part`
  const clear = () => removeFiles(part, `${part}-journal`)
  clear()
  try {
    vacuumInto(part)
    if (plain) decryptInPlace(part, key, open)
    fsyncFile(part)
    fs.renameSync(part, target)
    fsyncDir(path.dirname(target))
  } catch (error) {
    clear()
    throw error
  }
}

function decryptInPlace(part: string, key: Buffer | null, open: Opener) {
  if (fileKind(part) === 'encrypted') {
    if (!key) throw new Error('db_key_unavailable')
    const connection = openEncrypted(open, part, key, { fileMustExist: true })
    try {
      connection.pragma('journal_mode = DELETE')
      connection.rekey(Buffer.alloc(0))
    } finally {
      connection.close()
    }
  }
  if (fileKind(part) !== 'plain') throw new Error('export_not_plain')
}

/** For a thread that has no connection yet. */
export function vacuumFrom(open: Opener, dbPath: string, key: Buffer | null) {
  return (part: string) => {
    const connection = key
      ? openEncrypted(open, dbPath, key, { fileMustExist: true })
      : open(dbPath, { fileMustExist: true })
    try {
      connection.prepare('VACUUM INTO ?').run(part)
    } finally {
      connection.close()
    }
  }
}
