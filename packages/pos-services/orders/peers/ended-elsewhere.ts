import type { Db } from '@zoltpos/local-db/store'
import { r2 } from '@zoltpos/pos-core/money'
import { orderById } from '../bill/order'
import { paidParts } from '../money/paid-by-receipts'
import { mergedInto, staysOfRing, wasMerged } from './merged'
import type { PeerOrder } from './peer-order'
import { paidPartsOf } from './receipts'

export const isClosedByPeer = (db: Db, orderId: string | null | undefined): boolean =>
  db.prepare('SELECT 1 FROM peer_closed_orders WHERE order_id = ?').get(orderId) !== undefined

/**
 * The other till had cashed the order, and has taken it back into service: a receipt of it is voided. Before it was cashed
 * it had none, so an old word doesn't open a paid order. One that was cancelled here goes on when somebody has paid there
 * since; what was ordered there gets a bill of its own. Until 1.3: tills of 1.1 go on with all of it.
 */
export function isTakenUpAgain(db: Db, { order_id, receipts, items, waits }: PeerOrder): boolean {
  const own = orderById(db, order_id)
  const paid = paidPartsOf(receipts) ?? []
  if (own?.status !== 'cancelled') return paid.some(({ voided }) => voided) && isClosedByPeer(db, order_id)
  if (wasMerged(own)) return staysOfRing(db, order_id, mergedInto(own))
  if (waits === undefined) return (items ?? []).some(({ revision = 0 }) => revision > own.revision)
  // What went back may have been told to one of them only.
  const parts = [...paidParts(db, order_id), ...paid]
  const voided = new Set(parts.flatMap((part) => (part.voided ? part.id : [])))
  const valid = new Map(parts.flatMap(({ id, total }) => (voided.has(id) ? [] : [[id, total]])))
  return waits === 1 || r2([...valid.values()].reduce((sum, total) => sum + total, 0)) > 0
}
