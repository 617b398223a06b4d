import type { LineFields } from './line-fields'
import { numberOf } from './money'
import { type OrderedAs, type RungUpAs, saidOf, type WeightUnit } from './ordered-as'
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

/** Stands behind the name of goods that were weighed, for people. */
export const WEIGHT = /\((\d+\.\d{3}) (kg|hg|g)\)$/

/** For a new line: whether its article lay on a scale, or is sold as a piece all the same. */
export const rungUpAs = (article: { weight_unit?: string | null }, how: Omit<RungUpAs, 'unit'>): string =>
  JSON.stringify({ unit: weightUnitOf(article), ...how } satisfies RungUpAs)

/** How much of its article a line takes, in the article's unit. */
export const stockOf = ({ qty, ordered_as }: Pick<LineFields, 'qty' | 'ordered_as'>): number =>
  numberOf(qty) * (saidOf(ordered_as).weight ?? 1)

type Counted = Pick<LineFields, 'qty' | 'product_name' | 'ordered_as'>

/** What one unit of the line's quantity weighs; null where that counts pieces. */
export function weighedIn(
  { qty, product_name, ordered_as }: Counted,
  article: Partial<OrderedAs> = saidOf(ordered_as),
): WeightUnit | null {
  // Phones and tills of 1.2 don't say it, their lines' names do. "Rice (0.500 kg)" may be what an article is called that
  // isn't sold by weight: unless that is known, the weight must be the line's own.
  const [, weight, named] = WEIGHT.exec(product_name) ?? []
  const isNamed = named !== undefined && (named === article.unit || Number(weight) === qty)
  const { weighed = isNamed || !Number.isInteger(qty) } = article
  const unit = article.id || article.unit ? article.unit : named
  return weighed && isUnit(unit) ? unit : null
}

/** One piece, however heavy: it can be weighed again or removed, not counted. */
export const isWeighed = (line: Counted): boolean => weighedIn(line) !== null

/** What is chosen of a line after a tap that counts. Nobody taps two hundred times for two hundred grams. */
export const chosenOf = (
  line: Counted,
  { left, chosen, asked }: Record<'left' | 'chosen' | 'asked', number>,
) => (isWeighed(line) ? (asked > chosen ? left : 0) : asked)

/** As paper counts a part of a line: of weighed goods it is one piece, with its own weight behind the name. */
export function asPieces(line: Counted): Pick<LineFields, 'qty' | 'product_name'> {
  const { qty, product_name } = line
  const unit = WEIGHT.test(product_name) ? weighedIn(line) : null
  return unit
    ? { qty: 1, product_name: product_name.replace(WEIGHT, `(${qty.toFixed(3)} ${unit})`) }
    : { qty, product_name }
}
