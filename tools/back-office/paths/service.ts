import { randomUUID } from 'node:crypto'
import { type Answer, type Ask, done, type Paths, refuse, remove, stamp } from '../answers'
import type { Item } from '../shop'

const queue =
  (name: string) =>
  ({ shop }: Ask): Answer => {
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
    shop.received[`${name}:${id}`] = { ...order, ...body }
    return { json: done }
  }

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

const isOver = (status: unknown) => status === 'served' || status === 'cancelled'
