/*
 * Turns stored rows of signed events into the entries that reports add up. What this till signed
 * comes from fdm_events, what its terminals signed from fdm_terminal_events; both reads use one
 * column list and pass through entryOf, so later sums needn't know where an entry came from.
 */
import type { Db } from '@zoltpos/local-db/store'
import { fieldsOf } from '@zoltpos/pos-core/fields'
import type { EventInput, VatCalc } from '../event'
import type { Period } from '../periods'
import { OF_THE_PERIOD } from '../report-notes'
import type { FdmTill } from '../till'

/** A signed event as reports count it, whichever till signed it. */
export interface ReportEntry {
  operation: string
  /** "T" for training. */
  eventLabel: string
  posId: string
  terminalId: string
  posDateTime: string
  employeeId: string
  fdmId: string
  fdmDateTime: string
  totalCounter: number
  amount: number
  training: boolean
  input: EventInput
  vatCalc: VatCalc[]
}

export interface EntryRow {
  operation: string
  event_label: string
  pos_id: string
  terminal_id: string
  pos_date_time: string
  employee_id: string
  fdm_id: string
  fdm_date_time: string
  total_counter: number
  amount: number
  training: number
  input: string
  result: string
}

/**
 * Both tables need these columns under these names, because entryOf reads the rows of either.
 */
const COLUMNS = `operation, event_label, pos_id, terminal_id, pos_date_time, employee_id, fdm_id, fdm_date_time,
  total_counter, amount, training, input, result`

/**
 * Opens the sealed employee number and the numbers inside the input. A number that opens to null
 * becomes empty text, and a result without a VAT list counts as having none.
 */
export function entryOf(row: EntryRow, vault: FdmTill['vault']): ReportEntry {
  const { vatCalc } = fieldsOf(JSON.parse(row.result))
  return {
    operation: row.operation,
    eventLabel: row.training === 1 ? 'T' : row.event_label,
    posId: row.pos_id,
    terminalId: row.terminal_id,
    posDateTime: row.pos_date_time,
    employeeId: vault.openValue(row.employee_id) ?? '',
    fdmId: row.fdm_id,
    fdmDateTime: row.fdm_date_time,
    totalCounter: row.total_counter,
    amount: row.amount,
    training: row.training === 1,
    input: vault.openInszIn(JSON.parse(row.input)) as EventInput,
    vatCalc: Array.isArray(vatCalc) ? vatCalc : [],
  }
}

type Source = Pick<FdmTill, 'db' | 'vault'>

/** What this till signed in a period. */
export const journalFor = ({ db, vault }: Source, periodId: string, simulated: boolean): ReportEntry[] =>
  db
    .prepare<EntryRow>(
      `SELECT ${COLUMNS} FROM fdm_events WHERE booking_period_id = ? AND simulated = ? ORDER BY total_counter`,
    )
    .all(periodId, simulated ? 1 : 0)
    .map((row) => entryOf(row, vault))

/** What its terminals signed in it and no report has counted yet, with the row up to which that is. */
export function unreportedTerminalEvents({ db, vault }: Source, { id, bookingDate }: Period) {
  // The day is bound first and the period id second, in the order of the placeholders in
  // OF_THE_PERIOD.
  const rows = db
    .prepare<EntryRow & { row: number }>(
      `SELECT rowid AS row, ${COLUMNS} FROM fdm_terminal_events WHERE ${OF_THE_PERIOD} ORDER BY fdm_id, total_counter`,
    )
    .all(bookingDate, id)
  // The highest rowid is searched for because the rows are sorted by module and counter: rowids 7,
  // 3, 5 give 7. A Z marks rows only up to it, so an event that arrives while the report is being
  // signed stays for the next one. Without rows it is null and nothing gets marked.
  return {
    entries: rows.map((row) => entryOf(row, vault)),
    lastRow: rows.length > 0 ? Math.max(...rows.map(({ row }) => row)) : null,
  }
}

/** A real Z was signed for that day. */
export const zExistsFor = (db: Db, bookingDate: string): boolean =>
  db
    .prepare(
      `SELECT 1 FROM fdm_events WHERE booking_date = ? AND operation = 'REPORT_TURNOVER_Z' AND simulated = 0 LIMIT 1`,
    )
    .get(bookingDate) !== undefined
