import type { Tx } from '@zoltpos/local-db/store'
import { perTill } from '@zoltpos/runtime/memory'
import type { Till } from '@zoltpos/till/till'
import { deliver, deliverEach, hearSoon } from '../line/delivery'
import { countOf, type Queue } from '../line/queue'
import { isOutOfReach, isPermanentRejection } from '../line/refusals'
import { dropGiftPayments } from './gift-holds'

// Direct debits of gift cards to take back, because their sale was given up.

export function queueRefunds(tx: Tx, requestIds: Iterable<string>) {
  const insert = tx.prepare('INSERT OR IGNORE INTO giftcard_refund_outbox (request_id) VALUES (?)')
  for (const id of requestIds) insert.run(id)
}

/** Debits that the back office is asked for now. */
const underWay = perTill(() => new Set<string>())

/** Before anybody is asked: a till that stops before a bill has the debit must still take it back. */
export function beginDebit(till: Pick<Till, 'db'>, requestId: string) {
  underWay(till).add(requestId)
  till.db.write((tx) => queueRefunds(tx, [requestId]))
}

/** `isSettled`: a bill has it, or nothing was taken. Else the next pass takes it back: it may still be on its way there. */
export function endDebit(till: Pick<Till, 'db'>, requestId: string, isSettled: boolean) {
  if (isSettled) till.db.write((tx) => dropRefund(tx, requestId))
  underWay(till).delete(requestId)
}

const dropRefund = (tx: Tx, requestId: string) =>
  tx.prepare('DELETE FROM giftcard_refund_outbox WHERE request_id = ?').run(requestId)

export async function giftCardRefundQueue(
  till: Pick<Till, 'db' | 'cloud' | 'clock' | 'log'>,
  requestIds: unknown[],
): Promise<{ ok: boolean; queued: number; refunded: number }> {
  const ids = new Set(requestIds.map(String).filter((id) => /^[A-Za-z0-9-]{8,64}$/.test(id)))
  if (!ids.size) return { ok: true, queued: 0, refunded: 0 }
  try {
    till.db.write((tx) => {
      dropGiftPayments(tx, [...ids])
      queueRefunds(tx, ids)
    })
  } catch (error) {
    till.log.error('[cloud] gift refund queue failed:', error)
    return { ok: false, queued: 0, refunded: 0 }
  }
  const done = await hearSoon(till, flushGiftCardRefunds(till)).catch(() => null)
  return { ok: true, queued: ids.size, refunded: done?.ok ?? 0 }
}

/**
 * Sends what waits, first what failed least. Only a clear answer ends a refund. Its debit may still wait too, and goes first:
 * until then the back office has nothing to give back.
 */
export async function flushGiftCardRefunds(till: Pick<Till, 'db' | 'cloud' | 'clock'>) {
  const { db, cloud } = till
  if (!cloud.token()) return { tried: 0, ok: 0 }
  const waiting = db
    .prepare<{ id: string }>(
      `SELECT request_id AS id FROM giftcard_refund_outbox
       WHERE request_id NOT IN (SELECT request_id FROM giftcard_hold_outbox)
       ORDER BY attempts, created_at, rowid`,
    )
    .all()
    .filter(({ id }) => !underWay(till).has(id))
  return deliverEach(till, waiting, async ({ id }) => {
    const answer = await deliver(till, { path: '/api/pos/gift-cards/refund', body: { request_id: id } })
    if (isOutOfReach(answer)) return answer
    const isSettled = answer.ok || (isPermanentRejection(answer) && [400, 404].includes(answer.status))
    db.write((tx) => {
      if (isSettled) dropRefund(tx, id)
      else
        tx.prepare(
          'UPDATE giftcard_refund_outbox SET attempts = attempts + 1, last_error = ? WHERE request_id = ?',
        ).run(`http_${answer.status}`, id)
    })
    return answer
  })
}

export const giftRefundQueue: Queue = {
  name: 'gift card refunds',
  outbox: 'giftRefunds',
  send: flushGiftCardRefunds,
  waiting: countOf('giftcard_refund_outbox', 'TRUE', 'request_id'),
}
