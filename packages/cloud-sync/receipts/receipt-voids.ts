/*
 * Tells the back office that a receipt was voided and keeps the outcome in cloud_void_status. A
 * void told at once and one told by a retry pass both go through tellVoid. If the back office
 * doesn't know the receipt, tellVoid puts it back in the upload queue; the void becomes due again
 * after that upload succeeds.
 */
import type { CloudAnswer } from '@zoltpos/till/cloud'
import type { Till } from '@zoltpos/till/till'
import { deliver, deliverEach } from '../line/delivery'
import { countOf, type Queue } from '../line/queue'

type VoidTill = Pick<Till, 'db' | 'cloud' | 'clock' | 'log'>

/** Tells the back office in the background; what fails is told again by the outbox. */
export function propagateVoid(till: VoidTill, receiptId: string, reason: string | null) {
  void pushReceiptVoid(till, receiptId, reason).catch((error) =>
    till.log.error('[cloud] annullo non inviato:', error),
  )
}

export async function pushReceiptVoid(
  till: VoidTill,
  receiptId: string,
  reason: string | null,
): Promise<{ ok: boolean }> {
  // Without a token nothing is sent or written. The status stays as it was, and an empty one
  // counts as pending in UNTOLD_VOID.
  return { ok: Boolean(till.cloud.token()) && (await tellVoid(till, receiptId, reason)).ok }
}

async function tellVoid(till: VoidTill, receiptId: string, reason: string | null): Promise<CloudAnswer> {
  const { db, log } = till
  const answer = await deliver(till, {
    path: '/api/pos/receipts/void',
    body: { local_receipt_id: receiptId, reason },
  })
  // An answer without a found field counts as known; just an explicit false means that the receipt
  // never arrived.
  const isKnown = answer.ok && answer.json.found !== false
  if (!answer.ok && answer.status === 0) log.warn('[cloud] annullo non inviato:', answer.reason)
  else if (!answer.ok) {
    const told = (JSON.stringify(answer.json) ?? '').slice(0, 200)
    log.warn(`[cloud] annullo RIFIUTATO (HTTP ${answer.status}): ${told}`)
  }
  // Both updates share one transaction, so the void can't be noted as pending without its receipt
  // being queued again.
  db.write((tx) => {
    tx.prepare('UPDATE receipts SET cloud_void_status = ? WHERE id = ?').run(
      isKnown ? 'done' : 'pending',
      receiptId,
    )
    // Never arrived, whatever this till believed: it is sent again, as a voided one.
    if (answer.ok && !isKnown) {
      tx.prepare(
        `UPDATE receipts SET cloud_status = 'pending', cloud_attempts = 0
         WHERE id = ? AND cloud_status = 'uploaded'`,
      ).run(receiptId)
    }
  })
  // The request went well but the void wasn't taken, so callers must not count it as ok.
  return answer.ok && !isKnown ? { ...answer, ok: false, reason: 'not_found' } : answer
}

/** The back office has the receipt and doesn't know that it was voided. */
const UNTOLD_VOID = `voided = 1 AND cloud_status = 'uploaded' AND COALESCE(cloud_void_status, 'pending') <> 'done'`

export async function retryPendingVoids(till: VoidTill): Promise<{ tried: number; ok: number }> {
  if (!till.cloud.token()) return { tried: 0, ok: 0 }
  const waiting = till.db
    .prepare<{ id: string }>(
      `SELECT id FROM receipts
       WHERE ${UNTOLD_VOID}
       ORDER BY created_at, rowid`,
    )
    .all()
  // The query reads just the id, so a retry gives 'retry' as the reason in place of the first one.
  return deliverEach(till, waiting, ({ id }) => tellVoid(till, id, 'retry'))
}

/**
 * Counts with the same condition that the pass selects by, so the number shown is what a pass
 * would try.
 */
export const voidQueue: Queue = {
  name: 'voids',
  send: retryPendingVoids,
  waiting: countOf('receipts', UNTOLD_VOID),
}
