/*
 * Builds and signs the events that stand beside orders and sales: refunds, payment corrections,
 * cash movements, drawer openings, the start and end of work, and copies. The signing functions
 * hand signEvent a callback that gets the turn and returns a draft, so the configuration is that
 * of the turn in which the module signs. Events about an earlier one first fetch it from the
 * journal with eventRow, then note its id as refEventId and, where the module is to know it too,
 * its reference through refOf. An errand, where there is one, travels in the draft so that the
 * answer finds its way back to it.
 */
import type { Errand } from '@zoltpos/local-db/errands'
import { FdmError } from '@zoltpos/pos-core/fiscal-belgium/fdm-error'
import { ownName } from '@zoltpos/pos-core/payments'
import type { FdmCashMovement, FdmPaymentCorrection, FdmRefund, FdmSoldLine } from '@zoltpos/till/fiscal'
import { round2 } from '../amounts'
import { beSimulates } from '../device/config'
import type { Drawer, FdmRef } from '../event'
import { balancePayments, financialLine, payName } from '../lines/financials'
import { baseLine } from '../lines/order-lines'
import { refundLinesFrom, worthsIn } from '../lines/refund-lines'
import { buildTransaction } from '../lines/transaction'
import type { FdmTill } from '../till'
import { signEvent } from '../turn'
import { eventRow, type Journalled, saleEventOf } from './journal'

/**
 * The unit price is derived from the worth, so the quantity must not be zero. Three pieces worth
 * 10.00 get a unit price of 3.333…, while worth keeps the 10.00 itself.
 */
const lineBack = (
  { db }: FdmTill,
  { productId, orderedAs, name, qty, vatRate, soldAt }: FdmSoldLine,
  worth: number,
) => ({
  ...baseLine(db, {
    product_id: productId,
    ordered_as: orderedAs,
    product_name: name,
    qty,
    unit_price: worth / qty,
    vat_rate: vatRate,
  }),
  worth: round2(worth),
  soldAt,
})

/**
 * Signs nothing. The lines go in at the price at which they were sold, whereas a refund values the
 * same kind of line at the price that is given back. Without a signed sale, worthsIn gets null in
 * its place.
 */
export function fdmWorthsSigned(till: FdmTill, receiptId: string, lines: readonly FdmSoldLine[]) {
  const sale = eventRow(till, saleEventOf(till.db, receiptId))
  return worthsIn(
    sale?.input ?? null,
    lines.map((line) => lineBack(till, line, line.qty * line.soldAt)),
  )
}

/** A sale with a minus. It names the sale that it takes back when it takes back all of it. */
export const fdmSignRefund = (
  till: FdmTill,
  refund: FdmRefund,
  { id: errand }: Errand,
): Promise<Journalled | null> =>
  signEvent(till, ({ config }) => () => {
    const { originalReceiptId, full, staffId, payments } = refund
    const sale = eventRow(till, saleEventOf(till.db, originalReceiptId))
    // Worth is what the guest gets back, not what was paid: two pieces sold at 4.00 and refunded
    // at 3.50 are asked for at 7.00, and soldAt still carries the 4.00.
    const asked = refund.lines.map((line) => lineBack(till, line, line.qty * line.unitPrice))
    const { language } = config
    const lines = refundLinesFrom(sale?.input ?? null, asked, { full, language })
    const transaction = buildTransaction(lines, { sign: -1, negReason: 'REFUND' })
    // Points may have paid all but a cent, which is rounded again.
    const back = payments.length ? payments : [{ media: 'cash' as const, label: null, amount: 0 }]
    // The sign is forced, so a refund paid out as 12.50 or as -12.50 is noted as -12.50 either
    // way. Only cash names the drawer that it comes out of.
    const financials = back.map(({ media, label, amount }) =>
      financialLine({
        media,
        name: ownName({ media, label }) ?? payName(media, language),
        amount: -Math.abs(amount),
        ...(media === 'cash' && { drawer: config.drawer }),
      }),
    )
    // The journal notes the sale for a partial refund as well, through refEventId; the module gets
    // fdmRef only when the whole sale is taken back. The payments are balanced last, because they
    // need the total of the finished transaction.
    return {
      operation: 'SALE',
      errand,
      staffId,
      ticketMedium: 'PAPER',
      refEventId: sale?.id,
      body: {
        ...(full && sale && { fdmRef: refOf(sale.result.fdmRef) }),
        transaction,
        financials: balancePayments(financials, transaction.transactionTotal),
      },
    }
  })

/** Exactly what the module takes, should its answer ever hold more. */
const refOf = ({ fdmId, fdmDateTime, eventLabel, eventCounter, totalCounter }: FdmRef): FdmRef => ({
  fdmId,
  fdmDateTime,
  eventLabel,
  eventCounter,
  totalCounter,
})

/**
 * Moves money between means of payment without touching the goods: what was noted before goes out,
 * what holds now comes in. A bill of 20.00 noted as card but paid in cash gives -20.00 on card and
 * +20.00 in cash.
 */
export const fdmSignPaymentCorrection = (
  till: FdmTill,
  correction: FdmPaymentCorrection,
  { id: errand }: Errand,
) =>
  signEvent(till, ({ config }) => () => {
    const { receiptId, before, after, staffId } = correction
    const sale = eventRow(till, saleEventOf(till.db, receiptId))
    // The body must name the signed sale, so without one there is nothing to correct, and the
    // caller gets an error instead of a null that could pass for an answer.
    if (!sale) {
      throw new FdmError('Ticket sans signature FDM : correction de paiement impossible.', {
        code: 'FDM_NO_ORIGINAL',
      })
    }
    const lines = (paid: FdmPaymentCorrection['before'], sign: 1 | -1) =>
      paid.map(({ media, name, amount }) =>
        financialLine({
          media,
          name: ownName({ media, label: name }) ?? payName(media, config.language),
          amount: sign * Math.abs(amount),
        }),
      )
    // The training mode is that of the sale, not of the till at this moment, so that the
    // correction stays with the event it refers to.
    return {
      operation: 'PAYMENT_CORRECTION',
      errand,
      staffId,
      receiptId,
      refEventId: sale.id,
      training: sale.training,
      body: { fdmRef: refOf(sale.result.fdmRef), financials: [...lines(before, -1), ...lines(after, 1)] },
    }
  })

/**
 * The type alone decides the sign: 50 or -50 becomes -50 for 'out' and +50 for any other type. An
 * 'opening' is declared as what lies in the drawer, not as money that moves.
 */
export const fdmSignCashMovement = (
  till: FdmTill,
  { type, amount, reason, staffId, orderId }: FdmCashMovement,
  { id: errand }: Errand,
) =>
  signEvent(till, ({ config }) => () => ({
    operation: 'MONEY_IN_OUT',
    errand,
    staffId,
    orderId,
    body: {
      financials: [
        financialLine({
          media: 'cash',
          name: payName('cash', config.language),
          amount: type === 'out' ? -Math.abs(amount) : Math.abs(amount),
          amountType: type === 'opening' ? 'DRAWER_DECLARATION' : 'MONEY_IN_OUT',
          reference: reason,
          drawer: config.drawer,
        }),
      ],
    },
  }))

export const fdmSignDrawerOpen = (till: FdmTill, staffId: string | null) =>
  signEvent(till, ({ config }) => () => ({
    operation: 'DRAWER_OPEN',
    staffId,
    body: { drawer: config.drawer satisfies Drawer },
  }))

/** Work ends under the number under which it began, whatever the staff list says by then. */
const beganAs = (till: FdmTill, staffId: string) =>
  eventRow(
    till,
    till.db
      .prepare<{ id: string }>(
        `SELECT id FROM fdm_events WHERE staff_id = ? AND operation = 'WORK_IN' ORDER BY total_counter DESC LIMIT 1`,
      )
      .get(staffId)?.id,
  )?.employeeId || undefined

/**
 * Only the end of work looks up the number of its beginning; when no beginning is in the journal,
 * or it has no number, employeeId stays undefined. The start leaves the field out altogether.
 */
export const fdmSignWork = (till: FdmTill, staffId: string, kind: 'IN' | 'OUT', { id: errand }: Errand) =>
  signEvent(till, () => () => ({
    operation: kind === 'IN' ? 'WORK_IN' : 'WORK_OUT',
    errand,
    staffId,
    ...(kind === 'OUT' && { employeeId: beganAs(till, staffId) }),
    // Whoever practises is at work all the same.
    training: false,
    body: {},
  }))

/** A copy says what it copies; nothing is signed for a ticket that never was. */
async function signCopyOf(till: FdmTill, eventId: string | null, staffId: string | null, receiptId?: string) {
  const original = eventRow(till, eventId)
  if (!original) return null
  // Training follows the original, so a copy of a practice ticket is itself practice, even when
  // the till has left that mode since.
  return signEvent(till, () => () => ({
    operation: 'COPY',
    staffId,
    ticketMedium: 'PAPER',
    receiptId,
    refEventId: original.id,
    training: original.training,
    body: { fdmRef: refOf(original.result.fdmRef) },
  }))
}

export const fdmSignCopy = (till: FdmTill, receiptId: string, staffId: string | null) =>
  signCopyOf(till, saleEventOf(till.db, receiptId), staffId, receiptId)

/**
 * Copies the latest ORDER event alone, not the sum of all changes to the order. Simulated and real
 * events are kept apart: a till that simulates finds only simulated ones, and the other way round.
 * An order with no such event gives null.
 */
export function fdmSignOrderCopy(till: FdmTill, orderId: string, staffId: string | null) {
  const order = till.db
    .prepare<{ id: string }>(
      `SELECT id FROM fdm_events WHERE order_id = ? AND operation = 'ORDER' AND simulated = ?
       ORDER BY total_counter DESC LIMIT 1`,
    )
    .get(orderId, beSimulates(till) ? 1 : 0)
  return signCopyOf(till, order?.id ?? null, staffId)
}
