import type { Store } from '@zoltpos/local-db/store'
import { inTurn } from '@zoltpos/runtime/memory'

/**
 * One order, one queue. Whoever changes an order waits for what changes it already, such as a payment at its device,
 * and then looks at the order again.
 */
export const inTurnOfOrders = <T>(
  till: { db: Store },
  orderIds: readonly string[],
  work: () => Promise<T>,
): Promise<T> =>
  // Always in the same order, or two moves could wait for each other.
  [...new Set(orderIds)].sort().reduceRight((next, id) => () => inTurn(till, id, next), work)()

/** The same for one line, whichever order it stands in by then. */
export async function inTurnOfLine<T>(till: { db: Store }, lineId: string, work: () => T): Promise<T> {
  const orderId = orderOfLine(till, lineId)
  if (!orderId) return work()
  const done = await inTurn(till, orderId, async () =>
    orderOfLine(till, lineId) === orderId ? { answer: work() } : null,
  )
  return done ? done.answer : inTurnOfLine(till, lineId, work)
}

const orderOfLine = ({ db }: { db: Store }, lineId: string) =>
  db.prepare<{ order_id: string }>('SELECT order_id FROM order_items WHERE id = ?').get(lineId)?.order_id
