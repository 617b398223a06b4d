import { isModuleOn } from '@zoltpos/local-db/modules'
import type { Db, Tx } from '@zoltpos/local-db/store'
import { storedList } from '@zoltpos/local-db/stored-json'
import { numberOf, r2 } from '@zoltpos/pos-core/money'
import { isCard, keptPayments, type PaymentLine } from '@zoltpos/pos-core/payments'
import { type Order, orderById } from '../bill/order'

// Payments that were made before their receipt, and wait for it on their order.

export const paymentsOn = ({ prepaid_lines }: Pick<Order, 'prepaid_lines'>): PaymentLine[] =>
  keptPayments(storedList<PaymentLine | null>(prepaid_lines).filter((line) => line !== null))

export const writePayments = (tx: Tx, orderId: string, lines: readonly PaymentLine[]) =>
  tx
    .prepare('UPDATE orders SET prepaid_lines = ? WHERE id = ?')
    .run(lines.length ? JSON.stringify(lines) : null, orderId)

/** Charged over a terminal, and given back there. Some take meal vouchers, too. */
export const isByCard =
  (db: Db) =>
  ({ media, automatic }: Pick<PaymentLine, 'media' | 'automatic'>): boolean =>
    isCard(media) || automatic === true || (media === 'meal_voucher' && isModuleOn(db, 'viva_terminal'))

/** The payments of a receipt. */
export type Spent = readonly { id?: string; media: string; amount?: number }[]

export const isSamePayment = (waiting: PaymentLine, { id, media }: Spent[number]) =>
  // Payments that a till of 1.1 took lack an id.
  waiting.id ? id === waiting.id : media === waiting.media

/** Which payments of a receipt waited on its order, each with what the receipt has of it. */
export const waitingAmong = (order: Order, spent: Spent): PaymentLine[] =>
  paymentsOn(order).flatMap((line) => {
    const taken = spent.filter((each) => isSamePayment(line, each)).map(({ amount }) => numberOf(amount))
    const amount = Math.min(line.amount, r2(taken.reduce((sum, each) => sum + each, 0)))
    return amount > 0 ? [{ ...line, amount }] : []
  })

/** What goes on waiting when a receipt with these payments is written. */
export function paymentsWithout(order: Order, spent: Spent): PaymentLine[] {
  const taken = waitingAmong(order, spent)
  return paymentsOn(order).flatMap((line) => {
    const amount = r2(line.amount - (taken.find((each) => isSamePayment(line, each))?.amount ?? 0))
    return amount > 0 ? [{ ...line, amount }] : []
  })
}

/** What a receipt took in doesn't wait for the next one. */
export function spendPayments(tx: Tx, order: Order, spent: Spent) {
  if (order.prepaid_lines) writePayments(tx, order.id, paymentsWithout(order, spent))
}

/** Payments that don't wait any more because the customer has them back. A window may still show them. */
export function noteReturned(tx: Tx, orderId: string, left: readonly PaymentLine[]) {
  const order = orderById(tx, orderId)
  for (const { id } of order ? paymentsOn(order) : []) {
    if (!id || left.some((line) => line.id === id)) continue
    tx.prepare('INSERT OR IGNORE INTO returned_payments (id, order_id) VALUES (?, ?)').run(id, orderId)
  }
}

/** A receipt has it, or the customer has it back: the register only didn't hear of that. */
export const isUsedUp = (db: Db, paymentId: string): boolean =>
  db
    .prepare(
      `SELECT 1 FROM receipt_payments p JOIN receipts r ON r.id = p.receipt_id WHERE p.id = ? AND r.voided = 0
       UNION ALL SELECT 1 FROM returned_payments WHERE id = ?`,
    )
    .get(paymentId, paymentId) !== undefined

/** Whether a sale counts on money that its order doesn't hold any more, or not so much of it. */
export const countsOnGone = (db: Db, order: Order, spent: Spent): boolean =>
  spent.some(({ id, amount }) => {
    const line = id && paymentsOn(order).find((each) => each.id === id)
    return line ? numberOf(amount) > line.amount + 0.005 : Boolean(id && isUsedUp(db, id))
  })
