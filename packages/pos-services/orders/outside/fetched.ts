import type { Till } from '@zoltpos/till/till'
import type { Order } from '../bill/order'
import { closeWhenFetched } from '../money/ending'
import { reportPaid } from '../peers/report-paid'

/**
 * For the end of the day: kitchens that work from paper never say that a kiosk's order is ready. `before`, as the database
 * writes time, leaves the day alone that has begun.
 */
export function endFetchedOrders(till: Till, before = '9999') {
  const { db, clock } = till
  const ended = db.write((tx) =>
    tx
      .prepare<Order>(
        `SELECT * FROM orders
         WHERE status IN ('open', 'in-progress', 'ready') AND type = 'takeaway' AND datetime(created_at) < ?`,
      )
      .all(before)
      .filter((order) => closeWhenFetched(tx, order, clock.now())),
  )
  for (const order of ended) reportPaid(till, order)
}
