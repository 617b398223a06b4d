import type { CatalogPrices, SortMode } from '@zoltpos/pos-core/catalog'
import type { PaymentLine } from '@zoltpos/pos-core/payments'
import type { Promotion } from '@zoltpos/pos-core/promotions'
import { NOTHING_SETTLED, type Settled, settledFrom } from '@zoltpos/pos-core/settled'
import type { OtherMode } from '@zoltpos/pos-services/orders/bill/mode'
import { create } from 'zustand'
import type { Answer } from '../shell/api'
import { type CourseDef, getCourseDefs } from './courses'

export type Product = Answer<'db:products:list'>[number] & {
  /** What it cost when it got its place among articles that are sorted by price. */
  placedAt?: CatalogPrices
}
export type Category = Answer<'db:categories:list'>[number]
export type Combo = Answer<'db:combos:list'>[number]
export type Addition = Answer<'db:additions:list'>[number]
export type Variant = Answer<'db:variants:list'>[number]
export type Customer = NonNullable<Answer<'db:customers:get'>>

/** What belongs to the whole order, not to a line. */
export interface OrderMeta {
  discount_type: 'percent' | 'fixed' | null
  discount_value: number
  /** Settled before the payment: a coupon, redeemed points. Already off the bill's total. */
  prepaid_total: number
  /** What earlier receipts of the order took in. */
  paid_amount: number
  settled: Settled
  split_people: number | null
  split_paid_slices: number
  notes: string
  customer: Customer | null
  coupon_code: string | null
}

export interface PaidReceipt {
  id: string
  receiptNumber: number | string
  total: number
  /** Cash was taken. */
  cash: boolean
  /** What goes back to the customer. */
  change: number
  /** The fiscal printer printed it. */
  rtPrinted: boolean
}

/** A course that the kitchen already has. */
export interface FiredCourse {
  course: number
  count: number
  label: string
}

export const emptyOrderMeta: OrderMeta = {
  discount_type: null,
  discount_value: 0,
  prepaid_total: 0,
  paid_amount: 0,
  split_people: null,
  split_paid_slices: 0,
  settled: NOTHING_SETTLED,
  notes: '',
  customer: null,
  coupon_code: null,
}

type MetaOfOrder = Omit<OrderMeta, 'notes' | 'customer' | 'coupon_code'>

function settledIn(text: unknown): Settled {
  try {
    return settledFrom(JSON.parse(String(text))) ?? NOTHING_SETTLED
  } catch {
    return NOTHING_SETTLED
  }
}

/** Without notes, customer and coupon: whoever merges it over the present record keeps those. */
export const orderMetaFromOrder = (order: { [Field in keyof MetaOfOrder]?: unknown }): MetaOfOrder => ({
  discount_type: (order.discount_type as OrderMeta['discount_type']) ?? null,
  discount_value: Number(order.discount_value ?? 0),
  prepaid_total: Number(order.prepaid_total ?? 0),
  paid_amount: Number(order.paid_amount ?? 0),
  split_people: (order.split_people as number | null) ?? null,
  split_paid_slices: Number(order.split_paid_slices ?? 0),
  settled: settledIn(order.settled),
})

/** The catalogue as it was last read. It outlives a visit, so that the next one has its articles at once. */
const emptyCatalogue = () => ({
  categories: [] as Category[],
  products: [] as Product[],
  catalogReady: false,
  combos: [] as Combo[],
  additionsCatalog: [] as Addition[],
  /** Product id → quantity in stock, and the least there should be. */
  stock: new Map<string, number>(),
  stockMin: new Map<string, number>(),
  promotions: [] as Promotion[],
})

/** As last read, too: the next visit would begin with other names and rules, and move what is tapped. */
const standardSettings = () => ({
  /** Categories as icons. */
  catIcons: false,
  plNames: [] as string[],
  /** The smallest coin in euros; 0 for no rounding. */
  cashRounding: 0,
  courtesyOn: true,
  askCardType: true,
  rtOn: false,
  courseDefs: getCourseDefs() as CourseDef[],
  /** How labels of the shop's scales are read. */
  scaleMode: 'off' as 'off' | 'price' | 'weight',
})

/** A dialog over the register, with what it was opened with. */
interface OpenDialog {
  id: number
  name: string
  data: object
  /** When it was opened, in ms. */
  since: number
}

const newVisit = () => ({
  /** What is open, the newest last: `openDialog` and `closeDialog` know their names. */
  dialogs: [] as readonly OpenDialog[],

  // Catalogue
  /** A category's id, `UNCATEGORIZED`, or nothing before there is a catalogue. */
  activeCategory: '',
  /** The back office is sending its catalogue. */
  catalogSyncing: false,
  sortMode: 'manual' as SortMode,
  sortMenuOpen: false,
  /** The order under the finger while tiles or chips are dragged, and until it is written. */
  dragOrder: null as Product[] | null,
  catOrder: null as Category[] | null,
  search: '',
  searchOpen: false,
  editMode: false,
  selectMode: false,
  selectedProductIds: new Set<string>(),
  bulkBusy: false,
  syncing: false,

  // Order and bill
  orderMeta: emptyOrderMeta,
  /** Whose order it is, if somebody gave a name. */
  guestName: null as string | null,
  /** Rung up for whoever stands at the counter, not for a table or somebody who waits. */
  isCounterSale: true,
  /** The one in which the order was begun, when it isn't the present one. */
  otherMode: null as OtherMode | null,
  /** The one that sold the order, and what it pays of it. */
  platform: null as { name: string; pays: number } | null,
  /** Payments taken before the last one, such as a gift card. */
  prepaidLines: [] as PaymentLine[],
  precontoBusy: false,
  closingTicket: false,
  showPlPicker: false,
  removedLines: [] as Answer<'fdm:order-removed'>,

  // Customer display
  cdQr: null as { qr: string; url: string } | null,
  cdCash: null as { given: number; change: number } | null,
  cdFeedback: null as { kind: 'found' | 'card_not_found'; name?: string } | null,

  // Kitchen
  /** The course that new lines enter. */
  defaultCourse: 1,
  /** The order is served course by course. */
  suiteMode: false,
  /** The course on its way to the kitchen; -1 while lines are sent again. */
  busyFire: null as number | null,
  kitchenBusy: false,

  // Special functions, tenders and modes
  holding: false,
  cancelling: false,
  /** Scans take deposits back. */
  vidangeMode: false,
  /** Articles that are rung up are returned goods. */
  refundMode: false,
  cloudBusy: false,

  // Cart panel and input
  /** The line that shows what can be done with it, by its row. */
  tappedLine: null as string | null,
  cartActionsOpen: false,
  totalsOpen: false,
  scannerEnabled: true,
  /** Digits typed on the keypad. */
  entry: '',
  /** The quantity of the next article. */
  pendingQty: null as number | null,
})

const createPosScreenState = () => ({ ...emptyCatalogue(), ...standardSettings(), ...newVisit() })

export type PosScreenState = ReturnType<typeof createPosScreenState>

/** What the register shows, and which dialogs are open. */
export const usePosScreenStore = create<PosScreenState>(createPosScreenState)

/** Every visit starts with closed dialogs, and with the catalogue and the settings of the visit before. */
export const resetPosScreen = () => usePosScreenStore.setState(newVisit())

type Field = keyof PosScreenState
type Setter<F extends Field> = (
  value: PosScreenState[F] | ((present: PosScreenState[F]) => PosScreenState[F]),
) => void

const setters = new Map<Field, Setter<never>>()

/** Sets one field; a function gets the value of that moment. The same function at every call. */
export function posFieldSetter<F extends Field>(field: F): Setter<F> {
  const known = setters.get(field) as Setter<F> | undefined
  if (known) return known
  const setter: Setter<F> = (value) =>
    usePosScreenStore.setState((state) => ({
      [field]: typeof value === 'function' ? value(state[field]) : value,
    }))
  setters.set(field, setter as unknown as Setter<never>)
  return setter
}

/** A field with its setter, for a component that shows it. */
export const usePosField = <F extends Field>(field: F) =>
  [usePosScreenStore((state) => state[field]), posFieldSetter(field)] as const
