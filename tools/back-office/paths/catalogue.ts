/*
 * Serves the catalogue to the tills and takes in their changes to it. A till can poll for version
 * stamps, fetch the products page by page under one revision, or pull what changed since a time.
 * Reads and writes work on the same arrays of `shop`, so a change shows in the next read. Deleted
 * products stay in their array with `active` at 0, and the paged reading leaves them out.
 */
import { type Answer, type Ask, done, type Paths, PULLED, refuse, remove, stamp, upsert } from '../answers'
import { sha256 } from '../designs'
import { priceList } from '../price-list'
import type { Item } from '../shop'

const catalogueOf = ({ shop, rev }: Ask) => ({
  ok: true,
  rev,
  generated_at: new Date().toISOString(),
  categories: shop.categories.filter(({ active }) => active !== 0),
  additions: shop.additions,
  pricing_rules: shop.pricingRules,
  product_prices: shop.productPrices,
})

/** Products in pages, all of one revision. */
function master(ask: Ask): Answer {
  const { query, shop, rev } = ask
  // A caller that already has this revision gets no products at all.
  if (query.rev === rev) return { json: { ok: true, unchanged: true, rev } }
  // `snapshot` is the revision the caller's earlier pages came from. Refusing here keeps pages of
  // two revisions from being joined into one catalogue.
  if (query.snapshot && query.snapshot !== rev) return refuse(409, 'rev_changed')
  // A missing, zero or unreadable limit gives 200, which is also the most.
  const size = Math.min(Number(query.limit) || 200, 200)
  const products = shop.products.filter(({ active }) => active !== 0)
  // The cursor is the id of the last product sent. An id that isn't found gives -1 + 1 = 0, so
  // paging starts over. With 450 products and pages of 200 the starts are 0, 200 and 400, and the
  // last page has no more, as 600 is past the end.
  const start = query.after_id ? products.findIndex(({ id }) => id === query.after_id) + 1 : 0
  const page = products.slice(start, start + size)
  const rest = {
    products: page,
    has_more: start + size < products.length,
    next_after_id: page.at(-1)?.id ?? null,
  }
  // Only the first page carries categories, additions and prices; later ones bring just products.
  if (query.after_id) return { json: { ok: true, rev, ...rest } }
  return {
    json: { ...catalogueOf(ask), paged: true, fp: `fp-${rev}`, total_products: products.length, ...rest },
  }
}

/** A till doesn't tell to which section of its menu a part belongs, nor what it costs there. */
function withSections(combo: Item, known: Item[]): Item {
  // Parts are matched by product name. The stored part is spread first, so what the till sends
  // wins and what it leaves out is kept.
  const before = (known.find(({ id }) => id === combo.id)?.items as Item[]) ?? []
  const items = (combo.items as Item[]).map((part) => ({
    ...before.find(({ product_name }) => product_name === part.product_name),
    ...part,
  }))
  return { ...combo, items }
}

/** The whole shop, or what has changed since a time. Prices always come along: they apply to what did. */
function snapshot(ask: Ask): Answer {
  // The tables in `PULLED` are filtered by time; the keys written after them come whole with each
  // pull and would win over a table of the same name.
  const { shop, query, changedSince } = ask
  return {
    json: {
      ok: true,
      server_time: stamp(),
      ...Object.fromEntries(PULLED.map((name) => [name, changedSince(name, query.since ?? '')])),
      pricing_rules: shop.pricingRules,
      product_prices: shop.productPrices,
      pos_employees: shop.employees.map(({ color, ...person }) => ({ ...person, avatar_color: color })),
      settings: shop.settings,
      employee_notifications: shop.notices,
      company: shop.company,
    },
  }
}

export const cataloguePaths: Paths = {
  'GET /api/sync/pull': snapshot,
  // Unsigned: a till that trusted this shop's key would refuse a real back office's prices later.
  'GET /api/pos/integrity/catalog': ({ shop, query }) => {
    const payload = priceList(shop)
    // Taken over the payload as it is sent, so a caller with the same digest needs no second copy.
    const digest = sha256(payload)
    if (query.have === digest) return { json: { ok: true, unchanged: true } }
    return { json: { ok: true, signed: false, payload, digest } }
  },
  'GET /api/pos/integrity/public-key': () => ({ json: { ok: true, configured: false } }),
  'GET /api/pos/sync/rev': ({ rev }) => ({ json: { ok: true, rev } }),
  'GET /api/pos/sync/master': master,
  'GET /api/pos/changes': ({ shop, rev, headers }) => {
    // One stamp for each thing that can change by itself, so a till sees which of them moved.
    const versions = {
      catalog: rev,
      peers: String(shop.peers.events.at(-1)?.id ?? 0),
      ...Object.fromEntries(
        // Another till has to hear too that an order was accepted.
        Object.entries(shop.orders).map(([name, orders]) => [
          name,
          sha256(JSON.stringify(orders)).slice(0, 12),
        ]),
      ),
    }
    // The tag holds all the stamps together: if one changes, the tag does, and otherwise the poll
    // ends in a 304 without a body.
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
    // `staff_id` tells who made the change and is taken out so that it isn't stored with the
    // product.
    upsert(shop.products, product)
    return { json: done }
  },
  // Somebody may restore it.
  'POST /api/pos/products/:id/delete': ({ shop, params: [id] }) => {
    for (const product of shop.products) if (product.id === id) product.active = 0
    return { json: done }
  },
  'GET /api/pos/combos': ({ shop }) => ({ json: { ok: true, combos: shop.combos } }),
  'POST /api/pos/combos': ({ shop, body }) => {
    for (const id of (body.deleted as string[]) ?? []) remove(shop.combos, id)
    // A till may send combos that it didn't touch; only those named in `changed` are written, so
    // the others can't overwrite newer ones.
    const changed = new Set(body.changed as string[])
    for (const combo of (body.combos as Item[]) ?? []) {
      if (changed.has(combo.id)) upsert(shop.combos, withSections(combo, shop.combos))
    }
    return { json: done }
  },
}
