import { logActivity } from '@zoltpos/local-db/activity'
import { readSetting } from '@zoltpos/local-db/settings'
import { languageOf } from '@zoltpos/pos-core/languages'
import { roundToCashStep } from '@zoltpos/pos-core/money'
import { hasEnded } from '@zoltpos/pos-core/order-status'
import type { PaymentLine } from '@zoltpos/pos-core/payments'
import { stillDue } from '@zoltpos/pos-services/orders/due'
import { surplusOf, takeInCharges, writeSurplus } from '@zoltpos/pos-services/orders/money-taken'
import { orderById } from '@zoltpos/pos-services/orders/order'
import { inTurnOfOrders } from '@zoltpos/pos-services/orders/turn'
import { paymentsOn } from '@zoltpos/pos-services/orders/waiting-payments'
import type { Till } from '@zoltpos/till/till'
import { addCashMovement } from './cash'

export type GivenBack =
  | {
      ok: true
      /** To hand over now, in cash. */
      cash: number
      /** To give back on the card terminal, of a sale that is given up. */
      cards: number
      /** What is left on the order for its receipt. */
      payments: PaymentLine[]
    }
  | { ok: false; reason?: string; message?: string; fiscal_error?: true; code?: string }

interface Ask {
  staff_id?: string | null
  /** What promotions take off the bill, where the sale has its own figure. */
  promo_total?: number
  /** The order is given up: nothing of it has to be paid. */
  all?: boolean
}

/**
 * Dishes were taken off after somebody had paid for them: what the payments on an order exceed its bill by goes back to
 * the customer, and is recorded as cash that left the drawer.
 */
export const giveBackSurplus = (till: Till, orderId: string, ask: Ask = {}): Promise<GivenBack> =>
  inTurnOfOrders(till, [orderId], async () => {
    const { db, clock, settings } = till
    const found = orderById(db, orderId)
    if (!found || hasEnded(found.status)) return { ok: true, cash: 0, cards: 0, payments: [] }
    const order = db.write((tx) => takeInCharges(tx, found))
    const due = ask.all ? 0 : stillDue(db, orderId, clock.now(), ask.promo_total)
    const surplus = surplusOf(db, order, due, ask.all)
    const amount = roundToCashStep(surplus.cash, settings.number('cash_rounding', 0))
    if (amount > 0) {
      const movement = { type: 'out', amount, reason: reasonText(till), staffId: ask.staff_id } as const
      const moved = await addCashMovement(till, movement, { orderId, surplus })
      if (!moved.ok) return moved
    } else {
      // A cent or two that no coin pays stay with the payment that they came with.
      if (surplus.cash > 0 && !ask.all) return { ok: true, cash: 0, cards: 0, payments: paymentsOn(order) }
      db.write((tx) => writeSurplus(tx, orderId, surplus))
    }
    till.cloud.flush('giftHolds')
    const { cards, payments } = surplus
    if (cards > 0) {
      const [staff_id, details] = [ask.staff_id, { amount: cards }]
      logActivity(till, {
        staff_id,
        action: 'order.card_refund',
        entity: 'order',
        entity_id: orderId,
        details,
      })
    }
    return { ok: true, cash: amount, cards, payments }
  })

function reasonText({ db }: Till): string {
  const texts = {
    fr: 'Trop-perçu rendu au client',
    it: 'Eccedenza resa al cliente',
    en: 'Overpayment given back',
    nl: 'Te veel betaald, terug aan klant',
  }
  return texts[languageOf(readSetting(db, 'app_language'))]
}
