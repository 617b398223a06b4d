import type { Db } from '@zoltpos/local-db/store'
import { isoStamp, readStamp } from '@zoltpos/pos-core/time'
import { endedHere } from '@zoltpos/pos-services/orders/peers/ended-here'
import { peerOrderSnapshot } from '@zoltpos/pos-services/orders/peers/snapshot'
import { perTill } from '@zoltpos/runtime/memory'
import type { Till } from '@zoltpos/till/till'

interface TableRow {
  id: string
  name: string
  order_id: string
  total: number
  updated_at: string
}

/**
 * What the other tills may know of this one: its tables with their orders, and what was cashed in the last hours. `open`:
 * orders that the asker serves; of those that are over it hears with which lines.
 */
export function tillState(till: Pick<Till, 'db' | 'settings' | 'clock'>, open: readonly string[] = []) {
  const { settings } = till
  const number = Number.parseInt(settings.text('register_number'), 10)
  return {
    pos_name: settings.text('restaurant_name') || 'Caisse',
    register_name: settings.text('register_name'),
    register_number: Number.isFinite(number) ? number : null,
    tables: takenTables(till),
    ended_orders: endedHere(till, open),
    data_rev: dataRevision(settings),
  }
}

/** Tells one state of the catalogue from another. */
export const dataRevision = (settings: Till['settings']): string =>
  settings.text('cloud.master_rev') || settings.text('cloud.last_sync_at')

/** All neighbours ask for the same at the same moment. */
const tables = perTill(() => ({ changes: -1, taken: [] as ReturnType<typeof readTables> }))

function takenTables(till: Pick<Till, 'db'>) {
  const known = tables(till)
  const { changes } = till.db.prepare<{ changes: number }>('SELECT total_changes() AS changes').get()!
  if (known.changes !== changes) Object.assign(known, { changes, taken: readTables(till.db) })
  return known.taken
}

const readTables = (db: Db) =>
  db
    .prepare<TableRow>(
      `SELECT t.id, t.name, o.id AS order_id, o.total, o.updated_at FROM orders o JOIN tables t ON t.id = o.table_id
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
