import { fieldsOf } from '@zoltpos/pos-core/fields'
import type { Till } from '@zoltpos/till/till'
import { countOf, type Queue, whileMoving } from '../line/queue'
import { isOutOfReach } from '../line/refusals'

type VoidTill = Pick<Till, 'db' | 'cloud' | 'log'>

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
  return { ok: (await tellVoid(till, receiptId, reason)).ok }
}

async function tellVoid({ db, cloud, log }: VoidTill, receiptId: string, reason: string | null) {
  if (!cloud.token()) return { ok: false, answered: false }
  const answer = await cloud.request({
    method: 'POST',
    path: '/api/pos/receipts/void',
    body: { local_receipt_id: receiptId, reason },
    timeoutMs: 15_000,
  })
  const { ok: accepted, found } = fieldsOf(answer.json)
  const taken = answer.ok && accepted === true
  const ok = taken && found !== false
  if (!answer.ok && answer.status === 0) log.warn('[cloud] annullo non inviato:', answer.reason)
  else if (!taken) {
    const told = (JSON.stringify(answer.json) ?? '').slice(0, 200)
    log.warn(`[cloud] annullo RIFIUTATO (HTTP ${answer.status}): ${told}`)
  }
  db.write((tx) => {
    tx.prepare('UPDATE receipts SET cloud_void_status = ? WHERE id = ?').run(
      ok ? 'done' : 'pending',
      receiptId,
    )
    // Never arrived, whatever this till believed: it is sent again, as a voided one.
    if (taken && !ok) {
      tx.prepare(
        `UPDATE receipts SET cloud_status = 'pending', cloud_attempts = 0
         WHERE id = ? AND cloud_status = 'uploaded'`,
      ).run(receiptId)
    }
  })
  return { ok, answered: !isOutOfReach(answer) }
}

/** The back office has the receipt and doesn't know that it was voided. */
const UNTOLD_VOID = `voided = 1 AND cloud_status = 'uploaded' AND COALESCE(cloud_void_status, 'pending') <> 'done'`

export async function retryPendingVoids(till: VoidTill): Promise<{ tried: number; ok: number }> {
  if (!till.cloud.token()) return { tried: 0, ok: 0 }
  const waiting = till.db
    .prepare<{ id: string }>(
      `SELECT id FROM receipts
       WHERE ${UNTOLD_VOID}
       ORDER BY created_at, rowid LIMIT 50`,
    )
    .all()
  let ok = 0
  for (const { id } of waiting) {
    const told = await tellVoid(till, id, 'retry')
    if (told.ok) ok++
    if (!told.answered) break
  }
  return { tried: waiting.length, ok }
}

export const voidQueue: Queue = {
  name: 'voids',
  send: (till) => whileMoving(() => retryPendingVoids(till)),
  waiting: countOf(`SELECT COUNT(*) AS n FROM receipts WHERE ${UNTOLD_VOID}`),
}
