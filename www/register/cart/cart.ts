import { lineNet } from '@zoltpos/pos-core/bill'
import { countCartItems } from '@zoltpos/pos-core/cart-lines'
import { carrying, type LineFields, lineFields } from '@zoltpos/pos-core/line-fields'
import { numberOf, r2 } from '@zoltpos/pos-core/money'
import { toThousandths } from '@zoltpos/pos-core/refund-quantities'
import { isWeighed } from '@zoltpos/pos-core/weight'
import { create } from 'zustand'
import { newUuid } from '../../state/uuid'
import { withQty } from '../codes/scan-codes'
import { lineOf, mayBeStored, type OrderRow, rowId, unwrittenFields, withOwnChanges } from './stored-line'

export interface CartLine extends LineFields {
  id: string
  /** The stored order line; missing while only the register knows the line. */
  db_id?: string
  /** "pending": stored, and the kitchen doesn't have it yet. */
  status?: OrderRow['status']
  /** The row that it was a part of: the kitchen has it as it has that one. */
  part_of?: string
  /** The device that took the line, when it wasn't this till. */
  origin_device?: string | null
  /**
   * The line as the order has it. Where they differ, or nobody knows, the register still has to write. Without `db_id`
   * nobody has said yet whether the order has the line at all.
   */
  stored?: Partial<LineFields>
}

export type NewCartLine = Omit<CartLine, 'id' | 'stored'>

/** A line that isn't in the cart any more, and has yet to be written. Without a quantity it leaves its order too. */
export interface LeftLine extends CartLine {
  /** Null: it was rung up before there was an order. */
  order_id: string | null
}

type LinePatch = { id: string } & Partial<
  Pick<CartLine, 'unit_price' | 'discount_value' | 'vat_rate' | 'product_name' | 'stored' | 'status'>
>

export interface CartState {
  orderId: string | null
  tableId: string | null
  tableName: string | null
  orderType: string
  priceList: number
  items: CartLine[]
  guests: number
}

export const EMPTY_CART_STATE: CartState = {
  orderId: null,
  tableId: null,
  tableName: null,
  orderType: 'dine-in',
  priceList: 1,
  items: [],
  guests: 1,
}

interface Cart extends CartState {
  left: LeftLine[]
  /** Opens an order. Lines of another one stay with that one, whether they are written yet or not. */
  setOrder(orderId: string, tableId?: string | null, tableName?: string | null): void
  /** Gives the lines that are already rung up the order they were waiting for. */
  startOrder(orderId: string): void
  setOrderType(type: string): void
  setPriceList(list: number): void
  setGuests(guests: number): void
  /** The order's lines. What was rung up or changed while they were read is kept. */
  loadItems(rows: readonly OrderRow[]): void
  /** Goods that are there already, and not in the kitchen yet, only grow. Answers the line's id. */
  addItem(line: NewCartLine): string
  /** A line of its own; answers its id. It joins the order of the line `beside`, when that was left. */
  appendItem(line: NewCartLine, beside?: string): string
  /** 0 or less removes the line. */
  updateItemQty(id: string, qty: number): void
  setItemPrice(id: string, price: number): void
  setItemDiscount(id: string, type: string | null, value: number | null): void
  setItemNotes(id: string, notes: string | null): void
  /** A dish takes its add-ons along: the kitchen makes them together. */
  setItemCourse(id: string, course: number): void
  patchItems(patches: readonly LinePatch[]): void
  /** The line is written: under this id, and as `stored` where it has changed since. */
  markPersisted(id: string, dbId: string, stored?: LineFields): void
  removeItem(id: string): void
  /** Drops it here and from its order, a dish with its add-ons. */
  takeOff(id: string): void
  forgetLeft(id: string): void
  /** The order ended without the register: what it doesn't have waits for another one. */
  startAnew(): void
  /** The sale is over. What wasn't written belongs to nobody. */
  clearOrder(): void
  /** The order goes on without the register, and gets what isn't written yet. */
  leaveOrder(): void
  total(): number
  vatTotal(): number
  subtotal(): number
  itemCount(): number
}

/** The open order as the register sees it. */
export const useCartStore = create<Cart>((set, get) => {
  const change = (id: string, changed: (line: CartLine) => Partial<CartLine>) =>
    set((cart) => {
      const edit = <Line extends CartLine>(lines: Line[]) =>
        lines.some((line) => line.id === id)
          ? lines.map((line) => (line.id === id ? { ...line, ...changed(line) } : line))
          : lines
      const [items, left] = [edit(cart.items), edit(cart.left)]
      return items === cart.items && left === cart.left ? cart : { items, left }
    })
  const remove = (id: string) =>
    set((cart) =>
      cart.items.some((line) => line.id === id)
        ? { items: cart.items.filter((line) => line.id !== id) }
        : cart,
    )
  const sum = (of: (amount: number, rate: number) => number) =>
    r2(get().items.reduce((total, line) => total + of(lineNet(line), numberOf(line.vat_rate)), 0))

  return {
    ...EMPTY_CART_STATE,
    left: [],
    setOrder: (orderId, tableId = null, tableName = null) =>
      set((cart) => ({
        orderId,
        tableId,
        tableName,
        ...(orderId !== cart.orderId && takeUp(orderId, [], [...cart.left, ...unwritten(cart)])),
      })),
    startOrder: (orderId) =>
      set(({ items, left }) => ({
        orderId,
        tableId: null,
        tableName: null,
        ...takeUp(orderId, items, left),
      })),
    setOrderType: (orderType) => set({ orderType }),
    setPriceList: (priceList) => set({ priceList }),
    setGuests: (guests) => set({ guests }),
    loadItems: (rows) =>
      set(({ items, left }) => {
        const known = new Map(items.map((line) => [rowId(line), line]))
        const read = new Set(rows.map(({ id }) => id))
        const leaving = new Set(left.map(rowId))
        return {
          items: [
            ...rows
              .filter(({ id }) => !leaving.has(id))
              .map((row) => withOwnChanges(lineOf(row), known.get(row.id))),
            ...items.filter((line) => !line.db_id && !read.has(line.id)),
          ],
        }
      }),
    addItem(line) {
      const { items, appendItem, updateItemQty } = get()
      // The kitchen would read an add-on under both dishes.
      const twin = items.find((one) => canMergeCartLine(one, line) && !addOnsOf(one, items).length)
      if (!twin) return appendItem(line)
      updateItemQty(twin.id, twin.qty + line.qty)
      return twin.id
    },
    appendItem(line, beside) {
      const appended = lineOfNew(line)
      set(({ items, left }) => {
        const other = left.find(({ id }) => id === beside)
        return other
          ? { left: [...left, { ...appended, order_id: other.order_id }] }
          : { items: [...items, appended] }
      })
      return appended.id
    },
    updateItemQty: (id, qty) => (qty <= 0 ? remove(id) : change(id, (line) => withQty(line, qty))),
    setItemPrice: (id, unit_price) => change(id, () => ({ unit_price })),
    setItemDiscount: (id, discount_type, discount_value) =>
      change(id, () => ({ discount_type, discount_value })),
    setItemNotes: (id, notes) => change(id, () => ({ notes })),
    setItemCourse(id, course) {
      const { items } = get()
      const dish = items.find((line) => line.id === id)
      const together = [id, ...(dish ? addOnsOf(dish, items) : []).map((line) => line.id)]
      for (const each of together) change(each, () => ({ course }))
    },
    patchItems(patches) {
      if (!patches.length) return
      const byId = new Map(patches.map(({ id, ...fields }) => [id, given(fields)]))
      const patch = <Line extends CartLine>(line: Line) =>
        byId.has(line.id) ? { ...line, ...byId.get(line.id) } : line
      set(({ items, left }) => ({ items: items.map(patch), left: left.map(patch) }))
    },
    markPersisted: (id, db_id, stored) =>
      change(id, (line) => ({ db_id, status: line.status ?? 'pending', stored: stored ?? lineFields(line) })),
    removeItem: remove,
    takeOff: (id) =>
      set(({ items, left, orderId }) => {
        const dish = items.find((line) => line.id === id)
        const off = new Set([id, ...(dish ? addOnsOf(dish, items) : []).map((line) => line.id)])
        const gone = items.filter((line) => off.has(line.id) && mayBeStored(line))
        return {
          items: items.filter((line) => !off.has(line.id)),
          left: [
            ...left.map((line) => (off.has(line.id) ? { ...line, qty: 0 } : line)),
            ...gone.map((line) => ({ ...line, qty: 0, order_id: orderId })),
          ],
        }
      }),
    forgetLeft: (id) => set(({ left }) => ({ left: left.filter((line) => line.id !== id) })),
    startAnew: () =>
      set(({ items }) => ({
        orderId: null,
        items: items.filter((line) => !line.db_id).map((line) => ({ ...line, stored: undefined })),
      })),
    clearOrder: () => set(EMPTY_CART_STATE),
    leaveOrder: () => set((cart) => ({ ...EMPTY_CART_STATE, left: [...cart.left, ...unwritten(cart)] })),
    total: () => sum((amount) => amount),
    vatTotal: () => sum((amount, rate) => amount - amount / (1 + rate / 100)),
    subtotal: () => sum((amount, rate) => amount / (1 + rate / 100)),
    itemCount: () => countCartItems(get().items),
  }
})

/** Everything that hangs under a dish. */
function addOnsOf(dish: CartLine, lines: readonly CartLine[]): CartLine[] {
  const others = lines.filter((line) => line.id !== dish.id)
  const own = others.filter(({ parent_item_id }) => parent_item_id && parent_item_id === rowId(dish))
  return own.flatMap((line) => [line, ...addOnsOf(line, others)])
}

/** What comes or goes with some units of a dish; an add-on for fewer of them belongs to the line as a whole. */
export const addOnsWith = (dish: CartLine, units: number, lines: readonly CartLine[]) =>
  addOnsOf(dish, lines)
    .filter(({ qty }) => qty > 0 && (-units >= dish.qty || Number.isInteger(qty / dish.qty)))
    .map((line) => ({ line, units: toThousandths((line.qty / dish.qty) * units) }))

const lineOfNew = (line: NewCartLine): CartLine => ({
  ...line,
  id: newUuid(),
  stored: line.db_id ? lineFields(line) : undefined,
})

const given = <Fields extends object>(fields: Fields) =>
  Object.fromEntries(Object.entries(fields).filter(([, value]) => value !== undefined)) as Partial<Fields>

export const unwritten = ({ orderId, items }: CartState): LeftLine[] =>
  items.filter((line) => !line.db_id || unwrittenFields(line)).map((line) => ({ ...line, order_id: orderId }))

/** Whoever comes back to an order finds what it still lacks. */
function takeUp(orderId: string, items: CartLine[], left: LeftLine[]): Pick<Cart, 'items' | 'left'> {
  const own = left.filter((line) => line.order_id === orderId && line.qty > 0)
  return { items: [...items, ...own], left: left.filter((line) => !own.includes(line)) }
}

/** What every unit of one line has in common. */
const goodsOf = carrying({
  product_id: true,
  product_name: true,
  notes: true,
  course: true,
  combo_id: true,
  gift_card_code: true,
  bottles: true,
  credit_note: true,
  qty: false,
  // The order says these, and may have chosen another rate.
  ordered_as: false,
  station: false,
  vat_rate: false,
  // Lines that have any of these stay apart, and a price needn't agree to the last digit.
  unit_price: false,
  discount_type: false,
  discount_value: false,
  variant_id: false,
  variant_name: false,
  parent_item_id: false,
})

const areSameGoods = (a: LineFields, b: LineFields) => {
  const [known, added] = [Object.values(goodsOf(a)), Object.values(goodsOf(b))]
  return known.every((value, at) => (value || null) === (added[at] || null))
}

/** Whether ringing up `added` only raises the quantity of a line that the kitchen doesn't have yet. */
const canMergeCartLine = (existing: CartLine, added: NewCartLine): boolean =>
  (existing.status ?? 'pending') === 'pending' &&
  !added.db_id &&
  Boolean(existing.product_id) &&
  areSameGoods(existing, added) &&
  Math.abs(existing.unit_price - added.unit_price) < 0.0001 &&
  !existing.discount_value &&
  !added.discount_value &&
  // The order books the stock of variants line by line.
  !existing.variant_id &&
  !added.variant_id &&
  // "Ham (1.000 kg)" twice is not 2.000 kg of it.
  !isWeighed(added) &&
  !existing.parent_item_id &&
  !added.parent_item_id &&
  (existing.origin_device ?? null) === (added.origin_device ?? null)

/** Units of a variant to take from stock, or (negative) to give back. A stored line's stock follows its order. */
export function variantStockDelta(line: CartLine, newQty: number): number {
  if (line.db_id || !line.variant_id) return 0
  const delta = Math.max(0, numberOf(newQty)) - line.qty
  return Math.abs(delta) < 1e-9 ? 0 : delta
}

/** The line as it is now, also when it was left before it was written. */
export const lineNow = (line: Pick<CartLine, 'id'>): CartLine | undefined => {
  const { items, left } = useCartStore.getState()
  return [...items, ...left.filter(({ qty }) => qty > 0)].find(({ id }) => id === line.id)
}
