import type { Db } from '@zoltpos/local-db/store'
import type { Outbox } from '@zoltpos/till/cloud'
import type { Till } from '@zoltpos/till/till'

/** What was written here for the back office and hasn't reached it yet. Each queue knows when a row is done with. */
export interface Queue {
  /** As the log names it. */
  name: string
  /** The name under which a sale or a closure asks for it at once. */
  outbox?: Outbox
  /** `immediate` also tries what rests after too many failures. */
  send(till: Till, immediate: boolean): Promise<unknown>
  /** How many rows a local reset would lose; with `among`, how many of those. */
  waiting(db: Db, among?: readonly string[]): number
}

/** Counts rows by constant texts. `id` is what a delivery calls them by. */
export function countOf(table: string, where = 'TRUE', id = 'id'): Queue['waiting'] {
  const sql = `SELECT COUNT(*) AS n FROM ${table} WHERE ${where}`
  return (db, among) => {
    const found = among
      ? db
          .prepare<{ n: number }>(`${sql} AND ${id} IN (SELECT value FROM json_each(?))`)
          .get(JSON.stringify(among))
      : db.prepare<{ n: number }>(sql).get()
    return found?.n ?? 0
  }
}
