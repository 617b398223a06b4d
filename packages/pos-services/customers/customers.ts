/*
 * Keeps the customers in the till's own table and passes changes on to the back office. Each
 * create, update or delete is one transaction that notes the edit and leaves the row with
 * pending_push = 1; the push is scheduled only after it. Lists take their ids and order from
 * findCustomers and their rows from the table, and refreshCustomers pulls from the back office
 * before it lists. Points go a separate way: an update queues the difference in the balance.
 */
import { randomUUID } from 'node:crypto'
import { PATIENCE_MS } from '@zoltpos/cloud-sync/line/online-flag'
import { noteEdit } from '@zoltpos/cloud-sync/line/own-edits'
import { pullCustomers, scheduleCustomersPush } from '@zoltpos/cloud-sync/people/customers'
import { queueLoyaltyAdjust } from '@zoltpos/cloud-sync/people/points-told'
import { CUSTOMER_TEXTS, HOLDS_CARD, SHARED_FIELDS } from '@zoltpos/cloud-sync/people/snapshot-people'
import { loadMerchantProfile } from '@zoltpos/fiscal-engine/merchant-profile'
import { logActivity } from '@zoltpos/local-db/activity'
import { insertRow } from '@zoltpos/local-db/insert'
import { readSetting } from '@zoltpos/local-db/settings'
import type { Db, Tx } from '@zoltpos/local-db/store'
import { buildUpdate } from '@zoltpos/local-db/update'
import { oneOf } from '@zoltpos/pos-core/fields'
import { LANGUAGES, type Language, languageOf } from '@zoltpos/pos-core/languages'
import { numberOf } from '@zoltpos/pos-core/money'
import { utcStamp } from '@zoltpos/pos-core/time'
import { within } from '@zoltpos/runtime/within'
import type { Till } from '@zoltpos/till/till'
import { findCustomers } from './find'

export interface Customer {
  id: string
  name: string
  phone: string | null
  email: string | null
  address: string | null
  vat: string | null
  notes: string | null
  language: Language
  loyalty_points: number | null
  loyalty_card: string | null
  visits: number | null
  total_spent: number | null
  last_visit_at: string | null
  national_id: string | null
  sdi_code: string | null
  pec: string | null
  street_number: string | null
  cap: string | null
  city: string | null
  province: string | null
  country: string
  receipt_pref: string | null
  active: number
  /** 1 while a local change has not reached the back office. */
  pending_push: number
  created_at: string
  updated_at: string
}

export interface CustomerFilter {
  search?: string
  limit?: number
}

export type NewCustomer = Pick<Customer, 'name'> & Partial<Customer>
export type CustomerPatch = Partial<Customer>

/**
 * The columns that updateCustomer hands to buildUpdate as open to change.
 */
const WRITABLE = ['name', 'vat', 'receipt_pref', 'loyalty_points', ...SHARED_FIELDS]

export async function listCustomers(till: Till, filter?: CustomerFilter | null): Promise<Customer[]> {
  // The ids travel as one JSON array, and json_each gives each its index as key. Ordering by that
  // key keeps the order of the search: for ["b","a"], b has key 0 and comes first. The join drops
  // anyone deleted since the search read its names.
  const found = await findCustomers(till, filter?.search ?? '', filter?.limit ?? 200)
  return till.db
    .prepare<Customer>(
      `SELECT c.* FROM json_each(?) found JOIN customers c ON c.id = found.value AND c.active = 1 ORDER BY found.key`,
    )
    .all(JSON.stringify(found))
}

export async function refreshCustomers(till: Till, filter?: CustomerFilter | null): Promise<Customer[]> {
  // A failed pull is swallowed, so the till still lists the customers it has.
  await within(till.clock, PATIENCE_MS, pullCustomers(till, filter?.search)).catch(() => null)
  return listCustomers(till, filter)
}

/**
 * Deleted customers are found too, since `active` isn't checked.
 */
export const getCustomer = ({ db }: Till, id: string): Customer | null =>
  db.prepare<Customer>('SELECT * FROM customers WHERE id = ?').get(id) ?? null

export function createCustomer(till: Till, customer: NewCustomer): { id: string } {
  const id = randomUUID()
  const { language, country, receipt_pref } = customer
  // A blank card becomes null, so that customers without a card don't share an empty number.
  const card = customer.loyalty_card?.trim() || null
  till.db.write((tx) => {
    noteEdit(tx, 'customers', id)
    // Has to come before the insert, or a deleted customer's row could still hold the number.
    takeFromDeleted(tx, card)
    insertRow(tx, 'customers', {
      id,
      name: customer.name,
      vat: customer.vat,
      ...Object.fromEntries(CUSTOMER_TEXTS.map((field) => [field, customer[field]])),
      language: oneOf(language, LANGUAGES, languageOf(readSetting(tx, 'app_language'))),
      loyalty_card: card,
      country: country?.trim().toUpperCase() || loadMerchantProfile(tx).country || 'IT',
      receipt_pref: receipt_pref?.trim() || null,
      updated_at: utcStamp(till.clock.now()),
      pending_push: 1,
    })
  })
  logActivity(till, { action: 'customer.create', entity: 'customer', entity_id: id })
  scheduleCustomersPush(till)
  return { id }
}

export function updateCustomer(till: Till, id: string, patch: CustomerPatch): { ok: true } {
  // A blank country is left out of the change, so the stored one stays.
  const { country, ...others } = patch
  const change = country?.trim() ? patch : others
  const update = buildUpdate('customers', change, WRITABLE, id)
  // With nothing to write, the row isn't marked and no push is scheduled.
  if (!update) return { ok: true }
  till.db.write((tx) => {
    noteEdit(tx, 'customers', id, change)
    takeFromDeleted(tx, patch.loyalty_card)
    // Has to be read before the update runs. Going from 100 to 80 points queues -20; a patch
    // without points queues 0.
    const before = pointsOf(tx, id)
    tx.prepare(update.sql).run(...update.params)
    // The back office keeps the balance, so it is told of the difference.
    queueLoyaltyAdjust(tx, id, pointsOf(tx, id) - before, 'edit')
    markChanged(tx, id, till.clock.now())
  })
  till.cloud.flush('loyalty')
  scheduleCustomersPush(till)
  return { ok: true }
}

/** A card number stands once in the table; whoever was deleted doesn't need theirs any more. */
function takeFromDeleted(tx: Tx, card: string | null | undefined) {
  tx.prepare(`UPDATE customers SET loyalty_card = NULL WHERE ${HOLDS_CARD} AND active = 0`).run(card)
}

/**
 * The row stays with its points and its card; takeFromDeleted clears the card once somebody else
 * is given that number.
 */
export function deleteCustomer(till: Till, id: string): { ok: true } {
  till.db.write((tx) => {
    noteEdit(tx, 'customers', id, { active: 0 })
    tx.prepare('UPDATE customers SET active = 0 WHERE id = ?').run(id)
    markChanged(tx, id, till.clock.now())
  })
  scheduleCustomersPush(till)
  return { ok: true }
}

/**
 * Runs in the same transaction as the change, so a changed row can't be left without its mark.
 */
const markChanged = (tx: Tx, id: string, nowMs: number) =>
  tx.prepare('UPDATE customers SET updated_at = ?, pending_push = 1 WHERE id = ?').run(utcStamp(nowMs), id)

/**
 * Given a transaction, it sees what that transaction has already written, which is how the balance
 * after an update is read.
 */
export const pointsOf = (db: Db, customerId: string): number =>
  numberOf(
    db
      .prepare<{ points: number | null }>('SELECT loyalty_points AS points FROM customers WHERE id = ?')
      .get(customerId)?.points,
  )
