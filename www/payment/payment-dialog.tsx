/*
 * Takes the money for a bill in one full-width dialog. A store made from the payable holds what is
 * typed, chosen and taken, the bill comes from the payable by subscription, and the amounts are
 * worked out from both on each render. The panels receive these together as one view and call the
 * store's methods, so a tap or a key changes the store and the store redraws the panels. While the
 * store holds a card charge to confirm, the card question takes the dialog's place. Leaving goes
 * through the store too, because money already taken may have to go back first.
 */
import { countCartItems } from '@zoltpos/pos-core/cart-lines'
import { ChartPie, Check, ReceiptText } from 'lucide-react'
import { useEffect, useState, useSyncExternalStore } from 'react'
import { useTranslation } from 'react-i18next'
import { useStore } from 'zustand'
import { formatMoney } from '../format/money'
import type { Translate } from '../shell/i18n/translator'
import { endsCode, isOnButton, isTyping } from '../shell/keys'
import { Button } from '../ui/button'
import { mergeClassNames } from '../ui/class-names'
import { Dialog } from '../ui/dialog'
import { type Amounts, allowsPartialCard, amountsOf } from './amounts'
import { getCardAuth } from './card-auths'
import { CardQuestion } from './card-question'
import { CartLines } from './cart-lines'
import { paymentKeys } from './keys'
import { NameQuestion } from './name-question'
import type { Payable, PayableBill } from './payable'
import { createPayment, type Payment } from './payment'
import { PaymentAmounts, PaymentPad } from './payment-pad'
import { PaymentSide } from './payment-side'

/** What the parts of the dialog draw. */
export interface PaymentView {
  payable: Payable
  bill: PayableBill
  payment: Payment
  /**
   * Derived from payment and bill, so it is passed along and not kept in the store, where it could
   * fall behind a bill that changes.
   */
  amounts: Amounts
}

/** Takes the customer's money, in any mix of media, and hands the complete payment to the payable. */
export function PaymentDialog({ payable }: { payable: Payable }) {
  const { t } = useTranslation()
  // The initializer runs on mount, so a later render with another payable object keeps the first
  // store and the money recorded in it. A different order needs a fresh mount.
  const [store] = useState(() => createPayment(payable))
  const [pressKey] = useState(() => paymentKeys(store))
  const payment = useStore(store)
  // React compares snapshots by identity: bill() has to return the same object until something
  // changes, or rendering loops. Both functions are passed without their object, so they must not
  // rely on this.
  const bill = useSyncExternalStore(payable.watch, payable.bill)
  const [cartOpen, showCart] = useState(false)
  // React may run an effect twice in development, so open() has to bear being called again on the
  // same store.
  useEffect(() => store.getState().open(), [store])

  const amounts = amountsOf(payment, bill, allowsPartialCard(payable))
  const view: PaymentView = { payable, bill, payment, amounts }
  // Either side can be at work: the bill through its owner, the payment through its own store. One
  // of them is enough to hold back keys and the footer's buttons.
  const blocked = bill.busy || payment.busy
  // This return stands below the hooks because React needs the same hooks in the same order on
  // each render.
  if (payment.card) return <CardQuestion {...view} card={payment.card} />

  // The counter expects product_name where the bill's lines have name, so the field is renamed and
  // the rest of the line passes through.
  const count = countCartItems(bill.items.map(({ name, ...line }) => ({ ...line, product_name: name })))
  const cartTitle = t('pos.pay_now.cart', { count })
  return (
    <Dialog
      width="full"
      title={t('pos.payment')}
      closeLabel={t('common.close')}
      onClose={() => payment.leave()}
      onKey={(event) => {
        const { key, target, timeStamp, repeat } = event
        // A held Enter is swallowed before the button check below, so it neither presses a focused
        // button again and again nor confirms one payment after another.
        if (repeat && key === 'Enter') return true
        // Tab keeps moving the focus, and Enter or space on a button stays an ordinary press. Sent
        // on to pressKey as well, one stroke would act twice.
        if (key === 'Tab' || (isOnButton(event) && /^(Enter| )$/.test(key))) return
        if (isTyping(event)) {
          // Digits typed in a text field, such as the lottery code, belong to that field and not
          // to the amount. Escape merely takes the focus out of it, so leaving the payment takes a
          // second Escape.
          if (key !== 'Escape') return
          ;(target as HTMLElement).blur()
          return true
        }
        // Whoever types an amount is done with the button that was pressed last.
        if (target instanceof HTMLButtonElement) target.blur()
        // An idle payment leaves Escape to the dialog. A blocked one falls through to the end,
        // where the key is swallowed.
        if (key === 'Escape' && !blocked) return
        // The time stamp and the end-of-code flag let pressKey tell a scanned barcode from typed
        // digits.
        if (!blocked) pressKey(key, timeStamp, endsCode(event))
        return true
      }}
      footer={<Footer {...view} blocked={blocked} />}
    >
      <div className="flex h-full gap-6 upright:h-auto upright:min-h-full">
        {bill.items.length > 0 && (
          <section className="hidden w-72 shrink-0 flex-col rounded-xl bg-muted p-4 roomy:flex 2xl:w-88">
            <h3 className="pb-2 text-sm font-medium text-muted-foreground">{cartTitle}</h3>
            <CartLines {...bill} />
          </section>
        )}
        <div
          className={mergeClassNames(
            'grid min-w-0 flex-1 grid-cols-[minmax(0,1fr)_auto] grid-rows-[auto_minmax(0,1fr)] gap-x-6 gap-y-4 low:gap-y-3',
            'upright:grid-cols-[minmax(0,1fr)] upright:grid-rows-[auto_auto_minmax(17rem,1fr)]',
          )}
        >
          <PaymentAmounts {...view}>
            {bill.items.length > 0 && (
              <Button variant="secondary" className="roomy:hidden" onClick={() => showCart(true)}>
                <ReceiptText className="size-4" />
                {t('pos.pay_now.show_cart')} ({count})
              </Button>
            )}
          </PaymentAmounts>
          {(!amounts.fullyCovered || amounts.started || bill.lotteryOn) && (
            <PaymentSide {...view} blocked={blocked} />
          )}
          <PaymentPad {...view} />
        </div>
      </div>
      {cartOpen && (
        <Dialog title={cartTitle} closeLabel={t('common.close')} onClose={() => showCart(false)}>
          <CartLines {...bill} />
        </Dialog>
      )}
      {payment.naming && <NameQuestion onAnswer={payment.name} />}
    </Dialog>
  )
}

/**
 * The confirm button is keyed by the rest to pay, so taking a part creates a new button element.
 * Focus left on the old one is dropped, and a following Enter does not press the button for the
 * next amount.
 */
function Footer({ payable, payment, amounts, blocked }: PaymentView & { blocked: boolean }) {
  const { t } = useTranslation()
  // The authorization is kept in cents and formatMoney takes whole units: 1232 shows as 12.32.
  const charged = getCardAuth(payable.orderId)
  return (
    <div className="flex items-center gap-4">
      <Button
        variant="secondary"
        size="lg"
        className="h-16 min-w-36 text-lg"
        disabled={blocked}
        onClick={() => payment.leave()}
      >
        {t('common.cancel')}
      </Button>
      <p role="status" className="min-w-0 flex-1 text-balance text-sm font-medium text-warning-ink">
        {charged && t('pos.card_already_authorized', { amount: formatMoney(charged.cents / 100) })}
      </p>
      <Button
        key={amounts.rest}
        size="lg"
        // Green closes the bill; a part leaves it open.
        variant={amounts.partial ? 'default' : 'success'}
        className="h-16 w-[min(30rem,60vw)] gap-3 whitespace-normal px-4 text-xl leading-tight font-semibold"
        disabled={blocked || !amounts.canValidate}
        onClick={() => payment.validate()}
      >
        {amounts.partial ? <ChartPie className="size-6" /> : <Check className="size-6" />}
        <span className="text-balance">
          {confirmLabel(t, payment, amounts)}
          {amounts.partial && (
            <span className="block text-sm font-medium">
              {t('pos.pay_now.part_left', { amount: formatMoney(amounts.left) })}
            </span>
          )}
        </span>
      </Button>
    </div>
  )
}

/**
 * The order matters: a covered bill just closes, whatever method is selected. For cash in full the
 * label names the amount due, not the amount given, so a note of 20 for 12.32 still reads 12.30. A
 * new method needs both a confirm_part_ and a confirm_ translation.
 */
function confirmLabel(t: Translate, { method }: Payment, { fullyCovered, partial, amount, due }: Amounts) {
  if (fullyCovered) return t('pos.close_check')
  if (partial) return t(`pos.pay_now.confirm_part_${method}`, { amount: formatMoney(amount) })
  return t(`pos.pay_now.confirm_${method}`, { amount: formatMoney(method === 'cash' ? due : amount) })
}
