/*
 * Exercises the settings channels against a test till, above all the reset: when it is refused,
 * with which reason and pending counts, and what survives it. Simple cases use the till made anew
 * before each test and a stubbed set of reset acts, of which a test overrides only what it needs.
 * Cases about fiscal sales and waiting money use a bar with its own till instead, and the restore
 * case works on real database files.
 */
import { copyFileSync } from 'node:fs'
import { openQuestion, writeAnswer } from '@zoltpos/cloud-sync/line/question'
import { accepted, testCloud } from '@zoltpos/cloud-sync/line/testing'
import { appendReceiptToChain } from '@zoltpos/integrity/chain'
import { backupDatabase } from '@zoltpos/local-db/backup/backups'
import { initDatabase } from '@zoltpos/local-db/database'
import { emptyFolder } from '@zoltpos/local-db/file/fixtures'
import { openTestStore } from '@zoltpos/local-db/testing'
import { storeSale } from '@zoltpos/receipt/testing'
import { handClock } from '@zoltpos/runtime/clock'
import { noteCharge } from '@zoltpos/terminals/card-charges'
import { noCloud } from '@zoltpos/till/cloud'
import { type TestTill, testTill } from '@zoltpos/till/testing'
import { beforeEach, expect, test, vi } from 'vitest'
import { closureChannels } from '../closures/channels'
import { openBar } from '../fiscal/testing'
import { changePrinter } from '../printing/devices'
import { settingsChannels } from './channels'
import type { Pending, ResetActs } from './reset-local'

/**
 * Tests may replace this till. The helpers below read it when they are called, so a replacement
 * has to come before the call to channels().
 */
let till: TestTill
let flushed: string[]

beforeEach(() => {
  flushed = []
  // Flushing only records the name of the outbox, so a test can see which exchange was started and
  // how often.
  till = testTill(openTestStore(), { cloud: { ...noCloud, flush: (outbox) => void flushed.push(outbox) } })
})

/**
 * By default nothing stands in the way of a reset: online, nothing pending, nothing refused. The
 * backup echoes the file name it is given, so the returned path shows the name that the reset
 * chose.
 */
const acts = (given: Partial<ResetActs> = {}): ResetActs => ({
  drain: async () => ({ online: true, pending: {} }),
  pending: () => ({}),
  refused: () => ({}),
  retire: async () => {},
  backup: async (file) => file,
  ...given,
})
const channels = (given?: Partial<ResetActs>) => settingsChannels(till, acts(given))
const count = (table: string) => till.db.prepare<{ n: number }>(`SELECT count(*) AS n FROM ${table}`).get()!.n

test('settings of the Belgian module are refused, its namesakes are not', () => {
  const { 'db:settings:set': set, 'db:settings:get': get } = channels()
  expect(set('fdm.mode', 'x')).toEqual({ ok: false, reason: 'fdm_protected' })
  // Lacks the dot of the protected prefix 'fdm.', so it is stored like an ordinary setting.
  expect(set('fdmnote', 'x')).toEqual({ ok: true })
  expect([get('fdm.mode'), get('fdmnote')]).toEqual([null, 'x'])
})

test('a secret that lies open is not shown to the screens', () => {
  const keys = ['fdm.client_key', 'peer.secret', 'app_language']
  // Written past the channel with a plain set, which leaves the secrets unsealed; the channel
  // would also have refused the 'fdm.' key.
  for (const key of keys) till.settings.set(key, 'it')
  expect(keys.map(channels()['db:settings:get'])).toEqual([null, null, 'it'])
})

test('only what the shop shares starts an exchange with the back office', () => {
  const { 'db:settings:set': set } = channels()
  set('printer.config', '{}')
  set('pos_token', 'abc')
  set('loyalty.api_key', 'abc')
  expect(flushed).toEqual([])
  set('restaurant_name', 'Da Ada')
  expect(flushed).toEqual(['settings'])
  // In this device mode the settings job doesn't run, so the second change of the name is stored
  // without a flush and the list stays at one entry.
  till.settings.set('device.mode', 'kds')
  set('restaurant_name', 'Da Bo')
  changePrinter(till, { type: 'none' })
  expect(flushed).toEqual(['settings'])
})

test('a new token sends at once what was refused with the old one', async () => {
  till.cloud = testCloud(() => accepted({ token: 't', url: 'https://r' }))
  storeSale(till.db, { at: till.clock.now(), receipt: { cloud_status: 'failed', cloud_attempts: 5 } })
  channels()['db:settings:set']('pos_token', 'new')
  const status = () => till.db.prepare('SELECT cloud_status FROM receipts').get()?.cloud_status
  // The channel returns before the sending is done, as it doesn't wait for the network check, so
  // the status has to be polled.
  await vi.waitFor(() => expect(status()).toBe('uploaded'))
})

test.each([
  ['07', 7],
  ['none', null],
])('register number "%s" is %s', (stored, number) => {
  till.settings.set('register_number', stored)
  expect(channels()['pos:register-number:get']().registerNumber).toBe(number)
})

// The last column is what the caller gets to see: the 'total' entry is dropped, so { receipts: 2,
// total: 2 } is reported as { receipts: 2 }. A drain that throws counts as offline with nothing
// known to be pending.
test.each<[string, Partial<ResetActs>, Pending | undefined]>([
  [
    'offline',
    { drain: async () => ({ online: false, pending: { receipts: 2, total: 2 } }) },
    { receipts: 2 },
  ],
  ['offline', { drain: () => Promise.reject(new Error('down')) }, {}],
  [
    'unsynced',
    { drain: async () => ({ online: true, pending: { receipts: 1, total: 1 } }) },
    { receipts: 1 },
  ],
])('a reset is refused as %s while something is unsent', async (reason, given, pending) => {
  till.settings.set('restaurant_name', 'Da Ada')
  expect(await channels(given)['db:reset-local']()).toEqual({ ok: false, reason, pending })
  // The setting is not among those a reset keeps, so its survival shows that no table was emptied.
  expect(till.settings.get('restaurant_name')).toBe('Da Ada')
})

test('what the back office refuses for good is named, and given up only by who has read it', async () => {
  const left = { receipts: 2, activity: 1 }
  const given = (refused: Pending) => ({
    drain: async () => ({ online: true, pending: left }),
    pending: () => left,
    refused: () => refused,
  })
  const reset = (refused: Pending, letGo?: Pending, more: Partial<ResetActs> = {}) =>
    channels({ ...given(refused), ...more })['db:reset-local'](letGo)
  // Only 1 of the 2 receipts is refused for good, so the other could still be sent: the reason is
  // 'unsynced', even though the caller gives up both.
  expect(await reset({ receipts: 1, activity: 1 }, left)).toMatchObject({ ok: false, reason: 'unsynced' })
  expect(await reset(left)).toEqual({ ok: false, reason: 'refused', pending: left })
  // Giving up 1 receipt doesn't cover the 2 that are left; each kind has to be covered by its own
  // count.
  expect(await reset(left, { receipts: 1, activity: 1 })).toMatchObject({ ok: false, reason: 'refused' })
  const noCopy = { backup: () => Promise.reject(new Error('disk full')) }
  // Without a copy the reset stops here, because something would be lost for good. With nothing
  // left over, a failed backup alone would not stop it.
  expect(await reset(left, left, noCopy)).toEqual({ ok: false, reason: 'backup_failed' })
  expect(await reset(left, left)).toMatchObject({ ok: true })
})

test('a sale written while the back office is told stops the reset', async () => {
  // Stays 0 through the check after the backup and becomes 1 while retiring, so only the last
  // check before the tables are emptied can catch it.
  let unsent = 0
  const answer = await channels({
    pending: () => ({ receipts: unsent }),
    retire: async () => void unsent++,
  })['db:reset-local']()
  expect(answer).toEqual({ ok: false, reason: 'unsynced', pending: { receipts: 1 } })
})

test('a sale of which only the fiscal printer knows is in the books before a reset sends them', async () => {
  const bar = await openBar()
  const heal = bar.loseAnswer()
  expect(await bar.pay(bar.order('o1'), 10)).toMatchObject({ ok: false })
  // The printer has to answer again before the reset, which first finishes the signed sale and
  // only then drains.
  heal()
  // Counts the receipts at the moment of draining, so the 1 expected below means that the sale was
  // booked before that.
  const drain = async () => ({
    online: true,
    pending: { receipts: bar.rows('SELECT id FROM receipts').length },
  })
  expect(await settingsChannels(bar.till, acts({ drain }))['db:reset-local']()).toMatchObject({
    reason: 'unsynced',
    pending: { receipts: 1 },
  })
})

test('a reset waits for a silent printer and for a bill that holds money, unless somebody gives them up', async () => {
  const bar = await openBar()
  const reset = (letGo?: Pending) => settingsChannels(bar.till, acts())['db:reset-local'](letGo)
  const line = JSON.stringify([{ id: 'p1', media: 'card', amount: 5 }])
  bar.order('o2', {}, { prepaid_lines: line })
  bar.loseAnswer()
  expect(await bar.pay(bar.order('o1'), 10)).toMatchObject({ code: 'OUTCOME_UNKNOWN' })
  // The 2 are the card money on the open bill o2 and the sale of o1 whose answer was lost. Giving
  // up 1 is therefore as little use as giving up none.
  const unfinished = { ok: false, reason: 'unfinished', pending: { unfinished: 2 } }
  expect([await reset(), await reset({ unfinished: 1 })]).toEqual([unfinished, unfinished])
  expect(bar.rows('SELECT id FROM orders')).toHaveLength(2)
  expect(await reset({ unfinished: 2 })).toMatchObject({ ok: true })
})

test('a reset waits for a card that paid for a bill which was closed without it', async () => {
  const bar = await openBar()
  const order = bar.order('o1')
  bar.till.db.write((tx) => noteCharge(tx, order, { cents: 500 }, bar.till.clock.now()))
  // Closed bills are not searched for waiting money, so the 1 below comes from the noted charge
  // itself.
  bar.run("UPDATE orders SET status = 'closed'")
  const reset = settingsChannels(bar.till, acts())['db:reset-local']
  expect(await reset()).toMatchObject({ reason: 'unfinished', pending: { unfinished: 1 } })
})

test('a reset keeps counters and fiscal settings and starts the rest anew', async () => {
  // Read before the settings are emptied and used for the new demo data, hence the Dutch price
  // list names at the end.
  till.settings.set('app_language', 'nl')
  till.settings.set('z.last', '4')
  till.settings.set('receipt_counter', '12')
  till.settings.set('restaurant_name', 'Da Ada')
  till.db.write((tx) => {
    tx.prepare('INSERT INTO receipt_counters (year, counter) VALUES (2027, 12)').run()
    tx.prepare("INSERT INTO orders (id, type, status) VALUES ('o1', 'counter', 'open')").run()
    // The only trace of a number that was used.
    tx.prepare("INSERT INTO fdm_events_set_aside VALUES (7, 'SALE', '', '2027-01-04', '{}', 'unknown')").run()
  })
  // Opened before the reset, so that its answer arrives after it and must write nothing.
  const question = openQuestion(till)
  expect(await channels()['db:reset-local']()).toMatchObject({
    ok: true,
    backupPath: 'pre-reset-2027-01-04T09-00-00-000Z.db',
  })
  const { settings } = till
  expect([settings.get('z.last'), settings.get('receipt_counter'), settings.get('restaurant_name')]).toEqual([
    '4',
    '12',
    null,
  ])
  // The orders are gone, while the other two tables are on the list of those kept and hold their
  // row.
  expect(['orders', 'receipt_counters', 'fdm_events_set_aside'].map(count)).toEqual([0, 1, 1])
  expect(settings.json('price_list_names')).toEqual(['Zaal', 'Afhalen', 'Bezorging'])
  // An answer that is still on its way belongs to the former shop.
  expect(writeAnswer(till, question, () => 'written')).toBeNull()
})

test('a till that gets its data back after a reset has in its next Z what none has counted', async () => {
  const place = emptyFolder()
  // Opens the same folder each time, so a second call finds whatever database file lies there by
  // then.
  const open = () => testTill(initDatabase({ ...place, locale: 'it' }), { clock: handClock(Date.now()) })
  const sellNext = async (id: string) => {
    const at = till.clock.now()
    storeSale(till.db, { at, receipt: { id } })
    till.db.write((tx) => appendReceiptToChain(tx, id, null, at))
    // Moves the clock on, so that no two sales share a moment.
    await till.clock.advance(2000)
  }
  till = open()
  await sellNext('before')
  const copy = place.file('copy.db')
  // A real copy this time, taken while the sale 'before' is still in the database.
  const backup = () => backupDatabase(till.db, copy).then(() => copy)
  expect(await channels({ backup })['db:reset-local']()).toMatchObject({ ok: true })
  await sellNext('after')
  expect(await closureChannels(till)['closure:do']({ type: 'z' })).toMatchObject({ ok: true })
  // The database has to be closed before its file is replaced by the copy.
  till.db.close()
  copyFileSync(copy, place.file('zoltpos-data.db'))
  till = open()
  // The Z ran on the emptied till and counted only 'after'. The copy is older than that, so its
  // one sale, 'before', is still open for the next Z.
  expect(till.db.prepare('SELECT id FROM receipts WHERE closed_z_at IS NULL').all()).toEqual([
    { id: 'before' },
  ])
  till.db.close()
})

test('a new token begins with a full pull', () => {
  const set = channels()['db:settings:set']
  const pulledAt = () => till.settings.get('cloud.last_sync_at')
  set('pos_token', 'a')
  till.settings.set('cloud.last_sync_at', 'now')
  // The same token again leaves the time of the last pull alone; only the change from 'a' to 'b'
  // clears it.
  set('pos_token', 'a')
  expect(pulledAt()).toBe('now')
  set('pos_token', 'b')
  expect(pulledAt()).toBeNull()
})
