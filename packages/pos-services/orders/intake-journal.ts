import type { Db, Store } from '@zoltpos/local-db/store'
import { storedRecord } from '@zoltpos/local-db/stored-json'
import type { IntakeEntry } from '@zoltpos/pos-core/intake'

// How far each order from outside has come into this till, by the key of its source. It stands in the database: every
// window of the till goes on where another one stopped.

export const intakeEntries = (db: Db): Record<string, IntakeEntry> =>
  Object.fromEntries(
    db
      .prepare<{ key: string; entry: string }>('SELECT key, entry FROM intake_entries ORDER BY rowid')
      .all()
      .flatMap(({ key, entry }) => {
        const stored = storedRecord(entry)
        return stored ? [[key, stored as unknown as IntakeEntry]] : []
      }),
  )

export function putIntakeEntry({ db }: { db: Store }, key: string, entry: IntakeEntry): { ok: true } {
  db.write((tx) =>
    tx
      .prepare(
        `INSERT INTO intake_entries (key, entry) VALUES (?, ?)
         ON CONFLICT(key) DO UPDATE SET entry = excluded.entry`,
      )
      .run(key, JSON.stringify(entry)),
  )
  return { ok: true }
}

export function removeIntakeEntries({ db }: { db: Store }, keys: string[]): { ok: true } {
  db.write((tx) =>
    tx
      .prepare('DELETE FROM intake_entries WHERE key IN (SELECT value FROM json_each(?))')
      .run(JSON.stringify(keys)),
  )
  return { ok: true }
}
