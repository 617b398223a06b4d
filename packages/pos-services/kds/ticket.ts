import { storedList } from '@zoltpos/local-db/stored-json'
import { fieldsOf } from '@zoltpos/pos-core/fields'
import {
  type KdsItem,
  type KdsTicket,
  type Station,
  TICKET_STATUSES,
  type TicketStatus,
} from '@zoltpos/pos-core/kitchen-display'
import { WEIGHT } from '@zoltpos/pos-core/weight'

/** The same as the back office sends it, for the kitchen page of a till. */
export type CloudTicket = Partial<KdsTicket> & { id: string; mine?: boolean }

export const isTicketStatus = (value: unknown): value is TicketStatus =>
  TICKET_STATUSES.some((status) => status === value)

export const isOpenTicket = ({ status }: KdsTicket) => status !== 'served' && status !== 'cancelled'

/** What can't be read as a ticket is left out. */
export function normalizeTickets(value: unknown): KdsTicket[] {
  return (Array.isArray(value) ? value : []).map(normalizeTicket).filter((ticket) => ticket !== null)
}

function normalizeTicket(value: unknown): KdsTicket | null {
  const ticket = fieldsOf(value)
  const id = str(ticket.id)
  if (!id) return null
  const status = String(ticket.status ?? '').toLowerCase()
  return {
    id,
    source: (str(ticket.source) ?? 'dine_in').replaceAll('-', '_'),
    table_name: str(ticket.table_name),
    customer_name: str(ticket.customer_name),
    station: stationOf(ticket.station),
    status: isTicketStatus(status) ? status : 'new',
    items: itemsOf(ticket.items),
    note: str(ticket.note),
    local_ref: str(ticket.local_ref),
    created_at: str(ticket.created_at),
    updated_at: str(ticket.updated_at),
    ready_at: str(ticket.ready_at),
    served_at: str(ticket.served_at),
    register: str(ticket.register),
    cashier: str(ticket.cashier),
  }
}

const str = (value: unknown) => String(value ?? '').trim() || null

const stationOf = (value: unknown): Station =>
  String(value ?? '')
    .trim()
    .toLowerCase() === 'bar'
    ? 'bar'
    : 'kitchen'

export function itemsOf(value: unknown): KdsItem[] {
  const items: unknown[] = typeof value === 'string' ? storedList(value) : Array.isArray(value) ? value : []
  return items.flatMap((item) => {
    const { name, qty, note, notes } = fieldsOf(item)
    const title = str(name)
    return title ? [{ name: title, qty: wholeQty(qty), note: str(note ?? notes) }] : []
  })
}

/** Two menus have "2 x Soup", one of them "Soup". */
export const eachOf = (name: string) => name.replace(/(?<=[(,] ?)[\d.]+ x /g, '')

/** Meat that was weighed again has another weight. */
export const dishOf = (name: string) => eachOf(name).replace(WEIGHT, '')

/** Weighed goods are one piece, or a few. */
export const wholeQty = (qty: unknown) => Math.max(1, Math.round(Number(qty)) || 1)

/** Lines added to an order that the kitchen already has. */
export const isDeltaTicket = ({ local_ref }: KdsTicket) => /:[^:#]*#\d+$/.test(local_ref ?? '')
