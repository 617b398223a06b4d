/*
 * Reads and writes text values in the integrity_kv table, one row per key; an absent row and a
 * stored NULL both read as null.
 */
import type { Db, Tx } from '@zoltpos/local-db/store'

type Key = 'had_trusted' | 'pinned_key' | 'log_sent_id' | 'log_left' | 'accepted_edits'

export const integrityValue = (db: Db, key: Key): string | null =>
  db.prepare<{ v: string | null }>('SELECT v FROM integrity_kv WHERE k = ?').get(key)?.v ?? null

export function setIntegrityValue(tx: Tx, key: Key, value: string) {
  tx.prepare('INSERT INTO integrity_kv (k, v) VALUES (?, ?) ON CONFLICT(k) DO UPDATE SET v = excluded.v').run(
    key,
    value,
  )
}
