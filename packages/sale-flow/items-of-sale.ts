import type { Db } from '@zoltpos/local-db/store'
import { storedJson, storedList } from '@zoltpos/local-db/stored-json'
import { underTheirDish } from '@zoltpos/pos-core/add-ons'
import { lineNet } from '@zoltpos/pos-core/bill'
import { isCreditNote } from '@zoltpos/pos-core/cart-lines'
import { numberOf, r2, toCents } from '@zoltpos/pos-core/money'
import type { SplitLine } from '@zoltpos/pos-core/sale'
import { settledFrom } from '@zoltpos/pos-core/settled'
import { lineCents } from '@zoltpos/pos-core/vat'
import type { ReceiptRow } from '@zoltpos/receipt/receipt-row'
import { linesSold, type OrderedLine } from '@zoltpos/receipt/sale-pricing'
import type { Till } from '@zoltpos/till/till'

export interface SoldItem extends Omit<OrderedLine, 'created_at'> {
  discount_value: number
  discount_type: string | null
  signed?: true
  /** What promotions took off it, where that was signed. */
  offers?: number
}

/** Only what this receipt sold can come back: neither what another guest had paid nor what was ordered later. */
export const itemsOfSale = (db: Db, source: Pick<ReceiptRow, 'id' | 'order_id'>): SoldItem[] =>
  underTheirDish(linesSold<OrderedLine>(db, source.id, source.order_id))
    .filter(({ qty }) => qty !== 0)
    .map(soldItem)

export const soldItem = (line: OrderedLine): SoldItem => ({
  id: line.id,
  product_id: line.product_id,
  combo_id: line.combo_id,
  parent_item_id: line.parent_item_id,
  product_name: line.product_name,
  qty: line.qty,
  unit_price: line.unit_price,
  vat_rate: line.vat_rate,
  discount_value: line.discount_value ?? 0,
  discount_type: line.discount_type ?? null,
  gift_card_code: line.gift_card_code,
  bottles: line.bottles,
  credit_note: line.credit_note,
  ordered_as: line.ordered_as,
})

/** Of a dish that guests shared, a receipt has the part that its guest paid. */
export const unitsOf = ({ settled }: ReceiptRow, line: SoldItem): number =>
  isCreditNote(line) ? line.qty : (settledFrom(storedJson(settled))?.qty[line.id] ?? line.qty)

/** Where a fiscal module has signed what each line cost, that holds: a promotion is for one article. */
export function asSigned({ fiscal }: Till, source: ReceiptRow, sold: readonly SoldItem[]): SoldItem[] {
  const worths = fiscal.belgian.worthsSigned(
    source.id,
    sold.map((line) => ({
      productId: line.product_id,
      orderedAs: line.ordered_as,
      name: line.product_name,
      qty: unitsOf(source, line),
      vatRate: line.vat_rate,
      soldAt: lineNet(line) / line.qty,
    })),
  )
  return toTheCent(source, asCharged(source, sold)).map((line, at) => {
    const signed = worths[at]
    if (!signed) return line
    const { worth, offers } = signed
    return { ...line, unit_price: worth / line.qty, discount_value: 0, signed: true, offers }
  })
}

/** A fiscal document has said what each line cost: no other cent comes back. */
function toTheCent({ total }: ReceiptRow, sold: readonly SoldItem[]): SoldItem[] {
  const cents = lineCents(sold, toCents(total))
  return sold.map((line, at) => ({ ...line, unit_price: cents[at]! / 100 / line.qty, discount_value: 0 }))
}

/**
 * Each line at what the receipt charged for it: its guest may have paid one dish whole, and of another one a half. And at
 * its VAT: somebody may have made a takeaway of the rest while the guest paid.
 */
export function asCharged(
  { split_lines, settled }: ReceiptRow,
  sold: readonly SoldItem[],
): readonly SoldItem[] {
  const charged = storedList<SplitLine>(split_lines)
  const chargedFor = ({ id }: SoldItem) => charged.filter((line) => line.order_item_id === id)
  if (!sold.some((item) => chargedFor(item).length)) return withNotesPart(sold, settled)
  return sold.map((item) => {
    const lines = chargedFor(item)
    const euros = lines.reduce((sum, { qty, unit_price }) => sum + numberOf(qty) * numberOf(unit_price), 0)
    return {
      ...item,
      unit_price: euros / item.qty,
      vat_rate: lines[0]?.vat_rate ?? item.vat_rate,
      discount_value: 0,
    }
  })
}

/** Who pays the rest of a shared bill has the rest of its credit notes. */
function withNotesPart(sold: readonly SoldItem[], settled: ReceiptRow['settled']): readonly SoldItem[] {
  const { qty = {} } = settledFrom(storedJson(settled)) ?? {}
  return sold.map((item) => {
    const part = isCreditNote(item) ? (qty[item.id] ?? item.qty) / item.qty : 1
    return part === 1 ? item : { ...item, unit_price: r2(item.unit_price * part) }
  })
}
