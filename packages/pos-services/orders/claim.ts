import { learnGiftHolds } from '@zoltpos/cloud-sync/tenders/gift-holds'
import { hasEnded } from '@zoltpos/pos-core/order-status'
import { type Claim, claimWhenFree } from '@zoltpos/till/peers'
import type { Till } from '@zoltpos/till/till'
import type { PeerOrder } from './answers'
import { orderById } from './order'
import { mergePeerOrder } from './peer-adoption'

/**
 * For whoever has the order's turn and is about to do what can't be undone: no other till acts on the order meanwhile,
 * and what they know of it is known here too.
 */
export async function claimOrder(till: Till, orderId: string): Promise<Claim> {
  const claim = await claimWhenFree(till, orderId)
  if (claim.ok) for (const copy of claim.copies) learn(till, { ...copy, order_id: orderId })
  return claim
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
