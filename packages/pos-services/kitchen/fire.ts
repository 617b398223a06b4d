import { logActivity } from '@zoltpos/local-db/activity'
import type { Db, Tx } from '@zoltpos/local-db/store'
import { fdmFailure } from '@zoltpos/till/fiscal'
import type { Till } from '@zoltpos/till/till'
import type { Fired, FireOptions, Resent } from '../orders/bill/answers'
import { modeRefusal } from '../orders/bill/mode'
import { isActive, orderById } from '../orders/bill/order'
import { inTurnOfOrders } from '../orders/bill/turn'
import { bcastTableForOrder } from '../orders/peers/announce'
import { claimOrder } from '../orders/peers/claim'
import { billSince } from '../orders/peers/ordered-since'
import { keepForCooks, tellAgain, tellCooks } from './cooks'
import { markSent } from './lines'

// Nothing reaches the kitchen before the fiscal module has signed it, and what it refuses stays as it was.

type Courses = readonly [first: number, last: number]
const EVERY_COURSE: Courses = [-Infinity, Infinity]
/** Of these courses, and no others than these lines. */
interface Wanted {
  courses: Courses
  lineIds?: readonly string[]
}
const coursesOf = (course: number, upTo: boolean): Courses => [upTo ? -Infinity : course, course]

export async function fireCourse(
  till: Till,
  orderId: string,
  course: number,
  options?: FireOptions | null,
): Promise<Fired> {
  const upTo = Boolean(options?.upTo)
  const staffId = options?.staffId ?? null
  const answer = await firePending(till, orderId, staffId, { courses: coursesOf(course, upTo) })
  if (answer.ok && answer.fired) {
    trace(till, orderId, staffId, 'order.fire_course', { course, upTo, fired_count: answer.fired })
  }
  return answer
}

/** `lineIds`: only those, whichever order they stand in by then. */
export async function fireAll(
  till: Till,
  orderId: string,
  staffId: string | null = null,
  lineIds?: readonly string[] | null,
): Promise<Fired> {
  if (lineIds) return fireLines(till, lineIds, staffId)
  const answer = await firePending(till, orderId, staffId, { courses: EVERY_COURSE })
  if (answer.ok && answer.fired) {
    trace(till, orderId, staffId, 'order.fire_all', { fired_count: answer.fired })
  }
  return answer
}

/** What guests order by themselves joins a table where others still wait for their next course. */
async function fireLines(till: Till, lineIds: readonly string[], staffId: string | null): Promise<Fired> {
  const done: string[] = []
  let fired = 0
  for (;;) {
    const orderId = orderWaitingFor(till.db, lineIds, done)
    if (!orderId) return { ok: true, fired }
    const answer = await firePending(till, orderId, staffId, { courses: EVERY_COURSE, lineIds })
    if (!answer.ok) return answer
    if (answer.fired) trace(till, orderId, staffId, 'order.fire_all', { fired_count: answer.fired })
    fired += answer.fired
    done.push(orderId)
  }
}

const orderWaitingFor = (db: Db, lineIds: readonly string[], done: readonly string[]): string | undefined =>
  db
    .prepare<{ id: string }>(
      `SELECT o.id FROM order_items i JOIN orders o ON o.id = i.order_id
       WHERE i.id IN (SELECT value FROM json_each(?)) AND i.status = 'pending'
         AND o.status IN ('open', 'in-progress', 'ready') AND o.id NOT IN (SELECT value FROM json_each(?))`,
    )
    .get(JSON.stringify(lineIds), JSON.stringify(done))?.id

async function firePending(
  till: Till,
  orderId: string,
  staffId: string | null,
  wanted: Wanted,
): Promise<Fired> {
  const wasActive = isActive(till.db, orderId)
  const fired = await inTurnOfOrders(till, [orderId], () => signAndFire(till, orderId, staffId, wanted))
  // Another till had cancelled the order. What it didn't know of is wanted all the same.
  const since = fired.ok && wasActive && !isActive(till.db, orderId) ? billSince(till.db, orderId) : null
  return since ? firePending(till, since, staffId, wanted) : fired
}

async function signAndFire(
  till: Till,
  orderId: string,
  staffId: string | null,
  wanted: Wanted,
): Promise<Fired> {
  if (!isActive(till.db, orderId)) return { ok: true, fired: 0 }
  const refusal = isFromOutside(till.db, orderId, wanted)
    ? null
    : modeRefusal(till.db, orderById(till.db, orderId))
  if (refusal) return refusal
  // Another till may have sent the same dishes a moment ago.
  const claim = await claimOrder(till, orderId)
  // It was cooked there. What was ordered here since gets a bill of its own as soon as the tills have spoken.
  if (!claim.ok && claim.reason === 'paid_elsewhere') return { ok: false, reason: claim.reason }
  try {
    return await signAndSend(till, orderId, staffId, wanted)
  } finally {
    if (claim.ok) claim.end()
  }
}

async function signAndSend(
  till: Till,
  orderId: string,
  staffId: string | null,
  wanted: Wanted,
): Promise<Fired> {
  if (!isActive(till.db, orderId)) return { ok: true, fired: 0 }
  try {
    // Another till that takes the order over must not have the same signed again.
    if (await till.fiscal.belgian.syncOrder(orderId, staffId)) bcastTableForOrder(till, orderId)
  } catch (error) {
    return fdmFailure(error)
  }
  const sent = till.db.write((tx) => {
    keepForCooks(till, tx, orderId)
    const lineIds = send(tx, orderId, 'waiting', wanted)
    if (lineIds.length) {
      // An order that is being served already keeps its version.
      tx.prepare(
        `UPDATE orders SET status = 'in-progress', updated_at = datetime('now'), version = version + 1
         WHERE id = ? AND status IN ('open', 'ready')`,
      ).run(orderId)
    }
    return lineIds
  })
  tellCooks(till, orderId)
  // Another till that takes the order over must not send the same lines again.
  if (sent.length) bcastTableForOrder(till, orderId)
  return { ok: true, fired: sent.length }
}

/** Sends lines again that the kitchen already had; without a course, all of them. */
export const resendKitchen = (
  till: Till,
  orderId: string,
  course: number | null = null,
  options?: FireOptions | null,
): Promise<Resent> => inTurnOfOrders(till, [orderId], () => signAndResend(till, orderId, course, options))

async function signAndResend(
  till: Till,
  orderId: string,
  course: number | null,
  options?: FireOptions | null,
): Promise<Resent> {
  const order = orderById(till.db, orderId)
  if (order?.status === 'cancelled') return { ok: true, resent: 0 }
  const upTo = Boolean(options?.upTo)
  const staffId = options?.staffId ?? null
  try {
    await till.fiscal.belgian.signOrderCopy(orderId, staffId)
  } catch (error) {
    return fdmFailure(error)
  }
  const courses = course === null ? EVERY_COURSE : coursesOf(course, upTo)
  const sent = till.db.write((tx) => {
    keepForCooks(till, tx, orderId)
    const lineIds = send(tx, orderId, 'had', { courses })
    if (lineIds.length) {
      tx.prepare(
        `UPDATE orders SET status = 'in-progress', updated_at = datetime('now'), version = version + 1
         WHERE id = ? AND status IN ('open', 'in-progress', 'ready')`,
      ).run(orderId)
    }
    return lineIds
  })
  if (sent.length) {
    trace(till, orderId, staffId, 'order.resend', { course, upTo, resent_count: sent.length })
    bcastTableForOrder(till, orderId)
    tellAgain(till, orderId, sent)
  }
  return { ok: true, resent: sent.length }
}

/** Guests who order by themselves get their dishes, also while somebody practises. */
const isFromOutside = (db: Db, orderId: string, { lineIds }: Wanted): boolean => {
  const only = lineIds ? JSON.stringify(lineIds) : null
  return (
    orderById(db, orderId)?.training === 0 &&
    !db
      .prepare(
        `SELECT 1 FROM order_items WHERE order_id = ? AND status = 'pending' AND origin_device IS NULL
           AND (? IS NULL OR id IN (SELECT value FROM json_each(?)))`,
      )
      .get(orderId, only, only)
  )
}

/** Lines that still wait, or those that the kitchen had before. */
function send(tx: Tx, orderId: string, which: 'waiting' | 'had', wanted: Wanted): string[] {
  const [first, last] = wanted.courses
  const only = wanted.lineIds ? JSON.stringify(wanted.lineIds) : null
  const lineIds = tx
    .prepare<{ id: string }>(
      `SELECT id FROM order_items
       WHERE order_id = ? AND (status = 'pending') = ? AND COALESCE(course, 1) BETWEEN ? AND ?
         AND (? IS NULL OR id IN (SELECT value FROM json_each(?)))`,
    )
    .all(orderId, which === 'waiting' ? 1 : 0, first, last, only, only)
    .map((line) => line.id)
  markSent(tx, lineIds)
  return lineIds
}

const trace = (till: Till, orderId: string, staffId: string | null, action: string, details: object) =>
  logActivity(till, { staff_id: staffId, action, entity: 'order', entity_id: orderId, details })
