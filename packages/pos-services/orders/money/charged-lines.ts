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
function chargedOf(db: Db, line: OrderLine): { qty: number; euros: number } {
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

const MONEY_BACK = new Error('receipts have taken more than the bill comes to')

/** Changes lines, or takes them off, unless money would have to go back for that. False: nothing has changed. */
export function changeUncharged(
  { clock }: Pick<Till, 'clock'>,
  tx: Tx,
  lines: readonly OrderLine[],
  next: PricedLine | null,
  change: () => void,
): boolean {
  const less = lines.filter((line) => isLess(line, next))
  const orderId = less[0]?.order_id
  if (!orderId || !(orderById(tx, orderId)!.paid_amount > 0)) {
    change()
    return true
  }
  if (less.some((line) => isBelowCharged(tx, line, next))) return false
  const overpaid = () => {
    const bill = billOf(tx, orderId, clock.now())
    const { total, paid } = computeBill(
      withoutOpenCredits(bill),
      orderById(tx, orderId),
      bill.promotions.total,
    )
    return roundToCashStep(Math.max(0, r2(paid - total - oddCents(bill.settled))), cashStep(tx))
  }
  const before = overpaid()
  const changed = tx.attempt(() => {
    change()
    if (overpaid() > before) throw MONEY_BACK
  })
  if (!changed.ok && changed.error !== MONEY_BACK) throw changed.error
  return changed.ok
}

/** The lines that receipts have charged: this till's, or those that another one tells of. */
export function chargedIds(db: Db, orderId: string, told: readonly PaidPart[]): string[] {
  const known = paidParts(db, orderId)
  const voided = new Set([...told, ...known].flatMap((part) => (part.voided ? [part.id] : [])))
  const news = told.filter(({ id }) => !known.some((part) => part.id === id))
  const qty = [...known, ...news].reduce<LineQty>(
    (sum, { id, settled }) => (voided.has(id) || !settled ? sum : addQty(sum, settled.qty)),
    {},
  )
  return Object.keys(qty).filter((id) => qty[id]! > DUST)
}

/**
 * Two tills that didn't reach one another: one took the money for what the other one took off. As far as it is paid it
 * stays, at its price. `mine` are the lines as this till had them. Answers whether that changed the bill.
 */
export function keepCharged(
  tx: Tx,
  mine: ReadonlyMap<string, OrderLine>,
  lines: readonly OrderLine[],
  takenOff: ReadonlySet<string>,
): boolean {
  const changed = lines.filter((line) => {
    const before = mine.get(line.id) ?? line
    const paid = chargedOf(tx, before).qty
    // Nobody orders half a dish.
    const least = paid <= DUST ? 0 : Number.isInteger(line.qty) ? Math.ceil(paid - DUST) : line.qty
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
