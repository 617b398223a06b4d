import { logActivity } from '@zoltpos/local-db/activity'
import { readSetting } from '@zoltpos/local-db/settings'
import { languageOf } from '@zoltpos/pos-core/languages'
import { r2, roundToCashStep } from '@zoltpos/pos-core/money'
import { hasEnded } from '@zoltpos/pos-core/order-status'
import type { PaymentLine } from '@zoltpos/pos-core/payments'
import { modeRefusal } from '@zoltpos/pos-services/orders/bill/mode'
import { orderById } from '@zoltpos/pos-services/orders/bill/order'
import { inTurnOfOrders } from '@zoltpos/pos-services/orders/bill/turn'
import { leftOfOrder, stillDue } from '@zoltpos/pos-services/orders/money/due'
import { addCharges, surplusOf, writeSurplus } from '@zoltpos/pos-services/orders/money/money-taken'
import { paperRefusal } from '@zoltpos/pos-services/orders/money/paper-refusal'
import { paymentsOn } from '@zoltpos/pos-services/orders/money/waiting-payments'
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
 * Dishes were taken off after somebody had paid for them, or more came back in bottles than was bought: what an order
 * owes its customer is paid out, and recorded as cash that left the drawer.
 */
export const giveBackSurplus = (till: Till, orderId: string, ask: Ask = {}): Promise<GivenBack> =>
  inTurnOfOrders(till, [orderId], async () => {
    const { db, clock, settings } = till
    const found = orderById(db, orderId)
    if (!found || hasEnded(found.status)) return { ok: true, cash: 0, cards: 0, payments: [] }
    const refusal = ask.all && found.training ? null : modeRefusal(db, found)
    if (refusal) return refusal
    // Who is refused to cancel it must not have given the money back already.
    const printed = ask.all ? await paperRefusal(till, orderId) : null
    if (printed) return printed
    const inCoins = (euros: number) => roundToCashStep(euros, settings.number('cash_rounding', 0))
    const order = db.write((tx) => addCharges(tx, found))
    const owner = { orderId, held: order.prepaid_lines }

    const bottles = ask.all ? 0 : leftOfOrder(db, orderId, clock.now(), ask).owed
    if (bottles > 0) {
      const movement = { type: 'out', amount: inCoins(bottles), reason: textOf(till, BOTTLES) } as const
      const moved = await addCashMovement(till, { ...movement, staffId: ask.staff_id }, { ...owner, bottles })
      if (!moved.ok) return moved
    }

    const due = ask.all ? 0 : stillDue(db, orderId, clock.now(), ask)
    let surplus = surplusOf(db, order, due, ask.all)
    const amount = inCoins(surplus.cash)
    const cash = r2(amount + inCoins(bottles))
    if (amount > 0) {
      const movement = { type: 'out', amount, reason: textOf(till, SURPLUS) } as const
      const moved = await addCashMovement(till, { ...movement, staffId: ask.staff_id }, { ...owner, surplus })
      // What is paid out for bottles by now has to reach the customer all the same.
      if (!moved.ok && bottles > 0)
        return { ok: true, cash: inCoins(bottles), cards: 0, payments: paymentsOn(order) }
      if (!moved.ok) return moved
    } else {
      // A cent or two that no coin pays stay with the payment that they came with; a gift card gets its own back.
      if (surplus.cash > 0 && !ask.all) surplus = surplusOf(db, order, r2(due + surplus.cash))
      db.write((tx) => writeSurplus(tx, orderId, surplus))
    }
    // A debit is taken back before less is taken anew: there may be nothing left on the card.
    till.cloud.flush('giftRefunds')
    till.cloud.flush('giftHolds')
    const { cards } = surplus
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
    return { ok: true, cash, cards, payments: paymentsOn(orderById(db, orderId)!) }
  })

const SURPLUS = {
  fr: 'Trop-perçu rendu au client',
  it: 'Eccedenza resa al cliente',
  en: 'Overpayment given back',
  nl: 'Te veel betaald, terug aan klant',
}

const BOTTLES = {
  fr: 'Vidanges payées au client',
  it: 'Vuoti pagati al cliente',
  en: 'Bottle deposits paid out',
  nl: 'Statiegeld aan klant uitbetaald',
}

const textOf = ({ db }: Till, texts: typeof SURPLUS) => texts[languageOf(readSetting(db, 'app_language'))]
