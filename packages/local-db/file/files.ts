import fs from 'node:fs'
import path from 'node:path'

export const DB_FILE = 'zoltpos-data.db'
export const SIDECARS = ['-wal', '-shm'] as const

type FileKind = 'absent' | 'empty' | 'plain' | 'tombstone' | 'encrypted'

const SQLITE_HEADER = Buffer.from('SQLite format 3\0', 'latin1')
export const TOMBSTONE_MARK = 'ZOLTPOS-DB-MOVED'

/** Told from the first bytes: an encrypted database has no header of its own. */
export function fileKind(file: string): FileKind {
  const head = readHead(file)
  if (!head) return 'absent'
  if (head.length === 0) return 'empty'
  if (head.subarray(0, 16).equals(SQLITE_HEADER)) return 'plain'
  return head.toString('latin1').startsWith(TOMBSTONE_MARK) ? 'tombstone' : 'encrypted'
}

/** The salt names an encrypted database to the cloud, which keeps its key. */
export function dbSaltOf(file: string): string | null {
  return fileKind(file) === 'encrypted' ? (readHead(file)?.subarray(0, 16).toString('hex') ?? null) : null
}

function readHead(file: string): Buffer | null {
  let handle: number
  try {
    handle = fs.openSync(file, 'r')
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return null
    throw error
  }
  try {
    const head = Buffer.alloc(32)
    return head.subarray(0, fs.readSync(handle, head, 0, head.length, 0))
  } finally {
    fs.closeSync(handle)
  }
}

/** The time as file names carry it; sorts as text. */
export const fileStamp = (ms: number) => new Date(ms).toISOString().replace(/[:.]/g, '-')

export const sizeOf = (file: string) => fs.statSync(file, { throwIfNoEntry: false })?.size ?? 0

export function removeFiles(...files: string[]) {
  for (const file of files) ignoreFailure(() => fs.rmSync(file, { force: true }))
}

export const fsyncFile = (file: string) => flush(file, 'r+')
/** A rename is only safe from a power cut once its directory is on the disk. */
export const fsyncDir = (dir: string) => flush(dir, 'r')

function flush(file: string, flags: string) {
  ignoreFailure(() => {
    const handle = fs.openSync(file, flags)
    try {
      fs.fsyncSync(handle)
    } finally {
      fs.closeSync(handle)
    }
  })
}

/** Overwrites before deleting, so the plain data can't be read back from the free space. */
export function shredFile(file: string) {
  ignoreFailure(() => {
    const zeros = Buffer.alloc(1024 * 1024)
    const handle = fs.openSync(file, 'r+')
    try {
      const size = fs.fstatSync(handle).size
      for (let at = 0; at < size; at += zeros.length)
        fs.writeSync(handle, zeros, 0, Math.min(zeros.length, size - at), at)
      fs.fsyncSync(handle)
    } finally {
      fs.closeSync(handle)
    }
  })
  removeFiles(file, `${file}-wal`, `${file}-shm`, `${file}-journal`)
}

/** Sidecars first: a database without its log would look complete and lack the last sales. */
export function moveWithSidecars(from: string, to: string) {
  for (const suffix of SIDECARS) if (fs.existsSync(from + suffix)) fs.renameSync(from + suffix, to + suffix)
  fs.renameSync(from, to)
}

/** Written whole or not at all, also when the power fails meanwhile. */
export function writeFileSafely(file: string, text: string) {
  const temporary = `${file}.tmp`
  removeFiles(temporary)
  const handle = fs.openSync(temporary, 'w', 0o600)
  try {
    fs.writeFileSync(handle, text)
    fs.fsyncSync(handle)
  } finally {
    fs.closeSync(handle)
  }
  fs.renameSync(temporary, file)
  fsyncDir(path.dirname(file))
}

function ignoreFailure(step: () => void) {
  try {
    step()
  } catch {}
}
