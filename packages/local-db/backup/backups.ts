import fs from 'node:fs'
import path from 'node:path'
import { ageMs } from '@zoltpos/pos-core/age'
import type { Clock } from '@zoltpos/runtime/clock'
import type { Log } from '@zoltpos/runtime/log'
import { inTurn } from '@zoltpos/runtime/memory'
import { type DatabaseHost, getDbRuntime } from '../database'
import { databaseOpener } from '../file/connection'
import { removeFiles, sizeOf } from '../file/files'
import { readSetting } from '../settings'
import type { Store } from '../store'
import { writeCopy } from './copy'
import { type CopyJob, runInThread, runJob } from './jobs'
import {
  backupFileName,
  isLocalBackupName,
  isSafetyCopyName,
  listFolder,
  sortBackupsNewestFirst,
} from './names'

const KEPT = 30
const HOUR_MS = 3_600_000

/** A consistent copy of the open database, encrypted like it. The till goes on selling meanwhile. */
export const backupDatabase = (db: Store, target: string) =>
  copyInTurn(db, () => copyDatabase(db, target, false))

/** A copy that opens without a key, and tells none. */
export const exportPlainCopy = (db: Store, target: string) =>
  copyInTurn(db, () => copyDatabase(db, target, true))

/** Encrypts one old backup and answers whether there was one. */
export function encryptOneOldBackup(db: Store): Promise<boolean> {
  const runtime = getDbRuntime(db)
  if (!runtime?.info.key) return Promise.resolve(false)
  const { info, host } = runtime
  const job = { kind: 'encrypt-backups', dir: host.backupsDir, limit: 1, key: info.key } as const
  return copyInTurn(db, async () => (await runOutside(host, job)) > 0)
}

/** One copy after the other, so none deletes or renames the file that another works on. */
const copyInTurn = <T>(db: Store, copy: () => Promise<T>) => inTurn({ db }, 'copy of the database', copy)

async function copyDatabase(db: Store, target: string, plain: boolean) {
  const runtime = getDbRuntime(db)
  const key = runtime?.info.key ?? null
  if (runtime?.host.copyWorker)
    await runOutside(runtime.host, { kind: 'copy', dbPath: runtime.info.dbPath, target, plain, key })
  else writeCopy(db.vacuumInto, { target, plain, key }, databaseOpener(runtime?.host.nativeDir))
}

async function runOutside({ copyWorker, nativeDir, log }: DatabaseHost, job: CopyJob) {
  return copyWorker ? runInThread(copyWorker, { ...job, nativeDir }, log) : runJob({ ...job, nativeDir }, log)
}

interface BackupRule {
  now: number
  lastAt: number
  intervalMs: number
  /** Null where the system doesn't tell. */
  idleSec: number | null
  hour: number
  afterZ: boolean
}

/** A quiet till is copied as soon as the interval has passed, a busy one at night, and none too late. */
export function backupDue({ now, lastAt, intervalMs, idleSec, hour, afterZ }: BackupRule): boolean {
  const age = ageMs(lastAt, now)
  if (afterZ) return age >= HOUR_MS / 2
  if (age < intervalMs) return false
  return age >= 2 * intervalMs || (idleSec !== null && idleSec >= 300) || (hour >= 1 && hour <= 5)
}

export interface BackupLoop {
  /** The loop's step: first after 2 min, then every 10 min. */
  check(): Promise<void>
  /** After a Z closure that somebody made. */
  afterZ(): void
  /** One backup now; answers whether it was written. */
  runBackup(): Promise<boolean>
}

interface BackupPlace {
  dir: string
  idleSeconds: () => number | null
  /** What the disk still takes. */
  freeBytes?: (dir: string) => number
}

export function createBackupLoop(
  { db, clock, log }: { db: Store; clock: Clock; log: Log },
  { dir, idleSeconds, freeBytes = freeOnDisk }: BackupPlace,
): BackupLoop {
  const hours = Number.parseInt(readSetting(db, 'backup_interval_hours') ?? '6', 10) || 6
  const intervalMs = Math.max(1, hours) * HOUR_MS
  let lastAt = newestBackupTime(dir, clock.now())
  let running: Promise<boolean> | null = null

  function runBackup() {
    running ??= copyInTurn(db, () => {
      makeRoom(dir, clock.now(), freeBytes, log)
      return writeBackup(db, dir, clock.now(), log)
    }).finally(() => {
      running = null
    })
    return running
  }

  async function check(afterZ: boolean) {
    if (running) return
    try {
      db.checkpoint('passive')
    } catch {}
    const now = clock.now()
    const hour = new Date(now).getHours()
    if (!backupDue({ now, lastAt, intervalMs, idleSec: idleSeconds(), hour, afterZ })) return
    if (await runBackup()) lastAt = clock.now()
  }

  return {
    check: () => check(false),
    afterZ: () =>
      void clock.after(5000, () => check(true).catch((error) => log.error('[backup] failed:', error))),
    runBackup,
  }
}

async function writeBackup(db: Store, dir: string, nowMs: number, log: Log) {
  try {
    // Left by a process that was ended while it copied; nobody else would ever delete them.
    const unfinished = listFolder(dir).filter((name) => {
      const copy = /^(.+)\.part(-journal)?$/.exec(name)?.[1]
      return copy && (isLocalBackupName(copy) || isSafetyCopyName(copy))
    })
    removeFiles(...unfinished.map((name) => path.join(dir, name)))
    await copyDatabase(db, path.join(dir, backupFileName(nowMs)), false)
    const old = sortBackupsNewestFirst(fs.readdirSync(dir), nowMs).slice(KEPT)
    removeFiles(...old.map((name) => path.join(dir, name)))
    return true
  } catch (error) {
    log.error('[backup] failed:', error)
    return false
  }
}

/**
 * The next copy is about as large as the last, and the till has to write beside it: its sales need the disk, too. The last
 * copy stays in any case, and all stay where deleting them would make no room.
 */
function makeRoom(dir: string, now: number, freeBytes: (dir: string) => number, log: Log) {
  const [newest, ...older] = sortBackupsNewestFirst(listFolder(dir), now).map((name) => path.join(dir, name))
  if (!newest) return
  const size = sizeOf(newest)
  let free = freeBytes(dir)
  const oldest: string[] = []
  while (free < 2 * size && older.length > 0) {
    const file = older.pop()!
    free += sizeOf(file)
    oldest.push(file)
  }
  if (oldest.length === 0 || free < size) return
  removeFiles(...oldest)
  log.warn('[backup] the disk is nearly full, deleted:', oldest.map((file) => path.basename(file)).join(', '))
}

function freeOnDisk(dir: string): number {
  try {
    const { bavail, bsize } = fs.statfsSync(dir)
    return bavail * bsize
  } catch {
    return Number.POSITIVE_INFINITY
  }
}

function newestBackupTime(dir: string, now: number) {
  const [newest] = sortBackupsNewestFirst(listFolder(dir), now)
  return newest ? (fs.statSync(path.join(dir, newest), { throwIfNoEntry: false })?.mtimeMs ?? 0) : 0
}
