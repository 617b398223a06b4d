import { allocateCents } from './apportion'
import { effectiveWeights, lineNet, type PricedLine } from './bill'
import { numberOf, r2, toCents } from './money'

export interface TaxedLine extends PricedLine {
  /** A percentage. */
  vat_rate?: number | null
}

/** What was charged at each rate, split into base and VAT; the keys are the rates as plain decimals. */
export type VatBreakdown = Record<string, { base: number; vat: number }>

/**
 * Shares the charged amount over the VAT rates of the lines, to the cent. Without a charged amount the lines' own
 * sum counts; a refund gives a negative one.
 */
export function vatBreakdown(lines: readonly TaxedLine[], charged?: number | null): VatBreakdown {
  const rates = sumsByRate(lines)
  const target =
    charged === undefined || charged === null ? Math.round(sumOf(rates)) : toCents(numberOf(charged))
  return target === 0 ? {} : shareOut(rates, target)
}

/** Of a receipt: what a credit pays for is taxed, also where it pays for everything. */
export const vatOnReceipt = (lines: readonly TaxedLine[], charged: number): VatBreakdown =>
  shareOut(sumsByRate(lines), toCents(charged))

function shareOut(rates: RateSums[], target: number): VatBreakdown {
  const breakdown: VatBreakdown = {}
  centsOf(rates, target)?.forEach((cents, at) => {
    if (cents === 0) return
    const { rate } = rates[at]!
    const base = Math.round(cents / (1 + rate / 100)) + 0
    breakdown[rate] = { base: base / 100, vat: (cents - base) / 100 }
  })
  return breakdown
}

function centsOf(rates: readonly RateSums[], target: number): number[] | null {
  const weights = rates.flatMap(({ goods, credits }) => [goods, credits])
  const scaled = scale(weights, sumOf(rates), target)
  if (!scaled) return null
  const shares = rates.map((_, at) => scaled[2 * at]! + scaled[2 * at + 1]!)
  return allocateCents(shares, target)
}

/**
 * What a bill charges for each of its lines, in cents. It rounds once, so some lines get another cent than they would by
 * themselves; each VAT rate has what its breakdown says.
 */
export function lineCents(lines: readonly TaxedLine[], chargedCents: number): number[] {
  const rates = sumsByRate(lines)
  const ofRates = centsOf(rates, chargedCents)
  const weights = effectiveWeights(
    lines.map((line) => lineNet(line) * 100),
    chargedCents,
  )
  if (!ofRates || !weights) return lines.map((line) => toCents(lineNet(line)))
  const cents = lines.map(() => 0)
  rates.forEach(({ rate }, at) => {
    const places = lines.flatMap((line, place) => (rateOf(line) === rate ? [place] : []))
    const shares = allocateCents(
      places.map((place) => weights[place]!),
      ofRates[at]!,
    )
    places.forEach((place, turn) => {
      cents[place] = shares[turn]!
    })
  })
  return cents
}

/** Of what is given back. */
export const negativeVat = (breakdown: VatBreakdown): VatBreakdown =>
  Object.fromEntries(
    Object.entries(breakdown).map(([rate, { base, vat }]) => [rate, { base: 0 - base, vat: 0 - vat }]),
  )

/** The VAT that is part of the charged amount. */
export const vatWithin = (lines: readonly TaxedLine[], charged: number): number =>
  vatSum(vatBreakdown(lines, charged))

export const vatSum = (breakdown: VatBreakdown): number =>
  r2(Object.values(breakdown).reduce((sum, { vat }) => sum + vat, 0))

interface RateSums {
  rate: number
  goods: number
  credits: number
  sold: boolean
}

const rateOf = ({ vat_rate }: TaxedLine) => Math.max(0, numberOf(vat_rate))

const sumOf = (rates: readonly RateSums[]) =>
  rates.reduce((sum, { goods, credits }) => sum + goods + credits, 0)

/** Sums in cents, not rounded. Rates without goods come last: the order decides who gets an odd cent. */
function sumsByRate(lines: readonly TaxedLine[]): RateSums[] {
  const rates = new Map<number, RateSums>()
  for (const line of lines) {
    const rate = rateOf(line)
    const sums = rates.get(rate) ?? { rate, goods: 0, credits: 0, sold: false }
    const cents = lineNet(line) * 100
    if (cents < 0) sums.credits += cents
    else {
      sums.goods += cents
      sums.sold = true
    }
    rates.set(rate, sums)
  }
  return [...rates.values()].sort((a, b) => Number(b.sold) - Number(a.sold))
}

function scale(weights: number[], lineSum: number, target: number): number[] | null {
  // A refund lists what came back as positive lines: then the credit lines among them turn round as well.
  const turn = target < 0 && lineSum > 0 ? -1 : 1
  const scaled = effectiveWeights(weights, target * turn)
  if (scaled) return scaled.map((weight) => weight * turn)
  return lineSum === 0 ? null : weights.map((weight) => (weight * target) / lineSum)
}
