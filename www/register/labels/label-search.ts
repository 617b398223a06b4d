/*
 * Finds the articles that can get a barcode label and ranks them by how well code, sku or name
 * fits the query. Both sides go through searchText, so they are compared in the same spelling.
 */
import { searchText } from '@zoltpos/pos-core/spelling'
import { articleName } from '../../format/article-name'

export interface Labelled {
  id: string
  name: string
  name_translations?: string | null
  barcode?: string | number | null
  sku?: string | null
  active?: number | null
}

export const labelCode = ({ barcode }: Pick<Labelled, 'barcode'>) => String(barcode ?? '').trim()

function labelMatchScore(product: Omit<Labelled, 'id'>, query: string): number {
  // With nothing typed all score 1, which passes the filter for scores above 0 and leaves the
  // order to the names.
  if (!query) return 1
  // A missing sku becomes an empty text, which cannot match here because an empty query has
  // already returned.
  const codes = [searchText(labelCode(product)), searchText(product.sku ?? '')]
  const name = searchText(articleName(product))
  if (codes.includes(query)) return 100
  if (codes.some((code) => code.startsWith(query))) return 80
  if (name.startsWith(query)) return 60
  if (name.includes(query)) return 40
  return codes.some((code) => code.includes(query)) ? 20 : 0
}

/** Articles that can have a label, the best match first. */
export function searchLabelProducts<Product extends Omit<Labelled, 'id'>>(
  products: readonly Product[],
  query: string,
  limit = 60,
): Product[] {
  const wanted = searchText(query)
  // filter makes a new array, so sorting leaves the caller's list alone.
  return products
    .filter((product) => product.active !== 0 && labelCode(product))
    .map((product) => ({ product, score: labelMatchScore(product, wanted) }))
    .filter(({ score }) => score > 0)
    .sort((a, b) => b.score - a.score || articleName(a.product).localeCompare(articleName(b.product)))
    .slice(0, limit)
    .map(({ product }) => product)
}
