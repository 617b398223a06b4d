/*
 * Lists the Z reports of one business day and prints one of them again by its id. Reports come
 * from two sources, those signed by the fiscal module and the till's own closures, and both are
 * brought into one shape. An id from the list is all that printing needs, since it looks in both
 * sources itself.
 */
import type { ClosureTotals } from '@zoltpos/closure/totals'
import { signedZ, signedZsOf } from '@zoltpos/fdm/reports/past-reports'
import { storedJson } from '@zoltpos/local-db/stored-json'
import { readStamp } from '@zoltpos/pos-core/time'
import type { PrintAnswer } from '@zoltpos/till/printer'
import type { Till } from '@zoltpos/till/till'
import { buildClosureLines } from './report'

interface PastReport {
  id: string
  /** "22:14", on the till's wall. */
  time: string
  /** Of the fiscal module; null for the till's own report. */
  report_no: number | null
}

/** The Z reports of a business day, to print again what didn't come out. */
export function pastReports({ db }: Till, day: string): PastReport[] {
  // Characters 11 to 15 of the stamp are hour and minute: "2027-01-04T22:14:09" gives "22:14".
  const own = db
    .prepare<{ id: string; at: string }>(
      `SELECT id, finished_at AS at FROM z_closures WHERE business_date = ? AND status = 'done' ORDER BY rowid`,
    )
    .all(day)
    .map(({ id, at }) => ({ id, time: at.slice(11, 16), report_no: null }))
  const signed = signedZsOf(db, day).map(({ userEventId, at, reportNo }) => ({
    id: userEventId,
    time: at.slice(11, 16),
    report_no: reportNo ?? 0,
  }))
  return [...signed, ...own]
}

export async function printPastReport(
  till: Till,
  id: string,
): Promise<PrintAnswer | { ok: false; reason: 'not_found' }> {
  const { db, fiscal, printer } = till
  const signed = signedZ(db, id)
  // Signed reports are tried first; the till's own table is read only when none has this id.
  if (signed) return printer.print(fiscal.belgian.reportLines(signed.turnoverEventId, signed.userEventId))
  const own = db
    .prepare<{ totals_json: string; at: string }>(
      'SELECT totals_json, finished_at AS at FROM z_closures WHERE id = ?',
    )
    .get(id)
  // Without a row or usable totals the answer is not_found, and nothing is printed.
  const totals = storedJson(own?.totals_json) as ClosureTotals | null
  return totals
    ? printer.print(buildClosureLines(till, 'z', totals, readStamp(own?.at, 'local')))
    : { ok: false, reason: 'not_found' }
}
