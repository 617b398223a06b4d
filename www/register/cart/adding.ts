import { bottlesAt } from '@zoltpos/pos-core/cart-lines'
import { grossPriceFor } from '@zoltpos/pos-core/catalog'
import { toThousandths } from '@zoltpos/pos-core/refund-quantities'
import { rungUpAs, stockOf, weightUnitOf } from '@zoltpos/pos-core/weight'
import { articleName } from '../../format/article-name'
import { formatMoney } from '../../format/money'
import { api } from '../../shell/api'
import { playScanSound } from '../../shell/i18n/sounds'
import { translator } from '../../shell/i18n/translator'
import { openDialog } from '../dialogs/open'
import { registerFlags } from '../flags'
import { tell } from '../message'
import { sale, staff } from '../sale'
import { type Category, type Combo, type Product, usePosScreenStore, type Variant } from '../screen'
import { type NewCartLine, useCartStore } from './cart'
import { variantPrice, weightText } from './line-rules'
import { saveSoon } from './saving'

const screen = () => usePosScreenStore.getState()

/** Shows at once and is written behind. Answers the line's id. */
export function addLine(line: NewCartLine): string {
  const id = useCartStore.getState().addItem(line)
  saveSoon()
  return id
}

/** Digits that no key has ended belong to nothing, and would stand in front of the next ones: 3 and 2 × make 32. */
const forgetDigits = () => usePosScreenStore.setState({ entry: '' })

export function tapProduct(product: Product): Promise<boolean> {
  forgetDigits()
  return addProduct(product)
}

/**
 * A tap on an article, or its code: asks for its weight or its variant first, where it has one. True: it is in the
 * cart, and nobody has said anything about it.
 */
export async function addProduct(product: Product): Promise<boolean> {
  const { variantsOn, weighingOn } = registerFlags()
  if (weighingOn && product.sold_by_weight) {
    openDialog('weighing', { product })
    return false
  }
  // Only articles that have variants wait for an answer.
  if (variantsOn && product.has_variants !== 0) {
    const { orderId } = useCartStore.getState()
    const variants = await api.listVariants(product.id)
    // The first tap of a visit may be quicker than the counter's order.
    if (orderId && useCartStore.getState().orderId !== orderId) return false
    if (variants.length) {
      openDialog('variants', { product, variants })
      return false
    }
  }
  return addProductDirect(product)
}

/** What a line takes from its article. It is a piece, unless somebody says that it was weighed. */
export const soldAs = (product: Product, how: Parameters<typeof rungUpAs>[1] = { weighed: false }) => ({
  product_id: product.id,
  vat_rate: product.vat_rate,
  ordered_as: how.weighed || product.sold_by_weight ? rungUpAs(product, how) : null,
})

/** Adds without asking, in the waiting quantity. In return mode it is a return line. */
export function addProductDirect(product: Product, variant?: Variant | null): boolean {
  const unit_price = variant ? variantPrice(variant, useCartStore.getState().priceList) : listPrice(product)
  const qty = takePendingQty()
  const product_name = variant ? `${product.name} · ${variant.name}` : product.name
  if (screen().refundMode && unit_price >= 0) {
    const id = addAvoirLine({ ...soldAs(product), product_name, qty, unit_price })
    if (variant) sale.avoirVariants.set(id, variant.id)
    return false
  }
  addLine({
    ...soldAs(product),
    product_name,
    qty,
    unit_price,
    bottles: bottlesAt(unit_price),
    course: screen().defaultCourse,
    variant_id: variant?.id,
    variant_name: variant?.name,
  })
  playScanSound()
  const details = { product_name, qty, unit_price }
  logCart('cart.item_add', details)
  if (variant?.id) void api.consumeVariantStock(variant.id, qty).catch(ignore)
  return !warnLowStock(product)
}

/** The selling price of the cart's price list. */
export const listPrice = (product: Product) => grossPriceFor(product, useCartStore.getState().priceList)

export const logCart = (action: string, details: object) =>
  void api
    .logActivity({
      action,
      staffId: staff()?.id,
      entity: 'order',
      entityId: useCartStore.getState().orderId ?? undefined,
      details,
    })
    .catch(ignore)

const ignore = () => {}

/** Returned goods, at the price of a sale. Answers the line's id. */
export function addAvoirLine(goods: NewCartLine): string {
  const { product_name: name, qty, unit_price: price } = goods
  const label = translator.t('pos.avoir.line') || 'RETOUR'
  const known = new Set(useCartStore.getState().items.map((line) => line.id))
  const id = addLine({
    ...goods,
    product_name: `${label} — ${name}`,
    unit_price: -Math.abs(price),
    course: screen().defaultCourse,
  })
  if (!known.has(id)) sale.avoirIds.add(id)
  playScanSound()
  tell('ok', `${label} −${formatMoney(Math.abs(price) * qty)}`, 1600)
  return id
}

/** A typed quantity is that many pieces of the same weight. */
export function addWeightedProduct(product: Product, pieceWeight: number) {
  const qty = toThousandths(pieceWeight * takePendingQty())
  const product_name = `${product.name} ${weightText(qty, weightUnitOf(product))}`
  const line = { ...soldAs(product, { weighed: true }), product_name, qty, unit_price: listPrice(product) }
  if (screen().refundMode) addAvoirLine(line)
  else addLine({ ...line, course: screen().defaultCourse })
}

/** A fixed menu. */
export function addCombo(combo: Combo) {
  forgetDigits()
  addLine({
    product_name: combo.name,
    qty: takePendingQty(),
    unit_price: combo.price,
    vat_rate: combo.vat_rate,
    course: screen().defaultCourse,
    combo_id: combo.id,
  })
}

/** An amount typed by hand for a department. */
export function addDepartment(category: Category, unit_price: number, vat_rate: number) {
  forgetDigits()
  addLine({
    product_name: category.name,
    qty: takePendingQty(),
    unit_price,
    vat_rate,
    course: screen().defaultCourse,
  })
}

/** Says so when an article in the cart runs low; true when it did. Nothing is refused. */
export function warnLowStock(product: Product): boolean {
  const { id } = product
  const stock = screen().stock.get(id)
  if (stock === undefined) return false
  const least = screen().stockMin.get(id) ?? 0
  const { items } = useCartStore.getState()
  const inCart = items.reduce((sum, line) => (line.product_id === id ? sum + stockOf(line) : sum), 0)
  const left = toThousandths(stock - inCart)
  const name = articleName(product)
  if (left < 0 || (left === 0 && least <= 0)) tell('err', translator.t('pos.stock_out_warn', { name }), 3500)
  else if (least > 0 && left <= least) tell('err', translator.t('pos.stock_left', { n: left, name }), 3500)
  else return false
  return true
}

/** For the next article, whatever that is. */
export const keepPendingQty = (qty: number) =>
  usePosScreenStore.setState({ pendingQty: qty > 1 ? qty : null })

/** The quantity typed for the next article, which it is used up by; 1 without one. */
export function takePendingQty(): number {
  const { pendingQty } = screen()
  if (pendingQty !== null) usePosScreenStore.setState({ pendingQty: null })
  return pendingQty && pendingQty > 0 ? pendingQty : 1
}
