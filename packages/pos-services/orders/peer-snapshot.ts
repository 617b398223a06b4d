/*
 * Reads one order with its lines and payments from the local database, as a plain object for
 * another till. It only reads, and puts the paid quantities together from two sources.
 */
import type { Db } from '@zoltpos/local-db/store'
import { r2 } from '@zoltpos/pos-core/money'
import type { PeerLine } from './answers'
import { addQty, type LineQty, localPaidQty, storedPeerQty } from './paid'

/** An order as other tills may take it over. */
interface OrderSnapshot {
  items: PeerLine[]
  paid_amount: number
  /**
   * Order-line id → quantity paid, here and on other tills together: 1 here and 2 there give 3.
   */
  paid_qty: LineQty
  prepaid_total: number
  discount_type: string | null
  discount_value: number
  loyalty_redeemed: number
}

/**
 * Null when the order has no row; one without lines gives empty items.
 */
export function peerOrderSnapshot(db: Db, orderId: string): OrderSnapshot | null {
  const order = db
    .prepare<Omit<OrderSnapshot, 'items' | 'paid_qty'> & { peer_paid_qty: string | null }>(
      `SELECT COALESCE(paid_amount, 0) AS paid_amount, COALESCE(prepaid_total, 0) AS prepaid_total, discount_type,
         COALESCE(discount_value, 0) AS discount_value, COALESCE(loyalty_redeemed, 0) AS loyalty_redeemed,
         peer_paid_qty
       FROM orders WHERE id = ?`,
    )
    .get(orderId)
  if (!order) return null
  // Stored as JSON text and only the other tills' share, so it stays out of the spread below.
  const { peer_paid_qty, ...amounts } = order
  // The rowid settles ties, which keeps the order of lines stable. No revision is selected, and
  // isLater lets a line without one win.
  const items = db
    .prepare<PeerLine>(
      `SELECT id, product_id, product_name, qty, unit_price, vat_rate, notes, course, status,
         COALESCE(discount_value, 0) AS discount_value, discount_type, variant_id, variant_name, parent_item_id,
         origin_device, combo_id, gift_card_code
       FROM order_items WHERE order_id = ? ORDER BY course, created_at, rowid`,
    )
    .all(orderId)
  return {
    ...amounts,
    items,
    paid_amount: r2(amounts.paid_amount),
    paid_qty: addQty(localPaidQty(db, orderId), storedPeerQty(peer_paid_qty)),
  }
}
