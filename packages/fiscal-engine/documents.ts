/*
 * Turns the devices' answer for a sale into a fiscal result and records it. The caller first gets
 * the result from fiscalize, then hands it to persistFiscalResult, which writes a document row and
 * a first event row in the caller's transaction. The lookup at the end reads the document back by
 * its receipt.
 */
import { randomUUID } from 'node:crypto'
import { insertRow } from '@zoltpos/local-db/insert'
import type { Db, Tx } from '@zoltpos/local-db/store'
import { isoStamp } from '@zoltpos/pos-core/time'
import type { MerchantProfile } from './merchant-profile'
import { type FiscalResult, resultFromSignature, type SaleSignature } from './outcome'

/**
 * A row as it is read back. The insert below sets neither retries nor created_at, so the table has
 * to fill them in.
 */
interface FiscalDocument {
  id: string
  receipt_id: string
  country: string
  doc_type: string
  status: FiscalResult['status']
  external_id: string | null
  signature: string | null
  payload: string | null
  response: string | null
  error: string | null
  retries: number
  created_at: string
  finalized_at: string | null
}

const DOC_TYPES: Record<string, string | undefined> = { IT: 'commercial_doc', BE: 'fdm_ticket' }

/** What the signed sale is in the merchant's country. The devices were asked before: nothing here waits. */
export function fiscalize(merchant: MerchantProfile, signed: SaleSignature | null): FiscalResult {
  return merchant.fiscalRequired
    ? resultFromSignature(merchant.country, signed)
    : { status: 'skipped', response: 'Merchant flagged fiscal_required=false' }
}

export function persistFiscalResult(
  tx: Tx,
  {
    receiptId,
    country,
    result,
    now,
  }: { receiptId: string; country: string; result: FiscalResult; now: number },
): { documentId: string; status: FiscalResult['status'] } {
  const docType = DOC_TYPES[country]
  // Thrown before the first insert, so an unknown country leaves neither a document nor an event.
  if (!docType) throw new Error(`FiscalEngine: no strategy registered for country=${country}`)
  const documentId = randomUUID()
  const { status, externalId, signature, payload, response, error } = result
  insertRow(tx, 'fiscal_documents', {
    id: documentId,
    receipt_id: receiptId,
    country,
    doc_type: docType,
    status,
    external_id: externalId,
    signature,
    payload,
    response,
    error,
    // Somebody still has to look at a manual one.
    finalized_at: status === 'manual' ? null : isoStamp(now),
  })
  // JSON drops undefined fields: for a skipped result, with no id and no error, the payload is
  // just {"retry":false}.
  insertRow(tx, 'fiscal_events', {
    id: randomUUID(),
    document_id: documentId,
    event: status,
    payload: JSON.stringify({ externalId, error, retry: false }),
  })
  return { documentId, status }
}

/**
 * The newest document wins; rowid settles the order of two that were created at the same stamp.
 */
export const findDocumentByReceipt = (db: Db, receiptId: string) =>
  db
    .prepare<FiscalDocument>(
      'SELECT * FROM fiscal_documents WHERE receipt_id = ? ORDER BY created_at DESC, rowid DESC LIMIT 1',
    )
    .get(receiptId)
