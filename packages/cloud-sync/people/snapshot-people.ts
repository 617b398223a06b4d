import { loadMerchantProfile } from '@zoltpos/fiscal-engine/merchant-profile'
import { isKnownRow, upsertRow, writeNews } from '@zoltpos/local-db/insert'
import { readSetting } from '@zoltpos/local-db/settings'
import type { Db, Row, Tx, Value } from '@zoltpos/local-db/store'
import {
  type Fields,
  firstOf,
  numberOr,
  oneOf,
  textOf,
  textOrNull,
  textUnlessAbsent,
  trimmedOrNull,
} from '@zoltpos/pos-core/fields'
import { LANGUAGES, languageOf } from '@zoltpos/pos-core/languages'
import { isSupervisorStaff, STAFF_ROLES } from '@zoltpos/pos-core/staff-roles'
import { isoStamp, utcStamp } from '@zoltpos/pos-core/time'
import type { Till } from '@zoltpos/till/till'
import { besideEdits } from '../line/own-edits'
import { balanceHere, untoldPoints } from './points-told'

/** Stands in the place of a PIN's hash until one arrives; no PIN matches it. */
export const NO_PIN = 'CLOUD_SYNC_NO_LOCAL_PIN_YET'

/** What somebody writes down of a customer. */
export const CUSTOMER_TEXTS = [
  'phone',
  'email',
  'address',
  'street_number',
  'cap',
  'city',
  'province',
  'national_id',
  'sdi_code',
  'pec',
  'notes',
] as const
/** What the back office keeps of them under the same name. */
export const SHARED_FIELDS = [...CUSTOMER_TEXTS, 'country', 'language', 'loyalty_card', 'active'] as const

const FIND_CUSTOMER = 'SELECT * FROM customers WHERE id = ?'

/** Answers how many were read; a customer whose change on the till still waits stays as the till has it. */
export function upsertCloudCustomers(tx: Tx, customers: Fields[]): number {
  const till = tillOf(tx)
  return customers.filter((item) => textOf(item.id) && tx.attempt(() => writeCustomer(tx, item, till)).ok)
    .length
}

/** What the answer doesn't say. */
const tillOf = (db: Db) => ({
  country: loadMerchantProfile(db).country || 'IT',
  language: languageOf(readSetting(db, 'app_language')),
  untold: untoldPoints(db),
})

function writeCustomer(tx: Tx, item: Fields, till: ReturnType<typeof tillOf>) {
  const known = tx.prepare(FIND_CUSTOMER).get(textOf(item.id))
  const row = customerRow(item, known, till)
  if (isKnownCustomer(row, known)) return
  // An edit made here would bring them back.
  if (known?.pending_push === 1) tx.prepare('UPDATE customers SET pending_push = 0 WHERE id = ?').run(row.id)
  writeNews(tx, 'customers', { ...row, loyalty_card: freeCard(tx, row.id, row.loyalty_card) }, known)
}

/** Whether a customer has to be written at all: of most pulls the till has nearly everybody. */
export function isCustomerNews(db: Db) {
  const till = tillOf(db)
  const find = db.prepare(FIND_CUSTOMER)
  return (item: Fields) => {
    const known = find.get(textOf(item.id))
    return !isKnownCustomer(customerRow(item, known, till), known)
  }
}

/** What an edit that waits here leaves of a customer to the back office; null when they were erased there. */
export function changedThere(db: Db, item: Fields, known: Row): Row | null {
  const row = customerRow(item, known, tillOf(db))
  if (isErased(row)) return null
  // Points that were edited by hand are told as a difference.
  return { ...besideEdits(db, 'customers', row.id, row), loyalty_points: row.loyalty_points }
}

const isKnownCustomer = (row: Record<string, Value>, known: Row | undefined) =>
  (known?.pending_push === 1 && !isErased(row)) || isKnownRow(row, known)

const SAYS_WHO = ['phone', 'email', 'address', 'vat', 'national_id', 'loyalty_card', 'notes'] as const

/** Nothing is left that says who it was. */
const isErased = (row: Record<string, Value>) => row.active === 0 && SAYS_WHO.every((field) => !row[field])

/** What a back office doesn't know keeps the value that the till has; only an empty text says that there is none. */
function customerRow(
  item: Fields,
  known: Row | undefined,
  { country, language, untold }: ReturnType<typeof tillOf>,
) {
  const id = textOf(item.id)
  const kept = (name: string) => textOrNull(item[name] ?? known?.[name])
  return {
    id,
    name: textOf(firstOf(item.full_name, item.name)),
    phone: textOrNull(item.phone),
    email: textOrNull(item.email),
    address: textOrNull(item.address),
    notes: textOrNull(item.notes),
    language: oneOf(item.language, LANGUAGES, oneOf(known?.language, LANGUAGES, language)),
    vat: textOrNull(firstOf(item.vat_number, item.vat)),
    loyalty_points: balanceHere(numberOr(item.loyalty_points, 0), known, untold.get(id)),
    loyalty_card: trimmedOrNull(item.loyalty_card),
    active: numberOr(item.active, 1),
    receipt_pref: textOrNull(item.receipt_pref),
    national_id: kept('national_id'),
    sdi_code: kept('sdi_code'),
    pec: kept('pec'),
    street_number: kept('street_number'),
    cap: kept('cap'),
    city: kept('city'),
    province: kept('province'),
    country: textOf(item.country).trim().toUpperCase() || textOf(known?.country) || country,
  } satisfies Row & Record<(typeof SHARED_FIELDS)[number], Value>
}

/** Finds a card by its index, which has no empty ones and isn't read by who might ask for them. */
export const HOLDS_CARD = "loyalty_card = ? AND loyalty_card <> ''"

/** A card belongs to one customer. The back office says to whom, unless it was given to another one here since. */
function freeCard(tx: Tx, customerId: string, card: string | null): string | null {
  if (!card) return null
  const holder = tx
    .prepare<{ pending_push: number }>(`SELECT pending_push FROM customers WHERE ${HOLDS_CARD} AND id <> ?`)
    .get(card, customerId)
  if (!holder) return card
  if (holder.pending_push === 1) return null
  const taken = tx.prepare(`UPDATE customers SET loyalty_card = NULL WHERE ${HOLDS_CARD}`).run(card)
  return taken.changes > 0 ? card : null
}

export function applyStaff(till: Pick<Till, 'vault' | 'log'>, tx: Tx, staff: Fields[]): number {
  let applied = 0
  for (const item of staff) {
    const hash = textOrNull(item.pin_hash)
    const written = tx.attempt(() => writeStaff(till, tx, item, { color: item.avatar_color, hash }))
    if (written.ok) applied++
    else till.log.error('[sync] emp upsert fail:', written.error)
  }
  return applied
}

/** A code passes from who has left to who is new, in whichever order they are listed: two rows can't hold it. */
function freeCode(tx: Tx, staffId: string, code: string | null, isAtWork: boolean): string | null {
  if (!code) return null
  const isTaken = tx.prepare('SELECT 1 FROM staff WHERE cashier_code = ? AND id <> ? AND active = 1')
  if (!isAtWork && isTaken.get(code, staffId)) return null
  tx.prepare('UPDATE staff SET cashier_code = NULL WHERE cashier_code = ? AND id <> ?').run(code, staffId)
  return code
}

/** Without a hash a known member keeps theirs. */
export function writeStaff(
  { vault }: Pick<Till, 'vault'>,
  tx: Tx,
  item: Fields,
  { color, hash }: { color: unknown; hash: string | null },
) {
  const id = textOf(item.id)
  const role = oneOf(item.role, STAFF_ROLES, 'cashier')
  const active = numberOr(item.active, 1)
  const insz = textOf(item.insz).replace(/\D/g, '')
  const known = tx.prepare<{ pin_hash: string }>('SELECT pin_hash FROM staff WHERE id = ?').get(id)
  const code = freeCode(tx, id, textOrNull(item.cashier_code), active === 1)
  upsertRow(tx, 'staff', {
    id,
    name: textOf(item.name),
    pin_hash: hash ?? known?.pin_hash ?? NO_PIN,
    role,
    color: textOf(color) || '#3B82F6',
    active,
    cashier_code: code,
    is_supervisor: Number(isSupervisorStaff({ role, is_supervisor: Number(item.is_supervisor) })),
    insz: insz.length === 11 ? vault.sealValue(insz) : null,
    updated_at: utcStamp(Date.now()),
  })
}

/** What was read on the till stays read. */
export const applyNotices = (tx: Tx, notices: Fields[]): number =>
  notices.filter(
    (item) =>
      tx.attempt(() =>
        upsertRow(
          tx,
          'cloud_notifications',
          { id: textOf(item.id), read_at: textOrNull(item.read_at) ?? readAt(tx, item) },
          {
            pos_employee_id: textOf(item.pos_employee_id),
            type: textUnlessAbsent(item.type, 'generic'),
            title: textOf(item.title),
            body: textOrNull(item.body),
            related_id: textOrNull(item.related_id),
            created_at: textOf(item.created_at) || isoStamp(Date.now()),
          },
        ),
      ).ok,
  ).length

const readAt = (db: Db, { id }: Fields) =>
  db
    .prepare<{ read_at: string | null }>('SELECT read_at FROM cloud_notifications WHERE id = ?')
    .get(textOf(id))?.read_at

export const applyShifts = (tx: Tx, shifts: Fields[]): number =>
  shifts.filter(
    (item) =>
      tx.attempt(() =>
        upsertRow(
          tx,
          'employee_shifts',
          {
            id: textOf(item.id),
            start_at: textOf(item.start_at),
            end_at: textOf(item.end_at),
            role: textOrNull(item.role),
            notes: textOrNull(item.notes),
            updated_at: textOf(item.updated_at) || isoStamp(Date.now()),
          },
          { pos_employee_id: textOf(item.pos_employee_id) },
        ),
      ).ok,
  ).length
