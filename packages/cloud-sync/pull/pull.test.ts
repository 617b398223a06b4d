/*
 * Runs pulls from question to database against the back office from the tools folder, and checks
 * what they ask for, when they are made and what they leave in the till. A test starts with a new
 * office and a connected till, whose clock moves only when told. Answers still take their own
 * time, which is why tests that run the loops wait with vi.waitFor between steps.
 */
import { refreshIntegrityCatalog } from '@zoltpos/integrity/catalogue'
import { verifyCodePin } from '@zoltpos/pos-services/staff/staff'
import type { TestTill } from '@zoltpos/till/testing'
import { beforeEach, expect, test, vi } from 'vitest'
import type { BackOffice } from '../../../tools/back-office/back-office'
import { startConnected } from '../../../tools/back-office/testing'
import { sinceWithOverlap } from '../line/shop-link'
import { ensureMasterFresh, syncCatalogueAtStart } from './master'
import { isPullDue, startPulls, syncOnce } from './pull'

let office: BackOffice
let till: TestTill
beforeEach(async () => {
  ;({ office, till } = await startConnected())
})

/**
 * Rows that were switched off count as missing, just like deleted ones.
 */
const count = (table: string) =>
  till.db.prepare<{ n: number }>(`SELECT COUNT(*) AS n FROM ${table} WHERE active = 1`).get()?.n

test('an empty till has the whole shop after its first pull, and its staff can sign in without network', async () => {
  expect((await syncOnce(till)).ok).toBe(true)
  expect(['products', 'customers', 'rooms', 'tables', 'combos', 'promotions'].map(count)).toEqual([
    60, 4, 2, 20, 1, 2,
  ])
  expect(till.settings.text('cloud.company_name')).toBe('Pizzeria Bar Mezzaluna')

  await office.close()
  // The till has to notice that the office is gone, or the sign-in below wouldn't be tested
  // offline.
  await till.cloud.checkNetwork()
  expect(till.cloud.online()).toBe(false)
  expect(await verifyCodePin(till, '101', '2020')).toBeNull()
  await till.clock.advance(2000)
  expect(await verifyCodePin(till, '101', '1010')).toMatchObject({ name: 'Giulia Ferri', is_supervisor: 1 })
})

test('a pull that breaks off in the middle changes nothing, and the next one brings all of it', async () => {
  office.fault({ path: '/api/sync/pull', line: 'cut', times: 1 })
  expect(await syncOnce(till)).toEqual({ applied: 0, ok: false })
  // No time was stored, so the next pull asks without `since` and gets everything.
  expect([count('products'), till.settings.get('cloud.last_sync_at')]).toEqual([0, null])
  await syncOnce(till)
  expect(count('products')).toBe(60)
})

test('a refused change of the catalogue makes the next pull a full one, until one has come', async () => {
  await syncOnce(till)
  till.settings.set('cloud.force_full_pull', '1')
  office.fault({ path: '/api/sync/pull', status: 503, times: 1 })
  for (let pull = 0; pull < 3; pull++) await syncOnce(till)
  const asked = office.requests.filter(({ path }) => path === '/api/sync/pull')
  // The first pull has no time yet. The second is full and fails with 503, so the wish stays; the
  // third is full again and fulfils it; the fourth asks for changes only.
  expect(asked.map(({ query }) => 'since' in query)).toEqual([false, false, false, true])
})

test('a till that now belongs to another company has all of it after one pull', async () => {
  await syncOnce(till)
  // An answer with mere changes wouldn't bring this article back. The count of 60 shows that
  // syncOnce, on seeing another company, began anew and asked once more without `since`.
  till.db.write((tx) => tx.prepare("DELETE FROM products WHERE id = 'pizza-marinara'").run())
  till.settings.set('cloud.company_id', 'former')
  expect((await syncOnce(till)).ok).toBe(true)
  expect(count('products')).toBe(60)
})

test('a full pull that is asked for while one is running is still done', async () => {
  await syncOnce(till)
  till.settings.set('cloud.force_full_pull', '1')
  office.fault({ path: '/api/sync/pull', delayMs: 50, times: 1 })
  const running = syncOnce(till)
  const pulls = () => office.requests.filter(({ path }) => path === '/api/sync/pull')
  // The second request proves that syncOnce has already marked the wish as 'running'. Set any
  // earlier, the new '1' would be overwritten and served by this same pull.
  await vi.waitFor(() => expect(pulls()).toHaveLength(2))
  till.settings.set('cloud.force_full_pull', '1')
  await running
  for (let pull = 0; pull < 2; pull++) await syncOnce(till)
  // The first pull, the delayed full one, the full one asked for meanwhile, and then one with
  // `since`. The delayed one finds '1' instead of 'running' and leaves the wish in place.
  expect(pulls().map(({ query }) => 'since' in query)).toEqual([false, false, false, true])
})

// The overlap is 90 seconds. 12:00 at +02:00 is 10:00 UTC and so gives 09:58:30 too; text that is
// no time passes unchanged.
test.each([
  ['2024-05-01 10:00:00', '2024-05-01 09:58:30'],
  ['2024-05-01T10:00:00Z', '2024-05-01 09:58:30'],
  ['2024-05-01T12:00:00+02:00', '2024-05-01 09:58:30'],
  ['yesterday', 'yesterday'],
  [null, null],
])('after a pull at %s the next one asks since %s', (last, since) => {
  expect(sinceWithOverlap(last)).toBe(since)
})

/**
 * Local time, because isPullDue compares the hour with getHours().
 */
const at = (hour: number) => new Date(2027, 0, 4, hour, 30).getTime()
// At night both the hour and a gap of six hours count: at 3:30, 30 minutes after the last pull,
// nothing is due. Hour 25 doesn't exist and falls back to 3, so it is due; hour 5 is valid and
// isn't reached yet.
test.each([
  ['15min', '', 15, 9, true],
  ['15min', '', 14, 9, false],
  ['hourly', '', 59, 9, false],
  ['nightly', '03', 24 * 60, 3, true],
  ['nightly', '03', 30, 3, false],
  ['nightly', '25', 24 * 60, 3, true],
  ['nightly', '5', 24 * 60, 3, false],
])('pace "%s", hour "%s", %i minutes after the last pull, at %i:30: %s', (pace, hour, minutes, now, due) => {
  expect(isPullDue(pace, hour, at(now) - minutes * 60_000, at(now))).toBe(due)
})

test('a change in the back office arrives within seconds', async () => {
  const stop = startPulls(till)
  // Brings the initial pull and the first look at the revision, which is merely remembered. Only a
  // later, different revision leads to a pull.
  await till.clock.advance(5000)
  await vi.waitFor(() => expect(till.events.sent.map(({ name }) => name)).toContain('cloud:sync-applied'))
  office.change((shop) => {
    shop.products[0]!.price = 7
  })
  await vi.waitFor(async () => {
    await till.clock.advance(5000)
    expect(till.log.lines).toContain('[sync] realtime pull (rev changed)')
  })
  stop()
  expect(till.db.prepare('SELECT price FROM products WHERE id = ?').get('pizza-marinara')).toEqual({
    price: 7,
  })
})

test('a till that pulls at night asks for a menu what the shop’s price list says, as soon as it has it', async () => {
  till.settings.set('pos.sync_cadence', 'nightly')
  const stop = startPulls(till)
  await till.clock.advance(5000)
  await vi.waitFor(() => expect(till.events.sent.map(({ name }) => name)).toContain('cloud:sync-applied'))
  office.change((shop) => {
    shop.combos[0]!.price = 15
  })
  // The new price list has another digest than the one the last pull came with, so the minute loop
  // pulls without waiting for the night.
  await refreshIntegrityCatalog(till)
  await till.clock.advance(60_000)
  await vi.waitFor(() => expect(till.db.prepare('SELECT price FROM combos').get()).toEqual({ price: 15 }))
  const pulls = () => office.requests.filter(({ path }) => path === '/api/sync/pull').length
  const before = pulls()
  for (let minute = 0; minute < 5; minute++) await till.clock.advance(60_000)
  await syncOnce(till)
  // Once a pull has come with the new list the loop is quiet again: five minutes add nothing, and
  // the one more is the call just above.
  expect(pulls()).toBe(before + 1)
  stop()
})

test('what was made before the till was connected goes up; what the back office has since changed stays', async () => {
  await syncOnce(till)
  till.db.write((tx) => tx.prepare("INSERT INTO products (id, name, price) VALUES ('own', 'Own', 3)").run())
  // The till still holds the old price of this article. Sending its own articles up must not carry
  // that price along.
  office.change((shop) => {
    shop.products[0]!.price = 7
  })
  await syncCatalogueAtStart(till)
  const priceOf = (id: unknown) => office.shop.products.find((product) => product.id === id)?.price
  expect([priceOf('own'), priceOf(office.shop.products[0]!.id)]).toEqual([3, 7])
  expect(till.db.prepare("SELECT active FROM products WHERE id = 'own'").get()).toEqual({ active: 1 })
})

test('whoever asks for the first list, the articles of a till that is being connected go up before it', async () => {
  till.db.write((tx) => tx.prepare("INSERT INTO products (id, name, price) VALUES ('own', 'Own', 3)").run())
  expect(await ensureMasterFresh(till)).toBe(true)
  expect(till.events.sent.map(({ name }) => name)).toContain('cloud:sync-applied')
  expect(office.shop.products.find(({ id }) => id === 'own')).toMatchObject({ price: 3 })
  // The till's own article makes 61 of the office's 60. It is still active because it went up
  // first; the list that came afterwards already knew it.
  expect([till.db.prepare("SELECT active FROM products WHERE id = 'own'").get(), count('products')]).toEqual([
    { active: 1 },
    61,
  ])
})
