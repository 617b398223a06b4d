import type { Db } from '@zoltpos/local-db/store'
import { lineGross } from '@zoltpos/pos-core/bill'
import { lineDiscountCents } from '@zoltpos/pos-core/line-discounts'
import { r2, toCents } from '@zoltpos/pos-core/money'
import { toThousandths } from '@zoltpos/pos-core/refund-quantities'
import { type SplitLine, splitLineOf } from '@zoltpos/pos-core/sale'
import { printedNames } from '@zoltpos/receipt/line-names'
import type { RtSaleItem } from './client'
import { inOnePiece } from './one-piece'

export interface SoldLine {
  product_id: string | null
  combo_id?: string | null
  product_name: string
  qty: number
  unit_price: number
  vat_rate: number
  discount_value?: number | null
  discount_type?: string | null
}

/** What a sale is made of: the lines of its part of a split bill, else all of them. */
export const soldLines = (
  db: Db,
  split: readonly Partial<SplitLine>[],
  whole: readonly SoldLine[],
): SoldLine[] =>
  printedNames(db, split.length > 0 ? split.map(splitLineOf).map(toTheCent) : whole.map(asShare))

/** The lines of a part each come to whole cents. Until 1.3: prices per kilo of 1.2 do so only once they are rounded. */
const toTheCent = (line: SplitLine): SplitLine =>
  line.qty ? { ...line, unit_price: r2(lineGross(line)) / line.qty } : line

/** A share of a dish has no quantity that anybody could read. */
const asShare = (line: SoldLine): SoldLine =>
  toThousandths(line.qty) === line.qty ? line : { ...line, qty: 1, unit_price: lineGross(line) }

/** The lines with what the whole bill takes off them, so that the document adds up to what was charged. */
export function rtLinesWithDiscounts(lines: readonly SoldLine[], total: number) {
  const { gross, discounts, complete } = lineDiscountCents(lines, toCents(total))
  const items = lines.map((line, at): RtSaleItem => {
    const { product_name: name, qty, unit_price: unitPrice, vat_rate: vatRate } = line
    const isItsPrice = toCents(lineGross(line)) === gross[at]
    const item = { name, qty, unitPrice, vatRate }
    return {
      ...(isItsPrice ? item : inOnePiece(item, gross[at]! / 100)),
      ...(discounts[at]! > 0 && { discount: discounts[at]! / 100 }),
    }
  })
  return { items: creditsLast(items), complete }
}

const isCredit = ({ qty, unitPrice }: RtSaleItem) => qty * unitPrice < 0

/** The printer takes a returned bottle off the goods before it, so it can't be the first thing on the paper. */
export const creditsLast = (items: readonly RtSaleItem[]): RtSaleItem[] => [
  ...items.filter((item) => !isCredit(item)),
  ...items.filter(isCredit),
]
