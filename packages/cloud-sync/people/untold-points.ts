import type { Db } from '@zoltpos/local-db/store'

/**
 * The back office keeps the balance of points. What this till's sales and changes have moved since, it hears with their
 * receipts and adjustments: until then its balance lacks them.
 */
const UNTOLD = `
  SELECT customer, SUM(points) AS points FROM (
    SELECT customer_id AS customer, delta AS points FROM loyalty_outbox
    UNION ALL
    SELECT r.loyalty_customer_id, r.loyalty_earned - COALESCE(m.points, 0)
    FROM receipts r LEFT JOIN loyalty_redeem_map m ON m.receipt_id = r.id
    WHERE r.loyalty_customer_id IS NOT NULL AND r.cloud_status IN ('pending', 'failed') AND +r.refund_of IS NULL
    UNION ALL
    SELECT owner, -(SUM(points) - COALESCE((SELECT SUM(points) FROM loyalty_redeem_map WHERE order_id = c.order_id), 0))
    FROM order_credits c
    WHERE kind = 'points' AND (
      order_id IN (SELECT id FROM orders WHERE status IN ('open', 'in-progress', 'ready'))
      OR EXISTS (SELECT 1 FROM receipts WHERE order_id = c.order_id AND cloud_status IN ('pending', 'failed')))
    GROUP BY order_id, owner
  ) WHERE customer IS NOT NULL GROUP BY customer`

/** Customer id → points that their balance at the back office doesn't know of. */
export const untoldPoints = (db: Db): ReadonlyMap<string, number> =>
  new Map(
    db
      .prepare<{ customer: string; points: number }>(UNTOLD)
      .all()
      .map(({ customer, points }) => [customer, points]),
  )
