import type { Db } from '@zoltpos/local-db/store'
import type { LineFields } from '@zoltpos/pos-core/line-fields'
import { hasEnded, type OrderStatus } from '@zoltpos/pos-core/order-status'

export type OrderType = 'dine-in' | 'takeaway' | 'delivery' | 'counter'
export type LineStatus = 'pending' | 'sent' | 'preparing' | 'ready' | 'served'

/** A row of `orders`. Money in euros, VAT included; JSON in texts. */
export interface Order {
  id: string
  type: OrderType
  status: OrderStatus
  table_id: string | null
  staff_id: string | null
  customer_id: string | null
  /** Whom another till names, and this one doesn't know yet. */
  unknown_customer: string | null
  customer_name: string | null
  customer_phone: string | null
  pickup_time: string | null
  notes: string | null
  price_list: number
  discount_type: 'percent' | 'fixed' | null
  discount_value: number | null
  subtotal: number
  vat_total: number
  total: number
  guests: number | null
  created_at: string
  updated_at: string
  closed_at: string | null
  tenant_id: string
  /** Raised by every change that another till or a waiting writer must notice. */
  version: number
  /** Counts the changes that other tills hear of. Of two tills' copies, the one with more of them is the later one. */
  revision: number
  /** The same for what holds for the whole order: its table, its discount, what was redeemed. */
  terms_revision: number
  suite_mode: 0 | 1
  prepaid_total: number
  prepaid_lines: string | null
  loyalty_redeemed: number
  paid_amount: number
  /** What was paid for it, as JSON of `Settled`. */
  settled: string | null
  split_people: number | null
  split_paid_slices: number
  inventory_applied: 0 | 1
  inventory_applied_lines: string | null
  peer_paid_amount: number
  peer_paid_qty: string | null
  gift_holds: string | null
  origin_device: string | null
  /** Begun in the training mode of the fiscal module. */
  training: 0 | 1
  /** The delivery platform that sold it, as its receipt names it. */
  platform: string | null
  /** What the guest has paid there. */
  platform_pays: number
}

/** A row of `order_items`. */
export interface OrderLine extends Required<LineFields> {
  id: string
  order_id: string
  status: LineStatus
  created_at: string
  sent_at: string | null
  origin_device: string | null
  variant_stock_taken: number
  /** Its order's, when it was changed last. */
  revision: number
}

/**
 * The order of a table: its most recently created one that has not ended. The plus keeps SQLite from reading every
 * order that the table ever had; the few active ones have an index.
 */
export const activeOrderOf = (db: Db, tableId: string): Order | undefined =>
  db
    .prepare<Order>(
      `SELECT * FROM orders WHERE +table_id = ? AND status IN ('open', 'in-progress', 'ready')
       ORDER BY created_at DESC, rowid DESC LIMIT 1`,
    )
    .get(tableId)

export const orderById = (db: Db, orderId: string): Order | undefined =>
  db.prepare<Order>('SELECT * FROM orders WHERE id = ?').get(orderId)

export function isActive(db: Db, orderId: string): boolean {
  const order = orderById(db, orderId)
  return order !== undefined && !hasEnded(order.status)
}
