import type { PricedLine } from './bill'
import { fieldsOf, isRecord } from './fields'
import { numberOf } from './money'

type Amounts = Readonly<Record<string, number>>

/** What receipts of an order have settled of it. The rest of the bill is a bill of its own. */
export interface Settled {
  /** Order line id → quantity; an equal share settles a fraction of every line. */
  qty: Amounts
  /** Promotion id → euros that it took off, 0 for one that took off nothing. Missing where only the sum is known. */
  promos?: Amounts
  /** Of how many receipts it is the sum; missing in that of one. */
  receipts?: number
}

export const NOTHING_SETTLED: Settled = { qty: {}, receipts: 0 }

/** Among promotions: what was taken off by something that isn't worked out again. */
export const KEPT = ''

export const sumOfAmounts = (amounts: Amounts): number =>
  Object.values(amounts).reduce((sum, amount) => sum + amount, 0)

/** A line with its part in what was taken off it. */
export function inQty<L extends PricedLine>(line: L, part: number): L {
  const qty = numberOf(line.qty)
  const discount = numberOf(line.discount_value)
  if (part === qty) return line
  const isAmount = discount > 0 && line.discount_type !== 'percent' && qty > 0
  return { ...line, qty: part, ...(isAmount && { discount_value: (discount * part) / qty }) }
}

/** Each line in the quantity that nobody has paid yet, which may be none. */
export const openPartOf = <L extends PricedLine & { id: string }>(
  lines: readonly L[],
  { qty: settled }: Settled,
): L[] =>
  lines.map((line) => {
    const [qty, paid] = [numberOf(line.qty), numberOf(settled[line.id])]
    // Fractions of lines don't add up exactly.
    return paid && qty > 0 ? inQty(line, Math.round(Math.max(0, qty - paid) * 1e6) / 1e6) : line
  })

/** What is left to be paid, as if only that had been ordered. What got dearer after everything was paid is owed on all. */
export function openLines<L extends PricedLine & { id: string }>(lines: readonly L[], settled: Settled): L[] {
  const open = openPartOf(lines, settled).filter((line, at) => line === lines[at] || numberOf(line.qty) > 0)
  return open.length ? open : [...lines]
}

/** Each receipt rounds its part of the bill by itself: what they miss it by is a cent for each, and nobody's money. */
export const oddCents = ({ receipts = 1 }: Settled): number => receipts / 100

/** Shares of a bill are fractions of its lines, which don't add up exactly. */
export const DUST = 0.0005

/** Perhaps for nothing: points may have paid for the first goods. */
export const hasSold = ({ qty }: Settled): boolean => Object.values(qty).some((part) => part > DUST)

/** The units of a line that receipts have sold. Whoever pays a share of the bill pays for no dish. */
export const unitsSettled = (qty: number, settled: number | null | undefined): number =>
  numberOf(settled) > qty - DUST ? qty : Math.floor(numberOf(settled) + DUST)

const sumOf = (a: Amounts, b: Amounts): Amounts => {
  const sum = new Map(Object.entries(a))
  for (const [id, amount] of Object.entries(b)) sum.set(id, numberOf(sum.get(id)) + numberOf(amount))
  return Object.fromEntries(sum)
}

/** A promotion that one of the receipts was written without doesn't count for what that one sold. */
function promosOfBoth(a: Amounts, b: Amounts): Amounts {
  const both: Record<string, number> = {}
  for (const [id, euros] of Object.entries(sumOf(a, b))) {
    const under = id in a && id in b ? id : KEPT
    both[under] = (both[under] ?? 0) + euros
  }
  return both
}

export const addSettled = (a: Settled, b: Settled): Settled => ({
  qty: sumOf(a.qty, b.qty),
  promos: a.promos && b.promos ? promosOfBoth(a.promos, b.promos) : (a.promos ?? b.promos),
  receipts: (a.receipts ?? 1) + (b.receipts ?? 1),
})

/** A share of it; of what a refund takes back, a negative one. */
export const shareOf = ({ qty, promos }: Settled, share: number): Settled => {
  const scaled = (amounts: Amounts) =>
    Object.fromEntries(Object.entries(amounts).map(([id, amount]) => [id, amount * share]))
  return { qty: scaled(qty), promos: promos && scaled(promos) }
}

const amountsOf = (value: unknown): Amounts =>
  Object.fromEntries(
    Object.entries(fieldsOf(value)).filter((entry): entry is [string, number] => Number.isFinite(entry[1])),
  )

/** As a database or another till has it; null when it says nothing. */
export const settledFrom = (value: unknown): Settled | null =>
  isRecord(value) && isRecord(value.qty)
    ? {
        qty: amountsOf(value.qty),
        ...(isRecord(value.promos) && { promos: amountsOf(value.promos) }),
        ...(Number.isInteger(value.receipts) && { receipts: numberOf(value.receipts) }),
      }
    : null
