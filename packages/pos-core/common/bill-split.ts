import { allocateCents } from './apportion'
import { effectiveWeights, lineNet, type PricedLine } from './bill'
import { numberOf, r2, toCents } from './money'
import type { RawPaymentLine } from './payments'
import { unitsFor } from './priced-units'
import type { Quantities } from './refund-quantities'
import { hasSold, openLines, type Settled } from './settled'
import { isWeighed } from './weight'

export interface SplittableLine extends PricedLine {
  id?: string | null
  /** The stored line, once there is one. */
  db_id?: string | null
  product_id?: string | null
  product_name: string
  vat_rate: number
  notes?: string | null
  variant_id?: string | null
  ordered_as?: string | null
}

/** One line of a receipt that charges a part of the bill. */
export interface SplitLine {
  order_item_id: string | null
  product_id: string | null
  product_name: string
  qty: number
  unit_price: number
  vat_rate: number
  notes: string | null
  variant_id: string | null
}

const splitLine = (line: SplittableLine, qty: number, unit_price: number): SplitLine => ({
  order_item_id: line.db_id ?? line.id ?? null,
  product_id: line.product_id ?? null,
  product_name: line.product_name,
  qty,
  unit_price,
  vat_rate: line.vat_rate,
  notes: line.notes ?? null,
  variant_id: line.variant_id ?? null,
})

/** Turns the goods' amounts into what the bill charges for them. Refunds have their own, unrounded ratio. */
export function splitRatioOf(lines: readonly PricedLine[], billTotal: number): number {
  const nets = lines.map(lineNet)
  const goods = r2(nets.reduce((sum, net) => sum + Math.max(0, net), 0))
  const credits = r2(nets.reduce((sum, net) => sum + Math.min(0, net), 0))
  return goods > 0 ? (billTotal - credits) / goods : 1
}

export function effectiveUnitPrice(line: PricedLine, ratio: number): number {
  const qty = numberOf(line.qty)
  if (qty <= 0) return 0
  const net = lineNet(line)
  return (net / qty) * (net > 0 ? ratio : 1)
}

export const amountLeft = (total: number, paid: number): number => r2(total - paid)

/** What the next of several equal parts pays. The last one pays the odd cents. */
export function perPersonShare(amount: number, persons: number, paid: number, partsPaid = 0): number {
  const left = amountLeft(amount, paid)
  if (left <= 0) return 0
  const personsLeft = Math.max(Math.max(persons, 1) - Math.max(partsPaid, 0), 1)
  return Math.floor(toCents(left) / personsLeft) / 100
}

const lineId = ({ id, db_id }: SplittableLine) => id ?? db_id ?? ''

/** Every line at its share of an amount, as one unit each. */
export function splitByAmount(
  lines: readonly SplittableLine[],
  amount: number,
  billTotal?: number | null,
): SplitLine[] {
  const target = toCents(amount)
  const first = lines[0]
  if (target <= 0 || !first) return []
  const cents = lines.map((line) => toCents(lineNet(line)))
  const base = typeof billTotal === 'number' ? toCents(billTotal) : cents.reduce((sum, one) => sum + one, 0)
  const weights = base > 0 ? effectiveWeights(cents, base) : null
  if (!weights) return [splitLine(first, 1, target / 100)]
  const shares = allocateCents(
    weights.map((weight) => (weight * target) / base),
    target,
  )
  return lines.flatMap((line, at) => (shares[at] ? [splitLine(line, 1, shares[at]! / 100)] : []))
}

/** What the VAT of a bill is in: after the first receipt, in the lines that the next one would charge. */
export const linesLeft = <L extends SplittableLine & { id: string }>(
  lines: readonly L[],
  settled: Settled,
  left: number,
): readonly (L | SplitLine)[] =>
  hasSold(settled) ? splitByAmount(openLines(lines, settled), left, left) : lines

/** A steak of 350 g is no 350 steaks, of which some cost a cent more. */
const isPiece = ({ qty, product_name, ordered_as = null }: SplittableLine) =>
  isWeighed({ qty: numberOf(qty), product_name, ordered_as })

/**
 * The chosen quantities at what the bill charges for them. With the exact amount that is left, the last part takes
 * the odd cents.
 */
export function splitByItems(
  lines: readonly SplittableLine[],
  selected: Quantities,
  ratio: number,
  exact?: number | null,
): SplitLine[] {
  const chosen = lines
    .map((line) => ({ line, qty: numberOf(selected[lineId(line)]) }))
    .filter(({ qty }) => qty > 0)
  const cents = chosen.map(({ line, qty }) => qty * effectiveUnitPrice(line, ratio) * 100)
  let target = Math.round(cents.reduce((sum, one) => sum + one, 0))
  if (typeof exact === 'number' && Math.abs(toCents(exact) - target) <= Math.max(1, chosen.length)) {
    target = toCents(exact)
  }
  const shares = allocateCents(cents, target)
  return chosen.flatMap(({ line, qty }, at) =>
    unitsFor(qty, shares[at]!, isPiece(line)).map((units) => splitLine(line, units.qty, units.unit_price)),
  )
}

/** The lines of a part at another amount: coins may not come to the cent. Credits keep their value. */
export function linesAt(lines: readonly SplitLine[], amount: number): SplitLine[] {
  const cents = lines.map(({ qty, unit_price }) => toCents(qty * unit_price))
  const target = toCents(amount)
  const shares = allocateCents(effectiveWeights(cents, target) ?? cents, target)
  return lines.flatMap((line, at) =>
    unitsFor(line.qty, shares[at]!, isPiece(line)).map((units) => ({ ...line, ...units })),
  )
}

export const linesTotal = (lines: readonly Pick<SplitLine, 'qty' | 'unit_price'>[]): number =>
  r2(lines.reduce((sum, line) => sum + r2(line.qty * line.unit_price), 0))

export const isSettled = (left: number, amount: number): boolean => left - amount <= 0.005

/** Takes an amount from payments that were made before, in their order; one of them may be cut. */
export function takePayments<L extends RawPaymentLine>(
  lines: readonly L[],
  amount: number,
): { used: L[]; left: L[] } {
  const used: L[] = []
  const left: L[] = []
  let remaining = Math.max(0, toCents(numberOf(amount)))
  for (const line of lines) {
    const cents = Math.max(0, toCents(numberOf(line.amount)))
    const taken = Math.min(cents, remaining)
    remaining -= taken
    if (taken > 0) used.push({ ...line, amount: taken / 100 })
    if (taken === cents) continue
    const rest = { ...line, amount: (cents - taken) / 100 }
    // The vouchers were handed over once: they count where they were first used.
    if (taken > 0) delete rest.qty
    left.push(rest)
  }
  return { used, left }
}
