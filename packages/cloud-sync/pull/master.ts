import { listBeforePrices } from '@zoltpos/integrity/catalogue'
import { type Fields, fieldsOf, itemsOf, recordsOf, textOf } from '@zoltpos/pos-core/fields'
import { messageOf } from '@zoltpos/pos-core/message-of'
import { pause } from '@zoltpos/runtime/clock'
import { singleFlight } from '@zoltpos/runtime/memory'
import type { CloudAnswer } from '@zoltpos/till/cloud'
import type { Till } from '@zoltpos/till/till'
import { pendingCatalogIds, pushFullCatalog, retryCatalogOutbox } from '../catalogue/catalog-outbox'
import { asking, type Question } from '../line/question'
import { goneProducts, newProducts, repriced } from './catalogue-parts'
import { pullInTurn, writeParts } from './portions'
import { notWaiting } from './sections'

// The whole catalogue under one revision. Asking again with that revision costs next to nothing, so every list may ask.

type MasterResult = { ok: true; applied: number; skipped?: true } | { ok: false; applied: 0; reason: string }

const PAGE_SIZE = '200'
const MOST_PAGES = 2000
const MOST_PASSES = 4
const SECOND = 1000

type Asking = Pick<Till, 'cloud' | 'clock' | 'log'>

/** Whoever asks ignores the answer: the till shows what it has, and hears when there is something new. */
export const ensureMasterFresh = (till: Till): Promise<boolean> =>
  till.cloud.throttled('master', async () => {
    const { ok, applied } = await syncMasterOnce(till)
    if (applied > 0) till.events.emit('cloud:sync-applied')
    return ok
  })

/** Before a list is shown. Only a till without articles waits for them: the others sell, whatever the line does. */
export async function catalogueAtHand(till: Till) {
  const fresh = ensureMasterFresh(till).catch(() => false)
  if (!till.db.prepare('SELECT 1 FROM products LIMIT 1').get()) await fresh
}

/** A call while one runs gets that run's answer. */
export const syncMasterOnce = singleFlight(syncMaster)

async function syncMaster(till: Till): Promise<MasterResult> {
  if (!till.cloud.token()) return { ok: false, applied: 0, reason: 'no_token' }
  try {
    await pushOwnCatalogue(till)
  } catch (error) {
    till.log.warn('[catalog] full push error:', error)
    return { ok: false, applied: 0, reason: messageOf(error) }
  }
  // An emptied till needs everything, whatever it had before.
  const known = till.db.prepare('SELECT 1 FROM products LIMIT 1').get()
    ? till.settings.text('cloud.master_rev')
    : ''
  return asking(till, async (question) => {
    const master = await pullMasterSnapshot(till, known)
    if (master.ok !== true) return { ok: false, applied: 0, reason: textOf(master.reason) || 'pull_failed' }
    if (master.unchanged || (known && textOf(master.rev) === known)) {
      return { ok: true, applied: 0, skipped: true }
    }
    await listBeforePrices(till)
    return { ok: true, applied: await applyMasterSnapshot(till, question, master) }
  })
}

const failed = (reason: string) => ({ ok: false, reason })

/** All pages of one revision as one master. A revision that moves on the way starts it again. */
async function pullMasterSnapshot(till: Asking, rev: string): Promise<Fields> {
  for (let pass = 0; pass < MOST_PASSES; pass++) {
    const first = await fetchMasterPage(till, { limit: PAGE_SIZE, ...(rev && { rev }) }, 180 * SECOND)
    if (first === 'rev_changed') continue
    if (first.ok !== true || first.unchanged || first.paged !== true) return first
    if (!textOf(first.rev)) return failed('paged_without_rev')
    const rest = await collectPages(till, first)
    if (rest !== 'rev_changed') return rest
  }
  return failed('rev_unstable')
}

async function collectPages(till: Asking, first: Fields): Promise<Fields | 'rev_changed'> {
  const products = new Map<string, Fields>()
  const collect = (page: Fields) => {
    for (const item of recordsOf(page.products) ?? []) products.set(textOf(item.id), item)
  }
  collect(first)
  const snapshot = textOf(first.rev)
  const fp = textOf(first.fp)
  let page = first
  for (let pages = 0; page.has_more; pages++) {
    const after_id = textOf(page.next_after_id)
    if (!after_id || pages >= MOST_PAGES) return failed('bad_cursor')
    const query = { limit: PAGE_SIZE, after_id, snapshot, ...(fp && { fp }) }
    const next = await fetchMasterPage(till, query, 60 * SECOND)
    if (next === 'rev_changed') return next
    if (next.failed) return next
    if (textOf(next.rev) !== snapshot) return 'rev_changed'
    if (next.ok !== true) return failed(textOf(next.reason) || 'pull_failed')
    collect(next)
    if (next.has_more && textOf(next.next_after_id) === after_id) return failed('bad_cursor')
    page = next
  }
  const total = first.total_products
  if (typeof total === 'number' && total !== products.size) return failed('incomplete')
  return {
    ok: true,
    rev: first.rev,
    generated_at: first.generated_at,
    categories: first.categories ?? [],
    products: [...products.values()],
    additions: first.additions,
    pricing_rules: first.pricing_rules,
    product_prices: first.product_prices,
  }
}

/** One page, tried three times while the trouble may pass. `failed` marks what came from the way, not the answer. */
async function fetchMasterPage(
  { cloud, clock, log }: Asking,
  query: Record<string, string>,
  timeoutMs: number,
): Promise<Fields | 'rev_changed'> {
  const path = `/api/pos/sync/master?${new URLSearchParams(query)}`
  for (let attempt = 1; ; attempt++) {
    const answer = await cloud.request({ path, timeoutMs, background: true })
    if (answer.status === 409) return 'rev_changed'
    if (answer.ok) return fieldsOf(answer.json)
    log.warn('[cloud] master page failed:', answer.reason)
    if (attempt === 3 || !mayPass(answer)) return { ...failed(reasonOf(answer)), failed: true }
    await pause(clock, attempt * SECOND)
  }
}

type Refusal = Extract<CloudAnswer, { ok: false }>
const mayPass = ({ status }: Refusal) => status === 0 || status === 429 || status >= 500
const reasonOf = ({ status, reason }: Refusal) => (status < 300 ? reason : `http_${status}`)

/** Makes the till's catalogue that of the master, but for what still waits to go up. */
const applyMasterSnapshot = (till: Till, question: Question, master: Fields): Promise<number> =>
  pullInTurn(till, async () => {
    const categories = itemsOf(master.categories)
    const products = itemsOf(master.products)
    if (master.ok !== true || !categories || !products) return 0
    const { db } = till
    const { categories: waiting } = pendingCatalogIds(db)
    const isListed = new Set([...waiting, ...categories.map(({ id }) => textOf(id))])
    const sold = new Set(products.map(({ id }) => textOf(id)))
    const items = notWaiting(db, 'products', products).map((item) => ({
      ...item,
      category_id: isListed.has(textOf(item.category_id)) ? item.category_id : null,
    }))
    const changed = await newProducts(db, 'master', items, categories)
    const gone = await goneProducts(db, sold)
    const { rev, generated_at, additions } = master
    const written = await writeParts(till, question, [
      {
        section: 'master categories',
        items: notWaiting(db, 'categories', categories).map((item) => ({ ...item, active: 1 })),
      },
      await repriced(till, question, master, 'master'),
      { section: 'master', items: changed },
      { section: 'gone products', items: gone },
      { section: 'rest of master', items: [{ rev, generated_at, additions }] },
    ])
    return items.length - changed.length + written
  })

/**
 * Once: what the till made before it knew its back office goes up. Whoever asks for the first master, this comes before
 * it: an article that the master lacks is no longer sold.
 */
async function pushOwnCatalogue(till: Till) {
  const { settings, log } = till
  if (settings.flag('cloud.catalog_full_pushed')) return
  const { categories, products } = await pushFullCatalog(till, await isInBackOffice(till))
  settings.set('cloud.catalog_full_pushed', '1')
  log.info(`[catalog] full reconciliation push: ${categories} cats, ${products} prods`)
}

/** Once a master was applied, an article that it lacks was taken off there and must not come back from here. */
async function isInBackOffice(till: Till): Promise<(id: unknown) => boolean> {
  const sells = till.db.prepare(
    'SELECT 1 FROM products WHERE active = 1 UNION ALL SELECT 1 FROM categories WHERE active = 1 LIMIT 1',
  )
  if (!sells.get() || till.settings.get('cloud.master_synced_at') !== null) return () => true
  const master = await pullMasterSnapshot(till, '')
  if (master.ok !== true) throw new Error(textOf(master.reason) || 'pull_failed')
  const items = [...(itemsOf(master.categories) ?? []), ...(itemsOf(master.products) ?? [])]
  const known = new Set(items.map(({ id }) => textOf(id)))
  return (id) => known.has(textOf(id))
}

/** Once, 3 s after start: what waits goes up, then the master comes down. */
export async function syncCatalogueAtStart(till: Till): Promise<void> {
  const { log } = till
  await retryCatalogOutbox(till).catch(() => {})
  try {
    const result = await syncMasterOnce(till)
    if (result.ok) log.info(`[master] boot sync applied=${result.applied} skipped=${result.skipped ?? false}`)
    else log.warn('[master] boot sync failed:', result.reason)
  } catch (error) {
    log.warn('[master] boot sync error:', error)
  }
}
