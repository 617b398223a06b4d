import { randomUUID } from 'node:crypto'
import { insertRow } from '@zoltpos/local-db/insert'
import type { Tx } from '@zoltpos/local-db/store'
import { storedRecord } from '@zoltpos/local-db/stored-json'
import { type Fields, fieldsOf, textOf } from '@zoltpos/pos-core/fields'
import { utcStamp } from '@zoltpos/pos-core/time'
import type { CloudAnswer } from '@zoltpos/till/cloud'
import type { Till } from '@zoltpos/till/till'
import { hasBackOffice } from '../line/connected'
import { deliver, deliverEach } from '../line/delivery'
import { countOf, type Queue } from '../line/queue'
import { isClusterRetry, isOutOfReach } from '../line/refusals'

// Receipts by e-mail. The back office sends them; what it can't take now waits here with its attachment.

const MOST_ATTEMPTS = 12
const HOUR_MS = 3_600_000

export interface ReceiptEmail extends Fields {
  to: string
}

export type EmailAnswer =
  { ok: true; delivered: boolean; queued: boolean; reason?: string } | { ok: false; reason: string }

type EmailTill = Pick<Till, 'db' | 'cloud' | 'clock' | 'log'>

/** Without an answer nobody knows whether it went out: it goes again under the same key, and a customer gets it once. */
const emailRequest = (id: string, email: object) => ({
  path: '/api/pos/receipts/email',
  body: email,
  headers: { 'Idempotency-Key': id },
})

function reasonOf({ reason, json }: CloudAnswer & { ok: false }): string {
  const message = textOf(fieldsOf(json).message)
  return message ? `${reason}: ${message}` : reason
}

/** A refused address is reported at once; whatever else goes wrong, the message waits here. */
export async function sendOrQueueReceiptEmail(
  till: EmailTill,
  receiptId: string,
  email: ReceiptEmail,
): Promise<EmailAnswer> {
  if (!hasBackOffice(till)) return { ok: false, reason: 'not_activated' }
  const id = randomUUID()
  const answer = await till.cloud.request({ method: 'POST', ...emailRequest(id, email) })
  if (answer.ok) {
    const delivered = answer.json.delivered !== false
    return { ok: true, delivered, queued: !delivered }
  }
  const reason = reasonOf(answer)
  if (isRefused(answer)) return { ok: false, reason }
  try {
    till.db.write((tx) => enqueueEmail(tx, { id, receiptId, email }, till.clock.now()))
  } catch (error) {
    till.log.error('[cloud] enqueueEmail failed:', error)
    return { ok: false, reason: reason || 'queue_unavailable' }
  }
  till.log.warn('[cloud] email queued for later (offline or server error):', reason)
  return { ok: true, queued: true, delivered: false, reason }
}

/** Somebody has to look at the address, or the back office doesn't do this at all. */
const isRefused = (answer: CloudAnswer & { ok: false }) =>
  !isClusterRetry(answer) &&
  !/rate_limited|http_429/.test(answer.reason) &&
  /invalid_email|http_4/.test(answer.reason)

function enqueueEmail(
  tx: Tx,
  { id, receiptId, email }: { id: string; receiptId: string; email: ReceiptEmail },
  now: number,
) {
  insertRow(tx, 'email_outbox', {
    id,
    receipt_id: receiptId,
    to_email: email.to,
    payload: JSON.stringify(email),
    created_at: utcStamp(now),
    updated_at: utcStamp(now),
  })
}

/** One pass, oldest first. What failed too often is tried hourly, or now when `immediate`. */
async function flushEmailOutbox(till: EmailTill, immediate: boolean) {
  if (!till.cloud.token()) return
  const { db, clock } = till
  const now = clock.now()
  const waiting = db
    .prepare<{ id: string }>(
      `SELECT id FROM email_outbox WHERE ? OR attempts < ? OR updated_at NOT BETWEEN ? AND ?
       ORDER BY created_at, rowid`,
    )
    .all(Number(immediate), MOST_ATTEMPTS, utcStamp(now - HOUR_MS), utcStamp(now))
  // Read one at a time: each holds its attachment.
  const payloadOf = db.prepare<{ payload: string }>('SELECT payload FROM email_outbox WHERE id = ?')
  const drop = (id: string) => db.write((tx) => tx.prepare('DELETE FROM email_outbox WHERE id = ?').run(id))
  const note = (id: string, error: string, counted: 0 | 1) =>
    db.write((tx) =>
      tx
        .prepare(
          `UPDATE email_outbox SET last_error = ?, attempts = attempts + ?,
             updated_at = CASE WHEN ? THEN ? ELSE updated_at END
           WHERE id = ?`,
        )
        .run(error.slice(0, 200), counted, counted, utcStamp(clock.now()), id),
    )

  await deliverEach(till, waiting, async ({ id }) => {
    const email = storedRecord(payloadOf.get(id)?.payload)
    if (!email) {
      drop(id)
      return null
    }
    const answer = await deliver(till, { ...emailRequest(id, email), timeoutMs: 20_000 })
    if (answer.ok) drop(id)
    else if (isOutOfReach(answer)) note(id, isClusterRetry(answer) ? 'cluster_retry' : 'network_error', 0)
    else if (answer.reason.includes('invalid_email')) {
      till.log.warn('[cloud] email refused, its address is no good:', id)
      drop(id)
    } else if (!answer.reason.includes('rate_limited')) note(id, reasonOf(answer), 1)
    return answer
  })
}

export const emailQueue: Queue = {
  name: 'emails',
  send: flushEmailOutbox,
  waiting: countOf('email_outbox'),
}
