import { queueLoyaltyAdjust } from '@zoltpos/cloud-sync/people/loyalty'
import type { Db, Tx } from '@zoltpos/local-db/store'
import { fieldsOf, numberOr } from '@zoltpos/pos-core/fields'
import { type Order, orderById } from '../bill/order'
import { sharedId } from './shared-id'

// The back office hears of an order's points once, with one receipt of whichever till.

/** Receipt → points that it told; less than none came back since. */
export type PointsTold = Record<string, number>

export const pointsTold = (db: Db, orderId: string): PointsTold =>
  Object.fromEntries(
    db
      .prepare<{ receipt_id: string; points: number }>(
        'SELECT receipt_id, points FROM loyalty_redeem_map WHERE order_id = ? ORDER BY receipt_id',
      )
      .all(orderId)
      .map(({ receipt_id, points }) => [receipt_id, points]),
  )

const note = (tx: Tx, orderId: string, receiptId: string, points: number) =>
  tx
    .prepare('INSERT OR IGNORE INTO loyalty_redeem_map (receipt_id, order_id, points) VALUES (?, ?, ?)')
    .run(receiptId, orderId, points)

export function learnPointsTold(tx: Tx, orderId: string, told: unknown) {
  for (const [receiptId, points] of Object.entries(fieldsOf(told)))
    if (numberOr(points, 0)) note(tx, orderId, receiptId, numberOr(points, 0))
}

/** Tills that didn't reach one another have told of the same points. Each of them takes back the same ones, which counts once. */
export function takeBackToldTwice(tx: Tx, orderId: string) {
  const { customer_id, loyalty_redeemed }: Order = orderById(tx, orderId)!
  const told = Object.entries(pointsTold(tx, orderId))
  let left = told.reduce((sum, [, points]) => sum + points, 0) - loyalty_redeemed
  for (const [receiptId, points] of told.reverse()) {
    const back = sharedId(`points told twice by ${receiptId}`)
    const spare = Math.min(left, points)
    if (spare <= 0 || told.some(([id]) => id === back)) continue
    queueLoyaltyAdjust(tx, customer_id, spare, 'redemption returned', back)
    note(tx, orderId, back, -spare)
    left -= spare
  }
}
