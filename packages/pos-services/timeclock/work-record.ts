import { randomUUID } from 'node:crypto'
import { zolttydleLinked } from '@zoltpos/cloud-sync/people/timeclock'
import type { SignedRecord } from '@zoltpos/fiscal-engine/signed-record'
import { forgetRecorded } from '@zoltpos/local-db/errands'
import { insertRow } from '@zoltpos/local-db/insert'
import type { Tx } from '@zoltpos/local-db/store'
import { utcStamp } from '@zoltpos/pos-core/time'
import type { FdmWorkEvent, FiscalAnswer } from '@zoltpos/till/fiscal'
import { clockPushNow } from './service'

export const ZOLTTYDLE = 'zolttydle'

export interface AskedWork {
  kind: 'IN' | 'OUT'
  staffId: string
  notes?: string | null
  /** A period that stands already and was never signed. */
  unsigned?: string
}

interface WorkAnswer extends FiscalAnswer<FdmWorkEvent> {
  /** What the staff-shift service said, if it was told; "queue": the till keeps the period itself. */
  service?: 'told' | 'queue' | 'conflict'
  /** The service's own period. */
  period?: string
}

/** A start or an end of work. The period begins or ends when the member said so, whenever the till learns of it. */
export const WORK: SignedRecord<AskedWork, WorkAnswer, { id?: string; isKept: boolean }> = {
  kind: 'clock',
  keyOf: ({ kind, unsigned }) => [kind, unsigned],
  write(_till, tx, { kind, staffId, notes, unsigned }, { service = 'queue', period }, askedAt) {
    // Who starts again after an end means another start.
    forgetRecorded(tx, WORK.kind, staffId)
    const column = kind === 'IN' ? 'fdm_in_signed' : 'fdm_out_signed'
    if (unsigned || service !== 'queue') {
      tx.prepare(`UPDATE time_clock SET ${column} = 1 WHERE id = ?`).run(unsigned ?? period)
      return { isKept: false }
    }
    closeOpenSession(tx, staffId, askedAt)
    if (kind === 'OUT') return { isKept: true }
    const id = randomUUID()
    insertRow(tx, 'time_clock', {
      id,
      staff_id: staffId,
      notes: notes || null,
      clock_in: utcStamp(askedAt),
      fdm_in_signed: 1,
      fdm_out_signed: 0,
    })
    return { id, isKept: true }
  },
  trace: ({ kind, staffId }) => ({
    staff_id: staffId,
    action: 'timeclock.write_failed',
    entity: 'staff',
    entity_id: staffId,
    details: { kind },
  }),
  announce: (till, { isKept }) => isKept && clockPushNow(till),
}

/** Minutes of the running break, to the nearest. */
export const RUNNING_BREAK = `COALESCE(MAX(0, CAST(ROUND((julianday(?) - julianday(on_break_since)) * 1440) AS INTEGER)), 0)`

/**
 * Only what this till may end: its own periods, and the service's while the member is linked to it. No shift ends before
 * it began, although the clock may have been put back.
 */
export function closeOpenSession(tx: Tx, staffId: string, nowMs: number) {
  const now = utcStamp(nowMs)
  tx.prepare(
    `UPDATE time_clock SET clock_out = MAX(?, COALESCE(datetime(clock_in), '')),
       break_minutes = break_minutes + ${RUNNING_BREAK}, on_break_since = NULL,
       fdm_out_signed = 1, cloud_pushed_at = NULL, push_rev = push_rev + 1
     WHERE staff_id = ? AND clock_out IS NULL AND (external_source IS NULL OR (external_source = ? AND ?))`,
  ).run(now, now, staffId, ZOLTTYDLE, Number(zolttydleLinked(tx, staffId)))
}
