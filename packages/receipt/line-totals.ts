import { lineGross } from '@zoltpos/pos-core/bill'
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
  // A bill rounds its sum, paper each line: the first row takes what lies between.
  const odd = r2(gross - r2(sum(lines.map(lineGross))))
  const first = (['manual', 'promo', 'prepaid'] as const).find((kind) => toCents(taken[kind] ?? 0) > 0)
  const deductions: Deductions = {
    gross,
    total,
    ...taken,
    ...(first && { [first]: r2(taken[first]! + odd) }),
  }
  return { lineTotals, deductions }
}
