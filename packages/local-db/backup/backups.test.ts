/*
 * Runs backups against real files in temporary folders, from the rule that says when one is due to
 * the restore of a copy after a crash. Most tests open a till on its own folder, let a copy or the
 * backup loop run, and then judge by what lies on the disk: names, file kind, content and time.
 * The loop's tests use a hand clock, so intervals pass without waiting and the name of a new
 * backup is known beforehand. Disk space and idle time are passed in as functions for the same
 * reason.
 */
import fs from 'node:fs'
import path from 'node:path'
import { handClock } from '@zoltpos/runtime/clock'
import { expect, test } from 'vitest'
import { getDbInfo, initDatabase } from '../database'
import { openEncrypted } from '../file/connection'
import { fileKind } from '../file/files'
import { bundle, emptyFolder, type TestPlace, writePlainDatabase } from '../file/fixtures'
import { writeSetting } from '../settings'
import { openTestStore } from '../testing'
import { backupDatabase, backupDue, createBackupLoop, encryptOneOldBackup, exportPlainCopy } from './backups'

const HOUR = 3_600_000
const MINUTE = 60_000

// With an interval of 6 hours, a busy till at noon has to wait for twice that, 12 hours. Idle time
// counts from 300 seconds, night from hour 1 to 5, and a Z needs just 30 minutes.
test.each([
  // The till is idle, busy at noon, busy at night; after a Z.
  [29 * MINUTE, { afterZ: true }, false],
  [30 * MINUTE, { afterZ: true }, true],
  [5.9 * HOUR, { idleSec: 9999, hour: 3 }, false],
  [6 * HOUR, { idleSec: 300 }, true],
  [6 * HOUR, { idleSec: 299 }, false],
  [6 * HOUR, { hour: 5 }, true],
  [6 * HOUR, { hour: 0 }, false],
  [12 * HOUR, {}, true],
])('%i ms after the last backup, %o: due is %s', (age, moment, due) => {
  // None of these values makes a backup due early. A row's `moment` is spread after them and so
  // replaces what it names.
  const busy = { idleSec: null, hour: 12, afterZ: false }
  expect(backupDue({ now: age, lastAt: 0, intervalMs: 6 * HOUR, ...busy, ...moment })).toBe(due)
})

/**
 * Without `copyWorker` the copy is written in this thread through the open connection.
 */
function till(place: TestPlace, copyWorker?: string) {
  const db = initDatabase({ ...place, locale: 'it', copyWorker })
  db.write((tx) => tx.prepare("INSERT INTO rooms (id, name) VALUES ('r', 'Hall')").run())
  return db
}

const rooms = (place: TestPlace, file: string, key: Buffer | null) => {
  const copy = key ? openEncrypted(place.open, file, key) : place.open(file)
  const names = copy.prepare('SELECT name FROM rooms').pluck().all()
  copy.close()
  return names
}

test('a copy is made by another thread while the till goes on writing', async () => {
  const place = emptyFolder()
  const db = till(place, bundle('packages/local-db/backup-worker.ts'))
  const key = getDbInfo(db)?.key ?? null
  const [backup, plain] = [place.file('backups/copy.db'), place.file('export.db')]

  const copying = backupDatabase(db, backup)
  // The copy grows under a `.part` name, and the target appears by a rename at the end.
  expect(fs.existsSync(backup)).toBe(false)
  db.write((tx) => tx.prepare("UPDATE rooms SET name = 'Garden'").run())
  await copying
  expect(fileKind(backup)).toBe('encrypted')
  // The thread may start reading before or after the update, so either name is right and the count
  // alone is certain.
  expect(rooms(place, backup, key)).toHaveLength(1)

  await exportPlainCopy(db, plain)
  expect(fileKind(plain)).toBe('plain')
  expect(rooms(place, plain, null)).toEqual(['Garden'])

  // A failure in the thread comes back as a rejected promise, and writeCopy has cleared its
  // partial file by then.
  await expect(backupDatabase(db, place.file('no folder/copy.db'))).rejects.toThrow()
  expect(fs.readdirSync(place.dir).filter((name) => name.includes('.part'))).toEqual([])
  db.close()
})

test('a copy that anybody can read holds no secret', async () => {
  const place = emptyFolder()
  const db = till(place)
  db.write((tx) => {
    for (const key of ['pos_token', 'peer.secret', 'fdm.client_key']) writeSetting(tx, key, 'hidden')
    tx.prepare("INSERT INTO staff (id, name, pin_hash, role) VALUES ('ada', 'Ada', 'hidden', 'admin')").run()
    tx.prepare("INSERT INTO phone_devices (id, token) VALUES ('phone', 'hidden')").run()
  })
  await exportPlainCopy(db, place.file('export.db'))
  // Latin-1 maps each byte to one character, so the raw file can be searched, free space included.
  // Finding 'Ada' proves that the text is readable and that 'hidden' is not merely encrypted.
  const copy = fs.readFileSync(place.file('export.db'), 'latin1')
  expect([copy.includes('Ada'), copy.includes('hidden')]).toEqual([true, false])
  db.close()
})

test('the 30 newest backups stay, whatever release wrote them; safety copies stay for good', async () => {
  const place = emptyFolder()
  const db = till(place)
  const day = (number: number) => `2026-12-${String(number).padStart(2, '0')}T03-00-00-000Z.db`
  const old = Array.from({ length: 30 }, (_, at) => `${at % 2 ? 'kelvo-os' : 'zoltpos-data'}-${day(at + 1)}`)
  const others = ['pre-reset-2020-01-01T00-00-00-000Z.db', 'notes.txt', 'zoltpos-data-2026-11-30.db.part']
  const cutShort = ['zoltpos-data-2026-11-30.db.part-journal', 'pre-reset-2026-11-30.db.part']
  // Empty files have size 0, so makeRoom deletes none of them and the count of 30 alone decides.
  for (const name of [...old, ...others, ...cutShort]) fs.writeFileSync(path.join(place.backupsDir, name), '')

  const backups = createBackupLoop(
    { ...place, db, clock: handClock() },
    { dir: place.backupsDir, idleSeconds: () => null },
  )
  expect(await backups.runBackup()).toBe(true)
  const left = fs.readdirSync(place.backupsDir)
  // 29 old backups and the new one make 30; the safety copy and `notes.txt` make 32. The three
  // unfinished files are gone, whichever kind of copy they belonged to.
  expect(left).toHaveLength(32)
  expect(left).toContain('zoltpos-data-2027-01-04T09-00-00-000Z.db')
  expect(left).not.toContain(old[0])
  expect(left).not.toContain(others[2])
  db.close()
})

test('backups that a clock has dated ahead go first, and the one just written stays', async () => {
  const place = emptyFolder()
  const db = till(place)
  // Every second year from 2000 to 2058, while the hand clock stands in January 2027.
  const names = Array.from({ length: 30 }, (_, at) => `zoltpos-data-${2000 + at * 2}-01-01T00-00-00-000Z.db`)
  for (const name of names) fs.writeFileSync(path.join(place.backupsDir, name), '')
  const backups = createBackupLoop(
    { ...place, db, clock: handClock() },
    { dir: place.backupsDir, idleSeconds: () => 600 },
  )
  await backups.check()
  const left = fs.readdirSync(place.backupsDir)
  expect(left).toContain('zoltpos-data-2027-01-04T09-00-00-000Z.db')
  // Sorted, the new backup comes first, then 2026 down to 2000, then the ones dated ahead from
  // 2058 down to 2028. That makes 31, and the last one goes.
  expect(names.filter((name) => !left.includes(name))).toEqual(['zoltpos-data-2028-01-01T00-00-00-000Z.db'])
  db.close()
})

// Each file has 100 bytes and the aim is twice the newest, 200. With 120 free, deleting the first
// gives 220; with 0 free, it takes two, and the newest stays.
test.each([
  ['what fits', 250, []],
  ['a disk that lacks room', 120, [1]],
  ['a disk that is full', 0, [1, 2]],
])('before a copy the oldest ones leave room for it: %s', async (_, free, gone) => {
  const { backupsDir: dir, log } = emptyFolder()
  const names = [1, 2, 3].map((day) => `zoltpos-data-2027-01-0${day}T00-00-00-000Z.db`)
  for (const name of names) fs.writeFileSync(path.join(dir, name), Buffer.alloc(100))
  const place = { dir, idleSeconds: () => null, freeBytes: () => free }
  await createBackupLoop({ db: openTestStore(), clock: handClock(), log }, place).runBackup()
  const left = fs.readdirSync(dir)
  expect(names.filter((name) => !left.includes(name))).toEqual(gone.map((day) => names[day - 1]))
  // The message has one comma of its own and one between names, so one deleted file gives 2 parts
  // and two give 3.
  expect(log.lines.map((line) => line.split(',').length)).toEqual(gone.length > 0 ? [1 + gone.length] : [])
})

// What parses to 0 or to no number falls back to 6; a negative number is raised to 1.
test.each([
  ['6', 6],
  ['abc', 6],
  ['0', 6],
  ['-3', 1],
  ['2', 2],
])(
  'with the interval "%s" an idle till is copied every %i hours, and once after a Z',
  async (setting, hours) => {
    const { backupsDir: dir, log } = emptyFolder()
    const [db, clock] = [openTestStore(), handClock()]
    // Must come before createBackupLoop, which reads the interval once.
    db.write((tx) => writeSetting(tx, 'backup_interval_hours', setting))
    const backups = createBackupLoop({ db, clock, log }, { dir, idleSeconds: () => 600 })
    const count = () => fs.readdirSync(dir).length

    // The first check sets `running` before it gives up control, so the second returns at once.
    await Promise.all([backups.check(), backups.check()])
    expect(count()).toBe(1)
    await clock.advance(hours * HOUR - 1)
    await backups.check()
    expect(count()).toBe(1)
    await clock.advance(1)
    await backups.check()
    expect(count()).toBe(2)

    // Shorter than every interval here, so it is the Z that makes this backup due. The check
    // itself follows 5 seconds after the call.
    await clock.advance(30 * MINUTE)
    backups.afterZ()
    await clock.advance(5000)
    expect(count()).toBe(3)
  },
)

test('a backup that fails is logged and tried again at the next check', async () => {
  const { dir, log } = emptyFolder()
  const missing = path.join(dir, 'later')
  const backups = createBackupLoop(
    { db: openTestStore(), clock: handClock(), log },
    { dir: missing, idleSeconds: () => 600 },
  )
  await backups.check()
  expect(log.lines[0]).toMatch(/^\[backup\] failed:/)
  fs.mkdirSync(missing)
  // The clock has not moved: a failed backup leaves `lastAt` as it was, so the next one is due at
  // once.
  await backups.check()
  expect(fs.readdirSync(missing)).toHaveLength(1)
})

// The time matters because the loop takes the newest backup's file time as the moment of the last
// backup.
test('old plain backups are encrypted one by one and keep their time', async () => {
  const place = emptyFolder()
  const db = till(place)
  const names = ['backups/kelvo-os-2020.db', 'backups/pre-reset-2021.db']
  const time = new Date('2020-01-01T00:00:00Z')
  for (const name of names) {
    writePlainDatabase(place, name)
    fs.utimesSync(place.file(name), time, time)
  }
  // It starts like a plain SQLite database but has no content, so it can't be encrypted; the third
  // call therefore answers false.
  fs.writeFileSync(place.file('backups/zoltpos-data-broken.db'), 'SQLite format 3\0 and no more')
  expect([
    await encryptOneOldBackup(db),
    await encryptOneOldBackup(db),
    await encryptOneOldBackup(db),
  ]).toEqual([true, true, false])
  expect(names.map((name) => [fileKind(place.file(name)), fs.statSync(place.file(name)).mtime])).toEqual([
    ['encrypted', time],
    ['encrypted', time],
  ])
  expect(place.log.lines.at(-1)).toMatch('zoltpos-data-broken.db : chiffrement impossible')
  db.close()
})

test.each([true, false])(
  'a backup put in place of the database of a crashed till is what opens; encrypted: %s',
  async (encrypt) => {
    const place = emptyFolder({ encrypt })
    const [database, wal] = [place.file('zoltpos-data.db'), place.file('zoltpos-data.db-wal')]
    const db = till(place)
    await backupDatabase(db, place.file('backups/copy.db'))
    // Empties the write-ahead log, so that it then holds just the change to 'Garden', made after
    // the backup.
    db.checkpoint('truncate')
    db.write((tx) => tx.prepare("UPDATE rooms SET name = 'Garden'").run())
    // Read before the close, since SQLite deletes the log when the last connection closes.
    const leftBehind = fs.readFileSync(wal)
    db.close()
    fs.copyFileSync(place.file('backups/copy.db'), database)
    fs.writeFileSync(wal, leftBehind)

    const restored = initDatabase({ ...place, locale: 'it' })
    expect(restored.prepare('SELECT name FROM rooms').all()).toEqual([{ name: 'Hall' }])
    restored.close()
    const kept = fs.readdirSync(place.dir).filter((name) => name.includes('-wal.aside-'))
    // The old log must not be replayed over the restored file, yet its bytes are kept under
    // another name.
    expect(kept.map((name) => fs.readFileSync(place.file(name)).equals(leftBehind))).toEqual([true])
  },
)
