import { createDecipheriv } from 'node:crypto'
import fs from 'node:fs'
import path from 'node:path'
import type { Log } from '@zoltpos/runtime/log'
import { fileKind, fileStamp, removeFiles, sizeOf } from './files'

/**
 * After a crash somebody puts a backup in place of the database. The log that the old one left beside it would be
 * written over the backup and destroy it, so that is kept under another name.
 */
export function setForeignLogAside(file: string, key: Buffer | null, log: Log, nowMs: number) {
  const wal = `${file}-wal`
  if (sizeOf(wal) === 0 || !isCopy(file, key)) return
  const aside = `${wal}.aside-${fileStamp(nowMs)}`
  fs.renameSync(wal, aside)
  removeFiles(`${file}-shm`)
  log.warn(
    `[db] ${path.basename(file)} remplacée par une copie : journal de l'ancienne base conservé sous ${path.basename(aside)}`,
  )
}

const PAGE = 4096
/** At the end of an encrypted page: its start value and its check sum. */
const RESERVED = 80

/** A till's database says in its header that it keeps a log, from before the first one is written; a copy doesn't. */
function isCopy(file: string, key: Buffer | null): boolean {
  const page = Buffer.alloc(PAGE)
  const kind = fileKind(file)
  if (kind !== 'plain' && !(kind === 'encrypted' && key)) return false
  const handle = fs.openSync(file, 'r')
  try {
    if (fs.readSync(handle, page, 0, PAGE, 0) < PAGE) return false
  } finally {
    fs.closeSync(handle)
  }
  const header = kind === 'plain' ? page.subarray(16, 32) : decryptedHeader(page, key!)
  const [writes, reads, fractions] = [header[2], header[3], header.subarray(5, 8).toString('hex')]
  // The same in every database; anything else was not read rightly.
  return fractions === '402020' && writes === 1 && reads === 1
}

function decryptedHeader(page: Buffer, key: Buffer) {
  const start = page.subarray(PAGE - RESERVED, PAGE - RESERVED + 16)
  return createDecipheriv('aes-256-cbc', key, start).setAutoPadding(false).update(page.subarray(16, 32))
}
