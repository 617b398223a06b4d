import { ageMs } from '@zoltpos/pos-core/age'
import type { PeerNews } from '@zoltpos/pos-core/events'
import { fieldsOf, isRecord, textOf } from '@zoltpos/pos-core/fields'
import { create } from 'zustand'
import { formatMoney } from '../format/money'
import { api } from '../shell/api'
import { translator } from '../shell/i18n/translator'
import { uiNews } from './unread'

/** A table that another till holds, with its order. */
export interface PeerTable {
  occupied: boolean
  order_id?: string
  /** The other till's name. */
  by?: string
  table_name?: string
  total?: number
  guests?: number
  items?: Record<string, unknown>[]
  /** Counts the order's changes. Until 1.3: tills of 1.1 don't. */
  revision?: number
  [field: string]: unknown
}

const LAN_FRESHNESS_MS = 12_000
const ENDED_KEPT = 200

interface Known {
  tables: ReadonlyMap<string, PeerTable>
  /** Where the entry came from, and when the local network last saw the table occupied. */
  source: ReadonlyMap<string, 'lan' | 'cloud'>
  lanSeenAt: ReadonlyMap<string, number>
}

interface PeerTables extends Known {
  /** Counts the messages that were applied. */
  pulse: number
  lastNotice: string | null
  syncEnabled: boolean
  /** Orders that other tills closed, oldest first. */
  endedOrders: string[]
  /** What this till has just given up because another one did. */
  cancelledOrders: string[]
  setSyncEnabled(on: boolean): void
  applyFromPeer(news: Partial<PeerNews>): void
  /** Nobody holds it any more. */
  forget(tableId: string): void
}

export const usePeerTablesStore = create<PeerTables>((set, get) => ({
  tables: new Map(),
  source: new Map(),
  lanSeenAt: new Map(),
  pulse: 0,
  lastNotice: null,
  syncEnabled: true,
  endedOrders: [],
  cancelledOrders: [],
  setSyncEnabled: (syncEnabled) => set(syncEnabled ? { syncEnabled } : { syncEnabled, tables: new Map() }),
  forget: (tableId) =>
    set(({ tables }) => ({ tables: new Map([...tables].filter(([id]) => id !== tableId)) })),
  applyFromPeer(news) {
    if (news.moneyLeft) {
      const amount = formatMoney(news.moneyLeft)
      uiNews('error', translator.t('tables.paid_twice', { amount, table: news.moneyLeftAt }))
    }
    const { syncEnabled, endedOrders, pulse, lastNotice } = get()
    if (!syncEnabled) return
    const { known, notice, ended } = mergePeerTables(get(), news, Date.now())
    set({
      ...known,
      cancelledOrders: news.cancelled ?? [],
      pulse: pulse + 1,
      lastNotice: notice ?? lastNotice,
      endedOrders: ended.length
        ? [...endedOrders.filter((id) => !ended.includes(id)), ...ended].slice(-ENDED_KEPT)
        : endedOrders,
    })
  },
}))

/** Orders that are over, tables that were left, and what the cashier reads of it. */
function readEvents({ events = [], clocksDiffer }: Partial<PeerNews>) {
  const ended = new Set<string>()
  const left = new Set<string>()
  let notice = clocksDiffer ? translator.t('tables.clocks_differ', { count: clocksDiffer }) : null
  for (const { event_type, payload } of events) {
    const told = fieldsOf(payload)
    const [endedId, status] =
      event_type === 'order.ended' ? [told.order_id, told.status] : [told.ended_order_id, told.ended_status]
    // Whether a cancelled one is over here too, the main process knows.
    if (textOf(endedId) && status !== 'cancelled') ended.add(textOf(endedId))
    const id = textOf(told.table_id)
    if (event_type !== 'table.changed' || !id) continue
    if (!told.occupied) left.add(id)
    notice = translator.t(told.occupied ? 'tables.peer_notice_opened' : 'tables.peer_notice_released', {
      who: textOf(told.by) || translator.t('tables.peer_notice_someone'),
      table: textOf(told.table_name) || id,
    })
  }
  return { ended: [...ended], left, notice }
}

function mergePeerTables(before: Known, news: Partial<PeerNews>, now: number) {
  const tables = new Map(before.tables)
  const source = new Map(before.source)
  const lanSeenAt = new Map(before.lanSeenAt)
  const forget = (id: string) => {
    tables.delete(id)
    source.delete(id)
    lanSeenAt.delete(id)
  }
  const from = news.complete || news.silent ? 'cloud' : 'lan'
  const states = (news.states ?? []).filter((state) => state.entity_type === 'table')
  const occupied = new Set(states.filter((state) => state.payload).map((state) => state.entity_id))
  const { ended, left, notice } = readEvents(news)
  for (const id of left) if (!occupied.has(id)) forget(id)
  for (const { entity_id: id, payload } of states) {
    if (!isRecord(payload)) {
      forget(id)
      continue
    }
    const table = payload as PeerTable
    if (from === 'lan') lanSeenAt.set(id, now)
    if (news.silent) lanSeenAt.delete(id)
    const present = tables.get(id)
    // The cloud may still tell how a table stood before the internet failed. Of one source, its latest word counts.
    const older = present?.order_id === table.order_id && (table.revision ?? 0) < (present?.revision ?? 0)
    if (older && source.get(id) !== from) continue
    tables.set(id, table)
    source.set(id, from)
  }
  if (news.complete) {
    for (const id of tables.keys())
      if (!occupied.has(id) && ageMs(lanSeenAt.get(id) ?? 0, now) >= LAN_FRESHNESS_MS) forget(id)
  }
  return { known: { tables, source, lanSeenAt }, notice, ended }
}

/** A shop that doesn't share its tables sees none of the others', from the first moment on. */
export async function startTableSharing() {
  const shared = await api.getSetting('peer_sync_enabled').catch(() => null)
  usePeerTablesStore.getState().setSyncEnabled(shared !== '0')
  const heard: PeerNews[] = []
  const stop = api.onPeerEvents((news) => heard.push(news))
  const known = await api.invoke('peer:tables').catch(() => null)
  stop()
  // The back office may have spoken before this answer was here: its word is the newer one.
  for (const news of [...(known ?? []), ...heard]) usePeerTablesStore.getState().applyFromPeer(news)
  subscribePeerEvents()
}

let unsubscribe: (() => void) | undefined

/** Once for the life of the interface. Answers the function that ends it. */
export function subscribePeerEvents() {
  unsubscribe ??= api.onPeerEvents(usePeerTablesStore.getState().applyFromPeer)
  return () => {
    unsubscribe?.()
    unsubscribe = undefined
  }
}

/** What the main process needs to take another till's order over. */
export const buildAdoptPeerPayload = (peer: PeerTable, tableId: string) => ({
  ...peer,
  order_id: String(peer.order_id ?? ''),
  table_id: tableId,
})
