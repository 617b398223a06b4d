import { scheduleCustomersPush } from '@zoltpos/cloud-sync/people/customers'
import { zolttydleClockState } from '@zoltpos/cloud-sync/people/timeclock'
import { beSceActive, salesAreSigned } from '@zoltpos/fiscal-engine/devices'
import { signSaleBeforeWrite } from '@zoltpos/fiscal-engine/sale-gate'
import { type GateVerdict, integrityGate } from '@zoltpos/integrity/gate'
import { logActivity } from '@zoltpos/local-db/activity'
import type { Db } from '@zoltpos/local-db/store'
import { hasEnded } from '@zoltpos/pos-core/order-status'
import type { SaleRefusal, SaleRequest } from '@zoltpos/pos-core/sale'
import { bcastTableForOrder } from '@zoltpos/pos-services/orders/announce'
import { reportPaid } from '@zoltpos/pos-services/orders/ended'
import { isClosedByPeer } from '@zoltpos/pos-services/orders/ended-elsewhere'
import { orderById } from '@zoltpos/pos-services/orders/order'
import { fdmCatchUpWork } from '@zoltpos/pos-services/timeclock/work-events'
import { inTurn } from '@zoltpos/runtime/memory'
import { fdmFailure } from '@zoltpos/till/fiscal'
import type { Till } from '@zoltpos/till/till'
import { type CheckedSale, checkSale } from './checked-sale'
import type { CreatedReceipt } from './created-receipt'
import { answerOfRepeat } from './repeated-sale'
import { forgetSignedSale, keepSale, keptSales, type SaleAtDevice } from './signed-sales'
import { uploadSale } from './upload-sale'
import { type WrittenSale, writeSale } from './write-sale'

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
  const early = orderRefusal(db, sale) ?? answerOfRepeat(db, sale, clock.now()) ?? endedRefusal(db, sale)
  if (early) return early

  const staffId = typeof request.clock_staff_id === 'string' ? request.clock_staff_id : null
  if (staffId && zolttydleClockState(db, staffId).blocked) return { ok: false, reason: 'not_clocked_in' }
  const asked = clock.now()
  const gate = await integrityGate(till, sale.request, sale.payments, PATIENCE_MS)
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
  const late = orderRefusal(db, sale) ?? endedRefusal(db, sale)
  if (late) return late
  const written = await signAndWrite(till, sale, gate.verdict)
  if ('ok' in written) return written
  if (!written.training && till.cloud.token())
    await uploadSale(till, written.answer.id, sale.request, patienceMs)
  return written.answer
}

/** Two tills may be asked to take the same bill at the same moment: one of them goes on. */
async function signAndWrite(till: Till, sale: CheckedSale, verdict: GateVerdict | null) {
  const finished = await till.peers.claimPayment(sale.order_id)
  if (!finished) return { ok: false, reason: 'paid_elsewhere' } as const
  try {
    const signed = orderRefusal(till.db, sale) ?? (await sign(till, sale, verdict))
    return signed.ok ? writeAndTell(till, { sale, verdict, signed }) : signed
  } finally {
    finished()
  }
}

/** The other tills hear of every payment: the one that takes the rest of a bill must know what is paid already. */
function writeAndTell(till: Till, kept: SaleAtDevice): WrittenSale {
  const written = writeSale(till, kept)
  if (written.hasGiftHolds) till.cloud.flush('giftHolds')
  if (written.earnedPoints) scheduleCustomersPush(till)
  if (written.paid) reportPaid(till, written.paid)
  else bcastTableForOrder(till, kept.sale.order_id)
  return written
}

function orderRefusal(db: Db, { order_id }: CheckedSale): SaleRefusal | null {
  const exists = order_id && db.prepare('SELECT 1 FROM orders WHERE id = ?').get(order_id)
  if (!exists) return { ok: false, reason: 'order_not_found' }
  return isClosedByPeer(db, order_id) ? { ok: false, reason: 'paid_elsewhere' } : null
}

/** Nobody would ever see the goods of an order that was cancelled, nor look for its receipt. */
function endedRefusal(db: Db, { order_id }: CheckedSale): SaleRefusal | null {
  const order = orderById(db, order_id)
  return order && hasEnded(order.status) ? { ok: false, reason: 'order_ended' } : null
}

async function sign(till: Till, sale: CheckedSale, verdict: GateVerdict | null) {
  const { db, fiscal } = till
  if (!salesAreSigned(db)) return signSaleBeforeWrite(fiscal, sale.request)

  // Signed a moment ago, but the receipt could not be written: the device isn't asked a second time.
  const kept = keptSales(db).find((other) => other.signed && isSameSale(other.sale, sale))
  if (kept) return { ok: true, ...kept.signed! } as const
  db.write((tx) => keepSale(tx, { sale, verdict, signed: null }))
  const answer = await signSaleBeforeWrite(fiscal, sale.request)
  db.write((tx) =>
    answer.ok
      ? keepSale(tx, { sale, verdict, signed: { fdm: answer.fdm, rt: answer.rt } })
      : forgetSignedSale(tx, sale.order_id),
  )
  return answer
}

const isSameSale = (a: CheckedSale, b: CheckedSale) =>
  JSON.stringify({ ...a.request, integrity_grant: undefined }) ===
  JSON.stringify({ ...b.request, integrity_grant: undefined })

/**
 * For the start of the till, before anything sells: a sale that a device had signed when the till died gets its
 * receipt. Where nobody knows whether the device signed, the activity log says that money may have been taken.
 */
export function finishSignedSales(till: Till) {
  for (const kept of keptSales(till.db)) finish(till, kept)
}

function finish(till: Till, kept: SaleAtDevice) {
  if (!kept.signed) {
    // The Belgian module answers what it has signed, and signs nothing twice.
    if (beSceActive(till.db)) void askAgain(till, kept)
    else giveUp(till, kept)
    return
  }
  try {
    writeAndTell(till, kept)
  } catch (error) {
    // Kept for the next start.
    till.log.error('[fiscal] signed sale without receipt:', error)
  }
}

function giveUp(till: Till, { sale: { order_id, total } }: SaleAtDevice) {
  const details = { total, fiscal_footer: [], rt_ref: null, error: 'interrupted while signing' }
  logActivity(till, { action: 'receipt.write_failed', entity: 'order', entity_id: order_id, details })
  till.db.write((tx) => forgetSignedSale(tx, order_id))
}

const ASKS_FOR_MS = 10 * 60_000
const ASKS_EVERY_MS = 15_000

/** After a power cut the module may need longer to start than the till. */
async function askAgain(till: Till, kept: SaleAtDevice) {
  const { clock, log } = till
  const until = clock.now() + ASKS_FOR_MS
  const again = () =>
    inTurn(till, kept.sale.order_id, async () => {
      // Somebody may have taken the money once more in the meantime.
      const waits = keptSales(till.db).some(({ sale, signed }) => !signed && isSameSale(sale, kept.sale))
      if (!waits) return
      const answer = await signAndWrite(till, kept.sale, kept.verdict)
      if (!('ok' in answer)) return
      if ('retryable' in answer && answer.retryable && clock.now() < until) {
        till.db.write((tx) => keepSale(tx, kept))
        clock.after(ASKS_EVERY_MS, () => void again())
      } else giveUp(till, kept)
    }).catch((error) => log.error('[fiscal] signed sale without receipt:', error))
  await again()
}
