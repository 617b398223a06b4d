import { type CatalogPrices, grossPriceFor, hasScaleNumber } from '@zoltpos/pos-core/catalog'
import { isPricedElsewhere } from '@zoltpos/pos-core/fiscal-belgium/device-id'
import { numberOf, r2 } from '@zoltpos/pos-core/money'
import { priceListNamesIn } from '@zoltpos/pos-core/price-list-names'
import { translator } from '../../shell/i18n/translator'
import { catalogueIndex } from '../catalogue/catalogue'
import { withPrice } from '../codes/scan-codes'
import { isUnsent } from '../courses'
import { tell } from '../message'
import { writePriceList } from '../order'
import { isAvoirLine } from '../sale'
import { type Product, usePosScreenStore } from '../screen'
import { type CartLine, useCartStore } from './cart'
import { hasPaidPart } from './charged'
import { saveSoon } from './saving'

const screen = usePosScreenStore

/** Unlike a sale's price, a list price of 0 is a price here. */
function catalogPriceForList(product: CatalogPrices, list: number): number {
  const ofList = list === 2 ? product.price_list2 : list === 3 ? product.price_list3 : null
  const price = numberOf(ofList ?? product.price)
  return product.price_includes_vat === 0 ? r2(price * (1 + numberOf(product.vat_rate) / 100)) : price
}

const sameCents = (a: number, b: number) => Math.abs(a - b) < 0.005

type Patch = {
  id: string
  unit_price?: number
  discount_value?: number
  vat_rate?: number
  product_name?: string
}

/** What somebody has paid a part of keeps its price: the next guest would pay the difference. */
const isRepriced = (line: CartLine) => Boolean(line.product_id && !line.variant_id && !hasPaidPart(line))

/** What a new catalogue changes in the cart. A price that somebody set by hand stays. */
function repriceCartLines(
  lines: readonly CartLine[],
  previous: readonly Product[],
  next: readonly Product[],
  list: number,
): Patch[] {
  if (!lines.length || !next.length) return []
  const before = catalogueIndex(previous).byId
  const after = catalogueIndex(next).byId
  return lines.flatMap((line) => {
    const product = isRepriced(line) ? after.get(line.product_id!) : undefined
    if (!product) return []
    const known = before.get(product.id)
    const patch: Patch = { id: line.id }
    if (known && !product.sold_by_weight && !isPricedElsewhere(line.origin_device)) {
      const price = catalogPriceForList(product, list)
      const old = catalogPriceForList(known, list)
      if (sameCents(line.unit_price, old) && !sameCents(old, price))
        Object.assign(patch, withPrice(line, price))
    }
    const rate = rateOf(line, known ?? product, product)
    if (rate !== line.vat_rate) patch.vat_rate = rate
    if (known && line.product_name === known.name && product.name !== known.name)
      patch.product_name = product.name
    return Object.keys(patch).length > 1 ? [patch] : []
  })
}

/** A line that is taken away keeps the rate for taking away. */
function rateOf({ vat_rate }: CartLine, before: Product, now: Product): number {
  if (now.vat_out_of_scope === 1) return 0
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
    if (entry) return [{ ...line, ...entry, name: entry.name || line.name }]
    missing.push(line.name || line.product_id || '?')
    return []
  })
  return { items, missing }
}

/**
 * Takes a new catalogue into the cart and says how many prices that changed. What was ordered stays what it was ordered as:
 * only what is being rung up follows, and an article that is `corrected` before the guest's eyes.
 */
export function applyCatalogToCart(next: readonly Product[], corrected?: string) {
  const { items, priceList, patchItems } = useCartStore.getState()
  const { products, prepaidLines } = screen.getState()
  if (prepaidLines.length) return
  const following = items.filter((line) => isUnsent(line) || (corrected && line.product_id === corrected))
  const patches = repriceCartLines(following, products, next, priceList)
  if (!patches.length) return
  patchItems(patches)
  saveSoon()
  const count = patches.filter(({ unit_price }) => unit_price !== undefined).length
  if (count) tell('ok', translator.t('pos.cart_repriced', { count }), 3000)
}

/** What a scale has priced stands on the pack. */
const isFromLabel = ({ unit_price }: CartLine, product: Product, list: number) =>
  screen.getState().scaleMode === 'price' &&
  hasScaleNumber(product) &&
  !sameCents(Math.abs(unit_price), grossPriceFor(product, list))

/** Every line follows the other list, also one that had a price of its own, but for what was priced elsewhere or paid. */
export function switchPriceList(list: number) {
  screen.setState({ showPlPicker: false })
  const { orderId, items, priceList, setPriceList, patchItems } = useCartStore.getState()
  if (list === priceList) return
  setPriceList(list)
  if (orderId) void writePriceList(orderId, list)
  const { byId } = catalogueIndex(screen.getState().products)
  patchItems(
    items.flatMap((line) => {
      const product = isRepriced(line) ? byId.get(line.product_id!) : undefined
      if (!product || product.sold_by_weight || isPricedElsewhere(line.origin_device)) return []
      if (isFromLabel(line, product, priceList)) return []
      const price = grossPriceFor(product, list)
      const unit_price = isAvoirLine(line) ? -Math.abs(price) : price
      return sameCents(unit_price, line.unit_price) ? [] : [{ id: line.id, ...withPrice(line, unit_price) }]
    }),
  )
  saveSoon()
}

export const plLabel = (list: number): string =>
  priceListNamesIn(translator.language, screen.getState().plNames)[list - 1]?.trim() ||
  translator.t('pos.price_list', { n: list })
