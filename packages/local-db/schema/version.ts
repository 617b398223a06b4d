import type { Tx } from '../store'

export interface SchemaVersion {
  version: number
  /** Run in order, in one transaction together with the row that records the version. */
  steps: readonly Step[]
  /** Replacing a table that others refer to would fire their delete rules. */
  foreignKeys?: false
}

/** SQL text, or a function where the change depends on what the database holds. */
export type Step = string | ((tx: Tx, locale: string) => void)

/** Columns that are missing are added, so a database that stopped half way in an old release goes on. */
export const columns =
  (table: string, ...definitions: string[]): Step =>
  (tx) =>
    void addMissingColumns(tx, table, definitions)

/** Answers how many were missing. */
export function addMissingColumns(tx: Tx, table: string, definitions: string[]): number {
  const present = new Set(
    tx
      .prepare<{ name: string }>('SELECT name FROM pragma_table_info(?)')
      .all(table)
      .map((column) => column.name),
  )
  const missing = definitions.filter(
    (definition) => !present.has(definition.slice(0, definition.indexOf(' '))),
  )
  for (const definition of missing) tx.prepare(`ALTER TABLE ${table} ADD COLUMN ${definition}`).run()
  return missing.length
}
