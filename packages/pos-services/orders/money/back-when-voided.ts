import { randomUUID } from 'node:crypto'
import { type GiftHold, isLineOfNote, queueGiftHoldCommits } from '@zoltpos/cloud-sync/tenders/gift-holds'
import { queueRefunds } from '@zoltpos/cloud-sync/tenders/gift-refunds'
import { lowerGiftHold } from '@zoltpos/cloud-sync/tenders/shared-notes'
import type { Db, Tx } from '@zoltpos/local-db/store'
import { storedList } from '@zoltpos/local-db/stored-json'
import { r2 } from '@zoltpos/pos-core/money'
import { comparePayments, type PaymentLine, sumPayments } from '@zoltpos/pos-core/payments'
import { paymentsKept } from '@zoltpos/receipt/payments-kept'
import { type ReceiptRow, receiptById } from '@zoltpos/receipt/receipt-row'
import { type OrderLine, orderById } from '../bill/order'
import type { OrderCredit } from './points-and-coupons'
import { isByCard, paymentsOn, writePayments } from './waiting-payments'

// What a receipt took that was paid before it can't be taken anew when it is voided: a card was charged, a gift card debited.

/** What a credit note among an order's lines paid. */
interface NoteDebit {
  id: string
  code: string
  amount: number
}

/** A refund keeps the id alone, of the gift cards that came back; so do sales in the books of 1.1. */
type Debit = NoteDebit | string

const idOf = (debit: Debit) => (typeof debit === 'string' ? debit : debit.id)

export interface TakenByReceipt {
  /** They waited on the order; a debited gift card names its debit. */
  payments: PaymentLine[]
  debits: Debit[]
  /** That a refund gave back. */
  points?: OrderCredit[]
}

export function keepTaken(tx: Tx, receiptId: string, { payments, debits, points = [] }: TakenByReceipt) {
  if (!payments.length && !debits.length && !points.length) return
  tx.prepare(
    `INSERT INTO receipt_taken (receipt_id, order_id, payments, debits, points)
     SELECT id, order_id, ?, ?, ? FROM receipts WHERE id = ?`,
  ).run(JSON.stringify(payments), JSON.stringify(debits), JSON.stringify(points), receiptId)
}

/** What credit notes paid: `debits` names what became of each hold. */
export const notesPaid = (notes: readonly GiftHold[], debits: ReadonlyMap<string, string>): NoteDebit[] =>
  notes.map(({ hold_id, code, amount }) => ({ id: debits.get(hold_id)!, code, amount }))

/** A debit is only taken back whole: the rest is taken anew. Null when nothing is left of it. */
function lowerDebit(tx: Tx, { id, code, amount }: NoteDebit, euros: number): NoteDebit | null {
  queueRefunds(tx, [id])
  const left = { hold_id: randomUUID(), code, amount: r2(amount - euros) }
  return left.amount > 0 ? notesPaid([left], queueGiftHoldCommits(tx, [left]))[0]! : null
}

/**
 * Once an order and its receipts say that gift cards paid less. Guests who shared a bill may have one debit together: what
 * it pays for the others stays.
 */
export function lowerGiftDebits(tx: Tx, orderId: string, debits: readonly string[]) {
  for (const id of new Set(debits)) {
    const left = tx
      .prepare<{ code: string | null; amount: number }>(
        `SELECT MAX(COALESCE(line.value ->> 'code', line.value ->> 'label')) AS code,
           TOTAL(line.value ->> 'amount') AS amount
         FROM (
           SELECT t.payments FROM receipt_taken t JOIN receipts r ON r.id = t.receipt_id
           WHERE t.order_id = ? AND r.voided = 0
           UNION ALL SELECT prepaid_lines FROM orders WHERE id = ?
         ) AS taken, json_each(taken.payments) AS line WHERE line.value ->> 'redeem_id' = ?`,
      )
      .get(orderId, orderId, id)!
    const anew = lowerDebit(tx, { id, code: left.code ?? '', amount: left.amount }, 0)
    if (!anew) continue
    const ids = [id, anew.id, orderId]
    tx.prepare('UPDATE receipt_taken SET payments = replace(payments, ?, ?) WHERE order_id = ?').run(...ids)
    tx.prepare('UPDATE orders SET prepaid_lines = replace(prepaid_lines, ?, ?) WHERE id = ?').run(...ids)
  }
}

/** After the receipt was written. */
export function addDebits(tx: Tx, receiptId: string, more: readonly NoteDebit[]) {
  const { payments, debits } = takenBy(tx, receiptId)
  tx.prepare('DELETE FROM receipt_taken WHERE receipt_id = ?').run(receiptId)
  keepTaken(tx, receiptId, { payments, debits: [...debits, ...more] })
}

/** The lines of credit notes are on another bill now. */
export const moveTaken = (tx: Tx, fromId: string, intoId: string) =>
  tx.prepare('UPDATE receipt_taken SET order_id = ? WHERE order_id = ?').run(intoId, fromId)

export function takenBy(db: Db, receiptId: string): Required<TakenByReceipt> {
  const row = db
    .prepare<Stored>('SELECT payments, debits, points FROM receipt_taken WHERE receipt_id = ?')
    .get(receiptId)
  return readTaken(row)
}

type Stored = Record<keyof TakenByReceipt, string>

const readTaken = (row?: Stored): Required<TakenByReceipt> => ({
  payments: storedList<PaymentLine>(row?.payments),
  debits: storedList<Debit>(row?.debits),
  points: storedList<OrderCredit>(row?.points),
})

/** By each receipt of an order, be it voided or a refund. */
const takenFor = (db: Db, orderId: string) =>
  db
    .prepare<Stored & Pick<ReceiptRow, 'id' | 'voided' | 'refund_of'>>(
      `SELECT r.id, r.voided, r.refund_of, t.payments, t.debits, t.points
       FROM receipt_taken t JOIN receipts r ON r.id = t.receipt_id WHERE t.order_id = ?`,
    )
    .all(orderId)
    .map(({ id, voided, refund_of, ...row }) => ({ id, voided, refund_of, ...readTaken(row) }))

const redeemsOf = (payments: readonly PaymentLine[]) => payments.flatMap(({ redeem_id }) => redeem_id ?? [])

const isDebited = ({ redeem_id }: PaymentLine) => Boolean(redeem_id)

/** What gift cards were debited for a receipt, whatever its refunds have given back to them. */
export const debitedFor = (db: Db, receiptId: string): number =>
  db
    .prepare<{ id: string }>('SELECT id FROM receipts WHERE refund_of = ? AND voided = 0')
    .all(receiptId)
    .flatMap(({ id }) => takenBy(db, id).payments.filter(({ media }) => media === 'gift_card'))
    .reduce(
      (sum, { amount }) => r2(sum + amount),
      sumPayments(takenBy(db, receiptId).payments.filter(isDebited)),
    )

/** The order of a voided receipt goes on: it is paid with the same money again, or gives it back when it is cancelled. */
export function putTakenBack(tx: Tx, orderId: string, receiptId: string) {
  const payments = stillTaken(tx, receiptId)
  const order = orderById(tx, orderId)
  if (!order || !payments.length) return
  writePayments(tx, orderId, payments.reduce(withPayment, paymentsOn(order)))
  // The rest of one may have gone back before.
  for (const { id } of payments) tx.prepare('DELETE FROM returned_payments WHERE id = ?').run(id)
  tx.prepare("UPDATE receipt_taken SET payments = '[]' WHERE receipt_id = ?").run(receiptId)
}

/**
 * Somebody may have corrected how the receipt was paid: a card that paid nothing doesn't pay for the order either. One that
 * only the cashier knows of would be charged again.
 */
function stillTaken(tx: Tx, receiptId: string): PaymentLine[] {
  const { payments } = takenBy(tx, receiptId)
  const giftCards = payments.filter(isDebited)
  const others = payments.filter((line) => !isDebited(line))
  const paid = comparePayments(paymentsKept(tx, receiptById(tx, receiptId)!), giftCards).rest
  const { same } = comparePayments(others, paid)
  const byHand = comparePayments(paid, same).rest.filter(isByCard(tx))
  return [...same, ...byHand.map((line) => ({ ...line, id: randomUUID() })), ...giftCards]
}

/** Parts of a split bill may each have had their share of one payment. */
function withPayment(waiting: PaymentLine[], line: PaymentLine): PaymentLine[] {
  const same = waiting.find(({ id }) => id && id === line.id)
  if (!same) return [...waiting, line]
  if (same.redeem_id !== line.redeem_id) return [...waiting, { ...line, id: randomUUID() }]
  return waiting.map((each) => (each === same ? { ...each, amount: r2(each.amount + line.amount) } : each))
}

/** What credit notes have paid for an order that was taken up again: it goes back when that is cancelled here. */
export const takenByVoided = (db: Db, orderId: string): number =>
  takenFor(db, orderId)
    .flatMap(({ voided, debits }) => (voided ? debits : []))
    .reduce((sum, debit) => sum + (typeof debit === 'string' ? 0 : debit.amount), 0)

/** Nothing is sold after all: gift cards and credit notes get back what receipts took that are voided now. */
export function refundTaken(tx: Tx, orderId: string): boolean {
  const voided = takenFor(tx, orderId).filter(({ voided }) => voided)
  const given = voided.filter(({ id }) => refundTakenBy(tx, id)).length > 0
  return refundCreditNotes(tx, orderId) || given
}

/** Others may have paid their parts of the bill: who paid his with a gift card gets it back all the same, and pays again. */
export function refundGiftCards(tx: Tx, orderId: string) {
  const sales = takenFor(tx, orderId).filter(({ voided, refund_of }) => voided && !refund_of)
  for (const { id } of sales) writeTaken(tx, id, [])
  lowerGiftDebits(
    tx,
    orderId,
    sales.flatMap(({ payments }) => redeemsOf(payments)),
  )
}

export function refundTakenBy(tx: Tx, receiptId: string): boolean {
  const { payments, debits } = takenBy(tx, receiptId)
  const all = [...debits.map(idOf), ...redeemsOf(payments)]
  tx.prepare('DELETE FROM receipt_taken WHERE receipt_id = ?').run(receiptId)
  queueRefunds(tx, all)
  return all.length > 0
}

/** All goods of an order are back. What a gift card paid beside its lines was refunded with them. */
function refundCreditNotes(tx: Tx, orderId: string): boolean {
  const sales = takenFor(tx, orderId).filter(({ refund_of, debits }) => !refund_of && debits.length)
  for (const { id, debits } of sales) {
    queueRefunds(tx, debits.map(idOf))
    writeDebits(tx, id, [])
  }
  return sales.length > 0
}

export const writeTaken = (tx: Tx, receiptId: string, payments: PaymentLine[]) =>
  tx
    .prepare('UPDATE receipt_taken SET payments = ? WHERE receipt_id = ?')
    .run(JSON.stringify(payments), receiptId)

const writeDebits = (tx: Tx, receiptId: string, debits: Debit[]) =>
  tx
    .prepare('UPDATE receipt_taken SET debits = ? WHERE receipt_id = ?')
    .run(JSON.stringify(debits), receiptId)

export type NoteLine = Pick<OrderLine, 'order_id' | 'credit_note'>

/** What receipts of its order still have of the credit note of a line. A voided refund took its part anew. */
export const debitsOfNote = (db: Db, line: NoteLine): (NoteDebit & { receiptId: string })[] =>
  takenFor(db, line.order_id).flatMap(({ id: receiptId, refund_of, debits }) =>
    debits.flatMap((debit) =>
      !refund_of && typeof debit !== 'string' && isLineOfNote(line, debit) ? [{ ...debit, receiptId }] : [],
    ),
  )

/** The credit note of a line is to pay less for it, or nothing. Answers how much less. */
export function lowerCreditNote(tx: Tx, line: NoteLine, euros: number): number {
  // What waits for the next receipt goes first.
  let missing = r2(euros - lowerGiftHold(tx, line, euros))
  for (const { receiptId, ...debit } of debitsOfNote(tx, line)) {
    const less = Math.min(missing, debit.amount)
    if (!(less > 0)) break
    missing = r2(missing - less)
    const left = lowerDebit(tx, debit, less)
    const others = takenBy(tx, receiptId).debits.filter((one) => idOf(one) !== debit.id)
    writeDebits(tx, receiptId, left ? [...others, left] : others)
  }
  return r2(euros - missing)
}
