import type { Db } from '@zoltpos/local-db/store'

interface SignedZ {
  turnoverEventId: string
  userEventId: string
  reportNo: number | null
  /** With the zone in which it was signed. */
  at: string
}

const SIGNED_Z = `SELECT u.id AS userEventId, u.pos_date_time AS at, json_extract(u.input, '$.reportNo') AS reportNo,
    (SELECT t.id FROM fdm_events t
     WHERE t.operation = 'REPORT_TURNOVER_Z' AND t.booking_period_id = u.booking_period_id AND t.rowid < u.rowid
     ORDER BY t.rowid DESC LIMIT 1) AS turnoverEventId
  FROM fdm_events u WHERE u.operation = 'REPORT_USER_Z'`

/** Also those that the main till signed for its terminals. */
export const signedZsOf = (db: Db, day: string): SignedZ[] =>
  db.prepare<SignedZ>(`${SIGNED_Z} AND u.booking_date = ? ORDER BY u.rowid`).all(day)

export const signedZ = (db: Db, userEventId: string) =>
  db.prepare<SignedZ>(`${SIGNED_Z} AND u.id = ?`).get(userEventId)
