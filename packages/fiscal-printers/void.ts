/*
 * Voids the fiscal document of a receipt and remembers, across restarts, a void whose outcome is
 * uncertain. The path runs from documentOf, which finds the receipt and the reference to its
 * document, through voidOf, which rebuilds the sale, to printVoid, which asks the printer. A
 * settings entry for the errand's subject is shared between attempts and decides how the next
 * refusal is read.
 */
import { rtIsEnabled } from '@zoltpos/fiscal-engine/devices'
import type { Errand } from '@zoltpos/local-db/errands'
import type { Db } from '@zoltpos/local-db/store'
import { storedList } from '@zoltpos/local-db/stored-json'
import { RtError } from '@zoltpos/pos-core/fiscal-italy/rt-error'
import { messageOf } from '@zoltpos/pos-core/message-of'
import { isoStamp } from '@zoltpos/pos-core/time'
import { linesSold } from '@zoltpos/receipt/sale-pricing'
import type { ItalianPrinter, RtReference, RtRefusal } from '@zoltpos/till/fiscal'
import type { RtRefundRef, RtSale } from './client'
import { onlyPayment, paymentsOfReceipt } from './payments'
import { parseStoredRtRef, referenceOf, refused, unknownVoid } from './reference'
import { rtLinesWithDiscounts, soldLines } from './sale-lines'
import { itService, type RtTill } from './service'

type Voided = Awaited<ReturnType<ItalianPrinter['voidReceipt']>>

interface VoidableReceipt {
  id: string
  order_id: string
  total: number
  payment_method: string | null
  created_at: string
  split_lines: string | null
  rt_ref: string | null
}

/** Prints the document that voids a receipt's own. */
export async function rtVoidReceipt(
  till: RtTill,
  receiptId: string,
  typed: RtReference | null,
  errand: Errand,
): Promise<Voided> {
  const found = documentOf(till.db, receiptId, typed)
  if (!found) return { ok: true, skipped: true }
  if (!found.ok) return found
  return printVoid(till, errand, voidOf(till.db, found.receipt, found.refundRef))
}

/**
 * Does the same lookup without printing, so it reports just what rtVoidReceipt would refuse before
 * printing. Null also covers a receipt that needs no void.
 */
export function missingForVoid(db: Db, receiptId: string, typed: RtReference | null): RtRefusal | null {
  const found = documentOf(db, receiptId, typed)
  return found && !found.ok ? found : null
}

/** Null: nothing was printed for the receipt, or no printer is in use. */
function documentOf(db: Db, receiptId: string, typed: RtReference | null) {
  // Comes before the lookup, so with no printer in use even an unknown receipt id gives null and
  // no refusal.
  if (!rtIsEnabled(db)) return null
  const receipt = db
    .prepare<VoidableReceipt>(
      'SELECT id, order_id, total, payment_method, created_at, split_lines, rt_ref FROM receipts WHERE id = ?',
    )
    .get(receiptId)
  if (!receipt) {
    const message = 'Scontrino non trovato'
    return { ok: false, fiscal_error: true, reason: 'receipt_not_found', message } as const
  }
  const stored = parseStoredRtRef(receipt.rt_ref)
  // What the simulator signed has no document to void, even if a real printer is in use by now.
  if (stored?.isSimulated) return null
  const found = referenceOf('void', stored, typed ?? {}, receipt.created_at)
  return found.ok ? { ...found, receipt } : found
}

function voidOf(db: Db, receipt: VoidableReceipt, refundRef: RtRefundRef): RtSale {
  const { id, order_id, total, payment_method, split_lines } = receipt
  // A receipt without payment rows gets a single payment: a total of 12.50 is voided as 12.50
  // under its payment_method.
  const payments = paymentsOfReceipt(db, id)
  return {
    items: rtLinesWithDiscounts(soldLines(db, storedList(split_lines), linesSold(db, id, order_id)), total)
      .items,
    payments: payments.length > 0 ? payments : [onlyPayment(payment_method, total)],
    refundRef,
  }
}

async function printVoid(till: RtTill, errand: Errand, sale: RtSale): Promise<Voided> {
  const { settings, clock } = till
  const { docNumber: doc, zNumber: z } = sale.refundRef!
  // Stands until the outcome is known, also when the till dies meanwhile: then a printer that won't void the document
  // again has done it already.
  const unknownKey = unknownVoid(errand.subject)
  // Read before the entry is written, or this attempt would take its own mark for that of an
  // earlier one. An existing entry keeps its first time and numbers.
  const wasUnknown = settings.get(unknownKey) !== null
  if (!wasUnknown) settings.set(unknownKey, { at: isoStamp(clock.now()), doc, z })
  try {
    const { result } = await itService(till).signVoid(sale, errand)
    settings.remove(unknownKey)
    const { fiscalReceiptNumber, wasFound } = result
    return {
      ok: true,
      ...(fiscalReceiptNumber !== undefined && { fiscalReceiptNumber }),
      ...(wasFound && { already_voided: true }),
    }
  } catch (error) {
    const code = error instanceof RtError ? error.code : undefined
    // Say the first attempt ended in OUTCOME_UNKNOWN and left its entry: a REFUND_NOT_ALLOWED now
    // means that the first one went through. Without that entry the same code is an ordinary
    // refusal.
    if (wasUnknown && code === 'REFUND_NOT_ALLOWED') {
      settings.remove(unknownKey)
      return { ok: true, already_voided: true }
    }
    // A printer that voids nothing has voided nothing before either.
    const isUnknown = wasUnknown && code !== 'VOID_UNSUPPORTED'
    // The entry stays, so the next attempt still knows of the doubt. After an uncertain attempt,
    // another error says nothing about what that one did.
    if (isUnknown || code === 'OUTCOME_UNKNOWN') return refused(messageOf(error), 'VOID_OUTCOME_UNKNOWN')
    settings.remove(unknownKey)
    return refused(messageOf(error), code)
  }
}
