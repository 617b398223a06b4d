import { spreadCents } from '@zoltpos/pos-core/apportion'
import { toCents } from '@zoltpos/pos-core/money'
import type { FdmWorth } from '@zoltpos/till/fiscal'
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

type Sale = Pick<EventInput, 'transaction'>

/** What each line of a sale was signed at: a promotion lowers the article that it is for, and no other. */
export function worthsIn(sold: Sale | null, lines: readonly LineBack[]): (FdmWorth | null)[] {
  const left = linesLeft(sold)
  return lines.map((line) => {
    if (line.worth <= 0) return null
    const parts = take(left, line)
    if (round4(line.qty - sumOf(parts, ({ qty }) => qty)) > 0) return null
    const inParts = (euros: (line: TransactionLine) => number) =>
      round2(sumOf(parts, (part) => (euros(part.line) * part.qty) / part.line.mainProduct.quantity))
    return { worth: inParts(({ lineTotal }) => lineTotal), offers: inParts(offersOn) }
  })
}

const offersOn = ({ mainProduct, subProducts = [] }: TransactionLine): number =>
  sumOf(
    [mainProduct, ...subProducts].flatMap(({ vats }) =>
      vats.flatMap(({ priceChanges = [] }) => priceChanges),
    ),
    ({ id, amount }) => (id.startsWith('promo') ? -amount : 0),
  )

/** What comes back, as it was signed when it was sold; what the sale doesn't know comes back as it is asked for. */
export function refundLinesFrom(
  sold: Sale | null,
  asked: readonly LineBack[],
  { full, language }: { full: boolean; language: Language },
): SaleLine[] {
  const left = linesLeft(sold)
  if (full && left.some((each) => each.left > 0))
    return left.filter((each) => each.left !== 0).map((each) => partOf(each.line, each.left))
  return asked.flatMap(({ worth, soldAt, ...line }) => {
    if (worth <= 0) return [{ ...line, price: worth }]
    const taken = take(left, { ...line, soldAt })
    const parts = taken.map((part) => partOf(part.line, part.qty))
    const missing = round4(line.qty - sumOf(taken, ({ qty }) => qty))
    const price = round2((worth * missing) / line.qty)
    if (missing > 0) parts.push({ ...line, qty: missing, price })
    return fitToRefund(parts, worth, language)
  })
}

function take(left: readonly Left[], line: Omit<LineBack, 'worth'>) {
  const taken: { line: TransactionLine; qty: number }[] = []
  let missing = round4(line.qty)
  for (const each of linesOf(left, line, line.soldAt)) {
    const qty = Math.min(missing, each.left)
    if (qty <= 0) continue
    taken.push({ line: each.line, qty })
    each.left = round4(each.left - qty)
    missing = round4(missing - qty)
  }
  return taken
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

function linesLeft(sold: Sale | null): Left[] {
  const lines = sold?.transaction?.transactionLines ?? []
  const left = lines.map((line) => ({ line, left: line.mainProduct.quantity }))
  takeOutCorrections(left)
  return left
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

/** What is paid back decides, and the lines follow it: of a gift card, its owner may have spent a part. */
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
