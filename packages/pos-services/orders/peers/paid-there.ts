import { trainingRefusal } from '@zoltpos/fiscal-engine/devices'
import type { Db } from '@zoltpos/local-db/store'
import { fieldsOf } from '@zoltpos/pos-core/fields'
import { numberOf, r2 } from '@zoltpos/pos-core/money'
import { hasEnded } from '@zoltpos/pos-core/order-status'
import { sumPayments } from '@zoltpos/pos-core/payments'
import { openCharge } from '@zoltpos/terminals/card-charges'
import { vivaTerminal } from '@zoltpos/terminals/viva'
import type { Till } from '@zoltpos/till/till'
import { modeRefusal } from '../bill/mode'
import { orderById } from '../bill/order'
import { inTurnOfOrders } from '../bill/turn'
import { stillDue } from '../money/due'
import { arePaymentsWaiting, moneyTaken } from '../money/money-taken'
import { claimOrder } from './claim'
import { moneyLeftNews, noteMoneyLeft } from './money-left'

/** What guests have paid at other tills, where it waits for its receipt; `copies` are the order as those have it. */
export const waitingThere = (copies: readonly object[]): number =>
  r2(copies.reduce((sum, copy) => sum + numberOf(fieldsOf(copy).waiting), 0))

/**
 * The same, for whoever takes the rest of the bill. Where money waits here as well, each till would send him to the other:
 * what gift cards have only reserved there goes back to them.
 */
export function waitingBeside(db: Db, orderId: string, copies: readonly object[]): number {
  const reserved = copies.reduce((sum, copy) => sum + numberOf(fieldsOf(copy).reserved), 0)
  return r2(waitingThere(copies) - (arePaymentsWaiting(db, orderId) ? reserved : 0))
}

/** One of them is a till that debits a credit note only as a whole: it doesn't tell either what is reserved. */
export const sharesNoNotes = (copies: readonly object[]): boolean =>
  copies.some((copy) => fieldsOf(copy).reserved === undefined)

/** The same, for whoever is about to ask a guest for money. */
export const paidThere = (till: Till, orderId: string): Promise<number> =>
  inTurnOfOrders(till, [orderId], async () => {
    // One that acts on the order now isn't waited for: whoever takes the money hears of it.
    const claim = await till.peers.claim(orderId)
    if (!claim.ok) return 0
    claim.end()
    return waitingBeside(till.db, orderId, claim.copies)
  })

/**
 * A card can't be asked for its money back as simply as it gave it: it isn't charged for what was paid at another till
 * or window. One that may have paid already is only asked about.
 */
export async function chargeOnce<A>(
  till: Till,
  orderId: string | null,
  cents: number,
  charge: () => Promise<A>,
) {
  if (orderId && openCharge(till.db, orderId)) return charge()
  // A receipt of the other mode would be refused, and who practises charges no real card.
  const chargeForReal = () =>
    modeRefusal(till.db, orderById(till.db, orderId ?? '')) ??
    trainingRefusal(till.db) ??
    charge().then((answer) => {
      if (orderId && fieldsOf(answer).ok === true) tellPaidLate(till, orderId, cents)
      return answer
    })
  if (!orderId || !moneyTaken(till.db, orderId)) return chargeForReal()
  const { answer } = await inTurnOfOrders(till, [orderId], async () => {
    const claim = await claimOrder(till, orderId)
    if (!claim.ok) return { answer: { ok: false, code: 'PAID_ELSEWHERE' } as const }
    try {
      const isCancelled = orderById(till.db, orderId)?.status === 'cancelled'
      // Whatever promotions may take off besides.
      const sale = { cash_rounding: 0, promo_total: 0 }
      const due = isCancelled ? 0 : stillDue(till.db, orderId, till.clock.now(), sale)
      const left = r2(due - sumPayments(moneyTaken(till.db, orderId)?.payments ?? []) - cents / 100)
      if (left < 0) return { answer: { ok: false, code: 'LESS_DUE' } as const }
      if (waitingBeside(till.db, orderId, claim.copies) > left)
        return { answer: { ok: false, code: 'PAID_ELSEWHERE' } as const }
      // From here on the others hear of it; nobody waits for the guest.
      return { answer: chargeForReal() }
    } finally {
      claim.end()
    }
  })
  return answer
}

/** A till that stopped, or whose terminal fell silent, hears later what cards have paid. */
export async function settleCards(till: Till, terminal = vivaTerminal(till)) {
  for (const { subject, asked } of await terminal.settle()) tellPaidLate(till, subject, asked.cents)
}

/** The bill was paid otherwise while the guest looked for his card: nobody waits for that card's money any more. */
function tellPaidLate(till: Till, order_id: string, cents: number) {
  const order = orderById(till.db, order_id)
  if (!order || !hasEnded(order.status)) return
  const ended = { order_id, table_id: order.table_id, left: cents / 100 }
  noteMoneyLeft(till, ended)
  till.events.emit('peer:events', { events: [], states: [], ...moneyLeftNews(till, [ended]) })
}
