import type { Db, Row } from '@zoltpos/local-db/store'
import { fieldsOf, recordsOf, textOf } from '@zoltpos/pos-core/fields'
import { afterLast, inTurn, singleFlight } from '@zoltpos/runtime/memory'
import type { CloudAnswer } from '@zoltpos/till/cloud'
import type { Till } from '@zoltpos/till/till'
import { deliver, deliverEach } from '../line/delivery'
import { noteOutdated, noteTaken, rowThere } from '../line/own-edits'
import { asking, writeAnswer } from '../line/question'
import { countOf, type Queue } from '../line/queue'
import { balancesToTell, balanceThere, noteBalanceTold } from './points-told'
import { changedThere, SHARED_FIELDS, upsertCloudCustomers } from './snapshot-people'

type CustomerTill = Pick<Till, 'db' | 'cloud' | 'clock' | 'log'>

const customerBody = (db: Db, row: Row) => ({
  ...Object.fromEntries(['id', ...SHARED_FIELDS].map((field) => [field, row[field]])),
  loyalty_points: balanceThere(db, row),
  full_name: row.name,
  vat_number: row.vat,
  loyalty_mode: 'server',
  receipt_pref: row.receipt_pref ?? '',
})

const inTurnOfCustomer = <T>(till: Pick<Till, 'db'>, id: string, work: () => Promise<T>) =>
  inTurn(till, `customer ${id}`, work)

/**
 * Sends a customer who was changed here, after what is already on its way for them: an older copy that arrives last
 * would undo the newer one. Null when nothing is left to send.
 */
const pushOneCustomer = (till: CustomerTill, id: string): Promise<CloudAnswer | null> =>
  inTurnOfCustomer(till, id, async () => {
    const there = await rowThere(till, 'customers', id)
    const customer = customerById(till.db, id)
    if (customer?.pending_push !== 1) return null
    if (!there.ok) return there
    const changes = there.item ? changedThere(till.db, there.item, customer) : {}
    return changes && push(till, customer, changes)
  })

/** Nobody has edited anything: all but the balance is sent as the back office has it. */
const pushBalance = (till: CustomerTill, id: string): Promise<CloudAnswer | null> =>
  inTurnOfCustomer(till, id, async () => {
    const customer = customerById(till.db, id)
    if (!customer?.pending_points || !(await isOnCloud(till, customer))) return null
    const now = customerById(till.db, id)!
    if (now.active) return push(till, now)
    till.db.write((tx) => noteBalanceTold(tx, id))
    return null
  })

/** At once: what another till sells to them meanwhile would be lost with it. */
export function tellBalance(till: CustomerTill, id: string) {
  pushBalance(till, id).catch((error) => till.log.error('[cloud] balance push:', error))
}

/** Whether the back office lists a customer; the till has them as they are there now. */
async function isOnCloud(till: CustomerTill, { id, loyalty_card, phone, name }: Row) {
  // Somebody may have written down another one there.
  for (const search of [loyalty_card, phone, name].map(textOf).filter(Boolean)) {
    const pulled = await pullCustomers(till, search)
    if (!pulled.ok) return false
    if (pulled.ids.includes(String(id))) return true
  }
  return false
}

/** Points come and go with every sale: nobody has edited anything. */
const editOf = (body: ReturnType<typeof customerBody>) => JSON.stringify({ ...body, loyalty_points: 0 })

/** Forgets the marks unless the customer was changed again meanwhile. `there`: what was changed in the back office. */
async function push(till: CustomerTill, customer: Row, there: Row = {}): Promise<CloudAnswer> {
  const { db } = till
  const body = customerBody(db, customer)
  const answer = await deliver(till, {
    path: '/api/pos/customers',
    body: customerBody(db, { ...customer, ...there }),
  })
  noteOutdated(till, 'customers', String(customer.id))
  if (!answer.ok) return answer
  const now = customerById(db, String(customer.id))
  if (!now) return answer
  const later = customerBody(db, now)
  const isEdited = editOf(later) !== editOf(body)
  const hasMoved = later.loyalty_points !== body.loyalty_points
  db.write((tx) => {
    if (isEdited) noteTaken(tx, 'customers', String(now.id), customer, now)
    else tx.prepare('UPDATE customers SET pending_push = 0 WHERE id = ?').run(String(now.id))
    if (!hasMoved) noteBalanceTold(tx, String(now.id))
  })
  return answer
}

const customerById = (db: Db, id: string) => db.prepare('SELECT * FROM customers WHERE id = ?').get(id)

/** One push at a time: a call while one runs gets that one's answer. */
export const pushLocalCustomers = singleFlight(async (till: CustomerTill) => {
  if (!till.cloud.token()) return { ok: false, pushed: 0 }
  const waiting = till.db.prepare<{ id: string }>('SELECT id FROM customers WHERE pending_push = 1').all()
  const { ok: pushed } = await deliverEach(till, waiting, ({ id }) => pushOneCustomer(till, id))
  const { ok: told } = await deliverEach(till, balancesToTell(till.db), ({ id }) => pushBalance(till, id))
  return { ok: true, pushed: pushed + told }
})

/** Sends changed customers once 2 s have passed without another change. */
export const scheduleCustomersPush = afterLast(2000, (till: CustomerTill) => {
  pushLocalCustomers(till).catch((error) => till.log.error('[cloud] customers push:', error))
})

/**
 * A receipt or a point of loyalty may only name a customer whom the back office knows. Others may have sold to them since
 * the till heard of their balance, which it will tell.
 */
export async function ensureCustomerOnCloud(till: CustomerTill, customerId: string | null | undefined) {
  if (!customerId || !till.cloud.token() || (await pushOneCustomer(till, customerId))) return
  const customer = customerById(till.db, customerId)
  if (customer && !customer.pending_points) await isOnCloud(till, customer)
}

type Pulled = { ok: true; count: number; ids: string[] } | { ok: false; reason: string }

export async function pullCustomers({ db, cloud }: CustomerTill, search?: string): Promise<Pulled> {
  if (!cloud.token()) return { ok: false, reason: 'no_pos_token' }
  const wanted = search?.trim()
  const query = new URLSearchParams({ ...(wanted && { search: wanted }), limit: '200' })
  return asking({ db }, async (question) => {
    const answer = await cloud.request({ path: `/api/pos/customers?${query}`, timeoutMs: 8000 })
    if (!answer.ok) return { ok: false, reason: answer.status ? `http_${answer.status}` : 'network_error' }
    const customers = recordsOf(fieldsOf(answer.json).customers)
    if (!customers) return { ok: false, reason: 'bad_payload' }
    const count = writeAnswer({ db }, question, (tx) => upsertCloudCustomers(tx, customers))
    const ids = customers.map(({ id }) => textOf(id))
    return count === null ? { ok: false, reason: 'till_changed' } : { ok: true, count, ids }
  })
}

/** `forget` erases them here. What is on its way for them goes first: it would bring them back there. */
export async function eraseCustomerInCloud(
  till: Pick<Till, 'db' | 'cloud'>,
  customerId: string,
  forget: () => void,
): Promise<CloudAnswer> {
  if (!till.cloud.token()) return { ok: false, status: 0, reason: 'not_activated' }
  const path = `/api/customers/${encodeURIComponent(customerId)}/erase`
  return inTurnOfCustomer(till, customerId, async () => {
    const answer = await till.cloud.request({ method: 'POST', path, body: {}, timeoutMs: 15_000 })
    if (answer.ok) forget()
    return answer
  })
}

export const customerQueue: Queue = {
  name: 'customers',
  outbox: 'customers',
  send: pushLocalCustomers,
  waiting: countOf('customers', 'pending_push = 1'),
}
