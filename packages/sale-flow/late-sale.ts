import { holdIdsOf, queueGiftHoldReleases } from '@zoltpos/cloud-sync/tenders/gift-holds'
import { logActivity } from '@zoltpos/local-db/activity'
import type { Tx } from '@zoltpos/local-db/store'
import { sumPayments } from '@zoltpos/pos-core/payments'
import { moneyTaken } from '@zoltpos/pos-services/orders/money/money-taken'
import {
  isByCard,
  isSamePayment,
  isUsedUp,
  type Spent,
} from '@zoltpos/pos-services/orders/money/waiting-payments'
import { claimOrder } from '@zoltpos/pos-services/orders/peers/claim'
import { isCharging } from '@zoltpos/terminals/card-charges'
import type { Till } from '@zoltpos/till/till'
import type { CheckedSale } from './checked-sale'
import { refusalOf } from './sale-refusal'
import { SALE } from './write-sale'

/**
 * A sale that a device signed for somebody who is gone. Its guests may have paid at another till since, or once more at
 * this one: it gets its receipt only if its bill could still be paid so. What is on paper stays in the books, unless it is
 * the paper of the till that cashed the order.
 */
export const LATE_SALE: typeof SALE = {
  ...SALE,
  contest: {
    // Somebody has come back to the bill, and pays it in another way: what comes of that is known in a moment.
    claim: async (till, orderId) =>
      isCharging(till, orderId) ? { ok: false, reason: 'busy' } : claimOrder(till, orderId),
    giveUp(till, tx, { sale }, { rt, found }, claim) {
      const refusal = claim.ok ? refusalOf(till, sale, claim.copies) : claim
      const isTheirs = found && refusal?.reason === 'paid_elsewhere'
      if (!refusal || (rt && !isTheirs)) return null
      leavePayments(till, tx, sale)
      return refusal.reason ?? 'refused'
    },
  },
}

/** What waits on the order is looked after there. */
function leavePayments(till: Till, tx: Tx, { order_id, payments, request }: CheckedSale) {
  const waiting = moneyTaken(tx, order_id)?.payments ?? []
  const isLeft = (line: Spent[number]) =>
    !waiting.some((each) => isSamePayment(each, line)) && !(line.id && isUsedUp(tx, line.id))
  queueGiftHoldReleases(tx, holdIdsOf(request.payments?.filter(isLeft)))
  const amount = sumPayments(payments.filter(isByCard(tx)).filter(isLeft))
  // A card has paid, and somebody has to know.
  if (amount > 0)
    logActivity(till, {
      action: 'order.money_left',
      entity: 'order',
      entity_id: order_id,
      details: { amount },
    })
}
