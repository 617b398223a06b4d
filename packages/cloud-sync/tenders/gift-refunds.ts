import type { Tx } from '@zoltpos/local-db/store'
import type { Till } from '@zoltpos/till/till'
import { countOf, type Queue } from '../line/queue'
import { isOutOfReach } from '../line/refusals'
import { dropGiftPayments } from './gift-holds'

// Direct debits of gift cards to take back, because their sale was given up.

export function queueRefunds(tx: Tx, requestIds: Iterable<string>) {
  const insert = tx.prepare('INSERT OR IGNORE INTO giftcard_refund_outbox (request_id) VALUES (?)')
  for (const id of requestIds) insert.run(id)
}

export async function giftCardRefundQueue(
  till: Pick<Till, 'db' | 'cloud' | 'log'>,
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
  const { ok } = await flushGiftCardRefunds(till).catch(() => ({ ok: 0 }))
  return { ok: true, queued: ids.size, refunded: ok }
}

/** Sends what waits, oldest first, until the network is gone. Only a clear answer ends a refund. */
export async function flushGiftCardRefunds({ db, cloud }: Pick<Till, 'db' | 'cloud'>) {
  if (!cloud.token()) return { tried: 0, ok: 0 }
  const waiting = db
    .prepare<{ request_id: string }>(
      'SELECT request_id FROM giftcard_refund_outbox ORDER BY created_at, rowid LIMIT 50',
    )
    .all()
  let ok = 0
  for (const { request_id } of waiting) {
    const answer = await cloud.request({
      method: 'POST',
      path: '/api/pos/gift-cards/refund',
      body: { request_id },
      timeoutMs: 15_000,
    })
    const { status } = answer
    if (isOutOfReach(answer)) break
    if (status === 200) ok++
    db.write((tx) => {
      if ([200, 400, 404].includes(status)) {
        tx.prepare('DELETE FROM giftcard_refund_outbox WHERE request_id = ?').run(request_id)
      } else {
        tx.prepare(
          'UPDATE giftcard_refund_outbox SET attempts = attempts + 1, last_error = ? WHERE request_id = ?',
        ).run(`http_${status}`, request_id)
      }
    })
  }
  return { tried: waiting.length, ok }
}

export const giftRefundQueue: Queue = {
  name: 'gift card refunds',
  outbox: 'giftRefunds',
  send: flushGiftCardRefunds,
  waiting: countOf('SELECT COUNT(*) AS n FROM giftcard_refund_outbox'),
}
