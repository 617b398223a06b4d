/*
 * Turns payment lines of unknown shape into typed ones: each is rebuilt field by field, then those
 * without a positive amount are dropped. If none remains, the lines are made from the older totals
 * instead, never from both.
 */
import { numberOf, r2 } from '@zoltpos/pos-core/money'
import {
  linesFromLegacyTotals,
  normalizeMedia,
  PAYMENT_MEDIA,
  type PaymentLine,
} from '@zoltpos/pos-core/payments'

interface SentLine {
  id?: unknown
  media?: unknown
  amount?: unknown
  is_change?: unknown
  automatic?: unknown
  label?: unknown
  qty?: unknown
}

/** The payment lines that count, whatever an older screen or another till called them. */
export function sanitizePaymentLines(
  lines: unknown,
  totals: Parameters<typeof linesFromLegacyTotals>[0] = {},
): PaymentLine[] {
  const sent: SentLine[] = Array.isArray(lines) ? lines : []
  // Filtered after rounding, so an amount that rounds to zero goes too.
  const clean = sent.map(cleanLine).filter((line) => line.amount > 0)
  return clean.length > 0 ? clean : linesFromLegacyTotals(totals)
}

function cleanLine(line: SentLine): PaymentLine {
  const media = normalizeMedia(line?.media)
  // Trimmed before it is cut, so leading blanks don't use up the 40 characters.
  const label = String(line?.label ?? '')
    .trim()
    .slice(0, 40)
  return {
    ...(typeof line?.id === 'string' && line.id ? { id: line.id } : {}),
    media,
    amount: r2(numberOf(line?.amount)),
    ...(line?.is_change ? { is_change: true } : {}),
    ...(line?.automatic === true ? { automatic: true } : {}),
    ...(label ? { label } : {}),
    ...(PAYMENT_MEDIA[media].needsQty
      ? { qty: Math.min(99, Math.max(1, Math.round(numberOf(line.qty)))) }
      : {}),
  }
}
