import { signThenWrite } from '@zoltpos/fiscal-engine/signed-record'
import type { Db } from '@zoltpos/local-db/store'
import { perTill } from '@zoltpos/runtime/memory'
import type { FdmWorkEvent } from '@zoltpos/till/fiscal'
import type { Till } from '@zoltpos/till/till'
import type { WorkProof } from './answers'
import { WORK } from './work-record'

// In Belgium the fiscal module signs every start and end of work, and no sale while one of them is missing.

interface Signing {
  /** Staff who clock in or out right now: what they did is being signed already. */
  busy: Set<string>
  catchUps: Map<string, Promise<void>>
}

const signing = perTill<Signing>(() => ({ busy: new Set(), catchUps: new Map() }))

export async function whileClocking<T>(till: Till, staffId: string, work: () => Promise<T>): Promise<T> {
  const { busy } = signing(till)
  busy.add(staffId)
  try {
    return await work()
  } finally {
    busy.delete(staffId)
  }
}

/** Signs what is missing of a member's earlier work. Throws the device's refusal; one run for each member. */
export function fdmCatchUpWork(till: Till, staffId: string): Promise<void> {
  const { busy, catchUps } = signing(till)
  if (busy.has(staffId)) return Promise.resolve()
  let run = catchUps.get(staffId)
  if (!run) {
    run = signPendingWork(till, staffId).finally(() => catchUps.delete(staffId))
    catchUps.set(staffId, run)
  }
  return run
}

interface Unsigned {
  id: string
  in_missing: number
  out_missing: number
}

const MISSING = `SELECT id, fdm_in_signed = 0 AS in_missing, clock_out IS NOT NULL AND fdm_out_signed = 0 AS out_missing
  FROM time_clock`

async function signPendingWork(till: Till, staffId: string) {
  const { db, fiscal } = till
  const sign = (kind: 'IN' | 'OUT', unsigned: string) =>
    signThenWrite(till, WORK, { subject: staffId, asked: { kind, staffId, unsigned } }, async (errand) => ({
      ok: true,
      fdm: await fiscal.belgian.signWork(staffId, kind, errand),
      rt: null,
    }))
  const pending = db
    .prepare<Unsigned>(
      `${MISSING} WHERE staff_id = ? AND (fdm_in_signed = 0 OR (clock_out IS NOT NULL AND fdm_out_signed = 0))
       ORDER BY datetime(clock_in), rowid`,
    )
    .all(staffId)
  for (const { id } of pending) {
    if (unsigned(db, id)?.in_missing) await sign('IN', id)
    // It may have ended while its start was signed.
    if (unsigned(db, id)?.out_missing) await sign('OUT', id)
  }
}

const unsigned = (db: Db, id: string) => db.prepare<Unsigned>(`${MISSING} WHERE id = ?`).get(id)

export function proofOf(event: FdmWorkEvent | null): { fdm?: WorkProof } {
  if (!event) return {}
  const { fdmRef, eventOperation } = event.result
  return {
    fdm: {
      event_id: event.eventId,
      operation: eventOperation,
      fdm_id: fdmRef.fdmId,
      fdm_date_time: fdmRef.fdmDateTime,
      event_counter: fdmRef.eventCounter,
      total_counter: fdmRef.totalCounter,
      simulated: event.simulated,
    },
  }
}
