import type { PeerEvent } from '@zoltpos/pos-core/events'
import { type Claim, claimWhenFree } from '@zoltpos/till/peers'
import type { Till } from '@zoltpos/till/till'
import { mergePeerOrder } from './adoption'
import { endCopies } from './end-copies'
import { endedOrdersFromEvents } from './ended-order'
import { orderedSince } from './ordered-since'
import type { PeerOrder } from './peer-order'

/**
 * For whoever has the order's turn and is about to do what can't be undone: no other till acts on the order meanwhile,
 * and what they know of it is known here too.
 */
export async function claimOrder(till: Till, orderId: string, { cancels = false } = {}): Promise<Claim> {
  const claim = await claimWhenFree(till, orderId)
  if (!claim.ok) return claim
  for (const copy of claim.copies) learn(till, { ...copy, order_id: orderId })
  const { cancelled = [] } = claim
  // Whoever cancels it here, too, means all that he sees.
  if (!cancels || !hasOrderedSince(till, orderId, cancelled)) endCancelled(till, orderId, cancelled)
  return claim
}

/** This till hasn't heard of it yet: guests would pay for what was taken back. */
function endCancelled(till: Till, orderId: string, events: readonly PeerEvent[]) {
  const ended = endCopies(till, events)
  if (ended.length) till.events.emit('peer:events', { events: [], states: [], cancelled: [orderId] })
}

const hasOrderedSince = ({ db }: Till, orderId: string, events: readonly PeerEvent[]): boolean =>
  endedOrdersFromEvents(events).some(({ known }) => known && orderedSince(db, orderId, known).length > 0)

function learn(till: Till, copy: PeerOrder) {
  try {
    mergePeerOrder(till, copy)
  } catch (error) {
    till.log.warn('[peer] copy of an order:', error)
  }
}
