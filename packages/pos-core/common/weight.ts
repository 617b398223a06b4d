import type { WeightUnit } from './ordered-as'
import { toThousandths } from './refund-quantities'

/** Scales and their labels count in kilograms, price lists perhaps in hectograms or grams. */
const PER_KILOGRAM: Record<WeightUnit, number> = { kg: 1, hg: 10, g: 1000 }

const isUnit = (unit: unknown): unit is WeightUnit => Object.hasOwn(PER_KILOGRAM, String(unit))

export const weightUnitOf = ({ weight_unit }: { weight_unit?: string | null }): WeightUnit =>
  isUnit(weight_unit) ? weight_unit : 'kg'

export const perKilogram = (unit: WeightUnit): number => PER_KILOGRAM[unit]

/** What lay on the scale, in the unit of the article's price. */
export const ofKilograms = (kilograms: number, unit: WeightUnit): number =>
  toThousandths(kilograms * PER_KILOGRAM[unit])

/** Stands behind the name of goods that were weighed. */
export const WEIGHT = /\((\d+\.\d{3}) (kg|hg|g)\)$/

/**
 * One piece, however heavy: it can be weighed again or removed, not counted. "Rice (0.500 kg)" may be what an article is
 * called, so the weight must be the line's own.
 */
export const isWeighed = ({ qty, product_name }: { qty: number; product_name: string }) =>
  !Number.isInteger(qty) || Number(WEIGHT.exec(product_name)?.[1]) === qty
