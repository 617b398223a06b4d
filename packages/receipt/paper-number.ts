import type { Db } from '@zoltpos/local-db/store'

// A customer knows a ticket by what stands on it. Where the Belgian module signs, that is the number of the signed
// event; the till's own is printed nowhere.

const SIGNED = `SELECT e.pos_ticket_no FROM fdm_events e
  WHERE e.receipt_id = r.id AND e.operation = 'SALE' ORDER BY e.total_counter DESC LIMIT 1`

/** For a query on `receipts r`. */
export const PAPER_NUMBER = `COALESCE((${SIGNED}), r.receipt_number)`

/** The same as a condition; takes the number twice. Signed numbers go on from year to year. */
export const HAS_NUMBER = `r.id IN (
  SELECT receipt_id FROM fdm_events WHERE pos_ticket_no = ? AND operation = 'SALE'
  UNION ALL
  SELECT id FROM receipts own WHERE receipt_number = ?
    AND NOT EXISTS (SELECT 1 FROM fdm_events WHERE receipt_id = own.id AND operation = 'SALE'))`

export const IS_SIGNED = `(${SIGNED}) IS NOT NULL`

export const paperNumberOf = (db: Db, receiptId: string): number =>
  db
    .prepare<{ number: number }>(`SELECT ${PAPER_NUMBER} AS number FROM receipts r WHERE id = ?`)
    .get(receiptId)?.number ?? 0
