import type { Db, Tx, Value } from './store'

/**
 * Writes one row by the names of its columns. A column that isn't named gets its default. Name the row's type, and a
 * column that it doesn't have is refused by the compiler.
 */
export function insertRow<Fields extends { [Column in keyof Fields]: Value }>(
  tx: Tx,
  table: string,
  row: Fields,
) {
  const values = Object.values<Value>(row)
  const columns = Object.keys(row).join()
  // A name can't be a parameter, and a row may have been put together from what somebody sent.
  if (/[^\w,]/.test(columns)) throw new Error(`no columns of ${table}: ${columns}`)
  const places = '?,'.repeat(values.length).slice(0, -1)
  tx.prepare(`INSERT INTO ${table} (${columns}) VALUES (${places})`).run(...values)
}

/** The id when the table has such a row: a stale one from a screen or another till would make the write fail. */
export const knownId = (db: Db, table: string, id: unknown): string | null =>
  typeof id === 'string' && id
    ? (db.prepare<{ id: string }>(`SELECT id FROM ${table} WHERE id = ?`).get(id)?.id ?? null)
    : null
