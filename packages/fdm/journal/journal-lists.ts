import type { Db } from '@zoltpos/local-db/store'
import { isDate } from '../periods'
import type { FdmTill } from '../till'

export interface JournalAsk {
  bookingDate?: string
  limit?: number
}

const limitOf = (asked: unknown, usual: number, most: number) => {
  const limit = Math.trunc(Number(asked))
  return limit > 0 ? Math.min(limit, most) : usual
}

const LISTED = `SELECT id, operation, event_label, pos_ticket_no, pos_date_time, booking_date, fdm_id, event_counter,
  total_counter, short_signature, amount, receipt_id, training, simulated FROM fdm_events`

// The rows stand in the order in which they were signed; sorted by the module's counter, each list would read years.

interface ListedEvent {
  operation: string
  pos_ticket_no: number
  pos_date_time: string
  booking_date: string
}

/** The latest signed events, of one day or of all, with those that were set aside. */
export function journalList(db: Db, { bookingDate, limit }: JournalAsk = {}) {
  const most = limitOf(limit, 200, 5000)
  const day = isDate(bookingDate) ? [bookingDate] : []
  const latest = (list: string) =>
    db
      .prepare<ListedEvent>(
        `${list} ${day.length > 0 ? 'WHERE booking_date = ?' : ''} ORDER BY rowid DESC LIMIT ?`,
      )
      .all(...day, most)
  const signed = latest(LISTED)
  const setAside = latest(
    'SELECT operation, pos_ticket_no, pos_date_time, booking_date, reason FROM fdm_events_set_aside',
  )
  if (setAside.length === 0) return signed
  return [...signed, ...setAside]
    .sort((a, b) => b.pos_date_time.localeCompare(a.pos_date_time) || b.pos_ticket_no - a.pos_ticket_no)
    .slice(0, most)
}

interface ReportRow {
  id: string
  operation: string
  pos_ticket_no: number
  pos_date_time: string
  booking_date: string
  booking_period_id: string
  fdm_id: string
  event_counter: number
  total_counter: number
  /** JSON texts. */
  input: string
  result: string
}

/** The latest real X and Z reports. */
export const reportList = (
  { db, vault }: Pick<FdmTill, 'db' | 'vault'>,
  ask: Pick<JournalAsk, 'limit'> = {},
) =>
  db
    .prepare<ReportRow>(
      `SELECT id, operation, pos_ticket_no, pos_date_time, booking_date, booking_period_id, fdm_id, event_counter,
         total_counter, input, result
       FROM fdm_events WHERE operation LIKE 'REPORT_%' AND simulated = 0 ORDER BY rowid DESC LIMIT ?`,
    )
    .all(limitOf(ask.limit, 60, 500))
    .map((row) => ({ ...row, input: JSON.stringify(vault.openInszIn(JSON.parse(row.input))) }))
