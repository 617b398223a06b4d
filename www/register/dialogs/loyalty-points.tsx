/*
 * Takes loyalty points from the customer of the order and turns them into a discount. The number
 * of points is the only input; the euro value beside it is a preview, and the amount reported at
 * the end comes from the answer to the redeem call. The order is persisted first to get its id,
 * and read again afterwards so that the screen shows the discount.
 */
import { r2 } from '@zoltpos/pos-core/money'
import { useEffect, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { formatAmount, formatMoney } from '../../format/money'
import { api } from '../../shell/api'
import { Button } from '../../ui/button'
import { Dialog } from '../../ui/dialog'
import { TextField } from '../../ui/field'
import { Notice } from '../../ui/notice'
import { persistOrder } from '../cart/saving'
import { CloudCheckOverlay } from '../closing/cloud-check-overlay'
import { tell } from '../message'
import { readOrder } from '../order'
import { staff } from '../sale'
import { usePosField } from '../screen'
import { DialogTitle } from './dialog-title'
import type { DialogLife } from './dialogs'

/**
 * Used for the preview until the setting has been read, and kept if that fails or gives no
 * positive number. At this rate 25 points show as 1.25.
 */
const EURO_PER_POINT = 0.05
/**
 * Maps refusal reasons to translation keys. A reason not listed here is shown as it came, and an
 * empty one as the general error.
 */
const REFUSALS = {
  nothing_due: 'pos.loyalty_nothing_due',
  insufficient: 'pos.loyalty_invalid_points',
  no_customer: 'pos.loyalty_no_customer',
  training: 'fiscal_errors.FDM_TRAINING',
  order_is_training: 'fiscal_errors.FDM_ORDER_IS_TRAINING',
} as const

/** Points of the customer pay a part of the bill. */
export default function LoyaltyPoints({ onClose }: DialogLife) {
  const { t } = useTranslation()
  const [{ customer }, setMeta] = usePosField('orderMeta')
  const [rate, setRate] = useState(EURO_PER_POINT)
  // Zero stands for an empty field, which shows the placeholder. Everything but digits is dropped
  // while typing, so "1a2" becomes 12.
  const [points, setPoints] = useState(0)
  const [busy, setBusy] = useState(false)
  const [error, setError] = useState('')
  // Without a customer this is 0, which hides the quick buttons and keeps the apply button
  // disabled. A balance of 30 offers 10, 25 and all 30.
  const balance = customer?.loyalty_points ?? 0
  useEffect(() => {
    api.getSetting('loyalty_euro_per_point').then(
      (text) => Number(text) > 0 && setRate(Number(text)),
      () => {},
    )
  }, [])

  async function apply() {
    // The same limits as on the button, checked again before anything is saved or sent.
    if (points <= 0 || points > balance) return setError(t('pos.loyalty_invalid_points'))
    setBusy(true)
    setError('')
    try {
      // Has to come first, because the redeem call refers to the order by its id.
      const orderId = await persistOrder()
      const answer = await api.loyaltyRedeem({ order_id: orderId ?? '', points, staff_id: staff()?.id })
      // Some may have been spent at another till meanwhile.
      const now = customer && (await api.getCustomer(customer.id))
      // Done for a refusal too, so the balance shown is up to date for the next try. The id is
      // compared because the order may have been given another customer during the wait, who must
      // not be overwritten.
      if (now) setMeta((meta) => (meta.customer?.id === now.id ? { ...meta, customer: now } : meta))
      if (answer.ok) {
        const { debited, euros, capped } = answer
        const amount = formatAmount(euros)
        await readOrder()
        onClose()
        // When the answer says the redemption was capped, the message names the points really
        // debited, which may differ from those typed, and stays longer on screen.
        if (capped) return tell('ok', t('pos.loyalty_capped', { points: debited, amount }), 4000)
        return tell('ok', t('pos.loyalty_discount_applied', { amount }), 2000)
      }
      const known = REFUSALS[answer.reason as keyof typeof REFUSALS]
      setError(known ? t(known) : answer.reason || t('pos.error_generic'))
    } catch {
      setError(t('pos.error_generic'))
    }
    // Reached only after a refusal or an error. A success returns earlier and leaves the buttons
    // locked while the dialog closes.
    setBusy(false)
  }

  return (
    <Dialog
      title={
        <DialogTitle
          kicker=""
          title={t('pos.loyalty_redeem_title')}
          detail={
            customer
              ? `${customer.name} · ${t('pos.loyalty_balance')} ${balance} ${t('pos.loyalty_points_label')}`
              : t('pos.loyalty_no_customer')
          }
        />
      }
      closeLabel={t('common.close')}
      onClose={onClose}
      footer={
        <>
          <Button size="lg" variant="secondary" disabled={busy} onClick={onClose}>
            {t('common.cancel')}
          </Button>
          <Button size="lg" disabled={busy || points <= 0 || points > balance} onClick={() => void apply()}>
            {t('pos.apply_discount')}
          </Button>
        </>
      }
    >
      <CloudCheckOverlay show={busy} />
      <TextField
        inputMode="numeric"
        aria-label={t('pos.loyalty_points_label')}
        className="h-20 text-center text-4xl font-bold tabular-nums"
        placeholder="0"
        value={points || ''}
        onChange={({ target }) => setPoints(Number.parseInt(target.value.replace(/\D/g, ''), 10) || 0)}
      />
      <p className="mt-3 text-center text-muted-foreground">
        {t('pos.loyalty_points_eq_discount')}{' '}
        <b className="text-lg text-foreground tabular-nums">{formatMoney(r2(points * rate))}</b>
      </p>
      <div className="mt-5 grid grid-cols-4 gap-2">
        {[10, 25, 50, 100]
          .filter((quick) => quick <= balance)
          .map((quick) => (
            <Quick key={quick} chosen={quick === points} onClick={() => setPoints(quick)}>
              {String(quick)}
            </Quick>
          ))}
        {balance > 0 && (
          <Quick className="col-span-full" chosen={points === balance} onClick={() => setPoints(balance)}>
            {t('pos.loyalty_all_points', { count: balance })}
          </Quick>
        )}
      </div>
      {error && (
        <div role="alert" className="mt-4">
          <Notice tone="error">{error}</Notice>
        </div>
      )}
    </Dialog>
  )
}

interface QuickProps {
  chosen: boolean
  className?: string
  onClick: () => void
  children: string
}

/**
 * A preset amount that fills the field without applying it. Its chosen state follows the points,
 * so typing 25 by hand marks the 25 button as well.
 */
const Quick = ({ chosen, className, onClick, children }: QuickProps) => (
  <Button
    variant={chosen ? 'default' : 'outline'}
    aria-pressed={chosen}
    className={`h-12 tabular-nums ${className ?? ''}`}
    onClick={onClick}
  >
    {children}
  </Button>
)
