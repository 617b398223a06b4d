/*
 * Serves the floor plan and the kitchen tickets from the shop object. A pushed order goes through
 * pushTicket: takeOut first sets its dishes against what finished tickets already hold, and the
 * remainder lands on the ticket still cooking or on a new one. The push, list and status paths
 * share marks in shop.received, one per ticket and till token, that tell who sent what. A status
 * that is neither cooking nor over counts as finished but stays on the list.
 */
import { randomUUID } from 'node:crypto'
import { dishOf } from '@zoltpos/pos-services/kds/ticket'
import { type Ask, done, type Paths, refuse, remove, stamp } from '../answers'
import type { Item } from '../shop'

export const servicePaths: Paths = {
  'GET /api/pos/tables': ({ shop }) => ({ json: { ok: true, ...shop.floor } }),
  'POST /api/pos/floor': ({ shop, body }) => {
    const updated_at = stamp()
    shop.floor = { rooms: body.rooms as Item[], tables: body.tables as Item[], updated_at }
    return { json: { ok: true, ...shop.floor } }
  },
  'GET /api/pos/kds/list': ({ shop, query, headers }) => ({
    json: {
      ok: true,
      server_time: stamp(),
      tickets: shop.tickets
        .filter(({ status, station }) => !isOver(status) && (!query.station || query.station === station))
        .map((ticket) => ({ ...ticket, mine: shop.received[sentKey(ticket, headers)] === true })),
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
  'POST /api/pos/kds/push': ({ shop, body, headers }) => {
    const ticket = pushTicket(shop.tickets, body)
    if (ticket) shop.received[sentKey(ticket, headers)] = true
    return { json: done }
  },
  'POST /api/pos/kds/:id/status': ({ shop, params: [id], body, headers }) => {
    const ticket = shop.tickets.find((each) => each.id === id)
    if (!ticket) return refuse(404, 'not_found')
    // What a till that serves the order has marked ready, none of them sends again.
    const left_out = isCooking(ticket) ? shop.received[sentKey(ticket, headers)] === true : ticket.left_out
    // isCooking reads the status that this line overwrites, so left_out has to be worked out
    // before it.
    Object.assign(ticket, { status: body.status, updated_at: stamp(), left_out })
    return { json: done }
  },
  'POST /api/pos/kds/close-by-ref': ({ shop, body }) => {
    // The colon keeps ref 12 from closing 123:1 along with 12:1. What still cooks ends as
    // cancelled, anything else that isn't over as served.
    for (const ticket of shop.tickets) {
      if (String(ticket.local_ref).startsWith(`${body.ref}:`) && !isOver(ticket.status))
        ticket.status = isCooking(ticket) ? 'cancelled' : 'served'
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

const sentKey = ({ id }: Item, headers: Ask['headers']) => `kds:sent:${id}:${headers['x-pos-token']}`

/**
 * A till sends all that it ever fired and not marked ready. What the cooks have finished isn't cooked again, also when it
 * got another note since: that stands on the finished ticket then.
 */
function pushTicket(tickets: Item[], body: Record<string, unknown>): Item | undefined {
  const ref = String(body.local_ref)
  // Later tickets of an order carry # and a number: ref 7 finds 7 and 7#1, but not 71.
  const sent = tickets.filter(({ local_ref }) => local_ref === ref || String(local_ref).startsWith(`${ref}#`))
  // takeOut lowers qty on these copies, so the request's own dishes keep theirs.
  const items = (body.items as Dish[]).map((dish) => ({ ...dish }))
  for (const ticket of sent) {
    // Dishes on a cancelled ticket don't count as made, so they stay in items and are cooked again
    // if the till still sends them.
    if (isCooking(ticket) || ticket.status === 'cancelled' || ticket.left_out) continue
    ticket.items = (ticket.items as Dish[]).flatMap((dish) => takeOut(items, dish))
    const { note, table_name, customer_name } = body
    Object.assign(ticket, { note, table_name, customer_name })
  }
  const left = items.filter(({ qty }) => qty > 0)
  const open = sent.find(isCooking)
  if (open) {
    const status = left.length ? open.status : 'cancelled'
    // The later object wins: without local_ref at the end, body would turn 7#1 back into 7.
    return Object.assign(open, body, { items: left, status, local_ref: open.local_ref })
  }
  if (!left.length) return
  const ticket = {
    id: randomUUID(),
    status: 'new',
    created_at: new Date().toISOString(),
    ...body,
    items: left,
    local_ref: sent.length ? `${ref}#${sent.length}` : ref,
  }
  tickets.push(ticket)
  // With 203 tickets over, slice yields the three pushed first; with 200 or fewer, none.
  for (const { id } of tickets.filter(({ status }) => isOver(status)).slice(0, -MOST_OVER))
    remove(tickets, id)
  return ticket
}

interface Dish {
  name: string
  qty: number
  note?: string
  /** Its till has taken it off since: who orders another one gets another one. */
  off?: true
}

/** A finished dish as the till sends it now; as it was when the till has taken it off. */
function takeOut(items: Dish[], dish: Dish): Dish[] {
  if (dish.off) return [dish]
  const same = items.filter(({ name }) => dishOf(name) === dishOf(dish.name))
  const taken: Dish[] = []
  let { qty } = dish
  const likeness = ({ name, note }: Dish) => Number(note === dish.note) + Number(name === dish.name)
  // An item with the same name and note is used up first, then one that shares only one of them.
  for (const item of same.toSorted((a, b) => likeness(b) - likeness(a))) {
    const units = Math.min(qty, item.qty)
    if (units <= 0) continue
    qty -= units
    item.qty -= units
    taken.push({ ...item, qty: units })
  }
  // Of 3 finished and 2 sent now, 2 are taken and 1 stays on the ticket as off, which later pushes
  // leave alone.
  return qty > 0 ? [...taken, { ...dish, qty, off: true }] : taken
}

const MOST_OVER = 200

const isCooking = ({ status }: Item) => status === 'new' || status === 'preparing'

const isOver = (status: unknown) => status === 'served' || status === 'cancelled'
