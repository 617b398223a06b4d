/*
 * Reads the corrections still marked 'pending', oldest first, posts them one by one and writes the
 * outcome back to the same row. That status is the whole queue: rows aren't deleted, they just
 * stop matching the query, and the same condition counts what waits.
 */
import { storedList } from '@zoltpos/local-db/stored-json'
import type { Till } from '@zoltpos/till/till'
import { deliver, deliverEach } from '../line/delivery'
import { countOf, type Queue } from '../line/queue'
import { isPermanentRejection } from '../line/refusals'

interface Correction {
  id: string
  receipt_id: string
  after_json: string
  staff_name: string | null
}

/** Tells the back office how receipts were really paid, where that was corrected afterwards. */
export async function flushPaymentCorrections(
  till: Pick<Till, 'db' | 'cloud' | 'clock' | 'log'>,
): Promise<{ sent: number }> {
  const { db, cloud, log } = till
  if (!cloud.token()) return { sent: 0 }
  // The left join keeps a correction whose staff member is missing; its name is then null and left
  // out of the body.
  const waiting = db
    .prepare<Correction>(
      `SELECT c.id, c.receipt_id, c.after_json, s.name AS staff_name
       FROM receipt_payment_corrections c LEFT JOIN staff s ON s.id = c.staff_id
       WHERE c.cloud_status = 'pending' ORDER BY c.created_at, c.rowid`,
    )
    .all()
  // Both outcomes are final here, since no later pass reads a row that has left 'pending'.
  const mark = (id: string, status: 'sent' | 'refused') =>
    db.write((tx) =>
      tx.prepare('UPDATE receipt_payment_corrections SET cloud_status = ? WHERE id = ?').run(status, id),
    )
  const { ok } = await deliverEach(till, waiting, async ({ id, receipt_id, after_json, staff_name }) => {
    const answer = await deliver(till, {
      path: '/api/pos/receipts/payment-correction',
      body: {
        local_receipt_id: receipt_id,
        correction_id: id,
        payments: storedList(after_json),
        ...(staff_name && { staff_name }),
      },
    })
    // An answer that is neither accepted nor a lasting refusal, such as a 429 or a dead line,
    // writes nothing, so the next pass sends the correction again.
    if (answer.ok) mark(id, 'sent')
    // 404 only means that the receipt itself is still on its way.
    else if (isPermanentRejection(answer) && answer.status !== 404) {
      log.error('[cloud] payment correction refused:', answer.reason)
      mark(id, 'refused')
    }
    return answer
  })
  return { sent: ok }
}

export const correctionQueue: Queue = {
  name: 'payment corrections',
  send: flushPaymentCorrections,
  waiting: countOf('receipt_payment_corrections', "cloud_status = 'pending'"),
}
