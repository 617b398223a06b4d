import { lineDiscountCents } from '@zoltpos/pos-core/line-discounts'
import { r2, toCents } from '@zoltpos/pos-core/money'
import type { TaxedLine } from '@zoltpos/pos-core/vat'
import type { Deductions } from './basket'

const sum = (amounts: readonly number[]) => amounts.reduce((total, one) => total + one, 0)

/** The lines at the cents that a fiscal document has for them, and what was taken off their sum. */
export function pricedLines(
  lines: readonly TaxedLine[],
  total: number,
  taken: Omit<Deductions, 'gross' | 'total'>,
) {
  const lineTotals = lineDiscountCents(lines, toCents(total)).gross.map((cents) => cents / 100)
  const gross = r2(sum(lineTotals))
  const kinds = (['manual', 'promo', 'prepaid'] as const).filter((kind) => toCents(taken[kind] ?? 0) > 0)
  // A bill rounds its sums, paper each line: the first row takes what lies between. More is no rounding.
  const odd = r2(gross - total - sum(kinds.map((kind) => taken[kind]!)))
  const first = toCents(Math.abs(odd)) <= lines.length ? kinds[0] : undefined
  const deductions: Deductions = {
    gross,
    total,
    ...taken,
    ...(first && { [first]: r2(taken[first]! + odd) }),
  }
  return { lineTotals, deductions }
}
