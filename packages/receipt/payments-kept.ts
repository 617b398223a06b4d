import type { Db } from '@zoltpos/local-db/store'
import { keptPayments, linesFromLegacyTotals, type Media, normalizeMedia } from '@zoltpos/pos-core/payments'
import type { ReceiptRow } from './receipt-row'

interface KeptPayment {
  media: Media
  label: string | null
  amount: number
}

/** What a receipt was paid with, without the change; in the books of 1.1, some receipts have only their sums. */
export function paymentsKept(db: Db, receipt: ReceiptRow): KeptPayment[] {
  const stored = db
    .prepare<{ media: string; label: string | null; amount: number; is_change: number }>(
      'SELECT media, label, amount, is_change FROM receipt_payments WHERE receipt_id = ? ORDER BY rowid',
    )
    .all(receipt.id)
  const lines = stored.length ? stored : linesFromLegacyTotals(receipt)
  return keptPayments<(typeof lines)[number]>(lines).map(({ media, label = null, amount }) => ({
    media: normalizeMedia(media),
    label,
    amount,
  }))
}
