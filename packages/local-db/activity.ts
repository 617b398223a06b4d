/*
 * Keeps a trace of actions in `activity_log`, with personal keys taken out of the details first.
 * logActivity sends the details through sanitizeActivityDetails, turns the result into JSON and
 * inserts one row. The entity travels along because it decides whether plain name keys count as
 * personal.
 */
import { randomUUID } from 'node:crypto'
import type { Log } from '@zoltpos/runtime/log'
import { insertRow } from './insert'
import type { Store } from './store'

export interface Activity {
  staff_id?: string | null
  /** Dotted: `receipt.create`, `order.void`. */
  action: string
  entity?: string | null
  entity_id?: string | null
  details?: unknown
}

/** Writes one row; the action itself never fails because its trace could not be kept. */
export function logActivity({ db, log }: { db: Store; log: Log }, activity: Activity) {
  const { staff_id, action, entity, entity_id, details } = activity
  try {
    // Falsy details, such as 0 or false, are stored as null. The line stands inside the try
    // because JSON.stringify throws on a cycle or a BigInt.
    const text = details ? JSON.stringify(sanitizeActivityDetails(entity ?? null, details)) : null
    db.write((tx) =>
      insertRow(tx, 'activity_log', {
        id: randomUUID(),
        staff_id,
        action,
        entity,
        entity_id,
        details: text,
      }),
    )
  } catch (error) {
    log.error('[activity_log] write failed', error)
  }
}

/**
 * Entries must be lower case, as keys are lowered before the lookup: `customerName` is found as
 * `customername`, while `customer_name` needs its own entry.
 */
const PERSONAL = new Set(
  (
    'customer_name customername customer_email customeremail customer_phone customerphone customer_tel customertel ' +
    'customer_address customeraddress customer_card customercard customer_vat customervat client_name clientname ' +
    'email mail phone tel telephone mobile address street street_number cap zip city loyalty_card card card_number ' +
    'national_id fiscal_code codice_fiscale tax_code lottery lottery_code insz niss vat pec sdi_code birth ' +
    'birthdate birthday note notes'
  ).split(' '),
)
const PERSON_NAMES = new Set('name first_name firstname last_name lastname full_name fullname'.split(' '))
/**
 * `name` is dropped for these entities but stays for an order, where it may be a dish.
 */
const PERSON_ENTITIES = new Set(['customer', 'appointment', 'reservation'])
const DEEPEST = 4

/** A copy without what names or reaches a person. */
export function sanitizeActivityDetails(entity: string | null, details: unknown): unknown {
  const namesPerson = PERSON_ENTITIES.has(entity ?? '')
  const personal = (key: string) => {
    const name = key.toLowerCase()
    return PERSONAL.has(name) || (namesPerson && PERSON_NAMES.has(name))
  }
  // The root has depth 0, and an array takes up a level just as an object does.
  const walk = (value: unknown, depth: number): unknown => {
    if (value === null || typeof value !== 'object' || depth > DEEPEST) return value
    if (Array.isArray(value)) return value.map((item) => walk(item, depth + 1))
    const kept = Object.entries(value).filter(([key]) => !personal(key))
    return Object.fromEntries(kept.map(([key, inner]) => [key, walk(inner, depth + 1)]))
  }
  return walk(details ?? null, 0)
}
