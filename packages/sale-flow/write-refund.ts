import { chosenQty } from '@zoltpos/bill/settled'
import { queueLoyaltyAdjust } from '@zoltpos/cloud-sync/people/loyalty'
import { queueGiftHoldCommits } from '@zoltpos/cloud-sync/tenders/gift-holds'
import type { SignedRecord } from '@zoltpos/fiscal-engine/signed-record'
import { logActivity } from '@zoltpos/local-db/activity'
import type { Db, Tx } from '@zoltpos/local-db/store'
import { storedJson } from '@zoltpos/local-db/stored-json'
import { lineNet } from '@zoltpos/pos-core/bill'
import { isCreditNote } from '@zoltpos/pos-core/cart-lines'
import { numberOf, r2 } from '@zoltpos/pos-core/money'
import { hasEnded } from '@zoltpos/pos-core/order-status'
import { legacyTotalsFromLines, sumPayments } from '@zoltpos/pos-core/payments'
import {
  KEPT,
  NOTHING_SETTLED,
  type Settled,
  settledFrom,
  shareOf,
  sumOfAmounts,
} from '@zoltpos/pos-core/settled'
import { negativeVat, type VatBreakdown, vatOnReceipt } from '@zoltpos/pos-core/vat'
import { applyRefundLoyalty } from '@zoltpos/pos-services/customers/loyalty'
import { orderById } from '@zoltpos/pos-services/orders/bill/order'
import type { RefundedLine } from '@zoltpos/pos-services/orders/bill/stock'
import { creditGiftCards, creditNote } from '@zoltpos/pos-services/orders/money/back-to-cards-and-notes'
import { keepTaken } from '@zoltpos/pos-services/orders/money/back-when-voided'
import { leftOfOrder } from '@zoltpos/pos-services/orders/money/due'
import { returnSparePoints } from '@zoltpos/pos-services/orders/money/ending'
import { recomputePaidAmount } from '@zoltpos/pos-services/orders/money/paid-by-receipts'
import { takeRefundedOff } from '@zoltpos/pos-services/orders/paid-ahead'
import { bcastTableForOrder } from '@zoltpos/pos-services/orders/peers/announce'
import { type ReceiptRow, receiptById } from '@zoltpos/receipt/receipt-row'
import type { FiscalAnswer } from '@zoltpos/till/fiscal'
import type { Till } from '@zoltpos/till/till'
import { linkFdmEvent } from './fiscal-links'
import { unitsOf } from './items-of-sale'
import type { RefundRequest } from './prepare-refund'
import type { CardsTakenBack } from './refund-gift-cards'
import { isToBeFetched, refundPoints, shareBack } from './refund-points'
import { wholeLines } from './refund-slip'
import { putBack } from './refund-stock'
import { type PreparedRefund, paymentsOf } from './ways-back'
import { type WrittenReceipt, writeReceipt } from './write-receipt'

export interface AskedRefund {
  refund: PreparedRefund
  request: RefundRequest & { method: ReceiptRow['payment_method'] }
  /** Sold gift cards that are paid out. */
  cards?: CardsTakenBack
}

/** A refund as the till's books keep it: a receipt of its own, with its stock and loyalty. */
export const REFUND: SignedRecord<AskedRefund, FiscalAnswer, WrittenReceipt> = {
  kind: 'refund',
  keyOf: ({ request }) => request,
  write: writeRefund,
  announce(till, _, { refund: { source } }) {
    const { id, status } = orderById(till.db, source.order_id)!
    if (hasEnded(status)) return
    bcastTableForOrder(till, id)
  },
  trace: ({ refund, request }, signed) => ({
    staff_id: request.staffId,
    action: 'receipt.write_failed',
    entity: 'order',
    entity_id: refund.source.order_id,
    details: { total: -refund.total, fiscal_footer: signed?.fdm?.footer ?? [], rt_ref: null },
  }),
}

function writeRefund(till: Till, tx: Tx, { refund, request, cards }: AskedRefund, { fdm }: FiscalAnswer) {
  const { source, total, lines } = refund
  const { method, reason, staffId } = request
  const payments = paymentsOf(refund, method)
  const { payment_method, amount_cash, amount_card } = legacyTotalsFromLines(payments)
  const order = orderById(tx, source.order_id)!
  const isOpen = !hasEnded(order.status)
  const now = till.clock.now()
  const isFetchedLater = isToBeFetched(tx, order, refund, now)
  const owed = isFetchedLater ? leftOfOrder(tx, order.id, now).due : 0
  const notes = lines.filter(({ src }) => isCreditNote(src))
  // Of a dish that guests shared, the part of this one.
  const takenOff = lines.map(({ src, qty }) =>
    isFetchedLater && !isCreditNote(src)
      ? { order_item_id: src.id, qty: (qty * unitsOf(source, src)) / src.qty }
      : null,
  )
  const points = isOpen && !isFetchedLater ? [] : refundPoints(till, tx, refund)
  const written = writeReceipt(
    tx,
    {
      order_id: source.order_id,
      payment_method: payments.length ? payment_method : 'voucher',
      amount_cash: 0 - amount_cash,
      amount_card: 0 - amount_card,
      amount_change: 0,
      total: 0 - total,
      vat_breakdown: fdm?.vat ?? vatGivenBack(refund),
      notes: `RESO scontrino ${source.receipt_number}/${source.receipt_year}${reason ? ` — ${reason}` : ''}`,
      fiscal_footer: fdm?.footer ?? [],
      rt_ref: null,
      lottery_code: null,
      refund_of: source.id,
      // On an open bill they stay sold until they are taken off.
      split_lines: isOpen
        ? storedLines(refund).map((line, at) => ({
            ...line,
            stock_back: 0,
            variant_back: 0,
            taken_off: takenOff[at]?.qty,
          }))
        : putBack(tx, source, new Map(lines.map(({ src }) => [src.id, src.qty])), storedLines(refund)),
      split_mode: 'refund',
      settled: isOpen ? takenBack(tx, refund, isFetchedLater) : null,
      training: false,
      cloud_status: 'pending',
    },
    payments.map((line) => ({ ...line, amount: -line.amount })),
    { now, log: till.log },
  )
  linkFdmEvent(tx, till.log, fdm?.eventId, written.id, 'refund')
  if (isOpen) recomputePaidAmount(tx, source.order_id)
  if (isFetchedLater) {
    const credited = notes.map(({ src, qty, unitEff }) => ({
      order_item_id: src.id,
      qty: r2(-qty * unitEff),
    }))
    takeRefundedOff(till, tx, order.id, chosenQty(takenOff), chosenQty(credited))
    points.push(...returnSparePoints(till, tx, orderById(tx, order.id)!))
    leaveNoMoreDue(tx, order.id, written.id, owed, now)
  }
  takeLoyaltyBack(tx, till, source, written.id, total)
  const byGiftCards = sumPayments(payments.filter(({ media }) => media === 'gift_card'))
  keepTaken(tx, written.id, {
    payments: [
      // On an open bill they go on paying.
      ...(isOpen ? [] : notes).flatMap(({ src, qty, unitEff }) =>
        creditNote(tx, { ...src, order_id: source.order_id }, -qty * unitEff),
      ),
      ...creditGiftCards(tx, source.id, byGiftCards),
    ],
    points,
    debits: cards ? [...cards.debits, ...queueGiftHoldCommits(tx, cards.holds).values()] : [],
  })
  logActivity(till, {
    staff_id: staffId,
    action: 'receipt.refund',
    entity: 'receipt',
    entity_id: written.id,
    details: {
      refund_of: source.id,
      original_number: source.receipt_number,
      total: -total,
      method,
      reason,
    },
  })
  return written
}

/** While its order goes on, what came back is owed again; a credit note that gets its money back has paid what is left. */
function takenBack(db: Db, refund: PreparedRefund, isFetchedLater: boolean): Settled {
  const { source, lines } = refund
  const settled = settledFrom(storedJson(source.settled)) ?? NOTHING_SETTLED
  const owed = isFetchedLater ? lines.filter(({ src }) => !isCreditNote(src)) : lines
  const back = owed.map(({ src, qty, unitEff }) => ({
    order_item_id: src.id,
    qty:
      -numberOf(settled.qty[src.id]) * (isCreditNote(src) ? (qty * unitEff) / lineNet(src) : qty / src.qty),
  }))
  return { ...shareOf(settled, -offersBack(db, refund, settled)), qty: chosenQty(back) }
}

/**
 * A promotion lowers one dish, but all of them have paid for less: whoever comes for the rest has paid what that costs
 * without the others.
 */
function leaveNoMoreDue(tx: Tx, orderId: string, refundId: string, owed: number, now: number) {
  const more = r2(leftOfOrder(tx, orderId, now).due - owed)
  if (!(more > 0)) return
  const settled = settledFrom(storedJson(receiptById(tx, refundId)?.settled)) ?? NOTHING_SETTLED
  const promos = { ...settled.promos, [KEPT]: numberOf(settled.promos?.[KEPT]) + more }
  tx.prepare('UPDATE receipts SET settled = ? WHERE id = ?').run(
    JSON.stringify({ ...settled, promos }),
    refundId,
  )
  recomputePaidAmount(tx, orderId)
}

/** Which part of what promotions took off a sale. */
function offersBack(db: Db, refund: PreparedRefund, { promos = {} }: Settled): number {
  const signed = refund.lines.filter(({ src }) => src.offers !== undefined)
  if (!signed.length) return shareBack(db, refund)
  const back = signed.reduce((sum, { src, qty }) => sum + (src.offers! * qty) / src.qty, 0)
  return back / (sumOfAmounts(promos) || 1)
}

const storedLines = ({ lines }: PreparedRefund): RefundedLine[] =>
  lines.map(({ src, qty, unitEff }) => ({
    order_item_id: src.id,
    product_id: src.product_id,
    product_name: `RESO ${src.product_name}`,
    qty: -qty,
    unit_price: unitEff,
    vat_rate: src.vat_rate,
    notes: null,
  }))

/**
 * Computed as the bill of what comes back, then turned round: a credit line among the goods would otherwise end up
 * at the wrong rate.
 */
function vatGivenBack({ lines, total }: PreparedRefund): VatBreakdown {
  const bill = vatOnReceipt(
    wholeLines(lines).map(({ src, worth }) => ({ qty: 1, unit_price: worth, vat_rate: src.vat_rate })),
    total,
  )
  return negativeVat(bill)
}

function takeLoyaltyBack(tx: Tx, till: Till, source: ReceiptRow, refundId: string, refundTotal: number) {
  const taken = tx.attempt(() => {
    const points = applyRefundLoyalty(tx, {
      origReceiptId: source.id,
      refundReceiptId: refundId,
      refundTotal,
    })
    if (points > 0) queueLoyaltyAdjust(tx, source.loyalty_customer_id, -points, 'refund')
  })
  if (!taken.ok) till.log.error('[loyalty] refund reversal failed:', taken.error)
}
