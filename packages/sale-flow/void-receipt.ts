/*
 * Cancels a sale or a refund receipt in one transaction once no refusal stands, and passes the
 * news on only after that. The answer comes at once, unless gift cards of a sale must be asked
 * about first: then it is a promise, and the receipt's id stays among the running refunds until it
 * settles. Both paths end in the same cancel step, which marks the row before it brings the order
 * in line.
 */
import { propagateVoid } from '@zoltpos/cloud-sync/receipts/receipt-voids'
import { fdmReceiptIsSigned, rtIsEnabled, trainingRefusal, USE_REFUND } from '@zoltpos/fiscal-engine/devices'
import { logActivity } from '@zoltpos/local-db/activity'
import type { Db } from '@zoltpos/local-db/store'
import { storedList } from '@zoltpos/local-db/stored-json'
import { hasEnded } from '@zoltpos/pos-core/order-status'
import { isoStamp } from '@zoltpos/pos-core/time'
import { orderById } from '@zoltpos/pos-services/orders/bill/order'
import type { RefundedLine } from '@zoltpos/pos-services/orders/bill/stock'
import { overpaid, unlessOverpaid } from '@zoltpos/pos-services/orders/money/charged-lines'
import { bcastTable } from '@zoltpos/pos-services/orders/peers/announce'
import { type ReceiptRow, receiptById } from '@zoltpos/receipt/receipt-row'
import { keepSoldLines, linesSold } from '@zoltpos/receipt/sale-pricing'
import type { Till } from '@zoltpos/till/till'
import { refundsInProgress } from './refund'
import { cardsInUse, refusalOfCards } from './refund-gift-cards'
import { realignOrderAfterVoid } from './void-effects'

interface VoidRefusal {
  ok: false
  reason: string
  message?: string
  fiscal_error?: true
  code?: string
}

type Voided = { ok: true } | VoidRefusal

/** Cancels a receipt in the till's books. Where a fiscal device has the sale, its own way must be gone. */
export function voidReceipt(
  till: Till,
  receiptId: string,
  reason: string | null = null,
  staffId: string | null = null,
): Voided | Promise<Voided> {
  const { db } = till
  const receipt = receiptById(db, receiptId)
  if (!receipt) return { ok: false, reason: 'receipt not found' }
  const refusal = refusalOf(db, receipt)
  if (refusal) return refusal
  // This set is shared with the refunds, so neither a refund nor a second cancellation of the
  // receipt may be under way.
  const running = refundsInProgress(till)
  if (running.has(receiptId)) return { ok: false, reason: 'has_refunds' }
  const cards = receipt.refund_of ? [] : cardsInUse(db, [receiptId])
  if (!cards.length) return cancel(till, receipt, reason, staffId)

  running.add(receiptId)
  // Time passes while the cards are asked about, so the receipt is read anew and checked again: it
  // may have been voided or refunded meanwhile.
  return refusalOfCards(till, cards)
    .then(
      (used) => used ?? refusalOf(db, receiptById(db, receiptId)!) ?? cancel(till, receipt, reason, staffId),
    )
    .finally(() => running.delete(receiptId))
}

function cancel(till: Till, receipt: ReceiptRow, reason: string | null, staffId: string | null): Voided {
  const { db, clock } = till
  const { id: receiptId, order_id } = receipt
  const now = clock.now()
  // The limit is taken before anything changes; a sale gets Infinity, which no amount exceeds.
  const done = db.write((tx) => {
    // What went back to a guest may have been paid by the others since.
    const most = receipt.refund_of ? overpaid(tx, order_id, now) : Infinity
    return unlessOverpaid(tx, order_id, now, most, () => {
      // Needs the receipt while it still counts, so it comes before the update and the
      // realignment.
      if (!receipt.refund_of) keepSoldLines(tx, receiptId, linesSold(tx, receiptId, order_id))
      tx.prepare(
        'UPDATE receipts SET voided = 1, voided_at = ?, voided_by = ?, voided_reason = ? WHERE id = ?',
      ).run(isoStamp(now), staffId, reason, receiptId)
      // Looks for rows with voided = 1 and void_applied = 0: before the update it would pass over
      // this receipt.
      realignOrderAfterVoid(till, tx, order_id)
      logActivity(till, {
        staff_id: staffId,
        action: 'receipt.void',
        entity: 'receipt',
        entity_id: receiptId,
        details: { reason, total: receipt.total, order_id },
      })
    })
  })
  if (!done.ok) return { ok: false, reason: 'nothing_due' }
  propagateVoid(till, receiptId, reason)
  // Sent only now, since the transaction is what queues the loyalty changes.
  till.cloud.flush('loyalty')
  till.cloud.flush('giftRefunds')
  till.cloud.flush('giftHolds')
  const order = orderById(db, receipt.order_id)
  // Its guest pays again, perhaps at another till.
  if (order && !hasEnded(order.status)) bcastTable(till, order.table_id)
  return { ok: true }
}

/**
 * The first reason that applies wins. An answer of null lets the cancellation go on.
 */
function refusalOf(db: Db, receipt: ReceiptRow): VoidRefusal | null {
  if (receipt.voided === 1) return { ok: false, reason: 'already voided' }
  const training = receipt.training === 1 ? null : trainingRefusal(db)
  if (training) return { ...training, reason: 'training' }
  // Nothing is left that its customer could have for his money.
  if (receipt.refund_of && orderById(db, receipt.order_id)?.status === 'cancelled')
    return { ok: false, reason: 'order_ended' }
  // Its dishes came off the order, and with them what the credit note was to pay.
  const back = receipt.refund_of ? storedList<RefundedLine>(receipt.split_lines) : []
  // Lines must agree: taken_off of 2 and 0 gives true and false, two values, and is refused; 2 and
  // 1 gives one. A missing taken_off counts as 0.
  if (new Set(back.map(({ taken_off = 0 }) => taken_off > 0)).size > 1)
    return { ok: false, reason: 'credit_note_returned' }
  if (rtIsEnabled(db)) {
    const message =
      'Misuratore fiscale attivo: annullare dal documento di annullamento della cassa, non dal backoffice.'
    return { ok: false, reason: 'rt_requires_annullo', message }
  }
  if (fdmReceiptIsSigned(db, receipt.id)) return USE_REFUND
  return hasRefunds(db, receipt.id) ? { ok: false, reason: 'has_refunds' } : null
}

/**
 * A voided refund doesn't count, so a sale whose only refund was cancelled has none.
 */
export const hasRefunds = (db: Db, receiptId: string) =>
  db.prepare('SELECT 1 FROM receipts WHERE refund_of = ? AND voided = 0 LIMIT 1').get(receiptId) !== undefined
