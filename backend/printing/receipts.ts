/*
 * Prints a stored receipt, either as the original or as a copy, and finds receipts by the number
 * on their paper. Originals are rendered directly from their context. Copies from both entry
 * points meet in one function that signs first and then builds the context with the signing event.
 * The lookup by number only yields a receipt id, so a reprint by number is a copy as well.
 */
import { dayBoundaryHour } from '@zoltpos/closure/business-day'
import type { Db } from '@zoltpos/local-db/store'
import { localDateISO, localDayBounds } from '@zoltpos/pos-core/time'
import { buildReceiptTicketContext } from '@zoltpos/receipt/context'
import { HAS_NUMBER, IS_SIGNED } from '@zoltpos/receipt/paper-number'
import { renderTicket } from '@zoltpos/receipt/template'
import type { PrintAnswer } from '@zoltpos/till/printer'
import type { Till } from '@zoltpos/till/till'
import { copyLines, getCurrentTicketTemplate, type SigningRefusal, signed } from './documents'

/**
 * A date takes precedence over a year: when one is given, the year is ignored. A year of null or 0
 * means the running one.
 */
export interface ReprintAsk {
  number: number
  /** The local day of the sale; without one, the running year counts. */
  date?: string | null
  year?: number | null
  staffId?: string | null
}

export async function printReceipt(
  till: Till,
  receiptId: string,
  { duplicate, staffId }: { duplicate?: boolean; staffId?: string | null } = {},
): Promise<PrintAnswer | SigningRefusal> {
  if (duplicate) return printCopy(till, receiptId, staffId, 'receipt_not_found')
  const context = buildReceiptTicketContext(till, receiptId)
  if (!context) return { ok: false, reason: 'receipt_not_found' }
  return till.printer.print(renderTicket(getCurrentTicketTemplate(till.settings), context))
}

export async function reprintByNumber(till: Till, ask: ReprintAsk): Promise<PrintAnswer | SigningRefusal> {
  const receiptId = findByNumber(till.db, ask, localDateISO(till.clock.now()))
  if (!receiptId) {
    const where = ask.date ? ' a cette date' : ''
    return { ok: false, reason: 'not_found', message: `Aucun ticket trouve avec ce numero${where}` }
  }
  return printCopy(till, receiptId, ask.staffId, 'not_found')
}

async function printCopy(
  till: Till,
  receiptId: string,
  staffId: string | null | undefined,
  missing: string,
): Promise<PrintAnswer | SigningRefusal> {
  // Checked before signing, so that an unknown id does not lead to a signature for a copy that
  // cannot be printed. The reason is passed in because the two callers name a missing receipt
  // differently.
  if (!till.db.prepare('SELECT 1 FROM receipts WHERE id = ?').get(receiptId)) {
    return { ok: false, reason: missing }
  }
  const copy = await signed(() => till.fiscal.belgian.signCopy(receiptId, staffId ?? null))
  if (!copy.ok) return copy
  const context = buildReceiptTicketContext(till, receiptId, copy.eventId)
  if (!context) return { ok: false, reason: missing }
  return till.printer.print(copyLines(till.settings, context))
}

function findByNumber(db: Db, { number, date, year }: ReprintAsk, today: string): string | undefined {
  // The number is bound twice in both queries because the shared condition holds two placeholders.
  const wanted = Number(number)
  if (!date) {
    // A signed receipt matches whatever its year. If several match, the oldest row wins. The unary
    // plus keeps SQLite from using the rowid order for the sort, which leaves it free to start
    // from the conditions.
    return db
      .prepare<{ id: string }>(
        `SELECT id FROM receipts r WHERE ${HAS_NUMBER} AND (receipt_year = ? OR ${IS_SIGNED}) ORDER BY +r.rowid LIMIT 1`,
      )
      .get(wanted, wanted, year || Number(today.slice(0, 4)))?.id
  }
  // After midnight the paper says one day and the list, with its evening, the one before.
  const { from } = localDayBounds(date)
  // The window runs from midnight to the day boundary of the next morning. If that boundary were
  // 5, 2027-03-03 would cover 00:00 on the 3rd up to, but not including, 05:00 on the 4th.
  // Neighbouring dates thus overlap in the small hours.
  const { until } = localDayBounds(date, dayBoundaryHour(db))
  return db
    .prepare<{ id: string }>(
      `SELECT id FROM receipts r WHERE ${HAS_NUMBER} AND created_at >= ? AND created_at < ? ORDER BY +r.rowid LIMIT 1`,
    )
    .get(wanted, wanted, from, until)?.id
}
