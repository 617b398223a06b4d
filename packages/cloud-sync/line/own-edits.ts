import { readSetting } from '@zoltpos/local-db/settings'
import type { Db, Tx } from '@zoltpos/local-db/store'
import { storedList } from '@zoltpos/local-db/stored-json'
import { type Fields, recordsOf, textOf } from '@zoltpos/pos-core/fields'
import { perTill } from '@zoltpos/runtime/memory'
import type { CloudAnswer } from '@zoltpos/till/cloud'
import type { Till } from '@zoltpos/till/till'
import { deliver } from './delivery'
import { isAbout, isPermanentRejection } from './refusals'
import { pullRequest, sinceWithOverlap } from './shop-link'

// The back office takes a row as a whole. Of one that it has too, only what was changed here is the till's to say: the
// rest goes up as it is there by then. The owner may have changed it since the last pull.

type Table = 'categories' | 'products' | 'customers'

/** Finds the change of an item by its key, of whichever kind: one that was deleted may be restored. */
const inOutbox = (kind: 'category' | 'product') =>
  `SELECT 1 FROM (SELECT ? AS id) JOIN catalog_outbox ON entity_key IN ('${kind}:' || id, '${kind}_delete:' || id)`

/** Whether a row has a change that the back office hasn't taken yet. */
const WAITS: Record<Table, string> = {
  categories: inOutbox('category'),
  products: inOutbox('product'),
  customers: 'SELECT 1 FROM customers WHERE id = ? AND pending_push = 1',
}

interface Edit {
  /** The last pull before the first change that waits. */
  since: string
  fields: string
}

const nameOf = (table: Table, id: string) => `${table} ${id}`

/** What waits without one was changed by a release that noted none, or before the first pull: all of it is the till's. */
const editOf = (db: Db, table: Table, id: string) =>
  db.prepare(WAITS[table]).get(id) &&
  db.prepare<Edit>('SELECT since, fields FROM own_edits WHERE name = ?').get(nameOf(table, id))

const keepEdit = (tx: Tx, table: Table, id: string, since: string, fields: string[]) =>
  tx
    .prepare('INSERT OR REPLACE INTO own_edits (name, since, fields) VALUES (?, ?, ?)')
    .run(nameOf(table, id), since, JSON.stringify(fields))

/**
 * Belongs into the transaction that changes the row, before anything else there. Without a `change` the row is made here:
 * the back office may have taken it though its answer was lost, and others may have changed it since.
 */
export function noteEdit(tx: Tx, table: Table, id: string, change: object = {}) {
  const before = editOf(tx, table, id)
  const since = tx.prepare(WAITS[table]).get(id) ? before?.since : readSetting(tx, 'cloud.last_sync_at')
  if (!since) return void tx.prepare('DELETE FROM own_edits WHERE name = ?').run(nameOf(table, id))
  const fields = new Set([...storedList<string>(before?.fields), ...Object.keys(change)])
  keepEdit(tx, table, id, since, [...fields])
}

/** The back office has taken a row that was changed again meanwhile: only the newer change is still the till's to say. */
export function noteTaken(tx: Tx, table: Table, id: string, sent: Fields, now: Fields) {
  const since = editOf(tx, table, id)?.since ?? readSetting(tx, 'cloud.last_sync_at')
  const later = Object.keys(now).filter((field) => now[field] !== sent[field])
  if (since) keepEdit(tx, table, id, since, later)
}

/** `there` without what was changed here. */
export function besideEdits(db: Db, table: Table, id: string, there: Fields): Fields {
  const edited = storedList<string>(editOf(db, table, id)?.fields)
  return Object.fromEntries(
    Object.entries(there).filter(([field, value]) => value !== undefined && !edited.includes(field)),
  )
}

type AskingTill = Pick<Till, 'db' | 'cloud' | 'clock'>
type Refusal = Extract<CloudAnswer, { ok: false }>

/** A row that is about to go up, as the back office sends it; `item` undefined when nobody has changed it there. */
export async function rowThere(
  till: AskingTill,
  table: Table,
  id: string,
): Promise<{ ok: true; item?: Fields } | Refusal> {
  const edit = editOf(till.db, table, id)
  if (!edit) return { ok: true }
  const answer = await changesSince(till, edit.since, nameOf(table, id))
  // One that can't be asked takes rows as they are.
  if (!answer.ok) return isPermanentRejection(answer) ? { ok: true } : answer
  // Whoever says nothing of it doesn't say that nobody has changed it.
  if (!isAbout(answer.json, table)) return { ok: false, status: 0, reason: 'no_answer' }
  return { ok: true, item: recordsOf(answer.json[table])?.find((item) => textOf(item.id) === id) }
}

/** Of thousands of rows that wait after a day without a line, each would ask for the same. */
const SERVES_MS = 1_000

interface Question {
  since: string
  answer: Promise<CloudAnswer>
  /** The rows that were changed here or have gone up since: what it says of them is old. */
  outdated: Set<string>
}
const lastQuestion = perTill(() => ({ question: null as Question | null }))

/** For a row that is changed here, and one that was sent, whatever the answer was: it may be there. */
export const noteOutdated = (till: AskingTill, table: Table, id: string) =>
  void lastQuestion(till).question?.outdated.add(nameOf(table, id))

async function changesSince(till: AskingTill, since: string, row: string): Promise<CloudAnswer> {
  const last = lastQuestion(till)
  const { question } = last
  if (!question) return ask(till, since)
  if (question.since <= since && !question.outdated.has(row)) return question.answer
  // Whoever comes while that is on its way asks together with the others.
  await question.answer.catch(() => {})
  return question === last.question ? ask(till, since) : changesSince(till, since, row)
}

function ask(till: AskingTill, since: string): Promise<CloudAnswer> {
  const answer = deliver(till, { method: 'GET', ...pullRequest(sinceWithOverlap(since)) })
  const question = { since, answer, outdated: new Set<string>() }
  const last = lastQuestion(till)
  const forget = () => {
    if (last.question === question) last.question = null
  }
  answer.then(({ ok }) => (ok ? till.clock.after(SERVES_MS, forget) : forget()), forget)
  last.question = question
  return answer
}
