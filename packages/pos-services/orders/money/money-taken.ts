import { cashStep } from '@zoltpos/bill/rounding'
import {
  flushGiftHoldOutbox,
  forgetAskedHold,
  type GiftHold,
  holdIdsOf,
  orderGiftHolds,
  queueGiftHoldReleases,
  takeOrderGiftHolds,
} from '@zoltpos/cloud-sync/tenders/gift-holds'
import { releaseHolds } from '@zoltpos/cloud-sync/tenders/shared-notes'
import { logActivity } from '@zoltpos/local-db/activity'
import type { Db, Tx } from '@zoltpos/local-db/store'
import { takePayments } from '@zoltpos/pos-core/bill-split'
import { r2, roundToCashStep, toCents } from '@zoltpos/pos-core/money'
import { hasEnded } from '@zoltpos/pos-core/order-status'
import { isCard, type PaymentLine, sumPayments } from '@zoltpos/pos-core/payments'
import { approvedCharges, settleCharges } from '@zoltpos/terminals/card-charges'
import type { Till } from '@zoltpos/till/till'
import { otherMode } from '../bill/mode'
import { type Order, orderById } from '../bill/order'
import { releaseOrderVariants, restoreAppliedInventory } from '../bill/stock'
import { inTurnOfOrders } from '../bill/turn'
import { lowerGiftDebits, refundTaken } from './back-when-voided'
import { creditsOf, euroPerPoint, givePointsBack, type OrderCredit, takeCredits } from './points-and-coupons'
import {
  isByCard,
  isUsedUp,
  noteReturned,
  paymentsOn,
  paymentsWithout,
  type Spent,
  writePayments,
} from './waiting-payments'

/** All that was taken for an order before its last receipt. Whoever parks, cancels or splits an order asks here. */
interface MoneyTaken {
  /** Earlier receipts of the order, on any till. */
  receipts: number
  /** Payments that wait for their receipt: a part paid by card, a gift card. */
  payments: PaymentLine[]
  /** What of them somebody has to hand back when nothing is sold. Gift cards get theirs back by themselves. */
  toHandBack: number
  /** Of that, what cards paid: it goes back over their terminal, not out of the drawer. */
  onCards: number
  /** Reserved on gift cards for credit notes in the cart. */
  giftHolds: GiftHold[]
  /** Redeemed points and coupons: they lower the bill. */
  credits: OrderCredit[]
}

const waitingOn = (db: Db, order: Order): PaymentLine[] => [
  ...moneyOn(db, order),
  ...approvedCharges(db, order.id),
]

export function arePaymentsWaiting(db: Db, orderId: string): boolean {
  const order = orderById(db, orderId)
  return order !== undefined && waitingOn(db, order).length > 0
}

export function moneyTaken(db: Db, orderId: string): MoneyTaken | null {
  const order = orderById(db, orderId)
  if (!order) return null
  const payments = waitingOn(db, order)
  return {
    receipts: wasPractised(db, order) ? 0 : order.paid_amount,
    payments,
    toHandBack: sumPayments(payments.filter((line) => !isGiftCard(line))),
    onCards: sumPayments(payments.filter(isByCard(db))),
    giftHolds: orderGiftHolds(db, orderId),
    credits: creditsOf(db, orderId),
  }
}

const wasPractised = (db: Db, order: Order) => otherMode(db, order) === 'order_is_training'

/** Of what somebody practised, only a card that a terminal charged all the same is money once the practice is over. */
const moneyOn = (db: Db, order: Order): PaymentLine[] =>
  wasPractised(db, order) ? paymentsOn(order).filter(({ automatic }) => automatic) : paymentsOn(order)

/** A card may have paid without its payment on the order: the page was loaded again, or the till stopped. */
export function addCharges(tx: Tx, order: Order): Order {
  const charged = approvedCharges(tx, order.id)
  if (!charged.length) return order
  writePayments(tx, order.id, [...paymentsOn(order), ...charged])
  settleCharges(tx, order.id, charged)
  return orderById(tx, order.id)!
}

/** The back office reserved or took the money, and gives it back when it is asked. */
const isGiftCard = ({ hold_id, redeem_id }: PaymentLine) => Boolean(hold_id || redeem_id)

type PaymentAdded =
  | { ok: true; payments: PaymentLine[] }
  /** `on_receipt`: a receipt of the order has this very payment, and only the answer got lost. */
  | { ok: false; reason: 'order_ended'; on_receipt: boolean }

/**
 * A payment that can't be undone, such as a charged card, waits on its order for the receipt: neither another till nor
 * a restart takes it a second time.
 */
export const addPayment = (till: Till, orderId: string, line: PaymentLine): Promise<PaymentAdded> =>
  inTurnOfOrders(till, [orderId], async () =>
    till.db.write((tx) => {
      const order = orderById(tx, orderId)
      if (!order || hasEnded(order.status)) {
        const on_receipt = isOnReceipt(tx, orderId, line)
        // Otherwise its card stays open, for whoever takes the order up again.
        if (on_receipt) settleCharges(tx, orderId, [line])
        return { ok: false, reason: 'order_ended', on_receipt }
      }
      settleCharges(tx, orderId, [line])
      if (line.hold_id) forgetAskedHold(tx, line.hold_id)
      const known = paymentsOn(order)
      if (line.id && (known.some(({ id }) => id === line.id) || isUsedUp(tx, line.id))) {
        return { ok: true, payments: known }
      }
      const payments = [...known, line]
      writePayments(tx, orderId, payments)
      return { ok: true, payments }
    }),
  )

const isOnReceipt = (db: Db, orderId: string, { id, media, amount }: PaymentLine) =>
  db
    .prepare<{ id: string; media: string; amount: number }>(
      `SELECT p.id, p.media, p.amount FROM receipt_payments p JOIN receipts r ON r.id = p.receipt_id
       WHERE r.order_id = ? AND r.voided = 0 AND r.refund_of IS NULL AND p.is_change = 0`,
    )
    .all(orderId)
    .some(
      (paid) =>
        toCents(paid.amount) === toCents(amount) &&
        isCard(paid.media) === isCard(media) &&
        // Two guests pay equal parts: the other's card is no proof of this one.
        (!id || paid.id === id || !paid.id.startsWith(`${orderId}:`)),
    )

/** What the payments of an order exceed its bill by, and how that goes back. */
export interface Surplus {
  /** What still waits for the receipt. */
  payments: PaymentLine[]
  /** Goes back over the counter. */
  cash: number
  /** What had paid it. */
  paidWith?: Pick<PaymentLine, 'media' | 'amount'>[]
  /** Goes back over the terminal. */
  cards: number
  /** Gift cards of which nothing is needed any more. */
  holds: string[]
  /** Debits of which less is needed, or nothing. */
  debits: string[]
}

/** Of a sale that goes on, the customer gets cash for what a card paid too much. */
export function surplusOf(db: Db, order: Order, due: number, isGivenUp = false): Surplus {
  const lines = moneyOn(db, order)
  // A gift card gives back first.
  const { used, left } = takePayments(
    [...lines.filter((line) => !isGiftCard(line)), ...lines.filter(isGiftCard)],
    due,
  )
  const returned = left.filter(isGiftCard)
  const money = left.filter((line) => !isGiftCard(line))
  const charged = isGivenUp ? money.filter(isByCard(db)) : []
  const overTheCounter = money.filter((line) => !charged.includes(line))
  return {
    payments: used,
    cash: sumPayments(overTheCounter),
    paidWith: overTheCounter.map(({ media, amount }) => ({ media, amount })),
    cards: sumPayments(charged),
    // Of what is only reserved, the receipt takes less.
    holds: holdIdsOf(returned).filter((id) => !used.some(({ hold_id }) => hold_id === id)),
    debits: returned.flatMap(({ redeem_id }) => redeem_id ?? []),
  }
}

export function writeSurplus(tx: Tx, orderId: string, { payments, holds, debits }: Surplus) {
  queueGiftHoldReleases(tx, holds)
  noteReturned(tx, orderId, payments)
  writePayments(tx, orderId, payments)
  lowerGiftDebits(tx, orderId, debits)
}

export interface GivenBack {
  giftCards: boolean
  credits: OrderCredit[]
}

/**
 * What an order holds of others goes back when it is cancelled, whoever cancels it, and only once: reserved and debited
 * gift cards, redeemed points, variant stock. What is given back pays for nothing any more.
 */
export function giveBackHeld(till: Pick<Till, 'log' | 'settings'>, tx: Tx, order: Order): GivenBack {
  const gift = tx.attempt(() => giveBackGiftCards(tx, order))
  if (!gift.ok) till.log.error('[gift] release on cancel', gift.error)
  const credits = takeCredits(tx, order, euroPerPoint(till))
  givePointsBack(tx, order.id, credits)
  releaseOrderVariants(tx, order.id)
  // A receipt of nothing, for goods that points covered, took them from stock.
  restoreAppliedInventory(tx, order.id)
  const notes = refundTaken(tx, order.id)
  return { giftCards: (gift.ok && gift.value) || notes, credits }
}

function giveBackGiftCards(tx: Tx, order: Order): boolean {
  const lines = paymentsOn(order)
  const held = lines.filter(isGiftCard)
  const debits = held.flatMap(({ redeem_id }) => redeem_id ?? [])
  const released =
    queueGiftHoldReleases(tx, holdIdsOf(held)) + releaseHolds(tx, takeOrderGiftHolds(tx, order.id))
  if (held.length > 0) {
    writePayments(
      tx,
      order.id,
      lines.filter((line) => !held.includes(line)),
    )
    lowerGiftDebits(tx, order.id, debits)
  }
  return released + debits.length > 0
}

/** What somebody else has paid already, and a sale with these payments would take once more. */
export function paidTwice(order: Order, spent: Spent, dueAfterwards: number): number {
  const left = paymentsWithout(order, spent).filter((line) => !isGiftCard(line))
  return Math.max(0, r2(sumPayments(left) - dueAfterwards))
}

/**
 * Before an order ends. Answers what it holds that is on no receipt: as long as somebody has to hand that back, it can't
 * end. Gift cards get theirs back by themselves.
 */
export function settleHeld(tx: Tx, { id }: Order): number {
  const order = orderById(tx, id)!
  const payments = waitingOn(tx, order)
  if (!payments.length && !order.gift_holds) return 0
  const toHandBack = sumPayments(payments.filter((line) => !isGiftCard(line)))
  if (roundToCashStep(toHandBack, cashStep(tx)) > 0) return toHandBack
  giveBackGiftCards(tx, addCharges(tx, order))
  // Nobody can hand back what no coin pays.
  if (toHandBack) {
    noteReturned(tx, id, [])
    writePayments(tx, id, [])
  }
  return 0
}

/** Sends on what was given back; nobody waits for it. */
export function reportGivenBack(till: Till, orderId: string, { giftCards, credits }: GivenBack) {
  if (giftCards) {
    flushGiftHoldOutbox(till).catch((error) => till.log.error('[gift] release on cancel', error))
    till.cloud.flush('giftRefunds')
  }
  const points = credits.filter(({ kind }) => kind === 'points')
  for (const { owner, points: given, euros } of points) {
    logActivity(till, {
      action: 'loyalty.restore',
      entity: 'customer',
      entity_id: owner,
      details: { order_id: orderId, points: given, euros: r2(euros) },
    })
  }
  if (!points.length) return
  till.cloud.flush('loyalty')
}
