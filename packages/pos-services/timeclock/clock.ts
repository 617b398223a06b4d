import { randomUUID } from 'node:crypto'
import { openPeriod, refreshZolttydleClock, zolttydleLinked } from '@zoltpos/cloud-sync/people/timeclock'
import { insertRow } from '@zoltpos/local-db/insert'
import type { Tx } from '@zoltpos/local-db/store'
import { utcStamp } from '@zoltpos/pos-core/time'
import { inTurn } from '@zoltpos/runtime/memory'
import { type FdmWorkEvent, type FiscalFailure, fdmFailure } from '@zoltpos/till/fiscal'
import type { Till } from '@zoltpos/till/till'
import type { BreakAnswer, ClockInAnswer, ClockOutAnswer, PinRefusal } from './answers'
import { timeclockPin } from './pin'
import { clockPushNow, tellZolttydle } from './service'
import { fdmCatchUpWork, proofOf, whileClocking } from './work-events'

const ZOLTTYDLE = 'zolttydle'

export type ClockInNotes = string | null | { notes?: string | null; pin?: string }

export async function clockInWithPin(
  till: Till,
  staffId: string,
  given?: ClockInNotes,
  givenPin?: string,
): Promise<ClockInAnswer | PinRefusal> {
  const { notes, pin } = given && typeof given === 'object' ? given : { notes: given, pin: undefined }
  const allowed = timeclockPin(till, staffId, givenPin || pin)
  return allowed.ok ? clockIn(till, staffId, notes) : allowed
}

export async function clockOutWithPin(
  till: Till,
  staffId: string,
  given?: string | { pin?: string },
): Promise<ClockOutAnswer | PinRefusal> {
  const allowed = timeclockPin(till, staffId, given && typeof given === 'object' ? given.pin : given)
  return allowed.ok ? clockOut(till, staffId) : allowed
}

// One action of a member after the other: a phone and the till may ask at the same moment, and each start is signed.
const turnOf = (staffId: string) => `clock:${staffId}`

/** `strict`, for who asks from afar: refuses what is so already, and a start that nobody signs. */
export const clockIn = (till: Till, staffId: string, notes?: string | null, strict = false) =>
  inTurn(till, turnOf(staffId), () => startWork(till, staffId, notes, strict))

export const clockOut = (till: Till, staffId: string, strict = false) =>
  inTurn(till, turnOf(staffId), () => endWork(till, staffId, strict))

async function startWork(
  till: Till,
  staffId: string,
  notes: string | null | undefined,
  strict: boolean,
): Promise<ClockInAnswer> {
  const { db } = till
  if (zolttydleLinked(db, staffId)) await refreshZolttydleClock(till, staffId, 1)
  const open = openPeriod(db, staffId)
  if (open?.external_source) return { ok: false, reason: 'open_elsewhere', source: open.external_source }
  if (strict && open) return { ok: false, reason: 'already_clocked_in' }

  return whileClocking(till, staffId, async () => {
    const signed = await sign(till, staffId, 'IN')
    if (!signed.ok) return signed
    if (strict && !signed.event) return { ok: false, reason: 'fdm_inactive' }
    const fdm = proofOf(signed.event)
    db.write((tx) => closeOpenSession(tx, staffId, till.clock.now()))

    const told = await tellZolttydle(till, staffId, 'start')
    if (told !== 'queue') {
      const brought = openPeriod(db, staffId)
      db.write((tx) => tx.prepare('UPDATE time_clock SET fdm_in_signed = 1 WHERE id = ?').run(brought?.id))
      return told === 'told'
        ? { ok: true, ...fdm }
        : { ok: false, reason: 'open_elsewhere', source: ZOLTTYDLE }
    }
    const id = randomUUID()
    db.write((tx) =>
      insertRow(tx, 'time_clock', {
        id,
        staff_id: staffId,
        notes: notes || null,
        clock_in: utcStamp(till.clock.now()),
        fdm_in_signed: 1,
        fdm_out_signed: 0,
      }),
    )
    clockPushNow(till)
    return { ok: true, id, ...fdm }
  })
}

async function endWork(till: Till, staffId: string, strict: boolean): Promise<ClockOutAnswer> {
  const { db } = till
  if (strict && zolttydleLinked(db, staffId)) await refreshZolttydleClock(till, staffId, 1)
  const open = openPeriod(db, staffId)
  if (strict && !open) return { ok: false, reason: 'not_clocked_in' }
  const source = open?.external_source
  if (source && !(source === ZOLTTYDLE && zolttydleLinked(db, staffId))) {
    return { ok: false, reason: 'open_elsewhere', source }
  }
  try {
    await fdmCatchUpWork(till, staffId)
  } catch (error) {
    return fdmFailure(error)
  }

  return whileClocking(till, staffId, async () => {
    const noted = openPeriod(db, staffId)
    const signed = await sign(till, staffId, 'OUT')
    if (!signed.ok) return signed
    if (strict && !signed.event) return { ok: false, reason: 'fdm_inactive' }
    const fdm = proofOf(signed.event)
    if ((await tellZolttydle(till, staffId, 'stop')) !== 'queue') {
      db.write((tx) => tx.prepare('UPDATE time_clock SET fdm_out_signed = 1 WHERE id = ?').run(noted?.id))
      return { ok: true, ...fdm }
    }
    db.write((tx) => closeOpenSession(tx, staffId, till.clock.now()))
    clockPushNow(till)
    return { ok: true, ...fdm }
  })
}

async function sign(
  { fiscal }: Till,
  staffId: string,
  kind: 'IN' | 'OUT',
): Promise<{ ok: true; event: FdmWorkEvent | null } | FiscalFailure> {
  try {
    return { ok: true, event: await fiscal.belgian.signWork(staffId, kind) }
  } catch (error) {
    return fdmFailure(error)
  }
}

/** Minutes of the running break, to the nearest. */
const RUNNING_BREAK = `COALESCE(MAX(0, CAST(ROUND((julianday(?) - julianday(on_break_since)) * 1440) AS INTEGER)), 0)`

/** Only what this till may end: its own periods, and the service's while the member is linked to it. */
function closeOpenSession(tx: Tx, staffId: string, nowMs: number) {
  const now = utcStamp(nowMs)
  tx.prepare(
    `UPDATE time_clock SET clock_out = ?, break_minutes = break_minutes + ${RUNNING_BREAK}, on_break_since = NULL,
       fdm_out_signed = 1, cloud_pushed_at = NULL, push_rev = push_rev + 1
     WHERE staff_id = ? AND clock_out IS NULL AND (external_source IS NULL OR (external_source = ? AND ?))`,
  ).run(now, now, staffId, ZOLTTYDLE, Number(zolttydleLinked(tx, staffId)))
}

export async function takeBreak(
  till: Till,
  staffId: string,
  action: 'start' | 'end',
  pin?: string,
): Promise<BreakAnswer> {
  const allowed = timeclockPin(till, staffId, pin)
  if (!allowed.ok) return allowed
  const { db } = till
  if (!zolttydleLinked(db, staffId)) return { ok: false, reason: 'not_linked' }
  const starts = action === 'start'
  const open = openPeriod(db, staffId)
  if (!open) return { ok: false, reason: 'not_clocked_in' }
  if (Boolean(open.on_break_since) === starts) return { ok: true }
  if ((await tellZolttydle(till, staffId, starts ? 'break_start' : 'break_end')) !== 'queue')
    return { ok: true }

  const now = utcStamp(till.clock.now())
  db.write((tx) =>
    starts
      ? tx
          .prepare(
            `UPDATE time_clock SET on_break_since = ?, cloud_pushed_at = NULL, push_rev = push_rev + 1
             WHERE id = ? AND clock_out IS NULL AND on_break_since IS NULL`,
          )
          .run(now, open.id)
      : tx
          .prepare(
            `UPDATE time_clock SET break_minutes = break_minutes + ${RUNNING_BREAK}, on_break_since = NULL,
               cloud_pushed_at = NULL, push_rev = push_rev + 1
             WHERE id = ? AND on_break_since IS NOT NULL`,
          )
          .run(now, open.id),
  )
  clockPushNow(till)
  return { ok: true }
}
