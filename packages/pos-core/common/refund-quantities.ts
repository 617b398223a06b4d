import { lineNet, type PricedLine } from './bill'
import { numberOf, r2, toCents } from './money'
import { unitsFor } from './priced-units'

export interface SoldLine extends PricedLine {
  id: string
  /** A fiscal module knows to the cent what it cost. */
  signed?: true
}

/** Quantities by order line id. */
export type Quantities = Readonly<Record<string, number>>

export interface RefundLine<L> {
  src: L
  qty: number
  /** What the customer paid for one unit, in whole cents. */
  unitEff: number
}

export type Refund<L> =
  { ok: true; lines: RefundLine<L>[]; total: number } | { ok: false; reason: 'qty_exceeds_sold' | 'no_items' }

/** What a line cost after its own discount. */
const refundLineGross = lineNet

/** Weighed goods are counted in thousandths; what is left of 2.35 after 1 is 1.35. */
export const toThousandths = (qty: number): number => Math.round(qty * 1000) / 1000

const unitOf = (line: PricedLine) => {
  const qty = numberOf(line.qty)
  return qty > 0 ? refundLineGross(line) / qty : 0
}

const soldOf = (line: SoldLine, sold: Quantities | null | undefined) =>
  numberOf(sold ? sold[line.id] : line.qty)

/** Turns the goods' amounts into what was paid for them; credit lines keep their face value. */
export function paidRatioOf(lines: readonly SoldLine[], paidTotal: number, sold?: Quantities | null): number {
  let goods = 0
  let credits = 0
  for (const line of lines) {
    const unit = unitOf(line)
    const amount = unit * soldOf(line, sold)
    if (unit > 0) goods += amount
    else credits += amount
  }
  return goods > 0 ? (paidTotal - credits) / goods : 1
}

/**
 * Prices what a customer brings back. `sold` is given for one part of a bill split by items. When all goods that are
 * left come back, they are worth exactly what is left of the amount paid for them, so the caller tells what earlier
 * refunds were worth. Credit lines are charged again where they are asked for, and else go on counting as paid.
 */
export function buildRefund<L extends SoldLine>(
  orderLines: readonly L[],
  requested: readonly { order_item_id: string; qty: number }[],
  paidTotal: number,
  sold?: Quantities | null,
  refunded?: Quantities | null,
  refundedTotal = 0,
): Refund<L> {
  const ratio = paidRatioOf(orderLines, paidTotal, sold)
  const paidFor = (line: L, qty: number) => qty * unitOf(line) * (unitOf(line) > 0 ? ratio : 1)
  const left = new Map(
    orderLines.map((line) => [line.id, soldOf(line, sold) - numberOf(refunded?.[line.id])]),
  )
  const creditsLeft = orderLines.reduce(
    (sum, line) => sum + (unitOf(line) < 0 ? paidFor(line, left.get(line.id)!) : 0),
    0,
  )
  const asked: { src: L; qty: number }[] = []
  for (const item of requested) {
    const src = orderLines.find((line) => line.id === item.order_item_id)
    const qty = toThousandths(numberOf(item.qty))
    if (!src || qty <= 0) continue
    const available = left.get(src.id)!
    if (qty > toThousandths(available)) return { ok: false, reason: 'qty_exceeds_sold' }
    left.set(src.id, available - qty)
    asked.push({ src, qty })
  }
  let lines = asked.flatMap(({ src, qty }) => priced(src, qty, paidFor(src, qty)))

  // Less than a thousandth, or than a cent, can never be asked for.
  const isAll = orderLines.every((line) => {
    const qty = left.get(line.id)!
    return unitOf(line) < 0 || qty < 0.0005 || Math.abs(paidFor(line, qty)) < 0.005
  })
  const credits = lines.filter(({ src }) => unitOf(src) < 0)
  const leftToPay = toCents(paidTotal - refundedTotal - creditsLeft) + centsOf(credits)
  // Ninety-nine sweets at half a cent less than their rounded price would come to more than was paid for a hundred.
  const exact = asked.reduce((sum, { src, qty }) => sum + paidFor(src, qty), 0)
  const isRounding = centsOf(lines) > leftToPay && toCents(exact) <= leftToPay
  if ((isAll && leftToPay >= 0) || (isRounding && leftToPay > 0)) lines = settle(lines, leftToPay)

  const total = r2(lines.reduce((sum, line) => sum + r2(line.qty * line.unitEff), 0))
  return lines.length && total >= 0 ? { ok: true, lines, total } : { ok: false, reason: 'no_items' }
}

/** A gram of nuts has no price in whole cents: then the line's cents are shared out among its units. */
function priced<L extends SoldLine>(src: L, qty: number, paid: number): RefundLine<L>[] {
  const unitEff = r2(paid / qty)
  const isSame = src.signed ? toCents(qty * unitEff) === toCents(paid) : Math.abs(qty * unitEff - paid) < 0.01
  if (isSame) return [{ src, qty, unitEff }]
  return unitsFor(qty, toCents(paid)).map((units) => ({ src, qty: units.qty, unitEff: units.unit_price }))
}

const centsOf = (lines: readonly RefundLine<unknown>[]) =>
  lines.reduce((sum, line) => sum + toCents(line.qty * line.unitEff), 0)

/** Rounded unit prices can miss the amount paid: the odd cents go onto single units of the largest line. */
function settle<L extends SoldLine>(lines: RefundLine<L>[], leftToPay: number): RefundLine<L>[] {
  const cents = lines.map((line) => toCents(line.qty * line.unitEff))
  let odd = leftToPay - cents.reduce((sum, amount) => sum + amount, 0)
  const goods = lines.flatMap((line, at) => (unitOf(line.src) > 0 ? [at] : []))
  const changed = new Set<number>()
  for (const at of goods.sort((a, b) => cents[b]! - cents[a]!)) {
    if (odd === 0) break
    const change = Math.max(odd, -cents[at]!)
    cents[at]! += change
    odd -= change
    changed.add(at)
  }
  return lines.flatMap((line, at) => {
    if (!changed.has(at)) return [line]
    return unitsFor(line.qty, cents[at]!).map(({ qty, unit_price }) => ({
      src: line.src,
      qty,
      unitEff: unit_price,
    }))
  })
}
