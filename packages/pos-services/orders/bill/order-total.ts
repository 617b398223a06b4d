/*
 * Works out an order's total and the VAT contained in it, and stores both with the order. Lines,
 * discount and prepaid amount are read anew, so a change to them has to be written first.
 */
import type { Tx } from '@zoltpos/local-db/store'
import { computeBill, lineNet, type PricedLine } from '@zoltpos/pos-core/bill'
import { numberOf, r2 } from '@zoltpos/pos-core/money'

interface Amounts {
  discount_type: string | null
  discount_value: number | null
  prepaid_total: number | null
}

/** Writes what the order costs, and raises its version by one. */
export function recalcOrderTotal(tx: Tx, orderId: string) {
  const order = tx
    .prepare<Amounts>('SELECT discount_type, discount_value, prepaid_total FROM orders WHERE id = ?')
    .get(orderId)
  if (!order) return
  const lines = tx
    .prepare<PricedLine & { vat_rate: number }>(
      'SELECT qty, unit_price, vat_rate, discount_value, discount_type FROM order_items WHERE order_id = ?',
    )
    .all(orderId)
  const { total, vat } = totalAndVat(lines, order)
  tx.prepare(
    `UPDATE orders SET subtotal = ?, vat_total = ?, total = ?, version = version + 1,
       updated_at = strftime('%Y-%m-%dT%H:%M:%fZ', 'now') WHERE id = ?`,
  ).run(r2(total - vat), vat, total, orderId)
}

/** Discounts and what was prepaid lower the VAT of the goods alike; credit lines keep theirs. */
export function totalAndVat(lines: readonly (PricedLine & { vat_rate: number })[], order: Amounts) {
  const { goods, credits, orderDiscount, total } = computeBill(lines, order)
  // Counts only up to what is due: 99 prepaid on goods of 25 counts as 25.
  const prepaid = Math.min(
    Math.max(0, goods + credits - orderDiscount),
    Math.max(0, numberOf(order.prepaid_total)),
  )
  // Goods of 25 less 2.50 discount and 10 prepaid leave 12.50, a scale of 0.5: VAT of 2.686
  // becomes 1.34. Without goods there is nothing to divide by.
  const scale = goods > 0 ? Math.max(0, (goods - orderDiscount - prepaid) / goods) : 1
  let vat = 0
  for (const line of lines) {
    const net = lineNet(line)
    const rate = numberOf(line.vat_rate)
    // Prices include VAT, hence 100 + rate below the line. Only the sum is rounded, so cents don't
    // drift from line to line.
    vat += ((net > 0 ? net * scale : net) * rate) / (100 + rate)
  }
  return { total, vat: r2(vat) }
}
