import type { PeerEvent } from '@zoltpos/pos-core/events'
import type { Till } from '@zoltpos/till/till'
import { kdsItemStation } from '../../kitchen/lines'
import { scheduleKdsPush } from '../../kitchen/push'
import { isActive } from '../bill/order'
import { bcastTable, bcastTableForOrder } from './announce'
import { closePeerEndedOrders, endedOrdersFromEvents } from './ended-elsewhere'
import type { MovedLines } from './ordered-since'

/** Ends this till's copies of orders that are over on another one; the others hear what goes on here. */
export function endCopies(till: Till, events: readonly PeerEvent[]) {
  const told = endedOrdersFromEvents(events)
  const ended = closePeerEndedOrders(till, told)
  for (const moved of ended.flatMap(({ moved }) => moved)) tellMoved(till, moved)
  // Whoever cancelled it has told that its table is free.
  for (const { order_id, status } of told)
    if (status === 'cancelled' && isActive(till.db, order_id)) bcastTableForOrder(till, order_id)
  return ended
}

function tellMoved(till: Till, { from, into, table_id, lines }: MovedLines) {
  till.log.info('[peer] plats sur une autre addition :', into)
  for (const line of lines.filter(({ status }) => status !== 'pending')) {
    scheduleKdsPush(till, from, { lost: kdsItemStation(till.db, line.id) })
    scheduleKdsPush(till, into)
  }
  bcastTable(till, table_id)
}
