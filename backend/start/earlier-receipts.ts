import { promotionsOnOrder } from '@zoltpos/bill/promotions'
import { cashStep } from '@zoltpos/bill/rounding'
import { chosenQty, settledBy } from '@zoltpos/bill/settled'
import type { Tx } from '@zoltpos/local-db/store'
import { storedJson, storedList } from '@zoltpos/local-db/stored-json'
import { computeBill } from '@zoltpos/pos-core/bill'
import { numberOf } from '@zoltpos/pos-core/money'
import { addSettled, KEPT, NOTHING_SETTLED, settledFrom } from '@zoltpos/pos-core/settled'
import { readStamp } from '@zoltpos/pos-core/time'
import { orderById } from '@zoltpos/pos-services/orders/bill/order'
import { recomputePaidAmount } from '@zoltpos/pos-services/orders/money/paid-by-receipts'
import type { ReceiptRow } from '@zoltpos/receipt/receipt-row'
import { inChosen, keepSoldLines, linesSold, orderLines, salePricing } from '@zoltpos/receipt/sale-pricing'
import type { Till } from '@zoltpos/till/till'

const IS_SALE = 'COALESCE(voided, 0) = 0 AND refund_of IS NULL'

// "+" keeps the search off the index that holds almost every receipt: each start would read them all.
const SHARED = `UPDATE receipts SET split_people = (SELECT split_people FROM orders WHERE id = order_id)
  WHERE split_people IS NULL AND split_mode IS NOT NULL AND +refund_of IS NULL AND order_id IN (
    SELECT id FROM orders WHERE status IN ('open', 'in-progress', 'ready') AND split_paid_slices > 0)`

/**
 * Receipts of 1.1 say neither what they settled of their order nor, all of them, what they sold; those of 1.2.0 not between
 * how many they shared it. For the next guest of an open one, that is worked out before anything is added to it. It stays:
 * a till may skip releases while a guest's table is half paid.
 */
export function settleEarlierReceipts({ db, log }: Pick<Till, 'db' | 'log'>) {
  const open = db
    .prepare<{ id: string }>(
      `SELECT id FROM orders WHERE status IN ('open', 'in-progress', 'ready')
         AND ((paid_amount > 0) = (settled IS NULL)
           OR EXISTS (SELECT 1 FROM receipts WHERE order_id = orders.id AND ${IS_SALE} AND settled IS NULL))`,
    )
    .all()
  db.write((tx) => {
    tx.prepare(SHARED).run()
    for (const { id } of open) {
      const settled = tx.attempt(() => settleSales(tx, id))
      if (!settled.ok) log.error('[orders] receipts of an earlier release:', id, settled.error)
    }
  })
}

function settleSales(tx: Tx, orderId: string) {
  const order = orderById(tx, orderId)!
  const sales = tx
    .prepare<ReceiptRow>(`SELECT * FROM receipts WHERE order_id = ? AND ${IS_SALE} ORDER BY rowid`)
    .all(orderId)
  let [settled, paid] = [NOTHING_SETTLED, 0]
  for (const sale of sales) {
    const { id, total, split_mode } = sale
    const soldAt = readStamp(sale.created_at) ?? 0
    const lines = orderLines(tx, orderId).filter((line) => (readStamp(line.created_at) ?? 0) <= soldAt)
    const promo = numberOf(salePricing(tx, id, orderId, soldAt).deductions.promo)
    // The next guest has a promotion, too, that is still on.
    const on = promotionsOnOrder(tx, lines, settled, orderId, soldAt)
    const bill = {
      lines,
      settled,
      promotions: { promos: Math.abs(on.total - promo) < 0.005 ? on.promos : { [KEPT]: promo } },
      paid,
      total: computeBill(lines, order, promo).total,
    }
    const chosen = split_mode === 'items' ? chosenQty(storedList(sale.split_lines)) : null
    const part =
      settledFrom(storedJson(sale.settled)) ?? settledBy(bill, { total, chosen, coin: cashStep(tx) })
    if (!sale.settled) {
      const sold = sale.split_lines ? linesSold(tx, id, orderId) : inChosen(lines, part.qty)
      keepSoldLines(tx, id, sold)
      tx.prepare('UPDATE receipts SET settled = ? WHERE id = ?').run(JSON.stringify(part), id)
    }
    settled = addSettled(settled, part)
    paid += total
  }
  recomputePaidAmount(tx, orderId)
}
