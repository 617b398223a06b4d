import { chosenQty } from '@zoltpos/bill/settled'
import { queueLoyaltyAdjust } from '@zoltpos/cloud-sync/people/loyalty'
import { queueGiftHoldCommits } from '@zoltpos/cloud-sync/tenders/gift-holds'
import type { SignedRecord } from '@zoltpos/fiscal-engine/signed-record'
import { logActivity } from '@zoltpos/local-db/activity'
import type { Db, Tx } from '@zoltpos/local-db/store'
import { storedJson } from '@zoltpos/local-db/stored-json'
import { lineNet } from '@zoltpos/pos-core/bill'
import { numberOf, r2 } from '@zoltpos/pos-core/money'
import { hasEnded } from '@zoltpos/pos-core/order-status'
import { DUST, NOTHING_SETTLED, type Settled, settledFrom, shareOf } from '@zoltpos/pos-core/settled'
import { negativeVat, type VatBreakdown, vatBreakdown } from '@zoltpos/pos-core/vat'
import { applyRefundLoyalty } from '@zoltpos/pos-services/customers/loyalty'
import { orderById } from '@zoltpos/pos-services/orders/bill/order'
import type { RefundedLine } from '@zoltpos/pos-services/orders/bill/stock'
import { keepTaken, refundCreditNotes } from '@zoltpos/pos-services/orders/money/back-when-voided'
import { recomputePaidAmount } from '@zoltpos/pos-services/orders/money/paid-by-receipts'
import type { ReceiptRow } from '@zoltpos/receipt/receipt-row'
import type { FiscalAnswer } from '@zoltpos/till/fiscal'
import type { Till } from '@zoltpos/till/till'
import { linkFdmEvent } from './fiscal-links'
import { itemsOfSale, type PreparedRefund, type RefundRequest, refundedTotal } from './prepare-refund'
import type { CardsTakenBack } from './refund-gift-cards'
import { putBack, refundedQtyByItem } from './refund-stock'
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
  trace: ({ refund, request }, signed) => ({
    staff_id: request.staffId,
    action: 'receipt.write_failed',
    entity: 'order',
    entity_id: refund.source.order_id,
    details: { total: -refund.total, fiscal_footer: signed?.fdm?.footer ?? [], rt_ref: null },
  }),
}

function writeRefund(till: Till, tx: Tx, { refund, request, cards }: AskedRefund, { fdm }: FiscalAnswer) {
  const { source, total } = refund
  const { method, reason, staffId } = request
  const goesOn = !hasEnded(orderById(tx, source.order_id)!.status)
  const written = writeReceipt(
    tx,
    {
      order_id: source.order_id,
      payment_method: method,
      amount_cash: method === 'cash' ? -total : 0,
      amount_card: method === 'card' ? -total : 0,
      amount_change: 0,
      total: -total,
      vat_breakdown: fdm?.vat ?? vatGivenBack(refund),
      notes: `RESO scontrino ${source.receipt_number}/${source.receipt_year}${reason ? ` — ${reason}` : ''}`,
      fiscal_footer: fdm?.footer ?? [],
      rt_ref: null,
      lottery_code: null,
      refund_of: source.id,
      // On a bill that goes on they stay sold until somebody takes them off.
      split_lines: goesOn
        ? storedLines(refund).map((line) => ({ ...line, stock_back: 0, variant_back: 0 }))
        : putBack(tx, source, new Map(refund.lines.map(({ src }) => [src.id, src.qty])), storedLines(refund)),
      split_mode: 'refund',
      settled: goesOn ? takenBack(refund) : null,
      training: false,
      cloud_status: 'pending',
    },
    [{ media: method === 'cash' ? 'cash' : 'card', amount: -total }],
    { now: till.clock.now(), log: till.log },
  )
  linkFdmEvent(tx, till.log, fdm?.eventId, written.id, 'refund')
  if (goesOn) {
    recomputePaidAmount(tx, source.order_id)
    // Or the last guest would pay for this one, too.
    if (source.split_mode && refundedTotal(tx, source.id) > source.total - 0.005)
      tx.prepare(
        'UPDATE orders SET split_paid_slices = MAX(0, COALESCE(split_paid_slices, 0) - 1) WHERE id = ?',
      ).run(source.order_id)
  } else if (isAllBack(tx, source.order_id)) refundCreditNotes(tx, source.order_id)
  takeLoyaltyBack(tx, till, source, written.id, total)
  if (cards) {
    const debits = [...cards.debits, ...queueGiftHoldCommits(tx, cards.holds).values()]
    keepTaken(tx, written.id, { payments: [], debits })
  }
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

/** Nothing that an order sold is left with its guests. */
const isAllBack = (db: Db, orderId: string): boolean =>
  !orderById(db, orderId)!.peer_paid_amount &&
  db
    .prepare<ReceiptRow>(
      'SELECT * FROM receipts WHERE order_id = ? AND refund_of IS NULL AND COALESCE(voided, 0) = 0',
    )
    .all(orderId)
    .every((sale) => {
      const back = refundedQtyByItem(db, sale.id)
      return itemsOfSale(db, sale).every((line) => !lineNet(line) || (back[line.id] ?? 0) > line.qty - DUST)
    })

/** While its order goes on, what came back is owed again. */
function takenBack({ source, lines, total }: PreparedRefund): Settled {
  const settled = settledFrom(storedJson(source.settled)) ?? NOTHING_SETTLED
  const back = lines.map(({ src: { id, qty: sold }, qty }) => ({
    order_item_id: id,
    qty: (-qty * numberOf(settled.qty[id])) / sold,
  }))
  return { ...shareOf(settled, -total / source.total), qty: chosenQty(back) }
}

const storedLines = ({ lines }: PreparedRefund): RefundedLine[] =>
  lines.map(({ src, qty, unitEff }) => ({
    order_item_id: src.id,
    product_id: src.product_id,
    product_name: `RESO ${src.product_name}`,
    qty: -qty,
    unit_price: r2(unitEff),
    vat_rate: src.vat_rate,
    notes: null,
  }))

/**
 * Computed as the bill of what comes back, then turned round: a credit line among the goods would otherwise end up
 * at the wrong rate.
 */
function vatGivenBack({ lines, total }: PreparedRefund): VatBreakdown {
  const bill = vatBreakdown(
    lines.map(({ src, qty, unitEff }) => ({ qty, unit_price: unitEff, vat_rate: src.vat_rate })),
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
