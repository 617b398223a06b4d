import type { IntakeSource } from '@zoltpos/pos-core/intake'
import { carrying, type LineFields } from '@zoltpos/pos-core/line-fields'
import type { OrderStatus } from '@zoltpos/pos-core/order-status'
import type { PrinterTarget } from '@zoltpos/pos-core/ordered-as'
import type { PaymentLine } from '@zoltpos/pos-core/payments'
import type { PaidElsewhere } from '@zoltpos/terminals/card-charges'
import type { FiscalFailure, RtReference } from '@zoltpos/till/fiscal'
import type { OtherMode } from './mode'
import type { LineStatus, Order, OrderLine, OrderType } from './order'

// What the order channels take and answer.

export interface OrderFilter {
  /** Only orders that have not ended; wins over `status`. */
  active?: boolean
  /** With `active`: also what was paid at the counter in the last two hours and still has to be made. */
  cooking?: boolean
  status?: OrderStatus
  type?: OrderType
  /** A local calendar date, "2027-01-04". Without it, only the newest 200 of the orders that ended are listed. */
  date?: string
}

export interface ListedOrder extends Order {
  staff_name: string | null
  table_name: string | null
}

/** For an unknown id only `items`, empty. */
export type OrderWithLines =
  | (ListedOrder & { items: OrderLine[]; other_mode: OtherMode | null })
  | ({ [Field in keyof ListedOrder]?: undefined } & { items: OrderLine[]; other_mode?: undefined })

/** Where a remote order came from, as the fiscal module wants to know it. */
export interface OrderOrigin {
  source: IntakeSource
  platform?: string
  kiosk?: string | number
}

export interface NewOrder {
  /** Asked again under the same id, no second order is made. */
  id?: string
  type?: OrderType
  table_id?: string | null
  /** Says where its guests sit, should the till not have that table. */
  table_label?: string | null
  staff_id?: string | null
  customer_name?: string | null
  customer_phone?: string | null
  pickup_time?: string | null
  notes?: string | null
  price_list?: number
  guests?: number
  origin?: OrderOrigin | null
  prepaid_total?: number
  /** Where it was ordered, a card has paid for it. */
  paid_by_card?: PaidElsewhere | null
  platform?: string | null
  platform_pays?: number
}

/** What of an order a patch may change. */
export const ORDER_FIELDS = [
  'type',
  'status',
  'table_id',
  'staff_id',
  'customer_id',
  'customer_name',
  'customer_phone',
  'pickup_time',
  'notes',
  'price_list',
  'discount_type',
  'discount_value',
  'prepaid_total',
  'subtotal',
  'vat_total',
  'total',
  'guests',
  'split_people',
  'closed_at',
  'prepaid_lines',
] as const

export type OrderPatch = Partial<Pick<Order, (typeof ORDER_FIELDS)[number]>> & {
  suite_mode?: boolean | 0 | 1
  /** The version that the writer knows; another one refuses the update. */
  expected_version?: number
  /** Whoever asks from outside, such as a delivery platform, isn't practising here. */
  origin?: OrderOrigin | null
  /** Closes the order although something is due: that amount will never be collected. */
  give_up_rest?: boolean
  given_up_by?: string | null
}

export type CancelRefusal =
  /** It was paid meanwhile. */
  | { ok: false; reason: 'order_ended' }
  /** Somebody has paid a part, and has to get it back first. */
  | { ok: false; reason: 'has_payments'; amount: number }
  /** Only an empty one was to be cancelled. */
  | { ok: false; reason: 'has_items' }
  /** Another till has put more on it. */
  | { ok: false; reason: 'order_changed' }

export type OrderUpdated =
  | { ok: true }
  | { ok: false; reason: 'still_due'; due: number; currentVersion?: undefined }
  | (CancelRefusal & { currentVersion?: undefined })
  | {
      ok: false
      reason: 'paid_elsewhere' | 'to_be_made' | 'supervisor_needed' | OtherMode
      currentVersion?: undefined
    }
  | { ok: false; reason: 'version conflict'; currentVersion: number }
  | (FiscalFailure & { reason: 'fiscal_error'; currentVersion?: undefined })

export type OrderCopied = { ok: true; id: string } | { ok: false; reason: 'order not found' | 'empty_order' }

export type SplitState =
  | {
      ok: true
      paid_amount: number
      split_people: number | null
      split_paid_slices: number
      /** Order-line id → quantity already paid, on any till. */
      paid_qty: Record<string, number>
    }
  | { ok: false; reason: 'not_found' }

/** A line with the station it goes to; null when neither product nor category names one. */
export interface KitchenLine extends OrderLine {
  printer_target: PrinterTarget | null
  /** What a menu consists of, ready to print. */
  combo_components?: string[]
}

/** Its discount is given afterwards. */
export interface NewLine
  extends Omit<LineFields, 'qty' | 'vat_rate' | 'discount_type' | 'discount_value'>,
    Partial<Pick<LineFields, 'qty' | 'vat_rate'>> {
  /** Whoever may have to ask twice names the line: the second time it is there already. */
  id?: string
  order_id: string
  origin?: OrderOrigin | null
  /** Of a line that the kitchen knows from another order. */
  status?: LineStatus
  /** The line of this order that it was a part of: the kitchen has them both, or neither. */
  part_of?: string | null
}

export type LineAdded =
  | { ok?: undefined; id: string; vat_rate: number }
  | { ok: false; reason: LineRefusal; id?: undefined; vat_rate?: undefined }

export type LineRefusal = 'order_not_found' | 'order_ended' | 'impossible_amount' | OtherMode

export type LineChanged =
  | { ok: true }
  /** `has_payments`: receipts have charged it, and have to be refunded first. */
  | { ok: false; reason: Exclude<LineRefusal, 'order_not_found'> | 'has_payments' }
  /** The kitchen has only so many: what is more is another line, still to be sent. */
  | { ok: false; reason: 'already_sent'; qty: number; status: LineStatus }

/** What of an order line a patch may change. */
export const changeable = carrying({
  product_id: true,
  product_name: true,
  qty: true,
  unit_price: true,
  vat_rate: true,
  notes: true,
  course: true,
  parent_item_id: true,
  discount_type: true,
  discount_value: true,
  variant_id: false,
  variant_name: false,
  combo_id: false,
  gift_card_code: false,
  bottles: false,
  credit_note: false,
  ordered_as: false,
  station: false,
})

export type LinePatch = Partial<ReturnType<typeof changeable> & Pick<OrderLine, 'status'>> & {
  staff_id?: string | null
}

/** Quantity taken off a line that is already in the order. */
export interface Correction {
  order_id: string
  product_id?: string | null
  product_name?: string | null
  combo_id?: string | null
  unit_price: number
  vat_rate?: number
  /** After the line's own discount. */
  net_unit_price?: number
  qty: number
  staff_id?: string | null
}

export interface FireOptions {
  /** Also every earlier course. */
  upTo?: boolean
  staffId?: string | null
}

export type Fired =
  | { ok: true; fired: number }
  | FiscalFailure
  /** Another till has cashed the order, and its kitchen had what was on it. */
  | { ok: false; reason: 'paid_elsewhere'; fiscal_error?: undefined }
export type Resent = { ok: true; resent: number } | FiscalFailure

/** A cart line as the register parked it; it comes back unchanged. */
export interface HeldLine extends Omit<LineFields, 'vat_rate' | 'parent_item_id'> {
  vat_rate?: number
  /** Of an add-on: where its dish stands among the items. */
  dish?: number
  /** The kitchen has it already. */
  in_kitchen?: boolean
  /** How far it is there. Until 1.3: 1.2.0 says only that it is. */
  status?: LineStatus
}

export interface HeldSale {
  items: HeldLine[]
  notes: string | null
  /** The order that it was: the kitchen's tickets are still that one's. */
  order_id: string | null
  customer_id: string | null
  price_list: number | null
}

export interface NewHold {
  items: HeldLine[]
  total?: number
  staffId?: string | null
  staffName?: string | null
  /** Whose sale it is: some promotions and prices are only for him. */
  customerId?: string | null
  priceList?: number
  /** The order that it was until now. */
  orderId?: string | null
}

/** Where a parked sale goes on. */
export interface ResumedHold extends Pick<HeldSale, 'notes'> {
  orderId: string
  parkedId: string | null
}

export type HoldCreated =
  | { ok: true; id: string; code: string; total: number; item_count: number }
  | { ok: false; reason: 'empty_cart' }

export type HoldFound =
  | ({ ok: true; source: 'local'; id: string; code: string; total: number } & HeldSale)
  | ({ ok: true; source: 'peer'; id: null; code: string; total: number } & HeldSale)
  | { ok: false; reason: 'empty' | 'already_used' | 'corrupt' | 'not_found' | 'offline' | OtherMode }

export interface WaitingHold {
  id: string
  code: string
  total: number
  item_count: number
  staff_name: string | null
  created_at: string
}

/** The numbers printed on the paper of a receipt, when the fiscal printer has to be told. */
export interface PaperReference extends RtReference {
  receipt_id?: string
}

export type VoidedPayment = Pick<PaymentLine, 'media' | 'label' | 'amount'>

export type Reopened =
  /** `paid`: on no receipt any more, and not on the order either. It counts with the next receipt, or goes back. */
  | { ok: true; paid?: VoidedPayment[] }
  | {
      ok: false
      reason: string
      fiscal_error?: true
      code?: string
      message?: string
      /** The receipt at which the fiscal printer stopped. */
      receipt_id?: string
      need?: { z: boolean; doc: boolean }
      known?: RtReference
    }
