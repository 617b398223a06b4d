import type { Db, Tx } from '@zoltpos/local-db/store'
import { endOfCode } from '@zoltpos/pos-core/cart-lines'
import type { LineFields } from '@zoltpos/pos-core/line-fields'
import { r2 } from '@zoltpos/pos-core/money'
import type { Till } from '@zoltpos/till/till'
import { hearSoon } from '../line/delivery'
import {
  cleanHolds,
  flushGiftHoldOutbox,
  type GiftHold,
  holdIdsOf,
  isLineOfNote,
  orderGiftHolds,
  queueCreditNoteCommits,
  queueGiftHoldReleases,
  setOrderGiftHolds,
  takeOrderGiftHolds,
} from './gift-holds'
import { flushGiftCardRefunds, queueRefunds } from './gift-refunds'

// A credit note may pay for guests who share their bill, each at another till. What it pays for one of them belongs to his
// receipt, and can go back from there. The first receipt debits all of it; what is for the next ones waits on the order,
// under the hold's name with a number. Of two tills the one with the higher number knows more.

const PART = /-p(\d+)$/

const numberIn = ({ hold_id }: GiftHold) => Number(PART.exec(hold_id)?.[1] ?? 0)
const nameOf = ({ hold_id }: GiftHold) => hold_id.replace(PART, '')
const isDebited = (hold: GiftHold) => numberIn(hold) > 0

const numbered = (hold: GiftHold, number: number, amount: number): GiftHold => ({
  ...hold,
  hold_id: `${nameOf(hold)}-p${number}`,
  amount: r2(amount),
})

/** The debit may still be on its way there, from another till too: it goes first. */
const takeBack = (tx: Tx, hold: GiftHold) => queueRefunds(tx, queueCreditNoteCommits(tx, [hold]).values())

/** They pay for nothing any more. Answers how many. */
export function releaseHolds(tx: Tx, holds: readonly GiftHold[]): number {
  const debited = holds.filter(isDebited)
  for (const hold of debited) takeBack(tx, hold)
  return debited.length + queueGiftHoldReleases(tx, holdIdsOf(holds.filter((hold) => !isDebited(hold))))
}

export async function releaseOrderGiftHolds(
  till: Pick<Till, 'db' | 'cloud' | 'clock' | 'log'>,
  orderId: string,
): Promise<{ ok: boolean; released: number }> {
  const released = till.db.write((tx) => releaseHolds(tx, takeOrderGiftHolds(tx, orderId)))
  if (released)
    await hearSoon(
      till,
      flushGiftHoldOutbox(till).then(() => flushGiftCardRefunds(till)),
    )
  return { ok: true, released }
}

/** Of a hold, a receipt takes this much. Answers its part, and what waits for the next one. */
export function shareHold(tx: Tx, hold: GiftHold, euros: number): { part?: GiftHold; rest?: GiftHold } {
  if (!(euros > 0)) return { rest: hold }
  if (euros >= hold.amount) return { part: hold }
  const last = numberIn(hold)
  if (last) takeBack(tx, hold)
  const part = last ? numbered(hold, last + 1, euros) : { ...hold, amount: euros }
  const rest = numbered(hold, last + 2, hold.amount - euros)
  queueCreditNoteCommits(tx, [part, rest])
  return { part, rest }
}

/**
 * The credit note of a line pays less for its order than it was to, or nothing. It may have been scanned more than once.
 * Answers how much less.
 */
export function lowerGiftHold(
  tx: Tx,
  line: Pick<LineFields, 'credit_note'> & { order_id: string },
  euros: number,
): number {
  let missing = euros
  const holds = orderGiftHolds(tx, line.order_id).flatMap((hold) => {
    const less = isLineOfNote(line, hold) ? Math.min(missing, hold.amount) : 0
    if (!(less > 0)) return [hold]
    missing = r2(missing - less)
    const amount = r2(hold.amount - less)
    const left = isDebited(hold) ? numbered(hold, numberIn(hold) + 1, amount) : { ...hold, amount }
    if (!amount || isDebited(hold)) releaseHolds(tx, [hold])
    if (amount && isDebited(left)) queueCreditNoteCommits(tx, [left])
    return amount ? [left] : []
  })
  if (missing < euros) setOrderGiftHolds(tx, line.order_id, holds)
  return r2(euros - missing)
}

/** Another till has taken a credit note into its copy of the order, or off it. It counts while the bill has its line. */
export function learnGiftHolds(
  tx: Tx,
  orderId: string,
  told: unknown,
  gone: readonly Pick<LineFields, 'credit_note'>[] = [],
) {
  const before = orderGiftHolds(tx, orderId)
  const known = before.filter((hold) => !gone.some((line) => isLineOfNote(line, hold)))
  const heard = cleanHolds(told)
  const both = [...heard, ...known.filter((own) => !heard.some((hold) => nameOf(hold) === nameOf(own)))]
  const isNews = (hold: GiftHold) => {
    const own = known.find((each) => nameOf(each) === nameOf(hold))
    const later = own ? numberIn(hold) - numberIn(own) : 1
    if (later < 0 || (later === 0 && own!.amount === hold.amount)) return false
    const open = openOnBill(tx, orderId, hold, both)
    return open !== null && (isDebited(hold) || (own ? open === 0 : open >= 0))
  }
  const news = heard.filter(isNews)
  if (!news.length && known.length === before.length) return
  const others = known.filter((own) => !news.some((hold) => nameOf(hold) === nameOf(own)))
  setOrderGiftHolds(tx, orderId, [...others, ...news])
}

/**
 * What the lines of a credit note pay beyond all that is reserved on it: it may have been scanned again for the next dishes.
 * Null without a line.
 */
function openOnBill(db: Db, orderId: string, { code }: GiftHold, holds: readonly GiftHold[]): number | null {
  const { euros } = db
    .prepare<{ euros: number | null }>(
      'SELECT -SUM(unit_price) AS euros FROM order_items WHERE order_id = ? AND credit_note = ? AND unit_price < 0',
    )
    .get(orderId, endOfCode(code))!
  const reserved = holds.reduce((sum, hold) => (hold.code === code ? sum + hold.amount : sum), 0)
  return euros === null ? null : r2(euros - reserved)
}

/** The order was paid with them at another till, whose receipt has them. */
export function leaveToOthers(tx: Tx, orderId: string) {
  const holds = orderGiftHolds(tx, orderId)
  if (holds.some(isDebited))
    setOrderGiftHolds(
      tx,
      orderId,
      holds.filter((hold) => !isDebited(hold)),
    )
}
