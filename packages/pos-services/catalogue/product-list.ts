/*
 * Defines which products the register offers and with what extra columns, and serves that list
 * once the catalogue is at hand.
 */
import { catalogueAtHand } from '@zoltpos/cloud-sync/pull/master'
import type { LongList } from '@zoltpos/runtime/long-list'
import type { Till } from '@zoltpos/till/till'
import { catalogueList } from './catalogue-list'
import { HAS_VARIANTS, type ListedProduct } from './products'

/**
 * A product in an inactive category is left out; one without a category stays. `variants_from` is
 * the lowest price only if every active variant has its own: 3 and 5 give 3, but 3 and NULL give
 * NULL, as COUNT(v.price) skips NULL.
 */
const productsForSale = catalogueList<ListedProduct>('products_for_sale', {
  table: 'products',
  as: 'p',
  from: 'products p LEFT JOIN categories c ON c.id = p.category_id',
  more: {
    category_name: 'c.name',
    category_color: 'c.color',
    category_icon: 'c.icon',
    has_variants: HAS_VARIANTS,
    // Whoever weighs isn't asked for a variant.
    variants_from: `(SELECT CASE WHEN COUNT(v.price) = COUNT(*) THEN MIN(v.price) END
      FROM product_variants v WHERE v.product_id = p.id AND v.active = 1 AND p.sold_by_weight = 0)`,
  },
  where: 'p.active = 1 AND p.in_assortment = 1 AND (p.category_id IS NULL OR c.active = 1)',
  changes: {
    products: [],
    categories: [],
    // Their stock changes with each sale.
    product_variants: ['product_id', 'active', 'price'],
  },
})

export async function listProducts(till: Till): Promise<LongList<ListedProduct>> {
  await catalogueAtHand(till)
  return productsForSale(till)
}
