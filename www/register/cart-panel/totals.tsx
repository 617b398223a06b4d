/*
 * Shows the money side of the order, from discounts and the total down to what is left and what
 * that comes to in cash. The amounts come ready from the bill, the cart and the order's meta;
 * apart from the cash rounding, nothing is added up here. A row appears only when its amount
 * matters, so a plain order shows little more than its total. The part on payments is exported for
 * use on its own, as is the naming of a payment.
 */
import { r2, roundToCashStep } from '@zoltpos/pos-core/money'
import { PAYMENT_MEDIA, type PaymentLine } from '@zoltpos/pos-core/payments'
import { ChevronDown } from 'lucide-react'
import { useTranslation } from 'react-i18next'
import { formatMoney } from '../../format/money'
import type { Translate } from '../../shell/i18n/translator'
import { mergeClassNames } from '../../ui/class-names'
import { useBill } from '../cart/bill'
import { useCartStore } from '../cart/cart'
import { usePosField } from '../screen'

/** From the goods down to what is left to pay. */
export function Totals({ compact }: { compact: boolean }) {
  const { t } = useTranslation()
  // Discount, promotions and prepaid money are shown as rows for information and aren't subtracted
  // here. The total is printed as the bill gives it, so a new deduction has to be made in the bill
  // and not by adding a row.
  const { billTotal, dueAfterPrepaid, promoAmount } = useBill()
  const [meta] = usePosField('orderMeta')
  const { discount_type, discount_value, prepaid_total } = meta
  return (
    <div className="flex flex-col text-sm">
      {discount_value > 0 && (
        <Row name={t('pos.discount_applied')} className="text-success-ink">
          −{discount_type === 'percent' ? `${discount_value}%` : formatMoney(discount_value)}
        </Row>
      )}
      {promoAmount > 0 && (
        <Row name={t('pos.promo_applied')} className="text-success-ink">
          −{formatMoney(promoAmount)}
        </Row>
      )}
      {prepaid_total > 0 && (
        <Row name={t('pos.prepaid_applied')} className="text-success-ink">
          −{formatMoney(prepaid_total)}
        </Row>
      )}
      <Total amount={billTotal} compact={compact} />
      <PaidSoFar />
      <CashRounding due={dueAfterPrepaid} />
    </div>
  )
}

/** What the guest gave already, down to what is left. */
export function PaidSoFar() {
  const { t } = useTranslation()
  // Two amounts left for two blocks: amountDue closes the one on the paid amount in the meta,
  // dueAfterPrepaid the one on the prepaid lines. Either block may be missing, and with both the
  // later figure is the one the cash rounding in Totals starts from.
  const { amountDue, dueAfterPrepaid } = useBill()
  const [{ paid_amount }] = usePosField('orderMeta')
  const [prepaidLines] = usePosField('prepaidLines')
  return (
    <>
      {paid_amount > 0 && (
        <>
          <Row name={t('pos.split_already_paid')}>−{formatMoney(paid_amount)}</Row>
          <Row name={t('pos.split_left_to_pay')} className="text-base font-semibold">
            {formatMoney(amountDue)}
          </Row>
        </>
      )}
      {prepaidLines.length > 0 && (
        <>
          {prepaidLines.map((line, at) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: payments have no name of their own, and keep their order.
            <Row key={at} name={paymentName(t, line)}>
              −{formatMoney(line.amount)}
            </Row>
          ))}
          <Row name={t('pos.left_to_pay')} className="font-semibold">
            {formatMoney(dueAfterPrepaid)}
          </Row>
        </>
      )}
    </>
  )
}

export function paymentName(t: Translate, { media, label }: PaymentLine) {
  if (media !== 'gift_card') return t(PAYMENT_MEDIA[media].i18nKey)
  // Shows no more than the last four characters of the label: 12345678 becomes "····5678", and one
  // shorter than four is shown whole. With no label the name stands alone.
  return t('pos.gift_card_line') + (label ? ` ····${label.slice(-4)}` : '')
}

interface RowProps {
  name: string
  className?: string
  children: React.ReactNode
}

const Row = ({ name, className, children }: RowProps) => (
  <div className={mergeClassNames('flex items-baseline gap-3 leading-6', className)}>
    <span className="min-w-0 flex-1 truncate">{name}</span>
    <span className="tabular-nums">{children}</span>
  </div>
)

function Total({ amount, compact }: { amount: number; compact: boolean }) {
  const { t } = useTranslation()
  // A screen field, so the details stay open or closed when this component is unmounted and drawn
  // again.
  const [open, setOpen] = usePosField('totalsOpen')
  // Read even while the details are closed, because a hook can't stand inside the condition that
  // shows them.
  const subtotal = useCartStore((cart) => cart.subtotal())
  const vat = useCartStore((cart) => cart.vatTotal())
  return (
    <>
      <button
        type="button"
        data-total-toggle
        aria-expanded={open}
        title={t(open ? 'pos.totals_hide' : 'pos.totals_show')}
        onClick={() => setOpen(!open)}
        className="flex min-h-11 items-center gap-1.5 text-left"
      >
        <span className="text-base font-medium">{t('common.total')}</span>
        <ChevronDown
          className={mergeClassNames(
            'size-4 text-muted-foreground transition-transform',
            open && 'rotate-180',
          )}
        />
        <span className="ml-auto text-2xl font-semibold tabular-nums tracking-tight">
          {formatMoney(amount)}
        </span>
      </button>
      {open && (
        <div
          data-totals-detail
          className={mergeClassNames('pb-1 text-muted-foreground', compact && 'flex gap-6 *:flex-1')}
        >
          <Row name={t('common.subtotal')}>{formatMoney(subtotal)}</Row>
          <Row name={t('common.vat')}>{formatMoney(vat)}</Row>
        </div>
      )}
    </>
  )
}

/** Coins can't pay every amount; a card can. */
function CashRounding({ due }: { due: number }) {
  const { t } = useTranslation()
  const [step] = usePosField('cashRounding')
  // If a step of 0.05 turns 12.33 into 12.35, the rows show +0.02 and 12.35 to pay in cash. The
  // sign is written separately, so the difference is formatted without its own.
  const inCash = roundToCashStep(due, step)
  // Rounded because subtracting decimals leaves a tiny remainder, which would make the comparison
  // with 0 below unreliable and show a rounding row for nothing.
  const difference = r2(inCash - due)
  // A step of 0 or less means no cash rounding. The test comes after the calculation, so the
  // result worked out with such a step is simply dropped.
  if (step <= 0 || difference === 0) return null
  return (
    <>
      <Row name={t('pos.cash_rounding_line')} className="text-muted-foreground">
        {difference > 0 ? '+' : '−'}
        {formatMoney(Math.abs(difference))}
      </Row>
      <Row name={t('pos.cash_to_pay')} className="font-semibold">
        {formatMoney(inCash)}
      </Row>
    </>
  )
}
