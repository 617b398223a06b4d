/*
 * Plays the back office for tills: a table leads from method and path to a handler, which takes a
 * request already split into its parts and returns the answer for the caller to send. Handlers
 * read and change one shop object directly, so what one call writes the next one reads. Catalogue
 * records are overwritten in place, while events and other keyed records are filed under
 * shop.received, most of them so that a repeat changes nothing. A revision travels with the
 * catalogue and lets a till skip an unchanged one or notice a change between two pages.
 */
import { randomUUID } from 'node:crypto'
import type { Item, Shop } from './shop'

export interface Ask {
  /** What stands in the places of the path that begin with a colon. */
  params: string[]
  /**
   * Values are text or absent, so numbers are converted and defaults filled in where they are
   * used.
   */
  query: Record<string, string>
  /**
   * Names are looked up in lower case, the way Node delivers them.
   */
  headers: Record<string, string>
  /**
   * The values are unknown to the compiler; each handler checks or casts the fields it uses.
   */
  body: Record<string, unknown>
  /**
   * The live object, not a copy: a handler's change stays.
   */
  shop: Shop
  /** How often the catalogue and its prices, staff and customers have changed. */
  rev: string
  /** The address under which the back office was asked. */
  base: string
}

/**
 * What a handler hands back. Successes leave the status out; refusals and the 304 set it.
 */
export interface Answer {
  status?: number
  json?: unknown
  headers?: Record<string, string>
}

/**
 * Shared by all plain successes and even stored as a first answer by the loyalty path, so it must
 * never be changed.
 */
const done = { ok: true }
const refuse = (status: number, reason: string): Answer => ({ status, json: { ok: false, reason } })

/** A repeated write gets its first answer and changes nothing. */
const once = (shop: Shop, key: string, apply: () => unknown): Answer => {
  // Asks whether the key exists, not whether its value is truthy, so a stored null still counts as
  // received. If apply throws, nothing is stored and the next attempt runs it again.
  if (!Object.hasOwn(shop.received, key)) shop.received[key] = apply()
  return { json: shop.received[key] }
}

/** Keeps a record under its own key, for a test or a person to look at. */
const keep =
  (name: string, keyOf: (body: Record<string, unknown>) => unknown) =>
  ({ shop, body }: Ask): Answer => {
    const key = keyOf(body)
    // Only a text that is not empty will do as a key; a number is refused as well.
    if (typeof key !== 'string' || !key) return refuse(400, 'missing_id')
    // The first body stays, even if a later one with the same key differs. The name in front keeps
    // kinds apart, so a closure and a cash movement may share an id.
    once(shop, `${name}:${key}`, () => body)
    return { json: done }
  }

/**
 * Merges into the known record, so fields the caller leaves out keep their value. An unknown one
 * is added at the end.
 */
const upsert = (list: Item[], item: Record<string, unknown>) => {
  const known = list.find(({ id }) => id === item.id)
  if (known) Object.assign(known, item)
  else list.push(item as Item)
}

const remove = (list: Item[], id: string | undefined) => {
  const index = list.findIndex((item) => item.id === id)
  // An unknown id must do nothing: findIndex gives -1 for it, and splice at -1 would take out the
  // last record.
  if (index >= 0) list.splice(index, 1)
}

/**
 * The part that the full snapshot and the first page of products have in common.
 */
const catalogueOf = ({ shop, rev }: Ask) => ({
  ok: true,
  rev,
  generated_at: new Date().toISOString(),
  categories: shop.categories,
  additions: shop.additions,
  pricing_rules: shop.pricingRules,
  product_prices: shop.productPrices,
})

/** Products in pages, all of one revision. */
function master(ask: Ask): Answer {
  const { query, shop, rev } = ask
  // A till that already holds this revision is spared the products altogether.
  if (query.rev === rev) return { json: { ok: true, unchanged: true, rev } }
  // While paging, the till names the revision it began with. If that has changed, it must start
  // over, or it would mix products of two revisions.
  if (query.snapshot && query.snapshot !== rev) return refuse(409, 'rev_changed')
  // A limit that is missing, zero or not a number becomes 200, which is also the most a page can
  // hold.
  const size = Math.min(Number(query.limit) || 200, 200)
  // Only an explicit 0 hides a product; one without the field counts as active.
  const products = shop.products.filter(({ active }) => active !== 0)
  // Starts behind the named product: if it stands at index 199, the page begins at 200. An id that
  // is not found gives -1 + 1 = 0, the beginning.
  const start = query.after_id ? products.findIndex(({ id }) => id === query.after_id) + 1 : 0
  const page = products.slice(start, start + size)
  // With 450 products and pages of 200 the starts are 0, 200 and 400; on the last, 400 + 200 is
  // not below 450, so has_more is false.
  const rest = {
    products: page,
    has_more: start + size < products.length,
    next_after_id: page.at(-1)?.id ?? null,
  }
  // Later pages carry products only; the rest of the catalogue and the total came with the first.
  if (query.after_id) return { json: { ok: true, rev, ...rest } }
  return {
    json: { ...catalogueOf(ask), paged: true, fp: `fp-${rev}`, total_products: products.length, ...rest },
  }
}

/**
 * Everything in one answer. Unlike the paged variant it includes inactive products, and it sends
 * an employee's color under the name avatar_color.
 */
const snapshot = (ask: Ask): Answer => {
  const { shop } = ask
  return {
    json: {
      ...catalogueOf(ask),
      server_time: new Date().toISOString().slice(0, 19).replace('T', ' '),
      products: shop.products,
      variants: shop.variants,
      stock: shop.stock,
      customers: shop.customers,
      pos_employees: shop.employees.map(({ color, ...person }) => ({ ...person, avatar_color: color })),
      settings: shop.settings,
      promotions: shop.promotions,
      modules: shop.modules,
      employee_notifications: shop.notices,
      company: shop.company,
    },
  }
}

const receipt = ({ shop, body, base }: Ask): Answer => {
  const id = body.local_receipt_id
  if (typeof id !== 'string' || !id) return refuse(400, 'missing_id')
  // A receipt that is uploaded again keeps its token, so an address already handed out still leads
  // to it.
  const token = shop.receipts[id]?.token ?? randomUUID()
  // Later spreads win: the new body updates the stored fields, and id and token come last so that
  // the body cannot replace them.
  shop.receipts[id] = { ...shop.receipts[id], ...body, id, token }
  return { json: { ok: true, token, url: `${base}/r/${token}` } }
}

const queue =
  (name: string) =>
  ({ shop }: Ask): Answer => {
    // A queue nobody has filled yet counts as empty.
    const orders = shop.orders[name] ?? []
    return { json: { ok: true, orders, count: orders.length } }
  }

/** The order leaves its queue; what was answered stays with it. */
const resolve =
  (name: string) =>
  ({ shop, params: [id], body }: Ask): Answer => {
    const order = shop.orders[name]?.find((each) => each.id === id)
    if (!order) return refuse(404, 'not_found')
    remove(shop.orders[name]!, id)
    // Filed after the order has left the queue, so a second resolve finds nothing and gets a 404
    // instead of overwriting this.
    shop.received[`${name}:${id}`] = { ...order, ...body }
    return { json: done }
  }

/** Without a till's token. */
export const OPEN_PATHS = new Set(['GET /api/health', 'GET /r/:token'])

/**
 * Keys are the method, a space and the path pattern. Places with a colon are handed over by
 * position, which is why handlers take the first of params as their id or token.
 */
export const PATHS: Record<string, (ask: Ask) => Answer> = {
  'GET /api/health': () => ({ json: done }),
  'GET /r/:token': ({ shop, params: [token] }) => {
    // Receipts are stored under the till's id, so the token has to be searched for.
    const found = Object.values(shop.receipts).find((each) => each.token === token)
    return found ? { json: found } : refuse(404, 'not_found')
  },
  'GET /api/storeserver/discover': () => ({ json: { ok: true, servers: [] } }),

  'GET /api/sync/pull': snapshot,
  'GET /api/pos/sync/rev': ({ rev }) => ({ json: { ok: true, rev } }),
  'GET /api/pos/sync/master': master,
  'GET /api/pos/employees': ({ shop }) => ({
    json: { ok: true, employees: shop.employees, supervisor_actions: shop.supervisorActions },
  }),
  'GET /api/pos/changes': ({ shop, rev, headers }) => {
    // One text per thing a till watches. A queue with orders a and b reads 'a,b', so an arrival or
    // a departure changes it, but an edit inside an order does not.
    const versions = {
      catalog: rev,
      ...Object.fromEntries(
        Object.entries(shop.orders).map(([name, orders]) => [name, orders.map(({ id }) => id).join(',')]),
      ),
    }
    // The tag is the versions themselves, encoded to fit a header. Its quotes are part of it, so
    // the till must send it back with them.
    const etag = `"${Buffer.from(JSON.stringify(versions)).toString('base64url')}"`
    if (headers['if-none-match'] === etag) return { status: 304 }
    return { json: { ok: true, versions, next_poll_ms: 5000 }, headers: { ETag: etag } }
  },

  'POST /api/pos/categories': ({ shop, body }) => {
    upsert(shop.categories, body)
    return { json: done }
  },
  'POST /api/pos/categories/:id/delete': ({ shop, params: [id] }) => {
    remove(shop.categories, id)
    return { json: done }
  },
  'POST /api/pos/products': ({ shop, body: { staff_id: _, ...product } }) => {
    // The staff_id was split off above, so it does not end up in the product.
    upsert(shop.products, product)
    return { json: done }
  },
  'POST /api/pos/products/:id/delete': ({ shop, params: [id] }) => {
    remove(shop.products, id)
    return { json: done }
  },
  'GET /api/pos/combos': ({ shop }) => ({ json: { ok: true, combos: shop.combos } }),
  'POST /api/pos/combos': ({ shop, body }) => {
    // Deletions go first, so a combo that is in both lists is there afterwards.
    for (const id of (body.deleted as string[]) ?? []) remove(shop.combos, id)
    for (const combo of (body.combos as Item[]) ?? []) upsert(shop.combos, combo)
    return { json: done }
  },

  'POST /api/pos/receipts/upload': receipt,
  'POST /api/pos/receipts/void': ({ shop, body }) => {
    // Voiding marks the receipt and keeps it. An unknown one is no error; the answer says found:
    // false.
    const found = shop.receipts[String(body.local_receipt_id)]
    if (found) Object.assign(found, { voided: true, void_reason: body.reason })
    return { json: { ok: true, found: !!found } }
  },
  'POST /api/pos/receipts/payment-correction': keep('correction', ({ correction_id }) => correction_id),
  'POST /api/pos/closure': keep('closure', ({ id }) => id),
  'GET /api/pos/z-auto': () => ({ json: { ok: true, enabled: true, time: '23:59' } }),
  'POST /api/pos/z-auto/event': keep('z-auto', ({ z_id }) => z_id),
  'POST /api/pos/item-cancellation': keep('cancelled line', ({ id }) => id),
  'POST /api/pos/cancelled-ticket': keep('cancelled ticket', ({ id }) => id),
  'POST /api/pos/cash-movement': keep('cash movement', ({ id }) => id),
  'POST /api/pos/activity': ({ shop, body }) => {
    // Each event is filed singly, so a batch sent again with new events in it adds just those.
    for (const event of (body.events as Item[]) ?? []) once(shop, `activity:${event.id}`, () => event)
    return { json: done }
  },
  'POST /api/pos/integrity/events': ({ shop, body }) => {
    for (const event of (body.events as Item[]) ?? []) once(shop, `integrity:${event.id}`, () => event)
    return { json: done }
  },
  'POST /api/pos/retire': () => ({ json: done }),
  'POST /api/pos/me/sync': () => ({ json: done }),
  'GET /api/pos/peers': () => ({ json: { ok: true, states: [], events: [], max_event_id: 0 } }),
  'POST /api/pos/peers/broadcast': () => ({ json: done }),

  'GET /api/pos/customers': ({ shop, query }) => {
    // The text is sought in the whole record as JSON, field names included. An empty search
    // matches every customer.
    const wanted = (query.search ?? '').toLowerCase()
    const customers = shop.customers.filter((each) => JSON.stringify(each).toLowerCase().includes(wanted))
    return { json: { ok: true, customers } }
  },
  'POST /api/pos/customers': ({ shop, body }) => {
    upsert(shop.customers, body)
    return { json: done }
  },
  'POST /api/customers/:id/erase': ({ shop, params: [id] }) => {
    remove(shop.customers, id)
    return { json: done }
  },
  'POST /api/pos/loyalty/adjust': ({ shop, body }) =>
    once(shop, `loyalty:${body.op_id}`, () => {
      // A delta is added, not set, so a repeat would count twice: with 10 points and a delta of 5,
      // the same op_id sent again leaves 15.
      const found = shop.customers.find(({ id }) => id === body.customer_id)
      if (found) found.loyalty_points = Number(found.loyalty_points) + Number(body.delta)
      return done
    }),

  'GET /api/pos/tables': ({ shop }) => ({ json: { ok: true, ...shop.floor } }),
  'POST /api/pos/floor': ({ shop, body }) => {
    const updated_at = new Date().toISOString().slice(0, 19).replace('T', ' ')
    // The floor is replaced as a whole; a room or table that is not sent is gone.
    shop.floor = { rooms: body.rooms as Item[], tables: body.tables as Item[], updated_at }
    return { json: { ok: true, ...shop.floor } }
  },
  'POST /api/pos/notifications/read': ({ shop, body }) => {
    const now = new Date().toISOString()
    for (const notice of shop.notices) {
      // The first time of reading stays when a notice is reported again.
      if ((body.ids as string[]).includes(notice.id)) notice.read_at ??= now
    }
    return { json: done }
  },
  'GET /api/pos/employee-prefs': ({ shop, query }) => ({
    json: { ok: true, prefs: shop.received[`prefs:${query.employee_id}`] ?? null },
  }),
  'POST /api/pos/employee-prefs': ({ shop, body }) => {
    // Here the last write wins, as with the time clock entries below: no first answer is kept.
    shop.received[`prefs:${body.employee_id}`] = body.prefs
    return { json: done }
  },
  'POST /api/pos/timeclock': ({ shop, body }) => {
    for (const entry of (body.entries as Item[]) ?? []) shop.received[`timeclock:${entry.id}`] = entry
    return { json: done }
  },

  'GET /api/pos/kds/list': ({ shop, query }) => ({
    json: {
      ok: true,
      tickets: shop.tickets.filter(
        ({ status, station }) => !isOver(status) && (!query.station || query.station === station),
      ),
    },
  }),
  'GET /api/pos/kds/history': ({ shop, query }) => ({
    json: {
      ok: true,
      tickets: shop.tickets.filter(
        ({ status, station }) => isOver(status) && (!query.station || query.station === station),
      ),
    },
  }),
  'POST /api/pos/kds/push': ({ shop, body }) => {
    const known = shop.tickets.find(({ local_ref }) => local_ref === body.local_ref)
    // The same local_ref updates its ticket, whose status changes only if the body brings one. A
    // new ticket starts with defaults that the body may override.
    if (known) Object.assign(known, body)
    else shop.tickets.push({ id: randomUUID(), status: 'new', created_at: new Date().toISOString(), ...body })
    return { json: done }
  },
  'POST /api/pos/kds/:id/status': ({ shop, params: [id], body }) => {
    const ticket = shop.tickets.find((each) => each.id === id)
    if (!ticket) return refuse(404, 'not_found')
    ticket.status = body.status
    return { json: done }
  },
  'POST /api/pos/kds/close-by-ref': ({ shop, body }) => {
    for (const ticket of shop.tickets) {
      // The colon belongs to the match: without it, ref 12 would also close the tickets of 123.
      // Cancelled tickets are left as they are.
      if (String(ticket.local_ref).startsWith(`${body.ref}:`) && !isOver(ticket.status))
        ticket.status = 'served'
    }
    return { json: done }
  },
  'GET /api/pos/kds/config': ({ shop }) => ({
    json: { ok: true, ...(shop.received['kds:config'] as object) },
  }),
  'POST /api/pos/kds/config': ({ shop, body }) => {
    shop.received['kds:config'] = body
    return { json: done }
  },

  'GET /api/pos/selforder/pending': queue('selforder'),
  'POST /api/pos/selforder/:id/resolve': resolve('selforder'),
  'GET /api/pos/online/pending': queue('online'),
  'POST /api/pos/online/:id/resolve': resolve('online'),
  'GET /api/pos/kiosk/pending': queue('kiosk'),
  'POST /api/pos/kiosk/orders/:id/ack': resolve('kiosk'),
  'GET /api/pos/delivery/orders': queue('delivery'),
  'POST /api/pos/delivery/:id/resolve': resolve('delivery'),
}

/**
 * Stands below the table that uses it, which works because the handlers run only after the module
 * has loaded. Any status but these two counts as open.
 */
const isOver = (status: unknown) => status === 'served' || status === 'cancelled'
