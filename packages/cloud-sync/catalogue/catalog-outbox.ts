import { refreshCatalogSoon } from '@zoltpos/integrity/catalogue'
import { noteAccepted } from '@zoltpos/integrity/own-prices'
import { logActivity } from '@zoltpos/local-db/activity'
import { writeSetting } from '@zoltpos/local-db/settings'
import type { Db, Row, Tx } from '@zoltpos/local-db/store'
import { type Fields, fieldsOf, firstOf, numberOr, textOf, translationsOf } from '@zoltpos/pos-core/fields'
import { numberOf } from '@zoltpos/pos-core/money'
import { utcStamp } from '@zoltpos/pos-core/time'
import { renamedIn } from '@zoltpos/pos-core/translations'
import { inTurn, perTill } from '@zoltpos/runtime/memory'
import type { CloudAnswer } from '@zoltpos/till/cloud'
import type { Till } from '@zoltpos/till/till'
import { hasBackOffice } from '../line/connected'
import { deliver, deliverEach } from '../line/delivery'
import { besideEdits, noteEdit, noteOutdated, noteTaken, rowThere } from '../line/own-edits'
import { countOf, type Queue } from '../line/queue'
import { isOutOfReach, isPermanentRejection } from '../line/refusals'

// Changes of categories and products on their way to the back office. While an item waits here, no pull overwrites it.

type Entity = 'category' | 'product'
type Kind = Entity | `${Entity}_delete`

interface Change {
  kind: Kind
  id: string
  /** The body as text. It tells whether the item was changed again while this was on its way. */
  payload: string | null
}

const MOST_ATTEMPTS = 5
const HOUR_MS = 3_600_000

export const pushCategoryUpsert = (till: Till, category: Row) =>
  push(till, { kind: 'category', id: String(category.id), payload: JSON.stringify(categoryBody(category)) })

/**
 * With the change itself, to be sent once that is written. `left`: its articles, as they are without it; until the back office
 * hears of them, it puts them into the old one again.
 */
export function pushCategoryDelete(till: Till, tx: Tx, id: string, left: readonly Row[]) {
  if (!hasBackOffice(till)) return
  for (const product of left) {
    noteEdit(tx, 'products', String(product.id), { category_id: null })
    queue(till, tx, productChange(product))
  }
  queue(till, tx, { kind: 'category_delete', id, payload: null })
}

/** `staffId`: who changed it, when the request said so. */
export const pushProductUpsert = (till: Till, product: Row, staffId?: string) =>
  push(till, productChange(product, staffId))

const productChange = (product: Row, staff_id?: string): Change => ({
  kind: 'product',
  id: String(product.id),
  payload: JSON.stringify({ staff_id, ...productBody(product) }),
})

export const pushProductDelete = (till: Till, id: string) =>
  push(till, { kind: 'product_delete', id, payload: null })

const text = (value: unknown) => (value === null || value === undefined ? null : String(value))

const categoryBody = (row: Row) => ({
  id: String(row.id),
  name: text(row.name) ?? '',
  color: text(row.color) ?? '#F97316',
  icon: text(row.icon),
  sort_order: numberOf(row.sort_order),
  printer_target: text(row.printer_target) ?? 'kitchen',
})

const productBody = (row: Row) => ({
  id: String(row.id),
  name: text(row.name) ?? '',
  category_id: text(row.category_id),
  price: numberOf(row.price),
  cost: numberOf(row.cost),
  vat_rate: numberOf(row.vat_rate),
  barcode: text(row.barcode),
  sku: text(row.sku),
  notes: text(row.notes),
  description: text(row.description),
  image_url: text(row.image_url),
  name_translations: translationsOf(row.name_translations),
  sort_order: numberOf(row.sort_order),
  active: numberOf(row.active ?? 1),
})

/**
 * Queued before it is sent, so it survives whatever happens on the way. Never rejects: nobody waits for it. Answers
 * whether the back office could be reached.
 */
async function push(till: Till, change: Change): Promise<boolean> {
  if (!hasBackOffice(till)) return false
  const isQueued = enqueue(till, change)
  noteOutdated(till, tableOf(change.kind), change.id)
  try {
    const answer = await sendInTurn(till, change, isQueued ? null : change)
    if (!answer) return true
    if (!answer.ok && !isPermanentRejection(answer)) {
      till.log.warn(`[cloud] ${change.kind} push failed (queued):`, change.id, answer.reason)
    }
    return answer.status !== 0
  } catch (error) {
    till.log.error(`[cloud] ${change.kind} push:`, error)
    return true
  }
}

/**
 * Sends what waits for an item, after what is already on its way for it: an older copy that arrives last would undo
 * the newer one. Null when nothing waits any more.
 */
async function sendInTurn(
  till: Till,
  { kind, id, payload }: Change,
  unqueued: Change | null = null,
): Promise<CloudAnswer | null> {
  const before = kind === 'product' ? await sendCategoryOf(till, payload) : null
  if (before && !before.ok && !isPermanentRejection(before)) return before
  return inTurn(till, `catalogue ${id}`, async () => {
    const there = isDeletion(kind) ? null : await rowThere(till, tableOf(kind), id)
    const change = unqueued ?? waitingChange(till.db, kind, id)
    if (!change) return null
    const answer = there && !there.ok ? there : await send(till, change, there?.item)
    noteOutdated(till, tableOf(kind), id)
    settle(till, change, answer)
    return answer
  })
}

const waitingChange = (db: Db, kind: Kind, id: string) =>
  db
    .prepare<Change>('SELECT kind, entity_id AS id, payload FROM catalog_outbox WHERE entity_key = ?')
    .get(`${kind}:${id}`)

const categoriesOnTheirWay = perTill(() => new Map<string, Promise<CloudAnswer | null>>())

/** The back office may refuse an article of a category that it doesn't know, and the till would drop the article. */
async function sendCategoryOf(till: Till, product: string | null) {
  const id = textOf(bodyOf(product).category_id)
  if (!id) return null
  const onTheirWay = categoriesOnTheirWay(till)
  const sent = onTheirWay.get(id) ?? sendInTurn(till, { kind: 'category', id, payload: null })
  onTheirWay.set(id, sent)
  return sent.finally(() => onTheirWay.delete(id))
}

function queue({ clock }: Till, tx: Tx, { kind, id, payload }: Change) {
  const opposite = isDeletion(kind) ? entityOf(kind) : `${kind}_delete`
  tx.prepare('DELETE FROM catalog_outbox WHERE entity_id = ? AND kind = ?').run(id, opposite)
  tx.prepare(
    `INSERT INTO catalog_outbox (entity_key, kind, entity_id, payload, attempts, updated_at)
     VALUES (?, ?, ?, ?, 0, ?)
     ON CONFLICT(entity_key) DO UPDATE SET
       payload = excluded.payload, attempts = 0, updated_at = excluded.updated_at`,
  ).run(`${kind}:${id}`, kind, id, payload, utcStamp(clock.now()))
}

function enqueue(till: Till, change: Change): boolean {
  try {
    till.db.write((tx) => queue(till, tx, change))
    return true
  } catch (error) {
    till.log.error('[cloud] enqueueCatalog failed:', error)
    return false
  }
}

const isDeletion = (kind: Kind) => kind.endsWith('_delete')

const entityOf = (kind: Kind) => kind.replace('_delete', '') as Entity

const tableOf = (kind: Kind) => (entityOf(kind) === 'category' ? 'categories' : 'products')

/** `there`: the item as the back office has it by now, when somebody changed it there, too. */
async function send(till: Till, { kind, id, payload }: Change, there?: Fields): Promise<CloudAnswer> {
  const collection = `/api/pos/${tableOf(kind)}`
  const path = isDeletion(kind) ? `${collection}/${encodeURIComponent(id)}/delete` : collection
  const own = bodyOf(payload)
  const body = there ? { ...own, ...theirs(till.db, kind, own, there) } : own
  return deliver(till, { path, body, timeoutMs: 10_000 })
}

/** A pull has other names for some of what it was sent, and may leave a number empty. */
function theirs(db: Db, kind: Kind, own: Fields, there: Fields) {
  const row = { ...own }
  const item = {
    ...there,
    price: firstOf(there.price, there.price_tarif),
    cost: firstOf(there.cost, there.price_wholesale),
    barcode: 'barcode' in there ? there.ean || there.barcode : there.ean,
  }
  for (const [field, value] of Object.entries(besideEdits(db, tableOf(kind), textOf(own.id), item))) {
    row[field] = typeof own[field] === 'number' ? numberOr(value, own[field]) : value
  }
  const names = translationsOf(row.name_translations)
  row.name_translations = renamedIn(names, textOf(there.name), textOf(row.name))
  return entityOf(kind) === 'category' ? categoryBody(row) : productBody(row)
}

function bodyOf(payload: string | null): Fields {
  try {
    return fieldsOf(JSON.parse(payload || '{}'))
  } catch {
    return {}
  }
}

/** What an answer means for the queued change. */
function settle(till: Till, change: Change, answer: CloudAnswer) {
  if (answer.ok) takenOver(till, change)
  else if (isPermanentRejection(answer)) abandon(till, change, answer)
  else countFailure(till, change, answer)
}

/** The price list that knows the new price is only now being made. */
function takenOver(till: Till, change: Change) {
  till.db.write((tx) => {
    const { kind, id, payload } = change
    const later = removeSent(tx, change) ? undefined : waitingChange(tx, kind, id)
    if (later) noteTaken(tx, tableOf(kind), id, bodyOf(payload), bodyOf(later.payload))
    if (change.kind === 'product') noteAccepted(tx, [change.id])
  })
  if (change.kind === 'product') refreshCatalogSoon(till)
}

/** A change made while this one was on its way has another payload and stays. */
const removeSent = (tx: Tx, { kind, id, payload }: Change) =>
  tx.prepare('DELETE FROM catalog_outbox WHERE entity_key = ? AND payload IS ?').run(`${kind}:${id}`, payload)
    .changes > 0

function countFailure(till: Till, { kind, id }: Change, answer: CloudAnswer) {
  const counts = !isOutOfReach(answer)
  till.db.write((tx) =>
    tx
      .prepare('UPDATE catalog_outbox SET attempts = attempts + ?, updated_at = ? WHERE entity_key = ?')
      .run(Number(counts), utcStamp(till.clock.now()), `${kind}:${id}`),
  )
}

/** Refused for good: the back office's copy counts, and the next pull brings all of it. */
function abandon(till: Till, change: Change, { status, reason }: CloudAnswer & { ok: false }) {
  const dropped = till.db.write((tx) => {
    if (!removeSent(tx, change)) return false
    writeSetting(tx, 'cloud.force_full_pull', '1')
    return true
  })
  if (!dropped) return
  logActivity(till, {
    action: 'cloud.catalog_rejected',
    entity: entityOf(change.kind),
    entity_id: change.id,
    details: { op: change.kind, status, reason: /^[\w.-]{1,64}$/.test(reason) ? reason : null },
  })
  till.log.warn(
    `[cloud] ${change.kind} refusé par le serveur (${status}), abandonné — le cloud fait foi:`,
    change.id,
  )
}

/** Items whose local change still waits. */
export function pendingCatalogIds(db: Db): Record<'products' | 'categories', Set<string>> {
  const pending = { products: new Set<string>(), categories: new Set<string>() }
  const waiting = db.prepare<{ kind: Kind; id: string }>('SELECT kind, entity_id AS id FROM catalog_outbox')
  for (const { kind, id } of waiting.all()) {
    pending[entityOf(kind) === 'category' ? 'categories' : 'products'].add(id)
  }
  return pending
}

/** Sends what waits, oldest first. What failed too often is tried hourly, or now when `immediate`. */
export async function retryCatalogOutbox(till: Till, { immediate = false } = {}) {
  if (!till.cloud.token()) return { tried: 0, ok: 0 }
  const now = till.clock.now()
  const waiting = till.db
    .prepare<Change>(
      `SELECT kind, entity_id AS id, payload FROM catalog_outbox
       WHERE ? OR attempts < ? OR updated_at NOT BETWEEN ? AND ?
       ORDER BY updated_at`,
    )
    .all(Number(immediate), MOST_ATTEMPTS, utcStamp(now - HOUR_MS), utcStamp(now))
  return deliverEach(till, waiting, (change) => sendInTurn(till, change))
}

/**
 * Once in a database's life: what was made before the till knew its back office. What the back office has is left out:
 * the till's older copy would undo what was changed there since. Throws when the line is gone, or each of thousands of
 * articles would wait for it.
 */
export async function pushFullCatalog(till: Till, has: (id: unknown) => boolean) {
  const own = (sql: string) =>
    till.db
      .prepare(sql)
      .all()
      .filter(({ id }) => !has(id))
  const categories = own('SELECT * FROM categories WHERE active = 1')
  const products = own('SELECT * FROM products WHERE active = 1')
  const reach = async (push: Promise<boolean>) => {
    if (!(await push)) throw new Error('network_error')
  }
  for (const category of categories) await reach(pushCategoryUpsert(till, category))
  for (const product of products) await reach(pushProductUpsert(till, product))
  return { categories: categories.length, products: products.length }
}

export const catalogueQueue: Queue = {
  name: 'catalog',
  outbox: 'catalog',
  send: (till, immediate) => retryCatalogOutbox(till, { immediate }),
  waiting: countOf('catalog_outbox', 'TRUE', 'entity_id'),
}
