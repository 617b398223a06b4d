import { findDocumentByReceipt } from '@zoltpos/fiscal-engine/documents'
import { readSetting } from '@zoltpos/local-db/settings'
import type { Db } from '@zoltpos/local-db/store'
import { storedRecord } from '@zoltpos/local-db/stored-json'
import { languageOf } from '@zoltpos/pos-core/languages'
import { numberOf, toCents } from '@zoltpos/pos-core/money'
import type { SaleRefusal } from '@zoltpos/pos-core/sale'
import { stillDue } from '@zoltpos/pos-services/orders/due'
import { paperNumberOf } from '@zoltpos/receipt/paper-number'
import type { ReceiptRow } from '@zoltpos/receipt/receipt-row'
import type { FdmOutcome, RtOutcome } from '@zoltpos/till/fiscal'
import type { CheckedSale } from './checked-sale'
import type { CreatedReceipt } from './created-receipt'

/**
 * An answer can get lost between the till's two halves, and the screen then asks again. The payment it asks for has
 * its receipt: it gets the same answer, not a second receipt. Other money for a bill that owes nothing is refused.
 */
export function answerOfRepeat(db: Db, sale: CheckedSale, now: number): CreatedReceipt | SaleRefusal | null {
  const receipts = db
    .prepare<ReceiptRow>(
      `SELECT * FROM receipts WHERE order_id = ? AND voided = 0 AND refund_of IS NULL ORDER BY rowid DESC`,
    )
    .all(sale.order_id)
  const [last] = receipts
  if (!last || !isRecorded(db, sale, now)) return null
  const same = receipts.find((receipt) => isSamePayment(db, receipt, sale))
  if (same) return answerOf(db, same)
  if (sale.total <= 0) return null
  return refusedAsPaid(db, paperNumberOf(db, last.id))
}

function isRecorded(db: Db, { order_id, request }: CheckedSale, now: number): boolean {
  const order = db
    .prepare<{ paid_amount: number; split_paid_slices: number }>(
      'SELECT paid_amount, split_paid_slices FROM orders WHERE id = ?',
    )
    .get(order_id)!
  // The parts of a split bill are counted, so that two equal ones are told apart.
  const part = numberOf(request.split_paid_slices)
  if (part > 0) return part <= order.split_paid_slices
  return stillDue(db, order_id, now, request) === 0
}

interface PaidLine {
  media: string
  amount: number
  is_change?: boolean | number
  label?: string | null
  qty?: number | null
}

const keyOf = ({ media, amount, is_change, label, qty }: PaidLine) =>
  [media, toCents(amount), is_change ? 1 : 0, label ?? '', qty ?? ''].join('|')

function isSamePayment(db: Db, receipt: ReceiptRow, sale: CheckedSale): boolean {
  if (toCents(receipt.total) !== toCents(sale.total)) return false
  if (receipt.split_lines !== (sale.split_lines && JSON.stringify(sale.split_lines))) return false
  const paid = db
    .prepare<PaidLine>(
      'SELECT media, amount, is_change, label, qty FROM receipt_payments WHERE receipt_id = ?',
    )
    .all(receipt.id)
  return paid.map(keyOf).sort().join() === sale.payments.map(keyOf).sort().join()
}

function answerOf(db: Db, receipt: ReceiptRow): CreatedReceipt {
  const document = findDocumentByReceipt(db, receipt.id)
  const isBelgian = document?.doc_type === 'fdm_ticket'
  const signed = document?.status === 'success' ? storedRecord(document.response) : null
  const simulated = storedRecord(receipt.rt_ref)?.sim === true && { simulated: true }
  return {
    id: receipt.id,
    receipt_number: receipt.receipt_number,
    paper_number: paperNumberOf(db, receipt.id),
    fiscal_status: document?.status ?? 'failed',
    fiscal_document_id: document?.id,
    fdm: isBelgian ? (signed as FdmOutcome | null) : null,
    rt: simulated || (isBelgian ? null : (signed as RtOutcome | null)),
  }
}

export function refusedAsPaid(db: Db, number: number): SaleRefusal {
  const texts = {
    fr: `déjà encaissé, ticket ${number}`,
    it: `già incassato, scontrino ${number}`,
    en: `already paid, receipt ${number}`,
    nl: `al betaald, ticket ${number}`,
  }
  return { ok: false, reason: 'already_paid', message: texts[languageOf(readSetting(db, 'app_language'))] }
}
