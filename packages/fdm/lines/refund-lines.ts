import { spreadCents } from '@zoltpos/pos-core/apportion'
import { toCents } from '@zoltpos/pos-core/money'
import { round2, round4, sumOf } from '../amounts'
import type { EventInput, Language, Product, TransactionLine } from '../event'
import { fdmText } from '../text'
import { changeLabel } from './change-labels'
import { addCents, lineValueCents } from './order-lines'
import { pricedFor, type SaleLine, worthOf } from './transaction'
import { rateOfLabel } from './vat-label'

/** What comes back, as the till has it. */
export interface LineBack extends SaleLine {
  /** What is given back for it; negative for a credit that is charged again. */
  worth: number
  /** What one cost: an article may have been sold at two prices. */
  soldAt: number
}

/** What comes back, as it was signed when it was sold; what the sale doesn't know comes back as it is asked for. */
export function refundLinesFrom(
  sold: Pick<EventInput, 'transaction'> | null,
  asked: readonly LineBack[],
  { full, language }: { full: boolean; language: Language },
): SaleLine[] {
  const left = (sold?.transaction?.transactionLines ?? []).map((line) => ({
    line,
    left: line.mainProduct.quantity,
  }))
  takeOutCorrections(left)
  if (full && left.some((each) => each.left > 0))
    return left.filter((each) => each.left !== 0).map((each) => partOf(each.line, each.left))
  return asked.flatMap(({ worth, soldAt, ...line }) => {
    if (worth <= 0) return [{ ...line, price: worth }]
    const parts: SaleLine[] = []
    let missing = round4(line.qty)
    for (const each of linesOf(left, line, soldAt)) {
      const taken = Math.min(missing, each.left)
      if (taken <= 0) continue
      parts.push(partOf(each.line, taken))
      each.left = round4(each.left - taken)
      missing = round4(missing - taken)
    }
    const price = round2((worth * missing) / line.qty)
    if (missing > 0) parts.push({ ...line, qty: missing, price })
    return fitToRefund(parts, worth, language)
  })
}

/** By its name: sizes of an article are no others. Those first that cost as much. */
function linesOf(sold: readonly Left[], { name, productId }: SaleLine, soldAt: number): Left[] {
  const named = sold.filter(({ line }) => line.mainProduct.productName === fdmText(name, ''))
  const same = named.length ? named : sold.filter(({ line }) => line.mainProduct.productId === productId)
  const farOff = ({ line }: Left) => Math.abs(line.lineTotal / line.mainProduct.quantity - soldAt)
  return same.toSorted((a, b) => farOff(a) - farOff(b))
}

interface Left {
  line: TransactionLine
  left: number
}

/** What was corrected within the sale was never sold. */
function takeOutCorrections(lines: Left[]) {
  for (const correction of lines) {
    if (correction.left >= 0) continue
    for (const each of lines) {
      if (correction.left === 0) break
      const { productId, unitPrice } = each.line.mainProduct
      const { mainProduct } = correction.line
      if (each.left <= 0 || productId !== mainProduct.productId) continue
      if (toCents(unitPrice) !== toCents(mainProduct.unitPrice)) continue
      const taken = Math.min(each.left, -correction.left)
      each.left = round4(each.left - taken)
      correction.left = round4(correction.left + taken)
    }
  }
}

function partOf({ mainProduct, subProducts, lineTotal }: TransactionLine, qty: number): SaleLine {
  const ratio = qty / mainProduct.quantity
  const line = { ...namesOf(mainProduct), qty, unitPrice: mainProduct.unitPrice }
  if (subProducts?.length) {
    const price = round2(lineTotal * ratio)
    // Spread afresh, the price could bring back more of one VAT rate than was charged.
    const worths = subProducts.map(({ vats }) => toCents(sumOf(vats, worthOf)))
    const components = subProducts.map((part) => ({
      ...namesOf(part),
      ...rateOf(part),
      qty: part.quantity / mainProduct.quantity,
      unitPrice: part.unitPrice,
    }))
    return { ...line, price, vatRate: 0, components: pricedFor(components, worths, qty, price) }
  }
  const [vat] = mainProduct.vats
  return {
    ...line,
    ...rateOf(mainProduct),
    price: round2((vat?.price ?? lineTotal) * ratio),
    quantityType: mainProduct.quantityType,
    gtin: mainProduct.gtin,
    changes: vat?.priceChanges?.map(({ id, name, scope, amount }) => ({
      id,
      name,
      scope,
      amount: round2(-amount * ratio),
    })),
  }
}

const namesOf = ({ productId, productName: name, departmentId, departmentName }: Product) => ({
  productId,
  name,
  departmentId,
  departmentName,
})

const rateOf = ({ vats: [vat] }: Product) => ({
  vatRate: rateOfLabel(vat?.label),
  ...(vat?.label === 'X' && { outOfScope: true }),
})

/**
 * The shop spreads a promotion over everything that was sold, the module knows the line that it was for: what is paid
 * back for a part of the sale decides, and the lines follow it.
 */
function fitToRefund(lines: readonly SaleLine[], refunded: number, language: Language): SaleLine[] {
  const values = lines.map(lineValueCents)
  const tooMuch = sumOf(values, (value) => value) - toCents(refunded)
  if (tooMuch <= 0) {
    const dearest = values.indexOf(Math.max(...values))
    return lines.map((line, at) => (at === dearest ? addCents(line, -tooMuch) : line))
  }
  const shares = spreadCents(values, tooMuch)
  const change = { id: 'order-discount', name: changeLabel('bill', language), scope: 'EVENT' } as const
  return lines.map((line, at) =>
    shares[at]
      ? { ...line, changes: [...(line.changes ?? []), { ...change, amount: shares[at] / 100 }] }
      : line,
  )
}
