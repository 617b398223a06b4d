/*
 * Reduces an order to lines with a key and a quantity, and works out what must be signed to get
 * from one such snapshot to another. currentOrderSnapshot merges equal order lines under one key,
 * made of article, price, VAT rate and discounts. orderDelta compares two snapshots by that key
 * and says why something goes. toPosLine then turns each difference into a line for the module.
 * Keys must therefore come out the same each time, or unchanged goods would look removed and added
 * again.
 */
import { orderedAs, orderedOn } from '@zoltpos/bill/ordered-as'
import { billOf } from '@zoltpos/bill/totals'
import type { Db } from '@zoltpos/local-db/store'
import { lineNet } from '@zoltpos/pos-core/bill'
import { toCents } from '@zoltpos/pos-core/money'
import type { OrderedAs, WeightUnit } from '@zoltpos/pos-core/ordered-as'
import { weighedIn } from '@zoltpos/pos-core/weight'
import { orderIsTakeaway } from '@zoltpos/pos-services/orders/bill/service-vat'
import { MENU, namedKey, type SignedLine, signedUnit } from '@zoltpos/pos-services/orders/peers/signed-lines'
import { round2, round4, sumOf } from '../amounts'
import type { Language } from '../event'
import { weighed } from './articles'
import { changeLabel } from './change-labels'
import {
  asMenu,
  CREDIT,
  type OrderItem,
  orderDiscount,
  orderItems,
  type SaleContext,
  takenBack,
  wholeOrderLines,
} from './order-lines'
import type { Change, SaleLine } from './transaction'
import { isBeVatRate } from './vat-label'

/**
 * Quantities nearer to zero than this count as nothing.
 */
const LEAST = 1e-9
/**
 * Adding 0 turns a negative zero into a plain one.
 */
const round3 = (qty: number) => Math.round(qty * 1000) / 1000 + 0
const round6 = (amount: number) => Math.round(amount * 1e6) / 1e6

type KeyParts = Omit<SignedLine, 'line_key' | 'qty' | 'department_id' | 'department_name'>

/**
 * The article at its price and rate, without discounts. orderDelta uses it to recognise goods
 * whose discount alone has changed.
 */
const baseKey = ({
  product_id,
  name,
  unit_price,
  vat_rate,
}: Pick<KeyParts, 'product_id' | 'name' | 'unit_price' | 'vat_rate'>) =>
  // A gram costs less than a cent.
  `${product_id ?? name}|${round4(unit_price)}|${vat_rate}`

/**
 * A discount with a percentage is keyed by that percentage, as the amount per piece may shift by
 * the rounding of shares: 10% gives "|dp10", but a fixed 0.50 a piece gives "|da0.5".
 */
function lineKey(line: KeyParts, unit: WeightUnit | null): string {
  const part = (letter: string, amount: number, percent: number | null) =>
    amount > 0 ? `|${letter}${percent === null ? `a${Math.round(amount * 1e4) / 1e4}` : `p${percent}`}` : ''
  const key =
    baseKey(line) +
    part('d', line.unit_discount, line.discount_pct) +
    part('o', line.order_unit_discount, line.order_discount_pct)
  return namedKey(key, line.name, unit)
}

/** What receipts have sold of the order. */
export function soldSnapshot(sale: SaleContext): SignedLine[] {
  const { settled } = billOf(sale.db, sale.orderId, sale.now)
  // Lines that no receipt has touched stay in the snapshot with quantity 0.
  return currentOrderSnapshot(sale, ({ id, qty }) => Math.min(qty, settled.qty[id] ?? 0))
}

/** The order as it stands; equal lines count as one. */
export function currentOrderSnapshot(
  sale: SaleContext,
  qtyOf = ({ qty }: Pick<OrderItem, 'id' | 'qty'>) => qty,
): SignedLine[] {
  const { db, orderId } = sale
  const discount = orderDiscount(db, orderId)
  // Found by position below, so these shares must be in the same order as orderItems.
  const shares = discount?.discount_value ? orderDiscountShares(sale) : []
  const byKey = new Map<string, SignedLine>()
  orderItems(db, orderId).forEach((item, at) => {
    const { product_id, combo_id, product_name: name, qty, unit_price, vat_rate } = item
    const article = orderedAs(db, item)
    // Only goods with a positive quantity and price can have a discount of their own. The check
    // also keeps the division by qty below away from zero.
    const off = qty > 0 && unit_price > 0 ? qty * unit_price - lineNet(item) : 0
    const share = qty > 0 ? (shares[at] ?? 0) : 0
    // A menu has its id behind the MENU prefix, by which toPosLine knows it again. The thresholds
    // keep floating-point dust from passing for a discount.
    const line = {
      product_id: product_id ?? (combo_id ? MENU + combo_id : (article?.id ?? null)),
      name,
      department_id: (!combo_id && article?.department?.id) || null,
      department_name: (!combo_id && article?.department?.name) || null,
      unit_price,
      vat_rate,
      unit_discount: off > 1e-6 ? round6(off / qty) : 0,
      discount_pct: off > 1e-6 && item.discount_type === 'percent' ? (item.discount_value ?? null) : null,
      order_unit_discount: share > 0 ? round6(share / qty) : 0,
      order_discount_pct: share > 0 && discount?.discount_type === 'percent' ? discount.discount_value : null,
    }
    const key = lineKey(line, weighedIn(item, article ?? undefined))
    const before = byKey.get(key)
    // Only the quantity grows; the other fields stay those of the first line with this key.
    if (before) before.qty = round3(before.qty + qtyOf(item))
    else byKey.set(key, { ...line, line_key: key, qty: round3(qtyOf(item)) })
  })
  return [...byKey.values()]
}

/** What the discount of the whole order takes off each line, in euros. */
const orderDiscountShares = (sale: SaleContext): number[] =>
  wholeOrderLines(sale).lines.map(({ changes }) =>
    sumOf(
      (changes ?? []).filter(({ id }) => id === 'order-discount'),
      ({ amount }) => amount,
    ),
  )

interface Difference {
  line: SignedLine
  /**
   * Above zero for what is added, below zero for what goes.
   */
  qty: number
  reason?: 'CORRECTION' | 'PRICE_CHANGE'
}

/** What the module has yet to be told. The same article at another discount is a changed price, not a correction. */
export function orderDelta(current: readonly SignedLine[], signed: readonly SignedLine[]): Difference[] {
  const keys = new Set(current.map(({ line_key }) => line_key))
  // Signed lines that the order no longer has come last, with nothing left of them now.
  const differences = [...current, ...signed.filter(({ line_key }) => !keys.has(line_key))]
    .map((line) => {
      const before = signed.find(({ line_key }) => line_key === line.line_key)?.qty ?? 0
      const now = keys.has(line.line_key) ? line.qty : 0
      return { line, qty: round3(now - before), base: baseKey(line) }
    })
    .filter(({ qty }) => Math.abs(qty) >= LEAST)

  // How much was added of each article, whatever its discount. Removals use this up below.
  const added = new Map<string, number>()
  for (const { base, qty } of differences) if (qty > 0) added.set(base, round3((added.get(base) ?? 0) + qty))
  const repriced = new Map<string, Difference[]>()
  const removed = new Map<SignedLine, number>()
  for (const { line, base, qty } of differences) {
    if (qty > 0) continue
    const left = added.get(base) ?? 0
    // As much of a removal as was added again is a changed price; the rest is a correction. With 3
    // signed at full price and now 2 at 10%, 2 go as PRICE_CHANGE, 2 come back at the discount,
    // and 1 goes as CORRECTION.
    const matched = Math.min(-qty, left)
    added.set(base, round3(left - matched))
    removed.set(line, round3(-qty - matched))
    if (matched <= LEAST) continue
    repriced.set(base, [...(repriced.get(base) ?? []), { line, qty: -matched, reason: 'PRICE_CHANGE' }])
  }
  return differences.flatMap(({ line, base, qty }): Difference[] => {
    if (qty < 0) {
      const left = removed.get(line) ?? 0
      return left > LEAST ? [{ line, qty: -left, reason: 'CORRECTION' }] : []
    }
    const before = repriced.get(base) ?? []
    // The old price goes out just before the first addition of the same article. Without the
    // delete, a second addition would take it out again.
    repriced.delete(base)
    return [...before, { line, qty }]
  })
}

/** A line of the snapshot as the module takes it, in the given quantity. */
export function toPosLine(
  { db, orderId, language }: { db: Db; orderId: string; language: Language },
  { line, qty, reason }: Difference,
): SaleLine {
  const { product_id, name, unit_price: unitPrice, vat_rate: vatRate } = line
  const menuId = product_id?.startsWith(MENU) ? product_id.slice(MENU.length) : null
  const article = orderedOn(db, orderId, menuId ? { combo_id: menuId } : { product_id }, qty < 0)
  // Discount amounts have no sign, even on a line that is taken away. Those that round to zero
  // cents are filtered out below.
  const changes: Change[] = [
    {
      id: 'line-discount',
      name: changeLabel('line', language, line.discount_pct),
      scope: 'LINE',
      amount: round2(Math.abs(qty) * line.unit_discount),
    },
    {
      id: 'order-discount',
      name: changeLabel('bill', language, line.order_discount_pct),
      scope: 'EVENT',
      amount: round2(Math.abs(qty) * line.order_unit_discount),
    },
  ]
  const unit = signedUnit(line)
  // Two returned bottles at -0.10 become quantity -2 at 0.10, so the price of the line stays
  // -0.20.
  const sold = unitPrice < 0 ? takenBack(qty, unitPrice) : { qty, unitPrice }
  // The order of the spreads matters: the price replaces the one from weighed, a reason from
  // orderDelta replaces REFUND, and CREDIT replaces the department.
  const posLine: SaleLine = {
    productId: article?.code ?? product_id,
    name,
    ...sold,
    ...(unit && weighed(unit, sold.qty, sold.unitPrice)),
    // Rounded with its sign, half a cent would stay behind when the line goes.
    price: Math.sign(qty) * round2(Math.abs(qty) * unitPrice),
    vatRate,
    departmentId: line.department_id,
    departmentName: line.department_name,
    changes: changes.filter(({ amount }) => toCents(amount) > 0),
    ...(article?.untaxed && !isBeVatRate(vatRate) && { outOfScope: true }),
    ...(reason && { negReason: reason }),
    ...(unitPrice < 0 && !product_id && CREDIT),
  }
  // A menu whose article can't be found stays an ordinary line, without components.
  return menuId && article
    ? asMenu(posLine, article, {
        language,
        takeaway: isTakenAway(article, vatRate) ?? orderIsTakeaway(db, orderId),
      })
    : posLine
}

/** Whether a menu came at the rates for taking away, whatever its guests want by now. Null where both are one. */
function isTakenAway({ vat }: OrderedAs, rate: number): boolean | null {
  // The rate on the line decides: with 12 here and 6 for takeaway, 6 gives true and 12 false. Any
  // other rate gives null, and toPosLine then asks the order itself.
  if (!vat || vat.here === vat.takeaway) return null
  if (rate === vat.takeaway) return true
  return rate === vat.here ? false : null
}
