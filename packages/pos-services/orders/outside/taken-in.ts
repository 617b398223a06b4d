import type { Db } from '@zoltpos/local-db/store'
import type { Till } from '@zoltpos/till/till'

// Orders that guests place elsewhere wait on every till of the shop, and are cooked once.

/** A phone's order goes by its id at the back office alone; it is marked as it is written. */
export const wasTakenIn = (db: Db, key: string): boolean =>
  db
    .prepare(
      `SELECT 1 FROM orders_taken_in WHERE key = ?
       UNION ALL SELECT 1 FROM cloud_injected_orders WHERE id = ?`,
    )
    .get(key, key) !== undefined

/** Asked before the first line comes in. Who has begun to take it in may go on at any time. */
export const takeInOrder = (till: Pick<Till, 'db' | 'peers'>, key: string) =>
  whileNotElsewhere(till, key, async () => {
    keepFromOthers(till, key)
    return { ok: true } as const
  })

/** Another till may still list it, and would cook what its guest no longer expects. */
export const refuseOrder = (
  till: Pick<Till, 'db' | 'peers'>,
  key: string,
  tell: () => Promise<{ ok: boolean }>,
) =>
  whileNotElsewhere(till, key, async () => {
    const answer = await tell()
    if (answer.ok) keepFromOthers(till, key)
    return answer
  })

function keepFromOthers({ db }: Pick<Till, 'db'>, key: string) {
  if (wasTakenIn(db, key)) return
  db.write((tx) => {
    tx.prepare("DELETE FROM orders_taken_in WHERE at < datetime('now', '-30 days')").run()
    tx.prepare('INSERT INTO orders_taken_in (key) VALUES (?)').run(key)
  })
}

/** For a word to whoever ordered it: what another till is cooking, only that one may put off or call off. */
export async function whileNotElsewhere<Answer>(
  { db, peers }: Pick<Till, 'db' | 'peers'>,
  key: string,
  tell: () => Promise<Answer>,
): Promise<Answer | { ok: false; reason: 'taken_elsewhere' }> {
  if (wasTakenIn(db, key)) return tell()
  const claim = await peers.claim(key)
  if (!claim.ok) return { ok: false, reason: 'taken_elsewhere' }
  try {
    return await tell()
  } finally {
    claim.end()
  }
}
