export type KdsStation = 'kitchen' | 'bar'
export type KdsStatus = 'new' | 'preparing' | 'ready' | 'served' | 'cancelled'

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
  station: KdsStation
  status: KdsStatus
  items: KdsItem[]
  note: string | null
  /** Order, station and, for lines added later, "#" and a number. */
  local_ref: string | null
  created_at: string | null
  updated_at: string | null
  ready_at: string | null
  served_at: string | null
  register: string | null
  cashier: string | null
}
