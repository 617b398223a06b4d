/*
 * Turns a signed answer into a journal row and applies, in the caller's transaction, what follows
 * from it: the pending event is cleared, open sales and moves are noted, a report is closed and
 * the asker gets its answer. National numbers are sealed on the way in and opened again when a
 * single event is read back. Further lookups find the first event of a booking period or the sale
 * behind a receipt. Callers get a reduced form of a row, without the input or the staff member's
 * number.
 */
import { randomUUID } from 'node:crypto'
import { answerErrand } from '@zoltpos/local-db/errands'
import { insertRow } from '@zoltpos/local-db/insert'
import { readSetting, writeSetting } from '@zoltpos/local-db/settings'
import type { Db, Tx } from '@zoltpos/local-db/store'
import { writeOwnSigned } from '@zoltpos/pos-services/orders/peers/signed-lines'
import { round2, sumOf } from '../amounts'
import type { EventInput, SignResult } from '../event'
import { type Operation, rulesOf } from '../operations'
import { closeReport, type ReportClosing } from '../report-notes'
import type { FdmTill } from '../till'
import { answerOf } from './outcome'
import { clearPending, noteOpenMove, noteOpenSales, noteSettled, openSales, type Pending } from './pending'

/** A signed event as it stands in the journal. */
export interface Journalled {
  eventId: string
  operation: Operation
  result: SignResult
  simulated: boolean
  training: boolean
  /** Of the second event of a report. */
  report?: ReportClosing
}

function eventAmount(operation: Operation, { transaction, financials }: EventInput): number {
  // The operation's rules decide which part of the body counts. Financials of 20.00 and -5.50 give
  // 14.5; an operation with neither kind gives 0, as does a missing transaction or list.
  switch (rulesOf(operation).amount) {
    case 'transaction':
      return round2(transaction?.transactionTotal ?? 0)
    case 'financials':
      return round2(sumOf(financials ?? [], ({ amount }) => amount))
    default:
      return 0
  }
}

/** Files the module's answer with everything that follows from it; nothing is pending after this. */
export function journal(
  tx: Tx,
  { vault }: Pick<FdmTill, 'vault'>,
  pending: Pending,
  result: SignResult,
): Journalled {
  const { op, input, training, simulated, opts } = pending
  // Made here rather than by the database, because the open sales, the move and the answer below
  // all refer to it.
  const eventId = randomUUID()
  const { fdmId, fdmDateTime, eventLabel, eventCounter, totalCounter } = result.fdmRef
  // What was sent comes from the pending input, while counters and label come from the module's
  // answer. The employee's number is sealed both in its own column and inside the input.
  insertRow(tx, 'fdm_events', {
    id: eventId,
    operation: op,
    event_label: eventLabel,
    pos_ticket_no: input.posFiscalTicketNo,
    pos_id: input.posId,
    terminal_id: input.terminalId,
    pos_date_time: input.posDateTime,
    booking_date: input.bookingDate,
    booking_period_id: input.bookingPeriodId,
    employee_id: vault.sealValue(input.employeeId) ?? '',
    staff_id: opts.staffId,
    fdm_id: fdmId,
    fdm_date_time: fdmDateTime,
    event_counter: eventCounter,
    total_counter: totalCounter,
    short_signature: result.shortSignature,
    amount: eventAmount(op, input),
    order_id: opts.orderId,
    receipt_id: opts.receiptId,
    ref_event_id: opts.refEventId,
    training: training ? 1 : 0,
    simulated: simulated ? 1 : 0,
    input: JSON.stringify(vault.sealInszIn(input)),
    result: JSON.stringify(result),
  })
  // Must share the transaction with the insert. Were the row saved and the pending event kept, a
  // signed event would be sent again; the other way round, its answer would be lost.
  clearPending(tx, pending)
  // The first event that isn't simulated locks the till, training included, and from then on a
  // claimed profile can't replace its POS id with a different one. Nothing here unlocks it.
  if (!simulated && readSetting(tx, 'fdm.sce_locked') !== '1') writeSetting(tx, 'fdm.sce_locked', '1')

  const { snapshots, reverses, report, move, errand } = opts
  for (const [orderId, lines] of Object.entries(snapshots ?? {})) writeOwnSigned(tx, orderId, lines)
  // A reversing event settles what it reverses and isn't itself added to the open sales, even if
  // its operation is SALE. Otherwise sales, and money movements tied to an order, join the list
  // under their new id.
  if (reverses) noteSettled(tx, reverses)
  else if (op === 'SALE' || (op === 'MONEY_IN_OUT' && opts.orderId))
    noteOpenSales(tx, [...openSales(tx), eventId])
  // The errand goes along with the open move, next to the id of the event that began it.
  if (move) noteOpenMove(tx, { ...move, eventId, errand })
  if (report) closeReport(tx, report)
  const signed = { eventId, operation: op, result, simulated, training, report }
  // Comes last, so that the answer is recorded with everything above already in place; a failure
  // anywhere before it leaves the errand unanswered by this call.
  if (errand) answerErrand(tx, errand, answerOf(signed))
  return signed
}

/**
 * An event as the program works with it: flags are booleans, input and result are objects, and the
 * employee's number is readable. It shouldn't leave the journal whole; signedAs gives the part
 * meant for askers.
 */
export interface EventRow {
  id: string
  operation: Operation
  staff_id: string | null
  order_id: string | null
  receipt_id: string | null
  ref_event_id: string | null
  booking_period_id: string
  employeeId: string
  training: boolean
  simulated: boolean
  input: EventInput
  result: SignResult
}

/**
 * The same row as the database returns it: flags as 0 or 1, input and result as JSON text, the
 * employee's number still sealed.
 */
type StoredEvent = Omit<EventRow, 'employeeId' | 'training' | 'simulated' | 'input' | 'result'> & {
  employee_id: string
  training: number
  simulated: number
  input: string
  result: string
}

/** One event of the journal, its national numbers readable. */
export function eventRow({ db, vault }: Pick<FdmTill, 'db' | 'vault'>, eventId: string | null | undefined) {
  // A null, missing or empty id skips the query, and gives null just like an id that isn't found.
  const row = eventId
    ? db.prepare<StoredEvent>('SELECT * FROM fdm_events WHERE id = ?').get(eventId)
    : undefined
  return row ? opened(row, vault) : null
}

const opened = (row: StoredEvent, vault: FdmTill['vault']): EventRow => ({
  ...row,
  employeeId: vault.openValue(row.employee_id) ?? '',
  training: row.training === 1,
  simulated: row.simulated === 1,
  input: vault.openInszIn(JSON.parse(row.input) as EventInput),
  result: JSON.parse(row.result) as SignResult,
})

/** The one that opened a day; of real and simulated ones each has its own. */
export function firstEventOf(db: Db, periodId: string, simulated?: boolean) {
  // With null as the second parameter, COALESCE compares the column with itself and both kinds
  // match. False becomes 0 and finds only real events, true becomes 1 and finds only simulated
  // ones. The lowest total counter is the first event.
  const row = db
    .prepare<{ input: string }>(
      `SELECT input FROM fdm_events WHERE booking_period_id = ? AND simulated = COALESCE(?, simulated)
       ORDER BY total_counter LIMIT 1`,
    )
    .get(periodId, simulated === undefined ? null : Number(simulated))
  // The input isn't opened here, so its national numbers are still sealed; the narrowed type
  // offers just three fields that don't need the vault. A period without events gives undefined.
  return row && { input: JSON.parse(row.input) as Pick<EventInput, 'posDateTime' | 'vatNo' | 'estNo'> }
}

/** What its asker gets. Everything else of the row, such as national numbers, stays in the journal. */
export const signedAs = ({ id, operation, result, simulated, training }: EventRow): Journalled => ({
  eventId: id,
  operation,
  result,
  simulated,
  training,
})

/** The sale that a receipt was written for; the latest, should there be several. */
export const saleEventOf = (db: Db, receiptId: string): string | null =>
  db
    .prepare<{ id: string }>(
      `SELECT id FROM fdm_events WHERE receipt_id = ? AND operation = 'SALE' ORDER BY total_counter DESC LIMIT 1`,
    )
    .get(receiptId)?.id ?? null
