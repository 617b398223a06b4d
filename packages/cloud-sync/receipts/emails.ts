import { randomUUID } from 'node:crypto'
import { insertRow } from '@zoltpos/local-db/insert'
import type { Tx } from '@zoltpos/local-db/store'
import { storedRecord } from '@zoltpos/local-db/stored-json'
import { type Fields, fieldsOf, textOf } from '@zoltpos/pos-core/fields'
import { utcStamp } from '@zoltpos/pos-core/time'
import type { CloudAnswer } from '@zoltpos/till/cloud'
import type { Till } from '@zoltpos/till/till'
import { countOf, type Queue, whileMoving } from '../line/queue'
import { isClusterRetry, isOutOfReach } from '../line/refusals'

// Receipts by e-mail. The back office sends them; what it can't take now waits here with its attachment.

const MOST_ATTEMPTS = 12
const BATCH = 20
const HOUR_MS = 3_600_000

export interface ReceiptEmail extends Fields {
  to: string
}

export type EmailAnswer =
  { ok: true; delivered: boolean; queued: boolean; reason?: string } | { ok: false; reason: string }

type EmailTill = Pick<Till, 'db' | 'cloud' | 'clock' | 'log'>

/**
 * One try. An answer that can't be read counts as none: nobody knows whether the message went out. It goes again under
 * the same key, so that a customer gets it once.
 */
async function emailReceipt({ cloud }: Pick<Till, 'cloud'>, id: string, email: object): Promise<CloudAnswer> {
  const answer = await cloud.request({
    method: 'POST',
    path: '/api/pos/receipts/email',
    body: email,
    headers: { 'Idempotency-Key': id },
    timeoutMs: 20_000,
  })
  const { ok, reason, message } = fieldsOf(answer.json)
  if (answer.ok && ok === true) return answer
  const { status } = answer
  if (answer.ok && !answer.json) return { ok: false, status: 0, reason: 'network_error' }
  const why = answer.ok ? textOf(reason) : answer.reason
  const told = textOf(message)
  return { ok: false, status, reason: told ? `${why}: ${told}` : why }
}

/** A refused address is reported at once; whatever else goes wrong, the message waits here. */
export async function sendOrQueueReceiptEmail(
  till: EmailTill,
  receiptId: string,
  email: ReceiptEmail,
): Promise<EmailAnswer> {
  if (!till.cloud.token()) return { ok: false, reason: 'not_activated' }
  const id = randomUUID()
  const answer = await emailReceipt(till, id, email)
  if (answer.ok) {
    const delivered = fieldsOf(answer.json).delivered !== false
    return { ok: true, delivered, queued: !delivered }
  }
  const { reason } = answer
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

/** One batch, oldest first. What failed too often is tried hourly, or now when `immediate`. */
async function flushEmailOutbox(till: EmailTill, immediate: boolean) {
  const done = { tried: 0, ok: 0 }
  if (!till.cloud.token()) return done
  const { db, clock } = till
  const waiting = db
    .prepare<{ id: string; payload: string }>(
      `SELECT id, payload FROM email_outbox WHERE ? OR attempts < ? OR updated_at < ?
       ORDER BY created_at, rowid LIMIT ?`,
    )
    .all(Number(immediate), MOST_ATTEMPTS, utcStamp(clock.now() - HOUR_MS), BATCH)
  done.tried = waiting.length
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

  for (const { id, payload } of waiting) {
    const email = storedRecord(payload)
    if (!email) {
      drop(id)
      continue
    }
    const answer = await emailReceipt(till, id, email)
    if (answer.ok) {
      drop(id)
      done.ok++
    } else if (isOutOfReach(answer)) {
      note(id, isClusterRetry(answer) ? 'cluster_retry' : 'network_error', 0)
      break
    } else if (answer.reason.includes('invalid_email')) {
      till.log.warn('[cloud] email refused, its address is no good:', id)
      drop(id)
    } else if (!answer.reason.includes('rate_limited')) note(id, answer.reason, 1)
  }
  return done
}

export const emailQueue: Queue = {
  name: 'emails',
  send: (till, immediate) => whileMoving(() => flushEmailOutbox(till, immediate)),
  waiting: countOf('SELECT COUNT(*) AS n FROM email_outbox'),
}
