import { chosenQty, settledOf } from '@zoltpos/bill/settled'
import type { Db, Tx } from '@zoltpos/local-db/store'
import { storedJson, storedList, storedRecord } from '@zoltpos/local-db/stored-json'
import { numberOf, r2 } from '@zoltpos/pos-core/money'
import { addSettled, NOTHING_SETTLED, type Settled, settledFrom, shareOf } from '@zoltpos/pos-core/settled'
import type { SplitState } from '../bill/answers'

/** Order-line id → quantity. */
export type LineQty = Record<string, number>

/** One that went back to its guest while the order was open counts for nothing any more. */
const VALID_SALE = `COALESCE(voided, 0) = 0 AND refund_of IS NULL AND (total = 0 OR 0.005 < total + COALESCE((
  SELECT SUM(back.total) FROM receipts back
  WHERE back.refund_of = receipts.id AND back.settled IS NOT NULL AND COALESCE(back.voided, 0) = 0), 0))`

/** What this till's receipts of the order took in, less what went back while it was open. `but`: without those. */
export const ownPaidAmount = (db: Db, orderId: string, but: readonly string[] = []): number =>
  numberOf(
    db
      .prepare<{ paid: number | null }>(
        `SELECT SUM(total) AS paid FROM receipts
         WHERE order_id = ? AND COALESCE(voided, 0) = 0 AND (refund_of IS NULL OR settled IS NOT NULL)
           AND id NOT IN (SELECT value FROM json_each(?))`,
      )
      .get(orderId, JSON.stringify(but))?.paid,
  )

export const hasValidReceipt = (db: Db, orderId: string): boolean =>
  db.prepare(`SELECT 1 FROM receipts WHERE order_id = ? AND ${VALID_SALE} LIMIT 1`).get(orderId) !== undefined

/** Of the row of `orders` in which it stands. */
export const FIRST_RECEIPT = `(SELECT MIN(id) FROM receipts WHERE order_id = orders.id AND ${VALID_SALE})`

export const firstReceipt = (db: Db, orderId: string): string | null =>
  db.prepare<{ id: string | null }>(`SELECT ${FIRST_RECEIPT} AS id FROM orders WHERE id = ?`).get(orderId)
    ?.id ?? null

export const lastValidReceipt = (db: Db, orderId: string): string | undefined =>
  db
    .prepare<{ id: string }>(
      `SELECT id FROM receipts WHERE order_id = ? AND ${VALID_SALE} ORDER BY rowid DESC LIMIT 1`,
    )
    .get(orderId)?.id

/** What was taken for an order by one receipt; by one that gives money back, it is negative. */
export interface PaidPart {
  /** Of the receipt, which no other till has. */
  id: string
  total: number
  paid_qty: LineQty
  /** Null of a till of 1.1, and of receipts that one wrote. */
  settled: Settled | null
  voided: 0 | 1
  /** Of a share of the bill: between how many it was shared. Until 1.3: tills of 1.2.0 don't say, nor what follows. */
  split_people?: number | null
  /** The sale that it gives back. */
  refund_of?: string | null
  /** Whose visit was counted with it. */
  visitor?: string | null
}

interface OwnReceipt extends Omit<PaidPart, 'paid_qty' | 'settled'> {
  split_mode: string | null
  split_lines: string | null
  settled: string | null
}

const ownParts = (db: Db, orderId: string): (PaidPart & { is_share: boolean })[] =>
  db
    .prepare<OwnReceipt>(
      // What goes back is a share, or dishes, as it was when it was paid.
      `SELECT r.id, r.total, COALESCE(r.voided, 0) AS voided, sale.split_mode, r.split_lines, r.settled,
         r.split_people, r.refund_of, CASE WHEN r.loyalty_visit = 1 THEN r.loyalty_customer_id END AS visitor
       FROM receipts r JOIN receipts sale ON sale.id = COALESCE(r.refund_of, r.id)
       WHERE r.order_id = ? AND (r.refund_of IS NULL OR r.settled IS NOT NULL)`,
    )
    .all(orderId)
    .map(({ split_mode, split_lines, settled, ...part }) => ({
      ...part,
      paid_qty: split_mode === 'items' ? chosenQty(storedList(split_lines)) : {},
      is_share: split_mode === 'equal',
      settled: settledFrom(storedJson(settled)),
    }))

export const partsElsewhere = (db: Db, orderId: string): PaidPart[] =>
  db
    .prepare<Omit<PaidPart, 'paid_qty' | 'settled'> & { paid_qty: string; settled: string | null }>(
      `SELECT id, total, paid_qty, settled, voided, split_people, refund_of, visitor FROM peer_receipts
       WHERE order_id = ?`,
    )
    .all(orderId)
    .map(({ paid_qty, settled, ...part }) => {
      const qty = storedPeerQty(paid_qty)
      // A till of 1.1 told only of chosen dishes.
      const known = settledFrom(storedJson(settled)) ?? (Object.keys(qty).length ? { qty } : null)
      return { ...part, paid_qty: qty, settled: known }
    })

/** How many guests have paid their share, and didn't get it back. */
function sharesIn(parts: PaidPart[]): number {
  const valid = parts.filter(({ voided }) => !voided)
  const kept = (sale: PaidPart) =>
    valid.reduce((sum, { refund_of, total }) => sum + (refund_of === sale.id ? total : 0), sale.total)
  return valid.filter((part) => part.split_people && (part.total === 0 || kept(part) > 0.005)).length
}

export const sharesElsewhere = (db: Db, orderId: string) => sharesIn(partsElsewhere(db, orderId))

/** On every till, as far as this one has heard. */
export const paidParts = (db: Db, orderId: string): PaidPart[] => [
  ...ownParts(db, orderId).map(({ is_share, ...part }) => part),
  ...partsElsewhere(db, orderId),
]

/** Money for it went back after it had ended. */
export const hasLateRefund = (db: Db, orderId: string): boolean =>
  db
    .prepare(
      'SELECT 1 FROM receipts WHERE order_id = ? AND refund_of IS NOT NULL AND settled IS NULL AND voided = 0',
    )
    .get(orderId) !== undefined

/** The order goes on: what went back since it had ended is owed again here, too. */
export function countLateRefunds(tx: Tx, orderId: string) {
  const late = tx
    .prepare<{ id: string; share: number; settled: string | null }>(
      `SELECT back.id, back.total / sale.total AS share, sale.settled FROM receipts back
       JOIN receipts sale ON sale.id = back.refund_of
       WHERE back.order_id = ? AND back.settled IS NULL AND back.voided = 0 AND sale.total > 0`,
    )
    .all(orderId)
  for (const { id, share, settled } of late) {
    const back = shareOf(settledFrom(storedJson(settled)) ?? NOTHING_SETTLED, share)
    tx.prepare('UPDATE receipts SET settled = ? WHERE id = ?').run(JSON.stringify(back), id)
  }
}

/** The only writer of what was paid and settled, and by how many guests. What went back to one is owed again. */
export function recomputePaidAmount(tx: Tx, orderId: string) {
  const order = tx
    .prepare<{ total: number; peer: number | null }>(
      'SELECT total, peer_paid_amount AS peer FROM orders WHERE id = ?',
    )
    .get(orderId)
  if (!order) return
  const paid_amount = r2(ownPaidAmount(tx, orderId) + numberOf(order.peer))
  const receipts = paidParts(tx, orderId)
  const parts = receipts.filter(({ voided, settled }) => !voided && settled)
  const untold = r2(paid_amount - parts.reduce((sum, { total }) => sum + total, 0))
  const all = parts.map(({ settled }) => settled!)
  if (untold)
    all.push(settledOf({ settled: null, paid_amount: untold, total: order.total }, linesOf(tx, orderId)))
  tx.prepare(
    `UPDATE orders SET paid_amount = ?, settled = ?, split_paid_slices = ?, updated_at = datetime('now') WHERE id = ?`,
  ).run(paid_amount, all.length ? JSON.stringify(all.reduce(addSettled)) : null, sharesIn(receipts), orderId)
}

const linesOf = (db: Db, orderId: string) =>
  db.prepare<{ id: string; qty: number }>('SELECT id, qty FROM order_items WHERE order_id = ?').all(orderId)

/** What was paid line by line on this till. */
export const localPaidQty = (db: Db, orderId: string): LineQty =>
  ownParts(db, orderId).reduce<LineQty>((sum, part) => (part.voided ? sum : addQty(sum, part.paid_qty)), {})

/** Order line id → quantity that was paid whole: not as a share of the bill. */
export const unitsPaid = (db: Db, orderId: string): LineQty =>
  [
    ...ownParts(db, orderId).flatMap(({ voided, is_share, settled }) =>
      voided || is_share ? [] : [settled?.qty ?? {}],
    ),
    ...partsElsewhere(db, orderId).flatMap(({ voided, paid_qty }) => (voided ? [] : [paid_qty])),
  ].reduce<LineQty>(addQty, {})

/** What was paid line by line on other tills, as the order remembers it. */
export const storedPeerQty = (text: string | null | undefined) => (storedRecord(text) ?? {}) as LineQty

export function addQty(a: LineQty, b: LineQty): LineQty {
  const sum = new Map(Object.entries(a))
  for (const [key, qty] of Object.entries(b)) sum.set(key, numberOf(sum.get(key)) + numberOf(qty))
  return Object.fromEntries(sum)
}

export function splitState(db: Db, orderId: string): SplitState {
  const order = db
    .prepare<{
      paid_amount: number | null
      people: number | null
      slices: number | null
      peer: string | null
    }>(
      `SELECT paid_amount, split_people AS people, split_paid_slices AS slices, peer_paid_qty AS peer
       FROM orders WHERE id = ?`,
    )
    .get(orderId)
  if (!order) return { ok: false, reason: 'not_found' }
  return {
    ok: true,
    paid_amount: order.paid_amount ?? 0,
    split_people: order.people,
    split_paid_slices: order.slices ?? 0,
    paid_qty: addQty(localPaidQty(db, orderId), storedPeerQty(order.peer)),
  }
}
