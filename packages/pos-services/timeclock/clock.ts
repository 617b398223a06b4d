/*
 * Starts and ends the work and the breaks of a staff member. The PIN variants check first and then
 * go the same way as calls without a PIN: through a queue per member into startWork or endWork.
 * Both hear the staff-shift service before they read the open period, then let record have the
 * event signed and tell the service. Breaks are not signed; takeBreak tells the service or writes
 * to time_clock itself.
 */
import { openPeriod, zolttydleLinked } from '@zoltpos/cloud-sync/people/timeclock'
import { signThenWrite } from '@zoltpos/fiscal-engine/signed-record'
import { utcStamp } from '@zoltpos/pos-core/time'
import { inTurn } from '@zoltpos/runtime/memory'
import { fdmFailure, signedBy } from '@zoltpos/till/fiscal'
import type { Till } from '@zoltpos/till/till'
import type { BreakAnswer, ClockInAnswer, ClockOutAnswer, PinRefusal } from './answers'
import { timeclockPin } from './pin'
import { clockPushNow, hearZolttydle, tellZolttydle } from './service'
import { fdmCatchUpWork, proofOf, whileClocking } from './work-events'
import { type AskedWork, closeOpenSession, RUNNING_BREAK, WORK, ZOLTTYDLE } from './work-record'

/**
 * A bare string is the notes; the object form can carry the PIN as well.
 */
export type ClockInNotes = string | null | { notes?: string | null; pin?: string }

export async function clockInWithPin(
  till: Till,
  staffId: string,
  given?: ClockInNotes,
  givenPin?: string,
): Promise<ClockInAnswer | PinRefusal> {
  // The test for a value comes first because typeof null is "object" too.
  const { notes, pin } = given && typeof given === 'object' ? given : { notes: given, pin: undefined }
  const allowed = timeclockPin(till, staffId, givenPin || pin)
  return allowed.ok ? clockIn(till, staffId, notes) : allowed
}

export async function clockOutWithPin(
  till: Till,
  staffId: string,
  given?: string | { pin?: string },
): Promise<ClockOutAnswer | PinRefusal> {
  // Here a bare string is the PIN, not a note as in clockInWithPin. The last argument lets
  // somebody end work after being struck off the list.
  const allowed = timeclockPin(till, staffId, given && typeof given === 'object' ? given.pin : given, true)
  return allowed.ok ? clockOut(till, staffId) : allowed
}

// One action of a member after the other: a phone and the till may ask at the same moment, and each start is signed.
const turnOf = (staffId: string) => `clock:${staffId}`

/** `strict`, for who asks from afar: refuses what is so already, and a start that nobody signs. */
export const clockIn = (till: Till, staffId: string, notes?: string | null, strict = false) =>
  inTurn(till, turnOf(staffId), () => startWork(till, staffId, notes, strict))

export const clockOut = (till: Till, staffId: string, strict = false) =>
  inTurn(till, turnOf(staffId), () => endWork(till, staffId, strict))

/**
 * An open period from outside is always refused. One of this till is refused only when strict;
 * otherwise record closes it before the new start.
 */
async function startWork(
  till: Till,
  staffId: string,
  notes: string | null | undefined,
  strict: boolean,
): Promise<ClockInAnswer> {
  const { db } = till
  // Must come before openPeriod: it brings in the periods the service keeps, and work begun
  // elsewhere would be missed without it.
  const isHeard = await hearZolttydle(till, staffId)
  const open = openPeriod(db, staffId)
  if (open?.external_source) return { ok: false, reason: 'open_elsewhere', source: open.external_source }
  if (strict && open) return { ok: false, reason: 'already_clocked_in' }

  const done = await whileClocking(till, staffId, () =>
    record(till, { kind: 'IN', staffId, notes }, { strict, isHeard }),
  )
  if (!done.ok) return done
  const { answer, written } = done
  const { id } = written
  // A conflict shows up only inside the errand, when the service is told, so it is turned into a
  // refusal here and not by the check above.
  return answer.service === 'conflict'
    ? { ok: false, reason: 'open_elsewhere', source: ZOLTTYDLE }
    : { ok: true, ...(id && { id }), ...proofOf(answer.fdm) }
}

async function endWork(till: Till, staffId: string, strict: boolean): Promise<ClockOutAnswer> {
  const { db } = till
  const isHeard = await hearZolttydle(till, staffId)
  const open = openPeriod(db, staffId)
  if (strict && !open) return { ok: false, reason: 'not_clocked_in' }
  const source = open?.external_source
  // Unlike a start, an end may touch a period from outside, but only one of the staff-shift
  // service and only while the member is linked to it.
  if (source && !(source === ZOLTTYDLE && zolttydleLinked(db, staffId))) {
    return { ok: false, reason: 'open_elsewhere', source }
  }
  try {
    // Has to succeed before the OUT is recorded. If it throws, the caller gets a fiscal failure as
    // an answer and no OUT is asked for.
    await fdmCatchUpWork(till, staffId)
  } catch (error) {
    return fdmFailure(error)
  }

  const done = await whileClocking(till, staffId, () =>
    record(till, { kind: 'OUT', staffId }, { strict, isHeard }),
  )
  return done.ok ? { ok: true, ...proofOf(done.answer.fdm) } : done
}

/** Has it signed, tells the staff-shift service, and notes it where that keeps no periods of its own. */
const record = (till: Till, asked: AskedWork, { strict, isHeard }: { strict: boolean; isHeard: boolean }) =>
  signThenWrite(till, WORK, { subject: asked.staffId, asked }, async (errand) => {
    const { db, clock } = till
    const { staffId, kind } = asked
    const starts = kind === 'IN'
    const noted = openPeriod(db, staffId)
    // A screen may still offer it to somebody who has gone.
    if (!starts && !noted) return { ok: false, reason: 'not_clocked_in' } as const
    // Signing goes before everything that leaves a trace: a refusal returns here with no session
    // closed and the service not told.
    const signed = await signedBy(till.fiscal.belgian.signWork(staffId, kind, errand))
    if (!signed.ok) return signed
    if (strict && !signed.fdm) return { ok: false, reason: 'fdm_inactive' } as const
    if (starts) db.write((tx) => closeOpenSession(tx, staffId, clock.now()))
    const service = isHeard ? await tellZolttydle(till, staffId, starts ? 'start' : 'stop') : 'queue'
    // A start reads the period again, since the service may have brought one in by now. An end
    // uses the one read at the beginning, which may be closed already.
    return { ...signed, service, period: starts ? openPeriod(db, staffId)?.id : noted?.id }
  })

/**
 * The service is asked first where it can be reached; the till writes the break itself only if
 * that ends in "queue".
 */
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
  const isHeard = await hearZolttydle(till, staffId)
  const open = openPeriod(db, staffId)
  if (!open) return { ok: false, reason: 'not_clocked_in' }
  // Asking for what is so already is a success: a second "start" during a break changes nothing
  // and keeps the first time.
  if (Boolean(open.on_break_since) === starts) return { ok: true }
  if (isHeard && (await tellZolttydle(till, staffId, starts ? 'break_start' : 'break_end')) !== 'queue')
    return { ok: true }

  // Bound to the first placeholder of either statement. At the end of a break that one sits inside
  // RUNNING_BREAK, which therefore must hold exactly one.
  const now = utcStamp(till.clock.now())
  // The conditions on the row repeat the checks above, because it may have changed during the
  // awaits; then no row matches and no break is counted twice. break_minutes can use
  // on_break_since although the same UPDATE clears it, as SQL works out all right-hand sides from
  // the old row.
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
