import { r2 } from '@zoltpos/pos-core/money'
import { chargeId, moneyToHandBack, type PaymentLine } from '@zoltpos/pos-core/payments'
import type { PendingCardAuth } from '../../payment/card-auths'
import { api } from '../../shell/api'
import { translator } from '../../shell/i18n/translator'
import { refusalReason } from '../../state/fiscal-texts'
import { newUuid } from '../../state/uuid'
import { currentBill } from '../cart/bill'
import { useCartStore } from '../cart/cart'
import { afterSaves } from '../cart/saving'
import { sale, staff } from '../sale'
import { usePosScreenStore } from '../screen'

// What the customer gave for the open order before its receipt. The order keeps it, so that every till and the next start
// know it too: `db:orders:money-taken` names all of it, for whoever parks, cancels or splits a sale.

const screen = usePosScreenStore

/**
 * A payment that can't be undone, such as a charged card, goes to the order at once. Rejects when it couldn't be
 * written: then it isn't paid yet, and the cashier has to know.
 */
export async function addPrepaidLine(
  line: PaymentLine,
  orderId = useCartStore.getState().orderId,
): Promise<void> {
  const answer = await addToOrder(orderId, { id: newUuid(), ...line })
  if (!answer.ok) throw new Error(translator.t('tables.paid_elsewhere'))
}

/** A card was charged, but no ticket closed with it, as far as this register knows. */
export async function keepCharge(card: PendingCardAuth) {
  const { orderId, cents, media, label, byHand, dishes } = card
  const line: PaymentLine = {
    id: chargeId(card),
    media: media ?? 'card',
    amount: cents / 100,
    ...(media === 'meal_voucher' && { qty: 1 }),
    ...(label && { label }),
    ...(!byHand && { automatic: true }),
    ...(dishes && { dishes }),
  }
  const answer = await addToOrder(orderId, line)
  if (!answer.ok) return answer.on_receipt ? 'on receipt' : 'refused'
  return 'on order'
}

const addToOrder = (orderId: string | null, line: PaymentLine) =>
  // Between the reads of the order, or an older answer would drop the line.
  afterSaves(async () => {
    const add = () => (orderId ? api.invoke('db:orders:add-payment', orderId, line) : null)
    // The second call waits for a main process that is just starting again; the payment still counts once.
    const answer = await Promise.resolve(add()).catch(add)
    if (answer?.ok === false) return answer
    const prepaidLines = answer?.payments ?? [...screen.getState().prepaidLines, line]
    if (useCartStore.getState().orderId === orderId) screen.setState({ prepaidLines })
    return { ok: true } as const
  })

/** What goes to the customer: dishes were taken off that were paid already, or bottles are worth more than the goods. */
export function toHandBack(): number {
  const { due, owed } = currentBill().bill
  return r2(moneyToHandBack(screen.getState().prepaidLines, due) + owed)
}

/**
 * Records what goes back, and takes it off the order: what is too much for its bill, or `all` when the sale is given up.
 * Answers what to hand over now, in cash and by card. Rejects when that is refused.
 */
export async function handBack(orderId: string, ask: { promo_total: number } | { all: true }) {
  const answer = await api.invoke('db:orders:give-back', orderId, { staff_id: staff()?.id, ...ask })
  if (!answer.ok) {
    const isChanged = answer.reason === 'order_changed'
    const reason = isChanged ? { message: translator.t('tables.changed_elsewhere') } : answer
    throw new Error(refusalReason(reason), { cause: answer })
  }
  screen.setState({ prepaidLines: answer.payments })
  return answer
}

/** Vouchers whose money was taken at once; what is only reserved goes back with its order. */
export function giveVouchersBack() {
  const ids = [...sale.voucherRedeemIds]
  if (ids.length) void api.giftCardRefundQueue(ids).catch(() => {})
  sale.voucherRedeemIds.clear()
}
