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
  /** How many rows a local reset would lose. */
  waiting(db: Db): number
}

export const countOf = (sql: string) => (db: Db) => db.prepare<{ n: number }>(sql).get()?.n ?? 0
