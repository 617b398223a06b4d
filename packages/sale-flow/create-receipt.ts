import { zolttydleClockState } from '@zoltpos/cloud-sync/people/timeclock'
import { signSaleBeforeWrite } from '@zoltpos/fiscal-engine/sale-gate'
import { finishEarlier, signThenWrite } from '@zoltpos/fiscal-engine/signed-record'
import { type GateVerdict, integrityGate } from '@zoltpos/integrity/gate'
import { dropErrand, type Errand, errandsOf, sameAs } from '@zoltpos/local-db/errands'
import { readSetting } from '@zoltpos/local-db/settings'
import type { Db } from '@zoltpos/local-db/store'
import { numberOf, r2, roundToCashStep } from '@zoltpos/pos-core/money'
import { hasEnded } from '@zoltpos/pos-core/order-status'
import type { SaleRefusal, SaleRequest } from '@zoltpos/pos-core/sale'
import { claimOrder } from '@zoltpos/pos-services/orders/claim'
import { owedInCash, stillDue } from '@zoltpos/pos-services/orders/due'
import { isClosedByPeer } from '@zoltpos/pos-services/orders/ended-elsewhere'
import { paidTwice } from '@zoltpos/pos-services/orders/money-taken'
import { orderById } from '@zoltpos/pos-services/orders/order'
import { waitingThere } from '@zoltpos/pos-services/orders/paid-there'
import { countsOnGone } from '@zoltpos/pos-services/orders/waiting-payments'
import { fdmCatchUpWork } from '@zoltpos/pos-services/timeclock/work-events'
import { inTurn } from '@zoltpos/runtime/memory'
import { type FiscalAnswer, fdmFailure } from '@zoltpos/till/fiscal'
import type { Till } from '@zoltpos/till/till'
import { type CheckedSale, checkSale } from './checked-sale'
import type { CreatedReceipt } from './created-receipt'
import { answerOfRepeat, refusedAsPaid } from './repeated-sale'
import { answersLate, uploadSale } from './upload-sale'
import { type AskedSale, askedSale, SALE } from './write-sale'

/** What a sale waits in all for a back office that it can do without. */
const PATIENCE_MS = 1000

/**
 * Turns a paid order, or the paid part of a split one, into a receipt. A refusal writes nothing and uses up no
 * number. One order at a time: a second request waits and then finds what the first one left.
 */
export const createReceipt = (till: Till, request: SaleRequest): Promise<CreatedReceipt | SaleRefusal> =>
  inTurn(till, request.order_id, () => recordSale(till, request))

async function recordSale(till: Till, request: SaleRequest): Promise<CreatedReceipt | SaleRefusal> {
  const sale = checkSale(request)
  if (!sale.ok) return sale
  const { db, clock } = till
  const early = orderRefusal(db, sale) ?? answerOfRepeat(db, sale, clock.now()) ?? changedRefusal(till, sale)
  if (early) return early

  const staffId = typeof request.clock_staff_id === 'string' ? request.clock_staff_id : null
  if (staffId && zolttydleClockState(db, staffId).blocked) return { ok: false, reason: 'not_clocked_in' }
  const asked = clock.now()
  const gate = await integrityGate(till, sale.request, sale.payments, answersLate(till) ? 0 : PATIENCE_MS)
  if (!gate.ok) return gate
  const patienceMs = Math.max(0, PATIENCE_MS - (clock.now() - asked))
  if (staffId) {
    try {
      await fdmCatchUpWork(till, staffId)
    } catch (error) {
      return fdmFailure(error)
    }
  }

  // Another till may have closed the order while the price list was fetched.
  const late = orderRefusal(db, sale) ?? changedRefusal(till, sale)
  if (late) return late
  const done = await signAndWrite(till, sale, gate.verdict)
  if (!done.ok) return done
  const { written } = done
  if (!written.training && till.cloud.token())
    await uploadSale(till, written.answer.id, sale.request, patienceMs)
  return written.answer
}

/** Two tills may be asked to take the same bill at the same moment: one of them goes on. */
async function signAndWrite(till: Till, sale: CheckedSale, verdict: GateVerdict | null) {
  const due = dueNow(till, sale)
  const claim = await claimOrder(till, sale.order_id)
  if (!claim.ok) return claim
  try {
    const asked = askedSale(till.db, sale, verdict)
    const others = otherSales(till, asked)
    // Meanwhile the order may have got the receipt of a sale whose answer came late.
    const refusal =
      orderRefusal(till.db, sale) ??
      (dueNow(till, sale) === due ? null : changedElsewhere(till, sale)) ??
      changedRefusal(till, sale) ??
      paidThere(claim.copies, sale, due) ??
      (others.length > 0 ? await finishOther(till, asked, others) : null)
    if (refusal) return refusal
    return await signThenWrite(till, SALE, { subject: sale.order_id, asked }, (errand) =>
      signSaleBeforeWrite(till.fiscal, sale.request, errand),
    )
  } finally {
    claim.end()
  }
}

/** A guest has paid a part at another till, where it waits for the receipt: taken here too, nobody would give it back. */
function paidThere(copies: object[], { total }: CheckedSale, due: number): SaleRefusal | null {
  const waiting = waitingThere(copies)
  return waiting > Math.max(0, r2(due - total))
    ? { ok: false, reason: 'money_elsewhere', due: waiting }
    : null
}

const dueNow = ({ db, clock }: Till, { order_id, request }: CheckedSale) =>
  stillDue(db, order_id, clock.now(), request)

/**
 * Another till had added a dish, or taken money, that this screen didn't show. A part of the bill can be paid all the
 * same as long as so much is owed.
 */
function changedElsewhere(till: Till, sale: CheckedSale): SaleRefusal | null {
  const order = orderById(till.db, sale.order_id)
  if (order && hasEnded(order.status)) return { ok: false, reason: 'paid_elsewhere' }
  const { split_people, split_mode } = sale.request
  const isPart = Boolean(sale.split_lines || split_people || split_mode)
  return isPart && sale.total <= dueNow(till, sale) ? null : { ok: false, reason: 'order_changed' }
}

function orderRefusal(db: Db, { order_id }: CheckedSale): SaleRefusal | null {
  const exists = order_id && db.prepare('SELECT 1 FROM orders WHERE id = ?').get(order_id)
  if (!exists) return { ok: false, reason: 'order_not_found' }
  return isClosedByPeer(db, order_id) ? { ok: false, reason: 'paid_elsewhere' } : null
}

/**
 * Nobody would ever see the goods of an order that was cancelled, nor look for its receipt. And what somebody paid at
 * another window isn't taken a second time, nor does it count once it went back. What the customer has to get is handed
 * out first.
 */
function changedRefusal({ db, clock }: Till, { order_id, total, request, payments }: CheckedSale) {
  const order = orderById(db, order_id)
  if (!order) return null
  if (hasEnded(order.status)) return { ok: false, reason: 'order_ended' } as const
  const owed = total > 0 ? 0 : owedInCash(db, order_id, clock.now(), request)
  if (owed > 0) return { ok: false, reason: 'owes_customer', asked: total, due: -owed } as const
  const paid = request.payments ?? payments
  if (countsOnGone(db, order, paid))
    return { ok: false, reason: 'invalid_payments', message: 'returned' } as const
  // Taken off at another window after this one had read the bill.
  const isOutdated = request.order_revision !== undefined && request.order_revision !== order.revision
  if (!order.prepaid_lines && !order.paid_amount && !isOutdated) return null
  const due = stillDue(db, order_id, clock.now(), request)
  const beyond = order.paid_amount > 0 || isOutdated ? Math.max(0, r2(total - due)) : 0
  // Coins may come to a cent or two more.
  if (roundToCashStep(beyond, numberOf(readSetting(db, 'cash_rounding'))) > 0)
    return order.paid_amount > 0
      ? ({ ok: false, reason: 'paid_in_part', asked: total, due } as const)
      : ({ ok: false, reason: 'order_changed' } as const)
  const twice = paidTwice(db, order, paid, Math.max(0, r2(due - total)))
  return twice > 0
    ? ({ ok: false, reason: 'paid_in_part', asked: total, due: r2(total - twice) } as const)
    : null
}

/** The order's bill, asked for in another way before and not ended yet. */
function otherSales({ db }: Till, asked: AskedSale) {
  const open = errandsOf<AskedSale, FiscalAnswer>(db, SALE.kind, asked.sale.order_id)
  if (open.length === 0) return open
  const isSame = sameAs(asked, SALE.keyOf)
  return open.filter((errand) => !isSame(errand.asked))
}

/**
 * Paper that came out for it gets its receipt, and the new bill must count that first. What only a module signed is taken
 * back by the module, as soon as nobody here waits for it.
 */
async function finishOther(till: Till, asked: AskedSale, others: Errand[]): Promise<SaleRefusal | null> {
  if (!asked.printed) {
    till.db.write((tx) => {
      for (const { id } of others) dropErrand(tx, id)
    })
    return null
  }
  const written = await finishEarlier(till, SALE, asked.sale.order_id, sameAs(asked, SALE.keyOf))
  const last = written.at(-1)
  return last ? refusedAsPaid(till.db, last.answer.paper_number) : null
}
