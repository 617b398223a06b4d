import type { Db, Tx } from '@zoltpos/local-db/store'
import { r2 } from '@zoltpos/pos-core/money'
import { hasEnded } from '@zoltpos/pos-core/order-status'
import { sumPayments } from '@zoltpos/pos-core/payments'
import { chargingNow } from '@zoltpos/terminals/card-charges'
import type { Till } from '@zoltpos/till/till'
import type { CancelRefusal } from './bill/answers'
import type { Order } from './bill/order'
import { recalcOrderTotal } from './bill/order-total'
import { type GivenBack, moneyTaken } from './money/money-taken'
import { hasValidReceipt } from './money/paid-by-receipts'
import { euroPerPoint, givePointsBack, takePoints } from './money/points-and-coupons'

// Points pay only for a sale of whoever redeemed them.

const losesPoints = (order: Order, customerId: string | null | undefined) =>
  order.loyalty_redeemed > 0 && customerId !== undefined && customerId !== order.customer_id

/** Why a sale can't go on another customer's name, or on nobody's: its bill would be another one than guests have paid. */
export function customerRefusal(
  till: Pick<Till, 'db'>,
  db: Db,
  order: Order,
  customerId: string | null | undefined,
): CancelRefusal | null {
  if (!losesPoints(order, customerId)) return null
  if (hasEnded(order.status)) return { ok: false, reason: 'order_ended' }
  const { receipts = 0, payments = [] } = moneyTaken(db, order.id) ?? {}
  const amount = r2(receipts + sumPayments(payments) + chargingNow(till, order.id))
  return amount > 0 || hasValidReceipt(db, order.id) ? { ok: false, reason: 'has_payments', amount } : null
}

/** Gives back what the sale had of its former customer; `order` is as it was with him. */
export function returnPoints(
  till: Pick<Till, 'settings'>,
  tx: Tx,
  order: Order,
  customerId: string | null | undefined,
): GivenBack | null {
  if (!losesPoints(order, customerId)) return null
  const credits = takePoints(tx, order, euroPerPoint(till))
  givePointsBack(tx, order.id, credits)
  recalcOrderTotal(tx, order.id)
  return { giftCards: false, credits }
}
