import { orderedOn } from '@zoltpos/bill/ordered-as'
import { billOf } from '@zoltpos/bill/totals'
import { underTheirDish } from '@zoltpos/pos-core/add-ons'
import { FdmError } from '@zoltpos/pos-core/fiscal-belgium/fdm-error'
import { toCents } from '@zoltpos/pos-core/money'
import { saidOf } from '@zoltpos/pos-core/ordered-as'
import { type SaleRequest, splitLineOf } from '@zoltpos/pos-core/sale'
import { round4, sumOf } from '../amounts'
import type { Language } from '../event'
import { changeLabel } from './change-labels'
import {
  addCents,
  baseLine,
  lineContext,
  lineValueCents,
  restOfOrder,
  type SaleContext,
  soldLine,
  wholeOrderLines,
} from './order-lines'
import { pricedFor, type SaleLine } from './transaction'
import { isBeVatRate } from './vat-label'

type Part = Pick<SaleRequest, 'split_lines' | 'split_mode' | 'split_reason'>

/** The sale charges a part of the bill; rounding the total also sends lines, but splits nothing. */
const isShare = ({ split_lines, split_reason }: Part): boolean =>
  Boolean(split_lines?.length) && split_reason !== 'rounding'

/** Lines that add up to what is charged. Nothing is signed when they don't. */
export function fdmSaleLines(sale: SaleContext, part: Part = {}): SaleLine[] {
  const bill = billOf(sale.db, sale.orderId, sale.now)
  const rest = restOfOrder(sale, bill)
  const whole = rest ?? wholeOrderLines(sale, bill)
  const split = isShare(part) ? part : rest && { split_lines: rest.splitLines(rest.due) }
  const { lines, due } = split
    ? shareLines(sale, whole, split)
    : { lines: withCorrections(sale, underDishes(whole)), due: whole.due }
  const sum = sumOf(lines, lineValueCents) / 100
  if (Math.abs(sum - due) > 0.005) {
    throw new FdmError(
      `Lignes ${sum.toFixed(2)} EUR ≠ dû ${due.toFixed(2)} EUR : ticket FDM impossible. Vérifiez l'addition.`,
      { code: 'SALE_INCONSISTENT' },
    )
  }
  return lines
}

/** As paper lists them: each add-on below its dish, however late it was ordered. */
const underDishes = ({ lines, items }: Pick<Shared, 'lines' | 'items'>) =>
  underTheirDish(items.map((item, at) => ({ ...item, line: lines[at]! }))).map(({ line }) => line)

interface Shared {
  lines: SaleLine[]
  items: { id: string; parent_item_id: string | null; qty: number; ordered_as: string | null }[]
  /** Of each line, the part that no receipt has yet. */
  open?: number[]
  due: number
}

function shareLines(
  { db, language }: SaleContext,
  { lines: whole, items, open, due: owed }: Shared,
  { split_lines, split_mode }: Part,
) {
  const asked = (split_lines ?? []).map((part) => {
    const item = items.find(({ id }) => id === part.order_item_id)
    const { parent_item_id, ordered_as } = item ?? {}
    // A share of an amount weighs nothing by itself.
    const said =
      split_mode === 'items' ? ordered_as : JSON.stringify({ ...saidOf(ordered_as), weighed: false })
    return { ...splitLineOf(part), parent_item_id, ordered_as: said }
  })
  const parts = underTheirDish(asked, (part) => part.order_item_id)
  const charged = parts.map(({ qty, unit_price }) => toCents(qty * unit_price))
  const due = sumOf(charged, (cents) => cents)
  const share = owed > 0 ? Math.min(1, due / toCents(owed)) : 1
  const lines = parts.map((part, at): SaleLine => {
    const index = items.findIndex(({ id }) => id === part.order_item_id)
    const line = whole[index]
    // Two of four bottles, not one that is worth as much.
    if (line && lineValueCents(line) < 0 && charged[at]! < 0)
      return partOf(line, charged[at]! / lineValueCents(line), charged[at]!, language)
    if (!line || line.unitPrice <= 0 || line.qty <= 0) return baseLine(db, part)
    if (split_mode === 'items') return partOf(line, part.qty / items[index]!.qty, charged[at]!, language)
    const ratio = share * (open?.[index] ?? 1)
    // Nothing that is charged can be a part of what was free.
    return (lineValueCents(line) > 0 || charged[at] === 0) && ratio > 0
      ? partOf(line, ratio, charged[at]!, language)
      : baseLine(db, part)
  })
  return { lines, due: due / 100 }
}

/** More than odd cents are a discount. */
const ODD_CENTS = 2

function partOf(line: SaleLine, ratio: number, cents: number, language: Language): SaleLine {
  const price = toCents(line.price ?? line.qty * line.unitPrice)
  const part: SaleLine = {
    ...line,
    qty: round4(line.qty * ratio),
    price: Math.round(price * ratio) / 100,
    changes: line.changes?.map((change) => ({
      ...change,
      amount: Math.round(toCents(change.amount) * ratio) / 100,
    })),
  }
  const off = lineValueCents(part) - cents
  if (off > ODD_CENTS) {
    const change = { id: 'order-discount', name: changeLabel('bill', language), scope: 'EVENT' } as const
    part.changes = [...(part.changes ?? []), { ...change, amount: off / 100 }]
  }
  return withMenuPrices(addCents(part, cents - lineValueCents(part)), line)
}

/** Rounded for each part, the shop's own prices for a menu's articles would no longer add up and be passed over. */
function withMenuPrices(part: SaleLine, { components = [], qty, price, unitPrice }: SaleLine): SaleLine {
  const worths = components.map((each) => toCents(qty * each.qty * (each.menuPrice ?? 0)))
  const isPriced =
    components.every(({ menuPrice }) => typeof menuPrice === 'number') &&
    sumOf(worths, (cents) => cents) === toCents(price ?? qty * unitPrice)
  if (!isPriced || part.price === undefined) return part
  return { ...part, components: pricedFor(components, worths, part.qty, part.price) }
}

interface Correction {
  product_id: string | null
  product_name: string
  combo_id: string | null
  unit_price: number
  vat_rate: number
  qty: number
}

/** What was taken off a direct sale again is shown as sold and taken back; a table's order is signed as it changes. */
function withCorrections(sale: SaleContext, lines: SaleLine[]): SaleLine[] {
  const { db, orderId } = sale
  const corrections = db
    .prepare<Correction>(
      `SELECT product_id, product_name, combo_id, unit_price, vat_rate, qty FROM order_corrections
       WHERE order_id = ? AND (SELECT table_id FROM orders WHERE id = order_id) IS NULL ORDER BY created_at, rowid`,
    )
    .all(orderId)
  const shown = [...lines]
  for (const correction of corrections) {
    const ordered_as = JSON.stringify(orderedOn(db, orderId, correction, true))
    const line = soldLine(db, { ...correction, ordered_as }, lineContext(sale))
    // It was taken off because no module would sign it.
    if (!line.components && !line.outOfScope && !isBeVatRate(line.vatRate)) continue
    const at = shown.findIndex((other) => isPlain(other) && isSameArticle(other, line))
    if (at >= 0) shown[at] = { ...shown[at]!, qty: round4(shown[at]!.qty + line.qty) }
    else shown.push(line)
    shown.push({
      ...line,
      qty: -line.qty,
      ...(line.price !== undefined && { price: -line.price }),
      negReason: 'CORRECTION',
    })
  }
  return shown
}

const isPlain = ({ qty, price, changes }: SaleLine) => qty > 0 && price === undefined && !changes?.length

const isSameArticle = (a: SaleLine, b: SaleLine) =>
  (a.productId ? a.productId === b.productId : !b.productId && a.name === b.name) &&
  toCents(a.unitPrice) === toCents(b.unitPrice) &&
  a.vatRate === b.vatRate
