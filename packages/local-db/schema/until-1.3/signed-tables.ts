/*
 * Moves what signed_sales and signed_changes still hold into errands and drops each table once it
 * is emptied, so a later start finds nothing to move. Two readers bring the rows of either table
 * into one common shape, and carryOver stores each as an errand, closes it if its outcome was
 * already written, or ties it to the request that the setting fdm.pending still holds. After that,
 * movements without a record that were meant for an order's guest are dissolved into that setting
 * and the list fdm.open_sales.
 */
import { readStamp } from '@zoltpos/pos-core/time'
import { closeUnattended, noteTrail } from '../../errands'
import { readSetting, writeSetting } from '../../settings'
import type { Tx } from '../../store'
import { storedJson, storedList, storedRecord } from '../../stored-json'

// Until 1.3: two tables of their own kept what a fiscal device was signing. A till may have died, and been updated,
// with rows in them.

interface Kept {
  kind: string
  subject: string
  asked: unknown
  /** Null while nobody knows whether the device signed. */
  signed: object | null
  /**
   * JSON text of what was recorded, or null if it never came to that. With a text here, carryOver
   * closes the errand at once.
   */
  written: string | null
  at: number
  /** Which event of the Belgian module it may be. */
  isPending(op: unknown, opts: Record<string, unknown>): boolean
}

export function carryOverSigned(tx: Tx) {
  for (const [table, read] of [
    ['signed_sales', signedSales],
    ['signed_changes', signedChanges],
  ] as const) {
    // A till that never had the table, or has already carried it over, has nothing to do here.
    if (!tx.prepare("SELECT 1 FROM sqlite_master WHERE type = 'table' AND name = ?").get(table)) continue
    for (const kept of read(tx)) carryOver(tx, kept)
    // Dropped only after its last row is stored as an errand. Were the table to stay, the next
    // start would insert the same rows again.
    tx.prepare(`DROP TABLE ${table}`).run()
  }
  // Comes after both tables, so that movements which carryOver has just inserted are looked at
  // too. It runs even where neither table exists.
  leaveGiveBacks(tx)
}

/** Money for a guest was booked although nobody was left to hand it over. His order owes it, and the module takes it back. */
function leaveGiveBacks(tx: Tx) {
  const left = tx
    .prepare<{ id: number; order_id: string; event_id: string | null }>(
      `SELECT id, asked ->> '$.surplus.orderId' AS order_id, answer ->> '$.fdm.eventId' AS event_id FROM errands
       WHERE kind = 'movement' AND record IS NULL AND order_id IS NOT NULL`,
    )
    .all()
  for (const { id, order_id: orderId, event_id } of left) {
    // Read afresh for each errand, as an earlier round may have written it.
    const pending = storedRecord(readSetting(tx, 'fdm.pending'))
    const opts = pending?.opts as Record<string, unknown> | undefined
    // The request still under way gets the order's id, so that it can be matched to the order once
    // its errand is deleted below.
    if (opts?.errand === id) writeSetting(tx, 'fdm.pending', { ...pending, opts: { ...opts, orderId } })
    // Null as long as the errand has no answer, or one without an event of the module; then there
    // is nothing to add to the open sales.
    if (event_id) {
      writeSetting(tx, 'fdm.open_sales', [...storedList(readSetting(tx, 'fdm.open_sales')), event_id])
    }
    tx.prepare('DELETE FROM errands WHERE id = ?').run(id)
  }
}

function carryOver(tx: Tx, { kind, subject, asked, signed, written, at, isPending }: Kept) {
  // Stays null when nobody knows whether the device signed. Otherwise the parts are laid out
  // beside ok, as in {"ok":true,"fdm":…,"rt":null} for a change.
  const answer = signed && JSON.stringify({ ok: true, ...signed })
  // The driver may type the row id as a bigint. It has to be a plain number, for it goes into JSON
  // below and leaveGiveBacks compares it with ===.
  const id = Number(
    tx
      .prepare('INSERT INTO errands (kind, subject, asked, answer, at) VALUES (?, ?, ?, ?, ?)')
      .run(kind, subject, JSON.stringify(asked), answer, at).lastInsertRowid,
  )
  if (written !== null) closeUnattended(tx, id, storedJson(written), at)
  // Only an unsigned row can still be waiting for the module, so for a signed one the pending
  // request isn't even read.
  const pending = signed ? null : storedRecord(readSetting(tx, 'fdm.pending'))
  const opts = pending?.opts as Record<string, unknown> | undefined
  // The pending request may belong to something else, or there may be none. The errand then stays
  // without a ticket number.
  if (!opts || !isPending(pending?.op, opts)) return
  noteTrail(tx, id, { ticketNo: pending?.no })
  // From here on the request names its errand, which is how leaveGiveBacks finds it again.
  writeSetting(tx, 'fdm.pending', JSON.stringify({ ...pending, opts: { ...opts, errand: id } }))
}

/**
 * Oldest first, and by rowid where times are equal, so the errands are inserted in the order in
 * which the sales were made. This table has no column for a written outcome, so none of its
 * errands is closed here; a time that can't be read becomes 0.
 */
const signedSales = (tx: Tx): Kept[] =>
  tx
    .prepare<{
      order_id: string
      sale: string
      verdict: string | null
      signed: string | null
      created_at: string
    }>('SELECT * FROM signed_sales ORDER BY created_at, rowid')
    .all()
    .map(({ order_id, sale, verdict, signed, created_at }) => ({
      kind: 'sale',
      subject: order_id,
      asked: { sale: storedJson(sale), verdict: storedJson(verdict), printed: null },
      signed: storedRecord(signed),
      written: null,
      at: readStamp(created_at) ?? 0,
      isPending: (op, { orderId }) => op === 'SALE' && orderId === order_id,
    }))

/**
 * From the kind that the old table noted to the kind of errand and the module's operation. Only a
 * cash movement has a fixed subject; the others keep the id of their row.
 */
const CHANGES: Record<string, { kind: string; op: string; subject?: string }> = {
  refund: { kind: 'refund', op: 'SALE' },
  'payment correction': { kind: 'correction', op: 'PAYMENT_CORRECTION' },
  'cash movement': { kind: 'movement', op: 'MONEY_IN_OUT', subject: 'drawer' },
}

const signedChanges = (tx: Tx): Kept[] =>
  tx
    .prepare<{
      kind: string
      id: string
      asked: string
      signed: string | null
      written: string | null
      at: number
    }>('SELECT * FROM signed_changes ORDER BY at, rowid')
    .all()
    .map(({ kind, id, asked, signed, written, at }) => {
      // A kind that isn't listed keeps its own name, so its row is carried over rather than lost
      // when the table is dropped.
      const change = CHANGES[kind] ?? { kind, op: '' }
      return {
        kind: change.kind,
        subject: change.subject ?? id,
        asked: storedJson(asked),
        // "null": no module is in use, and the printer answered.
        signed: signed === null ? null : { fdm: storedJson(signed), rt: null },
        written,
        at,
        // A refund goes to the module as SALE, just like a sale. What tells them apart is the
        // order id: a pending SALE with one belongs to a row of signed_sales, one without it to a
        // refund.
        isPending: (op, { orderId }) => op === change.op && !orderId,
      }
    })
