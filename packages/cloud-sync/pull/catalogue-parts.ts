import type { Db } from '@zoltpos/local-db/store'
import { type Fields, recordsOf, textOf } from '@zoltpos/pos-core/fields'
import { numberOf } from '@zoltpos/pos-core/money'
import { letOthers } from '@zoltpos/runtime/turns'
import type { Till } from '@zoltpos/till/till'
import { isNews, type ProductSource, productRows, variantRows } from '../catalogue/catalogue-rows'
import { type BasePriced, servicePrices, storeServicePricing } from '../catalogue/service-prices'
import { type Question, writeAnswer } from '../line/question'
import { type Part, sift } from './portions'

// What of a pulled catalogue the till doesn't have yet: looking is done in between, so that little is left to write.

export interface CatalogueNews {
  parts: Part[]
  /** Items that the till has as they were sent. */
  known: number
}

/** Keeps the rules and answers the products whose takeaway or delivery price they change. */
export async function repriced(
  { db, log }: Pick<Till, 'db' | 'log'>,
  question: Question,
  { pricing_rules, product_prices }: Fields,
  source: 'pull' | 'master',
): Promise<Part> {
  try {
    writeAnswer({ db }, question, (tx) =>
      storeServicePricing(tx, recordsOf(pricing_rules) ?? [], recordsOf(product_prices) ?? []),
    )
  } catch (error) {
    log.error(`[pricing] recompute (${source}) failed:`, error)
  }
  const pricesOf = servicePrices(db)
  const page = db.prepare<BasePriced & { id: string; price_list2: unknown; price_list3: unknown }>(
    'SELECT id, category_id, price, price_list2, price_list3 FROM products WHERE id > ? ORDER BY id LIMIT 100',
  )
  const items: Fields[] = []
  for (let products = page.all(''); products.length; products = page.all(products.at(-1)?.id)) {
    for (const { id, price_list2, price_list3, ...product } of products) {
      const prices = pricesOf({ id, ...product })
      if (prices.price_list2 !== price_list2 || prices.price_list3 !== price_list3)
        items.push({ id, ...prices })
    }
    await letOthers()
  }
  return { section: 'service prices', items }
}

/** Products that are on sale here and not in the list. */
export async function goneProducts(db: Db, sold: ReadonlySet<string>): Promise<Fields[]> {
  const page = db.prepare<{ rowid: number; id: string }>(
    'SELECT rowid, id FROM products WHERE rowid > ? AND +active = 1 ORDER BY rowid LIMIT 1000',
  )
  const gone: Fields[] = []
  for (let products = page.all(0); products.length; products = page.all(products.at(-1)?.rowid)) {
    gone.push(...products.flatMap(({ id }) => (sold.has(id) ? [] : [{ id }])))
    await letOthers()
  }
  return gone
}

export const newProducts = (
  db: Db,
  source: ProductSource,
  products: Fields[],
  newCategories: Fields[],
  looked?: (count: number) => void,
) => sift(products, isNews(db, 'products', productRows(db, source, newCategories)), looked)

/** A list of variants is always the whole one: a variant that it lacks is no longer sold. */
export async function newVariants(
  db: Db,
  variants: Fields[],
  products: Fields[],
  changedProducts: Fields[],
): Promise<CatalogueNews> {
  if (variants.length === 0) return { parts: [], known: 0 }
  const idsOf = (items: Fields[]) => new Set(items.map(({ id }) => textOf(id)))
  const [coming, changed, seen] = [idsOf(products), idsOf(changedProducts), new Set<string>()]
  const isProduct = db.prepare('SELECT 1 FROM products WHERE id = ?')
  const isNew = isNews(db, 'product_variants', variantRows(db))
  const items = await sift(variants, (variant) => {
    const product = textOf(variant.product_id)
    if (!coming.has(product) && !isProduct.get(product)) return false
    seen.add(textOf(variant.id))
    // What a variant costs more is told from its product's price, which may be about to change.
    return changed.has(product) || isNew(variant)
  })
  const gone = db
    .prepare<{ id: string }>('SELECT id FROM product_variants WHERE active = 1')
    .all()
    .filter(({ id }) => !seen.has(id))
  return {
    parts: [
      { section: 'variants', items },
      { section: 'gone variants', items: gone },
    ],
    known: seen.size - items.length,
  }
}

export async function newStock(db: Db, levels: Fields[]): Promise<CatalogueNews> {
  const find = db.prepare('SELECT qty, min_qty FROM inventory WHERE product_id = ?')
  const items = await sift(levels, ({ product_id, qty, low_threshold }) => {
    const known = find.get(textOf(product_id))
    const isTracked = qty !== null && qty !== undefined && qty !== ''
    return isTracked
      ? known?.qty !== Number(qty) || known.min_qty !== numberOf(low_threshold)
      : known !== undefined
  })
  return { parts: [{ section: 'stock', items }], known: levels.length - items.length }
}

/** The parts of several kinds of news, in their order. */
export const together = (...news: CatalogueNews[]): CatalogueNews => ({
  parts: news.flatMap(({ parts }) => parts),
  known: news.reduce((sum, { known }) => sum + known, 0),
})
