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
    .filter(({ reason }) => reason === 'CORRECTION')
    .map((each) => toPosLine(context, each))

  const removed = new RemovedAccumulator()
  const covered = new Map<string, number>()
  for (const transaction of [...signed, buildTransaction(waiting)]) {
    for (const { mainProduct, lineTotal } of transaction?.transactionLines ?? []) {
      const { negQuantityReason, productName: name } = mainProduct
      if (negQuantityReason !== 'CORRECTION') continue
      const qty = orderedQty(mainProduct)
      removed.add(name, qty, lineTotal)
      covered.set(name, (covered.get(name) ?? 0) - qty)
    }
  }
  for (const { product_name: name, qty, unit_price } of orderRemovalLog(db, orderId)) {
    const known = Math.min(qty, covered.get(name) ?? 0)
    covered.set(name, (covered.get(name) ?? 0) - known)
    const rest = numberOf(qty) - known
    removed.add(name, -rest, -round2(rest * unit_price))
  }
  return removed.lines()
}

/** The module counts in kilograms, the order in the article's unit, which stands behind the name. */
const orderedQty = ({ productName, quantity, quantityType }: Product): number =>
  quantityType === 'KILOGRAM'
    ? ofKilograms(quantity, weightUnitOf({ weight_unit: WEIGHT.exec(productName)?.[2] }))
    : quantity
