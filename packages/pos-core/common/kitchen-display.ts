export const STATIONS = ['kitchen', 'bar'] as const
export type Station = (typeof STATIONS)[number]

export const TICKET_STATUSES = ['new', 'preparing', 'ready', 'served', 'cancelled'] as const
export type TicketStatus = (typeof TICKET_STATUSES)[number]

export interface KdsItem {
  name: string
  qty: number
  note: string | null
}

/** A kitchen ticket of the shop's list in the back office. */
export interface KdsTicket {
  id: string
  source: string
  table_name: string | null
  customer_name: string | null
  station: Station
  status: TicketStatus
  items: KdsItem[]
  note: string | null
  /** Order, station and, for lines added later, "#" and a number. */
  local_ref: string | null
  created_at: string | null
  updated_at: string | null
  ready_at: string | null
  served_at: string | null
  /** Number of the till that sent it. */
  register: string | null
  cashier: string | null
}

export interface KdsPrinter {
  interface: 'tcp' | 'usb' | 'serial' | 'printer'
  address: string
  width: 32 | 42 | 48
  dedicated: boolean
}

export interface KdsConfig {
  /** What this display shows, at least one. */
  stations: Station[]
  /** Prints new tickets by itself. */
  auto_print: boolean
  printer: KdsPrinter | null
  sound: { enabled: boolean; volume: number }
}

/** What the kitchen screen draws. */
export interface KdsSnapshot {
  tickets: KdsTicket[]
  lastOkAt: number | null
  online: boolean
  error: string | null
  serverTime: string | null
  receivedAt: number | null
  /** When this device first saw each listed ticket. */
  firstSeen: Record<string, number>
  /** Rises with each poll that found arrivals. */
  arrivalSeq: number
  arrivals: string[]
  printErrors: Record<string, string>
  config: KdsConfig
}
