/*
 * Binds the sale, refund, void and report functions to one till, behind the interface that the
 * rest of the till uses. Whether the printer is on is looked up at each call, so switching it
 * needs no new object.
 */
import { rtIsEnabled } from '@zoltpos/fiscal-engine/devices'
import type { ItalianPrinter } from '@zoltpos/till/fiscal'
import { rtRefundIfEnabled } from './refund'
import { rtSignSaleIfEnabled } from './sale'
import { itService, type RtTill, settlePrinter } from './service'
import { missingForVoid, rtVoidReceipt } from './void'

/** The shop's Italian fiscal printer, whatever it speaks; a till without one does as if nothing was asked. */
export const italianPrinter = (till: RtTill): ItalianPrinter => ({
  settle: () => settlePrinter(till),
  signSale: (sale, errand) => rtSignSaleIfEnabled(till, sale, errand),
  refund: (refund, errand) => rtRefundIfEnabled(till, refund, errand),
  missingForVoid: (receiptId, typed) => missingForVoid(till.db, receiptId, typed),
  voidReceipt: (receiptId, typed, errand) => rtVoidReceipt(till, receiptId, typed, errand),
  zReport: async () => (rtIsEnabled(till.db) ? itService(till).ask('printZReport') : null),
  // A printer that is off, or whose status request fails, counts as not ready; this doesn't reject
  // when the request does.
  isReady: async () =>
    rtIsEnabled(till.db) &&
    itService(till)
      .ask('status')
      .then(
        ({ ok }) => ok,
        () => false,
      ),
})
