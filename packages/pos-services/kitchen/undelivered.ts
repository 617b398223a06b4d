import type { Db, Tx } from '@zoltpos/local-db/store'
import { storedList } from '@zoltpos/local-db/stored-json'

// Orders whose tickets the shop's kitchen list doesn't have yet as they are. A shop that has only a display would never
// cook what was forgotten here.

export interface Undelivered {
  order_id: string
  /** Stations that lost a line since they were last told. */
  lost: string[]
  /** Stations where something that was ready has to be made after all. */
  back: string[]
  /** Rises with each change: what changes while it is being sent is sent again. */
  changes: number
}

export type StationNews = Partial<Record<'lost' | 'back', string>>

export function noteUndelivered(tx: Tx, orderId: string, news: StationNews = {}) {
  const known = undelivered(tx).find(({ order_id }) => order_id === orderId)
  const withNews = (kind: keyof StationNews) => {
    const stations = new Set(known?.[kind])
    if (news[kind]) stations.add(news[kind])
    return JSON.stringify([...stations])
  }
  tx.prepare(
    `INSERT INTO kitchen_undelivered (order_id, lost, back) VALUES (?, ?, ?)
     ON CONFLICT(order_id) DO UPDATE SET lost = excluded.lost, back = excluded.back, changes = changes + 1`,
  ).run(orderId, withNews('lost'), withNews('back'))
}

export const undelivered = (db: Db): Undelivered[] =>
  db
    .prepare<Omit<Undelivered, 'lost' | 'back'> & { lost: string; back: string }>(
      'SELECT * FROM kitchen_undelivered ORDER BY rowid',
    )
    .all()
    .map((row) => ({ ...row, lost: storedList<string>(row.lost), back: storedList<string>(row.back) }))

export const noteDelivered = (tx: Tx, { order_id, changes }: Undelivered) =>
  tx.prepare('DELETE FROM kitchen_undelivered WHERE order_id = ? AND changes = ?').run(order_id, changes)
