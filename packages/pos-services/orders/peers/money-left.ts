import { logActivity } from '@zoltpos/local-db/activity'
import type { Db } from '@zoltpos/local-db/store'
import type { PeerNews } from '@zoltpos/pos-core/events'
import { r2 } from '@zoltpos/pos-core/money'
import type { Till } from '@zoltpos/till/till'
import type { Order } from '../bill/order'

// What guests have to get back here, because another till has taken money for the same bill.

interface MoneyLeft extends Pick<Order, 'table_id'> {
  order_id: string
  left: number
}

const MONEY_LEFT = 'order.money_left'

export const noteMoneyLeft = (till: Till, { order_id, left }: Omit<MoneyLeft, 'table_id'>) =>
  logActivity(till, { action: MONEY_LEFT, entity: 'order', entity_id: order_id, details: { amount: left } })

/** Tills that are started again hear of it once more, and guests would get their money back twice. */
export const wasSaid = (db: Db, orderId: string): boolean =>
  db.prepare(`SELECT 1 FROM activity_log WHERE action = ? AND entity_id = ?`).get(MONEY_LEFT, orderId) !==
  undefined

/** As the cashier reads it. */
export function moneyLeftNews(
  { db }: Pick<Till, 'db'>,
  ended: readonly MoneyLeft[],
): Pick<PeerNews, 'moneyLeft' | 'moneyLeftAt'> {
  const paidTwice = ended.filter(({ left }) => left > 0)
  if (!paidTwice.length) return {}
  return {
    moneyLeft: r2(paidTwice.reduce((sum, { left }) => sum + left, 0)),
    moneyLeftAt: paidTwice.map((order) => tableOf(db, order)).join(', '),
  }
}

/** An order without a table has the number that the register shows. */
const tableOf = (db: Db, { table_id, order_id }: MoneyLeft) =>
  db.prepare<{ name: string }>('SELECT name FROM tables WHERE id = ?').get(table_id)?.name ??
  `#${order_id.slice(-6)}`
