import type { Db, Tx } from '@zoltpos/local-db/store'
import { numberOf } from '@zoltpos/pos-core/money'

// Sales and credit receipts share one sequence per calendar year. A number is only taken in the transaction that
// writes its receipt, so none is ever missing.

export function nextReceiptNumber(db: Db, year: number): { number: number; year: number } {
  const row = db.prepare<{ counter: number }>('SELECT counter FROM receipt_counters WHERE year = ?').get(year)
  return { number: Math.max(0, Math.floor(numberOf(row?.counter))) + 1, year }
}

export function takeReceiptNumber(tx: Tx, year: number): number {
  const { number } = nextReceiptNumber(tx, year)
  tx.prepare(
    `INSERT INTO receipt_counters (year, counter) VALUES (?, ?)
     ON CONFLICT(year) DO UPDATE SET counter = excluded.counter, updated_at = datetime('now')`,
  ).run(year, number)
  return number
}
