import type { Db, Tx } from '@zoltpos/local-db/store'
import { storedList } from '@zoltpos/local-db/stored-json'

// Orders whose tickets the shop's kitchen list doesn't have yet as they are. A shop that has only a display would never
// cook what was forgotten here.

interface Undelivered {
  order_id: string
  /** Stations that lost a line since they were last told. */
  lost: string[]
  /** Rises with each change: what changes while it is being sent is sent again. */
  changes: number
}

export function noteUndelivered(tx: Tx, orderId: string, lostAt?: string) {
  const lost = new Set(undelivered(tx).find(({ order_id }) => order_id === orderId)?.lost)
  if (lostAt) lost.add(lostAt)
  tx.prepare(
    `INSERT INTO kitchen_undelivered (order_id, lost) VALUES (?, ?)
     ON CONFLICT(order_id) DO UPDATE SET lost = excluded.lost, changes = changes + 1`,
  ).run(orderId, JSON.stringify([...lost]))
}

export const undelivered = (db: Db): Undelivered[] =>
  db
    .prepare<Omit<Undelivered, 'lost'> & { lost: string }>('SELECT * FROM kitchen_undelivered ORDER BY rowid')
    .all()
    .map((row) => ({ ...row, lost: storedList<string>(row.lost) }))

export const noteDelivered = (tx: Tx, { order_id, changes }: Undelivered) =>
  tx.prepare('DELETE FROM kitchen_undelivered WHERE order_id = ? AND changes = ?').run(order_id, changes)
