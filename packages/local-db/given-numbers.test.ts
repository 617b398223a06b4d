/*
 * Plays through what happens to the last given numbers when the database file, or the numbers file
 * beside it, is not the one the till left behind. `give` sets counters, fiscal settings and chain
 * state in one write, `given` reads them back, and `upTo` is the answer expected for one number.
 * Most tests write, close, swap or damage one of the two files and open again, since carrying on
 * happens while opening. Closing matters: it writes the pending numbers at once instead of after
 * the timer.
 */
import fs from 'node:fs'
import { expect, test, vi } from 'vitest'
import { backupDatabase } from './backup/backups'
import { initDatabase } from './database'
import { emptyFolder, type TestPlace } from './file/fixtures'
import { bringOver } from './schema/until-1.3/bring-over'
import { writeSetting } from './settings'
import type { Store } from './store'

const open = (place: TestPlace) => initDatabase({ ...place, locale: 'it' })

/** So many receipts, invoices and signed events have left the till. */
const give = (db: Store, last: number, chain = 'own') =>
  db.write((tx) => {
    // REPLACE lets a later call lower a number as well as raise it, which going from 12 back to 10
    // needs.
    for (const table of ['receipt_counters', 'invoice_counters'])
      tx.prepare(`INSERT OR REPLACE INTO ${table} (year, counter) VALUES (2027, ?)`).run(last)
    for (const key of ['fdm.event_counter', 'fdm.report_counter']) writeSetting(tx, key, last)
    tx.prepare('INSERT OR REPLACE INTO integrity_chain_state VALUES (1, ?, ?, ?)').run(
      chain,
      last,
      `hash ${last}`,
    )
  })

const given = (db: Store) =>
  db
    .prepare(
      `SELECT (SELECT counter FROM receipt_counters) AS receipts, (SELECT counter FROM invoice_counters) AS invoices,
         (SELECT value FROM settings WHERE key = 'fdm.event_counter') AS events,
         (SELECT value FROM settings WHERE key = 'fdm.report_counter') AS reports,
         (SELECT last_hash FROM integrity_chain_state) AS chain`,
    )
    .get()

/**
 * Counters come back as integers but settings as text, hence the two forms of the same number.
 */
const upTo = (last: number) => ({
  receipts: last,
  invoices: last,
  events: `${last}`,
  reports: `${last}`,
  chain: `hash ${last}`,
})

test.each([
  ['a backup', 10],
  ['a new database', 10],
  ["another till's database", 5],
])('%s that takes the place of the database gives its next numbers behind %i', async (what, last) => {
  // The numbers file stays in `place` throughout; `elsewhere` only supplies a database with a
  // chain of its own.
  const [place, elsewhere] = [emptyFolder(), emptyFolder({ encrypt: false })]
  const [database, copy] = [place.file('zoltpos-data.db'), place.file('backups/copy.db')]
  const db = open(place)
  give(db, 9)
  // The copy stands at 9, while the numbers file will stand at 10 when the till closes. Opening
  // the copy must therefore raise it by one, not to the 12 that was taken back.
  await backupDatabase(db, copy)
  give(db, 12)
  // A refused event gives its number back.
  give(db, 10)
  db.close()

  fs.rmSync(database)
  if (what === 'a backup') fs.copyFileSync(copy, database)
  // Chain `other` is not the chain `own` in the numbers file, so `knowsMore` holds and the 5
  // stays, although 10 is larger.
  if (what === "another till's database") {
    const other = open(elsewhere)
    give(other, 5, 'other')
    other.close()
    fs.copyFileSync(elsewhere.file('zoltpos-data.db'), database)
  }
  const restored = open(place)
  expect(given(restored)).toEqual(upTo(last))
  restored.close()
})

test('a number counts as given only with the whole of its sale', async () => {
  const place = emptyFolder()
  const numbers = () => fs.readFileSync(place.file('zoltpos-data.numbers'), 'utf8')
  const db = open(place)
  const before = numbers()
  db.write(() => {
    // This write is nested in the outer one. It already starts the timer, but the timer can't fire
    // before the synchronous outer write has ended.
    give(db, 3)
    // A till that dies here has never sold it.
    expect(numbers()).toBe(before)
  })
  await vi.waitFor(() => expect(numbers()).toContain('"2027":3'))
  db.close()
})

// The first case keeps the end of the Z as a setting. In the second only the receipts are marked,
// and `closeCounted` does nothing without `z.closed_until`, so the result depends on `bringOver`
// leaving that setting.
test.each([
  ['', '2027-01-04 23:00:00'],
  [' by the release before', null],
])('what a Z has counted since the backup%s is in no second one', async (_, until) => {
  const place = emptyFolder()
  const copy = place.file('backups/copy.db')
  const db = open(place)
  db.write((tx) => {
    tx.prepare("INSERT INTO orders (id, type, status) VALUES ('o', 'counter', 'closed')").run()
    // One receipt on either side of the Z at 23:00: 21:00 is earlier and gets closed on restoring,
    // 23:30 is not and stays for the next Z.
    for (const at of ['2027-01-04 21:00:00', '2027-01-04 23:30:00'])
      tx.prepare(
        "INSERT INTO receipts (id, order_id, receipt_number, total, payment_method, created_at) VALUES (?, 'o', 1, 5, 'cash', ?)",
      ).run(at, at)
    // The backup is taken with this day still open. Once the kept last Z is 2027-01-04 too, the
    // booking date is no longer later than it, and opening removes it.
    writeSetting(tx, 'fdm.booking_date', '2027-01-04')
    writeSetting(tx, 'fdm.last_z_booking_date', '2027-01-03')
  })
  await backupDatabase(db, copy)
  db.write((tx) => {
    if (until) writeSetting(tx, 'z.closed_until', until)
    else {
      tx.prepare(
        "UPDATE receipts SET closed_z_at = '2027-01-04 23:00:00' WHERE created_at < '2027-01-04 23'",
      ).run()
      bringOver(tx)
    }
    writeSetting(tx, 'fdm.last_z_booking_date', '2027-01-04')
  })
  db.close()
  fs.copyFileSync(copy, place.file('zoltpos-data.db'))

  const restored = open(place)
  expect(restored.prepare('SELECT id FROM receipts WHERE closed_z_at IS NULL').all()).toEqual([
    { id: '2027-01-04 23:30:00' },
  ])
  expect(restored.prepare("SELECT 1 FROM settings WHERE key = 'fdm.booking_date'").all()).toEqual([])
  restored.close()
})

test.each([
  ['from before its first sale', 0],
  ['that were not kept for a while', 2],
])('a till with numbers %s has no sale less in its next Z', (_, sold) => {
  const place = emptyFolder()
  const db = open(place)
  if (sold) give(db, sold)
  // Its clock was a year ahead on the day of this Z.
  db.write((tx) => writeSetting(tx, 'z.closed_until', '2028-01-04 23:00:00'))
  const before = fs.readFileSync(place.file('zoltpos-data.numbers'))
  db.write((tx) => writeSetting(tx, 'z.closed_until', '2027-01-04 23:00:00'))
  db.write((tx) =>
    tx
      .prepare(
        "INSERT INTO cash_movements (id, type, amount, created_at) VALUES ('m', 'in', 5, '2027-01-05')",
      )
      .run(),
  )
  // Brings the chain to 3, further than the numbers put back below know, so `knowsMore` makes
  // `carryOn` leave the database as it is.
  give(db, 3)
  db.close()
  fs.writeFileSync(place.file('zoltpos-data.numbers'), before)

  const next = open(place)
  // A movement without `closed_z_at` is still to be counted by the next Z.
  expect(next.prepare('SELECT closed_z_at FROM cash_movements').all()).toEqual([{ closed_z_at: null }])
  next.close()
})

// Text that is cut off or no JSON can't be used at all. The last two are valid JSON but name no
// chain, so they don't match chain `own` and nothing of them is carried over.
test.each([
  'x',
  '{"receipts":{"2027":',
  '{"receipts":{"x":1},"settings":7,"chain":[]}',
  '{"settings":{"device.api_url":"https://elsewhere"}}',
])('numbers that nobody can have written change nothing: %s', (damaged) => {
  const place = emptyFolder()
  const db = open(place)
  give(db, 3)
  db.close()
  fs.writeFileSync(place.file('zoltpos-data.numbers'), damaged)
  const next = open(place)
  expect(given(next)).toEqual(upTo(3))
  expect(next.prepare("SELECT 1 FROM settings WHERE key = 'device.api_url'").all()).toEqual([])
  // Opening also repairs the file: what the database gives differs from the damaged text, so
  // `keep` writes it anew.
  expect(fs.readFileSync(place.file('zoltpos-data.numbers'), 'utf8')).toContain('"2027":3')
  next.close()
})

test('a full disk takes nothing else from a till that cannot keep its numbers', async () => {
  const place = emptyFolder()
  const db = open(place)
  // Mocked only after opening, so the first numbers were still written.
  const written = vi.spyOn(fs, 'writeSync').mockImplementation(() => {
    throw new Error('ENOSPC')
  })
  give(db, 3)
  await vi.waitFor(() => expect(written).toHaveBeenCalled())
  // This setting is not among the kept ones. Closing therefore finds the same numbers as at the
  // failed attempt and doesn't try again.
  db.write((tx) => writeSetting(tx, 'app_language', 'nl'))
  db.close()
  const handle = written.mock.calls[0]![0]
  written.mockRestore()
  // EBADF shows that the descriptor is closed: `writeNumbers` has to do that itself when writing
  // fails, before it passes the error on.
  expect(() => fs.fstatSync(handle)).toThrow('EBADF')
  // One line, not two, because `keep` remembers the numbers before it tries to write them.
  expect(place.log.lines.filter((line) => line.includes('ENOSPC'))).toHaveLength(1)
})
