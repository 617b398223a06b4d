import { randomUUID } from 'node:crypto'
import type { Tx } from '@zoltpos/local-db/store'
import { storedRecord } from '@zoltpos/local-db/stored-json'
import { localStamp } from '@zoltpos/pos-core/time'
import { singleFlight } from '@zoltpos/runtime/memory'
import type { CloudAnswer } from '@zoltpos/till/cloud'
import type { Till } from '@zoltpos/till/till'
import { deliver, deliverEach } from '../line/delivery'
import { countOf, type Queue } from '../line/queue'
import { isPermanentRejection } from '../line/refusals'

// What was taken off a bill and what went in or out of the drawer: the back office gets a record of each.

type CancelledEvent = Record<string, unknown>

const PATHS = new Map<unknown, string>([
  ['ticket', '/api/pos/cancelled-ticket'],
  ['cash', '/api/pos/cash-movement'],
])
const LINE_PATH = '/api/pos/item-cancellation'

/** A line taken off before it was paid. */
export const recordCancellation = (till: Till, event: CancelledEvent | null | undefined) =>
  queueAndSend(till, event ?? {})

/** A whole ticket; one without items is none, nor is one that somebody practised. */
export function recordCancelledTicket(till: Till, event: CancelledEvent | null | undefined) {
  const items = event?.items
  if (!Array.isArray(items) || !items.length) return
  if (till.db.prepare('SELECT 1 FROM orders WHERE id = ? AND training = 1').get(String(event?.order_id)))
    return
  queueAndSend(till, { ...event, items, kind: 'ticket', created_at: localStamp(till.clock.now()) })
}

export interface CashMovement {
  id: string
  type: string
  amount: number
  reason?: string | null
  staffId?: string | null
}

/**
 * Sent under the movement's own id, so the back office never counts it twice. Belongs into the transaction that writes
 * the movement; `till.cloud.flush('cancellations')` then sends it.
 */
export function queueCashMovement(tx: Tx, { id, type, amount, reason, staffId }: CashMovement, now: number) {
  const staff = tx.prepare<{ name: string }>('SELECT name FROM staff WHERE id = ?').get(staffId)
  queue(tx, id, {
    kind: 'cash',
    type,
    amount,
    reason: reason ?? null,
    staff_name: staff?.name ?? null,
    created_at: localStamp(now),
  })
}

const queue = (tx: Tx, id: string, event: CancelledEvent) =>
  tx
    .prepare('INSERT INTO cancellation_outbox (id, payload, sent) VALUES (?, ?, 0)')
    .run(id, JSON.stringify(event))

// The cancellation itself has happened: it doesn't fail because its record could not be kept.
function queueAndSend(till: Till, event: CancelledEvent) {
  try {
    till.db.write((tx) => queue(tx, randomUUID(), event))
  } catch (error) {
    till.log.error('[cloud] cancellation not queued:', error)
    return
  }
  flushCancellations(till).catch((error) => till.log.error('[cloud] cancellations flush error:', error))
}

export const flushCancellations = singleFlight(flushCancellationsOnce)

/** One pass, oldest first. */
async function flushCancellationsOnce(till: Till) {
  if (!till.cloud.token()) return
  const rows = till.db
    .prepare<{ id: string; payload: string }>(
      'SELECT id, payload FROM cancellation_outbox WHERE sent = 0 ORDER BY created_at, rowid',
    )
    .all()
  await deliverEach(till, rows, async ({ id, payload }) => {
    const event = storedRecord(payload)
    if (!event) {
      mark(till, id, -1)
      return null
    }
    const { kind, ...body } = event
    const path = PATHS.get(kind) ?? LINE_PATH
    const answer = await deliver(till, { path, body: { ...body, id }, timeoutMs: 10_000 })
    if (answer.ok) mark(till, id, 1)
    else if (isPermanentRejection(answer) && !(PATHS.has(kind) && isUnknownPath(answer))) {
      till.log.warn(`[cloud] annulation ${id} refusée par le serveur (${answer.reason}) — écartée de la file`)
      mark(till, id, -1)
    }
    return answer
  })
}

// An older back office doesn't know these two records yet; it will after its next release.
const isUnknownPath = (answer: CloudAnswer) =>
  !answer.ok && answer.status === 404 && answer.reason.includes('not_found')

const mark = ({ db }: Till, id: string, sent: 1 | -1) =>
  db.write((tx) => tx.prepare('UPDATE cancellation_outbox SET sent = ? WHERE id = ?').run(sent, id))

export const cancellationQueue: Queue = {
  name: 'cancellations',
  outbox: 'cancellations',
  send: flushCancellations,
  waiting: countOf('cancellation_outbox', 'sent = 0'),
}
