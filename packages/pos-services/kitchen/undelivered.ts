import { hasBackOffice } from '@zoltpos/cloud-sync/line/connected'
import type { Db, Tx } from '@zoltpos/local-db/store'
import { storedList } from '@zoltpos/local-db/stored-json'
import type { Station } from '@zoltpos/pos-core/kitchen-display'
import type { Till } from '@zoltpos/till/till'

// Orders whose tickets the shop's kitchen list doesn't have yet as they are. A shop that has only a display would never
// cook what was forgotten here.

export interface Undelivered {
  order_id: string
  /** Stations that had a dish: without any, their tickets are over. */
  lost: string[]
  /** Stations where something that was ready has to be made after all. */
  back: string[]
  /** Lines that somebody has marked ready here. */
  done: string[]
  /** What no cook knows of while the list doesn't have it. */
  unread: Unread[]
  /** Rises with each change: what changes while it is being sent is sent again. */
  changes: number
}

export interface Unread {
  station: Station
  /** None: only the note of the whole order. */
  lineIds: readonly string[]
  /** What it says of dishes that the cooks have already. */
  change?: string
  at: number
}

type StationNews = Partial<Pick<Undelivered, 'lost' | 'back' | 'done'>>

export function noteUndelivered(
  till: Pick<Till, 'db' | 'cloud'>,
  tx: Tx,
  orderId: string,
  news: StationNews = {},
) {
  if (!hasBackOffice(till)) return
  const known = undelivered(tx).find(({ order_id }) => order_id === orderId)
  const withNews = (kind: keyof StationNews) =>
    JSON.stringify([...new Set([...(known?.[kind] ?? []), ...(news[kind] ?? [])])])
  tx.prepare(
    `INSERT INTO kitchen_undelivered (order_id, lost, back, done) VALUES (?, ?, ?, ?)
     ON CONFLICT(order_id) DO UPDATE
     SET lost = excluded.lost, back = excluded.back, done = excluded.done, changes = changes + 1`,
  ).run(orderId, withNews('lost'), withNews('back'), withNews('done'))
}

type Lists = 'lost' | 'back' | 'done' | 'unread'

export const undelivered = (db: Db): Undelivered[] =>
  db
    .prepare<Omit<Undelivered, Lists> & Record<Lists, string>>(
      'SELECT * FROM kitchen_undelivered ORDER BY rowid',
    )
    .all()
    .map((row) => ({
      ...row,
      lost: storedList<string>(row.lost),
      back: storedList<string>(row.back),
      done: storedList<string>(row.done),
      unread: storedList<Unread>(row.unread),
    }))

export const noteDelivered = (tx: Tx, { order_id, changes }: Undelivered) =>
  tx.prepare('DELETE FROM kitchen_undelivered WHERE order_id = ? AND changes = ?').run(order_id, changes)

/** Whoever finished them, it is known now, and can't be told from the list later. */
export const noteSettled = (tx: Tx, orderId: string, done: readonly string[]) =>
  void tx
    .prepare(
      `UPDATE kitchen_undelivered SET done = (SELECT json_group_array(value) FROM json_each(done)
         WHERE value NOT IN (SELECT value FROM json_each(?))) WHERE order_id = ?`,
    )
    .run(JSON.stringify(done), orderId)

const unreadOf = (db: Db, orderId: string) =>
  undelivered(db).find(({ order_id }) => order_id === orderId)?.unread ?? []

const writeUnread = (tx: Tx, orderId: string, unread: readonly Unread[]) =>
  tx
    .prepare('UPDATE kitchen_undelivered SET unread = ? WHERE order_id = ?')
    .run(JSON.stringify(unread), orderId)

/** False when the list has it, or there is none. */
export const noteUnread = (tx: Tx, orderId: string, unread: Unread): boolean =>
  writeUnread(tx, orderId, [...unreadOf(tx, orderId), unread]).changes > 0

/** What was sent until then; each is told once. */
export function takeUnread(tx: Tx, orderId: string, until: number): Unread[] {
  const unread = unreadOf(tx, orderId)
  const later = unread.filter(({ at }) => at > until)
  if (later.length < unread.length) writeUnread(tx, orderId, later)
  return unread.filter(({ at }) => at <= until)
}
