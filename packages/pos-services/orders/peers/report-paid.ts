import type { Till } from '@zoltpos/till/till'
import { closeServedTickets } from '../../kitchen/push'
import type { Order } from '../bill/order'
import { bcastTable } from './announce'
import { closedHere } from './ended-here'

/** Tells the other tills and the kitchen that an order is paid. Nobody waits for it. */
export function reportPaid(till: Till, { id, table_id }: Pick<Order, 'id' | 'table_id'>) {
  closeServedTickets(till, id).catch((error) => till.log.error('[kds] served tickets:', error))
  bcastTable(till, table_id, closedHere(till.db, id))
}
