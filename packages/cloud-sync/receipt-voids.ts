/*
 * Tells the back office that a receipt was voided and notes on the receipt whether that was
 * accepted. A first attempt runs right after the void; whatever isn't 'done' is found again by
 * retryPendingVoids, which sends through the same function.
 */
import type { Till } from '@zoltpos/till/till'

type VoidTill = Pick<Till, 'db' | 'cloud' | 'log'>

/** Tells the back office in the background; what fails is told again by the outbox. */
export function propagateVoid(till: VoidTill, receiptId: string, reason: string | null) {
  // Nobody waits for this promise, so its failure has to be caught here or it would go unhandled.
  void pushReceiptVoid(till, receiptId, reason).catch((error) =>
    till.log.error('[cloud] annullo non inviato:', error),
  )
}

export async function pushReceiptVoid(
  { db, cloud, log }: VoidTill,
  receiptId: string,
  reason: string | null,
): Promise<{ ok: boolean }> {
  if (!cloud.token()) return { ok: false }
  const answer = await cloud.request({
    method: 'POST',
    path: '/api/pos/receipts/void',
    body: { local_receipt_id: receiptId, reason },
    timeoutMs: 15_000,
  })
  const body = (answer.json ?? {}) as { ok?: unknown; found?: unknown }
  // Only a clear false means unknown; an answer without a body leaves the receipt known, and its
  // void pending.
  const isKnown = body.found !== false
  const ok = answer.ok && body.ok === true && isKnown
  if (!ok && isKnown) {
    log.warn(`[cloud] annullo RIFIUTATO (HTTP ${answer.status}): ${JSON.stringify(body).slice(0, 200)}`)
  }
  db.write((tx) => {
    tx.prepare('UPDATE receipts SET cloud_void_status = ? WHERE id = ?').run(
      ok ? 'done' : 'pending',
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
  return { ok }
}

export async function retryPendingVoids(till: VoidTill): Promise<{ tried: number; ok: number }> {
  if (!till.cloud.token()) return { tried: 0, ok: 0 }
  // A receipt that was set back to 'pending' above is not picked until it is uploaded again. A
  // missing void status counts as pending, and the oldest 50 go first.
  const waiting = till.db
    .prepare<{ id: string }>(
      `SELECT id FROM receipts
       WHERE voided = 1 AND cloud_status = 'uploaded' AND COALESCE(cloud_void_status, 'pending') <> 'done'
       ORDER BY created_at, rowid LIMIT 50`,
    )
    .all()
  let ok = 0
  for (const { id } of waiting) if ((await pushReceiptVoid(till, id, 'retry')).ok) ok++
  return { tried: waiting.length, ok }
}
