// What the main process tells the screens by itself.

/** Why the shop doesn't hear of this till though the line is well. */
export type ShopFault = 'not_connected' | 'other_shop'

export interface PrinterHealth {
  key: string
  name: string | null
  role: 'main' | 'station'
  dedicated: boolean
  fault: 'paper_end' | 'cover_open' | 'paper_jam' | 'printer_error' | 'offline' | null
  nearEnd: boolean
}

/** Paper that nobody waited for, and that didn't come out; or an order that no kitchen display shows. */
export interface MissedTicket {
  station: 'kitchen' | 'bar' | 'receipt'
  /** Whose it is: table, customer, cashier, time. */
  about: string
  /** What the printer says; `not_listed` for a display. */
  reason: string
  /** It says how dishes are wanted that the kitchen has already: sent again, they would be made twice. */
  change?: string
}

/** What the interface is told about an automatic Z. */
export type ZAutoStatus =
  | { status: 'done'; date: string; revenue: number; tickets: number; print_failed?: true }
  | { status: 'failed'; date: string; reason: string }
  | { status: 'needs_review'; date: string }

export interface UpdateProgress {
  phase: 'idle' | 'downloading' | 'ready' | 'installing' | 'error' | 'done'
  version?: string
  percent?: number
  /** Bytes. */
  received?: number
  total?: number
  speedBps?: number
  etaSec?: number
  /** Seconds until the till ends. */
  countdown?: number
  /** The code of a failure, or the system's own text. */
  message?: string
}

/** Something that the Belgian fiscal module wants the till to show, or that the till says about its reports. */
export interface FiscalMessage {
  code: string
  message: string
  level?: 'warning' | 'information'
  params?: Record<string, unknown> & { printed?: boolean }
}

export interface PeerEvent {
  event_type: string
  payload: Record<string, unknown>
}

export interface PeerState {
  entity_type: string
  entity_id: string
  payload: unknown
}

/** What other tills told of their tables. */
export interface PeerNews {
  events: PeerEvent[]
  states: PeerState[]
  /** The states are all that the shop has; otherwise what isn't named stays as it was. */
  complete?: true
  /** Nobody has left these tables: their till isn't heard any more, and the back office spoke of them last. */
  silent?: true
  /** Orders that another till cancelled, and this one with it. */
  cancelled?: string[]
  /** Euros that guests have to get back: two tills that didn't reach one another have both taken money for a bill. */
  moneyLeft?: number
  /** At which tables. */
  moneyLeftAt?: string
  /** Minutes between this till's clock and that of another one, which therefore refuse each other. */
  clocksDiffer?: number
}

/** A till of the shop that runs an older version, or sells from an older catalogue without a way to get the new one. */
export interface OutdatedPeer {
  url: string
  pos_name: string
  register_name: string
  register_number: number | null
  version: string
  latest: string
  appOutdated: boolean
  dataOutdated: boolean
}

/** What a waiter's phone did. */
export type PhoneEvent =
  | { type: 'cart.draft'; device_id: string; table_id: unknown; items: number; total: number }
  | { type: 'customer.created'; id: string; name: string }
  | { type: 'order.items_added'; order_id: string | null; count: number; table_id: string | null }
  | { type: 'table.toggled'; table_id: string; occupied: boolean; order_id?: string; guests?: number }

/** A device that Windows drives speaks up. */
export interface ReaderEvent {
  class: string
  kind: string
  data: Record<string, unknown>
}

/** How far the catalogue has come down from the back office. */
export interface SyncProgress {
  section: string
  done: number
  total: number
}
