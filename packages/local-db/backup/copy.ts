import fs from 'node:fs'
import path from 'node:path'
import { type Connection, type Opener, openEncrypted } from '../file/connection'
import { fileKind, fsyncDir, fsyncFile, removeFiles } from '../file/files'
import { isSecretSetting } from '../settings'

export interface Copy {
  target: string
  /** Decrypted and without secrets, for those who may read it without the till. */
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
    if (plain) makeReadable(part, key, open)
    fsyncFile(part)
    fs.renameSync(part, target)
    fsyncDir(path.dirname(target))
  } catch (error) {
    clear()
    throw error
  }
}

function makeReadable(part: string, key: Buffer | null, open: Opener) {
  const isEncrypted = fileKind(part) === 'encrypted'
  if (isEncrypted && !key) throw new Error('db_key_unavailable')
  const connection = isEncrypted
    ? openEncrypted(open, part, key!, { fileMustExist: true })
    : open(part, { fileMustExist: true })
  try {
    connection.pragma('journal_mode = DELETE')
    forgetSecrets(connection)
    if (isEncrypted) connection.rekey(Buffer.alloc(0))
  } finally {
    connection.close()
  }
  if (fileKind(part) !== 'plain') throw new Error('export_not_plain')
}

/** Whoever has the copy sees what the till did, and can neither speak nor sign in in its place. */
function forgetSecrets(copy: Connection) {
  // Otherwise they stay readable in the file's free space.
  copy.pragma('secure_delete = ON')
  const settings = copy.prepare<[], { key: string; value: string | null }>('SELECT key, value FROM settings')
  const forget = copy.prepare('DELETE FROM settings WHERE key = ?')
  for (const { key, value } of settings.all()) if (isSecretSetting(key, value)) forget.run(key)
  copy.exec("UPDATE staff SET pin_hash = ''; UPDATE phone_devices SET token = id, pair_code = NULL")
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
