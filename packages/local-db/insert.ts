import type { Db, Row, Tx, Value } from './store'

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

/**
 * The same over `known`, the row as it was just read: only what differs is written. Writing a value again writes its index
 * again, and indexes are ten times as many pages as the rows.
 */
export function writeNews(tx: Tx, table: string, row: Record<string, Value>, known: Row | undefined) {
  if (!known) return insertRow(tx, table, row)
  const changed = newsIn(row, known)
  if (changed.length === 0) return
  const columns = namesIn(
    table,
    changed.map(([column]) => column),
  )
  tx.prepare(`UPDATE ${table} SET ${columns.map((column) => `${column} = ?`)} WHERE id = ?`).run(
    ...changed.map(([, value]) => value),
    row.id,
  )
}

/** Whether the table has a row exactly so. */
export const isKnownRow = (row: Record<string, Value>, known: Row | undefined) =>
  known !== undefined && newsIn(row, known).length === 0

const newsIn = (row: Record<string, Value>, known: Row) =>
  Object.entries(row).filter(([column, value]) => (value ?? null) !== known[column])

function insertOf(table: string, row: object): string {
  const columns = namesIn(table, Object.keys(row))
  return `INSERT INTO ${table} (${columns}) VALUES (${columns.map(() => '?')})`
}

/** A name can't be a parameter, and a row may have been put together from what somebody sent. */
function namesIn(table: string, columns: string[]): string[] {
  if (/[^\w,]/.test(columns.join())) throw new Error(`no columns of ${table}: ${columns}`)
  return columns
}

/** The id when the table has such a row: a stale one from a screen or another till would make the write fail. */
export const knownId = (db: Db, table: string, id: unknown): string | null =>
  typeof id === 'string' && id
    ? (db.prepare<{ id: string }>(`SELECT id FROM ${table} WHERE id = ?`).get(id)?.id ?? null)
    : null
