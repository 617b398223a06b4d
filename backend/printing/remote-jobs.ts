/*
 * Polls the back office for print jobs, prints them one after another and reports each result. A
 * table row per job, written before printing and completed afterwards, decides whether a job is
 * printed, answered from its stored result or declared interrupted. A receipt that this till holds
 * is signed and printed as a copy from its own data; otherwise the ticket is built from the
 * payload. Failures while printing become results, so they are reported like any other outcome.
 */
import { fetchPrintJobs, type PrintJob, resolvePrintJob } from '@zoltpos/cloud-sync/shop/print-jobs'
import type { Db } from '@zoltpos/local-db/store'
import { type Fields, numberOr, recordsOf, textOf, textOrNull } from '@zoltpos/pos-core/fields'
import { messageOf } from '@zoltpos/pos-core/message-of'
import { numberOf } from '@zoltpos/pos-core/money'
import { readStamp, utcStamp } from '@zoltpos/pos-core/time'
import { buildReceiptTicketContext } from '@zoltpos/receipt/context'
import { ticketMerchant } from '@zoltpos/receipt/merchant'
import { paymentInfoLines } from '@zoltpos/receipt/payment-info'
import { renderTicket } from '@zoltpos/receipt/template'
import type { TicketLine } from '@zoltpos/till/ticket-line'
import type { Till } from '@zoltpos/till/till'
import { copyLines, duplicateLines, getCurrentTicketTemplate } from './documents'

/**
 * Seven days, counted from the moment the result was stored, because that step overwrites the time
 * set at the start.
 */
const KEPT_MS = 7 * 24 * 3600_000

interface Result {
  ok: boolean
  error: string | null
}

/** Prints what the back office asks for, each once, and tells it what became of it. */
export async function pollRemotePrintJobs(till: Till) {
  forgetOldJobs(till)
  for (const job of await fetchPrintJobs(till)) {
    // A job that is already known skips the printer and only has its result sent again, as happens
    // when an earlier report did not arrive.
    const result = knownResult(till, job.id) ?? (await printOnce(till, job))
    // The acknowledgement is noted only after the report succeeded. If it fails, the stored result
    // stays ready for the next time the job is handed out.
    if (await resolvePrintJob(till, job.id, result)) {
      till.db.write((tx) =>
        tx
          .prepare('UPDATE remote_print_jobs SET acked_at = ? WHERE job_id = ?')
          .run(utcStamp(till.clock.now()), job.id),
      )
    }
  }
}

// One that was being printed when the till stopped stays known for ever, or it would come out a second time.
const forgetOldJobs = ({ db, clock }: Till) =>
  db.write((tx) =>
    tx
      .prepare("DELETE FROM remote_print_jobs WHERE state = 'printed' AND printed_at < ?")
      .run(utcStamp(clock.now() - KEPT_MS)),
  )

/**
 * Null means the job is new and may be printed. A row still in the printing state belongs to an
 * attempt that did not finish: nobody can tell whether paper came out, so it is stored and
 * reported as a failure, and from then on it counts as a finished job.
 */
function knownResult(till: Till, id: string): Result | null {
  const row = till.db
    .prepare<{ state: string; ok: number; err: string | null }>(
      'SELECT state, ok, err FROM remote_print_jobs WHERE job_id = ?',
    )
    .get(id)
  if (!row) return null
  if (row.state === 'printed') return { ok: row.ok === 1, error: row.err }
  return keepResult(till, id, { ok: false, error: 'interrupted' })
}

async function printOnce(till: Till, { id, receipt }: PrintJob): Promise<Result> {
  // This row has to be in the store before the printer is called. Written afterwards, a stop in
  // between would leave no trace and the ticket would come out again.
  till.db.write((tx) =>
    tx
      .prepare("INSERT INTO remote_print_jobs (job_id, state, printed_at) VALUES (?, 'printing', ?)")
      .run(id, utcStamp(till.clock.now())),
  )
  // An exception is turned into a failed result, so the row still leaves its printing state and
  // the remaining jobs go on. An empty or missing error text becomes a general one.
  const result = await printReceipt(till, receipt).catch((error) => ({ ok: false, error: messageOf(error) }))
  return keepResult(till, id, { ok: result.ok, error: result.ok ? null : result.error || 'print_failed' })
}

function keepResult({ db, clock }: Till, id: string, result: Result): Result {
  db.write((tx) =>
    tx
      .prepare(
        "UPDATE remote_print_jobs SET state = 'printed', ok = ?, err = ?, printed_at = ? WHERE job_id = ?",
      )
      .run(result.ok ? 1 : 0, result.error, utcStamp(clock.now()), id),
  )
  return result
}

async function printReceipt(till: Till, receipt: Fields): Promise<Result> {
  const own = receiptByToken(till.db, textOf(receipt.token))
  // The flag may arrive as a boolean, a number or text. A void known to either side is enough, and
  // it is checked before any signature is asked for.
  if ([true, 1, '1'].includes(receipt.voided as never) || own?.voided) {
    return { ok: false, error: 'receipt_voided' }
  }
  // The payload is used when the token matches no receipt here, or when no context can be built
  // for the one it matches. A refused signature throws instead, so it does not end in an unsigned
  // copy from the payload.
  const lines = (own && (await ownCopy(till, own.id))) ?? copyOfPayload(till, receipt)
  const answer = await till.printer.print(lines)
  return answer.ok ? { ok: true, error: null } : { ok: false, error: answer.reason || answer.message || null }
}

const receiptByToken = (db: Db, token: string) =>
  token
    ? db
        .prepare<{ id: string; voided: number }>('SELECT id, voided FROM receipts WHERE cloud_token = ?')
        .get(token)
    : undefined

async function ownCopy(till: Till, receiptId: string): Promise<TicketLine[] | null> {
  // Thrown again with a readable text, which becomes the error of the job's result.
  const copy = await till.fiscal.belgian.signCopy(receiptId, null).catch((error) => {
    throw new Error(messageOf(error) || 'fdm_copy_refused')
  })
  const context = buildReceiptTicketContext(till, receiptId, copy?.eventId ?? null)
  return context && copyLines(till.settings, context)
}

/** A receipt of another till: this one knows only what the back office sends of it. */
function copyOfPayload({ settings, clock, fiscal }: Till, receipt: Fields): TicketLine[] {
  const shop = ticketMerchant(settings)
  // A quantity that reads as 0 counts as 1. The tart of the tests, with quantity 0 and price
  // '4.5', becomes 1 x 4.5 with a line total of 4.5.
  const basket = (recordsOf(receipt.items) ?? []).map((item) => {
    const qty = numberOf(item.qty) || 1
    const unit_price = numberOf(item.unit_price)
    return { name: textOf(item.name), qty, unit_price, line_total: unit_price * qty }
  })
  const paid = {
    payment_method: textOf(receipt.payment_method),
    amount_cash: numberOf(receipt.amount_cash),
    amount_card: numberOf(receipt.amount_card),
    amount_change: numberOf(receipt.amount_change),
  }
  // Header fields come from this till's shop settings, but the register number is the receipt's
  // own when it carries one. A creation time that cannot be read gives way to the current time.
  const ticket = renderTicket(getCurrentTicketTemplate(settings), {
    ...shop,
    cashier_code: textOf(receipt.cashier_name),
    register_number: numberOr(receipt.register_number, shop.register_number),
    ticket_number: textOrNull(receipt.receipt_number),
    basket,
    basket_total: numberOf(receipt.total),
    payment_method: paid.payment_method,
    payment_info: paymentInfoLines(paid, shop.lang),
    timestamp: new Date(readStamp(textOf(receipt.created_at), 'local') ?? clock.now()),
  })
  // The cut is taken out and added again at the very end, so that the mention from the fiscal
  // module lands on the same piece of paper as the copy.
  const lines = duplicateLines(ticket, shop.lang).filter(({ kind }) => kind !== 'cut')
  return [...lines, ...fiscal.belgian.notValidMention(), { kind: 'cut' }]
}
