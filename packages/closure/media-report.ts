/*
 * Breaks a set of receipts down by payment medium for a closure. Stored payment lines, receipts
 * that have nothing but the old total columns, and late changes all pass through `add`, which
 * gathers unrounded sums per medium in one map. That map then becomes rounded rows, and the rows
 * become the total.
 */
import type { Db } from '@zoltpos/local-db/store'
import { r2 } from '@zoltpos/pos-core/money'
import { linesFromLegacyTotals, type Media, normalizeMedia, PAYMENT_MEDIA } from '@zoltpos/pos-core/payments'
import type { LateChange } from './late-changes'

interface MediaReport {
  rows: MediaRow[]
  total: Omit<MediaRow, 'media'>
}

export interface MediaRow {
  media: Media
  sales: number
  /** What came in and stayed. */
  funds: number
  /** Handed back to customers. */
  change: number
  /** Number of payments. */
  qty: number
}

/** How these receipts were paid; `late` has others whose payments went back, `changed` what else moved between media. */
export function paymentMediaReport(
  db: Db,
  receiptIds: readonly string[],
  late: readonly LateChange[] = [],
  changed: LateChange['payments'] = [],
): MediaReport {
  // The list travels as a single JSON parameter that `json_each` unfolds; an empty one matches no
  // receipt.
  const ids = JSON.stringify(receiptIds)
  const sums = new Map<Media, { sales: number; change: number; qty: number }>()
  const add = (name: string, amount: number, count: number, isChange: boolean) => {
    const media = normalizeMedia(name)
    const sum = sums.get(media) ?? { sales: 0, change: 0, qty: 0 }
    // Change is kept beside the sales, neither subtracted from them nor counted as a payment.
    if (isChange) sum.change += amount
    else {
      sum.sales += amount
      sum.qty += count
    }
    sums.set(media, sum)
  }

  const paid = db
    .prepare<{ media: string; is_change: number; amount: number; count: number }>(
      `SELECT p.media, p.is_change, TOTAL(p.amount) AS amount, COUNT(*) AS count
       FROM receipts r JOIN receipt_payments p ON p.receipt_id = r.id
       WHERE r.id IN (SELECT value FROM json_each(?)) AND r.voided = 0 AND r.training = 0
       GROUP BY p.media, p.is_change`,
    )
    .all(ids)
  for (const { media, amount, count, is_change } of paid) add(media, amount, count, is_change === 1)

  // NOT EXISTS keeps these apart from the query above, so no receipt counts twice.
  const withoutLines = db
    .prepare<{ amount_cash: number; amount_card: number; amount_change: number }>(
      `SELECT amount_cash, amount_card, amount_change FROM receipts r
       WHERE id IN (SELECT value FROM json_each(?)) AND voided = 0 AND training = 0
         AND NOT EXISTS (SELECT 1 FROM receipt_payments WHERE receipt_id = r.id)`,
    )
    .all(ids)
  for (const line of withoutLines.flatMap(linesFromLegacyTotals)) {
    add(line.media, line.amount, 1, line.is_change === true)
  }

  // Amounts are added with the sign they carry, so -10 takes 10 off the sales, and each line takes
  // one payment off `qty`. In `changed`, money moves but the number of payments stays.
  for (const { media, amount } of late.flatMap(({ payments }) => payments)) add(media, amount, -1, false)
  for (const { media, amount } of changed) add(media, amount, 0, false)

  const rows = (Object.keys(PAYMENT_MEDIA) as Media[]).flatMap((media): MediaRow[] => {
    const sum = sums.get(media)
    if (!sum) return []
    const sales = r2(sum.sales)
    return [{ media, sales, funds: sales, change: r2(sum.change), qty: sum.qty }]
  })
  const total = { sales: 0, funds: 0, change: 0, qty: 0 }
  // Adding the rounded rows makes the total agree with what they show.
  for (const row of rows) {
    total.sales = r2(total.sales + row.sales)
    total.funds = r2(total.funds + row.funds)
    total.change = r2(total.change + row.change)
    total.qty += row.qty
  }
  return { rows, total }
}
