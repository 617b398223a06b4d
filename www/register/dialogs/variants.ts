import { isOutOfStock, variantPrice } from '../cart/line-rules'
import type { Variant } from '../screen'

/** One value of the first axis, such as a size, with its variants. */
interface AxisValue {
  value: string
  variants: Variant[]
  /** The cheapest that can be had; null when all are sold out. */
  from: number | null
}

interface VariantAxes {
  first: string
  second: string
  /** Variants with two properties are chosen in two steps; null for a single list. */
  values: AxisValue[] | null
}

export function axesOf(variants: readonly Variant[], priceList: number): VariantAxes {
  const inTwoSteps = variants.some(({ axis1_value, axis2_value }) => axis1_value && axis2_value)
  const values = new Set(variants.flatMap(({ axis1_value }) => axis1_value || []))
  return {
    first: variants.find(({ axis1_name }) => axis1_name)?.axis1_name ?? '',
    second: variants.find(({ axis2_name }) => axis2_name)?.axis2_name ?? '',
    values: inTwoSteps
      ? [...values].map((value) => {
          const own = variants.filter(({ axis1_value }) => axis1_value === value)
          const prices = own.filter((one) => !isOutOfStock(one)).map((one) => variantPrice(one, priceList))
          return { value, variants: own, from: prices.length ? Math.min(...prices) : null }
        })
      : null,
  }
}

const FEW = 3

/** How many are left, when it is few. */
export const fewLeft = ({ stock_qty }: Pick<Variant, 'stock_qty'>): number | null =>
  stock_qty !== null && stock_qty !== undefined && stock_qty > 0 && stock_qty <= FEW ? stock_qty : null
