import {
  type CatalogPrices,
  catalogSortKey,
  grossPriceFor,
  isSortMode,
  matchesSearch,
  sortProducts,
} from '@zoltpos/pos-core/catalog'
import { r2 } from '@zoltpos/pos-core/money'
import { categoryTree } from '../../icons/category-tree'
import { registerFlags } from '../flags'
import type { Category, Combo, PosScreenState, Product } from '../screen'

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
  // Of two articles with one code the first is sold.
  byBarcode: new Map(products.toReversed().map((product) => [product.barcode?.trim(), product])),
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

/** Categories stand as deep as the shop likes; one whose parent is switched off stands on top. */
const levels = lastAnswer((categories: readonly Category[]) => {
  const roots: Category[] = []
  const below = new Map<string, Category[]>()
  const rootOf = new Map<string, string>()
  const above: Category[] = []
  for (const { category, depth } of categoryTree(categories)) {
    above.length = depth
    for (const { id } of above) below.get(id)!.push(category)
    if (!depth) roots.push(category)
    above.push(category)
    below.set(category.id, [])
    rootOf.set(category.id, above[0]!.id)
  }
  return { roots, below, rootOf }
})

export const rootCategories = (categories: readonly Category[]) => levels(categories).roots

/** Everything below a category, not only what stands directly under it. */
export const subcategories = (categories: readonly Category[], id: string): readonly Category[] =>
  levels(categories).below.get(id) ?? NONE

const NONE: readonly Category[] = []

/** The menus that a category has, as it has articles. */
export function menusOf(combos: readonly Combo[], categories: readonly Category[], activeCategory: string) {
  const shown = new Set([activeCategory, ...subcategories(categories, activeCategory).map(({ id }) => id)])
  return combos.filter(({ category_id }) => category_id && shown.has(category_id))
}

/** Beside a category's own menus: those that stand in no category, or every one where it has none. */
export const otherMenus = (
  combos: readonly Combo[],
  categories: readonly Category[],
  own: readonly Combo[],
): readonly Combo[] =>
  own.length ? combos.filter(({ category_id }) => !categories.some(({ id }) => id === category_id)) : combos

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
    const children = subcategories(categories, activeCategory)
    if (!children.length) return byCategory.get(activeCategory) ?? []
    const shown = new Set<string | null>([activeCategory, ...children.map(({ id }) => id)])
    return products.filter((product) => shown.has(product.category_id))
  },
)

/** What an article costs at least: nobody pays its own price where each variant has another. */
export const listedPrice = (product: CatalogPrices, priceList: number): number =>
  registerFlags().variantsOn && typeof product.variants_from === 'number'
    ? r2(product.variants_from)
    : grossPriceFor(product, priceList)

const sortView = lastAnswer(
  (products: Product[], mode: PosScreenState['sortMode'], priceList: number): Product[] =>
    sortProducts(products, mode, (product) => listedPrice(product.placedAt ?? product, priceList)),
)

/** What the catalogue shows, and in which order. */
export function catalogueView(state: View, priceList: number) {
  const { activeCategory, categories, products, search } = state
  const activeRootId = levels(categories).rootOf.get(activeCategory) ?? activeCategory
  const filteredProducts = filterProducts(products, categories, activeCategory, search)
  const sorted = search ? filteredProducts : sortView(filteredProducts, state.sortMode, priceList)
  return {
    /** The top category, also while one of its subcategories is open. */
    activeRootId,
    activeSubs: subcategories(categories, activeRootId),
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
