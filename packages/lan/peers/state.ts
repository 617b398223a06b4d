import type { Db } from '@zoltpos/local-db/store'
import { isoStamp, readStamp } from '@zoltpos/pos-core/time'
import {
  cancelledAmong,
  closedAmong,
  isClosedByPeer,
  recentCancelledTableOrders,
  recentEndedTableOrders,
  toldOf,
} from '@zoltpos/pos-services/orders/peers/ended-elsewhere'
import { knownLinesOf } from '@zoltpos/pos-services/orders/peers/known-lines'
import { peerOrderSnapshot } from '@zoltpos/pos-services/orders/peers/snapshot'
import type { Till } from '@zoltpos/till/till'

interface TableRow {
  id: string
  name: string
  order_id: string
  total: number
  guests: number | null
  updated_at: string
}

/**
 * What the other tills may know of this one: its tables with their orders, and what was cashed in the last hours. `open`:
 * orders that the asker serves; of those that are over it hears with which lines.
 */
export function tillState(
  { db, settings, clock }: Pick<Till, 'db' | 'settings' | 'clock'>,
  open: readonly string[] = [],
) {
  const number = Number.parseInt(settings.text('register_number'), 10)
  const isUnnamed = ({ order_id }: { order_id: string }) => !open.includes(order_id)
  const closed = [...closedAmong(db, open), ...recentEndedTableOrders({ db, clock }).filter(isUnnamed)]
  return {
    pos_name: settings.text('restaurant_name') || 'Caisse',
    register_name: settings.text('register_name'),
    register_number: Number.isFinite(number) ? number : null,
    tables: takenTables(db),
    // Other tills only closed their copies; who took the money knows when the order is taken up again.
    ended_orders: [
      ...closed.map(({ receipt, elsewhere, total, ...order }) => {
        const { order_id } = order
        const paid_here = receipt !== null && !isClosedByPeer(db, order_id)
        const known = paid_here && open.includes(order_id) && knownLinesOf(db, order_id)
        return { ...order, paid_here, ...known, ...(paid_here && { paid: { receipt, elsewhere, total } }) }
      }),
      ...cancelledAmong(db, open).map(toldOf),
      ...recentCancelledTableOrders({ db, clock }).filter(isUnnamed),
    ],
    data_rev: dataRevision(settings),
  }
}

/** Tells one state of the catalogue from another. */
export const dataRevision = (settings: Till['settings']): string =>
  settings.text('cloud.master_rev') || settings.text('cloud.last_sync_at')

const takenTables = (db: Db) =>
  db
    .prepare<TableRow>(
      `SELECT t.id, t.name, o.id AS order_id, o.total, o.guests, o.updated_at FROM orders o JOIN tables t ON t.id = o.table_id
       WHERE o.status IN ('open', 'in-progress', 'ready') ORDER BY o.created_at, o.rowid`,
    )
    .all()
    .map(({ updated_at, ...table }) => {
      const at = readStamp(updated_at)
      return {
        ...table,
        items: [],
        ...peerOrderSnapshot(db, table.order_id),
        // Until 1.3: tills of 1.1 go by it.
        at: at === null ? undefined : isoStamp(at),
      }
    })
