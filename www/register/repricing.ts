/*
 * Keeps the lines of the cart in step with the catalogue and the chosen price list. A reload
 * fetches the catalogue, compares each line with the products still in usePosScreenStore, patches
 * the lines that followed the old values and only then stores the new products. A sync has the
 * back office's catalogue brought in first and ends in that same reload, while a switch of price
 * list works from the products already loaded. Both ways of changing the cart stamp
 * sale.lastLocalEdit and call saveSoon, so that the order follows.
 */
import { type CatalogPrices, grossPriceFor } from '@zoltpos/pos-core/catalog'
import { numberOf, r2 } from '@zoltpos/pos-core/money'
import { api } from '../shell/api'
import { translator } from '../shell/i18n/translator'
import { type CartLine, useCartStore } from './cart'
import { catalogueIndex, firstCategory, UNCATEGORIZED } from './catalogue'
import { tell } from './message'
import { writePriceList } from './order'
import { sale } from './sale'
import { saveSoon } from './saving'
import { type Product, usePosScreenStore } from './screen'

const screen = usePosScreenStore

/** Unlike a sale's price, a list price of 0 is a price here. */
export function catalogPriceForList(product: CatalogPrices, list: number): number {
  // A list other than 2 or 3 takes the base price, and so does a list price that is null. A list
  // price of 0 passes the ?? and stays 0.
  const ofList = list === 2 ? product.price_list2 : list === 3 ? product.price_list3 : null
  const price = numberOf(ofList ?? product.price)
  // Only an explicit 0 means that the price is without VAT: 10.00 at 21 % becomes 12.10. With the
  // field absent the price is taken as it stands.
  return product.price_includes_vat === 0 ? r2(price * (1 + numberOf(product.vat_rate) / 100)) : price
}

/**
 * Prices are floating-point numbers, so 12.1 and 12.100000000000001 have to count as equal, while
 * 12.10 and 12.11 differ.
 */
export const sameCents = (a: number, b: number) => Math.abs(a - b) < 0.005

/**
 * A field is present only if it changes; applyCatalogToCart counts the price changes by that.
 */
type Patch = { id: string; unit_price?: number; vat_rate?: number; product_name?: string }

/** What a new catalogue changes in the cart. A price that somebody set by hand stays. */
export function repriceCartLines(
  lines: readonly CartLine[],
  previous: readonly Product[],
  next: readonly Product[],
  list: number,
): Patch[] {
  if (!lines.length || !next.length) return []
  const before = catalogueIndex(previous).byId
  const after = catalogueIndex(next).byId
  return lines.flatMap((line) => {
    // Lines without a product, lines with a variant and lines whose product has left the catalogue
    // stay as they are.
    const product = line.product_id && !line.variant_id ? after.get(line.product_id) : undefined
    if (!product) return []
    // Undefined for a product that the previous catalogue didn't have, as on the first load.
    // Without an old price and name nothing shows whether the line's own were set by hand, so only
    // its VAT rate can follow.
    const known = before.get(product.id)
    const patch: Patch = { id: line.id }
    if (known && !product.sold_by_weight) {
      const price = catalogPriceForList(product, list)
      const old = catalogPriceForList(known, list)
      // The line follows only if it still has the old catalogue price. When 2.50 becomes 2.80, a
      // line at 2.50 goes to 2.80 and one set to 2.00 keeps 2.00.
      if (sameCents(line.unit_price, old) && !sameCents(old, price)) patch.unit_price = price
    }
    const rate = rateOf(line, known ?? product, product)
    if (rate !== line.vat_rate) patch.vat_rate = rate
    // A name that differs from the old catalogue name was given to the line itself, and is kept.
    if (known && line.product_name === known.name && product.name !== known.name)
      patch.product_name = product.name
    // The id is always in the patch, so a second key means that something changed.
    return Object.keys(patch).length > 1 ? [patch] : []
  })
}

/** A line that is taken away keeps the rate for taking away. */
function rateOf({ vat_rate }: CartLine, before: Product, now: Product): number {
  // With 21 before and 6 for taking away, a line at 6 counts as taken away and gets the new
  // takeaway rate, or the normal one if there is none.
  const away = vat_rate === before.vat_rate_takeaway && vat_rate !== before.vat_rate
  return away ? (now.vat_rate_takeaway ?? now.vat_rate) : now.vat_rate
}

/** Remote lines at this till's prices; `missing` names those that it doesn't sell. */
export function repriceFromCatalog<
  Line extends { product_id?: string | null; name?: string | null; unit_price?: number; vat_rate?: number },
>(
  lines: readonly Line[],
  catalogue: ReadonlyMap<string, { name?: string | null; unit_price: number; vat_rate: number }>,
) {
  const missing: string[] = []
  const items = lines.flatMap((line) => {
    const entry = line.product_id ? catalogue.get(line.product_id) : undefined
    // The entry is spread last, so its price and rate replace those of the remote line; an empty
    // catalogue name leaves the line its own.
    if (entry) return [{ ...line, ...entry, name: entry.name || line.name }]
    missing.push(line.name || line.product_id || '?')
    return []
  })
  return { items, missing }
}

/** Takes a new catalogue into the cart and says how many prices that changed. */
function applyCatalogToCart(next: readonly Product[]) {
  const { items, priceList, patchItems } = useCartStore.getState()
  const patches = repriceCartLines(items, screen.getState().products, next, priceList)
  if (!patches.length) return
  patchItems(patches)
  sale.lastLocalEdit = Date.now()
  saveSoon()
  // New rates and names are taken over without a message; only prices are announced.
  const count = patches.filter(({ unit_price }) => unit_price !== undefined).length
  if (count) tell('ok', translator.t('pos.cart_repriced', { count }), 3000)
}

/** Reads the catalogue. The cart follows its prices. */
export async function reloadCatalog(): Promise<void> {
  const [categories, products] = await Promise.all([api.getCategories(), api.getProducts()])
  // This has to come before setState: the old prices are read from the store, and once the new
  // products are in it no price would seem to have changed.
  applyCatalogToCart(products)
  const { activeCategory } = screen.getState()
  const known = activeCategory === UNCATEGORIZED || categories.some(({ id }) => id === activeCategory)
  screen.setState({
    categories,
    products,
    catalogReady: true,
    catOrder: null,
    dragOrder: null,
    activeCategory: known ? activeCategory : firstCategory(categories, products),
  })
}

/** What else there is to sell, and how much of it. */
export async function reloadExtras(): Promise<void> {
  // Each call catches its own failure, so one that fails doesn't hold back the other three.
  const [combos, additions, inventory, promotions] = await Promise.all([
    api.listCombos().catch(() => null),
    api.listAdditions().catch(() => null),
    api.getInventory().catch(() => null),
    api.listPromotions().catch(() => null),
  ])
  // Spreading false adds nothing, so a list that couldn't be read keeps its former value in the
  // store.
  screen.setState({
    ...(Array.isArray(combos) && { combos }),
    ...(Array.isArray(additions) && { additionsCatalog: additions }),
    ...(Array.isArray(promotions) && { promotions }),
    ...(Array.isArray(inventory) && {
      stock: new Map(inventory.map((row) => [row.product_id, row.qty])),
      stockMin: new Map(inventory.map((row) => [row.product_id, row.min_qty ?? 0])),
    }),
  })
}

/**
 * Tested before NOT_LINKED, so a text that fits both counts as offline. http_503 is offline,
 * http_401 is not_activated.
 */
const OFFLINE = /network|fetch|timeout|offline|abort|econn|enotfound|http_0$|http_5\d\d$/i
const NOT_LINKED = /no_token|http_401|http_403|not_activated/i

/** The cashier asks the back office for its catalogue. */
export async function syncCloudMaster(): Promise<void> {
  if (screen.getState().syncing) return
  screen.setState({ syncing: true })
  try {
    const answer = await api.syncMaster()
    // Thrown so that a refusal and a failed call get their message in the same catch, as does a
    // failure of the reload after it.
    if (!answer.ok) throw new Error(answer.reason)
    await reloadCatalog()
    const done = 'skipped' in answer && answer.skipped
    const { t } = translator
    tell('ok', done ? t('pos.sync_already_uptodate') : t('pos.sync_updated', { count: answer.applied }), 2500)
  } catch (error) {
    const text = error instanceof Error ? error.message : ''
    const kind = OFFLINE.test(text) ? 'offline' : NOT_LINKED.test(text) ? 'not_activated' : 'other'
    const reason = translator.t(`pos.sync_reason.${kind}`)
    tell('err', translator.t('pos.sync_failed', { reason }), 2500)
  } finally {
    // Also after a failure, or the check at the top would refuse every later sync.
    screen.setState({ syncing: false })
  }
}

/** Every line follows the other list, also one that had a price of its own. */
export function switchPriceList(list: number) {
  screen.setState({ showPlPicker: false })
  const { orderId, items, priceList, setPriceList, patchItems } = useCartStore.getState()
  if (list === priceList) return
  setPriceList(list)
  sale.lastLocalEdit = Date.now()
  // Without an order there is nothing to write the list to yet. The write isn't awaited, so the
  // new prices show at once.
  if (orderId) void writePriceList(orderId, list)
  const { byId } = catalogueIndex(screen.getState().products)
  patchItems(
    items.flatMap((line) => {
      const product = line.product_id && !line.variant_id ? byId.get(line.product_id) : undefined
      if (!product || product.sold_by_weight) return []
      const unit_price = grossPriceFor(product, list)
      return sameCents(unit_price, line.unit_price) ? [] : [{ id: line.id, unit_price }]
    }),
  )
  saveSoon()
}

/**
 * Lists count from 1 and their names from 0: list 2 reads plNames[1]. A blank or absent name gives
 * the translated one with the number.
 */
export const plLabel = (list: number): string =>
  screen.getState().plNames[list - 1]?.trim() || translator.t('pos.price_list', { n: list })
