import { randomUUID } from 'node:crypto'
import type { Tx } from '@zoltpos/local-db/store'
import { numberOf } from '@zoltpos/pos-core/money'
import { singleFlight } from '@zoltpos/runtime/memory'
import type { Till } from '@zoltpos/till/till'
import { deliver, deliverEach } from '../line/delivery'
import { countOf, type Queue } from '../line/queue'
import { isOutOfReach } from '../line/refusals'
import { ensureCustomerOnCloud, notePoints, scheduleCustomersPush } from './customers'

// Points that don't travel with a receipt: edited by hand, taken back by a refund or a void.

/** Belongs into the transaction that moves the points; `till.cloud.flush('loyalty')` then sends it. */
export function queueLoyaltyAdjust(
  tx: Tx,
  customerId: string | null | undefined,
  delta: number,
  reason: string,
  /** Two tills that queue the same name it alike. */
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
}

/**
 * Of a customer's points only `left` still pay for the order. The back office took no more than receipts told it of; what
 * one of them said stays as it was, should it be sent again.
 */
export function queueRedeemedBack(tx: Tx, orderId: string, customerId: string, left: number) {
  const told = tx
    .prepare<{ points: number | null }>(
      'SELECT SUM(points) AS points FROM loyalty_redeem_map WHERE order_id = ?',
    )
    .get(orderId)
  const back = numberOf(told?.points) - left
  if (!(back > 0)) return
  queueLoyaltyAdjust(tx, customerId, back, 'redemption returned')
  noteTold(tx, orderId, -back)
}

/** They pay for it after all. As long as no receipt has told of them, one still will. */
export function queueRedeemedAgain(tx: Tx, orderId: string, customerId: string, points: number) {
  if (!tx.prepare('SELECT 1 FROM loyalty_redeem_map WHERE order_id = ?').get(orderId)) return
  queueLoyaltyAdjust(tx, customerId, -points, 'redemption')
  noteTold(tx, orderId, points)
}

const noteTold = (tx: Tx, orderId: string, points: number) =>
  tx
    .prepare('INSERT INTO loyalty_redeem_map (receipt_id, order_id, points) VALUES (?, ?, ?)')
    .run(randomUUID(), orderId, points)

interface Adjustment {
  id: string
  customer_id: string
  delta: number
  reason: string | null
}

/** Sends what waits, first what failed least. No adjustment is ever dropped. */
const flushLoyaltyOps = singleFlight(async (till: Pick<Till, 'db' | 'cloud' | 'clock' | 'log'>) => {
  if (!till.cloud.token()) return
  const waiting = till.db
    .prepare<Adjustment>(
      'SELECT id, customer_id, delta, reason FROM loyalty_outbox ORDER BY attempts, created_at, rowid',
    )
    .all()
  await deliverEach(till, waiting, async ({ id, customer_id, delta, reason }) => {
    await ensureCustomerOnCloud(till, customer_id)
    const answer = await deliver(till, {
      path: '/api/pos/loyalty/adjust',
      // The same id makes a repeated send count once.
      body: { op_id: id, customer_id, delta, reason },
      timeoutMs: 10_000,
    })
    if (isOutOfReach(answer)) return answer
    till.db.write((tx) => {
      if (answer.ok) {
        tx.prepare('DELETE FROM loyalty_outbox WHERE id = ?').run(id)
        notePoints(tx, customer_id)
      } else {
        tx.prepare('UPDATE loyalty_outbox SET attempts = attempts + 1, last_error = ? WHERE id = ?').run(
          answer.reason.slice(0, 200),
          id,
        )
      }
    })
    scheduleCustomersPush(till)
    return answer
  })
})

export const loyaltyQueue: Queue = {
  name: 'loyalty',
  outbox: 'loyalty',
  send: flushLoyaltyOps,
  waiting: countOf('loyalty_outbox'),
}
