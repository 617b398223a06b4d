import { chosenQty } from '@zoltpos/bill/settled'
import { billOf, type OrderBill } from '@zoltpos/bill/totals'
import type { Db, Tx } from '@zoltpos/local-db/store'
import { storedList, storedRecord } from '@zoltpos/local-db/stored-json'
import { type Bill, lineNet, type PricedLine } from '@zoltpos/pos-core/bill'
import { numberOf, r2 } from '@zoltpos/pos-core/money'
import { inQty } from '@zoltpos/pos-core/settled'
import type { Instant } from '@zoltpos/pos-core/time'
import type { Deductions } from './basket'
import { promoLabels } from './promo-labels'

/** What the register said of a sale; the back office counts its coupon as used by it. */
interface PricedAs {
  promo_total?: number
  discount_total?: number
  coupon_code?: string | null
}

/** How the price of a sale came about, as far as its ticket and its upload tell it. */
interface SalePricing {
  /** Order-line id → what promotions took off it. */
  labels: Record<string, string>
  deductions: Omit<Deductions, 'gross' | 'total'>
  told?: PricedAs
  /** Of a receipt whose order goes on, or that sold a part of it. */
  lines?: object[]
}

/** Kept with the sale: promotions come and go, but a reprint has to say what the first print said. */
export function keepSalePricing(
  tx: Tx,
  receiptId: string,
  bill: OrderBill,
  { promo_total, discount_total, coupon_code }: PricedAs,
  lines: object[] | null,
) {
  const pricing: SalePricing = {
    ...pricingOf(bill),
    told: {
      promo_total: numberOf(promo_total),
      discount_total: numberOf(discount_total),
      coupon_code: coupon_code ?? null,
    },
    ...(lines && { lines }),
  }
  tx.prepare('INSERT INTO receipt_pricing (receipt_id, pricing) VALUES (?, ?) ON CONFLICT DO NOTHING').run(
    receiptId,
    JSON.stringify(pricing),
  )
}

/** What was kept, else the pricing as today's promotions would have made it then. */
export const salePricing = (db: Db, receiptId: string, orderId: string, at: Instant): SalePricing =>
  keptPricing(db, receiptId) ?? pricingOf(billOf(db, orderId, at))

/** What the register said when the receipt was written; nothing for a credit receipt. */
export const saleAsTold = (db: Db, receiptId: string): PricedAs => keptPricing(db, receiptId)?.told ?? {}

/** An order that is taken up again changes: its voided receipt goes on saying what it had sold. */
export function keepSoldLines(tx: Tx, receiptId: string, lines: readonly object[]) {
  tx.prepare(
    "UPDATE receipt_pricing SET pricing = json_set(pricing, '$.lines', json(?)) WHERE receipt_id = ?",
  ).run(JSON.stringify(lines), receiptId)
}

interface Sale {
  id: string
  split_mode: string | null
  split_lines: string | null
}

/** The lines of its order that a receipt sold, or took back, in the order in which they were rung up. */
export function linesSold<Line extends object>(db: Db, receiptId: string, orderId: string): Line[] {
  const sale = db
    .prepare<Sale>(
      `SELECT s.id, s.split_mode, s.split_lines FROM receipts r JOIN receipts s ON s.id = COALESCE(r.refund_of, r.id)
       WHERE r.id = ?`,
    )
    .get(receiptId)
  const kept = sale && keptPricing(db, sale.id)?.lines
  return (kept ?? soldOf(orderLines(db, orderId), sale)) as Line[]
}

/** What a part names in the order of its whole, where add-ons stand under their dish. */
export function inOrderOf<Part extends { order_item_id?: string | null }>(
  whole: readonly { id?: string }[],
  parts: readonly Part[],
): Part[] {
  const places = new Map(whole.map(({ id }, at) => [id, at]))
  const placeOf = ({ order_item_id }: Part) => places.get(order_item_id ?? undefined) ?? whole.length
  return parts.toSorted((a, b) => placeOf(a) - placeOf(b))
}

export interface OrderedLine extends PricedLine {
  id: string
  product_id: string | null
  combo_id: string | null
  parent_item_id: string | null
  product_name: string
  qty: number
  unit_price: number
  vat_rate: number
  gift_card_code: string | null
  bottles: string | null
  credit_note: string | null
  ordered_as: string | null
  created_at: string
}

/** A receipt that ended its order has all of it. In the books of 1.1, those of a part don't say their lines either. */
function soldOf(lines: OrderedLine[], sale: Sale | undefined) {
  const chosen = chosenQty(storedList(sale?.split_lines))
  if (sale?.split_mode === 'items') return inChosen(lines, chosen)
  // What was free is on no list.
  const isPart = Object.keys(chosen).length > 0
  return isPart ? lines.filter((line) => lineNet(line) === 0 || line.id in chosen) : lines
}

export const inChosen = <Line extends OrderedLine>(
  lines: readonly Line[],
  qty: Record<string, number>,
): Line[] => lines.filter(({ id }) => qty[id]).map((line) => inQty(line, qty[line.id]!))

export const orderLines = (db: Db, orderId: string): OrderedLine[] =>
  db.prepare<OrderedLine>('SELECT * FROM order_items WHERE order_id = ? ORDER BY rowid').all(orderId)

function keptPricing(db: Db, receiptId: string): SalePricing | null {
  const row = db
    .prepare<{ pricing: string }>('SELECT pricing FROM receipt_pricing WHERE receipt_id = ?')
    .get(receiptId)
  return storedRecord(row?.pricing) as SalePricing | null
}

const pricingOf = (bill: OrderBill): SalePricing => ({
  labels: promoLabels(bill),
  deductions: takenOff(bill),
})

export const takenOff = ({ lineDiscount, orderDiscount, promo, prepaid }: Bill) => ({
  manual: r2(lineDiscount + orderDiscount),
  promo,
  prepaid,
})
