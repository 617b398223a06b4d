import type { Db } from '@zoltpos/local-db/store'
import { storedList } from '@zoltpos/local-db/stored-json'
import { r2 } from '@zoltpos/pos-core/money'
import {
  isCard,
  keptPayments,
  type Media,
  normalizeMedia,
  ownName,
  PAYMENT_MEDIA,
  type PaymentLine,
  sumChange,
} from '@zoltpos/pos-core/payments'
import type { RtPayment } from './client'

/** What the document calls a medium. */
const documentName = (media: Media) => PAYMENT_MEDIA[media].names[1].replace(/[()]/g, '').toUpperCase()

/** For a sale without payments: a credit covered it, or it cost nothing. */
export function onlyPayment(method: string | null | undefined, amount: number): RtPayment {
  const type = method || 'cash'
  return { type, amount, description: documentName(normalizeMedia(type)) }
}

/** The payments of an earlier sale, as its own document has them: a correction prints nothing. */
export const paymentsOfReceipt = (db: Db, receiptId: string): RtPayment[] =>
  rtPaymentsFromLines(
    beforeCorrections(db, receiptId) ??
      db
        .prepare<{
          media: string
          amount: number
          is_change: number
          label: string | null
          qty: number | null
        }>(
          'SELECT media, amount, is_change, label, qty FROM receipt_payments WHERE receipt_id = ? ORDER BY rowid',
        )
        .all(receiptId)
        .map((line) => ({ ...line, media: normalizeMedia(line.media), is_change: Boolean(line.is_change) })),
  )

function beforeCorrections(db: Db, receiptId: string): PaymentLine[] | null {
  const first = db
    .prepare<{ before_json: string }>(
      'SELECT before_json FROM receipt_payment_corrections WHERE receipt_id = ? ORDER BY rowid LIMIT 1',
    )
    .get(receiptId)
  return first ? storedList<PaymentLine>(first.before_json) : null
}

/** Money that goes back the way it came is called what it was called then. */
export function refundPayment(db: Db, receiptId: string, method: string, amount: number): RtPayment {
  const media = normalizeMedia(method)
  const isSame = ({ type }: RtPayment) => type === media || (isCard(type) && isCard(media))
  const paid = paymentsOfReceipt(db, receiptId).find(isSame)
  return { type: media, description: documentName(media), ...paid, amount }
}

/** The printer is told what the customer handed over, cash last, and computes the change by itself. */
export function rtPaymentsFromLines(lines: readonly PaymentLine[]): RtPayment[] {
  const change = sumChange(lines)
  return handedOver(keptPayments(lines), change).map(({ media, amount, label, qty }) => ({
    type: media,
    amount,
    description: ownName({ media, label }) ?? documentName(media),
    qty,
  }))
}

function handedOver(tendered: PaymentLine[], change: number): PaymentLine[] {
  if (change <= 0) return tendered
  const cash = tendered.filter(({ media }) => media === 'cash')
  const last = cash.pop() ?? { media: 'cash', amount: 0 }
  return [
    ...tendered.filter(({ media }) => media !== 'cash'),
    ...cash,
    { ...last, amount: r2(last.amount + change) },
  ]
}
