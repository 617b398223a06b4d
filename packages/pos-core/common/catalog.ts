import { numberOf, r2 } from './money'
import { searchText } from './spelling'
import { parseTranslations } from './translations'

export interface CatalogPrices {
  price?: number | null
  price_list2?: number | null
  price_list3?: number | null
  /** 0 when VAT comes on top; missing counts as included. */
  price_includes_vat?: number | null
  vat_rate?: number | null
  /** What the cheapest variant costs; null unless each has a price of its own. */
  variants_from?: number | null
}

export const pricesOf = ({
  price,
  price_list2,
  price_list3,
  price_includes_vat,
  vat_rate,
  variants_from,
}: CatalogPrices) => ({ price, price_list2, price_list3, price_includes_vat, vat_rate, variants_from })

/** The selling price on price list 1, 2 or 3, VAT included. Where list 2 or 3 has no price, the first one counts. */
export function grossPriceFor(product: CatalogPrices, list: number): number {
  const ofList = list === 2 ? product.price_list2 : list === 3 ? product.price_list3 : null
  const price = numberOf(ofList) || numberOf(product.price)
  if (product.price_includes_vat !== 0) return price
  return r2(price * (1 + numberOf(product.vat_rate) / 100))
}

/** Scales know an article by a short number, which is what their labels carry. */
export const hasScaleNumber = ({ barcode }: { barcode?: string | null }): boolean =>
  /^\d{1,5}$/.test(barcode ?? '')

const SORT_MODES = ['manual', 'name_asc', 'name_desc', 'price_asc', 'price_desc'] as const
export type SortMode = (typeof SORT_MODES)[number]

export const isSortMode = (value: unknown): value is SortMode => SORT_MODES.includes(value as SortMode)

/** Where the interface remembers a category's sort mode. */
export const catalogSortKey = (categoryId: string | null | undefined): string =>
  `zoltpos.catalog.sort.${categoryId || '_all'}`

// "Pizza 9" comes before "Pizza 10", and "Éclair" equals "eclair".
const names = new Intl.Collator(undefined, { numeric: true, sensitivity: 'base' })

export const byName = (a: { name: string }, b: { name: string }) => names.compare(a.name, b.name)

interface Placed {
  name: string
  sort_order: number | null
}

/** In the order that the shop has given them; by name what it has given none. */
export const byPlace = (a: Placed, b: Placed) =>
  numberOf(a.sort_order) - numberOf(b.sort_order) || byName(a, b)

export function sortProducts<P extends { name: string; price?: number | null }>(
  products: P[],
  mode: SortMode,
  priceOf: (product: P) => number = (product) => numberOf(product.price),
): P[] {
  switch (mode) {
    case 'manual':
      return products
    case 'name_asc':
      return products.toSorted(byName)
    case 'name_desc':
      return products.toSorted((a, b) => byName(b, a))
    case 'price_asc':
      return products.toSorted((a, b) => priceOf(a) - priceOf(b) || byName(a, b))
    case 'price_desc':
      return products.toSorted((a, b) => priceOf(b) - priceOf(a) || byName(a, b))
    default:
      return [...products]
  }
}

/** Finds a product by a part of its name in any language. */
export function matchesSearch(
  { name, name_translations }: { name: string; name_translations?: string | null },
  search: string,
): boolean {
  const wanted = searchText(search)
  return [name, ...Object.values(parseTranslations(name_translations))].some(
    (each) => typeof each === 'string' && searchText(each).includes(wanted),
  )
}
