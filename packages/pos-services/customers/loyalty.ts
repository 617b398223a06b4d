import type { Db, Tx } from '@zoltpos/local-db/store'
import { numberOf } from '@zoltpos/pos-core/money'
import { pointsOf } from './customers'

// What receipts do to their customer's points, visits and spending. Callers queue what the back office has to learn.

/** Another valid sale of the order for the same customer, which counted its visit or didn't. */
const otherSale = (tx: Tx, orderId: string, customerId: string, receiptId: string, visit: 0 | 1) =>
  tx
    .prepare<{ id: string }>(
      `SELECT id FROM receipts WHERE order_id = ? AND loyalty_customer_id = ? AND id <> ?
         AND COALESCE(loyalty_visit, 0) = ? AND COALESCE(voided, 0) = 0 AND refund_of IS NULL
       ORDER BY created_at, rowid LIMIT 1`,
    )
    .get(orderId, customerId, receiptId, visit)

interface EarnedLoyalty {
  customerId: string
  earned: number
  before: number
  after: number
  visit: 0 | 1
}

interface SaleToEarn {
  orderId: string
  receiptId: string
  total: number
  /** Whether the shop gives points at all. */
  loyaltyOn: boolean
  /** Points for each euro. */
  rate: number
}

export function applySaleLoyalty(
  tx: Tx,
  { orderId, receiptId, total, loyaltyOn, rate }: SaleToEarn,
): EarnedLoyalty | null {
  const order = tx
    .prepare<{ customer_id: string | null; redeemed: number }>(
      'SELECT customer_id, COALESCE(loyalty_redeemed, 0) AS redeemed FROM orders WHERE id = ?',
    )
    .get(orderId)
  const customerId = order?.customer_id
  if (!customerId) return null
  const before = pointsOf(tx, customerId) + order.redeemed
  const isCounted =
    otherSale(tx, orderId, customerId, receiptId, 1) || visitedElsewhere(tx, orderId, customerId)
  const visit = isCounted ? 0 : 1
  // Without the grain, 19.99999 euros of binary arithmetic would cost a point.
  const earned = loyaltyOn ? Math.max(0, Math.floor(total * rate + 1e-9)) : 0
  tx.prepare(
    `UPDATE customers SET visits = COALESCE(visits, 0) + ?, total_spent = COALESCE(total_spent, 0) + ?,
       last_visit_at = datetime('now'), loyalty_points = COALESCE(loyalty_points, 0) + ?
     WHERE id = ?`,
  ).run(visit, total, earned, customerId)
  const after = pointsOf(tx, customerId)
  tx.prepare(
    `UPDATE receipts SET loyalty_before = ?, loyalty_after = ?, loyalty_customer_id = ?, loyalty_earned = ?,
       loyalty_visit = ? WHERE id = ?`,
  ).run(before, after, customerId, earned, visit, receiptId)
  return { customerId, earned, before, after, visit }
}

/** Another till has counted it with its receipt of the order. */
const visitedElsewhere = (db: Db, orderId: string, customerId: string): boolean =>
  db
    .prepare('SELECT 1 FROM peer_receipts WHERE order_id = ? AND visitor = ? AND voided = 0')
    .get(orderId, customerId) !== undefined

interface LoyaltyOfReceipt {
  customer: string | null
  earned: number
  total: number
}

/** Answers the points taken back: the refund's share of what the receipt earned, never more than is left of it. */
export function applyRefundLoyalty(
  tx: Tx,
  {
    origReceiptId,
    refundReceiptId,
    refundTotal,
  }: { origReceiptId: string; refundReceiptId: string; refundTotal: number },
): number {
  const receipt = tx
    .prepare<LoyaltyOfReceipt>(
      `SELECT loyalty_customer_id AS customer, COALESCE(loyalty_earned, 0) AS earned, total
       FROM receipts WHERE id = ?`,
    )
    .get(origReceiptId)
  if (!receipt?.customer) return 0
  const before = tx
    .prepare<{ taken: number }>(
      `SELECT COALESCE(-SUM(loyalty_earned), 0) AS taken FROM receipts
       WHERE refund_of = ? AND id <> ? AND COALESCE(voided, 0) = 0`,
    )
    .get(origReceiptId, refundReceiptId)
  const share = receipt.total > 0 ? Math.round((receipt.earned * refundTotal) / receipt.total) : 0
  const taken = Math.max(0, Math.min(share, receipt.earned - numberOf(before?.taken)))
  takeBack(tx, receipt.customer, taken, refundTotal)
  tx.prepare(
    'UPDATE receipts SET loyalty_customer_id = ?, loyalty_earned = ?, loyalty_visit = 0 WHERE id = ?',
  ).run(receipt.customer, 0 - taken, refundReceiptId)
  return taken
}

function takeBack(tx: Tx, customerId: string, earned: number, spent: number) {
  tx.prepare(
    `UPDATE customers SET loyalty_points = MAX(0, COALESCE(loyalty_points, 0) - ?),
       total_spent = MAX(0, COALESCE(total_spent, 0) - ?)
     WHERE id = ?`,
  ).run(earned, spent, customerId)
}

export interface VoidedReceipt {
  id: string
  order_id: string
  total: number
  loyalty_customer_id: string | null
  /** Negative on a refund, whose void gives the points back. */
  loyalty_earned: number | null
  loyalty_visit: number | null
}

export function undoReceiptLoyalty(
  tx: Tx,
  receipt: VoidedReceipt,
): { customerId: string; delta: number } | null {
  const customerId = receipt.loyalty_customer_id
  if (!customerId) return null
  const earned = numberOf(receipt.loyalty_earned)
  takeBack(tx, customerId, earned, receipt.total)
  if (receipt.loyalty_visit === 1) {
    const heir = otherSale(tx, receipt.order_id, customerId, receipt.id, 0)
    if (heir) tx.prepare('UPDATE receipts SET loyalty_visit = 1 WHERE id = ?').run(heir.id)
    else {
      tx.prepare('UPDATE customers SET visits = MAX(0, COALESCE(visits, 0) - 1) WHERE id = ?').run(customerId)
    }
    tx.prepare('UPDATE receipts SET loyalty_visit = 0 WHERE id = ?').run(receipt.id)
  }
  return { customerId, delta: 0 - earned }
}
