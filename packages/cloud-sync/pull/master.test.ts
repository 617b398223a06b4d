/*
 * Plays a back office that hands out its catalogue, and checks what a sync makes of it: the result
 * it reports and the products that the till then sells. The reply function given to `start` picks
 * an answer by the cursor in the request, where null means the first page. `sync` moves the till's
 * clock on meanwhile, since retries pause on that clock.
 */
import { openTestStore } from '@zoltpos/local-db/testing'
import type { CloudRequest } from '@zoltpos/till/cloud'
import { testTill } from '@zoltpos/till/testing'
import { expect, test } from 'vitest'
import { pushProductUpsert } from '../catalogue/catalog-outbox'
import { accepted, refused, testCloud, unreachable } from '../line/testing'
import { syncMasterOnce } from './master'

const product = (id: string, more = {}) => ({ id, name: id, price: 10, category_id: 'c', ...more })
const first = (products: object[], more = {}) =>
  accepted({ ok: true, rev: 'r1', paged: true, categories: [{ id: 'c', name: 'C' }], products, ...more })
/**
 * The `rev` has to equal that of `first`: a different one counts as a catalogue that changed on
 * the way.
 */
const page = (products: object[], more = {}) => accepted({ ok: true, rev: 'r1', products, ...more })

const cursorOf = ({ path }: CloudRequest) => new URLSearchParams(path.split('?')[1]).get('after_id')

function start(reply: (cursor: string | null, ask: CloudRequest) => ReturnType<typeof accepted>) {
  const cloud = testCloud((ask) => reply(cursorOf(ask), ask))
  const till = testTill(openTestStore(), { cloud })
  const names = () =>
    till.db
      .prepare<{ name: string }>('SELECT name FROM products WHERE active = 1 ORDER BY rowid')
      .all()
      .map(({ name }) => name)
  /** Runs a sync to its end, with the pauses that it makes. */
  const sync = async () => {
    // Not awaited yet: a retry pauses on the till's clock, which stands still until the loop moves
    // it.
    const running = syncMasterOnce(till)
    for (let second = 0; second < 60; second++) await till.clock.advance(1000)
    return running
  }
  return { till, cloud, names, sync }
}

test('a large catalogue comes in pages; a product on two of them counts once, as it came last', async () => {
  const { names, sync } = start((cursor) =>
    cursor
      ? page([product('b'), product('a', { name: 'A2' })])
      : first([product('a')], { has_more: true, next_after_id: 'a', total_products: 2 }),
  )
  expect(await sync()).toEqual({ ok: true, applied: 3 })
  // `a` keeps its place from the first page and takes its name from the second, so it stays ahead
  // of `b`.
  expect(names()).toEqual(['A2', 'b'])
})

test('a catalogue that changes on the way starts again, but not for ever', async () => {
  let changes = 1
  const { names, sync } = start((cursor) => {
    if (!cursor) return first([product('a')], { has_more: true, next_after_id: 'a' })
    return changes-- > 0 ? refused(409) : page([product('b')])
  })
  expect(await sync()).toMatchObject({ ok: true })
  expect(names()).toEqual(['a', 'b'])
  // Nine refusals outlast the four passes that one sync makes; the single one above cost only one
  // pass.
  changes = 9
  expect(await sync()).toMatchObject({ ok: false, reason: 'rev_unstable' })
})

// The second page gives back the cursor it was asked with, or ends with one product where two were
// announced. A 503 is tried three times before it counts, a 403 once.
test.each([
  ['bad_cursor', () => page([], { has_more: true, next_after_id: 'a' })],
  ['incomplete', () => page([])],
  ['network_error', () => unreachable],
  ['http_503', () => refused(503)],
  ['http_403', () => refused(403)],
])('a catalogue that ends with %s changes nothing', async (reason, answer) => {
  const { till, names, sync } = start((cursor) =>
    cursor ? answer() : first([product('a')], { has_more: true, next_after_id: 'a', total_products: 2 }),
  )
  expect(await sync()).toEqual({ ok: false, applied: 0, reason })
  expect([names(), till.settings.get('cloud.master_rev')]).toEqual([[], null])
})

test('a page is asked again while the trouble may pass', async () => {
  // Two refusals leave the third and last try, after pauses of one and two seconds.
  let failures = 2
  const { sync } = start(() => (failures-- > 0 ? refused(502) : first([product('a')])))
  expect(await sync()).toMatchObject({ ok: true })
})

test('the same revision is not applied twice, and an emptied till asks for everything', async () => {
  const { till, cloud, sync } = start((_, { path }) =>
    path.includes('rev=r1') ? accepted({ ok: true, unchanged: true }) : first([product('a')]),
  )
  await sync()
  expect(await sync()).toEqual({ ok: true, applied: 0, skipped: true })
  till.db.write((tx) => tx.prepare('DELETE FROM products').run())
  expect(await sync()).toMatchObject({ applied: 2 })
  // Asked without a revision, then with `r1`, then without one again because no product was left.
  expect(cloud.asked.filter(({ path }) => path.startsWith('/api/pos/sync/master'))).toHaveLength(3)
})

test('what the master no longer lists is not sold, unless a change of it still waits', async () => {
  let listed = [product('a'), product('b'), product('c')]
  // Each answer needs a new revision, or the second sync would be skipped as already known.
  let rev = 0
  const { till, cloud, names, sync } = start(() => first(listed, { rev: `r${rev++}` }))
  await sync()
  const { reply } = cloud
  // The upload that fails here leaves the change of `b` waiting, so only `c` goes when the list
  // shrinks to `a`.
  cloud.reply = () => unreachable
  await pushProductUpsert(till, product('b'))
  cloud.reply = reply
  listed = [product('a')]
  await sync()
  expect(names()).toEqual(['a', 'b'])
})
