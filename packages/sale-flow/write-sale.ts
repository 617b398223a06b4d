import { randomUUID } from 'node:crypto'
import { cashStep } from '@zoltpos/bill/rounding'
import { settledBy } from '@zoltpos/bill/settled'
import type { OrderBill } from '@zoltpos/bill/totals'
import { hasBackOffice } from '@zoltpos/cloud-sync/line/connected'
import { noteSalePoints } from '@zoltpos/cloud-sync/people/points-told'
import {
  holdCommitsFromPayments,
  holdIdsOf,
  queueCreditNoteCommits,
  queueGiftHoldCommits,
  queueGiftHoldReleases,
  takeOrderGiftHolds,
} from '@zoltpos/cloud-sync/tenders/gift-holds'
import { rtIsEnabled } from '@zoltpos/fiscal-engine/devices'
import { fiscalize, persistFiscalResult } from '@zoltpos/fiscal-engine/documents'
import { loadMerchantProfile } from '@zoltpos/fiscal-engine/merchant-profile'
import { fiscalFooterLines, rtRefJson, type SaleSignature } from '@zoltpos/fiscal-engine/outcome'
import type { SignedRecord } from '@zoltpos/fiscal-engine/signed-record'
import type { GateVerdict } from '@zoltpos/integrity/gate'
import { logActivity } from '@zoltpos/local-db/activity'
import type { Db, Tx } from '@zoltpos/local-db/store'
import { r2, roundToCashStep } from '@zoltpos/pos-core/money'
import { normalizeMedia, type PaymentLine } from '@zoltpos/pos-core/payments'
import { addSettled, openPartOf, type Settled } from '@zoltpos/pos-core/settled'
import { isoStamp } from '@zoltpos/pos-core/time'
import { vatOnReceipt } from '@zoltpos/pos-core/vat'
import { applySaleLoyalty } from '@zoltpos/pos-services/customers/loyalty'
import { type Order, orderById } from '@zoltpos/pos-services/orders/bill/order'
import { applyOrderInventory, releaseOrderVariants } from '@zoltpos/pos-services/orders/bill/stock'
import {
  keepTaken,
  notesPaid,
  type TakenByReceipt,
} from '@zoltpos/pos-services/orders/money/back-when-voided'
import { billShown, leftOfBill } from '@zoltpos/pos-services/orders/money/due'
import { closeWhenPaid, returnSparePoints } from '@zoltpos/pos-services/orders/money/ending'
import { recomputePaidAmount } from '@zoltpos/pos-services/orders/money/paid-by-receipts'
import { couponOn } from '@zoltpos/pos-services/orders/money/points-and-coupons'
import {
  isSamePayment,
  spendPayments,
  waitingAmong,
} from '@zoltpos/pos-services/orders/money/waiting-payments'
import { bcastTableForOrder } from '@zoltpos/pos-services/orders/peers/announce'
import { reportPaid } from '@zoltpos/pos-services/orders/peers/report-paid'
import { forgetSigned } from '@zoltpos/pos-services/orders/peers/signed-lines'
import { noteCompany } from '@zoltpos/receipt/merchant'
import { paperNumberOf } from '@zoltpos/receipt/paper-number'
import { keepSalePricing, orderLines } from '@zoltpos/receipt/sale-pricing'
import { settleCharges } from '@zoltpos/terminals/card-charges'
import type { FiscalAnswer } from '@zoltpos/till/fiscal'
import type { Till } from '@zoltpos/till/till'
import type { CheckedSale } from './checked-sale'
import type { CreatedReceipt } from './created-receipt'
import { linkFdmEvent } from './fiscal-links'
import { chosenIn, linesToPrint, linesToSell, type PrintedLine } from './lines-to-sell'
import { takeNotes } from './notes-taken'
import { type NewReceipt, writeReceipt } from './write-receipt'

export interface AskedSale {
  sale: CheckedSale
  verdict: GateVerdict | null
  /** The order's lines, where a printer puts them on paper. */
  printed: PrintedLine[] | null
}

export const askedSale = (db: Db, sale: CheckedSale, verdict: GateVerdict | null): AskedSale => ({
  sale,
  verdict,
  printed: rtIsEnabled(db) ? linesToPrint(db, sale.order_id) : null,
})

/** They say who asks, and when. */
const NOT_ASKED = {
  integrity_grant: undefined,
  order_revision: undefined,
  payment_id: undefined,
  priced_at: undefined,
}

/** Guests may change how they pay what is on paper already; the module signs that too. */
function keyOf({ sale: { total, split_lines, request }, printed }: AskedSale) {
  return printed ? [total, split_lines, request.split_paid_slices, printed] : { ...request, ...NOT_ASKED }
}

interface WrittenSale {
  answer: CreatedReceipt
  training: boolean
  hasGiftHolds: boolean
  /** The order, when this was the last that it owed. */
  paid: Order | null
}

/**
 * Everything that a sale leaves behind. After this the receipt stands: what follows it (the upload, pushes to the back
 * office) can be done by a later start of the till.
 */
export const SALE: SignedRecord<AskedSale, FiscalAnswer, WrittenSale> = {
  kind: 'sale',
  keyOf,
  write,
  trace({ sale: { order_id, total } }, signed, askedAt) {
    const fiscal_footer = signed ? fiscalFooterLines(signed) : []
    const rt_ref = signed && rtRefJson(signed.rt, askedAt)
    return {
      action: 'receipt.write_failed',
      entity: 'order',
      entity_id: order_id,
      details: { total, fiscal_footer, rt_ref },
    }
  },
  /** The other tills hear of every payment: the one that takes the rest of a bill must know what is paid already. */
  announce(till, { hasGiftHolds, paid }, { sale }) {
    if (hasGiftHolds) till.cloud.flush('giftHolds')
    if (paid) reportPaid(till, paid)
    else bcastTableForOrder(till, sale.order_id)
  },
  isAskedAgain: true,
}

function receiptOf(
  till: Till,
  { order_id, total, payments, split_lines, request }: CheckedSale,
  signed: SaleSignature,
  { due, lines, settled }: OrderBill,
  charged: Settled,
): NewReceipt {
  const training = signed.fdm?.training === true
  // Credit notes may have been trimmed since the register worked it out.
  const isFree = !total && roundToCashStep(due, cashStep(till.db, request.cash_rounding)) === 0
  const vat = isFree ? vatOnReceipt(openPartOf(lines, settled), 0) : request.vat_breakdown
  return {
    settled: charged,
    order_id,
    payment_method: !payments.length && hasCredit(till.db, order_id) ? 'voucher' : request.payment_method,
    amount_cash: request.amount_cash,
    amount_card: request.amount_card,
    amount_change: request.amount_change,
    total,
    vat_breakdown: signed.fdm?.vat ?? vat ?? {},
    notes: request.notes ?? null,
    fiscal_footer: fiscalFooterLines(signed),
    rt_ref: rtRefJson(signed.rt, till.clock.now()),
    lottery_code: String(request.lottery_code ?? '').trim() || null,
    refund_of: null,
    split_lines,
    split_mode: (split_lines && request.split_mode) || null,
    payment_id: request.payment_id,
    // The second share is one of two at least.
    split_people: request.split_people ?? request.split_paid_slices,
    training,
    cloud_status: training || !hasBackOffice(till) ? 'disabled' : 'pending',
  }
}

/** Credit notes and deposits are lines of the order. */
const hasCredit = (db: Db, orderId: string) =>
  db
    .prepare(
      `SELECT 1 FROM order_items
       WHERE order_id = ? AND unit_price < 0 AND (product_id IS NULL OR bottles IS NOT NULL)`,
    )
    .get(orderId) !== undefined

/** What the receipt settles of its bill; `lines` only where it doesn't sell the whole order. */
function chargedOf(tx: Tx, asked: AskedSale, bill: OrderBill) {
  const { order_id, total, request } = asked.sale
  const chosen = chosenIn(tx, asked, bill)
  const isPart = chosen !== null || Object.keys(bill.settled.qty).length > 0
  return {
    lines: isPart ? linesToSell(tx, order_id, bill, chosen) : null,
    settled: settledBy(bill, { total, chosen, coin: cashStep(tx, request.cash_rounding) }),
  }
}

function write(till: Till, tx: Tx, asked: AskedSale, signed: SaleSignature): WrittenSale {
  const { sale, verdict } = asked
  const { order_id, total, payments, request } = sale
  const now = till.clock.now()
  // Before the receipt: what it settles is what the earlier ones have left.
  const bill = billShown(tx, order_id, now, request)
  const charged = chargedOf(tx, asked, bill)
  const receipt = receiptOf(till, sale, signed, bill, charged.settled)
  const { training, payment_method } = receipt
  const { id, receipt_number } = writeReceipt(tx, receipt, payments, { now, log: till.log, verdict })
  recomputePaidAmount(tx, order_id)
  const { split_people } = request
  if (split_people) tx.prepare('UPDATE orders SET split_people = ? WHERE id = ?').run(split_people, order_id)
  const gift = settleGiftHolds(tx, sale, training, {
    ...receipt,
    settled: charged.settled,
    before: bill.settled,
  })
  const document = recordFiscalDocument(tx, till, id, signed)
  if (!training) {
    tx.prepare("UPDATE settings SET value = ?, updated_at = ? WHERE key = 'receipt_counter'").run(
      String(receipt_number),
      isoStamp(now),
    )
    applyOrderInventory(tx, order_id)
  }
  const sold = orderById(tx, order_id)!
  returnSparePoints(till, tx, sold, request)
  if (receipt.cloud_status === 'pending') noteSalePoints(tx, id, sold.customer_id)
  if (!training) earnLoyalty(tx, till, id, sale)
  const order = orderById(tx, order_id)!
  keepTaken(tx, id, takenOf(order, sale, gift))
  spendPayments(tx, order, request.payments ?? payments)
  settleCharges(tx, order_id, payments)
  // With the receipt: an order that waited for somebody to close it would take in the next customer's goods.
  const left = { ...bill, paid: r2(bill.paid + total), settled: addSettled(bill.settled, charged.settled) }
  const paid = closeWhenPaid(tx, order, now, () => leftOfBill(tx, left, request))
  if (paid) forgetSigned(tx, order_id)
  // An order that ends with its only receipt goes on saying what that sold.
  const lines = charged.lines ?? (paid ? null : orderLines(tx, order_id))
  // Entered at another till, the coupon may be news to this register.
  const coupon_code = couponOn(tx, order_id) ?? request.coupon_code
  keepSalePricing(tx, id, bill, { ...request, coupon_code }, lines)
  noteCompany(tx, now)
  // A variant's stock is taken as soon as it is in the cart.
  if (paid && training) releaseOrderVariants(tx, order_id)
  logActivity(till, {
    action: 'receipt.create',
    entity: 'receipt',
    entity_id: id,
    details: { total, payment_method, receipt_number, order_id },
  })
  const { fdm, rt } = signed
  const paper_number = fdm ? paperNumberOf(tx, id) : receipt_number
  return {
    answer: { id, receipt_number, paper_number, ...document, fdm, rt },
    training,
    hasGiftHolds: gift.holds > 0,
    paid: paid ? order : null,
  }
}

/** Holds of gift cards are debited with the receipt; a training sale gives them back. */
function settleGiftHolds(
  tx: Tx,
  { order_id, request, hasWholeNotes }: CheckedSale,
  training: boolean,
  receipt: Parameters<typeof takeNotes>[3],
) {
  const paid = holdCommitsFromPayments(request.payments)
  const ids = new Set(holdIdsOf(paid))
  const onOrder = takeOrderGiftHolds(tx, order_id).filter((hold) => !ids.has(hold.hold_id))
  const holds = [...paid, ...onOrder]
  if (training) {
    queueGiftHoldReleases(tx, holdIdsOf(holds))
    return { holds: holds.length, notes: [], debits: new Map<string, string>() }
  }
  const notes = hasWholeNotes ? onOrder : takeNotes(tx, order_id, onOrder, receipt)
  const debits = new Map([...queueGiftHoldCommits(tx, paid), ...queueCreditNoteCommits(tx, notes)])
  return { holds: holds.length, notes, debits }
}

/** `debits` names what became of each hold: of a gift card that paid, or of a credit note among the lines. */
function takenOf(
  order: Order,
  { request }: CheckedSale,
  { notes, debits }: ReturnType<typeof settleGiftHolds>,
): TakenByReceipt {
  const { payments = [] } = request
  const waiting = waitingAmong(order, payments)
  // A gift card, or a card at the terminal, may also pay at the moment of the sale.
  const others = payments
    .filter((line) => !waiting.some((one) => isSamePayment(one, line)))
    .flatMap((line): PaymentLine[] => {
      if (line.hold_id || line.redeem_id) return [{ ...line, id: randomUUID(), media: 'gift_card' }]
      return line.automatic && line.id ? [{ ...line, media: normalizeMedia(line.media) }] : []
    })
  return {
    payments: [...waiting, ...others].flatMap(({ hold_id, ...line }) => {
      const redeem_id = hold_id ? debits.get(hold_id) : line.redeem_id
      return redeem_id ? [{ ...line, redeem_id }] : hold_id ? [] : [line]
    }),
    debits: notesPaid(notes, debits),
  }
}

// Neither undoes a receipt: the device has signed, and the activity log keeps what it said.
function recordFiscalDocument(
  tx: Tx,
  { clock, log }: Till,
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

function earnLoyalty(tx: Tx, till: Till, receiptId: string, { order_id, total }: CheckedSale) {
  const loyaltyOn =
    tx.prepare("SELECT 1 FROM feature_flags WHERE key = 'module.loyalty' AND enabled = 1").get() !== undefined
  const rate = till.settings.number('loyalty_points_per_euro', 1) || 1
  const earned = tx.attempt(() =>
    applySaleLoyalty(tx, { orderId: order_id, receiptId, total, loyaltyOn, rate }),
  )
  if (!earned.ok) {
    till.log.error('[loyalty] earn failed:', earned.error)
    return
  }
  if (!earned.value?.earned) return
  logActivity(till, {
    action: 'loyalty.earn',
    entity: 'customer',
    entity_id: earned.value.customerId,
    details: { receipt_id: receiptId, points: earned.value.earned, total },
  })
}
