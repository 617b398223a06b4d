import { logActivity } from '@zoltpos/local-db/activity'
import type { Tx } from '@zoltpos/local-db/store'
import { fdmFailure } from '@zoltpos/till/fiscal'
import type { Till } from '@zoltpos/till/till'
import { bcastTableForOrder } from '../orders/announce'
import type { Fired, FireOptions, Resent } from '../orders/answers'
import { printComandaTickets } from './print'
import { scheduleKdsPush } from './push'

// Nothing reaches the kitchen before the fiscal module has signed it, and what it refuses stays as it was.

type Courses = readonly [first: number, last: number]
const EVERY_COURSE: Courses = [-Infinity, Infinity]
const coursesOf = (course: number, upTo: boolean): Courses => [upTo ? -Infinity : course, course]

export async function fireCourse(
  till: Till,
  orderId: string,
  course: number,
  options?: FireOptions | null,
): Promise<Fired> {
  const upTo = Boolean(options?.upTo)
  const staffId = options?.staffId ?? null
  const answer = await firePending(till, orderId, staffId, coursesOf(course, upTo))
  if (answer.ok && answer.fired) {
    trace(till, orderId, staffId, 'order.fire_course', { course, upTo, fired_count: answer.fired })
  }
  return answer
}

export async function fireAll(till: Till, orderId: string, staffId: string | null = null): Promise<Fired> {
  const answer = await firePending(till, orderId, staffId, EVERY_COURSE)
  if (answer.ok && answer.fired) {
    trace(till, orderId, staffId, 'order.fire_all', { fired_count: answer.fired })
  }
  return answer
}

async function firePending(
  till: Till,
  orderId: string,
  staffId: string | null,
  courses: Courses,
): Promise<Fired> {
  try {
    await till.fiscal.belgian.syncOrder(orderId, staffId)
  } catch (error) {
    return fdmFailure(error)
  }
  const sent = till.db.write((tx) => {
    const lineIds = markSent(tx, orderId, 'waiting', courses)
    if (lineIds.length) {
      // An order that is being served already keeps its version.
      tx.prepare(
        `UPDATE orders SET status = 'in-progress', updated_at = datetime('now'), version = version + 1
         WHERE id = ? AND status IN ('open', 'ready')`,
      ).run(orderId)
    }
    return lineIds
  })
  tellKitchen(till, orderId, sent)
  return { ok: true, fired: sent.length }
}

/** Sends lines again that the kitchen already had; without a course, all of them. */
export async function resendKitchen(
  till: Till,
  orderId: string,
  course: number | null = null,
  options?: FireOptions | null,
): Promise<Resent> {
  const upTo = Boolean(options?.upTo)
  const staffId = options?.staffId ?? null
  try {
    await till.fiscal.belgian.signOrderCopy(orderId, staffId)
  } catch (error) {
    return fdmFailure(error)
  }
  const courses = course === null ? EVERY_COURSE : coursesOf(course, upTo)
  const sent = till.db.write((tx) => {
    const lineIds = markSent(tx, orderId, 'had', courses)
    if (lineIds.length) {
      tx.prepare(
        `UPDATE orders SET status = 'in-progress', updated_at = datetime('now'), version = version + 1
         WHERE id = ? AND status <> 'closed'`,
      ).run(orderId)
    }
    return lineIds
  })
  if (sent.length) trace(till, orderId, staffId, 'order.resend', { course, upTo, resent_count: sent.length })
  tellKitchen(till, orderId, sent)
  return { ok: true, resent: sent.length }
}

/** Lines that still wait, or those that the kitchen had before. */
const markSent = (tx: Tx, orderId: string, which: 'waiting' | 'had', [first, last]: Courses): string[] =>
  tx
    .prepare<{ id: string }>(
      `UPDATE order_items SET status = 'sent', sent_at = datetime('now')
       WHERE order_id = ? AND (status = 'pending') = ? AND COALESCE(course, 1) BETWEEN ? AND ? RETURNING id`,
    )
    .all(orderId, which === 'waiting' ? 1 : 0, first, last)
    .map((line) => line.id)

const trace = (till: Till, orderId: string, staffId: string | null, action: string, details: object) =>
  logActivity(till, { staff_id: staffId, action, entity: 'order', entity_id: orderId, details })

function tellKitchen(till: Till, orderId: string, lineIds: readonly string[]) {
  if (!lineIds.length) return
  scheduleKdsPush(till, orderId)
  printComandaTickets(till, orderId, lineIds)
  // Another till that takes the order over must not send the same lines again.
  bcastTableForOrder(till, orderId)
}
