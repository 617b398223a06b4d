import type { Db, Store, Tx } from '@zoltpos/local-db/store'
import { perTill } from '@zoltpos/runtime/memory'

// An answer is as old as its question. Whoever asks the back office for what the till changes as well writes the answer
// through here: a row that was changed, sent or erased since stays, and so does one that a newer answer has written.

const withId = (...tables: string[]) =>
  Object.fromEntries(tables.map((table) => [table, `'${table} ' || row.id`]))

/** The tables that answers write, with the name of what a row is about. What waits to be sent is about it too. */
const NAMES: Record<string, string> = {
  ...withId(
    'categories',
    'products',
    'product_variants',
    'promotions',
    'additions',
    'combos',
    'rooms',
    'tables',
  ),
  ...withId('customers', 'staff', 'time_clock', 'employee_shifts', 'cloud_notifications'),
  catalog_outbox: "IIF(row.kind LIKE 'category%', 'categories ', 'products ') || row.entity_id",
  loyalty_outbox: "'customers ' || row.customer_id",
  receipts: "COALESCE('customers ' || row.loyalty_customer_id, 'receipts')",
  inventory: "'inventory ' || row.product_id",
  combo_items: "'combos ' || row.combo_id",
  settings: "'settings ' || row.key",
  feature_flags: "'feature_flags ' || row.key",
  // Replaced as a whole.
  service_pricing_rules: "'service prices'",
  product_service_prices: "'service prices'",
}

/** How an answer fared: a row was left out that a newer answer has written, or one that the till has changed. */
const OUTDATED = 1
const HELD_BACK = 2

/** Of an article a pull and a master each tell what the other one doesn't: there the older one has to come again too. */
const whyOlder = (table: string) => (table === 'products' ? HELD_BACK : OUTDATED)

/** The database itself keeps an answer from such rows, whatever statement writes them. */
const ruleFor = (table: string, event: 'INSERT' | 'UPDATE' | 'DELETE', name: string) => `
  CREATE TEMP TRIGGER ${table}_${event} BEFORE ${event} ON main.${table}
  WHEN EXISTS (SELECT 1 FROM changed_since) OR EXISTS (SELECT 1 FROM questions WHERE writing = 0) BEGIN
    UPDATE questions SET fared = MAX(fared, why) FROM changed_since
      WHERE writing = 1 AND question = (SELECT id FROM questions WHERE writing = 1) AND name = ${name};
    SELECT RAISE(IGNORE) FROM changed_since
      WHERE question = (SELECT id FROM questions WHERE writing = 1) AND name = ${name};
    INSERT INTO changed_since (question, name, why)
      SELECT id, ${name}, IIF(EXISTS (SELECT 1 FROM questions WHERE writing = 1), ${whyOlder(table)}, ${HELD_BACK})
      FROM questions WHERE id < COALESCE((SELECT id FROM questions WHERE writing = 1), 9e18)
      ON CONFLICT DO UPDATE SET why = MAX(why, excluded.why);
  END`

/** Has to stand before the first answer is written; whoever asks sees to it. */
export const watch = perTill(({ db }: { db: Store }) => {
  db.write((tx) => {
    for (const [table, name] of Object.entries(NAMES)) {
      for (const event of ['INSERT', 'UPDATE', 'DELETE'] as const) {
        const row = event === 'INSERT' ? 'NEW.' : 'OLD.'
        tx.prepare(ruleFor(table, event, name.replaceAll('row.', row))).run()
      }
    }
    // What a former run asked is answered to nobody, but for a pull that is still to be written.
    tx.prepare(
      'DELETE FROM questions WHERE id NOT IN (SELECT question FROM pull_parts WHERE question > 0)',
    ).run()
  })
  return { heldBack: 0 }
})

/** Nothing is lost with them: a question that nobody remembers is asked again. */
const UNHURRIED = { waitForDisk: false }

/** Names a question while it is open. */
export type Question = number

type Asker = { db: Store }

export function openQuestion(till: Asker): Question {
  watch(till)
  return Number(
    till.db.write((tx) => tx.prepare('INSERT INTO questions DEFAULT VALUES').run(), UNHURRIED)
      .lastInsertRowid,
  )
}

export function endQuestion(till: Asker, question: Question) {
  if (fareOf(till.db, question) === HELD_BACK) watch(till).heldBack++
  till.db.write((tx) => tx.prepare('DELETE FROM questions WHERE id = ?').run(question), UNHURRIED)
}

/** From before the back office is asked until its answer is written. */
export async function asking<T>(till: Asker, work: (question: Question) => Promise<T>): Promise<T> {
  const question = openQuestion(till)
  try {
    return await work(question)
  } finally {
    endQuestion(till, question)
  }
}

/**
 * Null when nothing was written: the till was emptied or has got another token since. `whole`: where a part of the answer
 * would make no sense, all of it is left out.
 */
export function writeAnswer<T>(
  till: Asker,
  question: Question,
  work: (tx: Tx) => T,
  { whole = false } = {},
): T | null {
  return till.db.write((tx) => {
    const begun = tx.prepare('UPDATE questions SET writing = 1 WHERE id = ?').run(question)
    if (begun.changes === 0) return null
    let fared = 0
    const written = tx.attempt(() => {
      const value = work(watched(tx))
      fared = fareOf(tx, question) ?? 0
      if (whole && fared > 0) throw new Error('left out')
      return value
    })
    if (!written.ok && fared === 0) throw written.error
    tx.prepare('UPDATE questions SET writing = 0, fared = MAX(fared, ?) WHERE id = ?').run(fared, question)
    return written.ok ? written.value : null
  })
}

const fareOf = (db: Db, question: Question) =>
  db.prepare<{ fared: number }>('SELECT fared FROM questions WHERE id = ?').get(question)?.fared

/** An answer that wrote what nobody watches could undo anything: its first test fails. */
const watched = (tx: Tx): Tx => ({
  ...tx,
  prepare(sql) {
    const table = /^\s*(?:INSERT(?: OR \w+)? INTO|UPDATE|DELETE FROM) "?(\w+)/.exec(sql)?.[1]
    if (table && !(table in NAMES)) throw new Error(`an answer writes ${table}, which nobody watches`)
    return tx.prepare(sql)
  },
})

/** False while the back office has to send a row again. */
export const tookAll = (db: Db, question: Question): boolean =>
  (fareOf(db, question) ?? HELD_BACK) < HELD_BACK

/** How many answers left something out since the till started: the next pull brings it again. */
export const heldBack = (till: Asker): number => watch(till).heldBack

/**
 * The till follows another back office, or another company: what was asked before is answered to nobody, and the next pull
 * is a full one.
 */
export const beginAnew = ({ db }: Asker) =>
  db.write((tx) => {
    tx.prepare('DELETE FROM questions').run()
    tx.prepare(
      "DELETE FROM settings WHERE key IN ('cloud.cluster_route', 'cloud.last_sync_at', 'cloud.master_rev')",
    ).run()
  })
