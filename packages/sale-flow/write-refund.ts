/*
 * Books a refund as a receipt of its own, with negative amounts, and hands back whatever had paid
 * for the goods. The state of the order picks one of three routes: it has ended, its goods are
 * still to be fetched, or it goes on with the dishes on the bill. Each route builds the receipt
 * lines, has the receipt written and reports which points and credit notes got their part.
 * Loyalty, gift cards and the activity log follow for all three, because they need the id of the
 * written receipt.
 */
import { chosenQty } from '@zoltpos/bill/settled'
import { queueLoyaltyAdjust } from '@zoltpos/cloud-sync/people/points-told'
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
import { stopCooking } from '@zoltpos/pos-services/kitchen/cooks'
import { orderById } from '@zoltpos/pos-services/orders/bill/order'
import type { RefundedLine } from '@zoltpos/pos-services/orders/bill/stock'
import { creditGiftCards, creditNote } from '@zoltpos/pos-services/orders/money/back-to-cards-and-notes'
import { keepTaken } from '@zoltpos/pos-services/orders/money/back-when-voided'
import { leftOfOrder } from '@zoltpos/pos-services/orders/money/due'
import { returnSparePoints } from '@zoltpos/pos-services/orders/money/ending'
import { recomputePaidAmount } from '@zoltpos/pos-services/orders/money/paid-by-receipts'
import type { OrderCredit } from '@zoltpos/pos-services/orders/money/points-and-coupons'
import { takeRefundedOff } from '@zoltpos/pos-services/orders/paid-ahead'
import { bcastTableForOrder } from '@zoltpos/pos-services/orders/peers/announce'
import { type ReceiptRow, receiptById } from '@zoltpos/receipt/receipt-row'
import type { FiscalAnswer } from '@zoltpos/till/fiscal'
import type { Till } from '@zoltpos/till/till'
import { linkFdmEvent } from './fiscal-links'
import { unitsOf } from './items-of-sale'
import type { RefundRequest } from './prepare-refund'
import { type CardsTakenBack, queueCardsBack } from './refund-gift-cards'
import { goodsKept, isToBeFetched, refundPoints, shareBack } from './refund-points'
import { wholeLines } from './refund-slip'
import { putBack } from './refund-stock'
import { type PreparedRefund, paymentsOf } from './ways-back'
import { type NewReceipt, type WrittenReceipt, writeReceipt } from './write-receipt'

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
  letGo: (tx, { cards }) => cards && queueCardsBack(tx, cards),
  announce(till, _, { refund: { source } }) {
    const { id, status } = orderById(till.db, source.order_id)!
    if (hasEnded(status)) return
    bcastTableForOrder(till, id)
  },
  // The total is noted negative, as on the receipt. An answer may be lacking here, in which case
  // the footer is noted as empty.
  trace: ({ refund, request }, signed) => ({
    staff_id: request.staffId,
    action: 'receipt.write_failed',
    entity: 'order',
    entity_id: refund.source.order_id,
    details: { total: -refund.total, fiscal_footer: signed?.fdm?.footer ?? [], rt_ref: null },
  }),
}

function writeRefund(till: Till, tx: Tx, asked: AskedRefund, signed: FiscalAnswer): WrittenReceipt {
  const { refund, request, cards } = asked
  const { source, total } = refund
  const order = orderById(tx, source.order_id)!
  // Whether the order has ended is asked first, so an ended order never counts as one to be
  // fetched, even if its goods would qualify.
  const write = hasEnded(order.status)
    ? refundEnded
    : isToBeFetched(tx, order, refund, till.clock.now())
      ? refundToFetch
      : refundServed
  // The route has to run before the rest: loyalty, the record of what was taken and the log entry
  // all refer to written.id.
  const { written, points, credits } = write(till, tx, asked, signed)
  takeLoyaltyBack(tx, till, source, written.id, total)
  // Only the part that goes back by gift card is summed here; cash and card amounts are already on
  // the receipt.
  const byGiftCards = sumPayments(
    paymentsOf(refund, request.method).filter(({ media }) => media === 'gift_card'),
  )
  // Keeps under the refund's id everything that moved besides cash and card. Credit notes come
  // from the route and are empty unless the order had ended; debits exist only when sold gift
  // cards are paid out.
  keepTaken(tx, written.id, {
    payments: [...credits, ...creditGiftCards(tx, source.id, byGiftCards)],
    points,
    debits: cards ? [...cards.debits, ...queueGiftHoldCommits(tx, cards.holds).values()] : [],
  })
  logActivity(till, {
    staff_id: request.staffId,
    action: 'receipt.refund',
    entity: 'receipt',
    entity_id: written.id,
    details: {
      refund_of: source.id,
      original_number: source.receipt_number,
      total: -total,
      method: request.method,
      reason: request.reason,
    },
  })
  return written
}

/** The receipt, and whose points and credit notes get their part. */
interface Refunded {
  written: WrittenReceipt
  points: OrderCredit[]
  credits: ReturnType<typeof creditNote>
}

/** Its goods go back on the shelf, and whatever had paid gets its part. */
function refundEnded(till: Till, tx: Tx, asked: AskedRefund, signed: FiscalAnswer): Refunded {
  const { source, lines } = asked.refund
  const points = refundPoints(till, tx, asked.refund)
  // Maps each refunded line to the full quantity of its source line, not to the quantity that
  // comes back: with 1 of 3 returned, the map says 3 and the stored line says -1.
  const sold = new Map(lines.map(({ src }) => [src.id, src.qty]))
  const split_lines = putBack(tx, source, sold, storedLines(asked.refund))
  // An ended order owes nothing again, so unlike the other two routes this receipt carries no
  // settled part.
  const written = writeBack(till, tx, asked, signed, { split_lines, settled: null })
  // A credit note has a negative unit price, so the sign is turned to get the amount to give back:
  // 1 at -20 gives 20.
  const credits = lines
    .filter(({ src }) => isCreditNote(src))
    .flatMap(({ src, qty, unitEff }) => creditNote(tx, { ...src, order_id: source.order_id }, -qty * unitEff))
  // The order is read afresh after the refund is written. Cooking stops only when no goods are
  // left; a refund of some of the lines leaves the kitchen at work.
  if (r2(goodsKept(tx, orderById(tx, source.order_id)!)) <= 0) stopCooking(till, tx, source.order_id)
  return { written, points, credits }
}

/** The dishes stay on the bill, owed again, until somebody takes them off; points and credit notes go on paying. */
function refundServed(till: Till, tx: Tx, asked: AskedRefund, signed: FiscalAnswer): Refunded {
  const { refund } = asked
  // All lines are owed again here, credit notes included, whereas the route for goods to be
  // fetched passes only the dishes.
  const settled = takenBack(tx, refund, refund.lines)
  const written = writeBack(till, tx, asked, signed, { split_lines: stillSold(refund), settled })
  recomputePaidAmount(tx, refund.source.order_id)
  return { written, points: [], credits: [] }
}

/** Paid ahead, they come off the bill at once: whoever fetches the rest owes no more than before. */
function refundToFetch(till: Till, tx: Tx, asked: AskedRefund, signed: FiscalAnswer): Refunded {
  const { refund } = asked
  const { source, lines } = refund
  const orderId = source.order_id
  const now = till.clock.now()
  // Must be measured before points, receipt or bill change: it is the mark that leaveNoMoreDue
  // compares with at the end.
  const owed = leftOfOrder(tx, orderId, now).due
  const points = refundPoints(till, tx, refund)
  const notes = lines.filter(({ src }) => isCreditNote(src))
  const dishes = lines.filter(({ src }) => !isCreditNote(src))
  // Of a dish that guests shared, the part of this one.
  const unitsOff = ({ src, qty }: PreparedRefund['lines'][number]) =>
    isCreditNote(src) ? 0 : (qty * unitsOf(source, src)) / src.qty
  // What comes off the bill, in units of the order line. If the receipt line has qty 2 and stands
  // for 1 unit, refunding 1 takes off 1 * 1 / 2 = 0.5.
  const off = chosenQty(dishes.map((line) => ({ order_item_id: line.src.id, qty: unitsOff(line) })))
  // Credit notes are counted in money instead of units: 1 at -20 is credited as 20.
  const credited = chosenQty(
    notes.map(({ src, qty, unitEff }) => ({ order_item_id: src.id, qty: r2(-qty * unitEff) })),
  )
  // Pairs lines by position, which holds because storedLines maps each refunded line to one stored
  // line in the same order. Filtering or sorting there would put taken_off on the wrong line.
  const split_lines = stillSold(refund).map((line, at) => ({ ...line, taken_off: unitsOff(lines[at]!) }))
  // Credit notes stay out of this, since takeRefundedOff gets them as credited.
  const settled = takenBack(tx, refund, dishes)
  const written = writeBack(till, tx, asked, signed, { split_lines, settled })
  recomputePaidAmount(tx, orderId)
  // Comes after the receipt and the new paid amount. Points that the smaller bill no longer needs
  // are looked for next, on an order read afresh, and the amount due is compared last, when
  // nothing else will change it.
  takeRefundedOff(till, tx, orderId, off, credited)
  points.push(...returnSparePoints(till, tx, orderById(tx, orderId)!))
  leaveNoMoreDue(tx, orderId, written.id, owed, now)
  return { written, points, credits: [] }
}

function writeBack(
  till: Till,
  tx: Tx,
  { refund, request }: AskedRefund,
  { fdm }: FiscalAnswer,
  back: Pick<NewReceipt, 'split_lines' | 'settled'>,
): WrittenReceipt {
  const { source, total } = refund
  const { method, reason } = request
  const payments = paymentsOf(refund, method)
  const { payment_method, amount_cash, amount_card } = legacyTotalsFromLines(payments)
  // Subtracting from 0 keeps an amount of nothing at 0, where a minus sign would make it -0. With
  // no payment line at all the receipt counts as paid by voucher. A VAT breakdown from the fiscal
  // answer goes before the one computed here.
  const written = writeReceipt(
    tx,
    {
      ...back,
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
      split_mode: 'refund',
      training: false,
      cloud_status: 'pending',
    },
    payments.map((line) => ({ ...line, amount: -line.amount })),
    { now: till.clock.now(), log: till.log },
  )
  linkFdmEvent(tx, till.log, fdm?.eventId, written.id, 'refund')
  return written
}

/**
 * For orders that go on: the lines are stored as refunded, but with zeros that say no stock came
 * back.
 */
const stillSold = (refund: PreparedRefund) =>
  storedLines(refund).map((line) => ({ ...line, stock_back: 0, variant_back: 0 }))

/** While its order goes on, what came back is owed again; a credit note that gets its money back has paid what is left. */
function takenBack(db: Db, refund: PreparedRefund, owed: PreparedRefund['lines']): Settled {
  const settled = settledFrom(storedJson(refund.source.settled)) ?? NOTHING_SETTLED
  // Negative quantities undo what the source receipt had settled. If it settled 2 of a dish and 1
  // of 2 is refunded, that is -2 * 1 / 2 = -1. A credit note goes by money: 10 back on a net of
  // 20, with 1 settled, gives -0.5.
  const back = owed.map(({ src, qty, unitEff }) => ({
    order_item_id: src.id,
    qty:
      -numberOf(settled.qty[src.id]) * (isCreditNote(src) ? (qty * unitEff) / lineNet(src) : qty / src.qty),
  }))
  // The quantities must come after the spread: they replace those that shareOf scaled by the
  // promotions' share, which is a different fraction.
  return { ...shareOf(settled, -offersBack(db, refund, settled)), qty: chosenQty(back) }
}

/**
 * A promotion lowers one dish, but all of them have paid for less: whoever comes for the rest has paid what that costs
 * without the others.
 */
function leaveNoMoreDue(tx: Tx, orderId: string, refundId: string, owed: number, now: number) {
  // With 10 owed before the refund and 12.50 after it, more is 2.50. If the refund left the same
  // or less to pay, nothing is changed.
  const more = r2(leftOfOrder(tx, orderId, now).due - owed)
  if (!(more > 0)) return
  // Read back from the refund receipt just written, so that the correction adds to what it already
  // settles.
  const settled = settledFrom(storedJson(receiptById(tx, refundId)?.settled)) ?? NOTHING_SETTLED
  // Added to an amount already under KEPT rather than replacing it; the other promotions stay as
  // they are.
  const promos = { ...settled.promos, [KEPT]: numberOf(settled.promos?.[KEPT]) + more }
  tx.prepare('UPDATE receipts SET settled = ? WHERE id = ?').run(
    JSON.stringify({ ...settled, promos }),
    refundId,
  )
  // The earlier recompute ran before this update, so it has to be done again.
  recomputePaidAmount(tx, orderId)
}

/** Which part of what promotions took off a sale. */
function offersBack(db: Db, refund: PreparedRefund, { promos = {} }: Settled): number {
  // Lines that carry their own promotion amount decide the share; if none does, shareBack works it
  // out.
  const signed = refund.lines.filter(({ src }) => src.offers !== undefined)
  if (!signed.length) return shareBack(db, refund)
  // With 3 off a line of 3 and 1 refunded, 1 comes back; of promotions worth 4 in all that is a
  // share of 0.25. Where they sum to 0, dividing by 1 avoids a division by zero.
  const back = signed.reduce((sum, { src, qty }) => sum + (src.offers! * qty) / src.qty, 0)
  return back / (sumOfAmounts(promos) || 1)
}

/**
 * Only the quantity turns negative. The price keeps its sign, so a refunded dish counts as a
 * negative amount and a refunded credit note as a positive one.
 */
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
  // Each line goes in as one piece at its whole worth, with positive amounts; negativeVat turns
  // the signs only once the bill is complete.
  const bill = vatOnReceipt(
    wholeLines(lines).map(({ src, worth }) => ({ qty: 1, unit_price: worth, vat_rate: src.vat_rate })),
    total,
  )
  return negativeVat(bill)
}

function takeLoyaltyBack(tx: Tx, till: Till, source: ReceiptRow, refundId: string, refundTotal: number) {
  // A failure in here is logged and the refund goes on without it: the customer's money doesn't
  // depend on the loyalty programme.
  const taken = tx.attempt(() => {
    const points = applyRefundLoyalty(tx, {
      origReceiptId: source.id,
      refundReceiptId: refundId,
      refundTotal,
    })
    // The back office is told the change, not the new balance: 12 points taken back are queued as
    // -12.
    if (points > 0) queueLoyaltyAdjust(tx, source.loyalty_customer_id, -points, 'refund')
  })
  if (!taken.ok) till.log.error('[loyalty] refund reversal failed:', taken.error)
}
