/*
 * Replaces the payment lines of a receipt while its total stays as it is. A request first meets
 * any earlier attempt at the same correction, then the checks, then the signature, and only then
 * the write. PAYMENT_CORRECTION tells the shared signing code how to recognise, write and trace a
 * correction, and keyOf decides throughout whether two sets of payments are the same.
 */
import { randomUUID } from 'node:crypto'
import { noteLateCorrection } from '@zoltpos/closure/late-changes'
import { trainingRefusal } from '@zoltpos/fiscal-engine/devices'
import { sanitizePaymentLines } from '@zoltpos/fiscal-engine/payment-lines'
import {
  finishEarlier,
  madeUnattended,
  orLater,
  type SignedRecord,
  signThenWrite,
} from '@zoltpos/fiscal-engine/signed-record'
import { logActivity } from '@zoltpos/local-db/activity'
import { forgetRecorded } from '@zoltpos/local-db/errands'
import { insertRow } from '@zoltpos/local-db/insert'
import { toCents } from '@zoltpos/pos-core/money'
import {
  keptPayments,
  legacyTotalsFromLines,
  type PaymentLine,
  type RawPaymentLine,
  sumPayments,
} from '@zoltpos/pos-core/payments'
import { rightsToCorrect } from '@zoltpos/pos-core/rights'
import { inTurnOfOrders } from '@zoltpos/pos-services/orders/bill/turn'
import { debitedFor } from '@zoltpos/pos-services/orders/money/back-when-voided'
import { hasLeave } from '@zoltpos/pos-services/staff/leave'
import { paymentsKept } from '@zoltpos/receipt/payments-kept'
import { receiptById } from '@zoltpos/receipt/receipt-row'
import { type FiscalAnswer, type FiscalFailure, signedBy } from '@zoltpos/till/fiscal'
import type { Till } from '@zoltpos/till/till'
import { writePayments } from './write-receipt'

/**
 * `payments` is the whole new set, not the difference from the old one.
 */
export interface PaymentCorrection {
  receiptId: string
  payments: RawPaymentLine[]
  staffId?: string | null
}

type PaymentCorrected =
  | { ok: true; correction_id: string }
  | { ok: false; reason: 'not_found' | 'voided' | 'refund' | 'amount_mismatch' | 'no_change' }
  /** Its money is off the card, and goes back only with the goods or the whole ticket. */
  | { ok: false; reason: 'gift_card_debited' }
  /** The payment itself would have asked for one. */
  | { ok: false; reason: 'supervisor_needed' }
  | FiscalFailure

/**
 * Changes how a receipt was paid, never how much. One at a time, so that each names what the last one left; and none while its
 * order is reopened, which hands back what had paid.
 */
export const correctPayment = (till: Till, correction: PaymentCorrection): Promise<PaymentCorrected> =>
  inTurnOfOrders(till, [receiptById(till.db, correction.receiptId)?.order_id ?? ''], () =>
    correct(till, correction),
  )

async function correct(
  till: Till,
  { receiptId, payments, staffId = null }: PaymentCorrection,
): Promise<PaymentCorrected> {
  const { db } = till
  // Labels don't count here: the same media and cents make it the same correction.
  const isSame = (asked: AskedCorrection) =>
    keyOf(asked.after) === keyOf(keptPayments(sanitizePaymentLines(payments)))
  // This has to come before the receipt is read, because finishing an earlier attempt may change
  // its payments. A repeated request is then answered with the id of the correction already
  // written; further down it would end in 'no_change'.
  await finishEarlier(till, PAYMENT_CORRECTION, receiptId, isSame)
  const made = madeUnattended(till, PAYMENT_CORRECTION, receiptId, isSame)
  if (made) return { ok: true, correction_id: made.written }
  const receipt = receiptById(db, receiptId)
  if (!receipt) return { ok: false, reason: 'not_found' }
  const training = receipt.training === 1 ? null : trainingRefusal(db)
  if (training) return training
  if (receipt.voided === 1) return { ok: false, reason: 'voided' }
  if (receipt.refund_of || receipt.total <= 0) return { ok: false, reason: 'refund' }

  const before = paymentsKept(db, receipt).filter(({ amount }) => amount > 0)
  // A line sent without a label takes that of the first earlier line with the same media, so the
  // name isn't lost when only amounts move.
  const after = keptPayments(sanitizePaymentLines(payments)).map((line) => ({
    ...line,
    label: line.label ?? before.find(({ media, label }) => label && media === line.media)?.label ?? undefined,
  }))
  // Compared in cents, because sums of euros carry binary fractions. For a receipt of 50.00, lines
  // of 30.00 and 20.00 pass, and 30.00 with 19.99 doesn't.
  if (after.length === 0 || toCents(sumPayments(after)) !== toCents(receipt.total)) {
    return { ok: false, reason: 'amount_mismatch' }
  }
  if (keyOf(before) === keyOf(after)) return { ok: false, reason: 'no_change' }
  // The gift card part may grow but not fall below what was debited: with 20.00 taken off the
  // card, 15.00 is refused.
  const byGiftCard = sumPayments(after.filter(({ media }) => media === 'gift_card'))
  if (toCents(byGiftCard) < toCents(debitedFor(db, receiptId))) {
    return { ok: false, reason: 'gift_card_debited' }
  }
  // Every right that the change asks for is needed; one that is lacking refuses it all.
  if (!rightsToCorrect(before, after).every((right) => hasLeave(till, right, staffId)))
    return { ok: false, reason: 'supervisor_needed' }

  const asked = { receiptId, before, after, staffId }
  const correction = { receiptId, before: before.map(named), after: after.map(named), staffId }
  const act = { subject: receiptId, asked }
  const done = await signThenWrite(till, PAYMENT_CORRECTION, act, (errand) =>
    signedBy(till.fiscal.belgian.signPaymentCorrection(correction, errand)),
  )
  return done.ok ? { ok: true, correction_id: done.written } : orLater(till, PAYMENT_CORRECTION, act, done)
}

type Payment = Pick<PaymentLine, 'media' | 'amount'> & { label?: string | null }

const named = ({ media, label, amount }: Payment) => ({ media, name: label ?? '', amount })

/**
 * Write and trace work from this alone, so it holds the payments as they stood when the correction
 * was asked for.
 */
interface AskedCorrection {
  receiptId: string
  before: Payment[]
  after: PaymentLine[]
  staffId: string | null
}

export const PAYMENT_CORRECTION: SignedRecord<AskedCorrection, FiscalAnswer, string> = {
  kind: 'correction',
  keyOf: ({ after }) => keyOf(after),
  write(till, tx, asked, _signed, askedAt) {
    const { receiptId, before, after, staffId } = asked
    // Who corrects it back, and then once more, means another correction.
    forgetRecorded(tx, PAYMENT_CORRECTION.kind, receiptId)
    const id = randomUUID()
    const { payment_method, amount_cash, amount_card } = legacyTotalsFromLines(after)
    // The old lines go first; otherwise a receipt of 50.00 would have payments of 100.00.
    tx.prepare('DELETE FROM receipt_payments WHERE receipt_id = ?').run(receiptId)
    writePayments(tx, receiptId, after)
    // The receipt's own columns repeat the payments and must follow them. The new lines add up to
    // the total exactly, so no change is left.
    tx.prepare(
      `UPDATE receipts SET payment_method = ?, amount_cash = ?, amount_card = ?, amount_change = 0 WHERE id = ?`,
    ).run(payment_method, amount_cash, amount_card, receiptId)
    insertRow(tx, 'receipt_payment_corrections', {
      id,
      receipt_id: receiptId,
      before_json: JSON.stringify(before),
      after_json: JSON.stringify(after),
      staff_id: staffId,
    })
    // Gets the time of asking, since the write may come later than the request.
    noteLateCorrection(tx, receiptId, asked, askedAt)
    logActivity(till, correctionTrace(asked, 'receipt.payment_correction'))
    return id
  },
  trace: (asked) => correctionTrace(asked, 'receipt.write_failed'),
}

const correctionTrace = ({ receiptId, before, after, staffId }: AskedCorrection, action: string) => ({
  staff_id: staffId,
  action,
  entity: 'receipt',
  entity_id: receiptId,
  details: { before, after },
})

/**
 * Sorting makes the order of lines irrelevant: gift cards of 5.00 and 10.00 give
 * "gift_card:1000|gift_card:500" either way. Lines of one media aren't added up, so a single one
 * of 15.00 is a different key.
 */
const keyOf = (lines: readonly Pick<PaymentLine, 'media' | 'amount'>[]) =>
  lines
    .map(({ media, amount }) => `${media}:${toCents(amount)}`)
    .sort()
    .join('|')
