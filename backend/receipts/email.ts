/*
 * Builds the message that carries a receipt to a customer and passes it on to be sent or queued.
 * The stored receipt row gives the basic fields, and the rendered ticket then adds its own lines
 * and the PDF, replacing basic fields of the same name. A ticket that fails costs the message only
 * those extras. Failures are returned as a reason and not thrown to the caller.
 */
import { hasBackOffice } from '@zoltpos/cloud-sync/line/connected'
import {
  type EmailAnswer,
  type ReceiptEmail,
  sendOrQueueReceiptEmail,
} from '@zoltpos/cloud-sync/receipts/emails'
import type { Db } from '@zoltpos/local-db/store'
import { storedRecord } from '@zoltpos/local-db/stored-json'
import { textOf, webAddressOf } from '@zoltpos/pos-core/fields'
import { messageOf } from '@zoltpos/pos-core/message-of'
import { readStamp } from '@zoltpos/pos-core/time'
import { deductionSummary } from '@zoltpos/receipt/basket'
import { ticketLabels } from '@zoltpos/receipt/labels'
import { paperNumberOf } from '@zoltpos/receipt/paper-number'
import type { ReceiptRow } from '@zoltpos/receipt/receipt-row'
import { renderReceiptTicket } from '@zoltpos/receipt/receipt-ticket'
import type { TicketContext } from '@zoltpos/receipt/template'
import { receiptLines, receiptPdf } from '@zoltpos/sale-flow/receipt-pdf'
import type { Till } from '@zoltpos/till/till'

export interface EmailRequest {
  receiptId: string
  to: string
  lang?: string
}

type SentReceipt = ReceiptRow & { table_name: string | null }

/**
 * Left joins, so a receipt is still found when its order or table is gone; table_name is then
 * null.
 */
const sentReceipt = (db: Db, receiptId: string) =>
  db
    .prepare<SentReceipt>(
      `SELECT r.*, t.name AS table_name FROM receipts r
       LEFT JOIN orders o ON o.id = r.order_id LEFT JOIN tables t ON t.id = o.table_id WHERE r.id = ?`,
    )
    .get(receiptId)

/** Has the back office send a customer the receipt, with its ticket as a PDF. */
export async function emailReceipt(
  till: Till,
  { receiptId, to, lang }: EmailRequest,
): Promise<EmailAnswer & { pdf_attached?: boolean }> {
  if (!hasBackOffice(till)) return { ok: false, reason: 'not_activated' }
  try {
    const receipt = sentReceipt(till.db, receiptId)
    if (!receipt) return { ok: false, reason: 'receipt_not_found' }
    // Never rejects: ticketParts catches its own errors and returns whatever it had gathered by
    // then.
    const ticket = await ticketParts(till, receiptId)
    // A creation time that can't be read falls back to now, so the year below is always a number.
    const soldAt = readStamp(receipt.created_at) ?? till.clock.now()
    // The order of the fields matters. The ticket is spread last, so its items, which also have a
    // line_total, replace the plain ones taken from the receipt. When the ticket has no items, the
    // plain ones stay.
    const email: ReceiptEmail = {
      to: textOf(to).trim(),
      lang,
      receipt_number: paperNumberOf(till.db, receiptId),
      receipt_year: new Date(soldAt).getFullYear(),
      total: receipt.total,
      table_name: receipt.table_name,
      items: receiptLines(till.db, receipt).map(({ product_name, qty, unit_price }) => ({
        name: product_name,
        qty,
        unit_price,
      })),
      vat_breakdown: storedRecord(receipt.vat_breakdown) ?? {},
      payment_method: receipt.payment_method ?? null,
      public_url: webAddressOf(receipt.cloud_url) || undefined,
      ...ticket,
    }
    const answer = await sendOrQueueReceiptEmail(till, receiptId, email)
    // The key exists only when the PDF was rendered, so its presence tells whether the ticket went
    // along. A refusal is passed on without this field.
    return answer.ok ? { ...answer, pdf_attached: 'pdf_base64' in ticket } : answer
  } catch (error) {
    till.log.error('[receipt:email] handler exception:', error)
    // The message is cut to 200 characters, which keeps the reason short whatever was thrown.
    return { ok: false, reason: `handler_exception:${messageOf(error).slice(0, 200)}` }
  }
}

/** What only the ticket itself tells. One that can't be laid out doesn't keep the message back. */
async function ticketParts(till: Till, receiptId: string) {
  const parts: Record<string, unknown> = {}
  try {
    const ticket = renderReceiptTicket(till, receiptId)
    if (!ticket) throw new Error('receipt_context_unavailable')
    // The lines are stored before the PDF is made, so a failing PDF still leaves them in the
    // message. The ticket already rendered is handed on to receiptPdf.
    Object.assign(parts, linesOf(ticket.context))
    parts.pdf_base64 = (await receiptPdf(till, receiptId, ticket)).toString('base64')
  } catch (error) {
    till.log.error('[email-receipt] PDF render failed:', error)
  }
  return parts
}

/**
 * An empty part leaves its key out altogether, since spreading false adds nothing. An empty list
 * here would overwrite the items that emailReceipt took from the receipt.
 */
function linesOf({ basket = [], payment_info = [], deductions, lang }: TicketContext) {
  // Reductions come as positive amounts and are listed as negative ones under the gross total: a
  // gross of 20 with a reduction of 2 gives 20 and -2. Without any reduction there are no
  // deduction lines, not even the gross.
  const { gross, rows } = deductions ? deductionSummary(deductions) : { gross: null, rows: [] }
  const labels = ticketLabels(lang)
  return {
    ...(basket.length > 0 && {
      items: basket.map(({ name, qty, unit_price, line_total }) => ({ name, qty, unit_price, line_total })),
    }),
    ...(payment_info.length > 0 && { payment_lines: payment_info }),
    ...(gross !== null &&
      rows.length > 0 && {
        deduction_lines: [
          { label: labels.gross_total, amount: gross },
          ...rows.map(({ kind, amount }) => ({ label: labels[kind], amount: -amount })),
        ],
      }),
  }
}
