/*
 * Lowers what credit notes and gift cards paid on a sale, and reports it as lines for the refund.
 * Credit notes are found among the debits of the order's receipts, gift cards among the payments
 * kept for one receipt. The lines carry the card's code as their label, and from that label a
 * voided refund debits the same amounts anew and books them on the sale.
 */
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
  lowerGiftDebits,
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
  // Read before lowering: a debit that is used up leaves the receipt, and its code with it.
  const code = debitsOfNote(tx, line)[0]?.code
  return code ? [{ media: 'avoir', label: code, amount: lowerCreditNote(tx, line, euros) }] : []
}

const codeOf = ({ code, label }: PaymentLine) => code || label || ''

const isByGiftCard = (line: PaymentLine) => Boolean(line.redeem_id && codeOf(line))

export const paidByGiftCards = (db: Db, receiptId: string): number =>
  sumPayments(takenBy(db, receiptId).payments.filter(isByGiftCard))

export function creditGiftCards(tx: Tx, receiptId: string, euros: number): Credited[] {
  const credited: Credited[] = []
  const lowered: string[] = []
  let missing = euros
  const payments = takenBy(tx, receiptId).payments.flatMap((line): PaymentLine[] => {
    // Cards give in the order they paid: 30 back from 20 and 25 drops the first line and leaves 15
    // on the second.
    const less = isByGiftCard(line) ? Math.min(missing, line.amount) : 0
    if (!(less > 0)) return [line]
    missing = r2(missing - less)
    credited.push({ media: 'gift_card', label: codeOf(line), amount: less })
    lowered.push(line.redeem_id!)
    const amount = r2(line.amount - less)
    return amount > 0 ? [{ ...line, amount }] : []
  })
  if (!credited.length) return credited
  // Must come before the debits are lowered, which sums what the receipts still say under each
  // redeem_id and debits that anew.
  writeTaken(tx, receiptId, payments)
  lowerGiftDebits(tx, receiptById(tx, receiptId)!.order_id, lowered)
  return credited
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
      // Read afresh each time, so that lines added by earlier rounds are kept.
      writeTaken(tx, saleId, [...takenBy(tx, saleId).payments, ...again])
    }
  }
}
