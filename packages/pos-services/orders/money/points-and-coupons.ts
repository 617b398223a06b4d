import { randomUUID } from 'node:crypto'
import {
  movePointsTold,
  tellRedeemedAgain,
  tellReturned,
  wasTold,
} from '@zoltpos/cloud-sync/people/points-told'
import { insertRow } from '@zoltpos/local-db/insert'
import type { Db, Tx } from '@zoltpos/local-db/store'
import { numberOf, r2 } from '@zoltpos/pos-core/money'
import type { Till } from '@zoltpos/till/till'
import { type Order, orderById } from '../bill/order'

/**
 * What lowers an order's `prepaid_total` and goes back when the order is given up: points of a customer, a coupon.
 * A deposit that was paid in advance is none: it stays with the order.
 */
export interface OrderCredit {
  kind: 'points' | 'coupon'
  /** The customer whose points they were, or the coupon's code. */
  owner: string
  /** 0 for a coupon. */
  points: number
  euros: number
}

/** As the tills that share an order know it. */
export interface SharedCredit extends OrderCredit {
  id: string
}

export const euroPerPoint = ({ settings }: Pick<Till, 'settings'>): number =>
  settings.number('loyalty_euro_per_point', 0.05) || 0.05

export const creditsOf = (db: Db, orderId: string): SharedCredit[] =>
  db
    .prepare<SharedCredit>(
      'SELECT id, kind, owner, points, euros FROM order_credits WHERE order_id = ? ORDER BY rowid',
    )
    .all(orderId)

/** The code of its coupon. */
export const couponOn = (db: Db, orderId: string): string | undefined =>
  creditsOfKind(db, orderId, 'coupon')[0]?.owner

export function addCredit(tx: Tx, orderId: string, { kind, owner, points, euros }: OrderCredit) {
  insertRow(tx, 'order_credits', { id: randomUUID(), order_id: orderId, kind, owner, points, euros })
  tx.prepare(
    `UPDATE orders SET prepaid_total = COALESCE(prepaid_total, 0) + ?,
       loyalty_redeemed = COALESCE(loyalty_redeemed, 0) + ? WHERE id = ?`,
  ).run(euros, points, orderId)
}

const creditsOfKind = (db: Db, orderId: string, kind: OrderCredit['kind']) =>
  creditsOf(db, orderId).filter((credit) => credit.kind === kind)

export const takeCouponOff = (tx: Tx, orderId: string): OrderCredit[] =>
  takeOff(tx, orderId, 'coupon', creditsOfKind(tx, orderId, 'coupon'))

function takeOff(tx: Tx, orderId: string, kind: OrderCredit['kind'], credits: OrderCredit[]) {
  if (!credits.length) return credits
  tx.prepare('DELETE FROM order_credits WHERE order_id = ? AND kind = ?').run(orderId, kind)
  lowerPrepaid(tx, orderId, sum(credits, 'euros'), sum(credits, 'points'))
  return credits
}

const lowerPrepaid = (tx: Tx, orderId: string, euros: number, points: number) =>
  tx
    .prepare(
      `UPDATE orders SET prepaid_total = MAX(0, ROUND(prepaid_total - ?, 2)),
         loyalty_redeemed = MAX(0, loyalty_redeemed - ?) WHERE id = ?`,
    )
    .run(euros, points, orderId)

/** Takes every credit off an order, together with what it took off the bill. */
export const takeCredits = (tx: Tx, order: Order, rate: number): OrderCredit[] => [
  ...takePoints(tx, order, rate),
  ...takeCouponOff(tx, order.id),
]

export const takePoints = (tx: Tx, order: Order, rate: number): OrderCredit[] =>
  takeOff(tx, order.id, 'points', redeemedPoints(tx, order, rate))

interface RedeemedPoints extends OrderCredit {
  /** Null of those that were redeemed on another till. Until 1.3: tills of 1.2.1 don't say by whom. */
  rowid: number | null
}

/** The latest first. */
export function redeemedPoints(db: Db, order: Order, rate: number): RedeemedPoints[] {
  const noted = db
    .prepare<RedeemedPoints>(
      `SELECT rowid, kind, owner, points, euros FROM order_credits
       WHERE order_id = ? AND kind = 'points' AND points > 0 ORDER BY rowid DESC`,
    )
    .all(order.id)
  const points = numberOf(order.loyalty_redeemed) - sum(noted, 'points')
  if (!(points > 0 && order.customer_id)) return noted
  return [
    { rowid: null, kind: 'points', owner: order.customer_id, points, euros: r2(points * rate) },
    ...noted,
  ]
}

/** The points of an order that are worth this much, whole ones only. */
export function pointsWorth(db: Db, order: Order, spareEuros: number, rate: number): RedeemedPoints[] {
  const spare: RedeemedPoints[] = []
  for (const { rowid, kind, owner, points: all, euros: worth } of redeemedPoints(db, order, rate)) {
    const left = spareEuros - sum(spare, 'euros')
    const points = Math.min(all, Math.floor((left * all) / worth + 1e-9))
    if (!(points > 0)) continue
    spare.push({ rowid, kind, owner, points, euros: r2((worth * points) / all) })
  }
  return spare
}

/** The bill shrank below what points took off it: those that take nothing off any more leave the order. */
export function takeSparePoints(tx: Tx, order: Order, spareEuros: number, rate: number): OrderCredit[] {
  const spare = pointsWorth(tx, order, spareEuros, rate)
  for (const { rowid, points, euros } of spare)
    tx.prepare(
      'UPDATE order_credits SET points = points - ?, euros = ROUND(euros - ?, 2) WHERE rowid = ?',
    ).run(points, euros, rowid)
  if (spare.length) lowerPrepaid(tx, order.id, sum(spare, 'euros'), sum(spare, 'points'))
  return spare
}

/** To the customers who redeemed them, once they are off the order. */
export function givePointsBack(tx: Tx, orderId: string, credits: readonly OrderCredit[]) {
  for (const { kind, owner, points } of credits) {
    if (kind !== 'points') continue
    addPoints(tx, owner, points)
    tellReturned(tx, orderId, owner, numberOf(orderById(tx, orderId)?.loyalty_redeemed))
  }
}

/** They went back to them by mistake. */
export function redeemAgain(tx: Tx, orderId: string, credits: readonly OrderCredit[]) {
  for (const credit of credits) {
    addCredit(tx, orderId, credit)
    addPoints(tx, credit.owner, -credit.points)
    tellRedeemedAgain(tx, orderId, credit.owner, credit.points)
  }
}

const sum = (credits: readonly OrderCredit[], field: 'points' | 'euros') =>
  r2(credits.reduce((total, credit) => total + credit[field], 0))

/**
 * As another till has them, whose word on the order counts: points that were redeemed there can't be redeemed here once
 * more. The back office's balance lacks those already of which it was told.
 */
export function adoptCredits(tx: Tx, orderId: string, credits: readonly SharedCredit[]) {
  const isTold = wasTold(tx, orderId)
  const gone = new Map(
    tx
      .prepare<SharedCredit>(
        `DELETE FROM order_credits WHERE order_id = ? OR id IN (SELECT value FROM json_each(?))
         RETURNING id, owner, points`,
      )
      .all(orderId, JSON.stringify(credits.map(({ id }) => id)))
      .map((credit) => [credit.id, credit]),
  )
  for (const { id, kind, owner, points, euros } of credits) {
    insertRow(tx, 'order_credits', { id, order_id: orderId, kind, owner, points, euros })
    const before = gone.get(id)?.points ?? (isTold ? points : 0)
    addPoints(tx, owner, before - points)
    gone.delete(id)
  }
  for (const { owner, points } of gone.values()) addPoints(tx, owner, points)
}

const addPoints = (tx: Tx, customerId: string, points: number) =>
  tx
    .prepare('UPDATE customers SET loyalty_points = MAX(0, COALESCE(loyalty_points, 0) + ?) WHERE id = ?')
    .run(points, customerId)

/** The credits of an order that joins another one. `prepaid_total` is moved by whoever moves the order. */
export function moveCredits(tx: Tx, fromId: string, intoId: string) {
  movePointsTold(tx, fromId, intoId)
  if (!creditsOf(tx, fromId).length) return
  tx.prepare('UPDATE order_credits SET order_id = ? WHERE order_id = ?').run(intoId, fromId)
}
