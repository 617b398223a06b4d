/*
 * Replaces what a web page said about its lines with the till's own catalogue data for one price
 * list, and returns lines it can't match separately as `missing`.
 */
import type { WebLine } from '@zoltpos/cloud-sync/orders/incoming'
import { grossPriceFor } from '@zoltpos/pos-core/catalog'
import type { IntakeItem } from '@zoltpos/pos-core/intake'
import { repriceFromCatalog } from '../register/cart/repricing'
import { api } from '../shell/api'

/** Lines that a guest chose on a web page, under this till's names, prices and rates. */
export async function repricedLines(lines: readonly WebLine[], priceList: number) {
  const products = await api.getProducts()
  // Keyed by text, since a `Map` doesn't treat 5 and "5" as the same key.
  const catalogue = new Map(
    products.map((product) => [
      String(product.id),
      {
        product_id: product.id,
        name: product.name,
        unit_price: grossPriceFor(product, priceList),
        vat_rate: product.vat_rate ?? 0,
      },
    ]),
  )
  const { items, missing } = repriceFromCatalog(lines, catalogue)
  return { items: items as IntakeItem[], missing }
}
