/*
 * Pulls what the back office knows and writes it into the till's database. pullCloudSnapshot
 * fetches the fields, in full or since a given time, and applyCloudSnapshot writes them section by
 * section in one transaction, adding up what its helpers wrote. The order counts: categories go in
 * before the products that refer to them, products before the variants that are compared with
 * their price, and service prices are computed after these. Categories and products with local
 * changes still waiting to go up are skipped. The module event and the key check follow once the
 * transaction is over.
 */
import type { Row, Tx } from '@zoltpos/local-db/store'
import { numberOf, r2 } from '@zoltpos/pos-core/money'
import { applyCloudStock } from '@zoltpos/pos-services/orders/stock'
import type { Till } from '@zoltpos/till/till'
import { pendingCatalogIds } from './catalog-outbox'
import { categoryWriter, productWriter, writeEach } from './catalogue-rows'
import {
  type Fields,
  fieldsOf,
  firstOf,
  flagOr,
  numberOr,
  recordsOf,
  textOf,
  textOrNull,
  translationsOf,
  trimmedOrNull,
} from './fields'
import { recomputeServicePrices, storeServicePricing } from './service-prices'
import { applyNotices, applyShifts, applyStaff, upsertCloudCustomers } from './snapshot-people'
import { applyCompany, applyModules, applyRegister, applySettings } from './snapshot-settings'
import { applyTimeclockRow } from './timeclock'

/**
 * Without options the snapshot counts as the back office's own. With `fromPeer`, applyRegister and
 * applyCompany are told of it, and the check of the tills' shared key is left out.
 */
export interface ApplyOptions {
  /** The snapshot came from another till: what belongs to one register stays out. */
  fromPeer?: boolean
}

/** Everything that the back office knows, or what has changed since a UTC time. `ok` false on any failure. */
export async function pullCloudSnapshot(
  { cloud, log }: Pick<Till, 'cloud' | 'log'>,
  since: string | null,
): Promise<Fields> {
  // A null or empty `since` asks for everything and gets three minutes instead of 45 seconds. The
  // time is encoded because a character such as "+" would change its meaning in a query.
  const answer = await cloud.request({
    path: `/api/sync/pull?stock_untracked=1${since ? `&since=${encodeURIComponent(since)}` : ''}`,
    timeoutMs: since ? 45_000 : 180_000,
  })
  if (answer.ok) return fieldsOf(answer.json)
  log.warn('[cloud] pull sync failed:', answer.reason)
  // applyCloudSnapshot turns this away at its first line, so a failed pull can be handed on
  // without changing a row.
  return { ok: false }
}

/** Writes a snapshot in one transaction; a section that it doesn't carry stays as it is. */
export function applyCloudSnapshot(
  till: Till,
  snapshot: Fields,
  { fromPeer = false }: ApplyOptions = {},
): { applied: number } {
  // Needs exactly true: a body without `ok`, or with 1 in its place, writes nothing.
  if (snapshot.ok !== true) return { applied: 0 }
  const { applied, modulesChanged } = till.db.write((tx) => {
    let applied = applyCatalogue(till, tx, snapshot)
    const customers = recordsOf(snapshot.customers)
    // A missing section is null and is passed over; an empty list still goes through, though
    // progress stays silent for it.
    if (customers) {
      progress(till, 'customers', customers.length, customers.length)
      applied += upsertCloudCustomers(tx, customers)
    }
    applied += applyStaff(till, tx, recordsOf(snapshot.pos_employees) ?? [])
    applySettings(tx, snapshot)
    // Null is handed on here instead of becoming an empty list, because an empty list of
    // promotions switches all of them off.
    applied += applyPromotions(till, tx, recordsOf(snapshot.promotions))
    applyRegister(till, tx, snapshot, fromPeer)
    const modulesChanged = applyModules(tx, snapshot.modules)
    applied += applyNotices(tx, recordsOf(snapshot.employee_notifications) ?? [])
    applied += applyShifts(tx, recordsOf(snapshot.employee_shifts) ?? [])
    for (const period of recordsOf(snapshot.timeclock_corrections) ?? []) {
      // One period that fails doesn't stop those after it. It is left out of the count, as is one
      // for which applyTimeclockRow returns nothing truthy.
      const written = tx.attempt(() => applyTimeclockRow(tx, period, till.clock.now()))
      if (written.ok && written.value) applied++
    }
    applyCompany(till, tx, snapshot, fromPeer)
    return { applied, modulesChanged }
  })
  // Waits until the write has returned, so that a listener which reads the flags again finds the
  // new ones.
  if (modulesChanged) till.events.emit('flags:changed')
  // A key of the shop's tills that was made for another company must not survive a move.
  if (!fromPeer && fieldsOf(snapshot.company).id) till.peers.checkKey()
  return { applied }
}

/**
 * A section with nothing in it sends no event, which spares listeners a division by a total of
 * zero.
 */
export const progress = ({ events }: Till, section: string, done: number, total: number) =>
  total > 0 && events.emit('cloud:sync-progress', { section, done, total })

function applyCatalogue(till: Till, tx: Tx, snapshot: Fields): number {
  const { log } = till
  const pending = pendingCatalogIds(tx)
  // An item without an id is none, and one that was changed here waits for its own way up.
  const taken = (items: unknown, waiting: Set<string>) =>
    (recordsOf(items) ?? []).filter(({ id }) => textOf(id) && !waiting.has(textOf(id)))

  const categories = taken(snapshot.categories, pending.categories)
  progress(till, 'categories', categories.length, categories.length)
  let applied = writeEach(categories, log, '[sync] cat upsert fail:', categoryWriter(tx))

  // Null means that the section didn't come, an empty list that it came without entries. Either
  // list, even an empty one, is enough for prices to be computed again below.
  const rules = recordsOf(snapshot.pricing_rules)
  const prices = recordsOf(snapshot.product_prices)
  const priced = rules !== null || prices !== null
  const products = taken(snapshot.products, pending.products)
  // Must come after the categories are written: snapshotColumns reads their ids right here, and a
  // category added later would be unknown to the products.
  const writeProduct = productWriter(tx, snapshotColumns(tx, priced))
  let done = 0
  applied += writeEach(products, log, '[sync] prod upsert fail:', (item) => {
    // Reports at every 50th product, and the call after the loop reports the end: 120 products
    // give 0, 50, 100 and 120. The counter rises before the write, so a product that fails moves
    // the progress on too.
    if (done % 50 === 0) progress(till, 'products', done, products.length)
    done++
    writeProduct(item)
  })
  progress(till, 'products', products.length, products.length)

  applied += applyVariants(till, tx, recordsOf(snapshot.variants) ?? [])
  applied += applyCloudStock(tx, recordsOf(snapshot.stock) ?? [])
  if (priced) {
    // A failure in the pricing is caught and logged, so the products and variants written before
    // it still stand.
    const computed = tx.attempt(() => {
      storeServicePricing(tx, rules ?? [], prices ?? [])
      recomputeServicePrices(tx)
    })
    if (!computed.ok) log.error('[pricing] recompute (pull) failed:', computed.error)
  }
  return applied
}

/**
 * Builds the function that productWriter gets for the columns of one product: `item` is what came
 * in, `known` the row that the till already has, undefined for a new product.
 */
function snapshotColumns(tx: Tx, priced: boolean) {
  // Read once for all products. A product whose category isn't in the table gets null, not an id
  // that leads nowhere.
  const categories = new Set(idsOf(tx, 'SELECT id FROM categories'))
  return (item: Fields, known: Row | undefined) => ({
    category_id: categories.has(textOf(item.category_id)) ? textOf(item.category_id) : null,
    price: numberOr(firstOf(item.price_tarif, item.price), 0),
    // Made from the price by the rules that came along; without any, the base price counts.
    price_list2: priced ? (known?.price_list2 as number | null) : null,
    price_list3: priced ? (known?.price_list3 as number | null) : null,
    cost: numberOr(firstOf(item.price_wholesale, item.cost), 0),
    barcode: textOrNull(firstOf(item.ean, item.barcode)),
    notes: textOrNull(item.notes),
    active: flagOr(item.active, (known?.active as number | undefined) ?? 1),
    in_assortment: numberOr(item.in_assortment, 1),
    // The order of the articles is the till's own.
    sort_order: (known?.sort_order as number | undefined) ?? 0,
  })
}

const idsOf = (tx: Tx, sql: string) =>
  tx
    .prepare<{ id: string }>(sql)
    .all()
    .map(({ id }) => id)

function applyVariants({ log }: Till, tx: Tx, variants: Fields[]): number {
  // A missing section and an empty one look the same here, and neither switches a variant off.
  if (variants.length === 0) return 0
  let applied = 0
  const seen = new Set<string>()
  const findProduct = tx.prepare('SELECT price FROM products WHERE id = ?')
  for (const item of variants) {
    const id = textOf(item.id)
    const product = findProduct.get(textOf(item.product_id))
    // Skipped before it is noted as seen: a variant whose product the till doesn't have is
    // switched off below if it was active.
    if (!id || !product) continue
    // Noted before the write, so a variant whose update fails keeps its old row active.
    seen.add(id)
    // The modifier stored below is the distance from the product's own price: with a product at
    // 10, a variant at 12.50 gets 2.50 and one at 8 gets -2. It is worked out from the price in
    // the table, hence after the products are written.
    const price = r2(numberOf(item.price))
    // Both branches of the statement set `active` to 1, so a variant that was switched off earlier
    // comes back when it is listed again.
    const written = tx.attempt(() =>
      tx
        .prepare(
          `INSERT INTO product_variants (id, product_id, name, price, price_modifier, variant_type, barcode, sku,
             axis1_name, axis1_value, axis2_name, axis2_value, stock_qty, sort_order, active)
           VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, 1)
           ON CONFLICT(id) DO UPDATE SET product_id = excluded.product_id, name = excluded.name,
             price = excluded.price, price_modifier = excluded.price_modifier,
             variant_type = excluded.variant_type, barcode = excluded.barcode, sku = excluded.sku,
             axis1_name = excluded.axis1_name, axis1_value = excluded.axis1_value,
             axis2_name = excluded.axis2_name, axis2_value = excluded.axis2_value,
             stock_qty = excluded.stock_qty, sort_order = excluded.sort_order, active = 1`,
        )
        .run(
          id,
          textOf(item.product_id),
          textOf(item.label),
          price,
          r2(price - numberOf(product.price)),
          textOf(item.variant_type) || 'other',
          trimmedOrNull(item.barcode),
          trimmedOrNull(item.sku),
          trimmedOrNull(item.axis1_name),
          trimmedOrNull(item.axis1_value),
          trimmedOrNull(item.axis2_name),
          trimmedOrNull(item.axis2_value),
          numberOr(item.stock_qty, null),
          numberOr(item.sort_order, 0),
        ),
    )
    if (written.ok) applied++
    else log.error('[sync] variant upsert fail:', written.error)
  }
  // A list with at least one variant counts as complete: whatever is active and wasn't seen is
  // switched off, not deleted. The ids are all read before the first update changes the set being
  // selected.
  for (const id of idsOf(tx, 'SELECT id FROM product_variants WHERE active = 1')) {
    if (!seen.has(id)) tx.prepare('UPDATE product_variants SET active = 0 WHERE id = ?').run(id)
  }
  return applied
}

function applyPromotions(till: Till, tx: Tx, promotions: Fields[] | null): number {
  if (!promotions) return 0
  progress(till, 'promotions', promotions.length, promotions.length)
  // Everything goes off first, and each promotion that is written switches itself on again. One
  // that is no longer listed, or can't be written, stays off; an empty list leaves none active.
  tx.prepare('UPDATE promotions SET active = 0 WHERE active = 1').run()
  // The filter does the writing and its length is the count: of three promotions with one failure,
  // two are applied.
  return promotions.filter((item) => tx.attempt(() => writePromotion(tx, item)).ok).length
}

/**
 * Gives 0 or 1, as SQLite has no boolean type. Other values, such as 2 or the text "true", count
 * as no.
 */
const isYes = (value: unknown) => (value === 1 || value === '1' || value === true ? 1 : 0)

/**
 * Without a type a promotion is a percentage, and without a target it applies to all. The caller
 * runs this inside an attempt, so an error that is thrown here costs one promotion.
 */
function writePromotion(tx: Tx, item: Fields) {
  tx.prepare(
    `INSERT INTO promotions (id, name, name_translations, type, value, buy_qty, free_qty, fixed_price,
       requires_coupon, requires_loyalty, applies_to, applies_id, starts_at, ends_at, active, updated_at)
     VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, 1, datetime('now'))
     ON CONFLICT(id) DO UPDATE SET name = excluded.name, name_translations = excluded.name_translations,
       type = excluded.type, value = excluded.value, buy_qty = excluded.buy_qty, free_qty = excluded.free_qty,
       fixed_price = excluded.fixed_price, requires_coupon = excluded.requires_coupon,
       requires_loyalty = excluded.requires_loyalty, applies_to = excluded.applies_to,
       applies_id = excluded.applies_id, starts_at = excluded.starts_at, ends_at = excluded.ends_at, active = 1,
       updated_at = excluded.updated_at`,
  ).run(
    textOf(item.id),
    textOf(item.name),
    translationsOf(item.name_translations),
    textOf(item.type) || 'percent',
    numberOr(item.value, null),
    numberOr(item.buy_qty, null),
    numberOr(item.free_qty, null),
    numberOr(item.fixed_price, null),
    isYes(item.requires_coupon),
    isYes(item.requires_loyalty),
    textOf(item.applies_to) || 'all',
    textOrNull(item.applies_id),
    textOrNull(item.starts_at),
    textOrNull(item.ends_at),
  )
}
