import type { Db } from '@zoltpos/local-db/store'
import { utcStamp } from '@zoltpos/pos-core/time'

/** No order is open. A database that doesn't answer is no reason to close the till. */
export function posIsIdle(db: Db): boolean {
  try {
    return (
      db
        .prepare<{ open: number }>(
          `SELECT COUNT(*) AS open FROM orders WHERE status IN ('open', 'in-progress', 'ready')`,
        )
        .get()?.open === 0
    )
  } catch {
    return false
  }
}

/** The open orders as they are now: whoever opens one or works on one changes them. */
export const openOrders = (db: Db): Set<string> =>
  new Set(
    db
      .prepare<{ state: string }>(
        `SELECT id || ' ' || COALESCE(updated_at, created_at) AS state FROM orders
         WHERE status IN ('open', 'in-progress', 'ready')`,
      )
      .all()
      .map(({ state }) => state),
  )

/** Somebody has just worked on an order. One that was left open overnight keeps nobody from installing. */
export const isServing = (db: Db, now: number): boolean =>
  db
    .prepare(
      `SELECT 1 FROM orders WHERE status IN ('open', 'in-progress', 'ready')
       AND julianday(COALESCE(updated_at, created_at)) BETWEEN julianday(?, '-10 minutes') AND julianday(?) LIMIT 1`,
    )
    .get(utcStamp(now), utcStamp(now + 1000)) !== undefined
