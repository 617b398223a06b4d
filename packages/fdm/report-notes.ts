import { readSetting, writeSetting } from '@zoltpos/local-db/settings'
import type { Db, Tx } from '@zoltpos/local-db/store'
import { storedList } from '@zoltpos/local-db/stored-json'
import { closePeriod, type Period } from './periods'

/** A till that shares this one's POS id, as the last look found it. */
export interface TerminalStatus {
  terminalId: string
  label: string
  status: 'ok' | 'missing'
  lastDataAt: string | null
}

/** What is so once both events of a report are signed. */
export interface ReportClosing extends Period {
  turnoverEventId: string
  /** Only a Z has a number. */
  reportNo: number | null
  /** The running day ends. The report of a terminal's day ends none. */
  closes: boolean
  /** For data that came in after the day's own Z. */
  supplementary: boolean
  missing: TerminalStatus[]
  /** The last of the terminals' events that the report counts. */
  lastTerminalRow: number | null
}

export const OF_THE_PERIOD = '(booking_date = ? OR booking_period_id = ?) AND reported_report_no IS NULL'

export function closeReport(tx: Tx, report: ReportClosing) {
  const { id, bookingDate, turnoverEventId, reportNo, supplementary, missing, lastTerminalRow } = report
  if (supplementary || missing.length > 0) {
    tx.prepare(
      `INSERT INTO fdm_report_notes (event_id, supplementary, missing) VALUES (?, ?, ?)
       ON CONFLICT (event_id) DO UPDATE SET supplementary = excluded.supplementary, missing = excluded.missing`,
    ).run(turnoverEventId, supplementary ? 1 : 0, JSON.stringify(missing))
  }
  if (reportNo === null) return
  writeSetting(tx, 'fdm.report_counter', String(reportNo))
  if (lastTerminalRow !== null) {
    tx.prepare(
      `UPDATE fdm_terminal_events SET reported_report_no = ? WHERE ${OF_THE_PERIOD} AND rowid <= ?`,
    ).run(reportNo, bookingDate, id, lastTerminalRow)
  }
  if (report.closes) closePeriod(tx, bookingDate)
  else if (bookingDate > (readSetting(tx, 'fdm.last_z_booking_date') ?? '')) {
    writeSetting(tx, 'fdm.last_z_booking_date', bookingDate)
  }
}

export interface ReportNote {
  supplementary: boolean
  missing: TerminalStatus[]
}

export function reportNoteOf(db: Db, eventId: string): ReportNote | null {
  const row = db
    .prepare<{ supplementary: number; missing: string }>(
      'SELECT supplementary, missing FROM fdm_report_notes WHERE event_id = ?',
    )
    .get(eventId)
  return row ? { supplementary: row.supplementary === 1, missing: storedList(row.missing) } : null
}
