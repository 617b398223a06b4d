import { randomUUID } from 'node:crypto'
import type { Db, Tx } from '@zoltpos/local-db/store'
import type { ClosureTotals } from './totals'

/** What the back office keeps of a closure. */
type ClosureArchive = XArchive | ZArchive

interface XArchive {
  type: 'x'
  business_date: string
  totals: ClosureTotals
}

export interface ZArchive {
  type: 'z'
  source: 'auto' | 'manual'
  business_date: string
  totals: ClosureTotals
  /** The counted receipts, oldest first. */
  receipt_ids: string[]
  receipt_count: number
  ids_hash: string
  training_ids: string[]
  made_at: string
  window_from: string
  window_to: string
}

export const enqueueClosure = (tx: Tx, archive: ClosureArchive) => enqueue(tx, randomUUID(), archive)

/** Under the Z's own id, so that one Z never waits twice. */
export const enqueueZ = (tx: Tx, zId: string, archive: ZArchive) => enqueue(tx, zId, archive)

function enqueue(tx: Tx, id: string, archive: ClosureArchive) {
  tx.prepare('INSERT INTO closure_outbox (id, payload) VALUES (?, ?) ON CONFLICT DO NOTHING').run(
    id,
    JSON.stringify(archive),
  )
}

/** What waits, first what was refused least. None is ever dropped unsent. */
export const waitingClosures = (db: Db) =>
  db
    .prepare<{ id: string; payload: string }>(
      'SELECT id, payload FROM closure_outbox ORDER BY attempts, created_at, rowid',
    )
    .all()

export const dropClosure = (tx: Tx, id: string) =>
  void tx.prepare('DELETE FROM closure_outbox WHERE id = ?').run(id)

export const noteClosureFailure = (tx: Tx, id: string, reason: string) =>
  void tx
    .prepare('UPDATE closure_outbox SET attempts = attempts + 1, last_error = ? WHERE id = ?')
    .run(reason.slice(0, 200), id)
