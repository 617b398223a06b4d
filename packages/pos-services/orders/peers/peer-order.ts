import type { OrderLine, OrderType } from '../bill/order'
import type { PaidPart } from '../money/paid-by-receipts'

/** An order as another till shows it; a field that is absent was not sent. */
export interface PeerOrder {
  order_id: string
  /** Who says so: as it announces itself on the local network, and its name. */
  till?: string
  by?: string
  table_id?: string | null
  type?: OrderType
  guests?: number | null
  /** Who serves it. Until 1.3: tills of 1.2.3 don't say. */
  staff_id?: string | null
  items?: PeerLine[]
  deleted_ids?: string[]
  /** Which of two copies is the later one. Until 1.3: tills of 1.1 don't count their changes. */
  revision?: number
  terms_revision?: number
  receipts?: PaidPart[]
  training?: 0 | 1
  /** Payments wait there for their receipt. Until 1.3: tills of 1.1 don't say. */
  waits?: 0 | 1
  /** Served course by course. */
  suite_mode?: 0 | 1
  /** For the cooks, such as an allergy. Until 1.3: tills of 1.2.0 don't say. */
  notes?: string | null
  /** Between how many guests it is shared. Until 1.3: tills of 1.2.3 only say so of what was paid. */
  split_people?: number | null
  /** What fiscal modules were told of it. */
  signed?: unknown
  /** Dishes that guests sent back there. Until 1.3: tills of 1.2.1 don't say. */
  returned?: unknown
  /** As its cooks have it on paper. Until 1.3: tills of 1.2.2 don't say. */
  named?: unknown
  paid_amount?: number | null
  paid_qty?: Record<string, number> | null
  prepaid_total?: number | null
  loyalty_redeemed?: number | null
  /** What those two consist of. Until 1.3: tills of 1.2.1 don't say. */
  credits?: unknown
  /** Of what the back office has heard. Until 1.3: tills of 1.2.0 don't say. */
  points_told?: unknown
  discount_value?: number | null
  discount_type?: string | null
  /** Whose points were redeemed, and who earns some. */
  customer_id?: string | null
  /** Of credit notes among its lines, which the back office keeps for it. */
  gift_holds?: unknown
}

export type PeerLine = { id?: string } & Partial<
  Omit<OrderLine, 'id' | 'order_id' | 'created_at' | 'sent_at' | 'variant_stock_taken'>
>
