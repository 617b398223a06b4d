import { rtIsEnabled } from '@zoltpos/fiscal-engine/devices'
import type { ItalianPrinter } from '@zoltpos/till/fiscal'
import { rtRefundIfEnabled } from './refund'
import { rtSignSaleIfEnabled } from './sale'
import { itService, type RtTill } from './service'
import { rtVoidReceipt } from './void'

/** The shop's Italian fiscal printer, whatever it speaks; a till without one does as if nothing was asked. */
export const italianPrinter = (till: RtTill): ItalianPrinter => ({
  // Nothing that this printer did can be looked up later yet.
  settle: async () => {},
  signSale: (sale) => rtSignSaleIfEnabled(till, sale),
  refund: (refund) => rtRefundIfEnabled(till, refund),
  voidReceipt: (receiptId, typed) => rtVoidReceipt(till, receiptId, typed),
  zReport: async () => (rtIsEnabled(till.db) ? itService(till).ask('printZReport') : null),
})
