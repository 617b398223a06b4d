/*
 * Gathers what this till knows of one order into a plain object, read from the local database. The
 * order's row comes first, since without it there is nothing to tell. Its lines, receipts,
 * credits, deletions and fiscal shares are then looked up by the order's id and put beside its
 * terms. What other tills told earlier goes along with this till's own knowledge.
 */
import { type PointsTold, pointsTold } from '@zoltpos/cloud-sync/people/points-told'
import { type GiftHold, orderGiftHolds } from '@zoltpos/cloud-sync/tenders/gift-holds'
import type { Db } from '@zoltpos/local-db/store'
import { lineFields } from '@zoltpos/pos-core/line-fields'
import { r2 } from '@zoltpos/pos-core/money'
import { firstName } from '../../kitchen/comanda'
import { returnedToTell } from '../../kitchen/returned'
import { deletedItemIds } from '../bill/deletions'
import { type Order, type OrderLine, orderById } from '../bill/order'
import { arePaymentsWaiting } from '../money/money-taken'
import {
  addQty,
  type LineQty,
  localPaidQty,
  type PaidPart,
  paidParts,
  storedPeerQty,
} from '../money/paid-by-receipts'
import { creditsOf, type SharedCredit } from '../money/points-and-coupons'
import type { PeerLine } from './peer-order'
import { type SignedShares, signedShares } from './signed-lines'
import { type Terms, termsOf } from './terms'

/** An order as other tills may take it over. */
interface OrderSnapshot
  extends Terms,
    Pick<Order, 'revision' | 'terms_revision' | 'training' | 'staff_id' | 'split_people' | 'paid_amount'> {
  items: PeerLine[]
  /**
   * Both parts can be summed without counting a unit twice, because only what this till didn't
   * take is stored of a peer's count: of 3 paid there and 1 here, 2 are stored, and 1 + 2 tells 3
   * again.
   */
  paid_qty: LineQty
  credits: SharedCredit[]
  deleted_ids: string[]
  receipts: PaidPart[]
  waits: 0 | 1
  gift_holds: GiftHold[]
  points_told?: PointsTold
  signed?: SignedShares
  returned?: ReturnType<typeof returnedToTell>
  named?: ReturnType<typeof firstName>
}

export function peerOrderSnapshot(db: Db, orderId: string): OrderSnapshot | null {
  const order = orderById(db, orderId)
  if (!order) return null
  const { revision, terms_revision, training, staff_id, split_people } = order
  // The rowid settles ties between lines of the same course and time. Fields named after the
  // spread win over those of `lineFields`, and a missing discount is told as 0.
  const items = db
    .prepare<OrderLine>('SELECT * FROM order_items WHERE order_id = ? ORDER BY course, created_at, rowid')
    .all(orderId)
    .map((line) => ({
      ...lineFields(line),
      id: line.id,
      status: line.status,
      discount_value: line.discount_value ?? 0,
      origin_device: line.origin_device,
      revision: line.revision,
    }))
  // Null where no share is known; spreading it below then adds no `signed` key at all.
  const signed = signedShares(db, orderId)
  const told = pointsTold(db, orderId)
  const returned = returnedToTell(db, orderId)
  // `termsOf` puts `unknown_customer` where `customer_id` is empty, so a customer whom this till
  // couldn't find is still passed on.
  return {
    ...termsOf(order),
    ...{ revision, terms_revision, training, staff_id, split_people },
    ...(signed && { signed }),
    ...(returned.length > 0 && { returned }),
    named: firstName(db, orderId),
    items,
    paid_amount: r2(order.paid_amount),
    paid_qty: addQty(localPaidQty(db, orderId), storedPeerQty(order.peer_paid_qty)),
    deleted_ids: deletedItemIds(db, orderId),
    receipts: paidParts(db, orderId),
    credits: creditsOf(db, orderId),
    ...(Object.keys(told).length > 0 && { points_told: told }),
    gift_holds: orderGiftHolds(db, orderId),
    waits: arePaymentsWaiting(db, orderId) ? 1 : 0,
  }
}
