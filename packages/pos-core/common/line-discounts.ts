import { spreadCents } from './apportion'
import { lineGross, lineNet, type PricedLine } from './bill'
import { toCents } from './money'

const sum = (cents: readonly number[]) => cents.reduce((total, one) => total + one, 0)

interface SpreadInputs {
  /** Each line after its own discount. */
  lineCents: number[]
  /** What must still come off the lines to reach the charged amount; negative when more is charged. */
  toSpread: number
  /** Each line's own discount. */
  own: number[]
}

function spreadInputs(lines: readonly PricedLine[], chargedCents: number): SpreadInputs {
  const gross = lines.map((line) => toCents(lineGross(line)))
  const lineCents = lines.map((line) => toCents(lineNet(line)))
  const own = lineCents.map((net, at) => Math.max(0, gross[at]! - net))
  return { lineCents, toSpread: sum(gross) - chargedCents - sum(own), own }
}

/**
 * One discount per line, in cents, so that a document that prints line by line adds up to what was charged.
 * Not complete when less is charged than the credit lines alone.
 */
export function lineDiscountCents(lines: readonly PricedLine[], chargedCents: number) {
  const { lineCents, toSpread, own } = spreadInputs(lines, chargedCents)
  if (toSpread < 0) {
    const handedBack = spreadCents(own, -toSpread)
    return { discounts: own.map((discount, at) => discount - handedBack[at]!), complete: true }
  }
  const shares = spreadCents(lineCents, toSpread)
  return {
    discounts: own.map((discount, at) => discount + shares[at]!),
    complete: sum(shares) === toSpread,
  }
}
