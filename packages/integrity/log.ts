/*
 * Keeps a log in which each row carries the hash of the row before it. integrityLog opens a write
 * of its own and swallows errors; appendToLog works inside a transaction that the caller already
 * has. verifyIntegrityLog walks the rows by id and computes each hash again with the function that
 * wrote it.
 */
import { randomUUID } from 'node:crypto'
import { insertRow } from '@zoltpos/local-db/insert'
import type { Db, Tx } from '@zoltpos/local-db/store'
import { isoStamp } from '@zoltpos/pos-core/time'
import type { Till } from '@zoltpos/till/till'
import { sha256, ZERO_HASH } from './document'

export type IntegrityKind =
  | 'chain_started'
  | 'chain_write_failed'
  | 'sale_hors_tarif'
  | 'sale_blocked'
  | 'price_override'
  | 'override_refused'
  | 'gate_error'
  | 'catalog_signature_invalid'
  | 'catalog_key_unknown'
  | 'catalog_unsigned_refused'
  | 'key_pinned'
  | 'pin_rehashed'

interface IntegrityEntry {
  receipt_id?: string | null
  order_id?: string | null
  staff_id?: string | null
  details?: Record<string, unknown>
}

export interface LogRow {
  id: number
  uid: string
  at: string
  kind: IntegrityKind
  receipt_id: string | null
  order_id: string | null
  staff_id: string | null
  details: string | null
  prev_hash: string
  hash: string
}

/** Never fails: what it records has happened, whether or not the trace could be kept. */
export function integrityLog(
  { db, clock, log }: Pick<Till, 'db' | 'clock' | 'log'>,
  kind: IntegrityKind,
  entry: IntegrityEntry = {},
) {
  try {
    db.write((tx) => appendToLog(tx, clock.now(), kind, entry))
  } catch (error) {
    log.error('[integrity] log:', error)
  }
}

/**
 * Errors reach the caller, and the entry disappears if the caller's transaction is rolled back.
 */
export function appendToLog(tx: Tx, now: number, kind: IntegrityKind, entry: IntegrityEntry = {}) {
  // Read in the transaction that inserts, so no other row can come between the two.
  const last = tx.prepare<{ hash: string }>('SELECT hash FROM integrity_log ORDER BY id DESC LIMIT 1').get()
  const row = {
    uid: randomUUID(),
    at: isoStamp(now),
    kind,
    receipt_id: entry.receipt_id ?? null,
    order_id: entry.order_id ?? null,
    staff_id: entry.staff_id ?? null,
    details: JSON.stringify(entry.details ?? {}),
    prev_hash: last?.hash ?? ZERO_HASH,
  }
  insertRow(tx, 'integrity_log', { ...row, hash: hashOf(row) })
}

/**
 * Order and separator are fixed: changing either makes existing rows fail the check. The id isn't
 * part of the hash.
 */
const hashOf = (row: Omit<LogRow, 'id' | 'hash'>) =>
  sha256(
    [
      row.prev_hash,
      row.uid,
      row.at,
      row.kind,
      row.receipt_id ?? '',
      row.order_id ?? '',
      row.staff_id ?? '',
      row.details ?? '',
    ].join('\n'),
  )

type LogCheck = { ok: true; rows: number } | { ok: false; rows: number; broken_at: number }

/** Finds the first row that was changed, removed or slipped in. */
export function verifyIntegrityLog(db: Db): LogCheck {
  let previous = ZERO_HASH
  let rows = 0
  for (const row of db.prepare<LogRow>('SELECT * FROM integrity_log ORDER BY id').iterate()) {
    rows++
    // With row 2 of three deleted, row 3 still names the hash of row 2 where that of row 1 is
    // expected: broken_at is 3, and rows is 2 because the broken row counts.
    if (row.prev_hash !== previous || row.hash !== hashOf(row)) return { ok: false, rows, broken_at: row.id }
    previous = row.hash
  }
  return { ok: true, rows }
}
