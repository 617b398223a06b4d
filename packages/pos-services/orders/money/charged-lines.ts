import { cashStep } from '@zoltpos/bill/rounding'
import { settledOf } from '@zoltpos/bill/settled'
import { billOf, type OrderBill } from '@zoltpos/bill/totals'
import type { Db, Tx } from '@zoltpos/local-db/store'
import { computeBill, lineNet, type PricedLine } from '@zoltpos/pos-core/bill'
import { isCreditLine, isCreditNote } from '@zoltpos/pos-core/cart-lines'
import { numberOf, r2, roundToCashStep } from '@zoltpos/pos-core/money'
import { DUST, oddCents, unitsSettled } from '@zoltpos/pos-core/settled'
import { linesSold } from '@zoltpos/receipt/sale-pricing'
import type { Till } from '@zoltpos/till/till'
import { type OrderLine, orderById } from '../bill/order'
import { addQty, type LineQty, type PaidPart, paidParts } from './paid-by-receipts'

// What receipts have charged stays on the bill until it is refunded: nobody else says that money has to go back.

/** Of a line, at the price of each receipt as far as this till has it. */
export function chargedOf(db: Db, line: OrderLine): { qty: number; euros: number } {
  const { id, order_id } = line
  const qty = settledOf(orderById(db, order_id), [line]).qty[id] ?? 0
  let [known, euros] = [0, 0]
  for (const { id: receipt, voided, settled } of qty ? paidParts(db, order_id) : []) {
    const part = voided ? 0 : numberOf(settled?.qty[id])
    const sold = part && linesSold<OrderLine>(db, receipt, order_id).find((one) => one.id === id)
    known += part
    euros += part * unitOf(sold || line)
  }
  return { qty, euros: euros + (qty - known) * unitOf(line) }
}

const unitOf = (line: PricedLine) => lineNet(line) / (numberOf(line.qty) || 1)

const HALF_A_CENT = 0.005

/**
 * Null: the line goes. One that takes money off the bill, or costs nothing, was never charged; but what a credit note has
 * paid is spent.
 */
const isLess = (line: OrderLine, next: PricedLine | null) =>
  isCreditNote(line)
    ? !next || lineNet(next) !== lineNet(line)
    : lineNet(line) > 0 && (!next || numberOf(next.qty) < line.qty || lineNet(next) < lineNet(line))

function isBelowCharged(db: Db, line: OrderLine, next: PricedLine | null): boolean {
  if (!isLess(line, next)) return false
  const { qty, euros } = chargedOf(db, line)
  if (isCreditNote(line)) return qty > DUST
  const sold = unitsSettled(line.qty, qty)
  const worth = sold && (euros * sold) / qty
  return numberOf(next?.qty) < sold - DUST || (next ? lineNet(next) : 0) < worth - HALF_A_CENT
}

/** Bottles are paid out when the bill ends, and a credit note pays only what is left: nobody refunds a receipt for them. */
const withoutOpenCredits = ({ lines, settled }: OrderBill) =>
  lines.map((line) =>
    isCreditLine(line) ? { ...line, qty: Math.min(line.qty, numberOf(settled.qty[line.id])) } : line,
  )

/** What receipts have taken more than the bill comes to. */
export function overpaid(db: Db, orderId: string, now: number): number {
  const order = orderById(db, orderId)
  if (!order || !(order.paid_amount > 0)) return 0
  const bill = billOf(db, orderId, now)
  const { total, paid } = computeBill(withoutOpenCredits(bill), order, bill.promotions.total)
  return roundToCashStep(Math.max(0, r2(paid - total - oddCents(bill.settled))), cashStep(db))
}

const MONEY_BACK = new Error('receipts have taken more than the bill comes to')

/** Undone, and not `ok`, if receipts have taken more than `most` too much afterwards. */
export function unlessOverpaid<T>(tx: Tx, orderId: string, now: number, most: number, change: () => T) {
  const changed = tx.attempt(() => {
    const value = change()
    if (overpaid(tx, orderId, now) > most) throw MONEY_BACK
    return value
  })
  if (!changed.ok && changed.error !== MONEY_BACK) throw changed.error
  return changed
}

/** Changes a bill, unless money would have to go back for that. False: nothing has changed. */
export function unlessMoneyBack(
  { clock }: Pick<Till, 'clock'>,
  tx: Tx,
  orderId: string,
  change: () => void,
): boolean {
  const now = clock.now()
  return unlessOverpaid(tx, orderId, now, overpaid(tx, orderId, now), change).ok
}

/** The same of lines that change or go. */
export function changeUncharged(
  till: Pick<Till, 'clock'>,
  tx: Tx,
  lines: readonly OrderLine[],
  next: PricedLine | null,
  change: () => void,
): boolean {
  const less = lines.filter((line) => isLess(line, next))
  const orderId = less[0]?.order_id
  if (!orderId) {
    change()
    return true
  }
  if (less.some((line) => isBelowCharged(tx, line, next))) return false
  return unlessMoneyBack(till, tx, orderId, change)
}

/** What receipts have settled of each line: this till's, and those that another one tells of. */
export function settledWith(db: Db, orderId: string, told: readonly PaidPart[]): LineQty {
  const known = paidParts(db, orderId)
  const voided = new Set([...told, ...known].flatMap((part) => (part.voided ? [part.id] : [])))
  const news = told.filter(({ id }) => !known.some((part) => part.id === id))
  return [...known, ...news].reduce<LineQty>(
    (sum, { id, settled }) => (voided.has(id) || !settled ? sum : addQty(sum, settled.qty)),
    {},
  )
}

/** How many units of a line stay on the bill, by what receipts have settled of it. */
export type UnitsKept = typeof unitsSettled

/** Also those of which guests have paid only a part: nobody orders half a dish. */
export const unitsTouched: UnitsKept = (qty, settled) =>
  numberOf(settled) <= DUST ? 0 : Number.isInteger(qty) ? Math.ceil(numberOf(settled) - DUST) : qty

/**
 * Two tills that didn't reach one another: one took the money for what the other one took off. As far as it is paid it
 * stays, at its price. `mine` are the lines as this till had them. Answers whether that changed the bill.
 */
export function keepCharged(
  tx: Tx,
  mine: ReadonlyMap<string, OrderLine>,
  lines: readonly OrderLine[],
  takenOff: ReadonlySet<string>,
  unitsKept: UnitsKept,
): boolean {
  const changed = lines.filter((line) => {
    const before = mine.get(line.id) ?? line
    const least = unitsKept(Math.max(before.qty, line.qty), chargedOf(tx, before).qty)
    const qty = takenOff.has(line.id) ? least : Math.max(line.qty, least)
    const isBelow = isBelowCharged(tx, before, { ...line, qty })
    if (qty === line.qty && !isBelow) return false
    const { unit_price, discount_type, discount_value } = isBelow ? before : line
    tx.prepare(
      'UPDATE order_items SET qty = ?, unit_price = ?, discount_type = ?, discount_value = ? WHERE id = ?',
    ).run(qty, unit_price, discount_type, discount_value, line.id)
    return true
  })
  return changed.length > 0
}
