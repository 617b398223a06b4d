import { knownId } from '@zoltpos/local-db/insert'
import type { Tx } from '@zoltpos/local-db/store'
import { isRecord } from '@zoltpos/pos-core/fields'
import { numberOf, r2 } from '@zoltpos/pos-core/money'
import { orderById } from '../bill/order'
import { type LineQty, localPaidQty, ownPaidAmount } from '../money/paid'
import type { PeerOrder } from './peer-order'

/**
 * What the other till says about the whole order, when it said so later than this one. An absent field stays, null
 * counts as 0.
 */
export function adoptTerms(tx: Tx, orderId: string, peer: PeerOrder): boolean {
  const { terms_revision: known } = orderById(tx, orderId)!
  const told = peer.terms_revision
  if (told !== undefined && told <= known) return false
  const points = amount(peer.loyalty_redeemed)
  const discount = amount(peer.discount_value)
  const type = peer.discount_type === 'percent' || peer.discount_type === 'fixed' ? peer.discount_type : null
  // An older till doesn't count its changes, and only adds to what stands here.
  const counts = told !== undefined
  tx.prepare(
    `UPDATE orders SET
       prepaid_total = COALESCE(?, prepaid_total),
       loyalty_redeemed = COALESCE(?, loyalty_redeemed),
       discount_type = CASE WHEN ? IS NULL THEN discount_type ELSE ? END,
       discount_value = COALESCE(?, discount_value),
       table_id = COALESCE(?, table_id),
       guests = COALESCE(?, guests),
       customer_id = CASE WHEN ? THEN ? ELSE customer_id END,
       suite_mode = COALESCE(?, suite_mode),
       terms_revision = COALESCE(?, terms_revision)
     WHERE id = ?`,
  ).run(
    amount(peer.prepaid_total),
    points === null ? null : Math.trunc(points),
    discount,
    type,
    discount,
    counts ? knownId(tx, 'tables', peer.table_id) : null,
    (counts && amount(peer.guests)) || null,
    counts && peer.customer_id !== undefined ? 1 : 0,
    knownId(tx, 'customers', peer.customer_id),
    peer.suite_mode === undefined ? null : Number(peer.suite_mode === 1),
    told ?? null,
    orderId,
  )
  return true
}

/** An older till tells how much was paid, not by which receipts. */
export function adoptPaidSums(tx: Tx, orderId: string, peer: PeerOrder): boolean {
  const paid = amount(peer.paid_amount)
  if (paid === null && !isRecord(peer.paid_qty)) return false
  tx.prepare(
    `UPDATE orders SET peer_paid_amount = COALESCE(?, peer_paid_amount), peer_paid_qty = COALESCE(?, peer_paid_qty)
     WHERE id = ?`,
  ).run(
    paid === null ? null : peerShare(paid, ownPaidAmount(tx, orderId)),
    isRecord(peer.paid_qty) ? JSON.stringify(peerQtyShare(peer.paid_qty, localPaidQty(tx, orderId))) : null,
    orderId,
  )
  return true
}

function amount(value: unknown): number | null {
  if (value === undefined) return null
  const given = value ?? 0
  return typeof given === 'number' && Number.isFinite(given) ? given : null
}

/** Of what the other till counts as paid, the part that this till didn't take. */
const peerShare = (paid: unknown, own: unknown): number => Math.max(0, r2(numberOf(paid) - numberOf(own)))

function peerQtyShare(paid: LineQty, own: LineQty): LineQty {
  const ownQty = new Map(Object.entries(own))
  return Object.fromEntries(
    Object.entries(paid)
      .map(([id, qty]): [string, number] => {
        const elsewhere = numberOf(qty) - numberOf(ownQty.get(id))
        return [id, Math.round(elsewhere * 1000) / 1000]
      })
      .filter(([, qty]) => qty > 0),
  )
}
