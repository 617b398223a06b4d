import type { Db, Tx, Value } from './store'

/**
 * Writes one row by the names of its columns. A column that isn't named gets its default. Name the row's type, and a
 * column that it doesn't have is refused by the compiler.
 */
export function insertRow<Fields extends Named<Fields>>(tx: Tx, table: string, row: Fields) {
  tx.prepare(insertOf(table, row)).run(...Object.values<Value>(row))
}

type Named<Fields> = { [Column in keyof Fields]: Value }

/** The same over the row that has this id already, which keeps its own `first` values. */
export function upsertRow(
  tx: Tx,
  table: string,
  row: Record<string, Value>,
  first: Record<string, Value> = {},
) {
  const whole = { ...row, ...first }
  // Without the id: writing it, even the same one, searches every row that names it.
  const changes = Object.keys(row).filter((column) => column !== 'id')
  const update = changes.map((column) => `${column} = excluded.${column}`).join()
  tx.prepare(`${insertOf(table, whole)} ON CONFLICT(id) DO UPDATE SET ${update}`).run(...Object.values(whole))
}

function insertOf(table: string, row: object): string {
  const columns = Object.keys(row)
  // A name can't be a parameter, and a row may have been put together from what somebody sent.
  if (/[^\w,]/.test(columns.join())) throw new Error(`no columns of ${table}: ${columns}`)
  return `INSERT INTO ${table} (${columns}) VALUES (${columns.map(() => '?')})`
}

/** The id when the table has such a row: a stale one from a screen or another till would make the write fail. */
export const knownId = (db: Db, table: string, id: unknown): string | null =>
  typeof id === 'string' && id
    ? (db.prepare<{ id: string }>(`SELECT id FROM ${table} WHERE id = ?`).get(id)?.id ?? null)
    : null
