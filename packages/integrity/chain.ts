/*
 * Keeps a hash chain over receipts, in which each document holds the hash of the one before.
 * appendReceiptToChain builds the document, hashes it, moves the single state row on and stores
 * the link, starting a chain if there is none. integrityUploadBlock later reads that stored link
 * back and shapes it for upload. Both the state row and the link must be written in the same
 * transaction, or the next receipt would follow a link that isn't there.
 */
import { randomUUID } from 'node:crypto'
import { insertRow } from '@zoltpos/local-db/insert'
import type { Db, Tx } from '@zoltpos/local-db/store'
import { storedList, storedRecord } from '@zoltpos/local-db/stored-json'
import type { SaleIssue } from '@zoltpos/pos-core/sale'
import { localStamp, readStamp } from '@zoltpos/pos-core/time'
import { receiptById } from '@zoltpos/receipt/receipt-row'
import {
  type ChainedLine,
  canonicalDoc,
  docLineOf,
  fiscalRef,
  type IntegrityDocument,
  sha256,
  toCents,
  ZERO_HASH,
} from './document'
import type { GateVerdict } from './gate'
import { appendToLog } from './log'

interface StoredLine extends ChainedLine {
  origin_device?: string | null
  parent_item_id?: string | null
  gift_card_code?: string | null
}

/**
 * Describes the last linked receipt, so the next one takes seq + 1 and this hash as its prev.
 */
interface ChainState {
  chain_id: string
  seq: number
  last_hash: string
}

/**
 * Links a written receipt to the one before it. Run it as a step of its own: a sale whose link fails is still a
 * sale, and the next receipt links to the last one that succeeded.
 */
export function appendReceiptToChain(
  tx: Tx,
  receiptId: string,
  verdict: GateVerdict | null,
  now: number,
): { seq: number; hash: string } | null {
  const receipt = receiptById(tx, receiptId)
  // Leaves before the chain is touched: an unknown receipt neither starts a chain nor uses up a
  // number.
  if (!receipt) return null
  // A refund lists what is stored on its own receipt, a sale the lines of its order.
  const lines = receipt.refund_of
    ? storedList<StoredLine>(receipt.split_lines)
    : orderLines(tx, receipt.order_id)
  // A new chain starts at seq 0 with ZERO_HASH, so its first document has seq 1 and that hash as
  // prev; the second has seq 2 and the hash of the first.
  const { chain_id, seq, last_hash } = chainState(tx) ?? startChain(tx, now)

  const doc: IntegrityDocument = {
    v: 1,
    chain_id,
    seq: seq + 1,
    prev: last_hash,
    receipt_id: receipt.id,
    receipt_year: receipt.receipt_year ?? 0,
    receipt_number: receipt.receipt_number ?? 0,
    sold_at: localStamp(readStamp(receipt.created_at) ?? now),
    kind: receipt.refund_of ? 'refund' : 'sale',
    total_cents: toCents(receipt.total),
    lines: lines.map(docLineOf),
    payments: paymentsOf(tx, receiptId),
    fiscal: fiscalRef(receipt),
    flags: flagsOf(verdict),
  }
  // Taken before origin, parent and gift are added below, so the hash doesn't cover those keys.
  const hash = sha256(canonicalDoc(doc))
  // Pairs lines by position, so doc.lines has to keep the order and length of lines.
  const stored = {
    ...doc,
    lines: doc.lines.map((line, at) => ({
      ...line,
      origin: lines[at]!.origin_device ?? null,
      parent: lines[at]!.parent_item_id ?? null,
      gift: lines[at]!.gift_card_code ?? null,
    })),
  }
  tx.prepare('UPDATE integrity_chain_state SET seq = ?, last_hash = ? WHERE id = 1').run(doc.seq, hash)
  insertRow(tx, 'integrity_receipts', {
    receipt_id: receiptId,
    chain_id,
    seq: doc.seq,
    prev_hash: doc.prev,
    hash,
    doc: JSON.stringify(stored),
    meta: JSON.stringify(verdict ?? { refund: true }),
  })
  // Two issues with the same code are logged as one code.
  if (verdict?.override) {
    appendToLog(tx, now, 'sale_hors_tarif', {
      receipt_id: receiptId,
      order_id: receipt.order_id,
      staff_id: verdict.override.staff_id,
      details: { codes: [...new Set(verdict.issues.map((issue) => issue.code))] },
    })
  }
  return { seq: doc.seq, hash }
}

export const chainState = (db: Db) =>
  db.prepare<ChainState>('SELECT chain_id, seq, last_hash FROM integrity_chain_state WHERE id = 1').get()

/**
 * Call it only when chainState finds no row, as it inserts the one with id 1.
 */
function startChain(tx: Tx, now: number): ChainState {
  const chain_id = randomUUID()
  tx.prepare('INSERT INTO integrity_chain_state (id, chain_id, seq, last_hash) VALUES (1, ?, 0, ?)').run(
    chain_id,
    ZERO_HASH,
  )
  appendToLog(tx, now, 'chain_started', { details: { chain_id } })
  return { chain_id, seq: 0, last_hash: ZERO_HASH }
}

/**
 * The rowid settles the order of lines with the same created_at, so they enter the document in a
 * fixed order.
 */
const orderLines = (db: Db, orderId: string) =>
  db
    .prepare<StoredLine>('SELECT * FROM order_items WHERE order_id = ? ORDER BY created_at, rowid')
    .all(orderId)

const paymentsOf = (db: Db, receiptId: string) =>
  db
    .prepare<{ media: string; amount: number; is_change: number }>(
      'SELECT media, amount, is_change FROM receipt_payments WHERE receipt_id = ? ORDER BY rowid',
    )
    .all(receiptId)
    .map(({ media, amount, is_change }) => ({
      media,
      amount_cents: toCents(amount),
      is_change: is_change === 1,
    }))

/**
 * An override on an unsigned list gives ['hors_tarif', 'catalog_unsigned']; a refund, which has no
 * verdict, gives no flags.
 */
function flagsOf(verdict: GateVerdict | null): string[] {
  if (!verdict) return []
  const { state } = verdict.catalog
  return [...(verdict.override ? ['hors_tarif'] : []), ...(state === 'valid' ? [] : [`catalog_${state}`])]
}

/** What travels to the back office with the receipt; null when it has no link that can be read. */
export function integrityUploadBlock(db: Db, receiptId: string) {
  const link = db
    .prepare<{ doc: string; hash: string; meta: string | null }>(
      'SELECT doc, hash, meta FROM integrity_receipts WHERE receipt_id = ?',
    )
    .get(receiptId)
  const doc = storedRecord(link?.doc)
  if (!link || !doc) return null
  // A refund's meta holds just { refund: true }, so the fields below fall back: digest null,
  // rounding step 0, no issues. Meta that can't be read does the same.
  const meta = (storedRecord(link.meta) ?? {}) as Partial<GateVerdict>
  return {
    v: 1,
    doc,
    hash: link.hash,
    catalog_digest: meta.catalog?.digest ?? null,
    catalog_issued_at: meta.catalog?.issued_at ?? null,
    catalog_signed: meta.catalog?.signed === true,
    rounding_step: meta.rounding_step ?? 0,
    split: meta.split === true,
    order_origin: meta.order_origin ?? null,
    issues: (meta.issues ?? []).map(reported),
    ...(meta.override && { override: meta.override }),
  }
}

/**
 * Copies named fields, so anything else on an issue stays on the till.
 */
const reported = ({ code, severity, line, product_id, actual, expected }: SaleIssue) => ({
  code,
  severity,
  line,
  product_id,
  actual,
  expected,
})
