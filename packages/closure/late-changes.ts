import type { Db, Tx } from '@zoltpos/local-db/store'
import { storedList, storedRecord } from '@zoltpos/local-db/stored-json'
import { r2 } from '@zoltpos/pos-core/money'
import type { Media, PaymentLine } from '@zoltpos/pos-core/payments'
import { type Instant, localDayBounds, utcStamp } from '@zoltpos/pos-core/time'
import { negativeVat, type VatBreakdown } from '@zoltpos/pos-core/vat'
import { paymentsKept } from '@zoltpos/receipt/payments-kept'
import type { ReceiptRow } from '@zoltpos/receipt/receipt-row'
import { businessDay, dayBoundaryHour } from './business-day'

// A Z says how a receipt stood when its day ended, and never looks at it again. What becomes of it afterwards waits here, as a
// difference, for the next Z.

type Paid = Pick<PaymentLine, 'media' | 'amount'>

export interface LateChange {
  id: number
  receipt_id: string
  kind: 'void' | 'correction'
  total: number
  vat: VatBreakdown
  payments: Paid[]
}

const taken = (payments: readonly Paid[]): Paid[] =>
  payments.map(({ media, amount }) => ({ media, amount: -amount }))

/** `receipt` as it is now that it is voided. */
export const noteLateVoid = (tx: Tx, receipt: ReceiptRow, at: Instant) =>
  note(tx, receipt.id, at, {
    kind: 'void',
    total: -receipt.total,
    vat: negativeVat((storedRecord(receipt.vat_breakdown) ?? {}) as VatBreakdown),
    payments: taken(paymentsKept(tx, receipt)),
  })

export const noteLateCorrection = (
  tx: Tx,
  receiptId: string,
  { before, after }: { before: readonly Paid[]; after: readonly Paid[] },
  at: Instant,
) =>
  note(tx, receiptId, at, {
    kind: 'correction',
    total: 0,
    vat: {},
    payments: [...taken(before), ...after.map(({ media, amount }) => ({ media, amount }))],
  })

/** While its day lasts, a receipt without a Z just changes; of one that is voided there is nothing left to correct. */
function note(
  tx: Tx,
  receiptId: string,
  at: Instant,
  { kind, total, vat, payments }: Omit<LateChange, 'id' | 'receipt_id'>,
) {
  const hour = dayBoundaryHour(tx)
  tx.prepare(
    `INSERT INTO late_changes (receipt_id, kind, total, vat, payments, changed_at)
     SELECT id, ?, ?, ?, ?, ? FROM receipts
     WHERE id = ? AND (closed_z_at IS NOT NULL OR datetime(created_at) < ?) AND training = 0 AND voided = ?`,
  ).run(
    ...[kind, total, JSON.stringify(vat), JSON.stringify(payments), utcStamp(at)],
    ...[receiptId, localDayBounds(businessDay(at, hour), hour).from, kind === 'void' ? 1 : 0],
  )
}

/** Those that no Z has named; `later` is what happened from `end` until `now`. */
export const openLateChanges = (db: Db, end: string, now: string, since: string) =>
  db
    .prepare<Omit<LateChange, 'vat' | 'payments'> & { vat: string; payments: string; later: 0 | 1 }>(
      `SELECT id, receipt_id, kind, total, vat, payments, changed_at BETWEEN ? AND ? AS later FROM late_changes
       WHERE closed_z_id IS NULL AND changed_at >= ? ORDER BY id`,
    )
    .all(end, now, since)
    .map((row) => ({
      ...row,
      vat: (storedRecord(row.vat) ?? {}) as VatBreakdown,
      payments: storedList<Paid>(row.payments),
    }))

/** How receipts stood before these changes: which were valid, and what takes their corrections back. */
export function beforeChanges(changes: readonly LateChange[]) {
  const corrections = changes.filter(({ kind }) => kind === 'correction')
  return {
    valid: changes.filter(({ kind }) => kind === 'void').map(({ receipt_id }) => receipt_id),
    corrections: corrections.map((change) => ({ ...change, payments: taken(change.payments) })),
  }
}

/** Of what a Z has looked at, only the next day's is left for the next one. */
export const endLateChanges = (tx: Tx, zId: string, later: readonly LateChange[]) =>
  void tx
    .prepare(
      `UPDATE late_changes SET closed_z_id = ?
       WHERE closed_z_id IS NULL AND id NOT IN (SELECT value FROM json_each(?))`,
    )
    .run(zId, JSON.stringify(later.map(({ id }) => id)))

/** Amounts are differences: what was taken back is negative. */
export interface LateSums {
  count: number
  total: number
  vat: VatBreakdown
  media: Partial<Record<Media, number>>
}

export function sumLateChanges(changes: readonly LateChange[]): LateSums {
  const sums: LateSums = { count: changes.length, total: 0, vat: {}, media: {} }
  for (const { total, vat, payments } of changes) {
    sums.total = r2(sums.total + total)
    for (const [rate, tax] of Object.entries(vat)) {
      const { base, vat: part } = sums.vat[rate] ?? { base: 0, vat: 0 }
      sums.vat[rate] = { base: r2(base + tax.base), vat: r2(part + tax.vat) }
    }
    for (const { media, amount } of payments) sums.media[media] = r2((sums.media[media] ?? 0) + amount)
  }
  return sums
}
