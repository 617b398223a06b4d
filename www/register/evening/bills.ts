/*
 * Plays a cashier's dealings with money: bills are paid whole, in shares, by card or by gift card,
 * and later refunded, reopened or corrected. `look` works out the bill first, and the payments of
 * an order are built from what it returns. When cash or card money moves, `evening.drawer` and
 * `evening.taken` follow, so the evening keeps its own tally beside what the calls store. Money
 * that waits on an order is counted when it is taken, and must not be counted again when its
 * receipt is made.
 */
import { computeBill, lineNet } from '@zoltpos/pos-core/bill'
import { isCreditNote } from '@zoltpos/pos-core/cart-lines'
import { r2, roundToCashStep } from '@zoltpos/pos-core/money'
import { type PaymentLine, sumPayments } from '@zoltpos/pos-core/payments'
import { promotionsOn } from '@zoltpos/pos-core/promotions'
import { toThousandths } from '@zoltpos/pos-core/refund-quantities'
import type { SaleRequest } from '@zoltpos/pos-core/sale'
import { openLines } from '@zoltpos/pos-core/settled'
import type { CloseRecord } from '../../payment/payable'
import { billOfLines, parsePrepaidLines } from '../cart/bill'
import { lineOf } from '../cart/stored-line'
import { saleRequest } from '../closing/sale-request'
import { orderMetaFromOrder } from '../screen'
import { type Choice, charge, paymentsFor, sharesOf } from '../split/shares'
import type { Evening } from './testing'

// What somebody at a till does about money, on an evening of which nobody knows how it goes.

/** What somebody at a till sees of an order. */
export function look({ call, till, rounding }: Evening, id: string) {
  const order = call['db:orders:get'](id)
  const meta = orderMetaFromOrder(order)
  const promo = promotionsOn(
    order.items,
    meta.settled,
    call['db:promotions:list'](),
    () => null,
    till.clock.now(),
    { loyaltyCustomer: Boolean(order.customer_id) },
  ).total
  const bill = billOfLines(order.items, meta, promo, rounding)
  // Credit notes are kept apart from the goods so that `cost` counts them in full: goods of 20.00
  // and a note of -5.00 cost 15.00.
  const notes = order.items.filter(isCreditNote)
  const goods = order.items.filter((line) => !isCreditNote(line))
  return {
    order,
    bill,
    /** What it would come to if somebody paid for all of it now. A credit note may have paid what had gone back in cash. */
    cost: r2(computeBill(goods, meta, promo).total + notes.reduce((sum, note) => sum + lineNet(note), 0)),
    meta,
    waiting: parsePrepaidLines(order.prepaid_lines),
  }
}

/**
 * Paying with a gift card brings in no new money, so it belongs to neither the drawer nor the
 * takings.
 */
const withoutGiftCards = (lines: NonNullable<SaleRequest['payments']>) =>
  sumPayments(lines.filter(({ media }) => media !== 'gift_card'))

/** What a customer gives, or gets back: in cash, and on cards. */
function take(evening: Evening, cash: number, cards = 0) {
  // Negative amounts go back to the customer. Rounding after each step keeps tiny fractions from
  // piling up over an evening.
  evening.drawer = r2(evening.drawer + cash)
  evening.taken = r2(evening.taken + cash + cards)
}

const cashIn = (lines: NonNullable<SaleRequest['payments']>) =>
  sumPayments(lines.filter(({ media }) => media === 'cash'))

/**
 * Counts the money of a sale once: a refused sale or a receipt id that is already known changes
 * nothing. Payments that were waiting are recognised by their id and left out, as they were
 * counted when taken. A sale of 30.00 with 10.00 waiting by card and 20.00 in cash moves the
 * takings by 20.00. A payment without an id counts as new.
 */
async function record(evening: Evening, sale: SaleRequest, waiting: readonly PaymentLine[]) {
  const { call, receipts } = evening
  const answer = await call['db:receipts:create'](sale)
  if (answer.ok === false || receipts.has(answer.id)) return answer
  receipts.set(answer.id, evening.saidBy(answer.id))
  const own = (sale.payments ?? []).filter((line) => !waiting.some((one) => one.id === line.id && line.id))
  const cash = cashIn(own)
  take(evening, cash, withoutGiftCards(own) - cash)
  return answer
}

/**
 * Splits what is left to pay over cash and card. For a mixed payment of 25.50, cash gets the whole
 * 12 and the card the other 13.50. Cash alone is rounded to the coin, and the customer may hand
 * over 0.05 or 5 more than that. With nothing left, both amounts are 0.
 */
function closeWith({ pick }: Evening, rest: number, coin = 0): CloseRecord {
  const method = pick('cash', 'card', 'mixed') as CloseRecord['method']
  const first = method === 'mixed' ? Math.floor(rest / 2) : 0
  const card = method === 'cash' ? 0 : r2(rest - first)
  const cash = method === 'cash' && rest > 0 ? r2(roundToCashStep(rest, coin) + pick(0, 0.05, 5)) : first
  return { method, cash, card, cardMedia: 'card', cardAutomatic: false, extra: [] }
}

async function giveBack(evening: Evening, id: string, ask: { all?: true; promo_total?: number }) {
  const back = await evening.call['db:orders:give-back'](id, ask)
  // The answer gives what was handed back as positive amounts, so the signs are turned for the
  // tally.
  if (back.ok) take(evening, -back.cash, -back.cards)
  return back
}

export async function pay(evening: Evening, id: string) {
  const { call, rounding } = evening
  const first = look(evening, id)
  const { owed } = first.bill
  let { order, bill, waiting, meta } = first
  // The amount due before anything is given back. The sale is built with it, even when the order
  // is read again below.
  const shown = bill.due
  // More is waiting than the bill needs, by over half a cent, or the bill itself owes the customer
  // something: that goes back before the sale. The payments that remain come from the answer, and
  // an order that owed money is read anew, because the sale below takes its lines and revision
  // from it.
  if (sumPayments(waiting) > bill.due + 0.005 || owed > 0) {
    const back = await giveBack(evening, id, { promo_total: bill.promotion })
    if (!back.ok) return back
    if (owed > 0) ({ order, bill, meta } = look(evening, id))
    waiting = back.payments
  }
  // What earlier receipts have covered needs no further receipt; the order is only closed.
  if (shown === 0 && bill.isBegun && bill.isCovered) return call['db:orders:update'](id, { status: 'closed' })
  // Credit notes alone are no sale. `every` is also true for an order without lines, so an empty
  // one is deleted here as well.
  if (order.items.every(isCreditNote)) return call['db:orders:delete'](id)
  // Only what the waiting payments don't cover is asked for: 50.00 shown with 20.00 waiting leaves
  // 30.00. The amount never drops below zero.
  const priced = saleRequest({
    orderId: id,
    close: closeWith(evening, r2(Math.max(0, shown - sumPayments(waiting))), rounding),
    lines: order.items,
    bill,
    settled: meta.settled,
    since: null,
    shown,
    prepaid: waiting,
    cashRounding: rounding,
  })
  if (!priced.ok) return priced
  const answer = await record(evening, { ...priced.sale, order_revision: order.revision }, waiting)
  // Closed only after the receipt was accepted; a refused sale leaves the order open.
  if (answer.ok !== false) await call['db:orders:update'](id, { status: 'closed' })
  return answer
}

/**
 * Pays one share of a bill. Nothing is awaited before the sale is sent, so of two calls started
 * together the second looks at the order before the first has handled its answer.
 */
export async function payPart(evening: Evening, id: string) {
  const { call, below, rounding } = evening
  const { order, bill, waiting, meta } = look(evening, id)
  const isByItems = below(2) === 0
  // A number of people that the order already has is kept, but raised to two if it is lower.
  const choice: Choice = {
    mode: isByItems ? 'items' : 'equal',
    people: Math.max(2, meta.split_people ?? 2 + below(3)),
    chosen: {},
  }
  if (isByItems) {
    // Each open line has its own chance of being chosen, with all that is open of it. None may be
    // chosen.
    const open = openLines(order.items, meta.settled).filter(() => below(2))
    choice.chosen = Object.fromEntries(open.map(({ id, qty }) => [id, toThousandths(qty)]))
  }
  const shares = sharesOf(choice, order.items.map(lineOf), bill, meta, waiting)
  // Somebody closes the bill: what was taken gets its receipt, the rest is given up.
  const gives = shares.prepaid > 0 && below(4) === 0
  const part = gives ? shares.byAmount(shares.prepaid) : shares.next
  // Nobody shares a few cents.
  if (part.amount < 0.05 || part.amount - shares.left > 0.005) return
  // Waiting money goes into the share first. For a share of 20.00 with 12.00 of it used, only 8.00
  // is asked for now; when nothing is left, no new payment is made.
  const { used } = paymentsFor(part, waiting)
  const rest = r2(part.amount - sumPayments(used))
  const sale = {
    ...charge(part, rest > 0 ? closeWith(evening, rest, rounding) : undefined, used, rounding),
    order_id: id,
    split_mode: part.mode,
    split_people: shares.people,
    split_paid_slices: part.slice,
    promo_total: bill.promo,
    cash_rounding: rounding,
  }
  const answer = await record(evening, sale, waiting)
  if (!gives || answer.ok === false) return answer
  return call['db:orders:update'](id, { status: 'closed', give_up_rest: true })
}

/** Two windows ask two guests for their shares. */
export const payPartsAtOnce = (evening: Evening, id: string) =>
  Promise.all([payPart(evening, id), payPart(evening, id)])

/**
 * Leaves a card payment waiting on the order. It joins the takings right away, and `record` later
 * skips it by its id, so that id has to differ from those of other payments. A draw of 250 gives 1
 * + 2.50 = 3.50.
 */
export async function payByCard(evening: Evening, id: string) {
  const { call, below, log } = evening
  const line = {
    id: `card-${log.length}-${below(1e9)}`,
    media: 'card' as const,
    amount: r2(1 + below(900) / 100),
  }
  const answer = await call['db:orders:add-payment'](id, line)
  if (answer.ok) take(evening, 0, line.amount)
  return answer
}

/**
 * The amount is held on the card before the order hears of it. If the order refuses the payment,
 * the hold is released, or the amount would stay tied up. The tally isn't touched.
 */
export async function payByGiftCard({ call, below, pick, cards }: Evening, id: string) {
  const amount = r2(1 + below(900) / 100)
  const code = pick('GIFT', ...cards.slice(-2))
  const hold = await call['gift_cards:cloud-hold']({ code, amount })
  if (!hold.ok) return hold
  const { hold_id } = hold
  const line = {
    id: `gift-${hold_id}`,
    media: 'gift_card' as const,
    amount,
    hold_id,
    code,
    label: code,
  }
  const answer = await call['db:orders:add-payment'](id, line)
  if (!answer.ok) await call['gift_cards:release-queue']([hold_id])
  return answer
}

/**
 * An order that has receipts is left as it is. Otherwise the waiting money is handed back before
 * the order is deleted.
 */
export async function cancel(evening: Evening, id: string) {
  const { call } = evening
  if (call['db:orders:money-taken'](id)?.receipts) return
  await giveBack(evening, id, { all: true })
  return call['db:orders:delete'](id)
}

export async function refund(evening: Evening) {
  const { call, all, pick, below, repriced } = evening
  const sale = pick(
    ...all<{ receipt_number: number; order_id: string }>(
      `SELECT r.* FROM receipts r JOIN orders o ON o.id = r.order_id
       WHERE r.total > 0 AND r.voided = 0 AND o.status != 'cancelled'`,
    ),
  )
  const found = sale && call['db:receipts:refund-lookup']({ number: sale.receipt_number })
  if (!found?.ok) return
  // Asks for no more than is left of a line: 3 sold and 1 refunded leave 2. Lines with nothing
  // left drop out, and chance drops some of the others.
  const items = found.items
    .map(({ id, qty }) => ({ order_item_id: id, qty: r2(qty - (found.refunded_qty[id] ?? 0)) }))
    .filter(({ qty }) => qty > 0 && below(2))
  const method = pick('cash', 'card')
  const back = await call['db:receipts:refund']({ number: sale!.receipt_number, items, method })
  if (back.ok) {
    // The tally follows the payments stored with the refund, with the signs they have there, not
    // the method that was asked for.
    const ways = all<PaymentLine>(`SELECT * FROM receipt_payments WHERE receipt_id = '${back.id}'`)
    take(evening, cashIn(ways), withoutGiftCards(ways) - cashIn(ways))
    repriced.add(sale!.order_id)
  }
  return back
}

export async function reopen(evening: Evening) {
  const { call, all, pick, changed } = evening
  const order = pick(...all<{ id: string }>("SELECT id FROM orders WHERE status = 'closed'"))
  if (!order) return
  const { id } = order
  const answer = await call['db:orders:reopen'](id, 'ada')
  if (!answer.ok) return answer
  changed.delete(id)
  // What wasn't paid beforehand is handed back, and paid anew.
  const { paid = [] } = answer
  // With 20.00 in cash and 30.00 by card, `cash` is 20 and the sum without gift cards 50, so the
  // drawer loses 20 and the cards 20 - 50 = -30.
  const cash = sumPayments(paid.filter(({ media }) => media === 'cash'))
  take(evening, -cash, cash - withoutGiftCards(paid))
  return answer
}

export async function duplicate({ call, all, pick }: Evening) {
  const order = pick(...all<{ id: string }>("SELECT id FROM orders WHERE status = 'closed'"))
  return order && call['db:orders:duplicate']({ source_order_id: order.id, staff_id: 'ada' })
}

export function correctPayment({ call, all, pick }: Evening) {
  // When no receipt qualifies there is nothing to pick, and the check below ends it. One payment
  // takes the whole total, so the receipt still adds up.
  const sale = pick(
    ...all<{ id: string; total: number }>('SELECT id, total FROM receipts WHERE total > 0 AND voided = 0'),
  )
  const media = pick('cash', 'card', 'check')
  return (
    sale &&
    call['db:receipts:correct-payment']({ receiptId: sale.id, payments: [{ media, amount: sale.total }] })
  )
}

export async function moveCash(evening: Evening) {
  const { call, pick, below } = evening
  const movement = { type: pick('in', 'out'), amount: 1 + below(50) } as const
  const moved = await call['db:cash:add'](movement)
  // Changes the drawer but not the takings, as nothing was sold.
  if (moved.ok) evening.drawer += movement.type === 'out' ? -movement.amount : movement.amount
  return moved
}
