/*
 * Lets the cashier pick how the customer pays and shows what has been paid so far. Card and cash
 * are selected here and confirmed in the dialog's footer, whereas a button under the other media
 * starts that payment at once. What the store or the bill then records comes back through the
 * props as rows in the paid list. The method buttons go once the bill is covered, but the list
 * stays, so that a payment can still be taken back.
 */
import { EXTRA_MEDIA, type Media } from '@zoltpos/pos-core/payments'
import { Banknote, ChevronDown, CreditCard, Minus, Plus, Split, X } from 'lucide-react'
import { useTranslation } from 'react-i18next'
import { formatMoney } from '../format/money'
import { useConfigStore } from '../state/config'
import { Button } from '../ui/button'
import { mergeClassNames } from '../ui/class-names'
import { Field, TextField } from '../ui/field'
import { Choice } from './choice'
import type { PaymentView } from './payment-dialog'

/**
 * This blocked means that the bill or the payment is busy. It is not amounts.blocked, which holds
 * the reason why an amount is refused, such as card_over.
 */
type SideProps = PaymentView & { blocked: boolean }

/** How the customer pays, and what is paid already. */
export function PaymentSide(props: SideProps) {
  const { t } = useTranslation()
  // The lottery code depends on the bill alone, so its field remains after the bill is covered and
  // can be filled in until closing.
  const { bill, payment, amounts } = props
  return (
    <aside
      className={mergeClassNames(
        'row-span-2 -m-1 flex min-h-0 w-82 flex-col gap-4 overflow-y-auto p-1 2xl:w-98',
        'upright:row-span-1 upright:min-h-fit upright:w-auto upright:overflow-visible',
      )}
    >
      {!amounts.fullyCovered && <Methods {...props} />}
      <PaidList {...props} />
      {bill.lotteryOn && (
        <Field label={t('pos.lottery_code_label')}>
          {(control) => (
            <TextField
              {...control}
              autoCapitalize="characters"
              placeholder={t('pos.lottery_code_ph')}
              value={payment.lotteryCode}
              onChange={({ target }) => payment.setLotteryCode(target.value)}
            />
          )}
        </Field>
      )}
    </aside>
  )
}

/**
 * The order is the order on screen. The const assertion keeps the names literal, so they fit both
 * payment.choose and the translation keys.
 */
const METHODS = [
  { name: 'card', icon: CreditCard },
  { name: 'cash', icon: Banknote },
] as const

/**
 * Splitting goes through leave() with onSplit as the way out, so money already taken is dealt with
 * first, just as when the dialog is closed. Without onSplit the button is absent and the one for
 * other media takes the full width.
 */
function Methods({ payable, payment, blocked }: SideProps) {
  const { t } = useTranslation()
  const { method, othersOpen } = payment
  // The selector returns a boolean, so a change to another flag does not redraw the panel. Without
  // the flag, gift_card is filtered out of the extra media.
  const giftCardsOn = useConfigStore(({ flags }) => flags.has('module.gift_cards'))
  return (
    <div className="flex flex-col gap-2.5 upright:grid upright:grid-cols-2">
      <h3 className="text-sm font-medium text-muted-foreground upright:sr-only">{t('pos.pay_now.how')}</h3>
      <div className="grid grid-cols-2 gap-2.5 upright:col-span-2">
        {METHODS.map(({ name, icon: Icon }) => (
          <Choice
            key={name}
            chosen={method === name}
            className="h-24 text-lg short:h-20"
            onClick={() => payment.choose(name)}
          >
            <Icon className="size-7" />
            {t(`pos.method_${name}`)}
          </Choice>
        ))}
      </div>
      <Button
        size="lg"
        variant="outline"
        className={mergeClassNames('h-12 justify-between', !payable.onSplit && 'upright:col-span-2')}
        aria-expanded={othersOpen}
        onClick={payment.toggleOthers}
      >
        {t('pos.pay_now.others')}
        <ChevronDown className={mergeClassNames('size-5 transition-transform', othersOpen && 'rotate-180')} />
      </Button>
      {payable.onSplit && (
        <Button
          size="lg"
          variant="outline"
          className="h-12"
          disabled={blocked}
          onClick={() => payment.leave(payable.onSplit)}
        >
          <Split className="size-4" />
          {t('pos.split_bill')}
        </Button>
      )}
      {othersOpen && (
        <div className="grid grid-cols-2 gap-2 upright:col-span-2 upright:grid-cols-3">
          {EXTRA_MEDIA.filter((media) => giftCardsOn || media !== 'gift_card').map((media) => (
            <Button
              size="lg"
              key={media}
              variant="secondary"
              className="h-14 whitespace-normal px-2 leading-tight"
              disabled={blocked}
              onClick={() => payment.pay(media)}
            >
              {t(`pos.media.${media}`)}
            </Button>
          ))}
          <p className="col-span-full text-xs text-muted-foreground">{t('pos.pay_media_hint')}</p>
        </div>
      )}
    </div>
  )
}

/**
 * Joins three sources in a fixed order: cash taken in parts, lines already on the bill, and the
 * extra media of this payment. Prepaid lines get no remove handler, as they are on the order
 * already. The position given to takeBack and setVouchers counts within extra alone, so it must
 * not be shifted by the rows above.
 */
function PaidList({ bill, payment, blocked }: SideProps) {
  const { t } = useTranslation()
  const { cashPart, extra } = payment
  // A cash part of 0 counts as none, and without rows the heading goes too.
  if (!cashPart && !bill.prepaid.length && !extra.length) return null
  return (
    <section>
      <h3 className="text-sm font-medium text-muted-foreground">{t('pos.pay_now.already_paid')}</h3>
      <ul className="mt-1 divide-y divide-border">
        {cashPart > 0 && (
          <Paid media="cash" amount={cashPart} onRemove={blocked ? undefined : payment.takeBackCash} />
        )}
        {bill.prepaid.map((line, at) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: lines have no other name, and are only added.
          <Paid key={`prepaid-${at}`} {...line} />
        ))}
        {extra.map((line, at) => (
          <Paid
            // biome-ignore lint/suspicious/noArrayIndexKey: as above.
            key={`extra-${at}`}
            {...line}
            onQty={(qty) => payment.setVouchers(at, qty)}
            onRemove={blocked ? undefined : () => payment.takeBack(at)}
          />
        ))}
      </ul>
    </section>
  )
}

/**
 * Rows of different origin share these props; a control appears when its handler is passed, so
 * leaving one out makes that part read-only.
 */
interface PaidProps {
  media: Media
  amount: number
  label?: string | null
  /**
   * Number of paper vouchers behind the amount. Changing it leaves the amount as it is: one line
   * of 4.00 may stand for several vouchers.
   */
  qty?: number | null
  /**
   * Passed for the extra media in general, but the stepper is drawn for meal vouchers that have a
   * quantity.
   */
  onQty?: (qty: number) => void
  /**
   * Left undefined while the dialog is blocked, which removes the button and does not merely
   * disable it.
   */
  onRemove?: () => void
}

/**
 * Keeps no state, which matters because the list keys its rows by position. The minus button stops
 * at 1, so a line is taken away with the remove button and not by counting down; the upper limit
 * is left to setVouchers.
 */
function Paid({ media, amount, label, qty, onQty, onRemove }: PaidProps) {
  const { t } = useTranslation()
  // Also goes into the labels of the icon buttons, so that a screen reader can tell one row's
  // controls from another's.
  const name = t(`pos.media.${media}`)
  return (
    <li className="flex min-h-touch flex-wrap items-center gap-x-2 py-1">
      <span className="min-w-0 flex-1 text-sm font-medium">
        {name}
        {label && <span className="block truncate text-xs font-normal text-muted-foreground">{label}</span>}
      </span>
      <span className="font-semibold tabular-nums">{formatMoney(amount)}</span>
      {onRemove && (
        <Button
          variant="ghost"
          size="icon"
          className="-mr-2"
          aria-label={`${t('common.delete')}: ${name}`}
          onClick={onRemove}
        >
          <X className="size-4" />
        </Button>
      )}
      {media === 'meal_voucher' && qty && onQty && (
        <span className="flex w-full items-center gap-2 text-sm tabular-nums">
          <Button
            variant="secondary"
            size="icon"
            aria-label={`− ${name}`}
            disabled={qty <= 1}
            onClick={() => onQty(qty - 1)}
          >
            <Minus className="size-4" />
          </Button>
          <span className="min-w-8 text-center font-semibold">{qty}×</span>
          <Button variant="secondary" size="icon" aria-label={`+ ${name}`} onClick={() => onQty(qty + 1)}>
            <Plus className="size-4" />
          </Button>
        </span>
      )}
    </li>
  )
}
