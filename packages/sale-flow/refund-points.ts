import { chosenQty, settledOf } from '@zoltpos/bill/settled'
import type { Db, Tx } from '@zoltpos/local-db/store'
import { lineNet } from '@zoltpos/pos-core/bill'
import { numberOf, r2 } from '@zoltpos/pos-core/money'
import { hasEnded } from '@zoltpos/pos-core/order-status'
import type { RefundLine } from '@zoltpos/pos-core/refund-quantities'
import { DUST, inQty } from '@zoltpos/pos-core/settled'
import { type Order, orderById } from '@zoltpos/pos-services/orders/bill/order'
import { reportGivenBack } from '@zoltpos/pos-services/orders/money/money-taken'
import {
  euroPerPoint,
  givePointsBack,
  type OrderCredit,
  pointsWorth,
  redeemedPoints,
  takeSparePoints,
} from '@zoltpos/pos-services/orders/money/points-and-coupons'
import { isPaidAhead } from '@zoltpos/pos-services/orders/paid-ahead'
import type { ReceiptRow } from '@zoltpos/receipt/receipt-row'
import { orderLines, salePricing } from '@zoltpos/receipt/sale-pricing'
import type { Till } from '@zoltpos/till/till'
import { itemsOfSale, type SoldItem, unitsOf } from './items-of-sale'
import { refundedQtyByItem } from './refund-stock'

// Points lowered the price of what was sold: their part in what comes back is their owner's again, at last all of them.

interface GoodsBack {
  source: ReceiptRow
  lines: RefundLine<SoldItem>[]
}

/** What comes back is neither made nor asked for when its guest comes for the rest. */
export const isToBeFetched = (db: Db, order: Order, { source, lines }: GoodsBack, now: number): boolean =>
  isPaidAhead(
    db,
    order,
    now,
    lines.some(({ src }) => unitsOf(source, src) < src.qty - DUST),
  )

/** What a refund gives back of them. On an open bill they go on paying. */
export function pointsFor(till: Till, refund: GoodsBack): OrderCredit[] {
  const { db, clock } = till
  const order = orderById(db, refund.source.order_id)!
  if (!hasEnded(order.status) && !isToBeFetched(db, order, refund, clock.now())) return []
  const rate = euroPerPoint(till)
  return pointsWorth(db, order, eurosFor(db, order, refund, rate), rate)
}

/** Before the refund is written. */
export function refundPoints(till: Till, tx: Tx, refund: GoodsBack): OrderCredit[] {
  const order = orderById(tx, refund.source.order_id)!
  const rate = euroPerPoint(till)
  const credits = takeSparePoints(tx, order, eurosFor(tx, order, refund, rate), rate)
  givePointsBack(tx, order.id, credits)
  reportGivenBack(till, order.id, { giftCards: false, credits })
  return credits
}

function eurosFor(db: Db, order: Order, { source, lines }: GoodsBack, rate: number): number {
  const points = redeemedPoints(db, order, rate)
  // Somebody else's part of the bill may have been paid before they were on it.
  if (!points.length || !wasLowered(db, source)) return 0
  const worth = points.reduce((sum, { euros }) => sum + euros, 0)
  const kept = goodsKept(db, order, (sale) => wasLowered(db, sale))
  return kept > 0 ? r2(worth * Math.min(1, priceOf(db, source, chosenOf(lines)) / kept)) : 0
}

const wasLowered = (db: Db, { id, order_id }: ReceiptRow) =>
  // Promotions have hours, credits don't.
  numberOf(salePricing(db, id, order_id, 0).deductions.prepaid) > 0

const chosenOf = (lines: GoodsBack['lines']) =>
  chosenQty(lines.map(({ src, qty }) => ({ order_item_id: src.id, qty })))

/** Of goods of a sale, or of all: what was paid says nothing where points have paid. */
const priceOf = (db: Db, sale: ReceiptRow, chosen?: Readonly<Record<string, number>>): number =>
  itemsOfSale(db, sale)
    .filter((line) => lineNet(line) > 0)
    .reduce((sum, line) => {
      const part = chosen ? numberOf(chosen[line.id]) / line.qty : 1
      return sum + (part * lineNet(line) * unitsOf(sale, line)) / line.qty
    }, 0)

/** Which part of its sale comes back. */
export const shareBack = (db: Db, { source, lines }: GoodsBack): number =>
  Math.min(1, priceOf(db, source, chosenOf(lines)) / (priceOf(db, source) || 1))

/** What the guests of an order have paid for, in whatever way, and still have. */
export function goodsKept(db: Db, order: Order, counts: (sale: ReceiptRow) => boolean = () => true): number {
  const sales = db
    .prepare<ReceiptRow>('SELECT * FROM receipts WHERE order_id = ? AND voided = 0 AND refund_of IS NULL')
    .all(order.id)
  const lines = orderLines(db, order.id)
  const { qty } = settledOf(order, lines)
  // All of a bill that has ended is paid: what wasn't here was on another till.
  const paid = hasEnded(order.status)
    ? lines
    : lines.map((line) => inQty(line, Math.min(line.qty, numberOf(qty[line.id]))))
  const ordered = paid.reduce((sum, line) => sum + Math.max(0, lineNet(line)), 0)
  const elsewhere = ordered - sales.reduce((sum, sale) => sum + priceOf(db, sale), 0)
  return sales
    .filter(counts)
    .reduce(
      (sum, sale) => sum + priceOf(db, sale) - priceOf(db, sale, refundedQtyByItem(db, sale.id)),
      Math.max(0, r2(elsewhere)),
    )
}
