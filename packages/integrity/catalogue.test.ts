/*
 * Runs refreshIntegrityCatalog against a back office made of two values that a test can change at
 * will: the list to send and a promise to wait for. The tests then compare the outcome of each
 * refresh with the price that the till goes by.
 */
import { openTestStore } from '@zoltpos/local-db/testing'
import { type CloudRequest, noCloud } from '@zoltpos/till/cloud'
import { testTill } from '@zoltpos/till/testing'
import { expect, test } from 'vitest'
import { loadVerifiedCatalog, previousCatalog, recheckCatalog, refreshIntegrityCatalog } from './catalogue'

const listAt = (cents: number) => JSON.stringify({ p: { pizza: [cents] } })

/** A till whose back office sends the list that the test sets, unless the till names it. */
function openTill() {
  const office = { payload: listAt(1000), wait: Promise.resolve() }
  const request = async ({ path }: CloudRequest) => {
    // Read before the wait, so a question that hangs answers with the list of the moment it was
    // asked. The payload also serves as its own digest.
    const { payload, wait } = office
    await wait
    const has = path.endsWith(`?have=${encodeURIComponent(payload)}`)
    const list = has ? { unchanged: true } : { payload, signed: false, digest: payload }
    return { ok: true, status: 200, json: { ok: true, ...list } } as const
  }
  const till = testTill(openTestStore(), { cloud: { ...noCloud, request } })
  const refresh = () => refreshIntegrityCatalog(till)
  const price = () => loadVerifiedCatalog(till).catalog?.p?.pizza?.[0]
  return { till, office, refresh, price }
}

test('a question that hangs keeps nobody from a newer list, and its late answer replaces none', async () => {
  const { till, office, refresh, price } = openTill()
  await refresh()
  let answer = () => {}
  office.payload = listAt(1100)
  office.wait = new Promise((done) => {
    answer = done
  })
  // Asks second but is answered last, with 1100. By then the third question has stored 1200, so
  // this one is dropped and the list before stays at 1000.
  const older = refresh()
  Object.assign(office, { payload: listAt(1200), wait: Promise.resolve() })
  expect(await Promise.all([refresh(), refresh()])).toEqual(['updated', 'unchanged'])
  answer()
  expect([await older, price(), previousCatalog(till)?.p?.pizza]).toEqual(['unchanged', 1200, [1000]])
})

test('a list that nobody can read replaces none, and one that was spoilt here comes again', async () => {
  const { till, office, refresh, price } = openTill()
  await refresh()
  const { payload } = office
  office.payload = '<h1>We are back soon</h1>'
  expect([await refresh(), price()]).toEqual(['rejected', 1000])
  office.payload = payload
  till.db.write((tx) => tx.prepare("UPDATE integrity_catalog SET payload = 'spoilt'").run())
  recheckCatalog(till)
  // Text that can't be read gives no catalogue, so the refresh sends no digest and gets the whole
  // list, although the row still holds the old digest.
  expect([price(), await refresh(), price()]).toEqual([undefined, 'updated', 1000])
})
