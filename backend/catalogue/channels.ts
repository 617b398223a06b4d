/*
 * Gives the interface its calls on the catalogue: categories, products, variants, and the lists
 * that it only reads. The entries keep no rules of their own; they pass their arguments on
 * together with the till and hand back whatever comes, be it a value or a promise. The argument
 * types hold at compile time only, so nothing here checks what really arrives.
 */
import { loadAutoPromos } from '@zoltpos/bill/promotions'
import {
  type CategoryPatch,
  createCategory,
  deleteCategory,
  listCategories,
  type NewCategory,
  updateCategory,
} from '@zoltpos/pos-services/catalogue/categories'
import { listProducts } from '@zoltpos/pos-services/catalogue/product-list'
import {
  createProduct,
  deleteProduct,
  deleteProducts,
  listDeletedProducts,
  type NewProduct,
  type ProductPatch,
  productByBarcode,
  restoreProducts,
  updateProduct,
} from '@zoltpos/pos-services/catalogue/products'
import { listAdditions, listCombos, listInventory } from '@zoltpos/pos-services/catalogue/reference'
import {
  consumeVariant,
  listVariants,
  releaseVariant,
  variantCodes,
} from '@zoltpos/pos-services/catalogue/variants'
import type { Till } from '@zoltpos/till/till'

/**
 * The table stays bound to the till it was built with, so another till needs another table.
 * Combos, additions and promotions get just the store, the other entries the whole till. The keys
 * are what callers ask by, so a renamed key has to be renamed there too.
 */
export const catalogueChannels = (till: Till) => ({
  'db:categories:list': () => listCategories(till),
  'db:categories:create': (category: NewCategory) => createCategory(till, category),
  'db:categories:update': (id: string, patch: CategoryPatch) => updateCategory(till, id, patch),
  'db:categories:delete': (id: string) => deleteCategory(till, id),

  'db:products:list': () => listProducts(till),
  'db:products:by-barcode': (code: string) => productByBarcode(till, code),
  'db:products:create': (product: NewProduct) => createProduct(till, product),
  'db:products:update': (id: string, patch: ProductPatch) => updateProduct(till, id, patch),
  'db:products:delete': (id: string) => deleteProduct(till, id),
  'db:products:delete-many': (ids: string[]) => deleteProducts(till, ids),
  'db:products:list-deleted': () => listDeletedProducts(till),
  'db:products:restore': (ids: string | string[]) => restoreProducts(till, ids),

  'db:variants:list': (productId: string) => listVariants(till, productId),
  'db:variants:codes': () => variantCodes(till),
  'db:variants:consume': (variantId: string, qty: number) => consumeVariant(till, variantId, qty),
  'db:variants:release': (variantId: string, qty: number) => releaseVariant(till, variantId, qty),

  'db:inventory:list': () => listInventory(till),
  'db:combos:list': () => listCombos(till.db),
  'db:additions:list': () => listAdditions(till.db),
  'db:promotions:list': () => loadAutoPromos(till.db),
})
