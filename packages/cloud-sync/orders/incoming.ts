/*
 * Turns the untyped orders that the back office sends into typed records, for table, web, kiosk
 * and delivery orders alike. Values that an order can't do without pass through amountOf and
 * linesOf, which throw; the rest fall back to null, 0, false, an empty text or a default. A throw
 * anywhere inside gives up the whole order, and fetchQueue in remote-orders.ts catches it for that
 * order alone. So a reader either returns a complete record or none.
 */
import {
  type Fields,
  fieldsOf,
  isRecord,
  numberOr,
  oneOf,
  recordsOf,
  textOf,
  textOrNull,
} from '@zoltpos/pos-core/fields'

// Orders from outside, as the screens may rely on them. Each is read once, here: one that can't be read is left out, and
// keeps nobody from the others.

export interface WebLine {
  product_id: string
  name: string
  qty: number
  unit_price: number
}

export interface SelfOrder {
  id: string
  table_id: string | null
  table_name: string | null
  created_at: string
  items: WebLine[]
  note: string | null
  total: number
}

export interface OnlineOrder {
  id: string
  /**
   * An unknown or missing status is read as 'pending'.
   */
  status: 'pending' | 'confirmed' | 'ready' | 'rejected'
  customer_name: string | null
  customer_phone: string | null
  /** Local: "2027-01-04 12:45". */
  pickup_at: string
  items: WebLine[]
  note: string | null
  total: number
  coupon_code: string | null
  discount: number
  /** The shop has put it off. */
  deferred: boolean
}

interface KioskAddOn extends WebLine {
  vat_rate: number
}

export interface KioskLine extends KioskAddOn {
  combo_id: string | null
  components: string[]
  variant_id: string | null
  variant_name: string | null
  removed: string[]
  /**
   * Empty when the order names none; a list that is there must hold readable add-ons.
   */
  addons: KioskAddOn[]
}

export interface KioskOrder {
  id: string
  order_number: string
  tracker: string | null
  service: 'takeaway' | 'dine_in'
  kiosk_number: string | null
  kiosk_name: string | null
  paid_amount: number
  paid_at: string | null
  payment: { card_label: string | null; card_type: string | null }
  amount_mismatch: boolean
  items: KioskLine[]
}

/**
 * Nests to any depth: a modifier may have modifiers of its own, in the same shape.
 */
export interface DeliveryModifier {
  name: string
  qty: number
  modifiers: DeliveryModifier[]
  unit_price: number
  gross_total: number
  discount: number
}

export interface DeliveryLine extends DeliveryModifier {
  /** The platform's own reference to an article. */
  pos_item_id: string | null
}

export interface DeliveryFee {
  code: 'deposit' | 'delivery' | 'surcharge' | 'other'
  amount: number
}

export interface DeliveryOrder {
  id: string
  display_id: string
  platform: string
  /**
   * Kept as the text that came, not checked against a list; isListedDelivery looks for 'accepted'
   * and 'confirmed'.
   */
  status: string
  /** To be prepared at once; false for a scheduled order. */
  asap: boolean
  /**
   * Together with the status this decides in isListedDelivery whether the order counts as one that
   * this till cooks.
   */
  handled_here: boolean
  handled_elsewhere: boolean
  paid: boolean
  /** The platform knows whether the till took the order in. */
  synced: boolean
  needs_sync: boolean
  missing_plu: boolean
  prep_stage: string | null
  note: string | null
  cutlery_note: string | null
  /** What is cooked and charged, at the platform's prices, VAT included. */
  lines: DeliveryLine[]
  /** The same as the platform shows it. */
  items: DeliveryModifier[]
  fees: DeliveryFee[]
  customer: string | null
  discount: number
  total: number
  /**
   * Null unless an address object came; within one, a missing part is an empty text, not null.
   */
  delivery_address: { name: string; line: string; phone: string; code: string; notes: string } | null
  /** The courier collects it in cash. */
  cash_due: number
  /** Below 0 when the platform's total is less than the items. */
  total_mismatch: number
  /** No platform tablet in the shop: the till answers. */
  tabletless: boolean
  created_at: string | null
  /**
   * Null, not 0, when no limit came, so that a missing limit can't pass for one of no minutes.
   */
  reply_limit_minutes: number | null
  start_preparing_at: string | null
}

/**
 * The null fallback keeps an unreadable value apart from a real 0, which passes. The message names
 * the field and shows the raw value: a quantity of "two" fails with `qty: "two"`.
 */
function amountOf(value: unknown, name: string): number {
  const amount = numberOr(value, null)
  if (amount === null) throw new Error(`${name}: ${JSON.stringify(value)}`)
  return amount
}

/** An order without its lines must not be cooked as if it were whole. */
function linesOf<Line>(value: unknown, read: (line: Fields) => Line): Line[] {
  // One entry that isn't a record rejects the whole list. An empty array passes, since every() is
  // true for it, and gives an order with no lines.
  if (!Array.isArray(value) || !value.every(isRecord)) throw new Error('no list of lines')
  return value.map(read)
}

/** A list that may be missing. */
const someOf = <Line>(value: unknown, read: (line: Fields) => Line) => (recordsOf(value) ?? []).map(read)

/**
 * Anything but an array counts as no texts, and entries that come out empty are dropped.
 */
const textsOf = (value: unknown) => (Array.isArray(value) ? value.map(textOf).filter(Boolean) : [])

/**
 * Shared by table, web and kiosk orders. Quantity and price must be readable, while a missing name
 * or product id only leaves an empty text.
 */
const webLine = ({ product_id, name, qty, unit_price }: Fields): WebLine => ({
  product_id: textOf(product_id),
  name: textOf(name),
  qty: amountOf(qty, 'qty'),
  unit_price: amountOf(unit_price, 'unit_price'),
})

/**
 * The total may fall back to 0, but an unreadable quantity or price in a line throws: 0 here can
 * mean that no total came.
 */
export const selfOrder = (order: Fields): SelfOrder => ({
  id: textOf(order.id),
  table_id: textOrNull(order.table_id),
  table_name: textOrNull(order.table_name),
  created_at: textOf(order.created_at),
  items: linesOf(order.items, webLine),
  note: textOrNull(order.note),
  total: numberOr(order.total, 0),
})

/**
 * `deferred` holds only for a literal true; 1 or "true" count as not put off, unlike the Boolean()
 * flags of delivery orders.
 */
export const onlineOrder = (order: Fields): OnlineOrder => ({
  id: textOf(order.id),
  status: oneOf(order.status, ['pending', 'confirmed', 'ready', 'rejected'], 'pending'),
  customer_name: textOrNull(order.customer_name),
  customer_phone: textOrNull(order.customer_phone),
  pickup_at: textOf(order.pickup_at),
  items: linesOf(order.items, webLine),
  note: textOrNull(order.note),
  total: numberOr(order.total, 0),
  coupon_code: textOrNull(order.coupon_code),
  discount: numberOr(order.discount, 0),
  deferred: order.deferred === true,
})

/**
 * The VAT rate has no fallback. As add-ons are read here too, one add-on without a rate loses the
 * whole kiosk order, not just itself.
 */
const kioskAddOn = (line: Fields): KioskAddOn => ({
  ...webLine(line),
  vat_rate: amountOf(line.vat_rate, 'vat_rate'),
})

/**
 * Builds on kioskAddOn, so a line has to meet the same demands as its add-ons before its variant,
 * components and removals are read.
 */
const kioskLine = (line: Fields): KioskLine => ({
  ...kioskAddOn(line),
  combo_id: textOrNull(line.combo_id),
  components: textsOf(line.components),
  variant_id: textOrNull(line.variant_id),
  variant_name: textOrNull(line.variant_name),
  removed: textsOf(line.removed),
  addons: someOf(line.addons, kioskAddOn),
})

/**
 * `paid_amount` must be readable, where the other kinds of order let their total fall back to 0.
 * fieldsOf comes first so that an order without payment details can still be taken apart; both
 * card fields are then null.
 */
export function kioskOrder(order: Fields): KioskOrder {
  const { card_label, card_type } = fieldsOf(order.payment)
  return {
    id: textOf(order.id),
    order_number: textOf(order.order_number),
    tracker: textOrNull(order.tracker),
    service: oneOf(order.service, ['takeaway', 'dine_in'], 'takeaway'),
    kiosk_number: textOrNull(order.kiosk_number),
    kiosk_name: textOrNull(order.kiosk_name),
    paid_amount: amountOf(order.paid_amount, 'paid_amount'),
    paid_at: textOrNull(order.paid_at),
    payment: { card_label: textOrNull(card_label), card_type: textOrNull(card_type) },
    amount_mismatch: Boolean(order.amount_mismatch),
    items: linesOf(order.items, kioskLine),
  }
}

/**
 * Lenient throughout: a missing quantity counts as 1 and missing money as 0. It calls itself for
 * nested modifiers and ends where a line has no list of them.
 */
const modifier = (line: Fields): DeliveryModifier => ({
  name: textOf(line.name),
  qty: numberOr(line.qty, 1),
  unit_price: numberOr(line.unit_price, 0),
  gross_total: numberOr(line.gross_total, 0),
  discount: numberOr(line.discount, 0),
  modifiers: someOf(line.modifiers, modifier),
})

/**
 * `lines` is strict and `items` lenient. Each line is first read as a modifier, then its quantity
 * and price are overwritten by amountOf; that order matters, because spread last, modifier() would
 * turn a missing quantity into 1 instead of refusing the order. Modifiers inside a line stay
 * lenient. A fee of an unknown code becomes 'other', but a fee with an unreadable amount throws
 * and loses the order.
 */
export const deliveryOrder = (order: Fields): DeliveryOrder => ({
  id: textOf(order.id),
  display_id: textOf(order.display_id),
  platform: textOf(order.platform),
  status: textOf(order.status),
  asap: Boolean(order.asap),
  handled_here: Boolean(order.handled_here),
  handled_elsewhere: Boolean(order.handled_elsewhere),
  paid: Boolean(order.paid),
  synced: Boolean(order.synced),
  needs_sync: Boolean(order.needs_sync),
  missing_plu: Boolean(order.missing_plu),
  prep_stage: textOrNull(order.prep_stage),
  note: textOrNull(order.note),
  cutlery_note: textOrNull(order.cutlery_note),
  lines: linesOf(order.lines, (line) => ({
    ...modifier(line),
    qty: amountOf(line.qty, 'qty'),
    unit_price: amountOf(line.unit_price, 'unit_price'),
    pos_item_id: textOrNull(line.pos_item_id),
  })),
  items: someOf(order.items, modifier),
  fees: someOf(order.fees, ({ code, amount }) => ({
    code: oneOf(code, ['deposit', 'delivery', 'surcharge', 'other'], 'other'),
    amount: amountOf(amount, 'fee'),
  })),
  customer: textOrNull(order.customer),
  discount: numberOr(order.discount, 0),
  total: numberOr(order.total, 0),
  delivery_address: isRecord(order.delivery_address) ? addressOf(order.delivery_address) : null,
  cash_due: numberOr(order.cash_due, 0),
  total_mismatch: numberOr(order.total_mismatch, 0),
  tabletless: Boolean(order.tabletless),
  created_at: textOrNull(order.created_at),
  reply_limit_minutes: numberOr(order.reply_limit_minutes, null),
  start_preparing_at: textOrNull(order.start_preparing_at),
})

/**
 * Defined below its user, which works because deliveryOrder runs only once the module has loaded.
 */
const addressOf = ({ name, line, phone, code, notes }: Fields) => ({
  name: textOf(name),
  line: textOf(line),
  phone: textOf(phone),
  code: textOf(code),
  notes: textOf(notes),
})
