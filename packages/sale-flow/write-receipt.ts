import { randomInt, randomUUID } from 'node:crypto'
import { appendReceiptToChain } from '@zoltpos/integrity/chain'
import type { GateVerdict } from '@zoltpos/integrity/gate'
import { appendToLog } from '@zoltpos/integrity/log'
import { insertRow } from '@zoltpos/local-db/insert'
import type { Tx } from '@zoltpos/local-db/store'
import { messageOf } from '@zoltpos/pos-core/message-of'
import type { PaymentLine } from '@zoltpos/pos-core/payments'
import type { SplitLine } from '@zoltpos/pos-core/sale'
import type { Settled } from '@zoltpos/pos-core/settled'
import { utcStamp } from '@zoltpos/pos-core/time'
import type { VatBreakdown } from '@zoltpos/pos-core/vat'
import type { ReceiptRow } from '@zoltpos/receipt/receipt-row'
import type { Log } from '@zoltpos/runtime/log'
import { takeReceiptNumber } from './receipt-numbers'

type Stored = Pick<
  ReceiptRow,
  | 'order_id'
  | 'payment_method'
  | 'amount_cash'
  | 'amount_card'
  | 'amount_change'
  | 'total'
  | 'notes'
  | 'rt_ref'
  | 'lottery_code'
  | 'refund_of'
  | 'cloud_status'
>

export interface NewReceipt extends Stored {
  vat_breakdown: VatBreakdown
  fiscal_footer: string[]
  split_lines: SplitLine[] | null
  split_mode: string | null
  /** Null of a refund whose order has ended: nobody pays for that any more. */
  settled: Settled | null
  payment_id?: string | null
  split_people?: number | null
  /** Takes no number and stays out of the chain. */
  training: boolean
}

export interface WrittenReceipt {
  id: string
  receipt_number: number
  receipt_year: number
}

/** Writes a sale or a credit receipt with its payments, numbers it and links it into the chain. */
export function writeReceipt(
  tx: Tx,
  receipt: NewReceipt,
  payments: PaymentLine[],
  { now, log, verdict = null }: { now: number; log: Log; verdict?: GateVerdict | null },
): WrittenReceipt {
  const id = randomUUID()
  const receipt_year = new Date(now).getFullYear()
  const receipt_number = receipt.training ? 0 : takeReceiptNumber(tx, receipt_year)
  const { fiscal_footer, split_lines } = receipt
  insertRow<Partial<ReceiptRow>>(tx, 'receipts', {
    id,
    order_id: receipt.order_id,
    receipt_number,
    receipt_year,
    payment_method: receipt.payment_method,
    amount_cash: receipt.amount_cash,
    amount_card: receipt.amount_card,
    amount_change: receipt.amount_change,
    total: receipt.total,
    vat_breakdown: JSON.stringify(receipt.vat_breakdown),
    notes: receipt.notes,
    ticket_random_id: randomInt(1000, 10_000),
    fiscal_footer: fiscal_footer.length > 0 ? JSON.stringify(fiscal_footer) : null,
    rt_ref: receipt.rt_ref,
    lottery_code: receipt.lottery_code,
    refund_of: receipt.refund_of,
    split_lines: split_lines && JSON.stringify(split_lines),
    split_mode: receipt.split_mode,
    settled: receipt.settled && JSON.stringify(receipt.settled),
    payment_id: receipt.payment_id,
    split_people: receipt.split_people,
    training: receipt.training ? 1 : 0,
    cloud_status: receipt.cloud_status,
    created_at: utcStamp(now),
  })
  writePayments(tx, id, payments)
  if (!receipt.training) chain(tx, { id, order_id: receipt.order_id }, { now, log, verdict })
  return { id, receipt_number, receipt_year }
}

export function writePayments(tx: Tx, receiptId: string, payments: PaymentLine[]) {
  const isKnown = tx.prepare('SELECT 1 FROM receipt_payments WHERE id = ?')
  // What a voided receipt took pays once more: the order knows by its id that a receipt has it.
  const takeOver = tx.prepare(
    `UPDATE receipt_payments SET id = ? WHERE id = ? AND receipt_id IN (SELECT id FROM receipts WHERE voided = 1)`,
  )
  for (const { id, media, amount, is_change, label, qty } of payments) {
    if (id && isKnown.get(id)) takeOver.run(randomUUID(), id)
    // The rest of a payment that another receipt has the first part of is a row of its own.
    const own = id && !isKnown.get(id) ? id : randomUUID()
    insertRow(tx, 'receipt_payments', {
      id: own,
      receipt_id: receiptId,
      media,
      amount,
      is_change: is_change ? 1 : 0,
      label,
      qty,
    })
  }
}

// A sale without its link is still a sale; the log tells the back office that one is missing.
function chain(
  tx: Tx,
  receipt: { id: string; order_id: string },
  { now, log, verdict }: { now: number; log: Log; verdict: GateVerdict | null },
) {
  const linked = tx.attempt(() => appendReceiptToChain(tx, receipt.id, verdict, now))
  if (linked.ok) return
  log.error('[integrity] chain:', linked.error)
  tx.attempt(() =>
    appendToLog(tx, now, 'chain_write_failed', {
      receipt_id: receipt.id,
      order_id: receipt.order_id,
      details: { error: messageOf(linked.error) },
    }),
  )
}
