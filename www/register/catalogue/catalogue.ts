import {
  catalogSortKey,
  grossPriceFor,
  isSortMode,
  matchesSearch,
  sortProducts,
} from '@zoltpos/pos-core/catalog'
import type { Category, PosScreenState, Product } from '../screen'

/** The view of the articles without a category. */
export const UNCATEGORIZED = '__uncategorized__'

/** Remembers its last answer, for as long as it is asked the same. */
export function lastAnswer<Input extends readonly unknown[], Output>(compute: (...input: Input) => Output) {
  let asked: Input | undefined
  let answer: Output
  return (...input: Input): Output => {
    if (!asked || input.some((value, at) => !Object.is(value, asked![at]))) {
      answer = compute(...input)
      asked = input
    }
    return answer
  }
}

/** Twenty thousand articles are gone through once for each catalogue, never for a tap. */
export const catalogueIndex = lastAnswer((products: readonly Product[]) => ({
  byId: new Map(products.map((product) => [product.id, product])),
  byCategory: byCategory(products),
  byBarcode: new Map(products.map((product) => [product.barcode?.trim(), product])),
  byName: new Map(products.map((product) => [product.name, product])),
}))

function byCategory(products: readonly Product[]) {
  const groups = new Map<string | null, Product[]>()
  for (const product of products) {
    const group = groups.get(product.category_id)
    if (group) group.push(product)
    else groups.set(product.category_id, [product])
  }
  return groups
}

export const rootCategories = lastAnswer((categories: readonly Category[]) =>
  categories.filter((category) => !category.parent_id),
)

/** Where a visit starts: the first category with something in it. */
export function firstCategory(categories: readonly Category[], products: readonly Product[]): string {
  const { byCategory } = catalogueIndex(products)
  const first = categories.find(({ id }) => byCategory.has(id)) ?? categories[0]
  return first?.id ?? (byCategory.has(null) ? UNCATEGORIZED : '')
}

export type CatalogueView = ReturnType<typeof catalogueView>

type View = Pick<
  PosScreenState,
  'activeCategory' | 'categories' | 'products' | 'search' | 'sortMode' | 'dragOrder' | 'editMode'
>

const filterProducts = lastAnswer(
  (products: Product[], categories: Category[], activeCategory: string, search: string): Product[] => {
    if (search) return products.filter((product) => matchesSearch(product, search))
    const { byCategory } = catalogueIndex(products)
    if (activeCategory === UNCATEGORIZED) return byCategory.get(null) ?? []
    const active = categories.find(({ id }) => id === activeCategory)
    const children = active && !active.parent_id ? subcategories(categories, activeCategory) : []
    if (!children.length) return byCategory.get(activeCategory) ?? []
    const shown = new Set<string | null>([activeCategory, ...children.map(({ id }) => id)])
    return products.filter((product) => shown.has(product.category_id))
  },
)

const sortView = lastAnswer(
  (products: Product[], mode: PosScreenState['sortMode'], priceList: number): Product[] =>
    sortProducts(products, mode, (product) => grossPriceFor(product, priceList)),
)

const subcategories = lastAnswer((categories: readonly Category[], parentId: string) =>
  categories.filter(({ parent_id }) => parent_id === parentId),
)

const NONE: Category[] = []

/** What the catalogue shows, and in which order. */
export function catalogueView(state: View, priceList: number) {
  const { activeCategory, categories, products, search } = state
  const active = categories.find(({ id }) => id === activeCategory)
  const activeRootId = active?.parent_id || activeCategory
  const filteredProducts = filterProducts(products, categories, activeCategory, search)
  const sorted = search ? filteredProducts : sortView(filteredProducts, state.sortMode, priceList)
  return {
    /** The top category, also while one of its subcategories is open. */
    activeRootId,
    activeSubs: active ? subcategories(categories, activeRootId) : NONE,
    filteredProducts,
    sorted,
    visibleProducts: state.dragOrder ?? sorted,
    canDragProducts: state.editMode && !search,
  }
}

export function storedSortMode(categoryId: string): PosScreenState['sortMode'] {
  try {
    const mode = localStorage.getItem(catalogSortKey(categoryId))
    return isSortMode(mode) ? mode : 'manual'
  } catch {
    return 'manual'
  }
}

export function storeSortMode(categoryId: string, mode: PosScreenState['sortMode']) {
  try {
    localStorage.setItem(catalogSortKey(categoryId), mode)
  } catch {
    // Then it lasts until the next category.
  }
}
