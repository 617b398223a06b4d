import { type PointsTold, pointsTold } from '@zoltpos/cloud-sync/people/points-told'
import { type GiftHold, orderGiftHolds } from '@zoltpos/cloud-sync/tenders/gift-holds'
import type { Db } from '@zoltpos/local-db/store'
import { lineFields } from '@zoltpos/pos-core/line-fields'
import { r2 } from '@zoltpos/pos-core/money'
import { firstName } from '../../kitchen/comanda'
import { returnedToTell } from '../../kitchen/returned'
import { deletedItemIds } from '../bill/deletions'
import type { OrderLine } from '../bill/order'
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

/** An order as other tills may take it over. */
interface OrderSnapshot {
  items: PeerLine[]
  paid_amount: number
  paid_qty: LineQty
  prepaid_total: number
  discount_type: string | null
  discount_value: number
  loyalty_redeemed: number
  credits: SharedCredit[]
  revision: number
  terms_revision: number
  training: 0 | 1
  suite_mode: 0 | 1
  notes: string | null
  customer_id: string | null
  staff_id: string | null
  split_people: number | null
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
  const order = db
    .prepare<
      Omit<
        OrderSnapshot,
        'items' | 'paid_qty' | 'deleted_ids' | 'receipts' | 'waits' | 'gift_holds' | 'credits'
      > & {
        peer_paid_qty: string | null
      }
    >(
      `SELECT COALESCE(paid_amount, 0) AS paid_amount, COALESCE(prepaid_total, 0) AS prepaid_total, discount_type,
         COALESCE(discount_value, 0) AS discount_value, COALESCE(loyalty_redeemed, 0) AS loyalty_redeemed,
         peer_paid_qty, revision, terms_revision, training, suite_mode, notes, staff_id, split_people,
         COALESCE(customer_id, unknown_customer) AS customer_id
       FROM orders WHERE id = ?`,
    )
    .get(orderId)
  if (!order) return null
  const { peer_paid_qty, ...amounts } = order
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
  const signed = signedShares(db, orderId)
  const told = pointsTold(db, orderId)
  const returned = returnedToTell(db, orderId)
  return {
    ...amounts,
    ...(signed && { signed }),
    ...(returned.length > 0 && { returned }),
    named: firstName(db, orderId),
    items,
    paid_amount: r2(amounts.paid_amount),
    paid_qty: addQty(localPaidQty(db, orderId), storedPeerQty(peer_paid_qty)),
    deleted_ids: deletedItemIds(db, orderId),
    receipts: paidParts(db, orderId),
    credits: creditsOf(db, orderId),
    ...(Object.keys(told).length > 0 && { points_told: told }),
    gift_holds: orderGiftHolds(db, orderId),
    waits: arePaymentsWaiting(db, orderId) ? 1 : 0,
  }
}
