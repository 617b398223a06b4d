import { learnGiftHolds } from '@zoltpos/cloud-sync/tenders/gift-holds'
import { hasEnded } from '@zoltpos/pos-core/order-status'
import { type Claim, claimWhenFree } from '@zoltpos/till/peers'
import type { Till } from '@zoltpos/till/till'
import { orderById } from '../bill/order'
import { mergePeerOrder } from './adoption'
import { closePeerEndedOrders } from './ended-elsewhere'
import type { PeerOrder } from './peer-order'

/**
 * For whoever has the order's turn and is about to do what can't be undone: no other till acts on the order meanwhile,
 * and what they know of it is known here too.
 */
export async function claimOrder(till: Till, orderId: string): Promise<Claim> {
  const claim = await claimWhenFree(till, orderId)
  if (!claim.ok) return claim
  for (const copy of claim.copies) learn(till, { ...copy, order_id: orderId })
  if (claim.cancelled !== undefined) endCancelled(till, orderId, claim.cancelled)
  return claim
}

/** This till hasn't heard of it yet: guests would pay for what was taken back. */
function endCancelled(till: Till, order_id: string, revision: number) {
  const ended = closePeerEndedOrders(till, [{ order_id, status: 'cancelled', revision }])
  if (ended.length) till.events.emit('peer:events', { events: [], states: [], cancelled: [order_id] })
}

function learn(till: Till, copy: PeerOrder) {
  try {
    mergePeerOrder(till, copy)
    till.db.write((tx) => {
      const order = orderById(tx, copy.order_id)
      if (order && !hasEnded(order.status)) learnGiftHolds(tx, order.id, copy.gift_holds)
    })
  } catch (error) {
    till.log.warn('[peer] copy of an order:', error)
  }
}
