import { readSetting } from '@zoltpos/local-db/settings'
import type { Db, Tx } from '@zoltpos/local-db/store'
import { storedList } from '@zoltpos/local-db/stored-json'
import { type Fields, recordsOf, textOf } from '@zoltpos/pos-core/fields'
import { perTill } from '@zoltpos/runtime/memory'
import type { CloudAnswer } from '@zoltpos/till/cloud'
import type { Till } from '@zoltpos/till/till'
import { deliver } from './delivery'
import { isPermanentRejection } from './refusals'
import { pullRequest, sinceWithOverlap } from './shop-link'

// The back office takes a row as a whole. Of one that it has too, only what was changed here is the till's to say: the
// rest goes up as it is there by then. The owner may have changed it since the last pull.

type Table = 'categories' | 'products' | 'customers'

/** Whether a row has a change that the back office hasn't taken yet. */
const WAITS: Record<Table, string> = {
  categories: "SELECT 1 FROM catalog_outbox WHERE entity_key = 'category:' || ?",
  products: "SELECT 1 FROM catalog_outbox WHERE entity_key = 'product:' || ?",
  customers: 'SELECT 1 FROM customers WHERE id = ? AND pending_push = 1',
}

interface Edit {
  /** The last pull before the first change that waits. */
  since: string
  fields: string
}

/** What waits without one was made here, or changed by a release that noted none: all of it is the till's. */
const editOf = (db: Db, table: Table, id: string) =>
  db.prepare(WAITS[table]).get(id) &&
  db.prepare<Edit>('SELECT since, fields FROM own_edits WHERE name = ?').get(`${table} ${id}`)

/** Belongs into the transaction that changes the row, before anything else there. */
export function noteEdit(tx: Tx, table: Table, id: string, change: object) {
  const name = `${table} ${id}`
  const before = editOf(tx, table, id)
  const since = tx.prepare(WAITS[table]).get(id) ? before?.since : readSetting(tx, 'cloud.last_sync_at')
  if (!since) return void tx.prepare('DELETE FROM own_edits WHERE name = ?').run(name)
  const fields = new Set([...storedList<string>(before?.fields), ...Object.keys(change)])
  tx.prepare('INSERT OR REPLACE INTO own_edits (name, since, fields) VALUES (?, ?, ?)').run(
    name,
    since,
    JSON.stringify([...fields]),
  )
}

/** `there` without what was changed here. */
export function besideEdits(db: Db, table: Table, id: string, there: Fields): Fields {
  const edited = storedList<string>(editOf(db, table, id)?.fields)
  return Object.fromEntries(
    Object.entries(there).filter(([field, value]) => value !== undefined && !edited.includes(field)),
  )
}

type Refusal = Extract<CloudAnswer, { ok: false }>

/** A row that is about to go up, as the back office sends it; `item` undefined when nobody has changed it there. */
export async function rowThere(
  till: Pick<Till, 'db' | 'cloud' | 'clock'>,
  table: Table,
  id: string,
): Promise<{ ok: true; item?: Fields } | Refusal> {
  const edit = editOf(till.db, table, id)
  if (!edit) return { ok: true }
  const answer = await changedSince(till, sinceWithOverlap(edit.since))
  // One that can't be asked takes rows as they are.
  if (!answer.ok) return isPermanentRejection(answer) ? { ok: true } : answer
  return { ok: true, item: recordsOf(answer.json[table])?.find((item) => textOf(item.id) === id) }
}

const questions = perTill(() => new Map<string | null, Promise<CloudAnswer>>())

/** Many articles that are moved at once ask together. */
function changedSince(till: Pick<Till, 'db' | 'cloud'>, since: string | null): Promise<CloudAnswer> {
  const open = questions(till)
  const answer =
    open.get(since) ??
    deliver(till, { method: 'GET', ...pullRequest(since) }).finally(() => open.delete(since))
  open.set(since, answer)
  return answer
}
