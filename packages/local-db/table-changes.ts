import { perTill } from '@zoltpos/runtime/memory'
import type { Db, Store } from './store'

/** Columns that matter to whoever keeps what it read; of an empty list, every one. */
export type Watched = Record<string, readonly string[]>

/**
 * Counts the changes of some tables, whoever makes them: what was read at one count is still true at the same. Kept in
 * memory with the connection, so the file knows nothing of it.
 */
function countChanges(store: Store, name: string, tables: Watched): () => number {
  store.write((tx) => {
    tx.prepare('CREATE TEMP TABLE IF NOT EXISTS table_changes (name TEXT PRIMARY KEY, count INTEGER)').run()
    tx.prepare('INSERT INTO table_changes (name, count) VALUES (?, 0)').run(name)
    for (const [table, columns] of Object.entries(tables)) {
      const update = columns.length > 0 ? `UPDATE OF ${columns.join(', ')}` : 'UPDATE'
      for (const [at, event] of ['INSERT', 'DELETE', update].entries()) {
        tx.prepare(
          `CREATE TEMP TRIGGER ${name}_${table}_${at} AFTER ${event} ON main.${table}
           BEGIN UPDATE table_changes SET count = count + 1 WHERE name = '${name}'; END`,
        ).run()
      }
    }
  })
  return () => changesOf(store, name)
}

/** What is read of some tables, again only when something in them has changed. */
export function readOnChange<T>(name: string, tables: Watched, read: (db: Store) => Promise<T>) {
  const memory = perTill(({ db }: { db: Store }) => ({
    changes: countChanges(db, name, tables),
    last: null as { at: number; answer: Promise<T> } | null,
  }))
  return (till: { db: Store }): Promise<T> => {
    const kept = memory(till)
    const at = kept.changes()
    if (kept.last?.at !== at) {
      const answer = read(till.db)
      kept.last = { at, answer }
      answer.catch(() => {
        kept.last = null
      })
    }
    return kept.last.answer
  }
}

const changesOf = (db: Db, name: string) =>
  db.prepare<{ count: number }>('SELECT count FROM table_changes WHERE name = ?').get(name)?.count ?? 0
