import { chosenQty } from '@zoltpos/bill/settled'
import type { Db, Tx } from '@zoltpos/local-db/store'
import { storedList } from '@zoltpos/local-db/stored-json'
import { lineNet } from '@zoltpos/pos-core/bill'
import { numberOf, r2 } from '@zoltpos/pos-core/money'
import { hasEnded } from '@zoltpos/pos-core/order-status'
import type { RefundLine } from '@zoltpos/pos-core/refund-quantities'
import { type Order, orderById } from '@zoltpos/pos-services/orders/bill/order'
import type { RefundedLine } from '@zoltpos/pos-services/orders/bill/stock'
import { reportGivenBack } from '@zoltpos/pos-services/orders/money/money-taken'
import {
  creditsOf,
  givePointsBack,
  type OrderCredit,
  pointsWorth,
  takeSparePoints,
} from '@zoltpos/pos-services/orders/money/points-and-coupons'
import { isPaidAhead } from '@zoltpos/pos-services/orders/paid-ahead'
import type { ReceiptRow } from '@zoltpos/receipt/receipt-row'
import { salePricing } from '@zoltpos/receipt/sale-pricing'
import type { Till } from '@zoltpos/till/till'
import { asCharged, itemsOfSale, type SoldItem } from './sold-items'

// Points lowered the price of what was sold: their part in what comes back is their owner's again, at last all of them.

interface GoodsBack {
  source: ReceiptRow
  lines: RefundLine<SoldItem>[]
}

/** What a refund gives back of them. On an open bill they go on paying. */
export function pointsFor({ db, clock }: Till, refund: GoodsBack): OrderCredit[] {
  const order = orderById(db, refund.source.order_id)!
  if (!hasEnded(order.status) && !isPaidAhead(db, order, clock.now())) return []
  return pointsWorth(db, order.id, eurosFor(db, order, refund))
}

/** Before the refund is written. */
export function returnPoints(till: Till, tx: Tx, refund: GoodsBack): OrderCredit[] {
  const order = orderById(tx, refund.source.order_id)!
  const credits = takeSparePoints(tx, order.id, eurosFor(tx, order, refund))
  givePointsBack(tx, order.id, credits)
  reportGivenBack(till, order.id, { giftCards: false, credits })
  return credits
}

function eurosFor(db: Db, order: Order, { source, lines }: GoodsBack): number {
  const points = creditsOf(db, order.id).filter(({ kind }) => kind === 'points')
  // Somebody else's part of the bill may have been paid before they were on it.
  if (!points.length || !wasLowered(db, source)) return 0
  const worth = points.reduce((sum, { euros }) => sum + euros, 0)
  const back = lines.map(({ src, qty, unitEff }) => ({
    order_item_id: src.id,
    qty: -qty,
    unit_price: unitEff,
  }))
  const kept = goodsKept(db, order)
  return kept > 0 ? r2(worth * Math.min(1, worthOf(db, source, back) / kept)) : 0
}

const wasLowered = (db: Db, { id, order_id }: Pick<ReceiptRow, 'id' | 'order_id'>) =>
  // Promotions have hours, credits don't.
  numberOf(salePricing(db, id, order_id, 0).deductions.prepaid) > 0

type GoodsOf = Pick<RefundedLine, 'order_item_id' | 'qty' | 'unit_price'>

const paidFor = (goods: readonly GoodsOf[]) =>
  goods.reduce((sum, { qty, unit_price }) => (unit_price > 0 ? sum - r2(qty * unit_price) : sum), 0)

/** At what was paid; at their price where that was nothing. */
function worthOf(db: Db, receipt: ReceiptRow, back: readonly GoodsOf[]): number {
  const qty = chosenQty(back)
  const priceOf = (line: SoldItem) => (-numberOf(qty[line.id]) * lineNet(line)) / line.qty
  return paidFor(back) || itemsOfSale(db, receipt).reduce((sum, line) => sum + priceOf(line), 0)
}

/** What the guests of an order have paid for, in whatever way, and still have. */
function goodsKept(db: Db, { id, peer_paid_amount }: Order): number {
  const receipts = db
    .prepare<ReceiptRow>('SELECT * FROM receipts WHERE order_id = ? AND voided = 0')
    .all(id)
    .filter((receipt) => wasLowered(db, { ...receipt, id: receipt.refund_of ?? receipt.id }))
  const kept = receipts.reduce((sum, receipt) => {
    if (receipt.refund_of) return sum - worthOf(db, receipt, storedList<RefundedLine>(receipt.split_lines))
    const sold = itemsOfSale(db, receipt)
    // Credit notes and bottles have paid, too.
    const paid = receipt.total - netOf(asCharged(receipt, sold).filter((line) => lineNet(line) < 0))
    return sum + (r2(paid) || netOf(sold))
  }, numberOf(peer_paid_amount))
  return Math.max(0, r2(kept))
}

const netOf = (lines: readonly SoldItem[]) => lines.reduce((sum, line) => sum + lineNet(line), 0)
