import type { Db } from '@zoltpos/local-db/store'
import { type Bill, computeBill, lineNet, type OrderAmounts } from '@zoltpos/pos-core/bill'
import { r2 } from '@zoltpos/pos-core/money'
import type { PromotableLine, PromotionsOn } from '@zoltpos/pos-core/promotions'
import { KEPT, type Settled } from '@zoltpos/pos-core/settled'
import type { Instant } from '@zoltpos/pos-core/time'
import type { TaxedLine } from '@zoltpos/pos-core/vat'
import { promotionsOnOrder } from './promotions'
import { settledOf } from './settled'

interface BillLine extends TaxedLine, PromotableLine {
  id: string
  parent_item_id: string | null
  product_name: string
  qty: number
  unit_price: number
  vat_rate: number
  bottles: string | null
  credit_note: string | null
  ordered_as: string | null
}

/** The bill of a stored order, with how it came about. */
export interface OrderBill extends Bill {
  /** In the order of the bill, add-ons not yet under their dish. */
  lines: (BillLine & { line_total: number })[]
  /** By receipts. */
  settled: Settled
  promotions: PromotionsOn
}

/** With the promotions valid at a given time, or with what the register took off for them; zeros for an unknown order. */
export function billOf(db: Db, orderId: string, at: Instant, promotion?: number): OrderBill {
  const lines = db
    .prepare<BillLine>(
      `SELECT id, parent_item_id, product_id, product_name, qty, unit_price, vat_rate,
         COALESCE(discount_value, 0) AS discount_value, discount_type, combo_id, gift_card_code,
         bottles, credit_note, origin_device, ordered_as
       FROM order_items WHERE order_id = ? ORDER BY course, created_at, rowid`,
    )
    .all(orderId)
  const order = db
    .prepare<OrderAmounts & { settled: string | null; total: number }>(
      'SELECT discount_type, discount_value, prepaid_total, paid_amount, settled, total FROM orders WHERE id = ?',
    )
    .get(orderId)
  const settled = settledOf(order, lines)
  const own = promotionsOnOrder(db, lines, settled, orderId, at)
  const promotions = asTold(own, computeBill(lines, order, own.total).promo, promotion)
  const priced = lines.map((line) => ({ ...line, line_total: r2(lineNet(line)) }))
  return { ...computeBill(lines, order, promotions.total), lines: priced, settled, promotions }
}

/** What the register says, when it is something else, isn't worked out again. */
function asTold(promotions: PromotionsOn, takenOff: number, told?: number): PromotionsOn {
  if (told === undefined || [promotions.total, takenOff].some((own) => Math.abs(told - own) < 0.005))
    return promotions
  return { ...promotions, total: told, promos: { [KEPT]: told }, ...(told > 0 ? {} : { perLine: [] }) }
}
