import type { Order } from '@zoltpos/pos-services/orders/bill/order'
import { recalcOrderTotal, totalAndVat } from '@zoltpos/pos-services/orders/bill/order-total'
import { orderLines } from '@zoltpos/receipt/sale-pricing'
import type { Till } from '@zoltpos/till/till'

/** Until 1.3: in 1.2.2, the floor plan said what was due before a discount, until the next dish. */
export const correctDiscountedTotals = ({ db }: Pick<Till, 'db'>) =>
  db.write((tx) => {
    const discounted = tx
      .prepare<Order>(
        "SELECT * FROM orders WHERE status IN ('open', 'in-progress', 'ready') AND discount_value > 0",
      )
      .all()
    for (const order of discounted)
      if (totalAndVat(orderLines(tx, order.id), order).total !== order.total) recalcOrderTotal(tx, order.id)
  })
