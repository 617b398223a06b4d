import { priceEffective } from '@zoltpos/cloud-sync/catalogue/service-prices'
import type { Item, Shop } from './shop'

const cents = (price: unknown) => Math.round(Number(price ?? 0) * 100)

/** What an article costs to take away or delivered, in cents, by the shop's rules. */
function servicePrice({ pricingRules, productPrices }: Shop, product: Item, service: string): number {
  const rules = pricingRules.filter(({ service_type }) => service_type === service)
  const change =
    productPrices.find((each) => each.product_id === product.id && each.service_type === service) ??
    rules.findLast(({ category_id }) => category_id && category_id === product.category_id) ??
    rules.findLast(({ scope }) => scope === 'all')
  const by = { mode: String(change?.mode), value: Number(change?.value) }
  return cents(priceEffective(Number(product.price), by))
}

/** The prices that the shop's tills may sell at, for them to compare their sales with. */
export function priceList(shop: Shop): string {
  const byId = (items: Item[], entryOf: (item: Item) => unknown) =>
    Object.fromEntries(items.map((item) => [item.id, entryOf(item)]))
  return JSON.stringify({
    p: byId(shop.products, (product) => [
      cents(product.price),
      servicePrice(shop, product, 'takeaway'),
      servicePrice(shop, product, 'delivery'),
      Number(Boolean(product.sold_by_weight)),
      Number(product.active !== 0),
    ]),
    vr: byId(shop.variants, ({ product_id, price }) => [product_id, cents(price)]),
    c: byId(shop.combos, ({ price }) => cents(price)),
    pr: shop.promotions.map(({ id }) => id),
  })
}
