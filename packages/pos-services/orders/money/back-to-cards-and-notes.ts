import { randomUUID } from 'node:crypto'
import { queueGiftHoldCommits } from '@zoltpos/cloud-sync/tenders/gift-holds'
import type { Db, Tx } from '@zoltpos/local-db/store'
import { r2 } from '@zoltpos/pos-core/money'
import { type PaymentLine, sumPayments } from '@zoltpos/pos-core/payments'
import { receiptById } from '@zoltpos/receipt/receipt-row'
import {
  addDebits,
  debitsOfNote,
  lowerCreditNote,
  lowerDebit,
  type NoteLine,
  notesPaid,
  takenBy,
  writeTaken,
} from './back-when-voided'
import { redeemAgain } from './points-and-coupons'

// Goods come back that a credit note or a gift card has paid. Who voids that refund takes the money from them again.

/** As the refund keeps it. */
type Credited = Pick<PaymentLine, 'media' | 'label' | 'amount'>

export const paidByNote = (db: Db, line: NoteLine): number => sumPayments(debitsOfNote(db, line))

export function creditNote(tx: Tx, line: NoteLine, euros: number): Credited[] {
  const code = debitsOfNote(tx, line)[0]?.code
  return code ? [{ media: 'avoir', label: code, amount: lowerCreditNote(tx, line, euros) }] : []
}

const codeOf = ({ code, label }: PaymentLine) => code || label || ''

const isByGiftCard = (line: PaymentLine) => Boolean(line.redeem_id && codeOf(line))

export const paidByGiftCards = (db: Db, receiptId: string): number =>
  sumPayments(takenBy(db, receiptId).payments.filter(isByGiftCard))

export function creditGiftCards(tx: Tx, receiptId: string, euros: number): Credited[] {
  const credited: Credited[] = []
  let missing = euros
  const payments = takenBy(tx, receiptId).payments.flatMap((line): PaymentLine[] => {
    const less = isByGiftCard(line) ? Math.min(missing, line.amount) : 0
    if (!(less > 0)) return [line]
    missing = r2(missing - less)
    credited.push({ media: 'gift_card', label: codeOf(line), amount: less })
    const redeem_id = payLessByCard(tx, receiptId, line, less)
    const amount = r2(line.amount - less)
    return redeem_id && amount > 0 ? [{ ...line, redeem_id, amount }] : []
  })
  if (credited.length) writeTaken(tx, receiptId, payments)
  return credited
}

/** Guests who shared a bill may have one debit together: the others' part is taken anew, too. Answers the new debit. */
function payLessByCard(tx: Tx, receiptId: string, line: PaymentLine, euros: number): string | undefined {
  const { order_id } = receiptById(tx, receiptId)!
  const id = line.redeem_id!
  const { others } = tx
    .prepare<{ others: number }>(
      `SELECT TOTAL(line.value ->> 'amount') AS others FROM (
         SELECT t.payments FROM receipt_taken t JOIN receipts r ON r.id = t.receipt_id
         WHERE t.order_id = ? AND r.id <> ? AND r.voided = 0
         UNION ALL SELECT prepaid_lines FROM orders WHERE id = ?
       ) AS taken, json_each(taken.payments) AS line WHERE line.value ->> 'redeem_id' = ?`,
    )
    .get(order_id, receiptId, order_id, id)!
  const left = lowerDebit(tx, { id, code: codeOf(line), amount: r2(line.amount + others) }, euros)
  if (!left || !others) return left?.id
  const ids = [id, left.id, order_id]
  tx.prepare('UPDATE receipt_taken SET payments = replace(payments, ?, ?) WHERE order_id = ?').run(...ids)
  tx.prepare('UPDATE orders SET prepaid_lines = replace(prepaid_lines, ?, ?) WHERE id = ?').run(...ids)
  return left.id
}

/** A refund was a mistake. */
export function takeCreditedAgain(tx: Tx, orderId: string, saleId: string, refundId: string) {
  const { payments, points } = takenBy(tx, refundId)
  redeemAgain(tx, orderId, points)
  for (const { media, label, amount } of payments) {
    const hold = { hold_id: randomUUID(), code: label ?? '', amount }
    const notes = notesPaid([hold], queueGiftHoldCommits(tx, [hold]))
    if (media === 'avoir') addDebits(tx, saleId, notes)
    else {
      const again = notes.map(({ id: redeem_id }) => ({ id: randomUUID(), media, label, amount, redeem_id }))
      writeTaken(tx, saleId, [...takenBy(tx, saleId).payments, ...again])
    }
  }
}
