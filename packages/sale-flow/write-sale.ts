import { hasBackOffice } from '@zoltpos/cloud-sync/line/connected'
import {
  holdCommitsFromPayments,
  holdIdsOf,
  queueGiftHoldCommits,
  queueGiftHoldReleases,
  takeOrderGiftHolds,
} from '@zoltpos/cloud-sync/tenders/gift-holds'
import { salesAreSigned } from '@zoltpos/fiscal-engine/devices'
import { fiscalize, persistFiscalResult } from '@zoltpos/fiscal-engine/documents'
import { loadMerchantProfile } from '@zoltpos/fiscal-engine/merchant-profile'
import { fiscalFooterLines, rtRefJson, type SaleSignature } from '@zoltpos/fiscal-engine/outcome'
import { logActivity } from '@zoltpos/local-db/activity'
import type { Tx } from '@zoltpos/local-db/store'
import { messageOf } from '@zoltpos/pos-core/message-of'
import { isoStamp } from '@zoltpos/pos-core/time'
import { applySaleLoyalty } from '@zoltpos/pos-services/customers/loyalty'
import { closeWhenPaid } from '@zoltpos/pos-services/orders/due'
import { spendPayments } from '@zoltpos/pos-services/orders/money-taken'
import { type Order, orderById } from '@zoltpos/pos-services/orders/order'
import { recomputePaidAmount } from '@zoltpos/pos-services/orders/paid'
import { applyOrderInventory } from '@zoltpos/pos-services/orders/stock'
import { keepSalePricing } from '@zoltpos/receipt/sale-pricing'
import { settleCharges } from '@zoltpos/terminals/card-charges'
import type { Till } from '@zoltpos/till/till'
import type { CheckedSale } from './checked-sale'
import type { CreatedReceipt } from './created-receipt'
import { linkFdmEvent } from './fiscal-links'
import { forgetSignedSale, type SaleAtDevice } from './signed-sales'
import { type NewReceipt, writeReceipt } from './write-receipt'

type WritingTill = Pick<Till, 'db' | 'settings' | 'clock' | 'log' | 'cloud'>

export interface WrittenSale {
  answer: CreatedReceipt
  training: boolean
  hasGiftHolds: boolean
  earnedPoints: boolean
  /** The order, when this was the last that it owed. */
  paid: Order | null
}

/**
 * Everything that a sale leaves behind, in one transaction. After this the receipt stands: what follows it (the
 * upload, pushes to the back office) can be done by a later start of the till.
 */
export function writeSale(till: WritingTill, kept: SaleAtDevice): WrittenSale {
  const signed = kept.signed ?? { fdm: null, rt: null }
  const receipt = receiptOf(till, kept.sale, signed)
  try {
    return till.db.write((tx) => write(tx, till, kept, signed, receipt))
  } catch (error) {
    const { total, fiscal_footer, rt_ref } = receipt
    logActivity(till, {
      action: 'receipt.write_failed',
      entity: 'order',
      entity_id: receipt.order_id,
      details: { total, fiscal_footer, rt_ref, error: messageOf(error) },
    })
    throw error
  }
}

function receiptOf(
  till: WritingTill,
  { order_id, total, split_lines, request }: CheckedSale,
  signed: SaleSignature,
): NewReceipt {
  const training = signed.fdm?.training === true
  return {
    order_id,
    payment_method: request.payment_method,
    amount_cash: request.amount_cash,
    amount_card: request.amount_card,
    amount_change: request.amount_change,
    total,
    vat_breakdown: request.vat_breakdown ?? {},
    notes: request.notes ?? null,
    fiscal_footer: fiscalFooterLines(signed),
    rt_ref: rtRefJson(signed.rt, till.clock.now()),
    lottery_code: String(request.lottery_code ?? '').trim() || null,
    refund_of: null,
    split_lines,
    split_mode: (split_lines && request.split_mode) || null,
    training,
    cloud_status: training || !hasBackOffice(till) ? 'disabled' : 'pending',
  }
}

function write(
  tx: Tx,
  till: WritingTill,
  { sale, verdict }: SaleAtDevice,
  signed: SaleSignature,
  receipt: NewReceipt,
): WrittenSale {
  const now = till.clock.now()
  const { order_id, total, payment_method, training } = receipt
  const { id, receipt_number } = writeReceipt(tx, receipt, sale.payments, { now, log: till.log, verdict })
  recomputePaidAmount(tx, order_id)
  tx.attempt(() => keepSalePricing(tx, id, order_id, now, sale.request.promo_total !== 0))
  noteSplitProgress(tx, sale)
  const hasGiftHolds = settleGiftHolds(tx, sale, training)
  const document = recordFiscalDocument(tx, till, id, signed)
  if (!training) {
    tx.prepare("UPDATE settings SET value = ?, updated_at = ? WHERE key = 'receipt_counter'").run(
      String(receipt_number),
      isoStamp(now),
    )
    applyOrderInventory(tx, order_id)
  }
  const earnedPoints = !training && earnLoyalty(tx, till, id, sale)
  const order = orderById(tx, order_id)!
  // With the receipt: an order that waited for somebody to close it would take in the next customer's goods.
  const paid = closeWhenPaid(tx, order, now, sale.request.promo_total)
  // The module has the whole sale now; before, it would have been told of the order's lines once more.
  if (paid) tx.prepare('DELETE FROM fdm_order_lines WHERE order_id = ?').run(order_id)
  if (!paid) spendPayments(tx, order, sale.request.payments ?? [])
  logActivity(till, {
    action: 'receipt.create',
    entity: 'receipt',
    entity_id: id,
    details: { total, payment_method, receipt_number, order_id },
  })
  if (salesAreSigned(tx)) forgetSignedSale(tx, order_id)
  settleCharges(tx, order_id, sale.payments)
  const { fdm, rt } = signed
  return {
    answer: { id, receipt_number, ...document, fdm, rt },
    training,
    hasGiftHolds,
    earnedPoints,
    paid: paid ? order : null,
  }
}

function noteSplitProgress(tx: Tx, { order_id, request }: CheckedSale) {
  const { split_people, split_paid_slices } = request
  if (split_people == null && split_paid_slices == null) return
  tx.prepare(
    `UPDATE orders SET split_people = COALESCE(?, split_people),
       split_paid_slices = COALESCE(?, split_paid_slices) WHERE id = ?`,
  ).run(split_people, split_paid_slices, order_id)
}

/** Holds of gift cards are debited with the receipt; a training sale gives them back. */
function settleGiftHolds(tx: Tx, { order_id, request }: CheckedSale, training: boolean): boolean {
  const paid = holdCommitsFromPayments(request.payments)
  const ids = new Set(holdIdsOf(paid))
  const onOrder = takeOrderGiftHolds(tx, order_id).filter((hold) => !ids.has(hold.hold_id))
  const holds = [...paid, ...onOrder]
  if (training) queueGiftHoldReleases(tx, holdIdsOf(holds))
  else queueGiftHoldCommits(tx, holds)
  return holds.length > 0
}

// Neither undoes a receipt: the device has signed, and the activity log keeps what it said.
function recordFiscalDocument(
  tx: Tx,
  { clock, log }: WritingTill,
  receiptId: string,
  signed: SaleSignature,
): Pick<CreatedReceipt, 'fiscal_status' | 'fiscal_document_id'> {
  linkFdmEvent(tx, log, signed.fdm?.eventId, receiptId)
  const written = tx.attempt(() => {
    const merchant = loadMerchantProfile(tx)
    const result = fiscalize(merchant, signed)
    return persistFiscalResult(tx, { receiptId, country: merchant.country, result, now: clock.now() })
  })
  if (written.ok) return { fiscal_status: written.value.status, fiscal_document_id: written.value.documentId }
  log.error('[fiscal] fiscalize failed unexpectedly', written.error)
  return { fiscal_status: 'failed' }
}

function earnLoyalty(
  tx: Tx,
  till: WritingTill,
  receiptId: string,
  { order_id, total }: CheckedSale,
): boolean {
  const loyaltyOn =
    tx.prepare("SELECT 1 FROM feature_flags WHERE key = 'module.loyalty' AND enabled = 1").get() !== undefined
  const rate = till.settings.number('loyalty_points_per_euro', 1) || 1
  const earned = tx.attempt(() =>
    applySaleLoyalty(tx, { orderId: order_id, receiptId, total, loyaltyOn, rate }),
  )
  if (!earned.ok) {
    till.log.error('[loyalty] earn failed:', earned.error)
    return false
  }
  if (!earned.value?.earned) return false
  logActivity(till, {
    action: 'loyalty.earn',
    entity: 'customer',
    entity_id: earned.value.customerId,
    details: { receipt_id: receiptId, points: earned.value.earned, total },
  })
  return true
}
