import { singleFlight } from '@zoltpos/runtime/memory'
import type { Till } from '@zoltpos/till/till'
import { deliver, deliverEach } from '../line/delivery'
import { countOf, type Queue } from '../line/queue'
import { isOutOfReach } from '../line/refusals'
import { ensureCustomerOnCloud, tellBalance } from './customers'
import { noteAdjusted, notePointsLeaving, waitingAdjustments } from './points-told'

/** Sends the points that don't travel with a receipt: edited by hand, taken back by a refund or a void. */
const flushLoyaltyOps = singleFlight(async (till: Pick<Till, 'db' | 'cloud' | 'clock' | 'log'>) => {
  if (!till.cloud.token()) return
  await deliverEach(till, waitingAdjustments(till.db), async (adjustment) => {
    const { id, customer_id, delta, reason } = adjustment
    await ensureCustomerOnCloud(till, customer_id)
    const answer = await deliver(till, {
      path: '/api/pos/loyalty/adjust',
      // The same id makes a repeated send count once.
      body: { op_id: id, customer_id, delta, reason },
      timeoutMs: 10_000,
      leaving: () => till.db.write((tx) => notePointsLeaving(tx, id)),
    })
    if (isOutOfReach(answer)) return answer
    till.db.write((tx) => noteAdjusted(tx, adjustment, answer))
    if (answer.ok) tellBalance(till, customer_id)
    return answer
  })
})

export const loyaltyQueue: Queue = {
  name: 'loyalty',
  outbox: 'loyalty',
  send: flushLoyaltyOps,
  waiting: countOf('loyalty_outbox'),
}
