/*
 * Works out what is shown of a table from three sources: its own order, what a peer reports and a
 * booking mark. These are pure functions, with tableView joining the others into one result.
 */
import type { ListedTable } from '@zoltpos/pos-services/tables/tables'
import type { PeerTable } from '../state/peer-tables'

/** A table that the booking service holds for somebody. */
export interface BookingMark {
  guestName: string
  partySize: number
  slotTime: string
}

export type TableKind = 'free' | 'reserved' | 'occupied' | 'elsewhere' | 'ready'

/** What list, plan and map show of a table. */
export interface TableView {
  kind: TableKind
  occupied: boolean
  /** More than one is a conflict: somebody would leave without paying. */
  openBills: number
  due: number
  paid: number
}

type Table = Pick<ListedTable, 'order' | 'conflict_order_ids'>

export const isTableOccupied = (table: Table, peer?: PeerTable): boolean => !!table.order || !!peer?.occupied

export function openBillCount(table: Table, peer?: PeerTable): number {
  // A set, because the same bill can be named by more than one source: conflicts o1 and o2, own
  // order o1 and peer order o2 count as 2.
  const bills = new Set(table.conflict_order_ids)
  if (table.order) bills.add(table.order.id)
  if (peer?.occupied && peer.order_id) bills.add(peer.order_id)
  return bills.size
}

export function tableView(table: Table, peer?: PeerTable, mark?: BookingMark): TableView {
  const { order } = table
  return {
    kind: kindOf(table, peer, mark),
    occupied: isTableOccupied(table, peer),
    openBills: openBillCount(table, peer),
    due: order ? Math.max(0, Math.round((order.total - order.paid_amount) * 100) / 100) : 0,
    paid: order?.paid_amount ?? 0,
  }
}

/**
 * The order of the checks is the precedence: own order, then peer, then booking.
 */
function kindOf({ order }: Table, peer?: PeerTable, mark?: BookingMark): TableKind {
  if (order) return order.status === 'ready' ? 'ready' : 'occupied'
  if (peer?.occupied) return 'elsewhere'
  return mark ? 'reserved' : 'free'
}
