import { orderLinesOf } from '@zoltpos/cloud-sync/receipts/receipt-record'
import { uploadReceiptAsync } from '@zoltpos/cloud-sync/receipts/receipt-upload'
import type { SaleRequest } from '@zoltpos/pos-core/sale'
import { perTill } from '@zoltpos/runtime/memory'
import { within } from '@zoltpos/runtime/within'
import type { Till } from '@zoltpos/till/till'
import { receiptPdf } from './receipt-pdf'

const answering = perTill(() => ({ isLate: false }))

/** It kept a sale waiting in vain; the next ones don't wait until it answers in time again. */
export const answersLate = (till: Till): boolean => answering(till).isLate

/**
 * Hands a new receipt to the back office. The ticket carries the link of its online copy, so printing waits a little
 * for it; the rest happens behind.
 */
export async function uploadSale(till: Till, receiptId: string, sale: SaleRequest, patienceMs: number) {
  const memory = answering(till)
  const begun = till.clock.now()
  const upload = uploadReceiptAsync(till, receiptId, {
    // Also for a part of a split bill: only the order's own lines name the gift cards that were sold.
    items: orderLinesOf(till.db, receiptId, sale.order_id),
    renderPdf: (ticket) => receiptPdf(till, receiptId, ticket),
  })
  const done = upload.then(() => {
    memory.isLate = till.clock.now() - begun > patienceMs
    return true
  })
  if (!till.cloud.online() || memory.isLate) return
  if (!(await within(till.clock, patienceMs, done))) memory.isLate = true
}
