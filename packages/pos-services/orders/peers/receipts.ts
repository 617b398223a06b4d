import { insertRow } from '@zoltpos/local-db/insert'
import type { Db, Tx } from '@zoltpos/local-db/store'
import { fieldsOf, isRecord, numberOr, recordsOf, textOf } from '@zoltpos/pos-core/fields'
import { r2 } from '@zoltpos/pos-core/money'
import { settledFrom } from '@zoltpos/pos-core/settled'
import { addQty, type LineQty, type PaidPart, paidParts, partsElsewhere } from '../money/paid-by-receipts'

// Tills tell each other what was taken receipt by receipt: two of them may take their halves at the same moment, and sums
// alone wouldn't tell one half from the other.

/** Learns what another till knows of the payments. Answers whether that was news. */
export function learnPaidParts(tx: Tx, orderId: string, told: readonly PaidPart[]): boolean {
  const news = notePaidParts(tx, orderId, told)
  if (!news.length) return false
  sumPaidElsewhere(tx, orderId)
  const people = news.findLast(({ split_people }) => split_people)?.split_people
  if (people) tx.prepare('UPDATE orders SET split_people = ? WHERE id = ?').run(people, orderId)
  return true
}

function notePaidParts(tx: Tx, orderId: string, told: readonly PaidPart[]): PaidPart[] {
  const known = new Map(paidParts(tx, orderId).map((part) => [part.id, part]))
  const isOwn = tx.prepare('SELECT 1 FROM receipts WHERE id = ?')
  const news = told
    .filter((part) => isNews(part, known.get(part.id)) && !isOwn.get(part.id))
    // Several tills may tell of one.
    .sort((a, b) => a.voided - b.voided)
  for (const part of news) {
    tx.prepare('DELETE FROM peer_receipts WHERE id = ?').run(part.id)
    insertRow(tx, 'peer_receipts', {
      ...part,
      order_id: orderId,
      paid_qty: JSON.stringify(part.paid_qty),
      settled: part.settled && JSON.stringify(part.settled),
      split_people: part.split_people ?? known.get(part.id)?.split_people,
      refund_of: part.refund_of ?? known.get(part.id)?.refund_of,
      visitor: part.visitor ?? known.get(part.id)?.visitor,
    })
  }
  return news
}

/** Until 1.3: a till of 1.2.0 that repeats what another one told leaves out how many shared the bill. */
const isNews = (told: PaidPart, known: PaidPart | undefined): boolean =>
  !known ||
  told.voided > known.voided ||
  (told.voided === known.voided && Boolean(told.split_people) && !known.split_people)

/** Whether the other till hasn't heard of a payment yet, or of one that was voided. */
export const knowsMorePaid = (db: Db, orderId: string, told: readonly PaidPart[]): boolean =>
  paidParts(db, orderId).some(
    ({ id, voided }) => !told.some((part) => part.id === id && part.voided >= voided),
  )

export function sumPaidElsewhere(tx: Tx, orderId: string) {
  const valid = partsElsewhere(tx, orderId).filter(({ voided }) => !voided)
  const amount = r2(valid.reduce((sum, { total }) => sum + total, 0))
  const qty = valid.reduce<LineQty>((sum, part) => addQty(sum, part.paid_qty), {})
  tx.prepare('UPDATE orders SET peer_paid_amount = ?, peer_paid_qty = ? WHERE id = ?').run(
    amount,
    valid.length ? JSON.stringify(qty) : null,
    orderId,
  )
}

const lineQtyOf = (told: unknown) => (isRecord(told) ? fieldsOf(told) : {}) as LineQty

/** Until 1.3: null from a till of 1.1, which tells sums alone. */
export const paidPartsOf = (told: unknown): PaidPart[] | null =>
  recordsOf(told)?.map((part) => ({
    id: textOf(part.id),
    total: numberOr(part.total, 0),
    paid_qty: lineQtyOf(part.paid_qty),
    settled: settledFrom(part.settled),
    voided: part.voided ? 1 : 0,
    split_people: numberOr(part.split_people, null),
    refund_of: textOf(part.refund_of) || null,
    visitor: textOf(part.visitor) || null,
  })) ?? null
