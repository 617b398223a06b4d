/*
 * Adds up what lines are worth under each VAT label and splits each total into net and VAT.
 */
import type { TransactionLine, VatCalc } from '../event'
import { worthOf } from './transaction'
import { rateOfLabel } from './vat-label'

/** The VAT in a sale, by label, as a module computes it. */
export function vatCalcOf(lines: readonly TransactionLine[]): VatCalc[] {
  const totals = new Map<string, number>()
  for (const { mainProduct, subProducts } of lines) {
    // A line with sub-products counts by those alone, not by its main product.
    for (const vat of (subProducts?.length ? subProducts : [mainProduct]).flatMap(({ vats }) => vats)) {
      totals.set(vat.label, (totals.get(vat.label) ?? 0) + worthOf(vat))
    }
  }
  return [...totals].map(([label, total]) => {
    const rate = rateOfLabel(label)
    // Net is rounded first and VAT takes the rest: 12.10 at 21 % gives 10.00 and 2.10.
    const taxableAmount = inCents(total / (1 + rate / 100))
    return {
      label,
      rate,
      taxableAmount,
      vatAmount: inCents(total - taxableAmount),
      totalAmount: inCents(total),
      outOfScope: label === 'X',
    }
  })
}

const inCents = (amount: number) => Math.round(amount * 100) / 100
