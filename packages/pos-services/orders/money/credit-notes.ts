import { settledOf } from '@zoltpos/bill/settled'
import { queueCreditNoteCommits, takeOrderGiftHolds } from '@zoltpos/cloud-sync/tenders/gift-holds'
import type { Db, Tx } from '@zoltpos/local-db/store'
import { computeBill, lineNet } from '@zoltpos/pos-core/bill'
import { isCreditNote } from '@zoltpos/pos-core/cart-lines'
import { r2 } from '@zoltpos/pos-core/money'
import { openPartOf } from '@zoltpos/pos-core/settled'
import { tombstoneItem } from '../bill/deletions'
import { type Order, type OrderLine, orderById } from '../bill/order'
import { recalcOrderTotal } from '../bill/order-total'
import { addDebits, lowerCreditNote, notesPaid } from './back-when-voided'
import { chargedOf } from './charged-lines'
import { billShown, leftOfBill, type SaleShown } from './due'
import { lastValidReceipt } from './paid-by-receipts'

/** The latest first. */
export const creditNotesOn = (db: Db, orderId: string): OrderLine[] =>
  db
    .prepare<OrderLine>('SELECT * FROM order_items WHERE order_id = ? AND unit_price < 0 ORDER BY rowid DESC')
    .all(orderId)
    .filter(isCreditNote)

/**
 * Before an order is paid: the bill shrank below what credit notes were to pay. Their lines say what it needs, and the
 * rest stays on them.
 */
export function trimCreditNotes(tx: Tx, orderId: string, now: number, sale: SaleShown = {}) {
  const notes = creditNotesOn(tx, orderId)
  const bill = billShown(tx, orderId, now, sale)
  const lines = bill.lines.filter((line) => !isCreditNote(line))
  const withoutNotes = computeBill(lines, orderById(tx, orderId), bill.promotions.total)
  const { due } = leftOfBill(tx, { ...bill, ...withoutNotes, lines }, sale)
  let spare = r2(notes.reduce((sum, note) => sum - lineNet(note), 0) - due)
  if (!(spare > 0)) return
  for (const note of notes) {
    // What it paid on a receipt stays: coins may have rounded that one.
    const most = Math.min(spare, r2(chargedOf(tx, note).euros - lineNet(note)))
    if (most > 0) spare = r2(spare - payLess(tx, note, most))
  }
  recalcOrderTotal(tx, orderId)
}

/** A credit note pays less for its order. Answers how much less. */
export function payLess(tx: Tx, note: OrderLine, most: number): number {
  const euros = lowerCreditNote(tx, note, Math.min(most, r2(-lineNet(note))))
  if (!euros) return 0
  const left = r2(-lineNet(note) - euros)
  if (left > 0) tx.prepare('UPDATE order_items SET qty = 1, unit_price = ? WHERE id = ?').run(-left, note.id)
  else {
    tx.prepare('DELETE FROM order_items WHERE id = ?').run(note.id)
    tombstoneItem(tx, note.order_id, note.id)
  }
  return euros
}

/** The rest of a bill is given up: a credit note pays for nothing that nobody had. */
export function releaseCreditNotes(tx: Tx, orderId: string) {
  const notes = creditNotesOn(tx, orderId)
  const open = openPartOf(notes, settledOf(orderById(tx, orderId), notes))
  for (const [at, note] of notes.entries()) payLess(tx, note, r2(-lineNet(open[at]!)))
  if (notes.length) recalcOrderTotal(tx, orderId)
}

/** Before an order ends without another receipt: a credit note paid what the last one had left. */
export function takeCreditNotes(tx: Tx, { id, training }: Order, now: number) {
  const last = !training && creditNotesOn(tx, id).length > 0 && lastValidReceipt(tx, id)
  if (!last) return
  trimCreditNotes(tx, id, now)
  const notes = takeOrderGiftHolds(tx, id)
  if (notes.length) addDebits(tx, last, notesPaid(notes, queueCreditNoteCommits(tx, notes)))
}
