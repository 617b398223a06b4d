/*
 * Lets a cashier spread the total of a receipt over the payment media again. Only the typed texts
 * are state; the payment lines, their sum and what is left are worked out from them on each
 * render, so they cannot drift apart. Confirming needs a remainder of exactly zero. It then asks
 * for the rights that the change calls for, sends the correction, and either calls onDone or shows
 * the refusal in words.
 */
import { messageOf } from '@zoltpos/pos-core/message-of'
import { r2 } from '@zoltpos/pos-core/money'
import { CORRECTION_MEDIA, type Media, type PaymentLine, sumPayments } from '@zoltpos/pos-core/payments'
import { rightsToCorrect } from '@zoltpos/pos-core/rights'
import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import { formatAmount, formatMoney, typedMoney } from '../../format/money'
import { type Answer, api } from '../../shell/api'
import { translator } from '../../shell/i18n/translator'
import { fiscalFailureText } from '../../state/fiscal-texts'
import { requireSupervisorAlways } from '../../state/supervisor'
import { Button } from '../../ui/button'
import { mergeClassNames } from '../../ui/class-names'
import { TextField } from '../../ui/field'
import { Notice } from '../../ui/notice'
import { staff } from '../sale'
import { loadRefusalText } from './past-tickets'

interface PaymentFixProps {
  receiptId: string
  total: number
  /** How it says that it was paid. */
  paid: readonly Pick<PaymentLine, 'media' | 'amount'>[]
  onCancel: () => void
  onDone: () => void
}

/**
 * Texts rather than numbers, so that a half-typed amount stays in its field as it was written.
 */
type Amounts = Partial<Record<Media, string>>

/**
 * Keeps the order of CORRECTION_MEDIA and drops whatever is not above zero, so a cleared field
 * sends no payment line.
 */
const linesOf = (amounts: Amounts) =>
  CORRECTION_MEDIA.map((media) => ({ media, amount: typedMoney(amounts[media]) })).filter(
    ({ amount }) => amount > 0,
  )

/** Below a long ticket nobody would see it open. */
const intoView = (panel: HTMLElement | null) => panel?.scrollIntoView({ block: 'nearest' })

/** How a receipt was really paid. What it charged stays the same. */
export function PaymentFix({ receiptId, total, paid, onCancel, onDone }: PaymentFixProps) {
  const { t } = useTranslation()
  const [amounts, setAmounts] = useState<Amounts>({})
  const [busy, setBusy] = useState(false)
  const [error, setError] = useState<string | null>(null)
  const payments = linesOf(amounts)
  const allocated = sumPayments(payments)
  // Rounded because the button and the colour compare it with exactly 0, and a plain difference
  // can miss that: 0.3 - 0.2 gives 0.09999999999999998. It is negative when too much is typed: a
  // total of 37 with 40 typed leaves -3, and confirming stays disabled.
  const left = r2(total - allocated)

  async function confirm() {
    // The rights are asked for one after the other, and the first one not granted ends it before
    // anything is sent. What was typed stays.
    for (const right of rightsToCorrect(paid, payments)) if (!(await requireSupervisorAlways(right))) return
    setBusy(true)
    setError(null)
    try {
      const staffId = staff()?.id
      const answer = await api.invoke('db:receipts:correct-payment', { receiptId, payments, staffId })
      // The finally block still runs after this return, so busy is reset on success too.
      if (answer.ok) return onDone()
      setError(refusalText(answer))
    } catch (failure) {
      setError(messageOf(failure))
    } finally {
      setBusy(false)
    }
  }

  return (
    <section ref={intoView} className="rounded-xl border p-4">
      <h3 className="font-semibold">{t('pos.special.payment_fix_title')}</h3>
      <p className="mt-1 text-sm text-muted-foreground">{t('pos.special.payment_fix_hint')}</p>
      <div className="mt-4 grid gap-2 sm:grid-cols-2">
        {CORRECTION_MEDIA.map((media) => (
          <div key={media} className="flex gap-2">
            <Button
              variant="outline"
              className="h-12 min-w-0 flex-1 whitespace-normal leading-tight"
              disabled={busy}
              onClick={() => {
                // A tap gives this medium its own amount plus what is left. With a total of 37,
                // card 20 and cash 25, left is -8, and tapping cash makes it 17. With card 40 and
                // cash 5 the result would be -3; Math.max turns that into 0 and the field is
                // emptied.
                const rest = r2(Math.max(0, typedMoney(amounts[media]) + left))
                setAmounts({ ...amounts, [media]: rest ? rest.toFixed(2) : '' })
              }}
            >
              {t(`pos.media.${media}`)}
            </Button>
            <TextField
              inputMode="decimal"
              className="h-12 w-28 text-right tabular-nums"
              aria-label={t(`pos.media.${media}`)}
              placeholder={formatAmount(0)}
              value={amounts[media] ?? ''}
              onChange={({ target }) => setAmounts({ ...amounts, [media]: target.value })}
            />
          </div>
        ))}
      </div>
      <p
        role="status"
        className={mergeClassNames(
          'mt-4 rounded-lg px-4 py-3 font-medium tabular-nums',
          left === 0 ? 'bg-success-soft text-success-ink' : 'bg-warning-soft text-warning-ink',
        )}
      >
        {t('pos.special.payment_fix_remaining', { amount: formatMoney(left) })}
      </p>
      {error && (
        <Notice tone="error" className="mt-3">
          {error}
        </Notice>
      )}
      <div className="mt-4 flex gap-3 *:flex-1">
        <Button variant="secondary" size="lg" disabled={busy} onClick={onCancel}>
          {t('common.cancel')}
        </Button>
        <Button size="lg" disabled={busy || left !== 0 || allocated <= 0} onClick={() => void confirm()}>
          {t('pos.special.payment_fix_confirm')}
        </Button>
      </div>
    </section>
  )
}

/**
 * The fiscal failure is told apart first, by its own field, since it has a wording of its own.
 * Reasons not handled here fall through to the texts shared with loading an old ticket.
 */
function refusalText(refusal: Extract<Answer<'db:receipts:correct-payment'>, { ok: false }>): string {
  const { t } = translator
  if ('fiscal_error' in refusal) return fiscalFailureText(refusal)
  if (refusal.reason === 'amount_mismatch') return t('pos.special.payment_fix_err_amount')
  if (refusal.reason === 'no_change') return t('pos.special.payment_fix_err_no_change')
  if (refusal.reason === 'gift_card_debited') return t('pos.special.payment_fix_err_gift_card')
  if (refusal.reason === 'voided') return t('pos.special.old_ticket_voided')
  return loadRefusalText(refusal.reason)
}
