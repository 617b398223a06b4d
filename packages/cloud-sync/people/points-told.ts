import { randomUUID } from 'node:crypto'
import { sharedId } from '@zoltpos/local-db/shared-id'
import type { Db, Row, Tx } from '@zoltpos/local-db/store'
import { fieldsOf, numberOr } from '@zoltpos/pos-core/fields'
import { numberOf } from '@zoltpos/pos-core/money'
import { SOLD_TO } from '@zoltpos/receipt/receipt-row'
import { isPermanentRejection, type Outcome } from '../line/refusals'

// The back office keeps the balance of each customer's points. Receipts tell it what they have earned and which points paid for
// their order, adjustments tell all else; then it gets the balance as it is here. What it has heard of, and what it hasn't,
// only this file knows.

interface Adjustment {
  id: string
  customer_id: string
  delta: number
  reason: string | null
}

/** Belongs into the transaction that moves the points; `till.cloud.flush('loyalty')` then sends it. */
export function queueLoyaltyAdjust(
  tx: Tx,
  customerId: string | null | undefined,
  delta: number,
  reason: string,
  id: string = randomUUID(),
) {
  const points = Math.trunc(numberOf(delta))
  if (!customerId || !points) return
  tx.prepare('INSERT INTO loyalty_outbox (id, customer_id, delta, reason) VALUES (?, ?, ?, ?)').run(
    id,
    customerId,
    points,
    reason.slice(0, 200),
  )
  noteUnsent(tx, id)
}

/** First what failed least. */
export const waitingAdjustments = (db: Db): Adjustment[] =>
  db
    .prepare<Adjustment>(
      'SELECT id, customer_id, delta, reason FROM loyalty_outbox ORDER BY attempts, created_at, rowid',
    )
    .all()

/** None is ever dropped. */
export function noteAdjusted(tx: Tx, { id, customer_id }: Adjustment, answer: Outcome) {
  notePointsAnswered(tx, id, customer_id, answer)
  if (answer.ok) tx.prepare('DELETE FROM loyalty_outbox WHERE id = ?').run(id)
  else
    tx.prepare('UPDATE loyalty_outbox SET attempts = attempts + 1, last_error = ? WHERE id = ?').run(
      answer.reason.slice(0, 200),
      id,
    )
}

const noteUnsent = (tx: Tx, id: string) =>
  tx.prepare('INSERT OR IGNORE INTO points_unsent (id) VALUES (?)').run(id)

/** From now on nobody knows whether the back office counts them already, until it says so. */
export const notePointsLeaving = (tx: Tx, id: string) =>
  tx.prepare('DELETE FROM points_unsent WHERE id = ?').run(id)

/**
 * What a sale has earned, at which rate, or whether points are on at all, only the till knows: once the back office has heard
 * of the sale, it gets the balance.
 */
export function notePointsAnswered(tx: Tx, id: string, customerId: string | null, answer: Outcome) {
  if (isPermanentRejection(answer)) noteUnsent(tx, id)
  if (answer.ok) tx.prepare('UPDATE customers SET pending_points = 1 WHERE id = ?').run(customerId)
}

export const balancesToTell = (db: Db) =>
  db.prepare<{ id: string }>('SELECT id FROM customers WHERE pending_points = 1').all()

export const noteBalanceTold = (tx: Tx, customerId: string) =>
  tx.prepare('UPDATE customers SET pending_points = 0 WHERE id = ?').run(customerId)

/** Points that paid for an order, by the receipt or adjustment that told of them; less than none came back. */
export type PointsTold = Record<string, number>

export const pointsTold = (db: Db, orderId: string): PointsTold =>
  Object.fromEntries(
    db
      .prepare<{ id: string; points: number }>(
        'SELECT receipt_id AS id, points FROM loyalty_redeem_map WHERE order_id = ? ORDER BY receipt_id',
      )
      .all(orderId)
      .map(({ id, points }) => [id, points]),
  )

const sumOf = (told: PointsTold) => Object.values(told).reduce((sum, points) => sum + points, 0)

const noteTold = (tx: Tx, orderId: string, id: string, points: number) =>
  tx
    .prepare('INSERT OR IGNORE INTO loyalty_redeem_map (receipt_id, order_id, points) VALUES (?, ?, ?)')
    .run(id, orderId, points)

/**
 * The points that a receipt tells of: its order's first one all of them, and the same ones whenever it is sent again. Noted
 * when it is written: another till that goes on with the order mustn't tell them, too.
 */
export function tellWithReceipt(tx: Tx, receiptId: string): number {
  const known = tx
    .prepare<{ points: number }>('SELECT points FROM loyalty_redeem_map WHERE receipt_id = ?')
    .get(receiptId)
  if (known) return known.points
  const order = tx
    .prepare<{ id: string; redeemed: number }>(
      `SELECT o.id, o.loyalty_redeemed AS redeemed FROM receipts r JOIN orders o ON o.id = r.order_id
       WHERE r.id = ? AND r.refund_of IS NULL AND ${SOLD_TO} IS o.customer_id`,
    )
    .get(receiptId)
  const left = order ? order.redeemed - sumOf(pointsTold(tx, order.id)) : 0
  if (!order || left <= 0) return 0
  noteTold(tx, order.id, receiptId, left)
  return left
}

/** Belongs into the transaction that writes the receipt of a sale. */
export function noteSalePoints(tx: Tx, receiptId: string, customerId: string | null) {
  if (!customerId) return
  noteUnsent(tx, receiptId)
  tellWithReceipt(tx, receiptId)
}

function adjustOrder(tx: Tx, orderId: string, customerId: string | null, points: number, id?: string) {
  const told = id ?? randomUUID()
  queueLoyaltyAdjust(tx, customerId, -points, points > 0 ? 'redemption' : 'redemption returned', told)
  noteTold(tx, orderId, told, points)
}

/** Of a customer's points only `left` still pay for the order. The back office took no more than it was told of. */
export function tellReturned(tx: Tx, orderId: string, customerId: string, left: number) {
  const back = sumOf(pointsTold(tx, orderId)) - left
  if (back > 0) adjustOrder(tx, orderId, customerId, -back)
}

/** They pay for it after all. As long as nobody has told of them, a receipt still will. */
export function tellRedeemedAgain(tx: Tx, orderId: string, customerId: string, points: number) {
  if (wasTold(tx, orderId)) adjustOrder(tx, orderId, customerId, points)
}

export const wasTold = (db: Db, orderId: string): boolean => Object.keys(pointsTold(db, orderId)).length > 0

/** After a reopening, the back office may have taken the points of an order that joins another one. */
export const movePointsTold = (tx: Tx, fromId: string, intoId: string) =>
  tx.prepare('UPDATE loyalty_redeem_map SET order_id = ? WHERE order_id = ?').run(intoId, fromId)

/** What another till, or this one, told of an order that both have. */
export function learnPointsTold(tx: Tx, orderId: string, told: unknown) {
  for (const [id, points] of Object.entries(fieldsOf(told)))
    if (numberOr(points, 0)) noteTold(tx, orderId, id, numberOr(points, 0))
}

/** Tills that didn't reach one another have told of the same points. Each of them takes back the same ones, which counts once. */
export function takeBackToldTwice(
  tx: Tx,
  order: { id: string; customer_id: string | null; loyalty_redeemed: number },
) {
  const told = pointsTold(tx, order.id)
  let left = sumOf(told) - order.loyalty_redeemed
  for (const [id, points] of Object.entries(told).reverse()) {
    const back = sharedId(`points told twice by ${id}`)
    const spare = Math.min(left, points)
    if (spare <= 0 || back in told) continue
    adjustOrder(tx, order.id, order.customer_id, -spare, back)
    left -= spare
  }
}

const UNTOLD = `
  SELECT customer, SUM(points) AS points, MAX(isUnsure) AS isUnsure FROM (
    SELECT customer_id AS customer, delta AS points, id NOT IN (SELECT id FROM points_unsent) AS isUnsure FROM loyalty_outbox
    UNION ALL
    SELECT r.loyalty_customer_id, r.loyalty_earned - COALESCE(m.points, 0), r.id NOT IN (SELECT id FROM points_unsent)
    FROM receipts r LEFT JOIN loyalty_redeem_map m ON m.receipt_id = r.id
    WHERE r.loyalty_customer_id IS NOT NULL AND r.cloud_status IN ('pending', 'failed') AND +r.refund_of IS NULL
    UNION ALL
    SELECT owner, -(SUM(points) - COALESCE((SELECT SUM(points) FROM loyalty_redeem_map WHERE order_id = c.order_id), 0)), 0
    FROM order_credits c
    WHERE kind = 'points' AND (
      order_id IN (SELECT id FROM orders WHERE status IN ('open', 'in-progress', 'ready'))
      OR EXISTS (SELECT 1 FROM receipts WHERE order_id = c.order_id AND cloud_status IN ('pending', 'failed')))
    GROUP BY order_id, owner
  ) WHERE customer IS NOT NULL GROUP BY customer`

interface Untold {
  customer: string
  /** Their balance at the back office doesn't know of them. */
  points: number
  /** It may know of some after all. */
  isUnsure: 0 | 1
}

/** By customer. */
export const untoldPoints = (db: Db): ReadonlyMap<string, Untold> =>
  new Map(
    db
      .prepare<Untold>(UNTOLD)
      .all()
      .map((untold) => [untold.customer, untold]),
  )

/** The balance that the back office should have: it will still hear of the rest. */
export const balanceThere = (db: Db, { id, loyalty_points }: Row): number =>
  Math.max(0, numberOf(loyalty_points) - numberOf(untoldPoints(db).get(String(id))?.points))

/** The balance that a customer has here when the back office says `there`. */
export const balanceHere = (there: number, known: Row | undefined, untold: Untold | undefined): number =>
  known && (known.pending_points || untold?.isUnsure)
    ? numberOf(known.loyalty_points)
    : Math.max(0, there + numberOf(untold?.points))
