import type { createEscrowService } from '@zoltpos/local-db/key/escrow-service'
import { utcStamp } from '@zoltpos/pos-core/time'
import type { Desk } from '../assistance/desk'
import type { Item, Shop } from './shop'

export interface Ask {
  /** What stands in the places of the path that begin with a colon. */
  params: string[]
  query: Record<string, string>
  headers: Record<string, string>
  body: Record<string, unknown>
  shop: Shop
  /** How often the catalogue and its prices, staff and customers have changed. */
  rev: string
  /** What has changed in a part of the shop; undefined when nothing has. */
  changedSince(name: (typeof PULLED)[number], since: string, now?: string): unknown
  /** Where a customer finds what is published. */
  base: string
  escrow: ReturnType<typeof createEscrowService>
  desk: Desk
}

export interface Answer {
  status?: number
  json?: unknown
  /** In place of JSON. */
  pdf?: Buffer
  headers?: Record<string, string>
}

/** The database's own form of a time, in UTC. */
export const stamp = () => utcStamp(Date.now())

/** Nobody notes when something is changed: what differs from the last look has changed since. */
export function createHistory(shop: Shop): Ask['changedSince'] {
  const known = new Map<string, { text: string; at: string }>()
  const lookAt = (name: string, value: unknown, now: string) => {
    const text = JSON.stringify(value)
    const last = known.get(name)
    if (last?.text === text) return last.at
    known.set(name, { text, at: now })
    return now
  }
  const changedSince: Ask['changedSince'] = (name, since, now = stamp()) => {
    const part = shop[name]
    if (!BY_ITEM.has(name)) return lookAt(name, part, now) >= since ? part : undefined
    const items = (part as Item[]).filter((item) => lookAt(`${name} ${item.id}`, item, now) >= since)
    return items.length > 0 || !since ? items : undefined
  }
  for (const name of PULLED) changedSince(name, '', '2024-01-01 00:00:00')
  return changedSince
}

/** What a till asks for since a time. */
export const PULLED = [
  'categories',
  'products',
  'variants',
  'stock',
  'customers',
  'promotions',
  'modules',
] as const

/** Long lists, of which only the changed items are sent. */
const BY_ITEM = new Set<string>(['categories', 'products', 'customers'])

export const done = { ok: true }
export const refuse = (status: number, reason: string): Answer => ({ status, json: { ok: false, reason } })

/** A repeated write gets its first answer and changes nothing. */
export const once = (shop: Shop, key: string, apply: () => unknown): Answer => {
  if (!Object.hasOwn(shop.received, key)) shop.received[key] = apply()
  return { json: shop.received[key] }
}

/** The same for an act that the till names by an `Idempotency-Key`; a refusal isn't kept. */
export const onceByKey =
  (act: (ask: Ask) => Answer) =>
  (ask: Ask): Answer => {
    const { 'idempotency-key': name } = ask.headers
    const key = `key:${name}`
    if (name && Object.hasOwn(ask.shop.received, key)) return { json: ask.shop.received[key] }
    const answer = act(ask)
    return name && !answer.status ? once(ask.shop, key, () => answer.json) : answer
  }

/** Keeps a record under its own key, for a test or a person to look at. */
export const keep =
  (name: string, keyOf: (body: Record<string, unknown>) => unknown) =>
  ({ shop, body }: Ask): Answer => {
    const key = keyOf(body)
    if (typeof key !== 'string' || !key) return refuse(400, 'missing_id')
    once(shop, `${name}:${key}`, () => body)
    return { json: done }
  }

export const upsert = (list: Item[], item: Record<string, unknown>) => {
  const known = list.find(({ id }) => id === item.id)
  if (known) Object.assign(known, item)
  else list.push(item as Item)
}

export const remove = (list: Item[], id: string | undefined) => {
  const index = list.findIndex((item) => item.id === id)
  if (index >= 0) list.splice(index, 1)
}

/** By method and path; a part that begins with a colon takes anything. */
export type Paths = Record<string, (ask: Ask) => Answer>
