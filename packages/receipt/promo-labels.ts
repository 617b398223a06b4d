import { categoriesOf, loadAutoPromos, promoContextOf } from '@zoltpos/bill/promotions'
import type { Db } from '@zoltpos/local-db/store'
import { type PromotableLine, promoLinesOf, ticketPromoLabels } from '@zoltpos/pos-core/promotions'
import type { Instant } from '@zoltpos/pos-core/time'

/** What promotions took off each line of an order at a given time. A ticket never fails for it. */
export function promoLabels(
  db: Db,
  orderLines: readonly PromotableLine[],
  orderId: string,
  at: Instant,
): (string | null)[] {
  const labels: (string | null)[] = orderLines.map(() => null)
  try {
    const promotions = loadAutoPromos(db)
    if (promotions.length === 0) return labels
    const categories = categoriesOf(db, orderLines)
    const { lines, index } = promoLinesOf(orderLines, (productId) => categories.get(productId))
    ticketPromoLabels(lines, promotions, at, promoContextOf(db, orderId)).forEach((label, line) => {
      labels[index[line]!] = label
    })
  } catch {
    return orderLines.map(() => null)
  }
  return labels
}
