import type { Store } from '@zoltpos/local-db/store'
import { readOnChange, type Watched } from '@zoltpos/local-db/table-changes'
import { LongList } from '@zoltpos/runtime/long-list'
import { letOthers, portionsOf } from '@zoltpos/runtime/turns'

const PORTION = 250

interface Source {
  /** Whose columns a row has, and its short name in the texts below; products are `p`, categories `c`. */
  table: string
  as: string
  from: string
  /** What else a row tells. */
  more: Record<string, string>
  where: string
  /** What changes the list, by table. */
  changes: Watched
}

/**
 * What twenty thousand articles are listed with. The till sells while it is read, and it is read again only when
 * something in it has changed. Rows come as their categories stand; those without one are last.
 */
export const catalogueList = <Row>(name: string, source: Source) =>
  readOnChange(name, source.changes, (db) => read<Row>(db, source))

async function read<Row>(db: Store, source: Source): Promise<LongList<Row>> {
  const text: Buffer[] = []
  const portion = db.prepare<{ text: string | null }>(textQuery(db, source))
  for (const rows of portionsOf(await rowsInOrder(db, source), PORTION)) {
    const some = portion.get(JSON.stringify(rows))?.text
    if (some) text.push(Buffer.from(text.length > 0 ? `,${some}` : some))
    await letOthers()
  }
  return new LongList(text)
}

async function rowsInOrder(db: Store, { table, as, from, where }: Source): Promise<number[]> {
  const end = db.prepare<{ row: number | null }>(`SELECT MAX(rowid) AS row FROM ${table}`).get()?.row ?? 0
  const portion = db.prepare<{ row: number; category: number; place: number }>(
    `SELECT ${as}.rowid AS row, COALESCE(c.sort_order, 9999) AS category, p.sort_order AS place FROM ${from}
     WHERE ${as}.rowid > ? AND ${as}.rowid <= ? AND ${where} ORDER BY ${as}.rowid`,
  )
  const rows = []
  for (let start = 0; start < end; start += PORTION) {
    rows.push(...portion.all(start, start + PORTION))
    await letOthers()
  }
  return rows.sort((a, b) => a.category - b.category || a.place - b.place).map(({ row }) => row)
}

/** The database writes the rows as JSON itself: as objects they would take four times as long. */
function textQuery(db: Store, { table, as, from, more, where }: Source): string {
  const columns = db.prepare<{ name: string }>('SELECT name FROM pragma_table_info(?)').all(table)
  const fields = [
    ...columns.map(({ name }) => `'${name}', ${as}.${name}`),
    ...Object.entries(more).map(([name, value]) => `'${name}', ${value}`),
  ]
  return `SELECT group_concat(json_object(${fields}) ORDER BY wanted.key) AS text
    FROM json_each(?) wanted CROSS JOIN ${from}
    WHERE ${as}.rowid = wanted.value AND ${where}`
}
