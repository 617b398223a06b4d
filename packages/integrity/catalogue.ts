import type { Db, Store, Tx } from '@zoltpos/local-db/store'
import { storedRecord } from '@zoltpos/local-db/stored-json'
import { ageMs } from '@zoltpos/pos-core/age'
import { fieldsOf } from '@zoltpos/pos-core/fields'
import type { CatalogState } from '@zoltpos/pos-core/sale'
import { isoStamp, readStamp } from '@zoltpos/pos-core/time'
import type { Clock } from '@zoltpos/runtime/clock'
import { afterLast, inTurn, perTill } from '@zoltpos/runtime/memory'
import { letOthers } from '@zoltpos/runtime/turns'
import { within } from '@zoltpos/runtime/within'
import type { CloudAnswer } from '@zoltpos/till/cloud'
import type { Till } from '@zoltpos/till/till'
import { sha256 } from './document'
import { appendToLog } from './log'
import { acceptedEdits, forgetAccepted } from './own-prices'
import { type TrustedKeys, trustedKeys, verifyEd25519 } from './trusted-keys'
import { integrityValue, setIntegrityValue } from './values'

/** The back office's price list, signed as a whole. All prices in cents. */
export interface Catalogue {
  /** Product id → price 1, price 2, price 3, sold by scale label, active. */
  p?: Record<string, number[]>
  /** Product id → further accepted prices. */
  x?: Record<string, number[]>
  /** Variant id → product id and price. */
  vr?: Record<string, [productId: string, price: number]>
  /** Combo id → price. */
  c?: Record<string, number>
  /** Active promotions. */
  pr?: unknown[]
  issued_at?: string
}

interface SlotRow {
  slot: 'current' | 'previous'
  payload: string
  sig: string | null
  key_id: string | null
  digest: string | null
  signed: number
  fetched_at: string
  replaced_at: string | null
}

interface Checked {
  state: CatalogState
  catalog: Catalogue | null
}

export interface VerifiedCatalog extends Checked {
  digest: string | null
  issued_at: string | null
  signed: boolean
}

const GRACE_MS = 60 * 60_000
const PATIENCE_MS = 20_000
/** How long new prices wait for the list that knows them. */
const LIST_MS = 3_000
// What a power cut takes is fetched again.
const UNHURRIED = { waitForDisk: false }

const readSlot = (db: Db, slot: SlotRow['slot']) =>
  db.prepare<SlotRow>('SELECT * FROM integrity_catalog WHERE slot = ?').get(slot)

function checkStored(slot: SlotRow | undefined, keys: TrustedKeys, hadTrusted: boolean): Checked {
  const invalid = { state: 'invalid_signature', catalog: null } as const
  if (!slot) return hadTrusted ? invalid : { state: 'missing', catalog: null }
  const catalog: Catalogue | null = storedRecord(slot.payload)
  if (!catalog) return invalid
  if (!slot.signed) return hadTrusted ? invalid : { state: 'unsigned', catalog }
  const key = keys[slot.key_id ?? '']
  const valid = key && slot.sig && verifyEd25519(slot.payload, slot.sig, key)
  return valid ? { state: 'valid', catalog } : invalid
}

// Reading and checking a large catalogue costs several times the rest of a sale, so it is done once for each list.
const lastChecked = perTill(() => ({ stamp: '', text: '', result: null as VerifiedCatalog | null }))

const textOf = (row: SlotRow | undefined) => sha256(row?.payload ?? '')

/** Changes with whatever the verdict on the list depends on. */
const stampOf = (db: Db) =>
  JSON.stringify([
    db
      .prepare<Omit<SlotRow, 'payload'> & { size: number }>(
        `SELECT sig, key_id, digest, signed, fetched_at, octet_length(payload) AS size FROM integrity_catalog
         WHERE slot = 'current'`,
      )
      .get(),
    integrityValue(db, 'had_trusted'),
    trustedKeys(db),
  ])

export function loadVerifiedCatalog({ db }: { db: Store }): VerifiedCatalog {
  const memory = lastChecked({ db })
  if (memory.result && memory.stamp === stampOf(db)) return memory.result
  const row = readSlot(db, 'current')
  const hadTrusted = integrityValue(db, 'had_trusted') === '1'
  return remember({ db }, row, checkStored(row, trustedKeys(db), hadTrusted), textOf(row))
}

function remember(
  till: { db: Store },
  row: Pick<SlotRow, 'digest' | 'signed'> | undefined,
  { state, catalog }: Checked,
  text: string,
): VerifiedCatalog {
  const result = {
    state,
    catalog,
    digest: row?.digest ?? null,
    issued_at: catalog?.issued_at ?? null,
    signed: catalog ? state === 'valid' : row?.signed === 1,
  }
  Object.assign(lastChecked(till), { stamp: stampOf(till.db), text, result })
  return result
}

/** Compares the stored list with what was read, so that a change behind the till's back is found while nobody waits. */
export function recheckCatalog(till: { db: Store }) {
  const memory = lastChecked(till)
  if (memory.text !== textOf(readSlot(till.db, 'current'))) memory.result = null
  loadVerifiedCatalog(till)
}

const lastPrevious = perTill(() => ({ replacedAt: '', checked: null as Checked | null }))

/** The list that the present one has replaced, as long as it counts beside it: the till hears of new prices later. */
export function previousCatalog({ db, clock }: { db: Store; clock: Clock }): Catalogue | null {
  const replacedAt = db
    .prepare<{ at: string }>("SELECT replaced_at AS at FROM integrity_catalog WHERE slot = 'previous'")
    .get()?.at
  if (!replacedAt || ageMs(readStamp(replacedAt) ?? 0, clock.now()) >= GRACE_MS) return null
  const memory = lastPrevious({ db })
  if (memory.replacedAt !== replacedAt) {
    const checked = checkStored(readSlot(db, 'previous'), trustedKeys(db), false)
    Object.assign(memory, { replacedAt, checked })
  }
  const { state, catalog } = memory.checked!
  return state === 'valid' || (state === 'unsigned' && !loadVerifiedCatalog({ db }).signed) ? catalog : null
}

type ListTill = Pick<Till, 'db' | 'cloud' | 'clock'>
type CatalogRefresh = 'updated' | 'unchanged' | 'rejected' | 'offline'

const membersOf = (answer: CloudAnswer) => fieldsOf(answer.ok ? answer.json : null)

const lastQuestion = perTill(() => ({ asked: 0, stored: 0 }))

/** Fetches the price list. Each asks for himself: whoever pays doesn't wait for an earlier question that hangs. */
export async function refreshIntegrityCatalog(till: ListTill): Promise<CatalogRefresh> {
  const question = ++lastQuestion(till).asked
  const accepted = acceptedEdits(till.db)
  const { catalog, digest } = loadVerifiedCatalog(till)
  // A list that doesn't verify must be replaced, whatever the back office has.
  const have = catalog && digest ? `?have=${encodeURIComponent(digest)}` : ''
  const path = `/api/pos/integrity/catalog${have}`
  const answer = membersOf(await till.cloud.request({ path, timeoutMs: PATIENCE_MS, background: true }))
  if (answer.ok !== true) return 'offline'
  if (answer.unchanged === true) return unchanged(till, accepted)
  const { payload, sig, key_id } = answer
  if (typeof payload !== 'string') return 'rejected'

  const signature =
    answer.signed === true && typeof sig === 'string' && typeof key_id === 'string' ? { sig, key_id } : null
  if (signature && Object.keys(trustedKeys(till.db)).length === 0) await pinKey(till)
  const list = { payload, signature, digest: typeof answer.digest === 'string' ? answer.digest : null }
  return inTurn(till, 'price list', () => takeList(till, question, list, accepted))
}

function unchanged({ db }: ListTill, accepted: string[]) {
  if (accepted.length) db.write((tx) => forgetAccepted(tx, accepted))
  return 'unchanged' as const
}

interface SentList extends Pick<SlotRow, 'payload' | 'digest'> {
  signature: { sig: string; key_id: string } | null
}

/** A long list takes its time: others have their turn between the steps. */
async function takeList(
  till: ListTill,
  question: number,
  { payload, signature, digest }: SentList,
  accepted: string[],
): Promise<CatalogRefresh> {
  const { db, clock } = till
  await letOthers()
  const refusal = refusalOf(db, payload, signature)
  // What doesn't verify is never stored.
  if (refusal) {
    const details = signature ? { details: { key_id: signature.key_id } } : {}
    db.write((tx) => appendToLog(tx, clock.now(), refusal, details))
    return 'rejected'
  }
  await letOthers()
  const catalog: Catalogue | null = storedRecord(payload)
  // Without a list that can be read, each sale would need a supervisor.
  if (!catalog) return 'rejected'
  const text = sha256(payload)
  await letOthers()
  const replaced = loadVerifiedCatalog(till)
  const order = lastQuestion(till)
  const isHeld =
    replaced.catalog && replaced.signed === (signature !== null) && lastChecked(till).text === text
  if (isHeld || question < order.stored) return unchanged(till, accepted)
  order.stored = question
  const now = isoStamp(clock.now())
  db.write((tx) => keepReplaced(tx, now), UNHURRIED)
  // Or the next line would read all of both lists.
  Object.assign(lastPrevious(till), { replacedAt: now, checked: replaced })
  await letOthers()
  const row = { digest, signed: signature ? 1 : 0 }
  db.write((tx) => {
    tx.prepare(
      `INSERT OR REPLACE INTO integrity_catalog (slot, payload, sig, key_id, digest, signed, fetched_at, replaced_at)
       VALUES ('current', ?, ?, ?, ?, ?, ?, NULL)`,
    ).run(payload, signature?.sig, signature?.key_id, digest, row.signed, now)
    if (signature) setIntegrityValue(tx, 'had_trusted', '1')
    if (accepted.length) forgetAccepted(tx, accepted)
  }, UNHURRIED)
  remember(till, row, { state: signature ? 'valid' : 'unsigned', catalog }, text)
  return 'updated'
}

const keepReplaced = (tx: Tx, now: string) =>
  tx
    .prepare(
      `INSERT OR REPLACE INTO integrity_catalog (slot, payload, sig, key_id, digest, signed, fetched_at, replaced_at)
       SELECT 'previous', payload, sig, key_id, digest, signed, fetched_at, ?
       FROM integrity_catalog WHERE slot = 'current'`,
    )
    .run(now)

type LoggingTill = ListTill & Pick<Till, 'log'>

const refreshLogged = (till: LoggingTill) =>
  refreshIntegrityCatalog(till).catch((error) => till.log.error('[integrity] price list:', error))

/** Several edits in a row ask for one list. */
export const refreshCatalogSoon = afterLast(1000, (till: LoggingTill) => void refreshLogged(till))

/** Whoever sees a new price rings it up, and it has to count as honest then. */
export const listBeforePrices = (till: LoggingTill) => within(till.clock, LIST_MS, refreshLogged(till))

function refusalOf(db: Db, payload: string, signature: { sig: string; key_id: string } | null) {
  if (!signature) return integrityValue(db, 'had_trusted') === '1' ? 'catalog_unsigned_refused' : null
  const key = trustedKeys(db)[signature.key_id]
  if (!key) return 'catalog_key_unknown'
  return verifyEd25519(payload, signature.sig, key) ? null : 'catalog_signature_invalid'
}

/** A build without a key of its own trusts the first one that the back office names, for good. */
async function pinKey({ db, cloud, clock }: ListTill) {
  const answer = await cloud.request({ path: '/api/pos/integrity/public-key', timeoutMs: PATIENCE_MS })
  const { configured, public_key, key_id } = membersOf(answer)
  if (configured !== true || typeof public_key !== 'string' || typeof key_id !== 'string') return
  if (key_id !== sha256(Buffer.from(public_key, 'base64')).slice(0, 16)) return
  db.write((tx) => {
    if (integrityValue(tx, 'pinned_key')) return
    setIntegrityValue(tx, 'pinned_key', JSON.stringify({ key_id, public_key }))
    appendToLog(tx, clock.now(), 'key_pinned', { details: { key_id } })
  })
}
