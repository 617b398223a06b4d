import { upsertRow } from '@zoltpos/local-db/insert'
import { readSetting, writeSetting } from '@zoltpos/local-db/settings'
import type { Db, Row, Tx } from '@zoltpos/local-db/store'
import { storedList } from '@zoltpos/local-db/stored-json'
import { type Fields, fieldsOf } from '@zoltpos/pos-core/fields'
import { numberOf } from '@zoltpos/pos-core/money'
import { utcStamp } from '@zoltpos/pos-core/time'
import { inTurn } from '@zoltpos/runtime/memory'
import type { Till } from '@zoltpos/till/till'
import { deliver, deliverBatches } from '../line/delivery'
import { countOf, type Queue } from '../line/queue'

// Work periods on their way to the back office, and the staff-shift service behind it, which keeps the clock of the
// staff that are linked to it.

type ClockTill = Pick<Till, 'db' | 'cloud' | 'clock' | 'log'>

const REQUIRED = 'cloud.zolttydle.require_clock'
const LINKED = 'cloud.zolttydle.linked_staff'

/** Never pushed, or closed after its last push. */
const UNSENT_PERIOD = `(cloud_pushed_at IS NULL OR
  (clock_out IS NOT NULL AND julianday(cloud_pushed_at) < julianday(clock_out, '-1 second')))`

const linkedStaff = (db: Db) => storedList(readSetting(db, LINKED))

export const zolttydleLinked = (db: Db, staffId: string): boolean => linkedStaff(db).includes(staffId)

interface OpenPeriod {
  id: string
  clock_in: string
  on_break_since: string | null
  /** Who opened it; null for a till. */
  external_source: string | null
}

export interface ShiftState {
  /** The shop lets linked staff sell only while they are clocked in. */
  required: boolean
  linked: boolean
  open: OpenPeriod | null
  on_break: boolean
  blocked: boolean
}

export function zolttydleClockState(db: Db, staffId: string): ShiftState {
  const required = readSetting(db, REQUIRED) === '1'
  const linked = zolttydleLinked(db, staffId)
  const open = openPeriod(db, staffId)
  const onBreak = Boolean(open?.on_break_since)
  return { required, linked, open, on_break: onBreak, blocked: required && linked && (!open || onBreak) }
}

/** The one with the latest start, should there be several. */
export const openPeriod = (db: Db, staffId: string): OpenPeriod | null =>
  db
    .prepare<OpenPeriod>(
      `SELECT id, clock_in, on_break_since, external_source FROM time_clock
       WHERE staff_id = ? AND clock_out IS NULL ORDER BY datetime(clock_in) DESC, rowid DESC LIMIT 1`,
    )
    .get(staffId) ?? null

/** A work period as the back office sends it. */
interface CloudPeriod {
  id?: unknown
  pos_employee_id?: unknown
  clock_in_at?: unknown
  clock_out_at?: unknown
  notes?: unknown
  origin?: unknown
  break_minutes?: unknown
  on_break_since?: unknown
}

/** False when the till still has a change of it to send: that one counts. */
export function applyTimeclockRow(tx: Tx, entry: CloudPeriod, nowMs: number): boolean {
  const id = String(entry.id)
  if (tx.prepare(`SELECT 1 FROM time_clock WHERE id = ? AND ${UNSENT_PERIOD}`).get(id)) return false
  const origin = text(entry.origin)
  const out = text(entry.clock_out_at)
  // The service can't sign: the till does it for a period that still runs.
  const signed = origin === 'zolttydle' && !out ? 0 : 1
  upsertRow(
    tx,
    'time_clock',
    {
      id,
      clock_in: String(entry.clock_in_at),
      clock_out: out,
      notes: text(entry.notes),
      external_source: origin,
      break_minutes: numberOf(entry.break_minutes),
      on_break_since: text(entry.on_break_since),
      cloud_pushed_at: utcStamp(nowMs),
    },
    { staff_id: String(entry.pos_employee_id), fdm_in_signed: signed, fdm_out_signed: signed },
  )
  return true
}

const text = (value: unknown) => (value === null || value === undefined ? null : String(value))

function applyServiceAnswer({ db, clock }: ClockTill, json: unknown): Fields {
  const answer = fieldsOf(json)
  const { require_clock, linked_staff, entries } = answer
  db.write((tx) => {
    writeSetting(tx, REQUIRED, require_clock === true)
    writeSetting(tx, LINKED, JSON.stringify(linked_staff ?? []))
    for (const entry of Array.isArray(entries) ? entries : []) {
      tx.attempt(() => applyTimeclockRow(tx, entry, clock.now()))
    }
  })
  return answer
}

/**
 * Whether what the service says now may keep a member from selling: the shop may have made it compulsory since. Where the till
 * knows of nobody who is linked, it may only never have asked since they were.
 */
export function mayBlockSelling(db: Db, staffId: string): boolean {
  const linked = linkedStaff(db)
  return linked.length === 0 || linked.includes(staffId)
}

export async function refreshZolttydleClock(till: ClockTill, staffId: string, days = 14) {
  const unreached = { reached: false, remote_ok: false }
  if (!till.cloud.token()) return unreached
  const query = new URLSearchParams({ pos_employee_id: staffId, days: String(days) })
  const answer = await till.cloud.request({ path: `/api/pos/zolttydle/clock?${query}` })
  if (!answer.ok) return unreached
  return { reached: true, remote_ok: Boolean(applyServiceAnswer(till, answer.json).remote_ok) }
}

export type ClockAction = 'start' | 'stop' | 'break_start' | 'break_end'

export async function sendZolttydleClock(
  till: ClockTill,
  staffId: string,
  action: ClockAction,
): Promise<'sent' | 'conflict' | 'unreachable'> {
  if (!till.cloud.token()) return 'unreachable'
  const answer = await till.cloud.request({
    method: 'POST',
    path: '/api/pos/zolttydle/clock',
    body: { pos_employee_id: staffId, action },
  })
  // A conflict may come as a refusal; it tells all the same how things stand.
  const isConflict = answer.status === 200 && fieldsOf(answer.json).conflict === true
  if (!answer.ok && !isConflict) return 'unreachable'
  applyServiceAnswer(till, answer.json)
  return isConflict ? 'conflict' : 'sent'
}

export const hasUnsentPeriod = (db: Db, staffId: string): boolean =>
  db
    .prepare('SELECT 1 FROM time_clock WHERE staff_id = ? AND cloud_pushed_at IS NULL LIMIT 1')
    .get(staffId) !== undefined

const BATCH = 100

/**
 * Sends the oldest periods that wait, after what is already on its way: a start that arrives after its end would open the
 * period again. One that changes on the way keeps waiting.
 */
export const pushTimeclockBatch = (till: ClockTill, how?: Batches): Promise<{ pushed: number }> =>
  inTurn(till, 'timeclock push', () => push(till, how))

interface Batches {
  most?: number
  immediate?: boolean
}

async function push(till: ClockTill, { most = 1, immediate = false }: Batches = {}) {
  if (!till.cloud.token()) return { pushed: 0 }
  const waiting = till.db.prepare<Row & { id: string; push_rev: number }>(
    `SELECT id, staff_id, clock_in, clock_out, notes, break_minutes, on_break_since, push_rev
     FROM time_clock WHERE ${UNSENT_PERIOD} AND id NOT IN (SELECT value FROM json_each(?))
     ORDER BY datetime(clock_in) LIMIT ${BATCH}`,
  )
  let pushed = 0
  await deliverBatches(till, {
    most,
    immediate,
    next: (without) => waiting.all(without),
    async send(periods) {
      const answer = await deliver(till, {
        path: '/api/pos/timeclock',
        body: { entries: periods.map(entryOf) },
      })
      if (!answer.ok) return answer
      till.db.write((tx) => {
        const mark = tx.prepare('UPDATE time_clock SET cloud_pushed_at = ? WHERE id = ? AND push_rev = ?')
        for (const { id, push_rev } of periods) mark.run(utcStamp(till.clock.now()), id, push_rev)
      })
      pushed += periods.length
      return answer
    },
  })
  return { pushed }
}

const entryOf = ({ push_rev: _, staff_id, clock_in, clock_out, ...period }: Row) => ({
  ...period,
  pos_employee_id: staff_id,
  clock_in_at: clock_in,
  clock_out_at: clock_out,
})

const MOST_BATCHES = 20

export const timeclockQueue: Queue = {
  name: 'timeclock',
  outbox: 'timeclock',
  send: (till, immediate) => pushTimeclockBatch(till, { most: MOST_BATCHES, immediate }),
  waiting: countOf('time_clock', UNSENT_PERIOD),
}
