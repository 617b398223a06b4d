import { beSceActive } from '@zoltpos/fiscal-engine/devices'
import type { Db } from '@zoltpos/local-db/store'
import { numberOf } from '@zoltpos/pos-core/money'
import { orderRemovalLog, RemovedAccumulator, type RemovedLine } from './removals'

/** What was taken off an order after the guests had ordered it, as negative lines. */
export function orderRemovedLines(db: Db, orderId: string | null | undefined) {
  if (!orderId) return []
  const removed = new RemovedAccumulator()
  for (const { product_name, qty, unit_price } of removedFrom(db, orderId)) {
    removed.add(product_name, -numberOf(qty), -numberOf(qty) * numberOf(unit_price))
  }
  return removed.lines()
}

function removedFrom(db: Db, orderId: string): RemovedLine[] {
  const order = db
    .prepare<{ table_id: string | null }>('SELECT table_id FROM orders WHERE id = ?')
    .get(orderId)
  if (!beSceActive(db) || order?.table_id) return orderRemovalLog(db, orderId)
  // A direct sale is signed together with its corrections, so these are the ones on paper.
  return db
    .prepare<RemovedLine>(
      'SELECT product_name, qty, unit_price FROM order_corrections WHERE order_id = ? ORDER BY created_at, rowid',
    )
    .all(orderId)
}
