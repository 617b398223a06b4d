import { noteLateVoid } from '@zoltpos/closure/late-changes'
import { queueLoyaltyAdjust } from '@zoltpos/cloud-sync/people/points-told'
import type { Tx } from '@zoltpos/local-db/store'
import { storedList } from '@zoltpos/local-db/stored-json'
import { hasEnded } from '@zoltpos/pos-core/order-status'
import { readStamp } from '@zoltpos/pos-core/time'
import { undoReceiptLoyalty } from '@zoltpos/pos-services/customers/loyalty'
import { orderById } from '@zoltpos/pos-services/orders/bill/order'
import { recalcOrderTotal } from '@zoltpos/pos-services/orders/bill/order-total'
import {
  type RefundedLine,
  releaseOrderVariants,
  restoreAppliedInventory,
} from '@zoltpos/pos-services/orders/bill/stock'
import { takeCreditedAgain } from '@zoltpos/pos-services/orders/money/back-to-cards-and-notes'
import {
  refundGiftCards,
  refundTaken,
  refundTakenBy,
} from '@zoltpos/pos-services/orders/money/back-when-voided'
import { releaseCreditNotes } from '@zoltpos/pos-services/orders/money/credit-notes'
import { hasValidReceipt, recomputePaidAmount } from '@zoltpos/pos-services/orders/money/paid-by-receipts'
import {
  euroPerPoint,
  givePointsBack,
  takePoints,
} from '@zoltpos/pos-services/orders/money/points-and-coupons'
import { putRefundedOn } from '@zoltpos/pos-services/orders/paid-ahead'
import type { ReceiptRow } from '@zoltpos/receipt/receipt-row'
import type { Till } from '@zoltpos/till/till'
import { takeOutAgain } from './refund-stock'

/** Takes back the loyalty and stock of the order's voided receipts, each once. Answers how many there were. */
export function applyVoidEffects(tx: Tx, orderId: string): number {
  const voided = tx
    .prepare<ReceiptRow>('SELECT * FROM receipts WHERE order_id = ? AND voided = 1 AND void_applied = 0')
    .all(orderId)
  for (const receipt of voided) {
    const undone = undoReceiptLoyalty(tx, receipt)
    if (undone?.delta) {
      const reason = receipt.refund_of ? 'refund voided' : 'receipt voided'
      queueLoyaltyAdjust(tx, undone.customerId, undone.delta, reason)
    }
    noteLateVoid(tx, receipt, readStamp(receipt.voided_at) ?? 0)
    if (receipt.refund_of) {
      takeOutAgain(tx, orderId, storedList<RefundedLine>(receipt.split_lines))
      takeCreditedAgain(tx, orderId, receipt.refund_of, receipt.id)
      putRefundedOn(tx, receipt)
      // The gift card that came back is its owner's again.
      refundTakenBy(tx, receipt.id)
    }
    tx.prepare('UPDATE receipts SET void_applied = 1 WHERE id = ?').run(receipt.id)
  }
  return voided.length
}

/** Brings an order in line with the receipts it still has. */
export function realignOrderAfterVoid(till: Pick<Till, 'settings'>, tx: Tx, orderId: string) {
  if (!orderId) return
  recomputePaidAmount(tx, orderId)
  applyVoidEffects(tx, orderId)
  refundGiftCards(tx, orderId)
  if (hasValidReceipt(tx, orderId)) return
  restoreAppliedInventory(tx, orderId)
  const order = orderById(tx, orderId)!
  // Its goods stay on the bill, and its credit notes and points go on paying.
  if (!hasEnded(order.status)) return
  releaseOrderVariants(tx, orderId)
  // Somebody else may have paid with them, too.
  if (!(order.paid_amount > 0)) {
    releaseCreditNotes(tx, orderId)
    givePointsBack(tx, orderId, takePoints(tx, order, euroPerPoint(till)))
    recalcOrderTotal(tx, orderId)
  }
  refundTaken(tx, orderId)
}
