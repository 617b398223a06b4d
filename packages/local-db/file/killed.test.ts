/*
 * Runs a bundled till in a child process, ends it with SIGKILL at a random moment, then opens the
 * same folder here and looks for lost data. The till prints a sale's id only after its write has
 * returned, so the printed ids are the sales that must be in the database. The first two tests
 * give each round a folder of its own and can run rounds side by side, while the last one kills
 * tills one after another in a single folder.
 */
import { spawn } from 'node:child_process'
import fs from 'node:fs'
import { expect, test } from 'vitest'
import { getDbInfo, initDatabase } from '../database'
import { runMigrations } from '../schema/migrate'
import { noSecureStorage } from '../vault'
import { checkIntegrity, openEncrypted } from './connection'
import { bundle, emptyFolder, type TestPlace } from './fixtures'

/** More of them by hand: KILLS=500 npx vitest run packages/local-db/file/killed */
const KILLS = Number(process.env.KILLS ?? 4)

/**
 * Four chains run side by side, each with its rounds in sequence: KILLS=500 gives 125 rounds per
 * chain, and KILLS=6 gives 2 per chain, so 8 in all.
 */
const repeat = (round: () => Promise<void>) =>
  Promise.all(
    Array.from({ length: 4 }, async () => {
      for (let kill = 0; kill < KILLS / 4; kill++) await round()
    }),
  )

/** Runs a till and ends its process within `ms` of a line that it says; answers the sales that it acknowledged. */
async function sellUntilKilled(script: string, place: TestPlace, ms: number, copyWorker = '') {
  const till = spawn(process.execPath, [script, place.dir, copyWorker], {
    stdio: ['ignore', 'pipe', 'inherit'],
  })
  // Without a copy worker the clock starts before the database is opened, so the kill can hit its
  // creation or conversion. With one it starts after the first finished copy.
  const line = copyWorker ? 'copied' : 'start'
  let output = ''
  till.stdout.setEncoding('utf8').on('data', (text: string) => {
    // Looked up before the new text is added, so the timer is set once, even if the line arrives
    // in two pieces.
    const said = output.includes(line)
    output += text
    if (!said && output.includes(line)) setTimeout(() => till.kill('SIGKILL'), Math.random() * ms)
  })
  // Unlike 'exit', 'close' comes after the output has been read to its end. Of the lines, only ids
  // contain a hyphen.
  await new Promise((ended) => till.once('close', ended))
  // A line that was cut off was never acknowledged.
  return output
    .split('\n')
    .slice(0, -1)
    .filter((line) => line.includes('-'))
}

/**
 * Checks one direction only: a kill between the write and the printed line leaves a sale that was
 * kept but never acknowledged.
 */
function lost(sold: string[], kept: unknown[]) {
  const found = new Set(kept)
  return sold.filter((id) => !found.has(id))
}

function reopen(place: TestPlace) {
  // The till script ran without secure storage, so its key file has to be read the same way, not
  // with the storage of the fixture.
  const db = initDatabase({ ...place, storage: noSecureStorage, locale: 'fr' })
  const column = (sql: string) =>
    db
      .prepare<{ value: unknown }>(sql)
      .all()
      .map(({ value }) => value)
  expect(column('SELECT integrity_check AS value FROM pragma_integrity_check')).toEqual(['ok'])
  expect(column('SELECT max(version) AS value FROM schema_version')).toEqual([82])
  expect(getDbInfo(db)).toMatchObject({ encrypted: true, encryptionError: null })
  return { db, column }
}

test('a till that is killed while it starts for the first time or sells has every sale afterwards', async () => {
  const script = bundle('packages/local-db/file/killed-till.ts')
  await repeat(async () => {
    const place = emptyFolder()
    // The second till starts on whatever the first kill left behind, so its recovery can be
    // interrupted too.
    const sold = [
      ...(await sellUntilKilled(script, place, 300)),
      ...(await sellUntilKilled(script, place, 300)),
    ]
    const { db, column } = reopen(place)
    expect(lost(sold, column('SELECT id AS value FROM rooms'))).toEqual([])
    db.close()
  })
}, 600_000)

test('a till that is killed while its old database is converted has every old sale afterwards', async () => {
  const script = bundle('packages/local-db/file/killed-till.ts')
  const old = emptyFolder()
  const database = old.open(old.file('old.db'))
  runMigrations(database, { upTo: 52 })
  // One order with 5000 receipts of 1 each, so its paid_amount must come out as 5000 after the
  // later migrations. The random notes add 400 characters per row, which gives the conversion more
  // to copy.
  database.exec(`INSERT INTO orders (id) VALUES ('o');
    INSERT INTO receipts (id, order_id, receipt_number, payment_method, total, notes)
    WITH RECURSIVE n (i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < 5000)
    SELECT i, 'o', i, 'cash', 1, hex(randomblob(200)) FROM n`)
  // Closed before the rounds, because they copy old.db alone, without a log.
  database.close()
  await repeat(async () => {
    const place = emptyFolder()
    fs.copyFileSync(old.file('old.db'), place.file('kelvo-os.db'))
    const sold = [
      ...(await sellUntilKilled(script, place, 400)),
      ...(await sellUntilKilled(script, place, 400)),
    ]
    const { db, column } = reopen(place)
    expect(column('SELECT count(*) AS value FROM receipts')).toEqual([5000])
    expect(column('SELECT paid_amount AS value FROM orders')).toEqual([5000])
    expect(lost(sold, column('SELECT id AS value FROM rooms'))).toEqual([])
    expect(fs.readdirSync(place.dir).filter((name) => /encrypting|safety/.test(name))).toEqual([])
    db.close()
  })
}, 600_000)

test('a till that is killed while it copies leaves only whole backups', async () => {
  const script = bundle('packages/local-db/file/killed-till.ts')
  const worker = bundle('packages/local-db/backup-worker.ts')
  const place = emptyFolder()
  const sold: string[] = []
  // One at a time, since all these tills share the folder and its database.
  for (let kill = 0; kill < KILLS; kill++) sold.push(...(await sellUntilKilled(script, place, 300, worker)))
  const { db, column } = reopen(place)
  expect(lost(sold, column('SELECT id AS value FROM rooms'))).toEqual([])
  const backups = fs.readdirSync(place.backupsDir).filter((name) => name.endsWith('.db'))
  // Without this an empty folder would pass the loop below unchecked.
  expect(backups.length).toBeGreaterThan(0)
  for (const name of backups) {
    const backup = openEncrypted(
      place.open,
      place.file(`backups/${name}`),
      getDbInfo(db)?.key ?? Buffer.alloc(0),
    )
    checkIntegrity(backup)
    backup.close()
  }
  db.close()
}, 600_000)
