import type { Db } from '@zoltpos/local-db/store'
import type { FdmReports } from '@zoltpos/till/fiscal'

interface SignedZ {
  turnoverEventId: string
  userEventId: string
  periodId: string
  /** Who asked for it, if anybody did. */
  staffId: string | null
  reportNo: number | null
  /** With the zone in which it was signed. */
  at: string
}

const SIGNED_Z = `SELECT u.id AS userEventId, u.booking_period_id AS periodId, u.staff_id AS staffId,
    u.pos_date_time AS at, json_extract(u.input, '$.reportNo') AS reportNo,
    (SELECT t.id FROM fdm_events t
     WHERE t.operation = 'REPORT_TURNOVER_Z' AND t.booking_period_id = u.booking_period_id AND t.rowid < u.rowid
     ORDER BY t.rowid DESC LIMIT 1) AS turnoverEventId
  FROM fdm_events u WHERE u.operation = 'REPORT_USER_Z'`

/** Also those that the main till signed for its terminals. */
export const signedZsOf = (db: Db, day: string): SignedZ[] =>
  db.prepare<SignedZ>(`${SIGNED_Z} AND u.booking_date = ? ORDER BY u.rowid`).all(day)

export const signedZ = (db: Db, userEventId: string) =>
  db.prepare<SignedZ>(`${SIGNED_Z} AND u.id = ?`).get(userEventId)

/** The Z with which the next day's first event has closed this one: nobody has seen it yet. */
export function unseenZ(db: Db, day: string): FdmReports | null {
  const [first] = signedZsOf(db, day)
  if (!first || first.staffId) return null
  return {
    turnover: { eventId: first.turnoverEventId },
    user: { eventId: first.userEventId },
    bookingDate: day,
    bookingPeriodId: first.periodId,
    reportNo: first.reportNo,
  }
}
