import type { Db, Store, Tx } from '@zoltpos/local-db/store'
import { storedRecord } from '@zoltpos/local-db/stored-json'
import { fieldsOf } from '@zoltpos/pos-core/fields'
import type { CatalogState } from '@zoltpos/pos-core/sale'
import { isoStamp } from '@zoltpos/pos-core/time'
import { perTill } from '@zoltpos/runtime/memory'
import type { CloudAnswer } from '@zoltpos/till/cloud'
import type { Till } from '@zoltpos/till/till'
import { sha256 } from './document'
import { appendToLog } from './log'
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

/** How long the prices of a replaced catalogue stay accepted: carts and tables are full of them. */
const GRACE_MS = 60 * 60_000

const readSlot = (db: Db, slot: SlotRow['slot']) =>
  db.prepare<SlotRow>('SELECT * FROM integrity_catalog WHERE slot = ?').get(slot)

function checkStored(slot: SlotRow | undefined, keys: TrustedKeys, hadTrusted: boolean): Checked {
  const invalid = { state: 'invalid_signature', catalog: null } as const
  if (!slot) return hadTrusted ? invalid : { state: 'missing', catalog: null }
  const catalog = storedRecord(slot.payload)
  if (!catalog) return invalid
  if (!slot.signed) return hadTrusted ? invalid : { state: 'unsigned', catalog }
  const key = keys[slot.key_id ?? '']
  const valid = key && slot.sig && verifyEd25519(slot.payload, slot.sig, key)
  return valid ? { state: 'valid', catalog } : invalid
}

// Reading and checking a large catalogue costs several times the rest of a sale, so it is done once for each list.
const lastChecked = perTill(() => ({ stamp: '', texts: '', result: null as VerifiedCatalog | null }))

/** The list that holds, and the one before it while its prices are still accepted. */
const slotsInForce = (db: Db, now: number) =>
  db
    .prepare<Omit<SlotRow, 'payload'> & { size: number }>(
      `SELECT slot, sig, key_id, digest, signed, fetched_at, octet_length(payload) AS size FROM integrity_catalog
       WHERE slot = 'current' OR replaced_at BETWEEN ? AND ? ORDER BY slot`,
    )
    .all(isoStamp(now - GRACE_MS), isoStamp(now))

const readSlots = (db: Db, slots: Pick<SlotRow, 'slot'>[]) =>
  slots.flatMap(({ slot }) => readSlot(db, slot) ?? [])

const textsOf = (rows: SlotRow[]) => sha256(rows.map(({ payload }) => payload).join('\n'))

export function loadVerifiedCatalog({ db }: { db: Store }, now: number): VerifiedCatalog {
  const slots = slotsInForce(db, now)
  const hadTrusted = integrityValue(db, 'had_trusted') === '1'
  const keys = trustedKeys(db)
  const memory = lastChecked({ db })
  const stamp = JSON.stringify([slots, hadTrusted, keys])
  if (memory.result && memory.stamp === stamp) return memory.result
  const rows = readSlots(db, slots)
  const [current, previous] = (['current', 'previous'] as const).map((name) =>
    rows.find(({ slot }) => slot === name),
  )
  memory.result = verified(current, previous, keys, hadTrusted)
  memory.stamp = stamp
  memory.texts = textsOf(rows)
  return memory.result
}

/** Compares the stored list with what was read, so that a change behind the till's back is found while nobody waits. */
export function recheckCatalog(till: { db: Store }, now: number) {
  const memory = lastChecked(till)
  if (memory.texts !== textsOf(readSlots(till.db, slotsInForce(till.db, now)))) memory.result = null
  loadVerifiedCatalog(till, now)
}

function verified(
  current: SlotRow | undefined,
  previous: SlotRow | undefined,
  keys: TrustedKeys,
  hadTrusted: boolean,
): VerifiedCatalog {
  const { state, catalog } = checkStored(current, keys, hadTrusted)
  const digest = current?.digest ?? null
  if (!catalog) return { state, catalog, digest, issued_at: null, signed: current?.signed === 1 }
  const older = previous && checkStored(previous, keys, hadTrusted)
  const accepted = older?.catalog && older.state === state ? older.catalog : null
  return {
    state,
    catalog: accepted ? withOlderPrices(catalog, accepted) : catalog,
    digest,
    issued_at: catalog.issued_at ?? null,
    signed: state === 'valid',
  }
}

function withOlderPrices(catalog: Catalogue, older: Catalogue): Catalogue {
  const further: Record<string, number[]> = { ...catalog.x }
  const accept = (productId: string, prices: number[]) => {
    further[productId] = [...(further[productId] ?? []), ...prices]
  }
  for (const [productId, entry] of Object.entries(older.p ?? {})) {
    const now = catalog.p?.[productId]
    // Most prices haven't changed.
    if (now && [0, 1, 2].every((at) => now[at] === entry[at])) continue
    accept(productId, entry.slice(0, 3))
  }
  for (const [productId, price] of Object.values(older.vr ?? {})) accept(productId, [price])
  return { ...catalog, x: further }
}

type CatalogRefresh = 'updated' | 'unchanged' | 'rejected' | 'offline'

const membersOf = (answer: CloudAnswer) => fieldsOf(answer.ok ? answer.json : null)

/** Fetches the price list. What doesn't verify is never stored. */
export async function refreshIntegrityCatalog(
  till: Pick<Till, 'db' | 'cloud' | 'clock'>,
  { timeoutMs = 20_000 } = {},
): Promise<CatalogRefresh> {
  const { db, cloud, clock } = till
  const current = readSlot(db, 'current')
  const hadTrusted = integrityValue(db, 'had_trusted') === '1'
  // An unsigned list held after a signed one must be replaced, whatever the back office has.
  const have = current?.signed || !hadTrusted ? current?.digest : null
  const path = `/api/pos/integrity/catalog${have ? `?have=${encodeURIComponent(have)}` : ''}`
  const answer = membersOf(await cloud.request({ path, timeoutMs, background: true }))
  if (answer.ok !== true) return 'offline'
  if (answer.unchanged === true) return 'unchanged'
  const { payload, sig, key_id, digest } = answer
  if (typeof payload !== 'string') return 'rejected'

  const signature =
    answer.signed === true && typeof sig === 'string' && typeof key_id === 'string' ? { sig, key_id } : null
  if (signature && Object.keys(trustedKeys(db)).length === 0) await pinKey(till, timeoutMs)

  return db.write((tx) => {
    const refusal = refusalOf(tx, payload, signature)
    if (refusal) {
      appendToLog(tx, clock.now(), refusal, signature ? { details: { key_id: signature.key_id } } : {})
      return 'rejected'
    }
    const now = isoStamp(clock.now())
    tx.prepare(
      `INSERT OR REPLACE INTO integrity_catalog (slot, payload, sig, key_id, digest, signed, fetched_at, replaced_at)
       SELECT 'previous', payload, sig, key_id, digest, signed, fetched_at, ?
       FROM integrity_catalog WHERE slot = 'current'`,
    ).run(now)
    tx.prepare(
      `INSERT OR REPLACE INTO integrity_catalog (slot, payload, sig, key_id, digest, signed, fetched_at, replaced_at)
       VALUES ('current', ?, ?, ?, ?, ?, ?, NULL)`,
    ).run(
      payload,
      signature?.sig,
      signature?.key_id,
      typeof digest === 'string' ? digest : null,
      signature ? 1 : 0,
      now,
    )
    if (signature) setIntegrityValue(tx, 'had_trusted', '1')
    return 'updated'
  })
}

function refusalOf(db: Tx, payload: string, signature: { sig: string; key_id: string } | null) {
  if (!signature) return integrityValue(db, 'had_trusted') === '1' ? 'catalog_unsigned_refused' : null
  const key = trustedKeys(db)[signature.key_id]
  if (!key) return 'catalog_key_unknown'
  return verifyEd25519(payload, signature.sig, key) ? null : 'catalog_signature_invalid'
}

/** A build without a key of its own trusts the first one that the back office names, for good. */
async function pinKey({ db, cloud, clock }: Pick<Till, 'db' | 'cloud' | 'clock'>, timeoutMs: number) {
  const answer = await cloud.request({ path: '/api/pos/integrity/public-key', timeoutMs })
  const { configured, public_key, key_id } = membersOf(answer)
  if (configured !== true || typeof public_key !== 'string' || typeof key_id !== 'string') return
  if (key_id !== sha256(Buffer.from(public_key, 'base64')).slice(0, 16)) return
  db.write((tx) => {
    if (integrityValue(tx, 'pinned_key')) return
    setIntegrityValue(tx, 'pinned_key', JSON.stringify({ key_id, public_key }))
    appendToLog(tx, clock.now(), 'key_pinned', { details: { key_id } })
  })
}
