/*
 * Starts a till on folders in various states through prepareDatabase and checks what it opens,
 * what it refuses and which files it leaves. Most tests build the state with plain or copied
 * files, then call start, which closes the database again so that the folder can be examined or
 * started once more. The number of rows in the table sold tells which database was opened and
 * whether its log was read. The fixture's clock stands still, so the names of files set aside are
 * known beforehand.
 */
import fs from 'node:fs'
import { expect, test } from 'vitest'
import { setKeyFileAside, writeKeyFile } from '../key/key-file'
import { noSecureStorage } from '../vault'
import { dbSaltOf, fileKind } from './files'
import { emptyFolder, storageOf, type TestPlace, writePlainDatabase } from './fixtures'
import { type DatabasePlace, prepareDatabase } from './prepare'

/**
 * Spelled out rather than taken from DB_FILE, so a changed name makes these tests fail.
 */
const DB = 'zoltpos-data.db'
const KEY = 'zoltpos-data.key'

/** Starts a till; answers what it found in the table of sales. */
function start(place: DatabasePlace) {
  const prepared = prepareDatabase(place)
  if (!prepared.ok) return prepared.failure
  const { db, info } = prepared
  // Null means that the table doesn't exist, as in a newly created database; 0 would be a table
  // without rows.
  const sold = db.prepare("SELECT count(*) FROM sqlite_master WHERE name = 'sold'").pluck().get()
    ? db.prepare('SELECT count(*) FROM sold').pluck().get()
    : null
  db.close()
  return { ...info, sold }
}

/** A till that has sold something into its encrypted database. */
function usedTill(changes: Partial<DatabasePlace> = {}) {
  const place = emptyFolder(changes)
  writePlainDatabase(place, DB)
  // This first start creates the key, converts the 3 plain rows and writes the tombstone, so a
  // later start has none of that left to do.
  start(place)
  return place
}

test('an empty folder gets a key, an encrypted database and a tombstone for old releases', () => {
  const place = emptyFolder()
  const prepared = prepareDatabase(place)
  if (!prepared.ok) throw new Error(prepared.failure.reason)
  // SQLite writes the first page of a new database only with a change, and fileKind calls a file
  // of 0 bytes empty.
  prepared.db.exec('CREATE TABLE t (a)')
  prepared.db.close()
  expect(prepared.info).toMatchObject({ encrypted: true, protection: 'strong', renamed: 'none' })
  expect(fileKind(place.file(DB))).toBe('encrypted')
  expect(fileKind(place.file('kelvo-os.db'))).toBe('tombstone')
  expect(fs.readFileSync(place.file(KEY), 'utf8')).not.toContain(prepared.info.key?.toString('hex'))
  expect(fs.statSync(place.file(KEY)).mode & 0o777).toBe(0o600)
  expect(place.log.lines).toEqual([`[db] clé de base créée (${prepared.info.keyId}, protection strong)`])
})

test('a plain database is encrypted, keeps its rows and its time, and leaves no plain copy', () => {
  const place = emptyFolder()
  writePlainDatabase(place, DB, 500)
  const before = new Date('2020-05-01T10:00:00Z')
  // Set after the rows are written, as writing them would change it again.
  fs.utimesSync(place.file(DB), before, before)
  expect(start(place)).toMatchObject({ encrypted: true, sold: 500, encryptionError: null })
  expect(fs.statSync(place.file(DB)).mtime).toEqual(before)
  // The full list: any sidecar, temporary file or plain copy left over would show up here.
  expect(fs.readdirSync(place.dir).sort()).toEqual(['backups', 'kelvo-os.db', DB, KEY])
  expect(place.log.lines.at(-1)).toBe(`[db] ${DB} chiffrée (1 tables, 500 lignes vérifiées)`)
})

test('a database under its old name comes forward with the sales that are still in its log', () => {
  const place = emptyFolder()
  writePlainDatabase(place, 'old')
  const busy = place.open(place.file('old'))
  busy.pragma('journal_mode = WAL')
  busy.exec('INSERT INTO sold (total) VALUES (9)')
  // Copied while the connection is open, because closing it would fold the log into the database
  // and delete it. The fourth row stands only in the log, so 3 + 1 = 4 proves that the log came
  // along.
  for (const suffix of ['', '-wal'])
    fs.copyFileSync(place.file(`old${suffix}`), place.file(`kelvo-os.db${suffix}`))
  busy.close()
  expect(start(place)).toMatchObject({ encrypted: true, renamed: 'renamed', sold: 4 })
  expect(fileKind(place.file('kelvo-os.db'))).toBe('tombstone')
  expect(start(place)).toMatchObject({ renamed: 'none', sold: 4 })
})

test('a rename that was interrupted after the log moved goes on with that log', () => {
  const place = emptyFolder()
  writePlainDatabase(place, 'old')
  const busy = place.open(place.file('old'))
  busy.pragma('journal_mode = WAL')
  busy.exec('INSERT INTO sold (total) VALUES (9)')
  // The state between the two renames: the database still has its old name, its log already the
  // new one.
  fs.copyFileSync(place.file('old'), place.file('kelvo-os.db'))
  fs.copyFileSync(place.file('old-wal'), place.file(`${DB}-wal`))
  busy.close()
  expect(start(place)).toMatchObject({ renamed: 'renamed', sold: 4 })
  expect(place.log.lines).toContain(`[db] kelvo-os.db renommée en ${DB} (reprise après interruption)`)
})

test('with both names the new one is used and the old one kept', () => {
  const place = emptyFolder()
  writePlainDatabase(place, DB, 5)
  // Different row counts, 5 and 2, show which of the two was opened.
  writePlainDatabase(place, 'kelvo-os.db', 2)
  expect(start(place)).toMatchObject({ renamed: 'kept-new', sold: 5 })
  expect(fileKind(place.file('kelvo-os.db.aside-2027-01-04T09-05-07-123Z'))).toBe('plain')
})

test('an empty file under the new name does not push the old database aside', () => {
  const place = emptyFolder()
  fs.writeFileSync(place.file(DB), '')
  writePlainDatabase(place, 'kelvo-os.db', 2)
  expect(start(place)).toMatchObject({ renamed: 'renamed', sold: 2 })
})

test('an empty database file is replaced; a log beside it is kept', () => {
  const place = emptyFolder()
  fs.writeFileSync(place.file(DB), '')
  // The content is no real log; its size above 0 is enough to have it kept.
  fs.writeFileSync(place.file(`${DB}-wal`), 'sales')
  expect(start(place)).toMatchObject({ encrypted: true, sold: null })
  expect(fs.readFileSync(place.file(`${DB}-wal.aside-2027-01-04T09-05-07-123Z`), 'utf8')).toBe('sales')
})

test('a database that was away for one start comes back with its last sales', () => {
  const place = usedTill()
  const file = place.file(DB)
  /** Sells once, then the power fails. */
  const sellAndFail = (minute: number) => {
    // Each start gets its own minute, so the logs set aside have different names and can be told
    // apart below.
    const prepared = prepareDatabase({ ...place, nowMs: place.nowMs + minute * 60_000 })
    if (!prepared.ok) throw new Error(prepared.failure.reason)
    const { db } = prepared
    db.pragma('journal_mode = WAL')
    db.exec('CREATE TABLE IF NOT EXISTS sold (total REAL); INSERT INTO sold (total) VALUES (9)')
    // Read before the close, which folds the log in and removes it. Writing both back restores
    // what a power cut would leave.
    const left = ['', '-wal'].map((suffix) => [file + suffix, fs.readFileSync(file + suffix)] as const)
    db.close()
    for (const [name, content] of left) fs.writeFileSync(name, content)
  }
  sellAndFail(0)
  fs.renameSync(file, place.file('away'))
  // The database is away, so this start sets its log aside under minute 1 and creates another
  // database with a log of its own.
  sellAndFail(1)
  fs.renameSync(place.file('away'), file)
  // The old file is back, but the log beside it is the other database's and must not be applied.
  // That leaves the 3 rows in the file itself; the fourth is in the log set aside at minute 1.
  expect(start({ ...place, nowMs: place.nowMs + 2 * 60_000 })).toMatchObject({ encrypted: true, sold: 3 })

  // With its own log back in place the check sums match, so it is read and the count is 3 + 1 = 4.
  fs.renameSync(`${file}-wal.aside-2027-01-04T09-06-07-123Z`, `${file}-wal`)
  expect(start(place)).toMatchObject({ encrypted: true, sold: 4 })
})

/**
 * Leaves a key file that can be read but doesn't fit the database. The right one is moved away
 * first.
 */
const otherKey = (place: TestPlace) => {
  setKeyFileAside(place.dir, place.nowMs)
  writeKeyFile(place.dir, Buffer.alloc(32, 7), place)
}

const unharmed = () => {}

// Each row holds a name, changes to the place for the second start only, damage done to the files
// before it, and the failure expected. In the last row 5000 times 'x' is neither a plain header
// nor a tombstone, so it counts as encrypted and fails as a wrong key.
test.each<[string, Partial<DatabasePlace>, (place: TestPlace) => void, object]>([
  [
    'on another machine',
    { storage: storageOf('till 2') },
    unharmed,
    { reason: 'key_unreadable', detail: 'unseal_failed' },
  ],
  [
    'without secure storage',
    { storage: noSecureStorage },
    unharmed,
    { reason: 'key_unreadable', detail: 'storage_unavailable' },
  ],
  [
    'with half a key file',
    {},
    (place) => fs.truncateSync(place.file(KEY), 40),
    { reason: 'key_unreadable', detail: 'corrupt', keyId: null },
  ],
  ['without its key file', {}, (place) => fs.rmSync(place.file(KEY)), { reason: 'key_missing', keyId: null }],
  ['with the key of another database', {}, otherKey, { reason: 'key_mismatch', detail: null }],
  [
    'with a file that is no database',
    {},
    (place) => fs.writeFileSync(place.file(DB), 'x'.repeat(5000)),
    { reason: 'key_mismatch' },
  ],
])('a till %s asks for its key and touches nothing', (_, changes, damage, failure) => {
  const place = usedTill()
  damage(place)
  // Compares names and sizes, not contents. A new key, a file set aside or a new database would
  // show.
  const files = () => fs.readdirSync(place.dir).map((name) => [name, fs.statSync(place.file(name)).size])
  const before = files()
  expect(start({ ...place, ...changes })).toMatchObject({ ...failure, dbSalt: dbSaltOf(place.file(DB)) })
  expect(files()).toEqual(before)
})

test('an unreadable key that locks nothing is set aside for a new one', () => {
  const place = emptyFolder()
  writePlainDatabase(place, DB)
  fs.writeFileSync(place.file(KEY), '{')
  expect(start(place)).toMatchObject({ encrypted: true, sold: 3 })
  expect(fs.readFileSync(place.file(`${KEY}.unreadable-2027-01-04T09-05-07-123Z`), 'utf8')).toBe('{')
})

test('an unreadable key that locks a backup is waited for', () => {
  const place = usedTill()
  // With the database gone from its place, the encrypted copy among the backups is the only thing
  // that still needs the key. A new key would lock it out, so the start fails; there is no file to
  // take a salt from.
  fs.renameSync(place.file(DB), place.file('backups/pre-reset-2026.db'))
  fs.writeFileSync(place.file(KEY), '{')
  expect(start(place)).toMatchObject({ reason: 'key_unreadable', dbSalt: null })
})

test('a damaged plain database stays in use, plain, and says why', () => {
  const place = emptyFolder()
  writePlainDatabase(place, DB, 2000)
  // In the last page of 4096 bytes this overwrites bytes 8 to 1095, just behind the page header,
  // where the positions of the rows are listed.
  const file = fs.readFileSync(place.file(DB))
  // The last page of the table: still readable in front of it.
  fs.writeFileSync(place.file(DB), file.fill(0xff, file.length - 4096 + 8, file.length - 3000))
  // Not through start, which would also count the rows across the damaged page.
  const found = prepareDatabase(place)
  expect(found).toMatchObject({
    ok: true,
    info: { encrypted: false, encryptionError: expect.stringMatching('integrity_check') },
  })
  expect(fileKind(place.file(DB))).toBe('plain')
})

test('encryption off: a plain database stays plain, and an existing key is still named', () => {
  const place = emptyFolder({ encrypt: false })
  writePlainDatabase(place, DB)
  expect(start(place)).toMatchObject({ encrypted: false, keyId: null, sold: 3 })
  // The first start created no key. With one written by hand, the second start names it but still
  // leaves the database plain.
  const { key_id } = writeKeyFile(place.dir, Buffer.alloc(32, 1), place)
  expect(start(place)).toMatchObject({ encrypted: false, keyId: key_id, sold: 3 })
})
