import type { Db } from '@zoltpos/local-db/store'
import { lineGross } from '@zoltpos/pos-core/bill'
import { lineDiscountCents } from '@zoltpos/pos-core/line-discounts'
import { toCents } from '@zoltpos/pos-core/money'
import { toThousandths } from '@zoltpos/pos-core/refund-quantities'
import { type SplitLine, splitLineOf } from '@zoltpos/pos-core/sale'
import { printedNames } from '@zoltpos/receipt/line-names'
import type { RtSaleItem } from './client'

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
): SoldLine[] => printedNames(db, split.length > 0 ? split.map(splitLineOf) : whole.map(asShare))

/** A share of a dish has no quantity that anybody could read. */
const asShare = (line: SoldLine): SoldLine =>
  toThousandths(line.qty) === line.qty ? line : { ...line, qty: 1, unit_price: lineGross(line) }

/** The lines with what the whole bill takes off them, so that the document adds up to what was charged. */
export function rtLinesWithDiscounts(lines: readonly SoldLine[], total: number) {
  const { discounts, complete } = lineDiscountCents(lines, toCents(total))
  const items = lines.map(({ product_name, qty, unit_price, vat_rate }, at): RtSaleItem => {
    const cents = discounts[at]!
    const item = { name: product_name, qty, unitPrice: unit_price, vatRate: vat_rate }
    return cents > 0 ? { ...item, discount: cents / 100 } : item
  })
  return { items: creditsLast(items), complete }
}

const isCredit = ({ qty, unitPrice }: RtSaleItem) => qty * unitPrice < 0

/** The printer takes a returned bottle off the goods before it, so it can't be the first thing on the paper. */
export const creditsLast = (items: readonly RtSaleItem[]): RtSaleItem[] => [
  ...items.filter((item) => !isCredit(item)),
  ...items.filter(isCredit),
]
