import type { Db, Tx } from '@zoltpos/local-db/store'
import { storedList } from '@zoltpos/local-db/stored-json'
import { lineNet } from '@zoltpos/pos-core/bill'
import { numberOf, r2 } from '@zoltpos/pos-core/money'
import type { Order } from '@zoltpos/pos-services/orders/bill/order'
import type { RefundedLine } from '@zoltpos/pos-services/orders/bill/stock'
import { reportGivenBack } from '@zoltpos/pos-services/orders/money/money-taken'
import {
  creditsOf,
  givePointsBack,
  takeSparePoints,
} from '@zoltpos/pos-services/orders/money/points-and-coupons'
import { orderLines } from '@zoltpos/receipt/sale-pricing'
import type { Till } from '@zoltpos/till/till'

/** Points lowered the price of what was sold: their part in what came back is their owner's again, at last all of them. */
export function returnPoints(till: Till, tx: Tx, order: Order, back: readonly RefundedLine[]) {
  const points = creditsOf(tx, order.id).filter(({ kind }) => kind === 'points')
  if (!points.length) return
  const worth = points.reduce((sum, { euros }) => sum + euros, 0)
  const now = goodsIn(back)
  const part = Math.min(1, now / (goodsKept(tx, order) + now))
  const credits = takeSparePoints(tx, order.id, r2(worth * part))
  givePointsBack(tx, order.id, credits)
  reportGivenBack(till, order.id, { giftCards: false, credits })
}

const goodsIn = (lines: readonly RefundedLine[]) =>
  lines.reduce((sum, { qty, unit_price }) => (unit_price > 0 ? sum - r2(qty * unit_price) : sum), 0)

/** What the guests of an order have paid for, in whatever way, and still have. */
function goodsKept(db: Db, { id, peer_paid_amount }: Order): number {
  const receipts = db
    .prepare<{ total: number; refund_of: string | null; split_lines: string | null }>(
      'SELECT total, refund_of, split_lines FROM receipts WHERE order_id = ? AND voided = 0',
    )
    .all(id)
  const credits = orderLines(db, id).reduce((sum, line) => sum - Math.min(0, lineNet(line)), 0)
  const kept = receipts.reduce(
    (sum, { total, refund_of, split_lines }) =>
      refund_of ? sum - goodsIn(storedList<RefundedLine>(split_lines)) : sum + total,
    credits + numberOf(peer_paid_amount),
  )
  return Math.max(0, r2(kept))
}
