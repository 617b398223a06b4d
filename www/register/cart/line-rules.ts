import type { WeightUnit } from '@zoltpos/pos-core/ordered-as'
import { WEIGHT } from '@zoltpos/pos-core/weight'
import type { Variant } from '../screen'

// What the dialogs of a line share.

/** The quick notes of an article that has none of its own; texts under `pos.quick_chips`. */
export const DIETARY_TAGS = [
  'gluten_free',
  'lactose_free',
  'vegan',
  'no_onion',
  'no_garlic',
  'not_spicy',
  'well_done',
  'lightly_cooked',
  'rare',
  'to_share',
  'child',
  'allergies',
] as const

/** A list as the back office stores it: JSON, or texts between commas. */
export function parseTagList(text: string | null | undefined): string[] {
  const clean = (tags: unknown[]) => tags.map((tag) => String(tag ?? '').trim()).filter(Boolean)
  try {
    const list: unknown = JSON.parse(text ?? '')
    if (Array.isArray(list)) return clean(list)
  } catch {
    // Commas, then.
  }
  return clean((text ?? '').split(','))
}

/** Offered for a free amount where the country gives no rates. */
export const FALLBACK_VAT_RATES = [4, 10, 22]

export function vatRatesFromRules(rules: { vatRates?: unknown } | null | undefined): number[] | null {
  if (!Array.isArray(rules?.vatRates)) return null
  const rates = rules.vatRates.map(Number).filter((rate) => Number.isFinite(rate) && rate >= 0)
  return rates.length ? [...new Set([0, ...rates])].sort((a, b) => a - b) : null
}

/** A price of 0 is a price. */
export const variantPrice = (
  { price, price_list2, price_list3 }: Pick<Variant, 'price' | 'price_list2' | 'price_list3'>,
  list: number,
): number => (list === 2 ? price_list2 : list === 3 ? price_list3 : null) ?? price

/** Without a figure the stock isn't counted. */
export const isOutOfStock = ({ stock_qty }: { stock_qty?: number | null }): boolean =>
  stock_qty !== null && stock_qty !== undefined && stock_qty <= 0

/** Stands behind the name of goods that were weighed. */
export const weightText = (weight: number, unit: WeightUnit) => `(${weight.toFixed(3)} ${unit})`

export const withWeight = (name: string, weight: number, unit: WeightUnit) =>
  `${name.replace(WEIGHT, '').trimEnd()} ${weightText(weight, unit)}`
