/*
 * Hands guests' orders to the tills and takes in what a till decides. Orders lie in `shop.orders`
 * by channel. `answer` finds the order, asks the channel's rule what becomes of it, and then
 * merges the new fields, takes it off the list or refuses. What was answered is noted in
 * `shop.received`, so that a repeat for an order already gone is recognised. Deliveries also have
 * an owner: the till that took one keeps the others out.
 */
import { type Answer, type Ask, done, type Paths, refuse, remove } from '../answers'
import type { Item } from '../shop'

const queue =
  (name: string) =>
  ({ shop }: Ask): Answer => {
    const orders = shop.orders[name] ?? []
    return { json: { ok: true, orders, count: orders.filter(isNew).length } }
  }

/**
 * An order without a status counts as new. This only feeds the count; the lists show the other
 * orders too.
 */
const isNew = ({ status }: Item) => status === undefined || status === 'pending' || status === 'placed'

/** What an answer makes of an order; null takes it off the list. */
type Answering = (
  order: Item,
  body: Record<string, unknown>,
  till: string,
) => Partial<Item> | null | undefined

const tillOf = ({ headers }: Ask) => headers['x-pos-token'] ?? ''

/** The same answer twice is no mistake: the till asks again when it heard nothing. */
const answer =
  (name: string, follow: Answering) =>
  (ask: Ask): Answer => {
    const {
      shop,
      params: [id],
      body,
    } = ask
    const order = shop.orders[name]?.find((each) => each.id === id)
    // An order that is gone but was answered before gets a plain yes; only an id never answered is
    // unknown.
    if (!order) return id && shop.received[`${name}:${id}`] ? { json: done } : refuse(404, 'not_found')
    const next = follow(order, body, tillOf(ask))
    // Undefined is a refusal, unlike null, and it returns before anything is written.
    if (next === undefined) return refuse(409, 'order_changed')
    // Keeps the order as it was before the change, with the till's answer on top. For an order
    // that is then removed, this is what a repeat is recognised by.
    shop.received[`${name}:${id}`] = { ...order, ...body }
    if (next === null) remove(shop.orders[name]!, id)
    else Object.assign(order, next)
    return { json: done }
  }

/**
 * Ready and reject both end it; any other action confirms. A pickup time of 19:30 is stored as
 * 19:30:00, and without one the order keeps the time it had.
 */
const online: Answering = (_, { action, pickup_at }) => {
  if (action === 'ready' || action === 'reject') return null
  return { status: 'confirmed', ...(pickup_at ? { pickup_at: `${pickup_at}:00` } : {}) }
}

/** Several tills see the same orders; the first that takes one has it. */
const deliveries = (ask: Ask): Answer => {
  // `handled_by` is a till's token, so it is taken out and replaced by two flags, seen from the
  // asking till. Both are false while nobody has the order.
  const orders = (ask.shop.orders.delivery ?? []).map(({ handled_by, ...order }) => ({
    ...order,
    handled_here: handled_by === tillOf(ask),
    handled_elsewhere: Boolean(handled_by) && handled_by !== tillOf(ask),
  }))
  return { json: { ok: true, orders, count: orders.filter(isNew).length } }
}

/** Until then its courier doesn't know that it can be fetched, paid or not. */
const isFetchable = (stage: unknown) => stage === 'ready_for_collection' || stage === 'collected'

const delivery: Answering = (order, { action, stage }, till) => {
  const { status, asap, handled_by, platform, paid, prep_stage } = order
  // An order that nobody has yet passes; one held by another till is refused whatever the action.
  if (handled_by && handled_by !== till) return undefined
  const isOpen = status === 'placed' || status === 'accepted' || status === 'confirmed'
  // An order for as soon as possible is confirmed at once. One for later is only accepted and
  // waits for its own confirm.
  if (action === 'accept')
    return status === 'placed' ? { status: asap ? 'confirmed' : 'accepted', handled_by: till } : undefined
  if (action === 'confirm') return { status: 'confirmed' }
  if (action === 'reject') return isOpen ? { status: 'rejected' } : undefined
  // A paid order leaves the list as soon as it can be fetched; until then only its stage is noted.
  if (action === 'prep_stage') return paid && isFetchable(stage) ? null : { prep_stage: stage }
  // The reverse case: paid while still in preparation, an order of this platform stays with `paid`
  // set, and the later stage `ready_for_collection` takes it off. Orders of other platforms go
  // with the payment.
  if (action === 'paid') return platform === 'deliveroo' && !isFetchable(prep_stage) ? { paid: true } : null
  // Any other action just claims the order for this till.
  return { handled_by: till, synced: action === 'sync' }
}

export const guestPaths: Paths = {
  'GET /api/pos/selforder/pending': queue('selforder'),
  'POST /api/pos/selforder/:id/resolve': answer('selforder', () => null),
  'GET /api/pos/online/pending': queue('online'),
  'POST /api/pos/online/:id/resolve': answer('online', online),
  'GET /api/pos/kiosk/pending': queue('kiosk'),
  'POST /api/pos/kiosk/orders/:id/ack': answer('kiosk', () => null),
  'GET /api/pos/delivery/orders': deliveries,
  'POST /api/pos/delivery/:id/resolve': answer('delivery', delivery),
  'GET /api/pos/delivery/stores': ({ shop }) => ({ json: { ok: true, stores: shop.deliveryStores } }),
  'POST /api/pos/delivery/stores/:id/status': ({ shop, params: [id], body }) => {
    const store = shop.deliveryStores.find((each) => each.id === id)
    if (!store) return refuse(404, 'not_found')
    // Whatever isn't PAUSED opens the store again.
    store.state = body.status === 'PAUSED' ? 'paused' : 'online'
    return { json: done }
  },
  'POST /api/pos/delivery/stores/:id/prep-time': ({ shop, params: [id], body }) => {
    const store = shop.deliveryStores.find((each) => each.id === id)
    if (!store) return refuse(404, 'not_found')
    store.prep_minutes = body.minutes
    return { json: done }
  },
  'GET /api/pos/delivery/availability': ({ shop }) => ({
    json: {
      ok: true,
      connections: [],
      products: shop.products
        .filter(({ active }) => active !== 0)
        .map(({ id, name, category_id }) => ({
          id,
          name,
          category: shop.categories.find((category) => category.id === category_id)?.name ?? '',
          status: shop.offMenu[id] ?? 'available',
        })),
    },
  }),
  'POST /api/pos/delivery/availability': ({ shop, body }) => {
    // With `replace` the changes are the whole list: a product not named in them falls back to
    // `available`.
    if (body.replace) shop.offMenu = {}
    for (const { product_id, status } of body.changes as { product_id: string; status: string }[])
      shop.offMenu[product_id] = status
    return { json: done }
  },
}
