/*
 * Fills the screen while a card has to pay, and shows one of three bodies according to
 * `card.step`: waiting for the terminal, cancelled there, or a question for the cashier. It keeps
 * no state of its own. The buttons call `payment`, which changes the card, and the next step is
 * drawn from that.
 */
import { CircleSlash, CreditCard } from 'lucide-react'
import { useEffect } from 'react'
import { useTranslation } from 'react-i18next'
import { formatMoney } from '../format/money'
import { isOnButton } from '../shell/keys'
import { holdIdle } from '../state/idle-holds'
import { Button, type ButtonProps } from '../ui/button'
import { Dialog } from '../ui/dialog'
import { Spinner } from '../ui/spinner'
import type { CardCharge } from './card-payment'
import { hasViva } from './card-terminal'
import type { PaymentView } from './payment-dialog'

/** What the card has to pay, what its terminal is doing, and what only the cashier can tell. */
export function CardQuestion(view: PaymentView & { card: CardCharge }) {
  const { t } = useTranslation()
  // Whoever is logged out meanwhile could no longer say whether the card was charged.
  useEffect(() => holdIdle('card'), [])
  const { bill, payment, amounts, card } = view
  const { kind, cents, step } = card
  const { cashPart, cardType } = payment
  // What remains after this part: with 25 to pay and 1000 cents on the card, 15. Never below zero,
  // as the rest may have shrunk meanwhile.
  const left = Math.max(0, amounts.rest - cents / 100)
  // Conditions that don't hold leave false or undefined behind, which the filter drops, so the
  // separator stands only between real texts.
  const details = [
    kind === 'meal' && t('pos.media.meal_voucher'),
    kind === 'part' && t('pos.pay_now.part_left', { amount: formatMoney(left) }),
    kind !== 'meal' && bill.askCardType && t(`pos.media.${cardType}`),
    kind === 'final' && cashPart > 0 && `${t('pos.cash_part')}: ${formatMoney(cashPart)}`,
  ].filter(Boolean)
  const Icon = step === 'cancelled' ? CircleSlash : CreditCard
  // No `onClose` is given. Tab and the keys on a button are let through, so that the answers can
  // still be reached from the keyboard.
  return (
    <Dialog
      width="full"
      title={t('pos.payment')}
      // Only the answer ends this: a card may have been charged.
      onKey={(event) => event.key !== 'Tab' && !isOnButton(event)}
    >
      <div className="flex h-full flex-col items-center justify-center gap-3 text-center">
        <Icon className="size-14 text-primary-ink" />
        <p className="text-lg font-medium text-muted-foreground">{t('pos.card_amount_due')}</p>
        <p className="text-7xl leading-none font-bold tracking-tight tabular-nums">
          {formatMoney(cents / 100)}
        </p>
        {details.length > 0 && <p className="text-lg">{details.join(' · ')}</p>}
        {step === 'waiting' && <Waiting {...view} />}
        {step === 'cancelled' && <Cancelled {...view} />}
        {step === 'manual' && <AskCashier {...view} />}
      </div>
    </Dialog>
  )
}

type Part = PaymentView & { card: CardCharge }

/**
 * The stop button is there only for the terminal that `viva:abort` can reach. Pressing it disables
 * it but doesn't end the waiting: the step changes when the terminal answers, and that answer may
 * still be an approval.
 */
function Waiting({ payment, card }: Part) {
  const { t } = useTranslation()
  return (
    <>
      <div role="status" className="mt-8 flex flex-col items-center gap-3">
        <Spinner className="size-10" />
        <p className="text-2xl font-semibold">{t('pos.card_waiting_terminal')}</p>
        <p className="text-lg text-muted-foreground">{t('pos.card_follow_terminal')}</p>
      </div>
      {hasViva() && (
        <Answers>
          <Answer variant="secondary" disabled={card.stopping} onClick={payment.stopCard}>
            {t(card.stopping ? 'pos.viva_aborting' : 'pos.viva_abort')}
          </Answer>
        </Answers>
      )}
    </>
  )
}

/**
 * No money was taken, so both ways are open: leaving goes back to the bill, and a retry charges
 * the same amount for the same purpose.
 */
function Cancelled({ payment }: Part) {
  const { t } = useTranslation()
  return (
    <>
      <p role="status" className="mt-6 max-w-2xl text-balance text-2xl font-semibold">
        {t('pos.viva_cancelled')}
      </p>
      <Answers>
        <Answer variant="secondary" onClick={payment.leaveCard}>
          {t('pos.viva_change_method')}
        </Answer>
        <Answer onClick={payment.retryCard}>{t('pos.viva_retry')}</Answer>
      </Answers>
    </>
  )
}

/**
 * Asks what the till can't know. A refused card offers only the way back, since there is nothing
 * to confirm. Otherwise the cashier decides, and both buttons are blocked while the bill or the
 * payment is busy.
 */
function AskCashier({ bill, payment, card }: Part) {
  const { t } = useTranslation()
  const busy = bill.busy || payment.busy
  // The terminal approved and the payment is being recorded, so nothing is asked. If recording
  // fails, `busy` ends while `approved` stays, and the question appears: accepting then records
  // the same charge again without charging the card.
  if (card.approved && busy) return <Spinner className="mt-8 size-10" />
  return (
    <>
      {card.fault && (
        <p
          role="alert"
          className="mt-4 max-w-2xl text-balance rounded-xl bg-warning-soft px-5 py-3 text-lg text-warning-ink"
        >
          {card.fault}
        </p>
      )}
      {card.refused ? (
        <Answers>
          <Answer variant="secondary" disabled={busy} onClick={payment.leaveCard}>
            {t('common.back')}
          </Answer>
        </Answers>
      ) : (
        <>
          <p className="mt-6 text-2xl font-semibold">{t('pos.card_confirm_prompt')}</p>
          <Answers>
            <Answer variant="secondary" disabled={busy} onClick={payment.leaveCard}>
              {t('pos.card_declined_btn')}
            </Answer>
            <Answer variant="success" disabled={busy} onClick={payment.cardAccepted}>
              {t('pos.card_accepted_btn')}
            </Answer>
          </Answers>
        </>
      )}
    </>
  )
}

const Answers = ({ children }: { children: React.ReactNode }) => (
  <div className="mt-4 flex w-full max-w-2xl justify-center gap-4">{children}</div>
)

/**
 * `size` and `className` come after the spread, so a caller can't change them; variant, `disabled`
 * and the click pass through.
 */
const Answer = (button: ButtonProps) => (
  <Button
    {...button}
    size="lg"
    className="h-20 max-w-88 flex-1 whitespace-normal text-balance text-xl leading-tight font-semibold"
  />
)
