/*
 * Builds the document for a refund and has it signed by the same service as a sale. The reference
 * to the original is settled first, so nothing is sent while its closure or document number is
 * unknown. Errors from there on come back as refusals, not exceptions.
 */
import { rtIsEnabled } from '@zoltpos/fiscal-engine/devices'
import type { Errand } from '@zoltpos/local-db/errands'
import { RtError } from '@zoltpos/pos-core/fiscal-italy/rt-error'
import { messageOf } from '@zoltpos/pos-core/message-of'
import type { ItalianPrinter, RtRefund } from '@zoltpos/till/fiscal'
import { onlyPayment, refundPayment } from './payments'
import { parseStoredRtRef, referenceOf, refused } from './reference'
import { creditsLast } from './sale-lines'
import { itService, type RtTill } from './service'

/** Prints the document that gives a sale, or some of it, back. */
export async function rtRefundIfEnabled(
  till: RtTill,
  { receiptId, rtRef, createdAt, rtZ, rtDoc, items, payments }: RtRefund,
  errand: Errand,
): ReturnType<ItalianPrinter['refund']> {
  const stored = parseStoredRtRef(rtRef)
  // A sale signed by the simulator has no paper to refer to, so its refund succeeds without a
  // document, as it does with the printer switched off.
  if (!rtIsEnabled(till.db) || stored?.isSimulated) return { ok: true }
  const found = referenceOf('refund', stored, { z: rtZ, doc: rtDoc }, createdAt)
  if (!found.ok) return found
  const { refundRef } = found
  try {
    const document = {
      items: creditsLast(items),
      payments: payments.length
        ? payments.map(({ media, amount }) => refundPayment(till.db, receiptId, media, amount))
        : [onlyPayment(null, 0)],
      refundRef,
    }
    await itService(till).signSale(document, errand, true)
    return { ok: true }
  } catch (error) {
    // Only an RtError has a code to pass on; others give just their message.
    return refused(messageOf(error), error instanceof RtError ? error.code : undefined)
  }
}
