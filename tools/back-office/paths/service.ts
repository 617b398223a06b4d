import { randomUUID } from 'node:crypto'
import { done, type Paths, refuse, remove, stamp } from '../answers'
import type { Item } from '../shop'

export const servicePaths: Paths = {
  'GET /api/pos/tables': ({ shop }) => ({ json: { ok: true, ...shop.floor } }),
  'POST /api/pos/floor': ({ shop, body }) => {
    const updated_at = stamp()
    shop.floor = { rooms: body.rooms as Item[], tables: body.tables as Item[], updated_at }
    return { json: { ok: true, ...shop.floor } }
  },
  'GET /api/pos/kds/list': ({ shop, query }) => ({
    json: {
      ok: true,
      server_time: stamp(),
      tickets: shop.tickets.filter(
        ({ status, station }) => !isOver(status) && (!query.station || query.station === station),
      ),
    },
  }),
  'GET /api/pos/kds/history': ({ shop, query }) => ({
    json: {
      ok: true,
      server_time: stamp(),
      tickets: shop.tickets.filter(
        ({ status, station }) => isOver(status) && (!query.station || query.station === station),
      ),
    },
  }),
  'POST /api/pos/kds/push': ({ shop, body }) => {
    pushTicket(shop.tickets, body)
    return { json: done }
  },
  'POST /api/pos/kds/:id/status': ({ shop, params: [id], body }) => {
    const ticket = shop.tickets.find((each) => each.id === id)
    if (!ticket) return refuse(404, 'not_found')
    Object.assign(ticket, { status: body.status, updated_at: stamp() })
    return { json: done }
  },
  'POST /api/pos/kds/close-by-ref': ({ shop, body }) => {
    for (const ticket of shop.tickets) {
      if (String(ticket.local_ref).startsWith(`${body.ref}:`) && !isOver(ticket.status))
        ticket.status = 'served'
    }
    return { json: done }
  },
  // The kitchen's display shows other tickets than the bar's.
  'GET /api/pos/kds/config': ({ shop, headers }) => ({
    json: { ok: true, ...(shop.received[`kds:config:${headers['x-pos-token']}`] as object) },
  }),
  'POST /api/pos/kds/config': ({ shop, headers, body }) => {
    shop.received[`kds:config:${headers['x-pos-token']}`] = body
    return { json: done }
  },
}

/** A till sends all that it ever fired and not marked ready; what the cooks have finished isn't cooked again. */
function pushTicket(tickets: Item[], body: Record<string, unknown>) {
  const ref = String(body.local_ref)
  const sent = tickets.filter(({ local_ref }) => local_ref === ref || String(local_ref).startsWith(`${ref}#`))
  const isCooking = ({ status }: Item) => status === 'new' || status === 'preparing'
  const finished = sent.filter((ticket) => !isCooking(ticket)).flatMap(({ items }) => items as object[])
  const items = [...(body.items as object[])]
  for (const item of finished.map((each) => JSON.stringify(each))) {
    const index = items.findIndex((each) => JSON.stringify(each) === item)
    if (index >= 0) items.splice(index, 1)
  }
  const open = sent.find(isCooking)
  if (open) return void Object.assign(open, body, { items, local_ref: open.local_ref })
  if (!items.length) return
  const local_ref = sent.length ? `${ref}#${sent.length}` : ref
  tickets.push({
    id: randomUUID(),
    status: 'new',
    created_at: new Date().toISOString(),
    ...body,
    items,
    local_ref,
  })
  for (const { id } of tickets.filter(({ status }) => isOver(status)).slice(0, -MOST_OVER))
    remove(tickets, id)
}

const MOST_OVER = 200

const isOver = (status: unknown) => status === 'served' || status === 'cancelled'
