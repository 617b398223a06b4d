/*
 * Finds a sold receipt, shows what giving goods back would pay out, and carries the refund itself
 * through reservation, signing, writing and paper. Look-up and preview send nothing to a fiscal
 * device. The refund looks first for an equal one already made, then prices the request, marks the
 * source receipt as busy and leaves signing and writing to `signThenWrite`. A refund found and one
 * just made end in the same answer step, so callers get one shape. The set of busy receipts is
 * shared with the reopening of orders, so that neither works on a receipt the other holds.
 */
import { uploadReceiptAsync } from '@zoltpos/cloud-sync/receipts/receipt-upload'
import { trainingRefusal } from '@zoltpos/fiscal-engine/devices'
import { finishEarlier, madeUnattended, signThenWrite } from '@zoltpos/fiscal-engine/signed-record'
import { type Errand, errandsOf } from '@zoltpos/local-db/errands'
import type { Db } from '@zoltpos/local-db/store'
import { lineNet } from '@zoltpos/pos-core/bill'
import { isCreditLine, isCreditNote } from '@zoltpos/pos-core/cart-lines'
import { r2 } from '@zoltpos/pos-core/money'
import { hasEnded } from '@zoltpos/pos-core/order-status'
import { DUST } from '@zoltpos/pos-core/settled'
import { localDateISO, readStamp } from '@zoltpos/pos-core/time'
import { asPieces } from '@zoltpos/pos-core/weight'
import { comandaPrinter, printOrTell } from '@zoltpos/pos-services/kitchen/paper'
import { orderById } from '@zoltpos/pos-services/orders/bill/order'
import { cancelOrder } from '@zoltpos/pos-services/orders/cancel'
import { takenBy } from '@zoltpos/pos-services/orders/money/back-when-voided'
import { leftOfOrder } from '@zoltpos/pos-services/orders/money/due'
import type { OrderCredit } from '@zoltpos/pos-services/orders/money/points-and-coupons'
import { paperNumberOf } from '@zoltpos/receipt/paper-number'
import type { ReceiptRow } from '@zoltpos/receipt/receipt-row'
import { renderReceiptTicket } from '@zoltpos/receipt/receipt-ticket'
import { orderLines } from '@zoltpos/receipt/sale-pricing'
import { perTill } from '@zoltpos/runtime/memory'
import { type FiscalAnswer, type FiscalFailure, type RtRefusal, signedBy } from '@zoltpos/till/fiscal'
import type { Till } from '@zoltpos/till/till'
import { itemsOfSale, type SoldItem, unitsOf } from './items-of-sale'
import { findSale, prepareRefund, type RefundRequest } from './prepare-refund'
import { giveCardsBack, reserveCards, sellsGiftCards, worthOfCards } from './refund-gift-cards'
import { pointsFor } from './refund-points'
import { refundSlip, type WholeLine, wholeLines } from './refund-slip'
import { linesGivenBack, refundedQtyByItem } from './refund-stock'
import { type PreparedRefund, paymentsOf, refundedTotal, waysBack } from './ways-back'
import type { WrittenReceipt } from './write-receipt'
import { type AskedRefund, REFUND } from './write-refund'

// The way of a refund: `prepare-refund` finds the sale and prices what comes back, by `items-of-sale`; `ways-back` shares
// the sum out over what had paid; sold gift cards are emptied first (`refund-gift-cards`); the fiscal device signs here;
// `write-refund` writes the receipt, and gives back points, stock and what cards and notes had paid; `refund-slip` is the
// paper.

export function lookUpRefund({ db, clock, settings }: Till, asked: { number: number; year?: number }) {
  const receipt = findSale(db, asked, clock.now())
  // Each till counts its receipts by itself: whoever has a neighbour's in his hands must know whose this is.
  const name = settings.text('register_name').trim()
  // A blank name leaves the key out altogether; a set one goes with the refusal below too.
  const till = name ? { till: name } : {}
  if (!receipt) return { ok: false, reason: 'not_found', ...till } as const
  const { id, order_id, receipt_year, total, payment_method } = receipt
  return {
    ok: true,
    ...till,
    receipt: {
      id,
      order_id,
      receipt_number: paperNumberOf(db, id),
      receipt_year,
      total,
      payment_method,
      refunded_total: refundedTotal(db, id),
    },
    items: itemsOfSale(db, receipt).filter((line) => !isCreditNote(line)),
    refunded_qty: refundedQtyByItem(db, id),
  } as const
}

/**
 * Answers at once for an ordinary sale, but with a promise when gift cards were sold, because
 * their worth has to be asked first: callers must be ready for both. A missing request becomes
 * number 0 without items and goes through the same checks as a real one.
 */
export function previewRefund(till: Till, request?: RefundRequest | null) {
  const refund = prepareRefund(till, request ?? { number: 0, items: [] })
  if (!refund.ok) return refund
  if (!sellsGiftCards(refund)) return preview(till, refund)
  return worthOfCards(till, refund).then((worth) => (worth.ok ? preview(till, worth) : worth))
}

function preview(till: Till, refund: PreparedRefund) {
  // The total comes from the refund and isn't added up from the lines, whose totals are rounded
  // one by one: 3 at 1.333 make 3.999, shown as 4.
  return {
    ok: true,
    total: refund.total,
    ways: waysBack(refund),
    points: countOf(pointsFor(till, refund)),
    lines: refund.lines.map(({ src, qty, unitEff }) => ({
      order_item_id: src.id,
      qty,
      unit: unitEff,
      total: r2(qty * unitEff),
    })),
  } as const
}

const countOf = (credits: readonly OrderCredit[]) => credits.reduce((sum, { points }) => sum + points, 0)

const METHODS = ['cash', 'card', 'mixed', 'voucher'] as const

/** Source receipts whose refund is at a fiscal device now. */
export const refundsInProgress = perTill(() => new Set<string>())

export async function refundReceipt(till: Till, request: RefundRequest) {
  const training = trainingRefusal(till.db)
  if (training) return training
  // Asked before pricing: if the same request has been carried out meanwhile, it must get that
  // answer, not a second refund.
  const made = await madeBefore(till, request)
  if (made) return answerOf(till, made)
  const refund = prepareRefund(till, request)
  if (!refund.ok) return refund
  // `find` hands back the listed literal, so from here on the method is one of the four; a missing
  // or unknown one is refused before anything is reserved.
  const method = METHODS.find((known) => known === request.method)
  if (!method) return { ok: false, reason: 'invalid_method' } as const
  const { id } = refund.source
  const running = refundsInProgress(till)
  // There is no `await` from pricing to the mark below, so two calls for one receipt can't both
  // get through.
  if (running.has(id)) return { ok: false, reason: 'refund_in_progress' } as const
  running.add(id)
  try {
    // The copy keeps the order of the keys and the same method, so it still turns into the same
    // text as the request, which `isSameRefund` compares.
    const plain: AskedRefund = { refund, request: { ...request, method } }
    const asked = sellsGiftCards(refund) ? await withCards(till, plain) : plain
    // `withCards` may have answered with a refusal, which has no `refund` in it.
    if (!('refund' in asked)) return asked
    // The source receipt is the subject, and its id is what `openRefund` and `madeBefore` search
    // by.
    const done = await signThenWrite(till, REFUND, { subject: id, asked }, (errand) =>
      sign(till, asked, errand),
    )
    if (done.ok) {
      endEmpty(till, refund.source.order_id, request.staffId)
      return answerOf(till, { ...done, asked })
    }
    // While nobody knows whether the device took it, the cards stay reserved for whoever asks again.
    if (asked.cards && !openRefund(till, id, asked.request)) giveCardsBack(till, asked.cards)
    return done
  } finally {
    // Runs after refusals and thrown errors too; otherwise the receipt would stay refused as in
    // progress.
    running.delete(id)
  }
}

/** Nothing is left of it that somebody could fetch: neither goods nor money for bottles. */
function endEmpty(till: Till, orderId: string, staffId?: string | null) {
  const { db, clock } = till
  const isOver = hasEnded(orderById(db, orderId)!.status)
  // An order without lines passes as well, since `every` is true for an empty list.
  if (isOver || !orderLines(db, orderId).every(isCreditLine)) return
  if (leftOfOrder(db, orderId, clock.now()).owed > 0) return
  // Not waited for: the refund stands already, and a failed cancellation is just logged.
  cancelOrder(till, orderId, staffId).catch((error) =>
    till.log.error('[orders] empty after a refund:', error),
  )
}

/**
 * Compares text, so order counts: the same items listed the other way round are a different
 * refund.
 */
const isSameRefund = (request: RefundRequest) => (asked: AskedRefund) =>
  JSON.stringify(asked.request) === JSON.stringify(request)

function openRefund({ db }: Till, receiptId: string, request: RefundRequest) {
  const isSame = isSameRefund(request)
  return errandsOf<AskedRefund, FiscalAnswer>(db, REFUND.kind, receiptId).find(({ asked }) => isSame(asked))
}

/** Sold gift cards come back with what is on them, which nobody can spend any more. */
async function withCards(till: Till, { refund, request }: AskedRefund) {
  const open = openRefund(till, refund.source.id, request)
  // The open record brings the cards it had reserved, so they aren't reserved a second time.
  if (open) return open.asked
  const answer = await worthOfCards(till, refund, request.method)
  if (!answer.ok) return answer
  const { leftOnCards = [], ...worth } = answer
  const reserved = await reserveCards(till, leftOnCards)
  return reserved.ok ? { refund: worth, request, cards: reserved.cards } : reserved
}

/** The record of the same refund, when it was made without the cashier: its answer got lost. */
async function madeBefore(till: Till, request: RefundRequest) {
  const source = findSale(till.db, request, till.clock.now())
  // Without a record for this receipt there is nothing to finish, and the usual refund goes
  // straight on.
  if (!source || errandsOf(till.db, REFUND.kind, source.id).length === 0) return null
  const isSame = isSameRefund(request)
  await finishEarlier(till, REFUND, source.id, isSame)
  return madeUnattended(till, REFUND, source.id, isSame)
}

/**
 * The Italian side goes first, and its refusal or failure ends the step before the Belgian side is
 * asked. Both get the same errand; the answer handed back comes from the Belgian side.
 */
async function sign(
  { db, fiscal }: Till,
  { refund, request }: AskedRefund,
  errand: Errand,
): Promise<FiscalAnswer | RtRefusal | FiscalFailure> {
  const { source, lines, total } = refund
  const payments = paymentsOf(refund, request.method)
  const soldAt = readStamp(source.created_at)
  const items = wholeLines(lines)
  const printed = await fiscal.italian.refund(
    {
      receiptId: source.id,
      rtRef: source.rt_ref,
      createdAt: soldAt === null ? '' : localDateISO(soldAt),
      rtZ: request.rtZ ?? null,
      rtDoc: request.rtDoc ?? null,
      items: items.map(({ src, worth, ...back }) => {
        // What comes back replaces the sold quantity, and `asPieces` may change it again. The
        // price is therefore worked out from the resulting quantity: a worth of 7.50 over 3 gives
        // 2.50 each.
        const { product_name: name, qty } = asPieces({ ...src, ...back })
        return { name, qty, unitPrice: worth / qty, vatRate: src.vat_rate }
      }),
      payments,
    },
    errand,
  )
  if (!printed.ok) return printed

  const sold = itemsOfSale(db, source)
  // `full` needs both the sum and the goods: 19.99 back from a sale of 20.00 is not full. Lines
  // worth nothing and credit notes needn't come back for it.
  const signed = {
    originalReceiptId: source.id,
    lines: items.map((line) => toSign(source, line)),
    payments,
    full: Math.abs(total - source.total) <= 0.005 && isAllAtOnce(db, source.id, sold, lines),
    staffId: request.staffId ?? null,
  }
  return signedBy(fiscal.belgian.signRefund(signed, errand))
}

/**
 * Turns sold quantities into units. If a line of 2 stands for 6 units, 1 coming back is signed as
 * 3, and a worth of 9.00 as 3.00 each. `soldAt` is a price, not a time: the line's net sum per
 * unit. Neither quantity may be zero, as both are divisors.
 */
function toSign(source: ReceiptRow, { src, qty, worth }: WholeLine) {
  const units = unitsOf(source, src)
  const signedQty = (qty * units) / src.qty
  return {
    productId: src.product_id,
    orderedAs: src.ordered_as,
    name: src.product_name,
    qty: signedQty,
    unitPrice: worth / signedQty,
    vatRate: src.vat_rate,
    soldAt: lineNet(src) / units,
  }
}

/** Everything that a sale had comes back, and nothing did before. */
const isAllAtOnce = (
  db: Db,
  saleId: string,
  sold: readonly SoldItem[],
  lines: PreparedRefund['lines'],
): boolean =>
  !linesGivenBack(db, saleId).length &&
  sold.every(
    (line) =>
      !lineNet(line) ||
      isCreditNote(line) ||
      lines.reduce((qty, { src, qty: back }) => (src.id === line.id ? qty + back : qty), 0) > line.qty - DUST,
  )

interface WrittenRefund {
  asked: AskedRefund
  answer: FiscalAnswer
  written: WrittenReceipt
}

/** What follows a refund that stands, and what the cashier is told. */
function answerOf(till: Till, { asked: { refund, request }, answer: { fdm }, written }: WrittenRefund) {
  // A repeated request passes here too, so its paper is printed again.
  till.cloud.flush('loyalty')
  till.cloud.flush('giftRefunds')
  till.cloud.flush('giftHolds')
  if (till.cloud.token()) void uploadReceiptAsync(till, written.id)
  const footer = fdm?.footer ?? []
  const paper_number = paperNumberOf(till.db, written.id)
  // What the module signed is the customer's ticket: nothing else may say the same.
  const ticket = fdm && renderReceiptTicket(till, written.id)
  if (ticket) printOrTell(till, ticket.lines, 'receipt', `n° ${paper_number}`)
  else {
    // The payments are worked out from the same refund and method as for signing, so the slip
    // names the same sums.
    comandaPrinter(
      till,
      refundSlip(
        { ...refund, payments: paymentsOf(refund, request.method) },
        { ...written, points: countOf(takenBy(till.db, written.id).points) },
        footer,
      ),
      'receipt',
      `n° ${paper_number}`,
    )
  }
  // The total is negative, 12.50 given back being -12.50; subtracting from 0 keeps an empty sum
  // from becoming -0.
  return {
    ok: true,
    ...written,
    paper_number,
    total: 0 - refund.total,
    fdm: fdm && { footer, qr: fdm.qr, messages: fdm.messages },
  } as const
}
