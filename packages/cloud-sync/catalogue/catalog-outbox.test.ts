/*
 * Pins down how catalogue changes wait in `catalog_outbox` until the back office takes them. Each
 * test gives a till on a fresh store a scripted cloud, pushes changes, and reads the waiting rows
 * or the requests that the cloud recorded. The till's clock moves only when a test advances it,
 * which decides both the order of the rows and when a failed one is due again.
 */
import { openTestStore } from '@zoltpos/local-db/testing'
import { testTill } from '@zoltpos/till/testing'
import { expect, test } from 'vitest'
import { accepted, refused, testCloud, unreachable } from '../line/testing'
import {
  pendingCatalogIds,
  pushCategoryUpsert,
  pushFullCatalog,
  pushProductDelete,
  pushProductUpsert,
  retryCatalogOutbox,
} from './catalog-outbox'

const soup = (price: number) => ({ id: 'soup', name: 'Soup', price, active: 1 })
/**
 * Oldest change first; the key settles the order of rows written at the same moment, as the clock
 * may not have moved between them.
 */
const waiting = (till: ReturnType<typeof testTill>) =>
  till.db
    .prepare<{ entity_key: string; payload: string | null; attempts: number }>(
      'SELECT entity_key, payload, attempts FROM catalog_outbox ORDER BY updated_at, entity_key',
    )
    .all()

// The row has the whole article as last edited, so 4 and 5 are never sent later. A delete takes
// the place of the waiting edit, and its id still counts as pending. `attempts` stays 0 because an
// unreachable cloud isn't counted as a failed attempt, unlike a 500.
test('edits made offline wait as one change, the last one', async () => {
  const till = testTill(openTestStore(), { cloud: testCloud(() => unreachable) })
  for (const price of [4, 5, 6]) await pushProductUpsert(till, soup(price), 'ada')
  expect(waiting(till)).toHaveLength(1)
  expect(JSON.parse(waiting(till)[0]!.payload!)).toMatchObject({
    staff_id: 'ada',
    id: 'soup',
    price: 6,
    cost: 0,
  })

  await pushProductDelete(till, 'soup')
  expect(waiting(till)).toEqual([{ entity_key: 'product_delete:soup', payload: null, attempts: 0 }])
  expect(pendingCatalogIds(till.db).products).toEqual(new Set(['soup']))
})

// The answer to price 4 comes when the row already has price 5. Removing the row by its key alone
// would lose the 5, which the cloud never got.
test('an edit made while an older one is on its way stays queued', async () => {
  const cloud = testCloud()
  const till = testTill(openTestStore(), { cloud })
  let arrive = () => {}
  cloud.reply = () => new Promise((done) => (arrive = () => done(accepted())))
  const first = pushProductUpsert(till, soup(4))
  cloud.reply = () => unreachable
  const second = pushProductUpsert(till, soup(5))
  arrive()
  await Promise.all([first, second])
  expect(JSON.parse(waiting(till)[0]!.payload!).price).toBe(5)
})

// Bread is queued a second earlier, so the replay sends it first and hangs on its answer while
// soup goes from 4 to 5. Once bread is answered, the replay must not send the 4 that was waiting
// when it began.
test('an article that is edited while others are sent again never gets its older price back', async () => {
  const cloud = testCloud(() => unreachable)
  const till = testTill(openTestStore(), { cloud })
  await pushProductUpsert(till, { ...soup(1), id: 'bread' })
  await till.clock.advance(1000)
  await pushProductUpsert(till, soup(4))
  let arrive = () => {}
  cloud.reply = () => new Promise((done) => (arrive = () => done(accepted())))
  const replay = retryCatalogOutbox(till)
  const answerBread = arrive
  cloud.reply = () => accepted()
  // Awaited before bread is answered: a push that waited for the running replay would hang here.
  await pushProductUpsert(till, soup(5))
  answerBread()
  await replay
  expect((cloud.asked.at(-1)!.body as { price: number }).price).toBe(5)
  expect(waiting(till)).toEqual([])
})

// The 422 for soup isn't final while its category is itself waiting. Editing the category a second
// later puts it behind soup in the queue, so a replay purely by age would offer soup first and be
// refused. The empty queue and the unset `cloud.force_full_pull` show that soup was delivered, not
// dropped.
test('an article waits for its category, which the back office takes only later', async () => {
  const known: unknown[] = []
  let isWell = false
  const cloud = testCloud(({ path, body }) => {
    if (path === '/api/pos/products') return known.includes('soups') ? accepted() : refused(422)
    if (!isWell) return refused(500)
    known.push((body as { id: string }).id)
    return accepted()
  })
  const till = testTill(openTestStore(), { cloud })
  const category = pushCategoryUpsert(till, { id: 'soups', name: 'Soups' })
  await pushProductUpsert(till, { ...soup(4), category_id: 'soups' })
  await category
  await till.clock.advance(1000)
  await pushCategoryUpsert(till, { id: 'soups', name: 'Soups of the day' })
  expect(waiting(till).map(({ entity_key }) => entity_key)).toEqual(['product:soup', 'category:soups'])
  isWell = true
  await retryCatalogOutbox(till)
  expect(waiting(till)).toEqual([])
  expect(till.settings.get('cloud.force_full_pull')).toBeNull()
})

// Unlike a 500, a 422 with no category waiting ends the change at once. The till then differs from
// the back office, hence the full pull.
test('a refusal for good drops the change, says so, and asks for a full pull', async () => {
  const till = testTill(openTestStore(), { cloud: testCloud(() => refused(422, 'price too high')) })
  await pushProductUpsert(till, soup(4))
  expect(waiting(till)).toEqual([])
  expect(till.settings.flag('cloud.force_full_pull')).toBe(true)
  expect(till.db.prepare('SELECT action, entity, entity_id, details FROM activity_log').all()).toEqual([
    {
      action: 'cloud.catalog_rejected',
      entity: 'product',
      entity_id: 'soup',
      details: '{"op":"product","status":422,"reason":null}',
    },
  ])
})

test('a replay stops where nobody answers, and leaves alone what failed five times until an hour has passed', async () => {
  const cloud = testCloud(() => refused(500))
  const till = testTill(openTestStore(), { cloud })
  for (const id of ['a', 'b', 'c']) {
    await pushCategoryUpsert(till, { id, name: id })
    await till.clock.advance(1000)
  }
  // The push itself was the first attempt, so four replays make five. A 500 doesn't end a replay:
  // all three rows are tried each time.
  for (let i = 0; i < 4; i++) await retryCatalogOutbox(till)
  expect(waiting(till).map(({ attempts }) => attempts)).toEqual([5, 5, 5])
  expect(await retryCatalogOutbox(till)).toEqual({ tried: 0, ok: 0 })

  cloud.asked.length = 0
  // The request is recorded before the reply is asked for, so length 1 is the first request: `a`
  // is accepted, `b` finds nobody, and `c` is not asked. `immediate` passes over the wait after
  // five failures.
  cloud.reply = () => (cloud.asked.length === 1 ? accepted() : unreachable)
  expect(await retryCatalogOutbox(till, { immediate: true })).toEqual({ tried: 2, ok: 1 })
  expect(cloud.asked).toHaveLength(2)

  cloud.reply = () => accepted()
  expect(await retryCatalogOutbox(till)).toEqual({ tried: 0, ok: 0 })
  // One second more than an hour, in milliseconds; `b` and `c` are then due again.
  await till.clock.advance(3_601_000)
  expect(await retryCatalogOutbox(till)).toEqual({ tried: 2, ok: 2 })
})

test('a till without a token queues nothing', async () => {
  const till = testTill(openTestStore())
  await pushProductUpsert(till, soup(4))
  expect(pendingCatalogIds(till.db).products.size).toBe(0)
})

// The rows are inserted directly, so nothing is queued beforehand. The one waiting row is the
// article that was tried; the other two are neither sent nor queued.
test('without a line the push of the whole catalogue ends at its first article', async () => {
  const cloud = testCloud(() => unreachable)
  const till = testTill(openTestStore(), { cloud })
  till.db.write((tx) => {
    for (const id of ['a', 'b', 'c']) tx.prepare('INSERT INTO products (id, name) VALUES (?, ?)').run(id, id)
  })
  await expect(pushFullCatalog(till, () => false)).rejects.toThrow('network_error')
  expect([cloud.asked.length, waiting(till).length]).toEqual([1, 1])
})
