import type { PeerNews } from '@zoltpos/pos-core/events'
import { isRecord, textOf } from '@zoltpos/pos-core/fields'
import { hasEnded } from '@zoltpos/pos-core/order-status'
import { perTill } from '@zoltpos/runtime/memory'
import { orderById } from '../orders/bill/order'
import { isTakenUpAgain } from '../orders/peers/ended-elsewhere'
import { leftThere } from '../orders/peers/ordered-since'
import type { PeerOrder } from '../orders/peers/peer-order'

type Till = Parameters<typeof told>[0] & { db: Parameters<typeof orderById>[0] }

/** The tables of other tills with their orders, as each source told them last. */
const told = perTill(() => ({ lan: new Map<string, PeerOrder>(), cloud: new Map<string, PeerOrder>() }))

/** Answers the orders that were named. */
export function noteTablesElsewhere(till: Till, { states, complete, silent }: PeerNews): PeerOrder[] {
  const { lan, cloud } = told(till)
  const known = complete ? cloud : lan
  if (complete) known.clear()
  const orders: PeerOrder[] = []
  for (const { entity_type, entity_id, payload } of states) {
    if (entity_type !== 'table') continue
    known.delete(entity_id)
    // Whoever left it tells this till sooner than the back office.
    if (!complete && !silent && !payload) cloud.delete(entity_id)
    if (!isRecord(payload) || !textOf(payload.order_id)) continue
    const order = { ...payload, order_id: textOf(payload.order_id), table_id: entity_id } as PeerOrder
    known.set(entity_id, order)
    orders.push(order)
  }
  return orders
}

/** All that is known, by source: for a page that knows nothing yet. */
export function tablesElsewhere(till: Till): PeerNews[] {
  const { lan, cloud } = told(till)
  const statesOf = (known: ReadonlyMap<string, PeerOrder>) =>
    [...known]
      .filter(([tableId]) => orderElsewhere(till, tableId))
      .map(([entity_id, payload]) => ({ entity_type: 'table', entity_id, payload }))
  return [
    { events: [], states: statesOf(cloud), complete: true },
    { events: [], states: statesOf(lan) },
  ]
}

/** The order that another till has on this table. One that ended here has only not been heard of there. */
export function orderElsewhere(till: Till, tableId: string): PeerOrder | null {
  const { lan, cloud } = told(till)
  for (const order of [lan.get(tableId), cloud.get(tableId)]) {
    if (!order) continue
    const own = orderById(till.db, order.order_id)
    if (!own || !hasEnded(own.status) || isTakenUpAgain(till.db, order)) return order
    const left = leftThere(till.db, order)
    if (left) return left
  }
  return null
}
