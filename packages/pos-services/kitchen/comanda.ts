import { localStamp } from '@zoltpos/pos-core/time'
import type { Till } from '@zoltpos/till/till'
import { comandaLabels } from './labels'

interface Heading {
  table_name: string | null
  customer_name: string | null
  cashier: string | null
}

/** Whose it is, as it stands on a kitchen ticket: table, customer, cashier, time. */
export function comandaHeader({ db, clock }: Pick<Till, 'db' | 'clock'>, orderId: string): string {
  const order = db
    .prepare<Heading>(
      `SELECT t.name AS table_name, o.customer_name, s.name AS cashier FROM orders o
       LEFT JOIN tables t ON t.id = o.table_id LEFT JOIN staff s ON s.id = o.staff_id WHERE o.id = ?`,
    )
    .get(orderId)
  const table = order?.table_name && `${comandaLabels(db).table} ${order.table_name}`
  const time = localStamp(clock.now()).slice(11, 16)
  return [table, order?.customer_name, order?.cashier, time].filter(Boolean).join(' - ')
}
