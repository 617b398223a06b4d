/*
 * Copies a store to a file while a large pull is being written, opens the copy as the disk after a
 * power cut and lets finishPull end the work there. What it does depends on whether the closing
 * mark had already been kept: without it the parts are dropped, with it they are written out.
 */
import { emptyFolder } from '@zoltpos/local-db/file/fixtures'
import { bringOver } from '@zoltpos/local-db/schema/until-1.3/bring-over'
import { createStore, type Store } from '@zoltpos/local-db/store'
import { openTestStore } from '@zoltpos/local-db/testing'
import { letOthers } from '@zoltpos/runtime/turns'
import { testTill } from '@zoltpos/till/testing'
import Database from 'better-sqlite3-multiple-ciphers'
import { expect, test } from 'vitest'
import { finishPull } from './portions'
import { applyCloudSnapshot } from './snapshot'

const count = (db: Store, table: string) =>
  db.prepare<{ n: number }>(`SELECT COUNT(*) AS n FROM ${table}`).get()?.n ?? 0

/**
 * Ten times the portion of 100, so the pull goes through `pull_parts`: ten parts and the closing
 * mark.
 */
const products = Array.from({ length: 1000 }, (_, n) => ({ id: `p${n}`, name: `Article ${n}`, price: n }))
const snapshot = { ok: true, products, server_time: '2027-01-04 09:00:00' }

function pulling() {
  const db = openTestStore()
  const { file } = emptyFolder()
  // Not awaited, so that a test can step in between two portions.
  const done = applyCloudSnapshot(testTill(db), snapshot)
  /** The disk as it is at that moment. */
  const diskWhen = async (name: string, reached: () => boolean) => {
    while (!reached()) await letOthers()
    db.vacuumInto(file(name))
    return createStore(new Database(file(name)))
  }
  return { db, done, diskWhen }
}

test('a power cut while a large catalogue is written leaves all of it or nothing', async () => {
  const { db, done, diskWhen } = pulling()
  // Some parts are kept but the mark is still missing. This has to be waited for first, since
  // products appear only after the mark.
  const early = await diskWhen('early.db', () => count(db, 'pull_parts') > 2)
  const late = await diskWhen('late.db', () => count(db, 'products') > 0)
  expect(count(late, 'products')).toBeLessThan(1000)
  expect(await done).toEqual({ applied: 1000 })

  for (const [disk, whole] of [
    [early, 0],
    [late, 1000],
  ] as const) {
    const till = testTill(disk)
    await finishPull(till)
    expect([count(disk, 'products'), count(disk, 'pull_parts')]).toEqual([whole, 0])
    expect(till.settings.get('cloud.last_sync_at')).toBe(whole ? snapshot.server_time : null)
  }
})

test('what 1.1 has left half written is written whole by this release', async () => {
  const { db, done, diskWhen } = pulling()
  const disk = await diskWhen('earlier.db', () => count(db, 'products') > 0)
  await done
  disk.write((tx) => {
    tx.prepare('UPDATE pull_parts SET question = NULL').run()
    tx.prepare('DELETE FROM questions').run()
    bringOver(tx)
  })
  const till = testTill(disk)
  await finishPull(till)
  expect([count(disk, 'products'), count(disk, 'questions')]).toEqual([1000, 0])
  expect(till.settings.get('cloud.last_sync_at')).toBe(snapshot.server_time)
})

test('what was changed before the power cut stays, and the back office sends it again', async () => {
  const { db, done, diskWhen } = pulling()
  const disk = await diskWhen('cut.db', () => {
    if (count(db, 'products') === 0) return false
    // Done as soon as the first products show. p999 belongs to the last portion, so its id is
    // still free, and the copy made right afterwards contains the change.
    db.write((tx) => tx.prepare("INSERT INTO products (id, name) VALUES ('p999', 'Mine')").run())
    return true
  })
  await done
  const till = testTill(disk)
  await finishPull(till)
  expect(disk.prepare("SELECT name FROM products WHERE id = 'p999'").get()).toEqual({ name: 'Mine' })
  // One article was left out, so the time isn't stored and the next pull doesn't skip it.
  expect([till.settings.get('cloud.last_sync_at'), count(disk, 'questions')]).toEqual([null, 0])
})
