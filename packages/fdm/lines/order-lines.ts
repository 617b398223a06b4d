import { orderedAs } from '@zoltpos/bill/ordered-as'
import { billOf, type OrderBill } from '@zoltpos/bill/totals'
import type { Db } from '@zoltpos/local-db/store'
import { allocateCents, spreadCents } from '@zoltpos/pos-core/apportion'
import { effectiveWeights, lineGross, lineNet } from '@zoltpos/pos-core/bill'
import { splitByAmount } from '@zoltpos/pos-core/bill-split'
import { numberOf, toCents } from '@zoltpos/pos-core/money'
import type { OrderedAs } from '@zoltpos/pos-core/ordered-as'
import { openLines, openPartOf } from '@zoltpos/pos-core/settled'
import { lineCents } from '@zoltpos/pos-core/vat'
import { weighedIn } from '@zoltpos/pos-core/weight'
import { orderIsTakeaway } from '@zoltpos/pos-services/orders/bill/service-vat'
import { leftOfBill } from '@zoltpos/pos-services/orders/money/due'
import { round2, sumOf } from '../amounts'
import type { Language } from '../event'
import { fdmText } from '../text'
import { menuFields, weighed } from './articles'
import { changeLabel } from './change-labels'
import type { Change, SaleLine } from './transaction'

export interface OrderItem {
  id: string
  product_id?: string | null
  combo_id?: string | null
  product_name: string
  qty: number
  unit_price: number
  vat_rate: number
  discount_type?: string | null
  discount_value?: number | null
  gift_card_code?: string | null
  ordered_as?: string | null
}

/** In the order in which bills list them. */
export const orderItems = (db: Db, orderId: string): OrderItem[] =>
  db
    .prepare<OrderItem>(
      `SELECT id, product_id, combo_id, product_name, qty, unit_price, vat_rate, discount_type, discount_value,
         gift_card_code, ordered_as
       FROM order_items WHERE order_id = ? ORDER BY course, created_at, rowid`,
    )
    .all(orderId)

const centsOf = ({ qty, unitPrice, price }: SaleLine) => toCents(price ?? round2(qty * unitPrice))

/** What the line is worth after its changes. */
export const lineValueCents = (line: SaleLine): number =>
  centsOf(line) - sumOf(line.changes ?? [], ({ amount }) => toCents(amount))

/** Gives a line a few cents more, or less: a reduction that it has carries them before its price does. */
export function addCents(line: SaleLine, cents: number): SaleLine {
  if (cents === 0) return line
  const last = line.changes?.at(-1)
  if (!last || toCents(last.amount) <= cents) return { ...line, price: (centsOf(line) + cents) / 100 }
  const changes = [...line.changes!.slice(0, -1), { ...last, amount: (toCents(last.amount) - cents) / 100 }]
  return { ...line, changes }
}

/** A returned cup is one less, not one at less than nothing. */
export const takenBack = (qty: number, unitPrice: number) => ({
  qty: -qty,
  unitPrice: -unitPrice,
  negReason: 'REFUND',
})

/** Of what comes back and is no article. */
export const CREDIT = { departmentId: 'CREDIT', departmentName: 'Credit', outOfScope: true }

type Sold = Omit<OrderItem, 'id' | 'discount_type' | 'discount_value'>

/** One line of an order, or of a part of it, as the module takes it. */
export function baseLine(db: Db, item: Sold): SaleLine {
  const { product_id, product_name: name, qty, unit_price: unitPrice, vat_rate: vatRate } = item
  const article = orderedAs(db, item)
  if (unitPrice < 0 && !product_id)
    return { name, vatRate, ...takenBack(Math.abs(qty || 1), unitPrice), ...CREDIT }
  const unit = weighedIn(item, article ?? undefined)
  const sold = unitPrice < 0 ? takenBack(qty, unitPrice) : { qty, unitPrice }
  return {
    productId: article?.code ?? product_id,
    name,
    ...sold,
    vatRate,
    departmentId: article?.department?.id,
    departmentName: article?.department?.name,
    ...((article?.untaxed || item.gift_card_code) && { outOfScope: true }),
    gtin: article?.gtin,
    ...(unit && weighed(unit, sold.qty, sold.unitPrice)),
  }
}

export interface LineContext {
  language: Language
  takeaway: boolean
}

/** The same, and of a menu its dishes. */
export function soldLine(db: Db, item: Sold, context: LineContext): SaleLine {
  const line = baseLine(db, item)
  const menu = item.combo_id && !item.product_id ? orderedAs(db, item) : null
  return menu ? asMenu(line, menu, context) : line
}

/** Turns a line that stands for a menu into that menu. A free one is signed without its articles. */
export function asMenu(line: SaleLine, menu: OrderedAs, { language, takeaway }: LineContext): SaleLine {
  const { components, ...fields } = menuFields(menu, takeaway)
  const composed = line.unitPrice > 0 && components?.length
  return {
    ...line,
    ...fields,
    ...(composed && { components, menuChangeName: changeLabel('menu', language) }),
  }
}

export interface SaleContext {
  db: Db
  orderId: string
  language: Language
  /** Promotions have hours. */
  now: number
}

export const lineContext = ({ db, orderId, language }: SaleContext): LineContext => ({
  language,
  takeaway: orderIsTakeaway(db, orderId),
})

/**
 * The whole order with every reduction on the line that it lowers, so that the lines add up to the bill's total: less than
 * nothing, as long as the guest has to get money for bottles.
 */
export function wholeOrderLines(sale: SaleContext, bill = billOf(sale.db, sale.orderId, sale.now)) {
  const { db, orderId, language } = sale
  const context = lineContext(sale)
  const discount = orderDiscount(db, orderId)
  const percent = discount?.discount_type === 'percent' ? discount.discount_value : null
  const takeDiscount = (lines: ReducedLine[]) => {
    const change = { id: 'order-discount', name: changeLabel('bill', language, percent) }
    addEventChange(lines, change, toCents(bill.orderDiscount))
  }
  const takePromotions = (lines: ReducedLine[]) => {
    if (bill.promo <= 0) return
    const given = addPromotions(bill, lines)
    const change = { id: 'promo-adjust', name: changeLabel('bill', language) }
    addEventChange(lines, change, toCents(bill.promo) - given)
  }
  let lines = pricedLines(db, bill.lines, context)
  takeDiscount(lines)
  takePromotions(lines)
  if (lines.some((line) => line.unitPrice > 0 && line.qty > 0 && lineValueCents(line) < 0)) {
    // A free article has no part in the bill's discount, or it would be worth less than nothing.
    lines = pricedLines(db, bill.lines, context)
    takePromotions(lines)
    takeDiscount(lines)
  }
  addEventChange(lines, { id: 'coupon', name: changeLabel('coupon', language) }, toCents(bill.prepaid))
  const due = bill.total - leftOfBill(db, bill).owed
  return { lines: toTheCent(lines, toCents(due)), due, items: bill.lines }
}

/**
 * What receipts have left of the order, as a bill of its own: the lines as they were ordered, and how much of each is
 * open. Null before the first receipt.
 */
export function restOfOrder(sale: SaleContext, bill: OrderBill) {
  if (!Object.keys(bill.settled.qty).length) return null
  const { db } = sale
  const open = openLines(bill.lines, bill.settled)
  const { due, owed } = leftOfBill(db, bill)
  return {
    lines: pricedLines(db, bill.lines, lineContext(sale)),
    items: bill.lines,
    open: bill.lines.map(({ id, qty }) => (open.find((line) => line.id === id)?.qty ?? 0) / (qty || 1)),
    due: due - owed,
    splitLines: (due: number) => (due > 0 ? splitByAmount(open, due, due) : splitOfNothing(bill, due)),
  }
}

/** The goods at what a credit pays for them, and the credit. */
function splitOfNothing({ lines, settled }: OrderBill, due: number) {
  const open = openPartOf(lines, settled).filter(({ qty }) => qty > 0)
  const cents = open.map((line) => toCents(lineNet(line)))
  const paid = allocateCents(effectiveWeights(cents, toCents(due)) ?? cents, toCents(due))
  return open.map((line, at) => ({ ...line, order_item_id: line.id, qty: 1, unit_price: paid[at]! / 100 }))
}

function pricedLines(db: Db, items: readonly OrderItem[], context: LineContext): ReducedLine[] {
  const full = items.map((item) => ({ ...item, discount_value: 0 }))
  const cents = lineCents(full, toCents(sumOf(full, lineGross)))
  return items.map((item, at) => {
    const line = soldLine(db, item, context)
    const own = ownDiscount(item, context.language)
    return { ...addCents(line, cents[at]! - centsOf(line)), changes: own ? [own] : [] }
  })
}

/** Discounts round by themselves, too: the dearest line takes their odd cents. What is more than that stays wrong. */
function toTheCent(lines: SaleLine[], due: number): SaleLine[] {
  const values = lines.map(lineValueCents)
  const missing = due - sumOf(values, (value) => value)
  if (missing === 0 || Math.abs(missing) > Math.ceil(lines.length / 2)) return lines
  const dearest = values.indexOf(Math.max(...values))
  return lines.map((line, at) => (at === dearest ? addCents(line, missing) : line))
}

export const orderDiscount = (db: Db, orderId: string) =>
  db
    .prepare<{ discount_type: string | null; discount_value: number | null }>(
      'SELECT discount_type, discount_value FROM orders WHERE id = ?',
    )
    .get(orderId)

function ownDiscount(item: OrderItem, language: Language): Change | null {
  const gross = toCents(lineGross(item))
  const off = gross - toCents(lineNet(item))
  if (gross <= 0 || off <= 0) return null
  const percent = item.discount_type === 'percent' ? item.discount_value : null
  return {
    id: 'line-discount',
    name: changeLabel('line', language, percent),
    scope: 'LINE',
    amount: off / 100,
  }
}

type ReducedLine = SaleLine & { changes: Change[] }

/**
 * Spreads a reduction of the whole bill over its lines by what they are still worth. Goods outside VAT carry only what
 * the others can't.
 */
function addEventChange(lines: ReducedLine[], change: Pick<Change, 'id' | 'name'>, cents: number) {
  const worths = lines.map((line) => Math.max(0, lineValueCents(line)))
  const spread = (outside: boolean, amount: number) =>
    spreadCents(
      worths.map((worth, at) => (Boolean(lines[at]!.outOfScope) === outside ? worth : 0)),
      amount,
    )
  const taxed = spread(false, cents)
  const others = spread(true, cents - sumOf(taxed, (share) => share))
  lines.forEach((line, at) => {
    const share = taxed[at]! + others[at]!
    if (share > 0) line.changes.push({ ...change, scope: 'EVENT', amount: share / 100 })
  })
}

/** Answers how many cents the promotions took off. */
function addPromotions({ promotions }: OrderBill, lines: ReducedLine[]): number {
  let given = 0
  promotions.perLine.forEach((taken, at) => {
    for (const { name, amount } of taken) {
      const cents = toCents(numberOf(amount))
      if (cents <= 0) continue
      given += cents
      const id = `promo:${fdmText(name, 'promo').slice(0, 60)}`
      lines[promotions.index[at]!]!.changes.push({ id, name, scope: 'LINE', amount: cents / 100 })
    }
  })
  return given
}
