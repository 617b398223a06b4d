import { chosenQty } from '@zoltpos/bill/settled'
import type { OrderBill } from '@zoltpos/bill/totals'
import type { Db } from '@zoltpos/local-db/store'
import { numberOf } from '@zoltpos/pos-core/money'
import { toThousandths } from '@zoltpos/pos-core/refund-quantities'
import { hasSold, inQty, openLines, openPartOf } from '@zoltpos/pos-core/settled'
import { unitsPaid } from '@zoltpos/pos-services/orders/money/paid-by-receipts'
import { inChosen, orderLines } from '@zoltpos/receipt/sale-pricing'
import type { AskedSale } from './write-sale'

/** A line of an order as a printer puts it on paper. */
export interface PrintedLine {
  id: string
  qty: number
  unit_price: number
}

export const linesToPrint = (db: Db, orderId: string) =>
  db
    .prepare<PrintedLine>('SELECT id, qty, unit_price FROM order_items WHERE order_id = ? ORDER BY rowid')
    .all(orderId)

type Chosen = Record<string, number> | null

/** Of a guest who pays for chosen dishes, or whose paper doesn't know what was changed on the bill since. */
export function chosenIn(db: Db, { sale, printed }: AskedSale, { lines, settled }: OrderBill): Chosen {
  const { order_id, split_lines, request } = sale
  if (split_lines && request.split_mode === 'items') return chosenQty(split_lines)
  const isChanged = printed && JSON.stringify(printed) !== JSON.stringify(linesToPrint(db, order_id))
  if (isChanged && !request.split_mode) return qtyOf(openPartOf(printed, settled))
  // Of shares that a credit pays for, nobody brings back a whole dish.
  return !sale.total && hasSold(settled) ? qtyOf(openPartOf(lines, settled)) : null
}

const qtyOf = (lines: readonly Pick<PrintedLine, 'id' | 'qty'>[]) =>
  Object.fromEntries(lines.map(({ id, qty }) => [id, qty]))

/** Whoever pays a share has a part in whole dishes: in all that wasn't paid dish by dish. */
export function linesToSell(
  db: Db,
  orderId: string,
  { lines, settled }: OrderBill,
  chosen: Chosen,
): object[] {
  const ordered = orderLines(db, orderId)
  if (chosen) return inChosen(ordered, chosen)
  const paid = unitsPaid(db, orderId)
  const open = new Set(openLines(lines, settled).map(({ id }) => id))
  return ordered
    .filter(({ id }) => open.has(id))
    .map((line) => inQty(line, toThousandths(line.qty - numberOf(paid[line.id])) || line.qty))
}
