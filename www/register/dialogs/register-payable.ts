/*
 * Connects the payment to the register: it offers the current order as a bill to be paid and turns
 * what the payment reports into steps of the register. The bill is read from the cart and screen
 * stores on each call and watched through both, while the order's id is fixed when the payable is
 * made. Money that arrives late is therefore booked on the order it was meant for, whatever the
 * screen shows by then.
 */
import { underTheirDish } from '@zoltpos/pos-core/add-ons'
import type { PaymentLine } from '@zoltpos/pos-core/payments'
import type { Payable, PayableBill } from '../../payment/payable'
import { translator } from '../../shell/i18n/translator'
import { currentBill, type RegisterBill, reductionsOf } from '../cart/bill'
import { type CartLine, useCartStore } from '../cart/cart'
import { lineName } from '../cart/line-name'
import { rowId } from '../cart/stored-line'
import { lastAnswer } from '../catalogue/catalogue'
import { closeTicket, endWritten } from '../closing/close-ticket'
import { addPrepaidLine, keepCharge } from '../closing/money-taken'
import { registerFlags } from '../flags'
import { openSplit } from '../order'
import { usePosScreenStore } from '../screen'
import { asksCardType } from '../settings'
import { scanVoucherForPayment } from '../tenders/vouchers'
import { closeDialog, openDialog } from './open'

const screen = usePosScreenStore

/** Another system took the money already. */
export type PaymentPreset = Pick<Payable, 'presetMediaLabel' | 'presetMost'>

/**
 * Takes its inputs one by one, not as an object built for the call, so that unchanged inputs can
 * be recognised and give the same bill object again.
 */
const payableBill = lastAnswer(
  (
    { bill, mealCap, costOf }: RegisterBill,
    lines: CartLine[],
    prepaid: PaymentLine[],
    roundingStep: number,
    busy: boolean,
    lotteryOn: boolean,
    askCardType: boolean,
  ): PayableBill => ({
    total: bill.due,
    owed: bill.owed,
    mealCap,
    prepaid,
    roundingStep,
    busy,
    lotteryOn,
    askCardType,
    items: underTheirDish(lines, rowId).map((line) => ({
      id: line.id,
      name: lineName(line),
      qty: line.qty,
      total: costOf(line).net,
      ordered_as: line.ordered_as,
    })),
    reductions: reductionsOf(bill),
  }),
)

/** The order in the register, to be paid. */
export function registerPayable(preset: PaymentPreset = {}): Payable {
  // Looks at the flag when the step is called, not when the payable is made, since closing starts
  // later.
  const unlessClosing = (step: () => unknown) => () => {
    if (!screen.getState().closingTicket) step()
  }
  // Read once. The cart may hold another order before the payment is over, and the handlers below
  // compare with this one.
  const { orderId } = useCartStore.getState()
  return {
    orderId,
    bill() {
      const { items } = useCartStore.getState()
      const { prepaidLines, cashRounding, closingTicket, rtOn, askCardType } = screen.getState()
      const asks = asksCardType({ askCardType })
      return payableBill(currentBill(), items, prepaidLines, cashRounding, closingTicket, rtOn, asks)
    },
    watch(changed) {
      // The bill draws on both stores: lines come from the cart, prepaid money and rounding from
      // the screen.
      const ends = [useCartStore.subscribe(changed), screen.subscribe(changed)]
      return () => {
        for (const end of ends) end()
      }
    },
    ...preset,

    onClose: unlessClosing(() => closeDialog('payment')),
    // A card may pay after another till has closed its bill: by then, the next guests' is on the screen.
    onPaid: async (close) => useCartStore.getState().orderId === orderId && closeTicket(close),
    // Passes the fixed id along, so a part paid late goes to its own order.
    onPrepaidLine: (line) => addPrepaidLine(line, orderId),
    async onCardCharged(card) {
      // The charge is stored first; where it ended up decides the rest. If it is on a receipt
      // already, the sale is ended here instead of being paid once more, and anything but a
      // refusal counts as kept.
      const place = await keepCharge(card)
      // Only the answer was lost.
      if (place === 'on receipt') await endWritten(card.orderId, translator.t('common.error'), 0)
      return place !== 'refused'
    },
    // Guests who share a bill would be asked for what the platform pays.
    onSplit:
      registerFlags().tablesOn && !preset.presetMost
        ? unlessClosing(() => {
            // The payment has to go first, as splitting opens its own dialog for the same order.
            closeDialog('payment')
            void openSplit()
          })
        : undefined,
    onGiftCard: (left) => openDialog('giftCardPayment', { left }),
    onScanVoucher: scanVoucherForPayment,
    // Kept in the screen store, so it outlives the payment dialog: a note of 10 for 6 leaves {
    // given: 10, change: 4 }.
    onCashShown: (cdCash) => screen.setState({ cdCash }),
  }
}
