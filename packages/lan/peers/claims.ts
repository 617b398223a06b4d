import type { Db, Store } from '@zoltpos/local-db/store'
import type { PeerEvent } from '@zoltpos/pos-core/events'
import { type Fields, fieldsOf, numberOr } from '@zoltpos/pos-core/fields'
import { r2 } from '@zoltpos/pos-core/money'
import { hasEnded } from '@zoltpos/pos-core/order-status'
import { sumPayments } from '@zoltpos/pos-core/payments'
import { orderById } from '@zoltpos/pos-services/orders/bill/order'
import { takenByVoided } from '@zoltpos/pos-services/orders/money/back-when-voided'
import { leftOfOrder } from '@zoltpos/pos-services/orders/money/due'
import { moneyTaken } from '@zoltpos/pos-services/orders/money/money-taken'
import {
  hasLateRefund,
  hasValidReceipt,
  type PaidPart,
  paidParts,
  recomputePaidAmount,
} from '@zoltpos/pos-services/orders/money/paid-by-receipts'
import { wasTakenIn } from '@zoltpos/pos-services/orders/outside/taken-in'
import { isClosedByPeer } from '@zoltpos/pos-services/orders/peers/ended-elsewhere'
import { cancelledHere } from '@zoltpos/pos-services/orders/peers/ended-here'
import { toldOf } from '@zoltpos/pos-services/orders/peers/ended-order'
import { wasMerged } from '@zoltpos/pos-services/orders/peers/merged'
import { learnPaidParts, paidPartsOf } from '@zoltpos/pos-services/orders/peers/receipts'
import { peerOrderSnapshot } from '@zoltpos/pos-services/orders/peers/snapshot'
import { chargingNow } from '@zoltpos/terminals/card-charges'
import type { Claim } from '@zoltpos/till/peers'
import type { Till } from '@zoltpos/till/till'
import type { PeerAsk } from './client'

/**
 * A till that is busy for a moment may have taken the money. Nobody at the counter waits longer for one that hangs, and
 * hardly at all once it has kept somebody waiting.
 */
const PATIENCE_MS = { first: 2000, again: 500 }

/**
 * One order, one till at a time: before a till takes its money, sends it to the kitchen or takes it in from outside, it
 * tells the others, and hears what they know of it. Of two that do so at the same moment the one with the lower id goes
 * on, which both find out by themselves.
 */
export interface OrderClaims {
  claim(orderId: string): Promise<Claim>
  /** What another till is told that wants to act on this order; `receipts` is what it knows of the order's payments. */
  answer(orderId: string, tillId: string, receipts?: unknown): ClaimAnswer
}

interface ClaimAnswer {
  /** It may not go on, */
  taken: boolean
  /** but may ask again in a moment. */
  busy?: boolean
  /** This till's copy. */
  order?: object
  /** Since it had ended, money for it went back here. */
  refunded?: true
  /** The revision of one that was cancelled here, */
  cancelled?: number
  /** and what else other tills hear of it. */
  ended?: object
}

interface OwnClaim {
  /** The others have agreed, or didn't answer in time. */
  granted: boolean
  lost: boolean
}

interface ClaimOptions {
  id: string
  /** When this till knows the others. */
  ready: Promise<void>
  peers(): { url: string }[]
  ask: PeerAsk
}

export function createOrderClaims(
  { db, clock }: Pick<Till, 'db' | 'clock'>,
  { id, ready, peers, ask }: ClaimOptions,
): OrderClaims {
  const claims = new Map<string, OwnClaim>()
  /** The tills that gave no answer the last time. */
  let silent: string[] = []

  function askFor(url: string, orderId: string) {
    const body = { order_id: orderId, till: id, receipts: paidParts(db, orderId) }
    const timeoutMs = silent.includes(url) ? PATIENCE_MS.again : PATIENCE_MS.first
    return ask(`${url}/peer/paying`, { body, timeoutMs })
  }

  return {
    async claim(orderId) {
      const claim: OwnClaim = { granted: false, lost: false }
      claims.set(orderId, claim)
      const end = () => void (claims.get(orderId) === claim && claims.delete(orderId))
      await ready
      const urls = peers().map(({ url }) => url)
      const answers = await Promise.all(urls.map((url) => askFor(url, orderId)))
      silent = urls.filter((_, at) => !answers[at])
      const refused = answers.filter((answer) => answer?.taken === true)
      const refunded = answers.some((answer) => answer?.refunded) && ({ refunded: true } as const)
      if (claim.lost || refused.length > 0) {
        end()
        const reason = refused.some((answer) => !answer?.busy) ? 'paid_elsewhere' : 'busy'
        return { ok: false, reason, ...refunded }
      }
      claim.granted = true
      const copies = answers.flatMap((answer) => answer?.order ?? [])
      const cancelled = answers.flatMap((answer) => cancellationIn(answer, orderId) ?? [])
      return { ok: true, copies, ...(cancelled.length && { cancelled }), ...refunded, end }
    },

    answer(orderId, tillId, receipts) {
      const own = claims.get(orderId)
      if (own && (own.granted || id < tillId)) return { taken: true, busy: true }
      if (own) own.lost = true
      const told = paidPartsOf(receipts) ?? []
      learnReceipts(db, orderId, told)
      const refunded = hasLateRefund(db, orderId) && ({ refunded: true } as const)
      if (isPaid(db, orderId, clock.now(), told) || wasTakenIn(db, orderId) || isOnOtherBill(db, orderId))
        return { taken: true, ...refunded }
      const order = orderById(db, orderId)
      if (order?.status === 'cancelled') {
        const ended = toldOf(cancelledHere(db, order))
        return { taken: false, cancelled: order.revision, ended }
      }
      return { taken: false, ...refunded, order: copyOf(db, orderId) }
    },
  }
}

/** Until 1.3: tills of 1.1 only tell its revision. */
function cancellationIn(answer: Fields | null, order_id: string): PeerEvent | null {
  const revision = numberOr(answer?.cancelled, null)
  if (revision === null) return null
  const payload = { ...fieldsOf(answer?.ended), order_id, status: 'cancelled', revision }
  return { event_type: 'order.ended', payload }
}

/** One that was voided since pays for nothing, whatever this till had heard of it. */
function learnReceipts(db: Store, orderId: string, told: readonly PaidPart[]) {
  const order = orderById(db, orderId)
  // What was paid beside a bill that is over has to go back: it isn't a part of it.
  const news = order?.status === 'closed' ? told.filter(({ voided }) => voided) : told
  if (!news.length || !order) return
  db.write((tx) => learnPaidParts(tx, orderId, news) && recomputePaidAmount(tx, orderId))
}

/**
 * By the word of whoever took the money, unless that is the asker, or it was given back since; by this till's receipts; or
 * by others that the asker hasn't heard of.
 */
function isPaid(db: Db, orderId: string, now: number, told: readonly PaidPart[]): boolean {
  const parts = paidParts(db, orderId)
  if (isClosedByPeer(db, orderId))
    return !told.some(({ voided }) => !voided) && !parts.some(({ voided }) => voided)
  const isNews = parts.some(({ id, voided }) => !voided && !told.some((part) => part.id === id))
  return (isNews || hasValidReceipt(db, orderId)) && leftOfOrder(db, orderId, now).isCovered
}

/** Its table joined another one, which the asker hasn't heard of yet. */
const isOnOtherBill = (db: Db, orderId: string): boolean => {
  const order = orderById(db, orderId)
  return order !== undefined && hasEnded(order.status) && wasMerged(order)
}

function copyOf(db: Store, orderId: string): object | undefined {
  const order = orderById(db, orderId)
  if (!order || hasEnded(order.status)) return undefined
  const payments = moneyTaken(db, orderId)?.payments ?? []
  const waiting = r2(sumPayments(payments) + takenByVoided(db, orderId) + chargingNow({ db }, orderId))
  const reserved = sumPayments(payments.filter(({ hold_id }) => hold_id))
  return { order_id: orderId, type: order.type, waiting, reserved, ...peerOrderSnapshot(db, orderId) }
}
