/*
 * Sends kitchen and bar tickets to the back office, changes their status and reads them back.
 * Reads go through kdsGet, which answers `notActivated` without a request when the till has no
 * token; the status change and saving the config check the same. Pushing a ticket and closing an
 * order go straight to the cloud door as background requests.
 */
import { fieldsOf } from '@zoltpos/pos-core/fields'
import type { Station, TicketStatus } from '@zoltpos/pos-core/kitchen-display'
import type { CloudAnswer } from '@zoltpos/till/cloud'
import type { Till } from '@zoltpos/till/till'

// The shop's one list of kitchen and bar tickets, kept by the back office.

type Cloud = Pick<Till, 'cloud'>

interface KitchenTicket {
  source: string
  table_name: string | null
  customer_name: string | null
  station: Station
  cashier?: string
  /** What holds for the whole order: "allergies". */
  note: string | null
  /** Order id, ":" and station: the till's own key of the ticket. */
  local_ref: string
  items: { name: string; qty: number; note?: string; station: string }[]
}

export type KitchenListAnswer =
  { ok: true; status: number; data: Record<string, unknown> } | Extract<CloudAnswer, { ok: false }>

/**
 * Shaped like a refused cloud answer, so callers handle it the same way; status 0 says that no
 * HTTP answer stands behind it.
 */
const notActivated = { ok: false, status: 0, reason: 'not_activated' } as const

export const kdsPush = ({ cloud }: Cloud, ticket: KitchenTicket) =>
  cloud.request({ method: 'POST', path: '/api/pos/kds/push', body: ticket, background: true })

export async function kdsSetStatus({ cloud }: Cloud, ticketId: string, status: TicketStatus) {
  if (!cloud.token()) return notActivated
  const path = `/api/pos/kds/${encodeURIComponent(ticketId)}/status`
  return cloud.request({ method: 'POST', path, body: { status } })
}

/** All tickets of an order leave the list. */
export const kdsCloseByRef = ({ cloud }: Cloud, orderId: string) =>
  cloud.request({
    method: 'POST',
    path: '/api/pos/kds/close-by-ref',
    body: { ref: orderId },
    background: true,
  })

/**
 * A refusal is passed on unchanged. In a good answer the body is reduced to its fields, so `data`
 * can be read even when the body was null.
 */
async function kdsGet({ cloud }: Cloud, path: string): Promise<KitchenListAnswer> {
  if (!cloud.token()) return notActivated
  const answer = await cloud.request({ path, timeoutMs: 8_000 })
  if (!answer.ok) return answer
  return { ok: true, status: answer.status, data: fieldsOf(answer.json) }
}

/**
 * Null, undefined and an empty text all leave the station out of the path.
 */
export const kdsListFor = (till: Cloud, station?: string | null) =>
  kdsGet(till, `/api/pos/kds/list${station ? `?station=${encodeURIComponent(station)}` : ''}`)

export function kdsHistory(till: Cloud, station: string | null | undefined, hours: unknown) {
  // `||` catches NaN and 0 alike, so "soon", 0 and 0.4, which rounds to 0, all become 24. Only
  // then is the number held within 1 to 72.
  const wanted = Math.round(Number(hours)) || 24
  const query = new URLSearchParams({
    ...(station && { station }),
    hours: String(Math.min(72, Math.max(1, wanted))),
    limit: '200',
  })
  return kdsGet(till, `/api/pos/kds/history?${query}`)
}

export const kdsConfigGet = (till: Cloud) => kdsGet(till, '/api/pos/kds/config')

export async function kdsConfigSave({ cloud }: Cloud, config: unknown) {
  if (!cloud.token()) return notActivated
  return cloud.request({ method: 'POST', path: '/api/pos/kds/config', body: config })
}

/** The open tickets as the back office sends them; an empty list on any failure. */
export async function kdsList(till: Cloud): Promise<unknown[]> {
  const answer = await kdsListFor(till)
  return answer.ok ? ticketsOf(answer.data) : []
}

/**
 * Checks only that there is a list; the tickets in it are passed on unread.
 */
export const ticketsOf = ({ tickets }: Record<string, unknown>): unknown[] =>
  Array.isArray(tickets) ? tickets : []
