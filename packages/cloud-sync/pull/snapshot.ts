/*
 * Fetches a snapshot from the back office and writes one, from there or from another till, into
 * the local store. A snapshot that is applied without a question gets one first and then waits in
 * turn behind other pulls. Its long sections are sifted down to what is new, all of it becomes a
 * list of parts, and writeParts has them written by the sections of sections.ts. Items that were
 * known already count as applied too.
 */
import { type Fields, fieldsOf, itemsOf, recordsOf, textOf } from '@zoltpos/pos-core/fields'
import type { Till } from '@zoltpos/till/till'
import { asking, type Question } from '../line/question'
import { pullRequest } from '../line/shop-link'
import { isCustomerNews } from '../people/snapshot-people'
import { type CatalogueNews, newProducts, newStock, newVariants, repriced, together } from './catalogue-parts'
import { pullInTurn, sift, writeParts } from './portions'
import { notWaiting } from './sections'

interface ApplyOptions {
  /** The snapshot came from another till: what belongs to one register stays out. */
  fromPeer?: boolean
  /** Under which it was asked for; without one it is as new as this moment. */
  question?: Question
}

/** Everything that the back office knows, or what has changed since a UTC time. `ok` false on any failure. */
export async function pullCloudSnapshot(
  { cloud, log }: Pick<Till, 'cloud' | 'log'>,
  since: string | null,
): Promise<Fields> {
  const answer = await cloud.request({ ...pullRequest(since), background: true })
  if (answer.ok) return fieldsOf(answer.json)
  log.warn('[cloud] pull sync failed:', answer.reason)
  // Has the shape that apply refuses, so a failed pull can be passed on as it is and writes
  // nothing.
  return { ok: false }
}

/**
 * These have parts of their own and are kept out of 'rest'. A name missing here would travel whole
 * in the one part that is never cut up.
 */
const LONG = new Set([
  'categories',
  'products',
  'variants',
  'stock',
  'customers',
  'pricing_rules',
  'product_prices',
])
const OF_ONE_REGISTER = new Set(['fiscal_config', 'idle_config'])

/** Writes a snapshot; a section that it doesn't carry stays as it is. */
export const applyCloudSnapshot = (
  till: Till,
  snapshot: Fields,
  { fromPeer = false, question }: ApplyOptions = {},
): Promise<{ applied: number }> =>
  question === undefined
    ? asking(till, (now) => applyCloudSnapshot(till, snapshot, { fromPeer, question: now }))
    : pullInTurn(till, () => apply(till, snapshot, fromPeer, question))

async function apply(till: Till, snapshot: Fields, fromPeer: boolean, question: Question) {
  // Only a plain true counts; a missing or other value ends here, before any progress is told.
  if (snapshot.ok !== true) return { applied: 0 }
  const { parts, known } = await catalogueNews(till, question, snapshot)
  const people = itemsOf(snapshot.customers) ?? []
  progress(till, 'customers', people.length, people.length)
  const promotions = recordsOf(snapshot.promotions) ?? []
  progress(till, 'promotions', promotions.length, promotions.length)
  const changed = await sift(people, isCustomerNews(till.db))
  parts.push({ section: 'customers', items: changed })
  const short = Object.entries(snapshot).filter(
    ([name]) => !LONG.has(name) && !(fromPeer && OF_ONE_REGISTER.has(name)),
  )
  parts.push({ section: 'rest', items: [Object.fromEntries(short)] })
  const { server_time, company } = snapshot
  // Stands last, so the time of the snapshot is noted after its contents have had their turn.
  // Another till's time and company id say nothing about this one.
  if (!fromPeer) parts.push({ section: 'received', items: [{ server_time, company }] })
  // Customers that didn't change are added by hand: of 10 sent with 3 changed, 7 count here and
  // the 3 come through writeParts.
  const applied = known + people.length - changed.length + (await writeParts(till, question, parts))
  // A key of the shop's tills that was made for another company must not survive a move.
  if (!fromPeer && fieldsOf(company).id) till.peers.checkKey()
  return { applied }
}

const progress = ({ events }: Till, section: string, done: number, total: number) =>
  total > 0 && events.emit('cloud:sync-progress', { section, done, total })

async function catalogueNews(till: Till, question: Question, snapshot: Fields): Promise<CatalogueNews> {
  const { db } = till
  const categories = notWaiting(db, 'categories', itemsOf(snapshot.categories) ?? [])
  progress(till, 'categories', categories.length, categories.length)

  // An empty list counts as priced too; only a snapshot with neither list is unpriced.
  const isPriced = Array.isArray(snapshot.pricing_rules) || Array.isArray(snapshot.product_prices)
  const source = isPriced ? 'priced snapshot' : 'unpriced snapshot'
  const prices = isPriced ? [await repriced(till, question, snapshot, 'pull')] : []

  const products = notWaiting(db, 'products', itemsOf(snapshot.products) ?? [])
  const looked = (count: number) => progress(till, 'products', count, products.length)
  looked(0)
  // The categories go along because they aren't written yet when the products are compared with
  // the store.
  const changed = await newProducts(db, source, products, categories, looked)
  // Stock without a product id is dropped before it is compared.
  return together(
    { parts: [{ section: 'categories', items: categories }, ...prices], known: 0 },
    { parts: [{ section: source, items: changed }], known: products.length - changed.length },
    await newVariants(db, itemsOf(snapshot.variants) ?? [], products, changed),
    await newStock(
      db,
      (recordsOf(snapshot.stock) ?? []).filter(({ product_id }) => textOf(product_id)),
    ),
  )
}
