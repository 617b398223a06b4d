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
    addMissingColumns(tx, table, definitions)

export function addMissingColumns(tx: Tx, table: string, definitions: string[]) {
  const present = new Set(
    tx
      .prepare<{ name: string }>('SELECT name FROM pragma_table_info(?)')
      .all(table)
      .map((column) => column.name),
  )
  for (const definition of definitions) {
    const name = definition.slice(0, definition.indexOf(' '))
    if (!present.has(name)) tx.prepare(`ALTER TABLE ${table} ADD COLUMN ${definition}`).run()
  }
}
