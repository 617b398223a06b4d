/*
 * Lists what was taken off an order, with quantities and amounts below zero. For a table's order
 * it reads the corrections in the signed ORDER events, adds the changes that still wait for
 * signing, and fills up from the order's own removal log with what neither of them covers. The
 * three sources are matched by product name, so the order of the steps matters: the log comes
 * last, or removals would count twice.
 */
import { beSceActive } from '@zoltpos/fiscal-engine/devices'
import { numberOf } from '@zoltpos/pos-core/money'
import { ofKilograms, WEIGHT, weightUnitOf } from '@zoltpos/pos-core/weight'
import { orderRemovalLog, RemovedAccumulator } from '@zoltpos/pos-services/orders/bill/removals'
import { orderRemovedLines } from '@zoltpos/pos-services/orders/bill/removed-lines'
import { allSigned } from '@zoltpos/pos-services/orders/peers/signed-lines'
import { round2 } from '../amounts'
import { readConfig } from '../device/config'
import type { Product, Transaction } from '../event'
import { currentOrderSnapshot, orderDelta, toPosLine } from '../lines/order-snapshot'
import { buildTransaction } from '../lines/transaction'
import type { FdmTill } from '../till'
import { orderRow } from './order-signing'

/** What was taken off an order; of a table's order first what the module was told, or is about to be. */
export function fdmRemovedLines(till: FdmTill, orderId: string | null | undefined) {
  const { db, clock } = till
  if (!orderId || !beSceActive(db) || !orderRow(db, orderId)?.table_id) return orderRemovedLines(db, orderId)
  const signed = db
    .prepare<{ input: string }>(
      `SELECT input FROM fdm_events WHERE order_id = ? AND operation = 'ORDER' ORDER BY total_counter`,
    )
    .all(orderId)
    .map(({ input }) => (JSON.parse(input) as { transaction?: Transaction }).transaction)
  const context = { db, orderId, language: readConfig(till).language, now: clock.now() }
  const waiting = orderDelta(currentOrderSnapshot(context), allSigned(db, orderId))

  const removed = new RemovedAccumulator()
  const covered = new Map<string, number>()
  // The waiting changes are put into a transaction of their own, so that takenOff treats them just
  // like the signed ones.
  for (const transaction of [...signed, buildTransaction(waiting.map((each) => toPosLine(context, each)))]) {
    for (const { name, qty, amount } of takenOff(transaction?.transactionLines ?? [])) {
      removed.add(name, qty, amount)
      // Quantities taken off are negative here, so covered counts upwards: -2 adds 2.
      covered.set(name, (covered.get(name) ?? 0) - qty)
    }
  }
  for (const { product_name: name, qty, unit_price } of orderRemovalLog(db, orderId)) {
    // Each logged removal uses up what the events have told already. With 3 logged at 4.00 and 2
    // covered, known is 2, and only the remaining 1 is added, as -1 and -4.00.
    const known = Math.min(qty, covered.get(name) ?? 0)
    covered.set(name, (covered.get(name) ?? 0) - known)
    const rest = numberOf(qty) - known
    removed.add(name, -rest, -round2(rest * unit_price))
  }
  return removed.lines()
}

/** Goods that get another rate or price go and come in the same event: they are still on the bill. */
function takenOff(lines: Transaction['transactionLines']) {
  // Counted over the whole event first, because a correction may stand before the line that brings
  // the goods back.
  const come = new Map<string, number>()
  const isCorrection = ({ negQuantityReason }: Product) => negQuantityReason === 'CORRECTION'
  for (const { mainProduct } of lines) {
    const { productName: name } = mainProduct
    if (!isCorrection(mainProduct)) come.set(name, (come.get(name) ?? 0) + orderedQty(mainProduct))
  }
  return lines.flatMap(({ mainProduct, lineTotal }) => {
    if (!isCorrection(mainProduct)) return []
    const { productName: name } = mainProduct
    const qty = orderedQty(mainProduct)
    // Taking off 3 for -12.00 while 2 of that name come back leaves -1 and -4.00. What stays is
    // then deducted from come, or a second correction of the same name would be offset by the same
    // goods.
    const stays = Math.max(0, Math.min(-qty, come.get(name) ?? 0))
    come.set(name, (come.get(name) ?? 0) - stays)
    return { name, qty: qty + stays, amount: round2((lineTotal * (qty + stays)) / qty) }
  })
}

/** The module counts in kilograms, the order in the article's unit, which stands behind the name. */
const orderedQty = ({ productName, quantity, quantityType }: Product): number =>
  quantityType === 'KILOGRAM'
    ? ofKilograms(quantity, weightUnitOf({ weight_unit: WEIGHT.exec(productName)?.[2] }))
    : quantity
