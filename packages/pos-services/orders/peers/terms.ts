import { tellReturned } from '@zoltpos/cloud-sync/people/points-told'
import { knownId } from '@zoltpos/local-db/insert'
import { ORDER_TERMS } from '@zoltpos/local-db/schema/revisions'
import type { Tx } from '@zoltpos/local-db/store'
import { isRecord, itemsOf, numberOr, textOf, textOrNull } from '@zoltpos/pos-core/fields'
import { numberOf, r2 } from '@zoltpos/pos-core/money'
import { type Order, orderById } from '../bill/order'
import { type LineQty, localPaidQty, ownPaidAmount } from '../money/paid-by-receipts'
import { adoptCredits, creditsOf, type SharedCredit } from '../money/points-and-coupons'
import type { PeerOrder } from './peer-order'

export type Terms = Pick<Order, (typeof ORDER_TERMS)[number]>

export const termsOf = (order: Order) =>
  ({
    ...Object.fromEntries(ORDER_TERMS.map((field) => [field, order[field]])),
    customer_id: order.customer_id ?? order.unknown_customer,
  }) as Terms

/**
 * What the other till says about the whole order, when it said so later than this one. An absent field stays, null
 * counts as 0.
 */
export function adoptTerms(tx: Tx, orderId: string, peer: PeerOrder): boolean {
  const own = orderById(tx, orderId)!
  const told = peer.terms_revision
  if (told !== undefined && told < own.terms_revision) return false
  const discount = amount(peer.discount_value)
  const type = peer.discount_type === 'percent' || peer.discount_type === 'fixed' ? peer.discount_type : null
  // Until 1.3: a till of 1.1 doesn't count its changes, and only adds to what stands here.
  const counts = told !== undefined
  const terms: Terms = {
    prepaid_total: amount(peer.prepaid_total) ?? own.prepaid_total,
    loyalty_redeemed: Math.trunc(amount(peer.loyalty_redeemed) ?? own.loyalty_redeemed),
    discount_type: discount === null ? own.discount_type : type,
    discount_value: discount ?? own.discount_value,
    table_id: (counts && knownId(tx, 'tables', peer.table_id)) || own.table_id,
    guests: (counts && amount(peer.guests)) || own.guests,
    customer_id:
      counts && peer.customer_id !== undefined ? knownId(tx, 'customers', peer.customer_id) : own.customer_id,
    suite_mode: peer.suite_mode === undefined ? own.suite_mode : peer.suite_mode === 1 ? 1 : 0,
    notes: peer.notes === undefined ? own.notes : textOrNull(peer.notes),
  }
  const known = creditsOf(tx, orderId)
  const credits = creditsFrom(peer.credits) ?? known
  // Changed on both tills, while they didn't hear of each other: each of them has to choose the same.
  if (told === own.terms_revision && wordOf(terms, credits) <= wordOf(own, known)) return false
  tx.prepare(
    `UPDATE orders SET ${ORDER_TERMS.map((field) => `${field} = ?`).join(', ')},
       terms_revision = COALESCE(?, terms_revision), unknown_customer = ?
     WHERE id = ?`,
  ).run(
    ...ORDER_TERMS.map((field) => terms[field]),
    told ?? null,
    terms.customer_id ? null : (peer.customer_id ?? null),
    orderId,
  )
  // Its former customer has his points back.
  const isOthers = terms.customer_id !== own.customer_id && terms.loyalty_redeemed < own.loyalty_redeemed
  if (isOthers && own.customer_id) tellReturned(tx, orderId, own.customer_id, 0)
  const isGone = ({ kind }: SharedCredit) =>
    !peer.credits && (!terms.prepaid_total || (isOthers && kind === 'points'))
  adoptCredits(
    tx,
    orderId,
    credits.filter((credit) => !isGone(credit)),
  )
  return true
}

const creditsFrom = (told: unknown): SharedCredit[] | undefined =>
  itemsOf(told)?.map(({ id, kind, owner, points, euros }) => ({
    id: textOf(id),
    kind: kind === 'coupon' ? 'coupon' : 'points',
    owner: textOf(owner),
    points: numberOr(points, 0),
    euros: numberOr(euros, 0),
  }))

/** What a till doesn't know, as a customer who is new, or a coupon, never wins. */
const wordOf = (terms: Terms, credits: readonly SharedCredit[]) =>
  [
    JSON.stringify(ORDER_TERMS.map((field) => terms[field] ?? '')),
    ...credits.map(({ id }) => id).sort(),
  ].join(' ')

/** Until 1.3: a till of 1.1 tells how much was paid, not by which receipts. */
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
