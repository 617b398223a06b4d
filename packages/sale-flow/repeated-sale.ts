/*
 * Recognises a sale that has its receipt already and rebuilds the answer its creation gave, from
 * the stored receipt and its fiscal document. The receipt is found by payment id or through the
 * record of a sale finished unattended. The refusal for a bill already paid is worded here too.
 */
import { findDocumentByReceipt } from '@zoltpos/fiscal-engine/documents'
import { madeUnattended } from '@zoltpos/fiscal-engine/signed-record'
import { sameAs } from '@zoltpos/local-db/errands'
import { readSetting } from '@zoltpos/local-db/settings'
import type { Db } from '@zoltpos/local-db/store'
import { storedRecord } from '@zoltpos/local-db/stored-json'
import { languageOf } from '@zoltpos/pos-core/languages'
import type { SaleRefusal } from '@zoltpos/pos-core/sale'
import { paperNumberOf } from '@zoltpos/receipt/paper-number'
import type { ReceiptRow } from '@zoltpos/receipt/receipt-row'
import type { FdmOutcome, RtOutcome } from '@zoltpos/till/fiscal'
import type { Till } from '@zoltpos/till/till'
import type { CheckedSale } from './checked-sale'
import type { CreatedReceipt } from './created-receipt'
import { type AskedSale, askedSale, SALE } from './write-sale'

/**
 * An answer can get lost between the till's two halves, and the payment dialog then asks again: it gets the same answer,
 * not a second receipt. So does whoever asks anew because the till had stopped, and has finished the sale by itself.
 */
export function answerOfRepeat(till: Till, sale: CheckedSale): CreatedReceipt | null {
  const { db } = till
  const { order_id, request } = sale
  const isSame = (asked: AskedSale) => sameAs(askedSale(db, sale, null), SALE.keyOf)(asked)
  // A missing or empty payment id becomes NULL, which equals nothing in SQL. A receipt found by
  // its own id counts just while no refund points to it; one found by payment id is answered even
  // then.
  const receipt = db
    .prepare<ReceiptRow>(
      `SELECT * FROM receipts r WHERE order_id = ? AND voided = 0
         AND (payment_id = ? OR (id = ? AND NOT EXISTS (SELECT 1 FROM receipts WHERE refund_of = r.id)))`,
    )
    .get(
      order_id,
      request.payment_id || null,
      madeUnattended(till, SALE, order_id, isSame)?.written.answer.id ?? null,
    )
  return receipt ? answerOf(db, receipt) : null
}

function answerOf(db: Db, receipt: ReceiptRow): CreatedReceipt {
  const document = findDocumentByReceipt(db, receipt.id)
  const isBelgian = document?.doc_type === 'fdm_ticket'
  // The stored response is used after a success alone; otherwise `fdm` and `rt` carry no outcome.
  const signed = document?.status === 'success' ? storedRecord(document.response) : null
  // Gives `false` for a real receipt, so that `rt` below falls through to the signed answer.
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
  // Each language that `languageOf` can return needs its text here, or the message would be
  // undefined.
  const texts = {
    fr: `déjà encaissé, ticket ${number}`,
    it: `già incassato, scontrino ${number}`,
    en: `already paid, receipt ${number}`,
    nl: `al betaald, ticket ${number}`,
  }
  return { ok: false, reason: 'already_paid', message: texts[languageOf(readSetting(db, 'app_language'))] }
}
