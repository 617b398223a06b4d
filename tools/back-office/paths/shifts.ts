/*
 * Keeps a clock for staff shifts: start, break and stop change a Shift stored in shop.received
 * under a key of staff and shift id. The POST path runs clock first and then clockOf, so its
 * answer shows the entries after the change, with conflict set when clock returned false. A person
 * has at most one shift open, and the steps after start work on that one.
 */
import { randomUUID } from 'node:crypto'
import { readStamp } from '@zoltpos/pos-core/time'
import { type Paths, stamp } from '../answers'
import type { Item, Shop } from '../shop'

/** Sara's hours are kept by a service for shift plans: she sells while she is clocked in there. */
const ON_SHIFTS = ['staff-103']

interface Shift extends Item {
  pos_employee_id: string
  clock_in_at: string
  clock_out_at: string | null
  on_break_since: string | null
  break_minutes: number
  origin: 'zolttydle'
}

export const shiftPaths: Paths = {
  'GET /api/pos/zolttydle/clock': ({ shop, query }) => ({ json: clockOf(shop, query.pos_employee_id ?? '') }),
  'POST /api/pos/zolttydle/clock': ({ shop, body }) => {
    const staffId = String(body.pos_employee_id)
    const conflict = !clock(shop, staffId, String(body.action))
    return { json: { ...clockOf(shop, staffId), conflict } }
  },
}

const clockOf = (shop: Shop, staffId: string) => ({
  ok: true,
  remote_ok: true,
  require_clock: true,
  linked_staff: ON_SHIFTS,
  entries: shiftsOf(shop, staffId),
})

/**
 * Without an id this is the prefix of a person's shifts; the closing colon keeps staff-10 from
 * matching staff-103.
 */
const keyOf = (staffId: string, id = '') => `shift:${staffId}:${id}`
const shiftsOf = ({ received }: Shop, staffId: string) =>
  Object.entries(received).flatMap(([key, shift]) => (key.startsWith(keyOf(staffId)) ? [shift as Shift] : []))

/** False for what can't follow what was done last. */
function clock(shop: Shop, staffId: string, action: string): boolean {
  const now = stamp()
  const open = shiftsOf(shop, staffId).find((shift) => !shift.clock_out_at)
  if (action === 'start') {
    if (open) return false
    const id = randomUUID()
    shop.received[keyOf(staffId, id)] = {
      id,
      pos_employee_id: staffId,
      clock_in_at: now,
      clock_out_at: null,
      on_break_since: null,
      break_minutes: 0,
      origin: 'zolttydle',
    } satisfies Shift
    return true
  }
  if (!open) return false
  const since = open.on_break_since
  if (action === 'break_start') {
    // A second break_start keeps the first start time and returns false.
    open.on_break_since ??= now
    return !since
  }
  // Stopping during a break also counts that break: 5 minutes 40 seconds add 6.
  if (since) open.break_minutes += Math.round((readStamp(now)! - readStamp(since)!) / 60_000)
  open.on_break_since = null
  if (action === 'stop') open.clock_out_at = now
  // An action other than those above ends a break, and gives false when none was running.
  return action === 'stop' || since !== null
}
