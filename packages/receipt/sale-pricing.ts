import { computeBillTotals } from '@zoltpos/bill/totals'
import type { Db, Tx } from '@zoltpos/local-db/store'
import { storedRecord } from '@zoltpos/local-db/stored-json'
import { numberOf, r2 } from '@zoltpos/pos-core/money'
import type { PromotableLine } from '@zoltpos/pos-core/promotions'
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
  /** Of a voided receipt whose order went on. */
  lines?: object[]
}

/**
 * Kept with the sale: promotions come and go, but a reprint has to say what the first print said. An order from a
 * delivery platform was sold without any.
 */
export function keepSalePricing(
  tx: Tx,
  receiptId: string,
  orderId: string,
  at: Instant,
  { promo_total, discount_total, coupon_code }: PricedAs = {},
) {
  const pricing = pricingAt(tx, orderId, at)
  pricing.told = {
    promo_total: numberOf(promo_total),
    discount_total: numberOf(discount_total),
    coupon_code: coupon_code ?? null,
  }
  if (promo_total === 0) {
    pricing.labels = {}
    delete pricing.deductions.promo
  }
  tx.prepare('INSERT INTO receipt_pricing (receipt_id, pricing) VALUES (?, ?) ON CONFLICT DO NOTHING').run(
    receiptId,
    JSON.stringify(pricing),
  )
}

/** What was kept, else the pricing as today's promotions would have made it then. */
export const salePricing = (db: Db, receiptId: string, orderId: string, at: Instant): SalePricing =>
  keptPricing(db, receiptId) ?? pricingAt(db, orderId, at)

/** What the register said when the receipt was written; nothing for a credit receipt. */
export const saleAsTold = (db: Db, receiptId: string): PricedAs => keptPricing(db, receiptId)?.told ?? {}

/** An order that is taken up again changes: its voided receipt goes on saying what it had sold. */
export function keepSoldLines(tx: Tx, receiptId: string, orderId: string) {
  tx.prepare(
    "UPDATE receipt_pricing SET pricing = json_set(pricing, '$.lines', json(?)) WHERE receipt_id = ?",
  ).run(JSON.stringify(orderLines(tx, orderId)), receiptId)
}

/** The lines of its order as a receipt sold them, in the order in which they were rung up. */
export const linesSold = <Line extends object>(db: Db, receiptId: string, orderId: string) =>
  (keptPricing(db, receiptId)?.lines ?? orderLines(db, orderId)) as Line[]

const orderLines = (db: Db, orderId: string) =>
  db.prepare<object>('SELECT * FROM order_items WHERE order_id = ? ORDER BY rowid').all(orderId)

function keptPricing(db: Db, receiptId: string): SalePricing | null {
  const row = db
    .prepare<{ pricing: string }>('SELECT pricing FROM receipt_pricing WHERE receipt_id = ?')
    .get(receiptId)
  return storedRecord(row?.pricing) as SalePricing | null
}

function pricingAt(db: Db, orderId: string, at: Instant): SalePricing {
  const lines = db
    .prepare<PromotableLine & { id: string }>(
      `SELECT id, product_id, qty, unit_price, discount_value, discount_type, combo_id, gift_card_code
       FROM order_items WHERE order_id = ?`,
    )
    .all(orderId)
  const labels = promoLabels(db, lines, orderId, at)
  return {
    labels: Object.fromEntries(lines.flatMap(({ id }, line) => (labels[line] ? [[id, labels[line]]] : []))),
    deductions: deductionsOf(db, orderId, at),
  }
}

function deductionsOf(db: Db, orderId: string, at: Instant): SalePricing['deductions'] {
  try {
    const { lineDiscount, orderDiscount, promoTotal, prepaid } = computeBillTotals(db, orderId, at)
    return { manual: r2(lineDiscount + orderDiscount), promo: promoTotal, prepaid }
  } catch {
    return {}
  }
}
