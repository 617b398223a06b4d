import { spreadCents } from './apportion'
import { lineGross, lineNet } from './bill'
import { toCents } from './money'
import { lineCents, type TaxedLine } from './vat'

const sum = (amounts: readonly number[]) => amounts.reduce((total, one) => total + one, 0)

/**
 * What each line costs before and what comes off it, in cents, so that a document that prints line by line adds up to what
 * was charged. Not complete when less is charged than the credit lines alone.
 */
export function lineDiscountCents(lines: readonly TaxedLine[], chargedCents: number) {
  const nets = lines.map(lineNet)
  const own = lines.map((line, at) => toCents(lineGross(line) - nets[at]!))
  const credits = toCents(sum(nets.filter((net) => net < 0)))
  const netCents = toCents(sum(nets))
  // What is charged beyond the lines comes out of their own discounts first.
  const handedBack = spreadCents(own, chargedCents - netCents)
  const shared = lineCents(lines, Math.max(credits, chargedCents) - sum(handedBack))
  const charged = shared.map((cents, at) => cents + handedBack[at]!)
  const gross = lines.map((line, at) =>
    // Without a discount, another cent is the line's price; credits never have one.
    nets[at]! >= 0 && (own[at]! > 0 || chargedCents < netCents)
      ? Math.max(charged[at]!, toCents(lineGross(line)))
      : charged[at]!,
  )
  return {
    gross,
    discounts: gross.map((cents, at) => cents - charged[at]!),
    complete: chargedCents >= credits,
  }
}
