import { CreditCard } from 'lucide-react'
import { useTranslation } from 'react-i18next'
import { formatMoney } from '../format/money'
import { isOnButton } from '../shell/keys'
import { Button, type ButtonProps } from '../ui/button'
import { Dialog } from '../ui/dialog'
import { useSingleTaps } from '../ui/second-tap'
import type { CardCharge } from './payment'
import type { PaymentView } from './payment-dialog'

/** The card pays on a terminal that the till doesn't hear: the cashier says whether it was accepted. */
export function CardQuestion({ bill, payment, amounts, card }: PaymentView & { card: CardCharge }) {
  const { t } = useTranslation()
  useSingleTaps()
  const { kind, cents, fault } = card
  const { cashPart, cardType } = payment
  const busy = bill.busy || payment.busy
  const left = Math.max(0, amounts.rest - cents / 100)
  const details = [
    kind === 'meal' && t('pos.media.meal_voucher'),
    kind === 'part' && t('pos.pay_now.part_left', { amount: formatMoney(left) }),
    kind !== 'meal' && bill.askCardType && t(`pos.media.${cardType}`),
    kind === 'final' && cashPart > 0 && `${t('pos.cash_part')}: ${formatMoney(cashPart)}`,
  ].filter(Boolean)
  return (
    <Dialog
      width="full"
      title={t('pos.payment')}
      // Only the answer ends this: a card may have been charged.
      onKey={(event) => event.key !== 'Tab' && !isOnButton(event)}
    >
      <div className="flex h-full flex-col items-center justify-center gap-3 text-center">
        <CreditCard className="size-14 text-primary-ink" />
        <p className="text-lg font-medium text-muted-foreground">{t('pos.card_amount_due')}</p>
        <p className="text-7xl leading-none font-bold tracking-tight tabular-nums">
          {formatMoney(cents / 100)}
        </p>
        {details.length > 0 && <p className="text-lg">{details.join(' · ')}</p>}
        {fault && (
          <p role="alert" className="mt-4 max-w-xl rounded-xl bg-warning-soft px-5 py-3 text-warning-ink">
            {fault}
          </p>
        )}
        <p className="mt-6 text-2xl font-semibold">{t('pos.card_confirm_prompt')}</p>
        <div className="mt-2 grid w-full max-w-2xl grid-cols-2 gap-4">
          <Answer variant="secondary" disabled={busy} onClick={payment.cardDeclined}>
            {t('pos.card_declined_btn')}
          </Answer>
          <Answer variant="success" disabled={busy} onClick={payment.cardAccepted}>
            {t('pos.card_accepted_btn')}
          </Answer>
        </div>
      </div>
    </Dialog>
  )
}

const Answer = (button: ButtonProps) => (
  <Button
    {...button}
    size="lg"
    className="h-20 whitespace-normal text-balance text-xl leading-tight font-semibold"
  />
)
