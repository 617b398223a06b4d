import { randomUUID } from 'node:crypto'
import { queueRefunds } from '@zoltpos/cloud-sync/tenders/gift-refunds'
import { insertRow } from '@zoltpos/local-db/insert'
import type { Db, Tx } from '@zoltpos/local-db/store'
import { storedList } from '@zoltpos/local-db/stored-json'
import { r2 } from '@zoltpos/pos-core/money'
import { type PaymentLine, sumPayments } from '@zoltpos/pos-core/payments'
import { orderById } from './order'
import { paymentsOn, writePayments } from './waiting-payments'

// What a receipt took that was paid before it can't be taken anew when it is voided: a card was charged, a gift card debited.

export interface TakenByReceipt {
  /** They waited on the order; a debited gift card names its debit. */
  payments: PaymentLine[]
  /** Debits of credit notes, which are lines of the order. */
  debits: string[]
}

export function keepTaken(tx: Tx, receiptId: string, { payments, debits }: TakenByReceipt) {
  if (!payments.length && !debits.length) return
  const [lines, ids] = [JSON.stringify(payments), JSON.stringify(debits)]
  insertRow(tx, 'receipt_taken', { receipt_id: receiptId, payments: lines, debits: ids })
}

function takenBy(db: Db, receiptId: string): TakenByReceipt {
  const row = db
    .prepare<{ payments: string; debits: string }>(
      'SELECT payments, debits FROM receipt_taken WHERE receipt_id = ?',
    )
    .get(receiptId)
  return { payments: storedList<PaymentLine>(row?.payments), debits: storedList<string>(row?.debits) }
}

/** What gift cards were debited for a receipt. */
export const debitedFor = (db: Db, receiptId: string): number =>
  sumPayments(takenBy(db, receiptId).payments.filter(({ redeem_id }) => redeem_id))

/** The order of a voided receipt goes on: it is paid with the same money again, or gives it back when it is cancelled. */
export function putTakenBack(tx: Tx, orderId: string, receiptId: string) {
  const { payments } = takenBy(tx, receiptId)
  const order = orderById(tx, orderId)
  if (!order || !payments.length) return
  writePayments(tx, orderId, payments.reduce(withPayment, paymentsOn(order)))
  // The rest of one may have gone back before.
  for (const { id } of payments) tx.prepare('DELETE FROM returned_payments WHERE id = ?').run(id)
  tx.prepare("UPDATE receipt_taken SET payments = '[]' WHERE receipt_id = ?").run(receiptId)
}

/** Parts of a split bill may each have had their share of one payment. */
function withPayment(waiting: PaymentLine[], line: PaymentLine): PaymentLine[] {
  const same = waiting.find(({ id }) => id && id === line.id)
  if (!same) return [...waiting, line]
  if (same.redeem_id !== line.redeem_id) return [...waiting, { ...line, id: randomUUID() }]
  return waiting.map((each) => (each === same ? { ...each, amount: r2(each.amount + line.amount) } : each))
}

/** Nothing is sold after all: gift cards and credit notes get back what receipts took that are voided now. */
export function refundTaken(tx: Tx, orderId: string): boolean {
  const voided = tx
    .prepare<{ id: string }>(
      `SELECT r.id FROM receipts r JOIN receipt_taken t ON t.receipt_id = r.id WHERE r.order_id = ? AND r.voided = 1`,
    )
    .all(orderId)
  return voided.filter(({ id }) => refundTakenBy(tx, id)).length > 0
}

export function refundTakenBy(tx: Tx, receiptId: string): boolean {
  const { payments, debits } = takenBy(tx, receiptId)
  const all = [...debits, ...payments.flatMap(({ redeem_id }) => redeem_id ?? [])]
  tx.prepare('DELETE FROM receipt_taken WHERE receipt_id = ?').run(receiptId)
  queueRefunds(tx, all)
  return all.length > 0
}
