/*
 * Works out what has been paid on an order, in euros and by quantity of each line, from this
 * till's receipts and from what other tills reported. Quantities and charges are derived anew on
 * each call, while paid_amount is stored on the order by recomputePaidAmount, which has to run
 * after receipts change. splitState brings them together for splitting a bill and reads
 * paid_amount as it stands.
 */
import type { Db, Tx } from '@zoltpos/local-db/store'
import { storedList, storedRecord } from '@zoltpos/local-db/stored-json'
import {
  effectiveUnitPrice,
  type SplitLine,
  type SplittableLine,
  splitByAmount,
  splitRatioOf,
} from '@zoltpos/pos-core/bill-split'
import { numberOf, r2 } from '@zoltpos/pos-core/money'
import type { SplitState } from './answers'

/** Order-line id → quantity. */
export type LineQty = Record<string, number>

/**
 * A missing voided flag counts as not voided. The queries on this till's receipts share the
 * condition, so that amounts and quantities rest on the same ones.
 */
const VALID_SALE = 'COALESCE(voided, 0) = 0 AND refund_of IS NULL'

/** What this till's receipts of the order took in; voided ones and refunds don't count. */
export const ownPaidAmount = (db: Db, orderId: string): number =>
  numberOf(
    db
      .prepare<{ paid: number | null }>(
        `SELECT SUM(total) AS paid FROM receipts WHERE order_id = ? AND ${VALID_SALE}`,
      )
      .get(orderId)?.paid,
  )

export const hasValidReceipt = (db: Db, orderId: string): boolean =>
  db.prepare(`SELECT 1 FROM receipts WHERE order_id = ? AND ${VALID_SALE} LIMIT 1`).get(orderId) !== undefined

/**
 * Of receipts with the same created_at, the one with the higher rowid counts as the last.
 */
export const lastValidReceipt = (db: Db, orderId: string) =>
  db
    .prepare<{ id: string; created_at: string }>(
      `SELECT id, created_at FROM receipts WHERE order_id = ? AND ${VALID_SALE}
       ORDER BY created_at DESC, rowid DESC LIMIT 1`,
    )
    .get(orderId)

/** The only writer of `paid_amount` besides a reopening. */
export function recomputePaidAmount(tx: Tx, orderId: string) {
  const order = tx
    .prepare<{ peer: number | null }>('SELECT peer_paid_amount AS peer FROM orders WHERE id = ?')
    .get(orderId)
  if (!order) return
  // The sum is built anew instead of being added to, so a second run gives the same result: 12
  // here and 8 elsewhere make 20 both times.
  tx.prepare(`UPDATE orders SET paid_amount = ?, updated_at = datetime('now') WHERE id = ?`).run(
    r2(ownPaidAmount(tx, orderId) + numberOf(order.peer)),
    orderId,
  )
}

/** What was paid line by line on this till. */
export const localPaidQty = (db: Db, orderId: string): LineQty =>
  paidQtyOf(
    db
      .prepare<{ split_lines: string }>(
        `SELECT split_lines FROM receipts
         WHERE order_id = ? AND ${VALID_SALE} AND split_mode = 'items' AND split_lines IS NOT NULL`,
      )
      .all(orderId),
  )

/** Of receipts for chosen lines. */
export function paidQtyOf(receipts: readonly { split_lines: string | null }[]): LineQty {
  const paid = new Map<string, number>()
  for (const { split_lines } of receipts) {
    for (const line of storedList<{ order_item_id?: unknown; qty?: unknown } | null>(split_lines)) {
      const id = line?.order_item_id
      // Stored lists may hold null or entries without a line id; these belong to no line and are
      // skipped.
      if (typeof id !== 'string' || !id) continue
      // Several receipts may each hold a part of one line: 1 and 0.5 add up to 1.5.
      paid.set(id, (paid.get(id) ?? 0) + numberOf(line?.qty))
    }
  }
  return Object.fromEntries(paid)
}

/** What was paid line by line on other tills, as the order remembers it. */
export const storedPeerQty = (text: string | null | undefined) => (storedRecord(text) ?? {}) as LineQty

export function addQty(a: LineQty, b: LineQty): LineQty {
  // Works on a copy, because splitState uses the same record again after adding it. A key that
  // just one side has keeps its quantity.
  const sum = new Map(Object.entries(a))
  for (const [key, qty] of Object.entries(b)) sum.set(key, numberOf(sum.get(key)) + numberOf(qty))
  return Object.fromEntries(sum)
}

interface Charging extends SplittableLine {
  id: string
  created_at: string
}

export const chargedLines = (db: Db, orderId: string) =>
  db
    .prepare<Charging>(
      `SELECT id, product_name, qty, unit_price, vat_rate, discount_type, discount_value, created_at
       FROM order_items WHERE order_id = ?`,
    )
    .all(orderId)

interface Charge {
  total: number
  split_lines: string | null
  created_at: string
}

/** What a receipt has charged for each line, in euros. */
export function chargesOf({ total, split_lines, created_at }: Charge, lines: readonly Charging[]): LineQty {
  const own = storedList<SplitLine>(split_lines)
  // The whole bill was paid, and something was added to it since.
  const before = own.length ? [] : lines.filter((line) => line.created_at <= created_at)
  // A receipt with its own lines charges those: 2 at 3.5 make 7. One without them has its total
  // spread over the lines that existed by then; later ones stay out, or they would look partly
  // paid.
  const sold = own.length ? own : splitByAmount(before, total)
  return sold.reduce<LineQty>(
    (charges, { order_item_id: id, qty, unit_price }) =>
      id ? addQty(charges, { [id]: r2(numberOf(qty) * numberOf(unit_price)) }) : charges,
    {},
  )
}

/** What receipts have charged for each line, in euros. Older tills tell only what was paid by items. */
function chargedByLine(db: Db, orderId: string, total: number, peerQty: LineQty): LineQty {
  const lines = chargedLines(db, orderId)
  const ratio = splitRatioOf(lines, total)
  const elsewhere = db
    .prepare<{ charged: string; paid_qty: string }>(
      `SELECT charged, paid_qty FROM peer_receipts WHERE order_id = ? AND voided = 0 AND charged != '{}'`,
    )
    .all(orderId)
  // Quantities that these tills have also told in euros. They are subtracted below, so that
  // nothing is charged twice.
  const told = elsewhere.reduce<LineQty>((sum, part) => addQty(sum, storedPeerQty(part.paid_qty)), {})
  const receipts = db
    .prepare<Charge>(
      `SELECT total, split_lines, created_at FROM receipts WHERE order_id = ? AND ${VALID_SALE}`,
    )
    .all(orderId)
  const charges = [
    ...elsewhere.map(({ charged }) => storedPeerQty(charged)),
    ...receipts.map((receipt) => chargesOf(receipt, lines)),
  ].reduce(addQty, {})
  // Lines with nothing charged are left out, so a reader has to take a missing id as 0.
  return Object.fromEntries(
    lines
      .map((line): [string, number] => {
        // Say 3 were paid elsewhere, 2 of them told as 8 euros, and the effective price is 4: the
        // untold 1 × 4 + 8 makes 12.
        const untold = numberOf(peerQty[line.id]) - numberOf(told[line.id])
        return [line.id, r2(untold * effectiveUnitPrice(line, ratio) + numberOf(charges[line.id]))]
      })
      .filter(([, euros]) => euros),
  )
}

export function splitState(db: Db, orderId: string): SplitState {
  const order = db
    .prepare<{
      paid_amount: number | null
      people: number | null
      slices: number | null
      peer: string | null
      total: number
    }>(
      `SELECT total, paid_amount, split_people AS people, split_paid_slices AS slices, peer_paid_qty AS peer
       FROM orders WHERE id = ?`,
    )
    .get(orderId)
  if (!order) return { ok: false, reason: 'not_found' }
  const peerQty = storedPeerQty(order.peer)
  // paid_qty joins both sides: 1 paid here and 2 elsewhere give 3.
  return {
    ok: true,
    paid_amount: order.paid_amount ?? 0,
    split_people: order.people,
    split_paid_slices: order.slices ?? 0,
    paid_qty: addQty(localPaidQty(db, orderId), peerQty),
    charged: chargedByLine(db, orderId, order.total, peerQty),
  }
}
