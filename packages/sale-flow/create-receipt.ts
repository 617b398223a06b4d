import { billOf } from '@zoltpos/bill/totals'
import { zolttydleClockState } from '@zoltpos/cloud-sync/people/timeclock'
import { signSaleBeforeWrite } from '@zoltpos/fiscal-engine/sale-gate'
import { finishEarlier, signThenWrite } from '@zoltpos/fiscal-engine/signed-record'
import { type GateVerdict, integrityGate } from '@zoltpos/integrity/gate'
import { dropErrand, type Errand, errandsOf, sameAs } from '@zoltpos/local-db/errands'
import type { SaleRefusal, SaleRequest } from '@zoltpos/pos-core/sale'
import { orderById } from '@zoltpos/pos-services/orders/bill/order'
import { creditNotesOn, trimCreditNotes } from '@zoltpos/pos-services/orders/money/credit-notes'
import { sharesElsewhere } from '@zoltpos/pos-services/orders/money/paid-by-receipts'
import { claimOrder } from '@zoltpos/pos-services/orders/peers/claim'
import { sharesNoNotes } from '@zoltpos/pos-services/orders/peers/paid-there'
import { fdmCatchUpWork } from '@zoltpos/pos-services/timeclock/work-events'
import { inTurn } from '@zoltpos/runtime/memory'
import { type FiscalAnswer, fdmFailure } from '@zoltpos/till/fiscal'
import type { Till } from '@zoltpos/till/till'
import { type CheckedSale, checkSale } from './checked-sale'
import type { CreatedReceipt } from './created-receipt'
import { answerOfRepeat, refusedAsPaid } from './repeated-sale'
import { refusalOf } from './sale-refusal'
import { endWithPaper } from './seen-sale'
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
  const checked = checkSale(request)
  if (!checked.ok) return checked
  const { db, clock } = till
  const early =
    answerOfRepeat(till, checked) ??
    (request.rt_seen ? await endWithPaper(till, checked, PATIENCE_MS) : null) ??
    refusalOf(till, checked)
  if (early) return early
  const priced = withNotesTrimmed(till, checked)
  const sale = {
    ...priced,
    revision: priced.revision ?? orderById(db, checked.order_id)!.revision,
    sharesElsewhere: sharesElsewhere(db, checked.order_id),
  }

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

  const done = await signAndWrite(till, sale, gate.verdict)
  if (!done.ok) return done
  const { written } = done
  if (!written.training && till.cloud.token())
    await uploadSale(till, written.answer.id, sale.request, patienceMs)
  return written.answer
}

/** Where a credit note has paid all, the register sees promotions end: they are taken off before the note pays. */
function withNotesTrimmed({ db, clock }: Till, sale: CheckedSale): CheckedSale {
  const { order_id, request } = sale
  if (!creditNotesOn(db, order_id).length) return sale
  const { promotions, promo } = billOf(db, order_id, request.priced_at ?? clock.now())
  const promo_total = request.promo_total === promo ? promotions.total : request.promo_total
  const priced = { ...request, promo_total }
  db.write((tx) => trimCreditNotes(tx, order_id, clock.now(), priced))
  return { ...sale, request: priced }
}

/** Two tills may be asked to take the same bill at the same moment: one of them goes on. */
async function signAndWrite(till: Till, checked: CheckedSale, verdict: GateVerdict | null) {
  const claim = await claimOrder(till, checked.order_id)
  if (!claim.ok) return claim
  try {
    // The claim has brought the notes that other tills took into the bill.
    const sale = { ...withNotesTrimmed(till, checked), hasWholeNotes: sharesNoNotes(claim.copies) }
    const asked = askedSale(till.db, sale, verdict)
    const others = otherSales(till, asked)
    // Meanwhile the bill may have changed here or there, or got the receipt of a sale whose answer came late.
    const refusal =
      refusalOf(till, sale, claim.copies) ??
      (others.length > 0 ? await finishOther(till, asked, others) : null)
    if (refusal) return refusal
    return await signThenWrite(till, SALE, { subject: sale.order_id, asked }, (errand) =>
      signSaleBeforeWrite(till.fiscal, sale.request, errand),
    )
  } finally {
    claim.end()
  }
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
