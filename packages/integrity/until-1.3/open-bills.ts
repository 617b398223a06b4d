import { toCents } from '../document'
import { type PriceTill, pricesOf } from '../honest-prices'
import { isHonest, type PricedLine } from '../validate-sale'

/**
 * Until 1.3: what guests have ordered in 1.2.1 has no mark, and the list that has its price may be replaced before they pay.
 * That price counts as one of an earlier list, as 1.2.1 would have kept it.
 */
export function keepOpenPrices(till: PriceTill) {
  const { db, clock } = till
  const lines = db
    .prepare<PricedLine>(
      `SELECT i.product_id, i.combo_id, i.variant_id, i.unit_price, i.vat_rate, i.ordered_as
       FROM orders o CROSS JOIN order_items i ON i.order_id = o.id
       WHERE o.status IN ('open', 'in-progress', 'ready') AND i.ordered_as ->> '$.at' IS NOT NULL`,
    )
    .all()
  if (!lines.length) return
  const prices = pricesOf(till)
  const honest = lines.filter((line) => isHonest(line, prices))
  db.write((tx) => {
    const keep = tx.prepare('INSERT OR REPLACE INTO former_prices (article, price, until) VALUES (?, ?, ?)')
    for (const { product_id, combo_id, unit_price } of honest)
      keep.run(product_id ?? combo_id, Math.abs(toCents(unit_price)), clock.now())
  })
}
