import { createDecipheriv, createHmac, pbkdf2Sync } from 'node:crypto'
import fs from 'node:fs'
import path from 'node:path'
import type { Log } from '@zoltpos/runtime/log'
import { fileKind, fileStamp, removeFiles, sizeOf } from './files'

/**
 * After a crash somebody puts a backup, or a database that was away, in place of this one. The log that the old one left
 * beside it would be written over the file and destroy it, so that is kept under another name.
 */
export function setForeignLogAside(file: string, key: Buffer | null, log: Log, nowMs: number) {
  const wal = `${file}-wal`
  if (sizeOf(wal) === 0 || !isForeign(wal, file, key)) return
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
const SALT = 16
const CHECK_SUM = 64
/** Where the log's first page and its number stand. */
const IN_LOG = { number: 32, page: 56 }

function isForeign(wal: string, file: string, key: Buffer | null): boolean {
  const kind = fileKind(file)
  const page = kind === 'plain' || (kind === 'encrypted' && key) ? readStart(file, PAGE) : null
  if (!page) return false
  if (kind === 'plain') return isCopy(page.subarray(16, 32))
  return isCopy(decryptedHeader(page, key!)) || isOfAnother(wal, page, key!)
}

/** A till's database says in its header that it keeps a log, from before the first one is written; a copy doesn't. */
function isCopy(header: Buffer): boolean {
  const [writes, reads, fractions] = [header[2], header[3], header.subarray(5, 8).toString('hex')]
  // The same in every database; anything else was not read rightly.
  return fractions === '402020' && writes === 1 && reads === 1
}

function decryptedHeader(page: Buffer, key: Buffer) {
  const start = page.subarray(PAGE - RESERVED, PAGE - RESERVED + 16)
  return createDecipheriv('aes-256-cbc', key, start).setAutoPadding(false).update(page.subarray(16, 32))
}

/** Every page, in the log too, carries a check sum that only its own database's salt gives. */
function isOfAnother(wal: string, firstPage: Buffer, key: Buffer): boolean {
  const logged = readStart(wal, IN_LOG.page + PAGE)
  if (!logged) return false
  const salt = firstPage.subarray(0, SALT)
  const sumKey = pbkdf2Sync(key, Buffer.from(salt.map((byte) => byte ^ 0x3a)), 2, 32, 'sha512')
  const number = logged.readUInt32BE(IN_LOG.number)
  return hasSum(firstPage, 1, sumKey) && !hasSum(logged.subarray(IN_LOG.page), number, sumKey)
}

function hasSum(page: Buffer, number: number, sumKey: Buffer): boolean {
  const place = Buffer.alloc(4)
  place.writeUInt32LE(number)
  // The first page begins with the salt itself.
  const summed = page.subarray(number === 1 ? SALT : 0, -CHECK_SUM)
  const sum = createHmac('sha512', sumKey).update(summed).update(place).digest()
  return sum.equals(page.subarray(-CHECK_SUM))
}

function readStart(file: string, length: number): Buffer | null {
  const bytes = Buffer.alloc(length)
  const handle = fs.openSync(file, 'r')
  try {
    return fs.readSync(handle, bytes, 0, length, 0) === length ? bytes : null
  } finally {
    fs.closeSync(handle)
  }
}
