import { propagateVoid } from '@zoltpos/cloud-sync/receipts/receipt-voids'
import { fdmReceiptIsSigned, USE_REFUND } from '@zoltpos/fiscal-engine/devices'
import { type SignedRecord, signThenWrite } from '@zoltpos/fiscal-engine/signed-record'
import { logActivity } from '@zoltpos/local-db/activity'
import type { Db, Tx } from '@zoltpos/local-db/store'
import { r2 } from '@zoltpos/pos-core/money'
import { comparePayments, ownName, PAYMENT_MEDIA } from '@zoltpos/pos-core/payments'
import { isoStamp } from '@zoltpos/pos-core/time'
import type { PaperReference, Reopened, VoidedPayment } from '@zoltpos/pos-services/orders/bill/answers'
import { modeRefusal } from '@zoltpos/pos-services/orders/bill/mode'
import { activeOrderOf, orderById } from '@zoltpos/pos-services/orders/bill/order'
import { applyOrderInventory, restoreAppliedInventory } from '@zoltpos/pos-services/orders/bill/stock'
import { inTurnOfOrders } from '@zoltpos/pos-services/orders/bill/turn'
import { putTakenBack } from '@zoltpos/pos-services/orders/money/back-when-voided'
import { hasValidReceipt, recomputePaidAmount } from '@zoltpos/pos-services/orders/money/paid-by-receipts'
import { paymentsOn } from '@zoltpos/pos-services/orders/money/waiting-payments'
import { bcastTable } from '@zoltpos/pos-services/orders/peers/announce'
import { isClosedByPeer } from '@zoltpos/pos-services/orders/peers/ended-elsewhere'
import { sumPaidElsewhere } from '@zoltpos/pos-services/orders/peers/receipts'
import { orderElsewhere } from '@zoltpos/pos-services/tables/elsewhere'
import { paymentsKept } from '@zoltpos/receipt/payments-kept'
import { type ReceiptRow, receiptById } from '@zoltpos/receipt/receipt-row'
import { keepSoldLines, linesSold } from '@zoltpos/receipt/sale-pricing'
import { perTill } from '@zoltpos/runtime/memory'
import type { RtReference, RtVoided } from '@zoltpos/till/fiscal'
import { claimWhenFree } from '@zoltpos/till/peers'
import type { Till } from '@zoltpos/till/till'
import { refundsInProgress } from './refund'
import { cardsInUse, refusalOfCards } from './refund-gift-cards'
import { applyVoidEffects } from './void-effects'

const REASON = 'order reopened'

const running = perTill(() => new Set<string>())

/** Takes a closed order back into service. Its receipts are voided, each on the fiscal printer first. */
export async function reopenOrder(
  till: Till,
  orderId: string,
  staffId?: string | null,
  papers?: PaperReference | readonly PaperReference[] | null,
): Promise<Reopened> {
  const orders = running(till)
  if (orders.has(orderId)) return { ok: false, reason: 'reopen_in_progress' }
  // Nobody may get the money of a receipt back while it is being voided, nor the other way round.
  const refunds = refundsInProgress(till)
  const sales = validSales(till.db, orderId)
  if (sales.some((sale) => refunds.has(sale))) return { ok: false, reason: 'has_refunds' }
  orders.add(orderId)
  for (const sale of sales) refunds.add(sale)
  try {
    return await inTurnOfOrders(till, [orderId], () =>
      reopenClaimed(till, orderId, staffId ?? null, [papers ?? []].flat()),
    )
  } finally {
    orders.delete(orderId)
    for (const sale of sales) refunds.delete(sale)
  }
}

/** What went back at another till would be asked for again. */
async function reopenClaimed(till: Till, orderId: string, ...asked: [string | null, PaperReference[]]) {
  const refusal = refusalOf(till.db, orderId)
  if (refusal) return refusal
  const claim = await claimWhenFree(till, orderId)
  try {
    return claim.refunded
      ? ({ ok: false, reason: 'has_refunds' } as const)
      : await reopen(till, orderId, ...asked)
  } finally {
    if (claim.ok) claim.end()
  }
}

async function reopen(
  till: Till,
  orderId: string,
  staffId: string | null,
  papers: readonly PaperReference[],
): Promise<Reopened> {
  const [first] = validSales(till.db, orderId)
  const paperOf = (receiptId: string) =>
    papers.find(({ receipt_id = first }) => receipt_id === receiptId) ?? null
  const cards = cardsInUse(till.db, validSales(till.db, orderId))
  const used = cards.length && !refusalOf(till.db, orderId) ? await refusalOfCards(till, cards) : null
  if (used) return used
  // Who can't find the paper of one part of a split bill leaves the others valid.
  for (const receiptId of refusalOf(till.db, orderId) ? [] : validSales(till.db, orderId)) {
    const missing = till.fiscal.italian.missingForVoid(receiptId, paperOf(receiptId))
    if (missing) return { ...missing, receipt_id: receiptId }
  }
  // Read again for each receipt: while the printer works, the order may change hands.
  for (;;) {
    const refusal = refusalOf(till.db, orderId)
    if (refusal) return refusal
    const [receiptId] = validSales(till.db, orderId)
    if (!receiptId) break
    const answer = await voidSale(till, orderId, receiptId, staffId, paperOf(receiptId))
    if (!answer.ok) return { ...answer, receipt_id: receiptId }
  }

  const paid = notWaiting(till, orderId)
  till.db.write((tx) => putBackIntoService(till, tx, orderId))
  tellReopened(till, orderId, staffId)
  return { ok: true, ...(paid.length > 0 && { paid }) }
}

function tellReopened(till: Till, orderId: string, staffId: string | null) {
  logActivity(till, { staff_id: staffId, action: 'order.reopen', entity: 'order', entity_id: orderId })
  bcastTable(till, orderById(till.db, orderId)?.table_id)
}

/** What the guests gave for the bill that is taken up again, and neither a receipt nor the order has any more. */
function notWaiting({ db, clock }: Till, orderId: string): VoidedPayment[] {
  const now = isoStamp(clock.now())
  const order = orderById(db, orderId)!
  const paid = db
    .prepare<ReceiptRow>(
      // A clock that was ahead may have closed the bill later than now, or voided a receipt that it had before.
      `SELECT r.* FROM receipts r JOIN orders o ON o.id = r.order_id
       WHERE o.id = ? AND r.voided_reason = ? AND r.voided_at <= ? AND (r.voided_at >= o.closed_at OR o.closed_at > ?)`,
    )
    .all(orderId, REASON, now, now)
    .flatMap((receipt) => paymentsKept(db, receipt))
    .filter(({ media }) => PAYMENT_MEDIA[media].collected)
    // The platform pays for the order as before.
    .filter(({ media, label }) => media !== 'other' || !label || label !== order.platform)
  const sums = new Map<string, VoidedPayment>()
  for (const line of comparePayments(paid, paymentsOn(order)).rest) {
    const { media, amount } = line
    const label = ownName(line)
    const key = `${media}:${label}`
    sums.set(key, { media, label, amount: r2((sums.get(key)?.amount ?? 0) + amount) })
  }
  return [...sums.values()]
}

/** Everything that forbids a reopening is known before the first receipt is voided. */
function refusalOf(db: Db, orderId: string): Reopened | null {
  const order = orderById(db, orderId)
  if (!order) return { ok: false, reason: 'order not found' }
  if (order.status !== 'closed') return { ok: false, reason: 'order is not closed' }
  if (isClosedByPeer(db, orderId)) return { ok: false, reason: 'paid_elsewhere' }
  const refusal = modeRefusal(db, order)
  if (refusal) return { ...refusal, reason: 'training' }
  const receipts = db
    .prepare<{ id: string; refund_of: string | null }>(
      'SELECT id, refund_of FROM receipts WHERE order_id = ? AND COALESCE(voided, 0) = 0',
    )
    .all(orderId)
  if (receipts.some((receipt) => receipt.refund_of)) return { ok: false, reason: 'has_refunds' }
  if (receipts.some((receipt) => fdmReceiptIsSigned(db, receipt.id))) return USE_REFUND
  return null
}

/** Oldest first. */
const validSales = (db: Db, orderId: string): string[] =>
  db
    .prepare<{ id: string }>(
      `SELECT id FROM receipts WHERE order_id = ? AND COALESCE(voided, 0) = 0 AND refund_of IS NULL
       ORDER BY created_at, rowid`,
    )
    .all(orderId)
    .map((receipt) => receipt.id)

async function voidSale(
  till: Till,
  orderId: string,
  receiptId: string,
  staffId: string | null,
  reference: RtReference | null,
) {
  const asked = { receiptId, orderId, staffId }
  const done = await signThenWrite(till, VOID, { subject: receiptId, asked }, (errand) =>
    till.fiscal.italian.voidReceipt(receiptId, reference, errand),
  )
  return done.ok ? done.answer : done
}

/** When the till has just been started, its window isn't there yet. */
const NEWS_AFTER_MS = 5000

interface AskedVoid {
  receiptId: string
  orderId: string
  staffId: string | null
}

/**
 * A receipt whose own document was voided on the fiscal printer. When whoever asked is gone, its bill is taken up again by
 * itself: closed, nobody would see that it isn't paid.
 */
export const VOID: SignedRecord<AskedVoid, RtVoided, { isReopened: boolean }> = {
  kind: 'void',
  keyOf: ({ receiptId }) => receiptId,
  write(till, tx, asked, printed) {
    const { receiptId, orderId, staffId } = asked
    keepSoldLines(tx, receiptId, linesSold(tx, receiptId, orderId))
    if (printed.already_voided) logActivity(till, voidTrace(asked, 'receipt.rt_void_recovered'))
    tx.prepare(
      `UPDATE receipts SET voided = 1, voided_at = ?, voided_by = ?, voided_reason = ?
       WHERE id = ? AND COALESCE(voided, 0) = 0`,
    ).run(isoStamp(till.clock.now()), staffId, REASON, receiptId)
    recomputePaidAmount(tx, orderId)
    applyVoidEffects(tx, orderId)
    putTakenBack(tx, orderId, receiptId)
    const isReopened = !running(till).has(orderId) && !refusalOf(tx, orderId)
    if (isReopened) putBackIntoService(till, tx, orderId)
    return { isReopened }
  },
  trace: (asked) => voidTrace(asked, 'receipt.write_failed'),
  announce(till, { isReopened }, { receiptId, orderId, staffId }) {
    propagateVoid(till, receiptId, REASON)
    till.cloud.flush('loyalty')
    if (!isReopened) return
    tellReopened(till, orderId, staffId)
    const number = receiptById(till.db, receiptId)?.receipt_number
    const message = `scontrino n. ${number}: annullato dalla stampante, il conto è di nuovo aperto`
    till.clock.after(NEWS_AFTER_MS, () =>
      till.events.emit('fdm:messages', [
        { code: 'ZOLT_RT_REOPENED', level: 'warning', message, params: { number } },
      ]),
    )
  },
}

const voidTrace = ({ receiptId, orderId, staffId }: AskedVoid, action: string) => ({
  staff_id: staffId,
  action,
  entity: 'receipt',
  entity_id: receiptId,
  details: { order_id: orderId },
})

function putBackIntoService(till: Till, tx: Tx, orderId: string) {
  restoreAppliedInventory(tx, orderId)
  // Others may sit at its table by now: of two bills there, nobody would see the older one.
  const table = orderById(tx, orderId)?.table_id
  if (table && (activeOrderOf(tx, table) || orderElsewhere(till, table)))
    tx.prepare("UPDATE orders SET table_id = NULL, type = 'counter' WHERE id = ?").run(orderId)
  // What another till took for it is still paid there.
  sumPaidElsewhere(tx, orderId)
  tx.prepare(
    `UPDATE orders SET status = 'in-progress', closed_at = NULL,
       split_people = (SELECT MAX(split_people) FROM (
         SELECT split_people FROM peer_receipts WHERE order_id = orders.id AND voided = 0
         UNION ALL SELECT split_people FROM receipts WHERE order_id = orders.id AND voided = 0)),
       inventory_applied = 0, inventory_applied_lines = NULL, updated_at = ?, version = version + 1
     WHERE id = ?`,
  ).run(isoStamp(till.clock.now()), orderId)
  recomputePaidAmount(tx, orderId)
  // The others have their receipts, and their goods.
  if (hasValidReceipt(tx, orderId)) applyOrderInventory(tx, orderId)
}
