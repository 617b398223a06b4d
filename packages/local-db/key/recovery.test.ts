/*
 * Plays the recovery of a lost key from end to end, with real database files, an escrow service in
 * memory and a cloud whose addresses are plain functions. The first tests deposit a key, make the
 * database unopenable, then run `start`, an approval and `poll`, and open the database again. The
 * later ones give fixed answers to pin which refusals end the search for an address and what a
 * poll reports.
 */
import fs from 'node:fs'
import { expect, test } from 'vitest'
import { dbSaltOf } from '../file/files'
import { emptyFolder, storageOf, type TestPlace } from '../file/fixtures'
import { type DbFailure, prepareDatabase } from '../file/prepare'
import type { CloudPost } from './cloud-post'
import { createEscrowService } from './escrow-service'
import { keyIdOf } from './key-file'
import { DbRecovery } from './recovery'

/**
 * Keyed by origin; the handler gets the path and the body of the request.
 */
type Bases = Record<string, (path: string, body: object) => { status: number; json: unknown } | null>

/** A cloud of several addresses; null is one that can't be reached. */
function cloudOf(bases: Bases) {
  // Filled before the handler answers, so an address out of reach counts as asked too.
  const asked: string[] = []
  const post: CloudPost = async (url, body) => {
    const { origin, pathname } = new URL(url)
    asked.push(origin)
    const answer = bases[origin]?.(pathname, body)
    if (!answer) throw new Error('unreachable')
    return answer
  }
  return { asked, post, bases: () => Object.keys(bases) }
}

/**
 * Has a salt but no key id, which is enough for `start` to send a request.
 */
const failure: DbFailure = {
  reason: 'key_missing',
  detail: null,
  dir: '',
  dbPath: '',
  keyId: null,
  dbSalt: '00'.repeat(16),
}

const recoveryOf = (
  place: TestPlace,
  cloud: Pick<ReturnType<typeof cloudOf>, 'post' | 'bases'>,
  why = failure,
) => new DbRecovery({ ...place, ...cloud, failure: why, deviceName: 'Till 1' })

test('a till whose system was installed anew gets its key back and opens its database', async () => {
  const place = emptyFolder()
  const first = prepareDatabase(place)
  if (!first.ok || !first.info.key) throw new Error('no database')
  first.db.exec('CREATE TABLE sold (total REAL); INSERT INTO sold VALUES (12.5)')
  first.db.close()
  const office = createEscrowService()
  const key_id = keyIdOf(first.info.key)
  // Without a salt in the deposit, the key id is all that a request can be matched by.
  office.answer('/api/pos/db-key', { key_id, key: first.info.key.toString('base64'), db_salt: null }, 'token')

  // Same folder, other storage: the key file is still there, but what the first storage sealed
  // doesn't open with this one.
  const reinstalled = { ...place, storage: storageOf('till 1, new') }
  const lost = prepareDatabase(reinstalled)
  if (lost.ok) throw new Error('opened without its key')
  const recovery = recoveryOf(reinstalled, cloudOf({ 'https://a.test': office.answer }), lost.failure)
  const asked = await recovery.start()
  expect(asked).toMatchObject({ ok: true, code: expect.stringMatching(/^\d{6}$/) })
  expect(recovery.status()).toMatchObject({ needed: true, hasDbSalt: true, request: { code: asked.code } })
  expect(await recovery.poll()).toEqual({ ok: true, status: 'pending' })

  office.approve(asked.code ?? '')
  expect(await recovery.poll()).toEqual({ ok: true, status: 'recovered' })
  // Success clears the pending request, so a further poll has nothing to ask about.
  expect(await recovery.poll()).toEqual({ ok: false, reason: 'no_request' })
  // The old key file is set aside under a new name, not deleted.
  expect(fs.readdirSync(place.dir).filter((name) => name.includes('.key.unreadable-'))).toHaveLength(1)

  // Nothing is handed over in memory here: the key must come from the file that recovery sealed
  // with the new storage.
  const again = prepareDatabase(reinstalled)
  if (!again.ok) throw new Error(again.failure.reason)
  expect(again.db.prepare('SELECT total FROM sold').pluck().get()).toBe(12.5)
  again.db.close()
})

test("a broken till's backup opens on the machine that takes its place", async () => {
  // Each machine has its own storage and gets its own key, so the key file on the fresh one is of
  // no use for the backup.
  const [broken, fresh] = [emptyFolder(), emptyFolder({ storage: storageOf('till 2') })]
  const office = createEscrowService()
  const sell = (place: TestPlace, total: number) => {
    const till = prepareDatabase(place)
    if (!till.ok || !till.info.key) throw new Error('no database')
    // WAL mode makes the database keep a log beside it, which is needed further down.
    till.db.exec(
      `PRAGMA journal_mode = WAL; CREATE TABLE sold (total REAL); INSERT INTO sold VALUES (${total})`,
    )
    const deposit = { key_id: till.info.keyId, key: till.info.key.toString('base64') }
    // The salt is deposited as well, so that the backup can be matched by its own file and not by
    // the key id of the machine it lands on.
    office.answer('/api/pos/db-key', { ...deposit, db_salt: dbSaltOf(till.info.dbPath) }, 'token')
    return till.db
  }
  const backup = fresh.file('backup.db')
  const old = sell(broken, 12.5)
  old.prepare('VACUUM INTO ?').run(backup)
  old.close()
  const tried = sell(fresh, 1)
  // Must be read before `close`, because SQLite removes the log when the last connection closes.
  const leftBehind = fs.readFileSync(fresh.file('zoltpos-data.db-wal'))
  tried.close()
  fs.renameSync(backup, fresh.file('zoltpos-data.db'))
  // The log of the replaced database now lies beside the backup, as if the file had been swapped
  // under a till that was cut off.
  fs.writeFileSync(fresh.file('zoltpos-data.db-wal'), leftBehind)

  const lost = prepareDatabase(fresh)
  if (lost.ok) throw new Error('opened without its key')
  const recovery = recoveryOf(fresh, cloudOf({ 'https://a.test': office.answer }), lost.failure)
  office.approve((await recovery.start()).code ?? '')
  expect(await recovery.poll()).toEqual({ ok: true, status: 'recovered' })
  const again = prepareDatabase(fresh)
  if (!again.ok) throw new Error(again.failure.reason)
  // Only the backup's 12.5 is there; the 1 sold on the fresh machine belonged to the other
  // database and its log was not replayed.
  expect(again.db.prepare('SELECT total FROM sold').pluck().all()).toEqual([12.5])
  again.db.close()
})

test('a key that opens nothing here is rejected and the key file stays', async () => {
  const place = emptyFolder()
  prepareDatabase(place)
  const before = fs.readFileSync(place.file('zoltpos-data.key'), 'utf8')
  const office = createEscrowService()
  // A valid key that matches its id, but not the one this database was encrypted with.
  const key = Buffer.alloc(32, 5)
  const deposit = { key_id: keyIdOf(key), key: key.toString('base64'), db_salt: failure.dbSalt }
  office.answer('/api/pos/db-key', deposit, 'token')
  // The failure names no key id, so the request finds the deposit by the salt they share.
  const recovery = recoveryOf(place, cloudOf({ 'https://a.test': office.answer }), {
    ...failure,
    dir: place.dir,
  })
  const asked = await recovery.start()
  office.approve(asked.code ?? '')
  expect(await recovery.poll()).toEqual({ ok: false, status: 'key_rejected' })
  // The key is tried before anything is written, so a rejected one leaves the file as it was, byte
  // for byte.
  expect(fs.readFileSync(place.file('zoltpos-data.key'), 'utf8')).toBe(before)
})

/**
 * Leaves out `expires_at`, which is why an accepted start is expected with an empty `expiresAt`.
 */
const accepts = () => ({ status: 200, json: { ok: true, request_id: 'r', code: '123456', secret: 's' } })
const answers = (status: number, json: unknown) => () => ({ status, json })

// The last column counts the addresses asked: a 404 stops at 1, while 429, 5xx and silence go on
// to the second. An address out of reach does not overwrite an earlier reason, so 429 followed by
// silence still reports 'too_many_requests'.
test.each<[string, Bases, object, number]>([
  [
    'refused for good',
    { 'https://a.test': answers(404, { ok: false, reason: 'not_escrowed' }), 'https://b.test': accepts },
    { ok: false, reason: 'not_escrowed' },
    1,
  ],
  [
    'broken',
    { 'https://a.test': answers(503, null), 'https://b.test': accepts },
    { ok: true, code: '123456', expiresAt: '' },
    2,
  ],
  [
    'too busy',
    { 'https://a.test': answers(429, { error: 'too_many_requests' }), 'https://b.test': () => null },
    { ok: false, reason: 'too_many_requests' },
    2,
  ],
  [
    'out of reach',
    { 'https://a.test': () => null, 'https://b.test': answers(500, '<html>') },
    { ok: false, reason: 'http_500' },
    2,
  ],
  [
    'out of reach, like the second',
    { 'https://a.test': () => null, 'https://b.test': () => null },
    { ok: false, reason: 'network_error' },
    2,
  ],
])('the first cloud address is %s', async (_, bases, answer, asked) => {
  const cloud = cloudOf(bases)
  expect(await recoveryOf(emptyFolder(), cloud).start()).toEqual(answer)
  expect(cloud.asked).toHaveLength(asked)
})

test('a till that knows neither key nor database asks nobody', async () => {
  const cloud = cloudOf({ 'https://a.test': accepts })
  // `keyId` is null already; without the salt nothing is left to look a key up by.
  const unknown = { ...failure, dbSalt: null }
  expect(await recoveryOf(emptyFolder(), cloud, unknown).start()).toEqual({
    ok: false,
    reason: 'no_identity',
  })
  expect(cloud.asked).toEqual([])
})

test('a poll goes on while the cloud is away and passes on what it refuses', async () => {
  // Used up in order: first no answer, which counts as pending, then a refusal whose reason
  // becomes the status.
  const polls = [null, { status: 410, json: { ok: false, reason: 'expired' } }]
  const cloud = cloudOf({
    'https://a.test': (path) => (path.endsWith('/poll') ? (polls.shift() ?? null) : accepts()),
  })
  const recovery = recoveryOf(emptyFolder(), cloud)
  await recovery.start()
  expect(await recovery.poll()).toEqual({ ok: true, status: 'pending' })
  expect(await recovery.poll()).toEqual({ ok: false, status: 'expired' })
})
