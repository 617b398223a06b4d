import { insertRow } from '@zoltpos/local-db/insert'
import type { Db, Tx } from '@zoltpos/local-db/store'
import { fieldsOf, isRecord, numberOr, recordsOf, textOf } from '@zoltpos/pos-core/fields'
import { r2 } from '@zoltpos/pos-core/money'
import { addQty, chargedLines, chargesOf, type LineQty, paidQtyOf, storedPeerQty } from './paid'

/**
 * What was taken for an order, receipt by receipt: two tills may take their halves at the same moment, and sums alone
 * wouldn't tell one half from the other.
 */
export interface PaidPart {
  /** Of the receipt, which no other till has. */
  id: string
  total: number
  paid_qty: LineQty
  /** Order-line id → euros. */
  charged: LineQty
  voided: 0 | 1
}

interface StoredPart extends Omit<PaidPart, 'paid_qty' | 'charged'> {
  paid_qty: string
  charged: string
}

const partsElsewhere = (db: Db, orderId: string): PaidPart[] =>
  db
    .prepare<StoredPart>('SELECT id, total, paid_qty, charged, voided FROM peer_receipts WHERE order_id = ?')
    .all(orderId)
    .map((part) => ({
      ...part,
      paid_qty: storedPeerQty(part.paid_qty),
      charged: storedPeerQty(part.charged),
    }))

interface OwnReceipt {
  id: string
  total: number
  voided: 0 | 1
  split_mode: string | null
  split_lines: string | null
  created_at: string
}

/** On every till, as far as this one has heard. */
export function paidParts(db: Db, orderId: string): PaidPart[] {
  const own = db
    .prepare<OwnReceipt>(
      `SELECT id, total, COALESCE(voided, 0) AS voided, split_mode, split_lines, created_at FROM receipts
       WHERE order_id = ? AND refund_of IS NULL`,
    )
    .all(orderId)
  const lines = own.length ? chargedLines(db, orderId) : []
  return [
    ...own.map((receipt) => ({
      id: receipt.id,
      total: receipt.total,
      paid_qty: receipt.split_mode === 'items' ? paidQtyOf([receipt]) : {},
      charged: chargesOf(receipt, lines),
      voided: receipt.voided,
    })),
    ...partsElsewhere(db, orderId),
  ]
}

/** Notes what another till knows of the payments. Answers whether that was news. */
export function learnPaidParts(tx: Tx, orderId: string, told: readonly PaidPart[]): boolean {
  const known = new Map(paidParts(tx, orderId).map((part) => [part.id, part.voided]))
  const isOwn = tx.prepare('SELECT 1 FROM receipts WHERE id = ?')
  const news = told.filter(({ id, voided }) => (known.get(id) ?? -1) < voided && !isOwn.get(id))
  for (const part of news) {
    tx.prepare('DELETE FROM peer_receipts WHERE id = ?').run(part.id)
    insertRow<StoredPart & { order_id: string }>(tx, 'peer_receipts', {
      ...part,
      order_id: orderId,
      paid_qty: JSON.stringify(part.paid_qty),
      charged: JSON.stringify(part.charged),
    })
  }
  if (news.length) sumPaidElsewhere(tx, orderId)
  return news.length > 0
}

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

/** Null from an older till, which tells sums alone. */
export const paidPartsOf = (told: unknown): PaidPart[] | null =>
  recordsOf(told)?.map((part) => ({
    id: textOf(part.id),
    total: numberOr(part.total, 0),
    paid_qty: lineQtyOf(part.paid_qty),
    charged: lineQtyOf(part.charged),
    voided: part.voided ? 1 : 0,
  })) ?? null
