/*
 * Turns one part of a split bill into what the payment dialog needs to take money for it. The
 * order id, the lines and the chosen dishes are read once, at the call, while bill() reads the
 * stores whenever it is asked and watch() tells when to ask again. Results go back to the split
 * store or, for prepaid lines, to the order.
 */
import { r2 } from '@zoltpos/pos-core/money'
import type { PaymentLine } from '@zoltpos/pos-core/payments'
import type { StoreApi } from 'zustand'
import type { Payable, PayableBill } from '../../payment/payable'
import { useCartStore } from '../cart/cart'
import { lineName } from '../cart/line-name'
import { rowId } from '../cart/stored-line'
import { lastAnswer } from '../catalogue/catalogue'
import { addPrepaidLine } from '../closing/money-taken'
import { openDialog } from '../dialogs/open'
import { usePosScreenStore } from '../screen'
import { asksCardType } from '../settings'
import { type Part, paymentsFor } from './shares'
import type { Split } from './split'

/** One part of the open order, to be paid. What it takes beside cash and card waits on the order, should the part fail. */
export function partPayable(split: StoreApi<Split>, part: Part): Payable {
  const { orderId, items: lines } = useCartStore.getState()
  // Only a part by items marks its prepaid lines with the dishes. sharesOf reads that mark: an
  // unmarked gift card lowers everybody's share, a marked one does not.
  const dishes = part.mode === 'items' ? split.getState().chosen : undefined
  const onPrepaidLine = (line: PaymentLine) => addPrepaidLine({ ...line, ...(dishes && { dishes }) }, orderId)
  const payableBill = lastAnswer(
    (
      prepaidLines: readonly PaymentLine[],
      busy: boolean,
      lotteryOn: boolean,
      askCardType: boolean,
      roundingStep: number,
    ): PayableBill => ({
      total: part.amount,
      prepaid: paymentsFor(part, prepaidLines).used,
      roundingStep,
      busy,
      lotteryOn,
      askCardType,
      items: part.lines.map((line, at) => ({
        id: String(at),
        // A menu is known by its line alone.
        name: lineName(lines.find((one) => rowId(one) === line.order_item_id) ?? line),
        qty: line.qty,
        total: r2(line.qty * line.unit_price),
      })),
    }),
  )
  return {
    orderId,
    bill() {
      const { prepaidLines, rtOn, askCardType, cashRounding } = usePosScreenStore.getState()
      const { busy } = split.getState()
      return payableBill(prepaidLines, busy, rtOn, asksCardType({ askCardType }), cashRounding)
    },
    watch(changed) {
      // bill() reads both stores, so both are followed. The function returned has to end both, or
      // a listener that is done would go on being called.
      const ends = [split.subscribe(changed), usePosScreenStore.subscribe(changed)]
      return () => {
        for (const end of ends) end()
      }
    },
    dishes,
    allowPartialCard: false,

    onClose: split.getState().leavePart,
    onPaid: split.getState().pay,
    onPrepaidLine,
    onCardCharged: split.getState().keepCard,
    onGiftCard: (left) => openDialog('giftCardPayment', { left, onTaken: onPrepaidLine }),
  }
}
