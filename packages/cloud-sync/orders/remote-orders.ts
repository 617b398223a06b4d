/*
 * Fetches the orders that wait in the back office and sends back what the till decided. Reads go
 * through ask(), which turns any failure into null, and writes through tell(), which keeps a
 * refusal's members so that its reason can be shown. Table, web and delivery orders are remembered
 * per till and fetched again only when the changes feed allows it; resolving one invalidates its
 * domain first. Kiosk orders, stores and availability are asked for at each call.
 */
import { type Fields, fieldsOf, itemsOf, numberOr, oneOf, recordsOf, textOf } from '@zoltpos/pos-core/fields'
import { perTill } from '@zoltpos/runtime/memory'
import type { CloudRequest } from '@zoltpos/till/cloud'
import type { Till } from '@zoltpos/till/till'
import { type ChangesDomain, changesBegin, changesGate, changesInvalidate } from '../line/changes'
import { type DeliveryOrder, deliveryOrder, kioskOrder, onlineOrder, selfOrder } from './incoming'

// Orders placed outside the till wait in the back office; the till asks for them and answers each.

interface OrderQueue<Order> {
  /**
   * False when the fetch failed, which tells an empty list after a failure from a queue that is
   * really empty.
   */
  ok: boolean
  orders: Order[]
  count: number
}

export interface DeliveryStore {
  id: string
  platform: string
  name: string
  /** "online", "paused", "closed", "offline", "unknown" or what a platform invents. */
  state: string
  prep_minutes: number | null
}

/** An article as the platforms offer it today. */
export interface OnMenu {
  id: string
  name: string
  category: string
  status: 'available' | 'unavailable' | 'hidden'
}

interface DeliveryAvailability {
  ok: boolean
  products: OnMenu[]
  connections: Record<string, unknown>[]
}

interface AvailabilityAnswer {
  ok: boolean
  reason?: string
  queued?: number
  failed?: number
}

type Asking = Pick<Till, 'db' | 'clock' | 'cloud' | 'log'>

/** The members of a good answer; null for every failure. */
async function ask({ cloud }: Asking, request: CloudRequest): Promise<Fields | null> {
  const answer = await cloud.request(request)
  const members = fieldsOf(answer.json)
  // Two things must hold: the HTTP answer is good and the body itself says `ok: true`. A 200 with
  // `ok: false` is a failure too.
  return answer.ok && members.ok === true ? members : null
}

/** What became of a write; null when nothing was answered. */
async function tell(
  { cloud }: Asking,
  path: string,
  body: object,
  timeoutMs = 10_000,
): Promise<Fields | null> {
  const answer = await cloud.request({ method: 'POST', path, body, timeoutMs })
  // Status 0 means that no answer came, so whether the write arrived is unknown; a refusal goes on
  // below with its members.
  if (answer.status === 0) return null
  const members = fieldsOf(answer.json)
  // `ok` is set after the spread, so the body's own `ok: true` can't outweigh a bad HTTP status.
  return { ...members, ok: answer.ok && members.ok === true }
}

const okOf = (answer: Fields | null) => ({ ok: answer?.ok === true })
/**
 * Returns an object to be spread: without a reason it adds no key at all, rather than an empty
 * one.
 */
const reasonOf = (answer: Fields | null) => {
  const reason = textOf(answer?.reason)
  return reason ? { reason } : {}
}

const noOrders = () => ({ ok: false, orders: [], count: 0 })

type Read<Order> = (order: Fields) => Order

async function fetchQueue<Order>(till: Asking, path: string, read: Read<Order>): Promise<OrderQueue<Order>> {
  const answer = await ask(till, { path, background: true })
  if (!answer) return noOrders()
  // flatMap lets a reader's throw drop just that order: a readable one gives a list of one, an
  // unreadable one an empty list.
  const orders = (itemsOf(answer.orders) ?? []).flatMap((order) => {
    try {
      return [read(order)]
    } catch (error) {
      till.log.error(`[orders] ${path}: order ${order.id} can't be read:`, error)
      return []
    }
  })
  // `count` is the back office's own number. With 3 orders sent and 1 unreadable it can say 3
  // beside 2 orders.
  return { ok: true, orders, count: numberOr(answer.count, 0) }
}

/**
 * The last good answer of each domain. isListedDelivery reads it too, without asking the back
 * office.
 */
const lastAnswers = perTill(() => new Map<ChangesDomain, OrderQueue<unknown>>())

/** Asks only when the changes feed says that there may be something new. */
async function fetchWhenChanged<Order>(
  till: Asking,
  domain: ChangesDomain,
  path: string,
  read: Read<Order>,
): Promise<OrderQueue<Order>> {
  if (!till.cloud.token()) return noOrders()
  const answers = lastAnswers(till)
  const last = answers.get(domain) as OrderQueue<Order> | undefined
  // The gate is consulted only when there is an answer to fall back on; the first call for a
  // domain goes out regardless.
  if (last && !changesGate(till, domain)) return last
  // Begun before the request, but fetched() is called only after a good answer. A failed fetch
  // leaves the remembered list as it was, though this caller still gets the empty failure.
  const fetched = changesBegin(till, domain)
  const answer = await fetchQueue(till, path, read)
  if (answer.ok) {
    answers.set(domain, answer)
    fetched()
  }
  return answer
}

/**
 * Only the id is encoded, so a collection may hold a slash: 'kiosk/orders', 'a1b2c3d4' and 'ack'
 * give /api/pos/kiosk/orders/a1b2c3d4/ack.
 */
const pathTo = (collection: string, id: string, action: string) =>
  `/api/pos/${collection}/${encodeURIComponent(id)}/${action}`

const beingTold = perTill(() => new Map<string, Promise<Fields | null>>())

/** The same word again, while the first is still on its way, gets its answer: a list that was read meanwhile asks for it. */
function resolve(till: Asking, domain: ChangesDomain, id: string, body: object, timeoutMs?: number) {
  // Comes before the request, and also when the word is already on its way. The domain's name
  // doubles as the collection in the path.
  changesInvalidate(till, domain)
  const path = pathTo(domain, id, 'resolve')
  const words = beingTold(till)
  // The body is part of the key: accepting and rejecting the same order are two words, and both
  // are sent.
  const word = JSON.stringify([path, body])
  // The entry goes once the answer is there or has failed, so a later try is sent anew. finally()
  // runs its callback asynchronously, hence after the set() below.
  const told = words.get(word) ?? tell(till, path, body, timeoutMs).finally(() => words.delete(word))
  words.set(word, told)
  return told
}

export const fetchSelfOrders = (till: Asking) =>
  fetchWhenChanged(till, 'selforder', '/api/pos/selforder/pending', selfOrder)

export const resolveSelfOrder = async (till: Asking, id: string, action: string) =>
  okOf(await resolve(till, 'selforder', id, { action }))

export const fetchOnlineOrders = (till: Asking) =>
  fetchWhenChanged(till, 'online', '/api/pos/online/pending', onlineOrder)

export const resolveOnlineOrder = async (
  till: Asking,
  id: string,
  action: string,
  pickup_at?: string | null,
) => okOf(await resolve(till, 'online', id, { action, pickup_at }))

export const fetchKioskOrders = (till: Asking) => fetchQueue(till, '/api/pos/kiosk/pending', kioskOrder)

export async function ackKioskOrder(till: Asking, id: string): Promise<{ ok: boolean }> {
  // An id of any other shape is turned down here, with nothing sent.
  if (!/^[A-Za-z0-9-]{8,64}$/.test(id)) return { ok: false }
  return okOf(await tell(till, pathTo('kiosk/orders', id, 'ack'), {}))
}

export const fetchDeliveryOrders = (till: Asking) =>
  fetchWhenChanged(till, 'delivery', '/api/pos/delivery/orders', deliveryOrder)

/** Whether the delivery page has an order that this till cooks, by what the platforms said last. */
export const isListedDelivery = (till: Asking, id: string): boolean =>
  Boolean(till.cloud.token()) &&
  ((lastAnswers(till).get('delivery')?.orders ?? []) as DeliveryOrder[]).some(
    (order) => order.id === id && order.handled_here && ['accepted', 'confirmed'].includes(order.status),
  )

export async function resolveDeliveryOrder(
  till: Asking,
  id: string,
  action: string,
  reject_reason?: string | null,
  extra?: Record<string, unknown>,
): Promise<{ ok: boolean; reason?: string }> {
  // `extra` is spread last and would replace an action or reason of the same name. Without any
  // answer the result is `ok: false` and has no reason.
  const answer = await resolve(till, 'delivery', id, { action, reject_reason, ...extra }, 20_000)
  return { ...okOf(answer), ...reasonOf(answer) }
}

export async function fetchDeliveryStores(till: Asking): Promise<{ ok: boolean; stores: DeliveryStore[] }> {
  const answer = await ask(till, { path: '/api/pos/delivery/stores', timeoutMs: 15_000 })
  // A failure gives no stores and `ok: false`; a good answer without a list gives no stores and
  // `ok: true`.
  const stores = (recordsOf(answer?.stores) ?? []).map((store) => ({
    id: textOf(store.id),
    platform: textOf(store.platform),
    name: textOf(store.name),
    state: textOf(store.state) || 'unknown',
    prep_minutes: numberOr(store.prep_minutes, null),
  }))
  return { ok: answer !== null, stores }
}

export const setDeliveryStoreStatus = async (till: Asking, id: string, status: string, minutes?: number) =>
  okOf(await tell(till, pathTo('delivery/stores', id, 'status'), { status, minutes }, 15_000))

export const setDeliveryPrepTime = async (till: Asking, id: string, minutes: number | null) =>
  okOf(await tell(till, pathTo('delivery/stores', id, 'prep-time'), { minutes }, 15_000))

export async function fetchDeliveryAvailability(till: Asking): Promise<DeliveryAvailability> {
  const answer = await ask(till, { path: '/api/pos/delivery/availability', timeoutMs: 20_000 })
  return {
    ok: answer !== null,
    products: (itemsOf(answer?.products) ?? []).map(({ id, name, category, status }) => ({
      id: textOf(id),
      name: textOf(name),
      category: textOf(category),
      status: oneOf(status, ['available', 'unavailable', 'hidden'], 'available'),
    })),
    connections: recordsOf(answer?.connections) ?? [],
  }
}

export async function setDeliveryAvailability(
  till: Asking,
  changes: { product_id: string; status: string }[],
  replace?: boolean,
): Promise<AvailabilityAnswer> {
  const answer = await tell(till, '/api/pos/delivery/availability', { changes, replace }, 30_000)
  // Has to come before the `in` checks below, which throw on null.
  if (!answer) return { ok: false, reason: 'network_error' }
  // `queued` and `failed` appear only if the back office sent them; one that is there but
  // unreadable becomes 0.
  return {
    ...okOf(answer),
    ...reasonOf(answer),
    ...('queued' in answer && { queued: numberOr(answer.queued, 0) }),
    ...('failed' in answer && { failed: numberOr(answer.failed, 0) }),
  }
}
