import { randomUUID } from 'node:crypto'
import { logActivity } from '@zoltpos/local-db/activity'
import type { Db, Tx } from '@zoltpos/local-db/store'
import { storedList } from '@zoltpos/local-db/stored-json'
import { endOfCode } from '@zoltpos/pos-core/cart-lines'
import type { LineFields } from '@zoltpos/pos-core/line-fields'
import { numberOf, r2 } from '@zoltpos/pos-core/money'
import type { Till } from '@zoltpos/till/till'
import { deliver, deliverEach, hearSoon } from '../line/delivery'
import { countOf, type Queue } from '../line/queue'
import { isOutOfReach, isPermanentRejection } from '../line/refusals'

/** A part of a gift card's balance that the back office keeps for one sale until the till commits or releases it. */
export interface GiftHold {
  hold_id: string
  code: string
  /** Euros. */
  amount: number
}

interface LooseHold {
  media?: unknown
  is_change?: unknown
  hold_id?: unknown
  code?: unknown
  label?: unknown
  amount?: unknown
}

const isHoldId = (value: unknown): value is string =>
  typeof value === 'string' && /^[A-Za-z0-9-]{8,64}$/.test(value)

function cleanHold(value: unknown): GiftHold | null {
  const { hold_id, code, label, amount } = (value ?? {}) as LooseHold
  const name = typeof code === 'string' ? code : typeof label === 'string' ? label : ''
  const hold = { hold_id, code: name.trim().toUpperCase(), amount: r2(numberOf(amount)) }
  return isHoldId(hold.hold_id) && hold.code && hold.amount > 0 ? (hold as GiftHold) : null
}

export const cleanHolds = (values: unknown) =>
  (Array.isArray(values) ? values : []).map(cleanHold).filter((hold) => hold !== null)

/** What a sale's gift-card lines take from holds; several lines of one hold count as one. */
export function holdCommitsFromPayments(payments: unknown): GiftHold[] {
  const lines: LooseHold[] = Array.isArray(payments) ? payments : []
  const holds = new Map<string, GiftHold>()
  for (const hold of cleanHolds(lines.filter((line) => line?.media === 'gift_card' && !line.is_change))) {
    const known = holds.get(hold.hold_id)
    holds.set(hold.hold_id, known ? { ...known, amount: r2(known.amount + hold.amount) } : hold)
  }
  return [...holds.values()]
}

export const holdIdsOf = (lines: unknown): string[] => [
  ...new Set((Array.isArray(lines) ? lines : []).map((line: LooseHold) => line?.hold_id).filter(isHoldId)),
]

export function orderGiftHolds(db: Db, orderId: string): GiftHold[] {
  const order = db
    .prepare<{ gift_holds: string | null }>('SELECT gift_holds FROM orders WHERE id = ?')
    .get(orderId)
  return cleanHolds(storedList(order?.gift_holds))
}

/** Before the back office reserves anything: a till that stops before an order has the hold must still let go of it. */
export const noteAskedHold = (tx: Tx, holdId: string) =>
  tx.prepare('INSERT OR IGNORE INTO gift_holds_asked (hold_id) VALUES (?)').run(holdId)

/** An order or the outbox has it now, or the back office refused it. */
export const forgetAskedHold = (tx: Tx, holdId: string) =>
  tx.prepare('DELETE FROM gift_holds_asked WHERE hold_id = ?').run(holdId)

/** For the start of the till, before anything sells. A sale that a fiscal device may have signed still needs its holds. */
export const releaseLostHolds = ({ db }: Pick<Till, 'db'>) =>
  db.write((tx) => {
    const lost = tx
      .prepare<{ hold_id: string }>(
        `SELECT hold_id FROM gift_holds_asked
         WHERE NOT EXISTS (SELECT 1 FROM errands WHERE INSTR(asked, hold_id) > 0)`,
      )
      .all()
    return queueGiftHoldReleases(
      tx,
      lost.map(({ hold_id }) => hold_id),
    )
  })

const isActive = (db: Db, orderId: string): boolean =>
  db
    .prepare("SELECT 1 FROM orders WHERE id = ? AND status IN ('open', 'in-progress', 'ready')")
    .get(orderId) !== undefined

/** A credit note taken into the cart leaves its hold on the order. */
export function addOrderGiftHold(tx: Tx, orderId: string, value: unknown): boolean {
  const hold = cleanHold(value)
  // Nobody would ever take it off the card, nor let go of it, for an order that is over.
  if (!hold || !isActive(tx, orderId)) return false
  forgetAskedHold(tx, hold.hold_id)
  const others = orderGiftHolds(tx, orderId).filter((other) => other.hold_id !== hold.hold_id)
  return setOrderGiftHolds(tx, orderId, [...others, hold])
}

/** Reads the order's holds and takes them off it. */
export function takeOrderGiftHolds(tx: Tx, orderId: string): GiftHold[] {
  const holds = orderGiftHolds(tx, orderId)
  if (holds.length > 0) setOrderGiftHolds(tx, orderId, [])
  return holds
}

/** Whether a line is the one that a credit note has on its bill. */
export const isLineOfNote = (line: Pick<LineFields, 'credit_note'>, { code }: { code: string }) =>
  line.credit_note === endOfCode(code)

export const setOrderGiftHolds = (tx: Tx, orderId: string, holds: readonly GiftHold[]) =>
  tx
    .prepare('UPDATE orders SET gift_holds = ? WHERE id = ?')
    .run(holds.length ? JSON.stringify(holds) : null, orderId).changes > 0

/** Answers the debit that each hold becomes. */
export const queueGiftHoldCommits = (tx: Tx, holds: GiftHold[]) => queueCommits(tx, holds, () => randomUUID())

/** The same for credit notes: several tills know of one, and whichever of them takes the money, it is one debit. */
export const queueCreditNoteCommits = (tx: Tx, holds: GiftHold[]) =>
  queueCommits(tx, holds, ({ hold_id }) => `note-${hold_id}`.slice(0, 64))

function queueCommits(tx: Tx, holds: GiftHold[], debitOf: (hold: GiftHold) => string): Map<string, string> {
  const debits = new Map<string, string>()
  for (const hold of holds) {
    const { hold_id, code, amount } = hold
    const debit = debitOf(hold)
    tx.prepare(
      `INSERT OR IGNORE INTO giftcard_hold_outbox (request_id, op, hold_id, code, amount)
       VALUES (?, 'commit', ?, ?, ?)`,
    ).run(debit, hold_id, code, amount)
    forgetAskedHold(tx, hold_id)
    debits.set(hold_id, debit)
  }
  return debits
}

/** A hold is released once, however often it is asked. */
export function queueGiftHoldReleases(tx: Tx, holdIds: unknown[]): number {
  const ids = [...new Set(holdIds.filter(isHoldId))]
  if (ids.length === 0) return 0
  for (const id of ids) {
    tx.prepare(
      `INSERT OR IGNORE INTO giftcard_hold_outbox (request_id, op, hold_id) VALUES (?, 'release', ?)`,
    ).run(`rel-${id}`.slice(0, 64), id)
    forgetAskedHold(tx, id)
  }
  return ids.length
}

type HoldTill = Pick<Till, 'db' | 'cloud' | 'clock' | 'log'>

/** A gift card that gets its money back pays for nothing any more, whoever gave it back. */
export function dropGiftPayments(tx: Tx, ids: unknown[]) {
  const returned = new Set(ids)
  const orders = tx
    .prepare<{ id: string; prepaid_lines: string }>(
      `SELECT id, prepaid_lines FROM orders
       WHERE status IN ('open', 'in-progress', 'ready') AND prepaid_lines IS NOT NULL`,
    )
    .all()
  for (const { id, prepaid_lines } of orders) {
    const lines = storedList<{ hold_id?: unknown; redeem_id?: unknown } | null>(prepaid_lines)
    const left = lines.filter((line) => !returned.has(line?.hold_id) && !returned.has(line?.redeem_id))
    if (left.length === lines.length) continue
    const text = left.length ? JSON.stringify(left) : null
    tx.prepare('UPDATE orders SET prepaid_lines = ? WHERE id = ?').run(text, id)
  }
}

export async function giftCardReleaseQueue(
  till: HoldTill,
  holdIds: unknown[],
): Promise<{ ok: boolean; queued: number }> {
  try {
    const queued = till.db.write((tx) => {
      dropGiftPayments(tx, holdIds)
      return queueGiftHoldReleases(tx, holdIds)
    })
    await hearSoon(till, flushGiftHoldOutbox(till))
    return { ok: true, queued }
  } catch (error) {
    till.log.error('[cloud] gift release queue failed:', error)
    return { ok: false, queued: 0 }
  }
}

interface QueuedHold {
  /** Tells the back office a repeated debit from a new one. */
  id: string
  op: 'commit' | 'release'
  hold_id: string
  code: string | null
  amount: number | null
}

/**
 * Sends what is queued, first what failed least. The goods are sold: a debit ends only when the back office took it or
 * can never take it. A till without a valid token, or a balance that another sale holds, is no such case.
 */
export async function flushGiftHoldOutbox(till: HoldTill): Promise<{ tried: number; ok: number }> {
  if (!till.cloud.token()) return { tried: 0, ok: 0 }
  return deliverEach(till, queuedHolds(till), async (row) => {
    const { id, op, hold_id, code, amount } = row
    const answer = await deliver(
      till,
      op === 'commit'
        ? { path: '/api/pos/gift-cards/redeem', body: { code, amount, request_id: id, hold_id } }
        : { path: '/api/pos/gift-cards/release', body: { hold_id } },
    )
    if (isOutOfReach(answer)) return answer
    const isRefused = isPermanentRejection(answer) && answer.status !== 409
    till.db.write((tx) => {
      if (answer.ok || isRefused) {
        tx.prepare('DELETE FROM giftcard_hold_outbox WHERE request_id = ?').run(id)
        return
      }
      tx.prepare(
        'UPDATE giftcard_hold_outbox SET attempts = attempts + 1, last_error = ? WHERE request_id = ?',
      ).run(`http_${answer.status}`, id)
    })
    if (isRefused) reportRefusal(till, row, answer.status, JSON.stringify(answer.json ?? ''))
    return answer
  })
}

const queuedHolds = ({ db }: HoldTill): QueuedHold[] =>
  db
    .prepare<QueuedHold>(
      `SELECT request_id AS id, op, hold_id, code, amount FROM giftcard_hold_outbox
       ORDER BY attempts, created_at, rowid`,
    )
    .all()

/** The sale is long over: the back office learns of a refused hold through the activity log. */
function reportRefusal(
  { db, log }: HoldTill,
  { op, hold_id, code, amount }: QueuedHold,
  status: number,
  text: string,
) {
  const body = text.slice(0, 200)
  log.warn(`[cloud] gift ${op} refusé (${status}) pour ${hold_id}: ${body}`)
  logActivity(
    { db, log },
    {
      action: `giftcard.${op}_refused`,
      entity: 'gift_card',
      entity_id: hold_id,
      details: { status, code, amount, body },
    },
  )
}

export const giftHoldQueue: Queue = {
  name: 'gift card holds',
  outbox: 'giftHolds',
  send: flushGiftHoldOutbox,
  waiting: countOf('giftcard_hold_outbox', 'TRUE', 'request_id'),
}
