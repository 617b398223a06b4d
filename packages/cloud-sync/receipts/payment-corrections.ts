import { storedList } from '@zoltpos/local-db/stored-json'
import type { Till } from '@zoltpos/till/till'
import { countOf, type Queue } from '../line/queue'
import { isOutOfReach, isPermanentRejection } from '../line/refusals'

interface Correction {
  id: string
  receipt_id: string
  after_json: string
  staff_name: string | null
}

const BATCH = 50

/** Tells the back office how receipts were really paid, where that was corrected afterwards. */
export async function flushPaymentCorrections({
  db,
  cloud,
  log,
}: Pick<Till, 'db' | 'cloud' | 'log'>): Promise<{ sent: number }> {
  let sent = 0
  if (!cloud.token()) return { sent }
  const waiting = db
    .prepare<Correction>(
      `SELECT c.id, c.receipt_id, c.after_json, s.name AS staff_name
       FROM receipt_payment_corrections c LEFT JOIN staff s ON s.id = c.staff_id
       WHERE c.cloud_status = 'pending' ORDER BY c.created_at, c.rowid LIMIT ?`,
    )
    .all(BATCH)
  const mark = (id: string, status: 'sent' | 'refused') =>
    db.write((tx) =>
      tx.prepare('UPDATE receipt_payment_corrections SET cloud_status = ? WHERE id = ?').run(status, id),
    )
  for (const { id, receipt_id, after_json, staff_name } of waiting) {
    const answer = await cloud.request({
      method: 'POST',
      path: '/api/pos/receipts/payment-correction',
      body: {
        local_receipt_id: receipt_id,
        correction_id: id,
        payments: storedList(after_json),
        ...(staff_name && { staff_name }),
      },
      timeoutMs: 15_000,
    })
    if (answer.ok) {
      mark(id, 'sent')
      sent++
    } else if (isOutOfReach(answer)) {
      break
    } else if (isPermanentRejection(answer) && answer.status !== 404) {
      // 404 only means that the receipt itself is still on its way.
      log.error('[cloud] payment correction refused:', answer.reason)
      mark(id, 'refused')
    }
  }
  return { sent }
}

export const correctionQueue: Queue = {
  name: 'payment corrections',
  send: flushPaymentCorrections,
  waiting: countOf("SELECT COUNT(*) AS n FROM receipt_payment_corrections WHERE cloud_status = 'pending'"),
}
