import { randomUUID } from 'node:crypto'
import { insertRow } from '@zoltpos/local-db/insert'
import { readSetting, writeSetting } from '@zoltpos/local-db/settings'
import type { Db, Tx } from '@zoltpos/local-db/store'
import { storedList, storedRecord } from '@zoltpos/local-db/stored-json'
import { type Fields, fieldsOf, isRecord, numberOr } from '@zoltpos/pos-core/fields'
import type { WeightUnit } from '@zoltpos/pos-core/ordered-as'

// What fiscal modules were told of a table's order travels with it: the next till to sign knows what the others have.

/** Equal lines of a table's order, as the module knows them. */
export interface SignedLine {
  line_key: string
  product_id: string | null
  name: string
  department_id: string | null
  department_name: string | null
  unit_price: number
  vat_rate: number
  qty: number
  unit_discount: number
  /** Of a discount in percent. */
  discount_pct: number | null
  order_unit_discount: number
  order_discount_pct: number | null
}

/** Of each till, by its journal's name: what it had signed, negative where it took back what another one had. */
export type SignedShares = Record<string, { revision: number; lines: SignedLine[] }>

/** Begins the `product_id` of a menu. */
export const MENU = 'combo:'

/** The event that the module was sent last, as long as nobody knows whether it was signed. */
export const PENDING_EVENT = 'fdm.pending'

const JOURNAL = 'fdm.journal_uid'
const journalName = (db: Db) => readSetting(db, JOURNAL)

/** Two steaks cost the same by weight and are two dishes. Behind their names stands the unit of what was weighed. */
export const namedKey = (key: string, name: string, unit: WeightUnit | null) => `${key}|${name}|${unit ?? ''}`

/** What one unit of the line's quantity weighs; null where the module was told of pieces. */
export const signedUnit = ({ line_key }: SignedLine) =>
  (/\|(kg|hg|g)$/.exec(line_key)?.[1] ?? null) as WeightUnit | null

/** Until 1.3: 1.2 told of all that cost the same under the first one's name, as pieces. Its keys end with a number. */
const withName = (line: SignedLine): SignedLine =>
  /\d$/.test(line.line_key) ? { ...line, line_key: namedKey(line.line_key, line.name, null) } : line

const LEAST = 1e-9
const round3 = (qty: number) => Math.round(qty * 1000) / 1000 + 0

/** Puts the lines of one list under another's. */
export function joinSigned(into: readonly SignedLine[], from: readonly SignedLine[]): SignedLine[] {
  const byKey = new Map<string, SignedLine>()
  for (const line of [...into, ...from].map(withName)) {
    const before = byKey.get(line.line_key)
    if (before) before.qty = round3(before.qty + line.qty)
    else byKey.set(line.line_key, { ...line })
  }
  return [...byKey.values()].filter(({ qty }) => Math.abs(qty) >= LEAST)
}

export const ownSigned = (db: Db, orderId: string): SignedLine[] =>
  db
    .prepare<SignedLine>(
      `SELECT line_key, product_id, name, department_id, department_name, unit_price, vat_rate, qty, unit_discount,
         discount_pct, order_unit_discount, order_discount_pct
       FROM fdm_order_lines WHERE order_id = ? ORDER BY rowid`,
    )
    .all(orderId)

const othersSigned = (db: Db, orderId: string) =>
  db
    .prepare<{ till: string; revision: number; lines: string }>(
      'SELECT till, revision, lines FROM fdm_peer_lines WHERE order_id = ?',
    )
    .all(orderId)

const sumOfOthers = (db: Db, orderId: string) =>
  othersSigned(db, orderId).reduce<SignedLine[]>(
    (sum, { lines }) => joinSigned(sum, storedList<SignedLine>(lines)),
    [],
  )

/** What the modules know of an order, whichever till told them. */
export const allSigned = (db: Db, orderId: string): SignedLine[] =>
  joinSigned(ownSigned(db, orderId), sumOfOthers(db, orderId))

/** This till's share, when the modules know `lines` after its next event. */
export const ownShareOf = (db: Db, orderId: string, lines: readonly SignedLine[]): SignedLine[] =>
  joinSigned(
    lines,
    sumOfOthers(db, orderId).map((line) => ({ ...line, qty: -line.qty })),
  )

const REVISION = 'fdm.signed_revision'

/** Before it was counted, every change came with an event. Null: this till has had nothing signed. */
const signedRevision = (db: Db): number | null =>
  numberOr(
    readSetting(db, REVISION),
    db.prepare<{ last: number | null }>('SELECT MAX(rowid) AS last FROM fdm_events').get()!.last,
  )

/** For whoever changes what this till tells of its share: of two words the others believe the later one. */
export function noteShareChanged(tx: Tx) {
  if (!journalName(tx)) writeSetting(tx, JOURNAL, randomUUID())
  writeSetting(tx, REVISION, (signedRevision(tx) ?? 0) + 1)
}

export function writeOwnSigned(tx: Tx, orderId: string, lines: readonly SignedLine[]) {
  noteShareChanged(tx)
  tx.prepare('DELETE FROM fdm_order_lines WHERE order_id = ?').run(orderId)
  for (const line of lines) {
    if (Math.abs(line.qty) >= LEAST) insertRow(tx, 'fdm_order_lines', { order_id: orderId, ...line })
  }
  // The module may have answered after the order had ended.
  const kept = tx
    .prepare<{ order_id: string }>(
      `SELECT k.order_id FROM kept_orders k JOIN orders o ON o.id = k.ended_id
       WHERE o.id = ? AND o.status IN ('closed', 'cancelled')`,
    )
    .get(orderId)
  if (kept) carrySigned(tx, orderId, kept.order_id)
}

/**
 * Dishes that went on another bill without an event: the module knows them, and would be told once more. Only this till's
 * own: another one that has the same bill carries its share.
 */
export function carrySigned(tx: Tx, from: string, into: string) {
  const [signed, known] = [allSigned(tx, from), allSigned(tx, into)]
  const moved: SignedLine[] = []
  for (const line of ownSigned(tx, from)) {
    const signedIn = (lines: readonly SignedLine[]) =>
      lines.reduce((sum, other) => sum + (isSameArticle(line, other) ? other.qty : 0), 0)
    const left = signedIn(signed) - signedIn(moved) - orderedQty(tx, from, line)
    const missing = orderedQty(tx, into, line) - signedIn(known) - signedIn(moved)
    const qty = round3(Math.min(line.qty, left, missing))
    if (qty > 0) moved.push({ ...line, qty })
  }
  if (!moved.length) return
  writeOwnSigned(tx, into, joinSigned(ownSigned(tx, into), moved))
  const gone = moved.map((line) => ({ ...line, qty: -line.qty }))
  writeOwnSigned(tx, from, joinSigned(ownSigned(tx, from), gone))
}

const articleOf = ({ product_id, name }: SignedLine) => product_id ?? name

/** At whatever discount. */
const isSameArticle = (a: SignedLine, b: SignedLine) =>
  articleOf(a) === articleOf(b) &&
  a.name === b.name &&
  a.unit_price === b.unit_price &&
  a.vat_rate === b.vat_rate

const orderedQty = (db: Db, orderId: string, line: SignedLine): number =>
  db
    .prepare<{ qty: number }>(
      `SELECT COALESCE(SUM(qty), 0) AS qty FROM order_items
       WHERE order_id = ? AND COALESCE(product_id, ? || combo_id, ordered_as ->> '$.id', product_name) = ?
         AND product_name = ? AND unit_price = ? AND vat_rate = ?`,
    )
    .get(orderId, MENU, articleOf(line), line.name, line.unit_price, line.vat_rate)!.qty

/** The module has the whole sale now; before, it would have been told of the order's lines once more. */
export function forgetSigned(tx: Tx, orderId: string) {
  const own = tx.prepare('DELETE FROM fdm_order_lines WHERE order_id = ?').run(orderId)
  if (own.changes) noteShareChanged(tx)
  tx.prepare('DELETE FROM fdm_peer_lines WHERE order_id = ?').run(orderId)
}

/** An event whose answer got lost is sent again until the module has it: another till must not sign the same dishes. */
function signedSoon(db: Db, orderId: string): SignedLine[] | null {
  const { opts } = storedRecord(readSetting(db, PENDING_EVENT)) ?? {}
  const lines = fieldsOf(fieldsOf(opts).snapshots)[orderId]
  return Array.isArray(lines) ? lines : null
}

/** Whether the modules know of dishes on it, or may. */
export const isSigned = (db: Db, orderId: string): boolean =>
  allSigned(db, orderId).length > 0 || Boolean(signedSoon(db, orderId)?.length)

/** For another till that takes the order over; null where nothing is signed. */
export function signedShares(db: Db, orderId: string): SignedShares | null {
  const own = journalName(db)
  const shares = Object.fromEntries(
    othersSigned(db, orderId).map(({ till, revision, lines }) => [
      till,
      { revision, lines: storedList(lines) },
    ]),
  ) as SignedShares
  const revision = own ? signedRevision(db) : null
  if (own && revision !== null) {
    shares[own] = { revision, lines: signedSoon(db, orderId) ?? ownSigned(db, orderId) }
  }
  return Object.keys(shares).length > 0 ? shares : null
}

/** Of each other till the latest word counts. */
export function learnSigned(tx: Tx, orderId: string, told: unknown) {
  const own = journalName(tx)
  const known = new Map(othersSigned(tx, orderId).map(({ till, revision }) => [till, revision]))
  for (const [till, share] of Object.entries(fieldsOf(told))) {
    const { revision, lines } = fieldsOf(share)
    if (till === own || typeof revision !== 'number' || !Array.isArray(lines)) continue
    if (revision <= (known.get(till) ?? -1) || !lines.every(isSignedLine)) continue
    tx.prepare(
      'INSERT OR REPLACE INTO fdm_peer_lines (order_id, till, revision, lines) VALUES (?, ?, ?, ?)',
    ).run(orderId, till, revision, JSON.stringify(lines))
  }
}

const isSignedLine = (line: unknown): line is Fields =>
  isRecord(line) &&
  typeof line.line_key === 'string' &&
  typeof line.name === 'string' &&
  [line.qty, line.unit_price, line.vat_rate, line.unit_discount, line.order_unit_discount].every(
    Number.isFinite,
  )
