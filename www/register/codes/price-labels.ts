/*
 * Turns a label that carries a price or a weight into a cart line, or into a refund line in refund
 * mode. Both try functions parse the code first, then look its article up through findByBarcode,
 * and answer false with nothing changed when either step fails, which leaves the code open to
 * other readings. Past that point they answer true even if no line was added, as when the
 * supervisor's approval is not given or a variant is sold out. Mode, default course and price list
 * are read from the stores during the scan.
 */
import { grossPriceFor } from '@zoltpos/pos-core/catalog'
import { toThousandths } from '@zoltpos/pos-core/refund-quantities'
import { ofKilograms, weightUnitOf } from '@zoltpos/pos-core/weight'
import { articleName } from '../../format/article-name'
import { formatMoney } from '../../format/money'
import { type Answer, api } from '../../shell/api'
import { playScanSound } from '../../shell/i18n/sounds'
import { translator } from '../../shell/i18n/translator'
import { requireSupervisor } from '../../state/supervisor'
import { addAvoirLine, addLine, listPrice, soldAs, warnLowStock } from '../cart/adding'
import { useCartStore } from '../cart/cart'
import { isOutOfStock, variantPrice, weightText } from '../cart/line-rules'
import { catalogueIndex } from '../catalogue/catalogue'
import { tell } from '../message'
import { usePosScreenStore } from '../screen'
import { markdownLinePrice, parseMarkdownBarcode, parseScaleBarcode, scaleBarcodeApplies } from './scan-codes'

// Labels that carry a price or a weight. True: the code was one. Typed by hand, the price is the cashier's own.

const SHOWN_MS = 1500

/**
 * Goes through the products that the screen holds now, so a reloaded catalogue counts from the
 * next call.
 */
const listed = (code: string) => catalogueIndex(usePosScreenStore.getState().products).byBarcode.get(code)

export const isListed = (code: string) => listed(code) !== undefined

/** The main process may wait for the back office before it answers; what the register knows needs no answer. */
export const findByBarcode = async (code: string): Promise<Answer<'db:products:by-barcode'>> =>
  listed(code) ?? (await api.getProductByBarcode(code))

export async function tryScaleBarcode(code: string, typed = false): Promise<boolean> {
  const { scaleMode, defaultCourse: course, refundMode } = usePosScreenStore.getState()
  const label = parseScaleBarcode(code, scaleMode)
  if (!label) return false
  // The label pads the article number to five digits: "01234" is looked up as it stands, then as
  // "1234". A number of zeros alone would strip to nothing, so it is kept whole.
  const short = label.plu.replace(/^0+/, '') || label.plu
  const product = (await findByBarcode(label.plu)) ?? (await findByBarcode(short))
  if (!product || !scaleBarcodeApplies(product, scaleMode)) return false

  const weighed = scaleMode === 'weight'
  // A weight label takes its price from the list, so only a typed price label needs approval. True
  // without a line means that the code was dealt with, not that it was unknown.
  if (typed && !weighed && !refundMode && !(await requireSupervisor('discount'))) return true
  const unit = weightUnitOf(product)
  // A weight label of 1250 is 1.25 kg before the conversion to the article's unit; a price label
  // of 150 is one piece at 1.50.
  const qty = weighed ? ofKilograms(label.value / 1000, unit) : 1
  const unit_price = weighed ? listPrice(product) : label.value / 100
  const product_name = weighed ? `${product.name} ${weightText(qty, unit)}` : product.name
  // The scale had the first price list, whichever one the customer has.
  const scalePrice = grossPriceFor(product, 1)
  // Works the quantity back from the price: 3.00 on a label at a list price of 12.00 is 0.25 of
  // the unit. Without a list price, or with one of zero, there is nothing to divide by and the
  // weight stays undefined.
  const weight = weighed || !scalePrice ? undefined : toThousandths(unit_price / scalePrice)
  const line = { ...soldAs(product, { weighed, weight }), product_name, qty, unit_price }
  if (refundMode) {
    addAvoirLine(line)
    return true
  }
  addLine({ ...line, course })
  playScanSound()
  const detail = weighed ? ` ${qty.toFixed(3)} ${unit}` : ` · ${formatMoney(unit_price)}`
  // The confirmation gives way when warnLowStock answers true.
  if (!warnLowStock(product)) tell('ok', `+ ${articleName(product)}${detail}`, SHOWN_MS)
  return true
}

export async function tryMarkdownBarcode(code: string, qty = 1, typed = false): Promise<boolean> {
  const label = parseMarkdownBarcode(code)
  const product = label && (await findByBarcode(label.barcode))
  if (!product) return false
  const { defaultCourse: course, refundMode } = usePosScreenStore.getState()
  const { matched_variant: variant } = product
  const named = (own: string) => (variant ? `${own} · ${variant.name}` : own)
  const name = named(product.name)
  const shown = named(articleName(product))
  const catalogue = variant ? variantPrice(variant, useCartStore.getState().priceList) : listPrice(product)
  // A sticker above the catalogue's price is ignored: at 2.00 in the catalogue and 2.50 on the
  // sticker, 2.00 is charged.
  const charged = Math.min(catalogue, label.price)
  const isCheaper = charged < catalogue && !refundMode
  if (typed && isCheaper && !(await requireSupervisor('discount'))) return true
  const count = Math.max(1, qty)
  if (refundMode) {
    addAvoirLine({ ...soldAs(product), product_name: name, qty: count, unit_price: charged })
    return true
  }
  if (variant && isOutOfStock(variant)) {
    tell('err', translator.t('pos.scan_soldout', { name: shown }), 2000)
    return true
  }
  // A sale keeps the catalogue's price and carries the difference as a discount, whereas the
  // refund above takes the charged price directly.
  const price = markdownLinePrice(catalogue, label.price, count)
  addLine({
    ...soldAs(product),
    product_name: name,
    qty: count,
    course,
    variant_id: variant?.id,
    variant_name: variant?.name,
    ...price,
  })
  // The line is already in the cart, so the sale neither waits for the stock call nor stops when
  // it fails.
  if (variant) void api.consumeVariantStock(variant.id, count).catch(() => {})
  playScanSound()
  if (!warnLowStock(product)) tell('ok', `+ ${shown} · ${formatMoney(charged)}`, SHOWN_MS)
  return true
}
