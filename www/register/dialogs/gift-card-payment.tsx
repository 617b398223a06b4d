/*
 * Pays an amount, or part of it, with a gift card. The first submit looks the code up; once a
 * usable card is in state, the same form redeems it. Redeeming reserves or takes the money at the
 * back office, then saves the cart's new items and hands the payment line to `onTaken`; if one of
 * those two steps fails, the money is queued to go back. Both requests run through `during`, which
 * keeps the busy state and the error text.
 */
import { r2 } from '@zoltpos/pos-core/money'
import type { PaymentLine } from '@zoltpos/pos-core/payments'
import { useEffect, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { formatAmount, formatMoney } from '../../format/money'
import { type Answer, api } from '../../shell/api'
import { Button } from '../../ui/button'
import { Dialog } from '../../ui/dialog'
import { Field, TextField } from '../../ui/field'
import { currentBill } from '../cart/bill'
import { persistAllNewItems } from '../cart/saving'
import { CloudCheckOverlay } from '../closing/cloud-check-overlay'
import { addPrepaidLine } from '../closing/money-taken'
import { tell } from '../message'
import { DialogTitle } from './dialog-title'
import type { DialogLife } from './dialogs'

interface GiftCardPaymentProps extends DialogLife {
  /** A card that was scanned already. */
  code?: string
  /** What is still to pay; without it, the register's bill. */
  left?: number
  /** Takes the payment where it isn't one of the register's order. */
  onTaken?: (line: PaymentLine) => Promise<unknown>
}

/**
 * Holds for typed codes; a scanned one is looked up whatever its length.
 */
const SHORTEST = 4
/**
 * Refusal reasons that are shown to the cashier as being offline.
 */
const OFFLINE = ['net', 'no_pos_token']

/**
 * An ok answer may still say that no card was found, so `lookUp` stores one only after its checks.
 */
type Card = Extract<Answer<'gift_cards:cloud-lookup'>, { ok: true }>

/** A card pays as much as it has, and as much as is asked for. */
export default function GiftCardPayment(props: GiftCardPaymentProps) {
  const { code: scanned = '', left, onTaken = addPrepaidLine, onClose } = props
  const { t } = useTranslation()
  const [code, setCode] = useState(scanned)
  const [card, setCard] = useState<Card | null>(null)
  const [busy, setBusy] = useState(false)
  const [error, setError] = useState('')
  // A ref changes at once, while `busy` only shows after a render: a second submit in between
  // would otherwise charge the card twice.
  const paying = useRef(false)
  // `??` keeps a `left` of 0 as nothing to pay instead of turning to the register's bill.
  const total = left ?? currentBill().dueAfterPrepaid
  // With 32.50 to pay, a card holding 50 pays 32.50 and one holding 20 pays 20. Without a card it
  // is 0.
  const applied = card ? r2(Math.min(card.available, total)) : 0

  // `act` answers with the text to show, or null when all went well. A rejected call becomes the
  // offline text, so `busy` is cleared after a failure too.
  async function during(act: () => Promise<string | null>) {
    setBusy(true)
    setError('')
    setError((await act().catch(() => t('cloud_check.offline'))) ?? '')
    setBusy(false)
  }

  const lookUp = () =>
    during(async () => {
      // Cleared before asking, so a failed lookup can't leave the previous card ready to redeem.
      setCard(null)
      const found = await api.giftCardLookupCloud(code)
      if (!found.ok) return t('cloud_check.offline')
      if (!found.found || found.voided) return t('pos.gift_card_not_found')
      if (found.expired) return t('pos.gift_card_expired')
      // A balance of 30 with 0 available gives the "insufficient" text with an amount of 0; with
      // no balance either, the card is called empty.
      if (found.available <= 0)
        return found.balance > 0
          ? t('pos.gift_card_insufficient', { amount: formatMoney(0) })
          : t('pos.gift_card_empty')
      setCard(found)
      return null
    })
  // biome-ignore lint/correctness/useExhaustiveDependencies: a scanned card is looked up once.
  useEffect(() => {
    // Without a scanned code the dialog waits for one to be typed.
    if (scanned) void lookUp()
  }, [])

  async function redeem() {
    if (!card || paying.current) return
    paying.current = true
    await during(async () => {
      // The amount due can be zero or below, and `Math.min` then passes that on.
      if (applied <= 0) return t('pos.avoir.nothing_due')
      const taken = await take(code, applied)
      // A refusal is told apart by its `reason`. No payment has been handed over at this point, so
      // there is nothing to undo.
      if ('reason' in taken) return refusalText(taken)
      try {
        // The cart's new items are written before the payment is handed over. Changing the order
        // would let a payment exist ahead of the lines it pays.
        await persistAllNewItems()
        // `taken` adds either `hold_id` or `redeem_id`, so the payment line remembers how the
        // money was secured.
        await onTaken({ media: 'gift_card', amount: applied, label: code, ...taken })
      } catch {
        // The money is already held or gone here. Left to the catch in `during`, the error would
        // show but nothing would go back to the card.
        giveBack(taken)
        return t('pos.error_generic')
      }
      tell('ok', t('pos.gift_card_applied_toast', { code, amount: formatMoney(applied) }), 2200)
      onClose()
      return null
    })
    // `during` turns failures into text, so this is reached after a refusal as well and the
    // cashier can try again.
    paying.current = false
  }

  function refusalText({ reason, available }: Refusal) {
    if (OFFLINE.includes(reason)) return t('cloud_check.offline')
    if (reason === 'training') return t('fiscal_errors.FDM_TRAINING')
    return reason === 'insufficient_balance'
      ? t('pos.gift_card_insufficient', { amount: formatMoney(available ?? 0) })
      : t('pos.gift_card_not_found')
  }

  return (
    <Dialog
      title={
        <DialogTitle
          kicker=""
          title={t('pos.gift_card_redeem_title')}
          detail={`${t('pos.gift_card_due')}: ${formatMoney(total)}`}
        />
      }
      closeLabel={t('common.close')}
      onClose={busy ? undefined : onClose}
    >
      <CloudCheckOverlay show={busy} />
      <form
        className="flex flex-col gap-5"
        onSubmit={(event) => {
          event.preventDefault()
          // Enter in the code field can submit as well, so the check doesn't rest on the disabled
          // button.
          if (busy) return
          if (card) void redeem()
          else if (code.length >= SHORTEST) void lookUp()
        }}
      >
        <Field label={t('pos.gift_card_code_label')} error={error}>
          {(control) => (
            <TextField
              {...control}
              autoFocus
              className="h-14 text-center font-mono text-xl tracking-wider"
              placeholder={t('pos.example_ph', { value: 'ABCD1234WXYZ' })}
              value={code}
              onChange={({ target }) => {
                setCode(target.value.toUpperCase().trim())
                // Redeeming sends `code`, not the card. A card kept beside an edited code would
                // show one balance and charge another.
                setCard(null)
                setError('')
              }}
            />
          )}
        </Field>
        {card && (
          <div className="rounded-xl bg-success-soft px-4 py-3 text-success-ink">
            <p className="flex items-baseline justify-between gap-3">
              {t('pos.gift_card_balance')}
              <b className="text-2xl tabular-nums">{formatMoney(card.available)}</b>
            </p>
            <p className="mt-1">
              {t('pos.gift_card_discount_applied')}: <b className="tabular-nums">{formatMoney(applied)}</b>
            </p>
            {card.available - applied > 0.004 && (
              <p>{t('pos.gift_card_remaining', { amount: formatAmount(card.available - applied) })}</p>
            )}
            <p className="mt-2 text-sm">{t('pos.gift_card_reserved_note')}</p>
          </div>
        )}
        <div className="flex gap-3 *:flex-1">
          <Button size="lg" variant="secondary" disabled={busy} onClick={onClose}>
            {t('common.cancel')}
          </Button>
          {card ? (
            <Button key="redeem" type="submit" size="lg" variant="success" disabled={busy}>
              {t('pos.gift_card_redeem_btn')} {formatMoney(applied)}
            </Button>
          ) : (
            <Button type="submit" size="lg" disabled={busy || code.length < SHORTEST}>
              {t(busy ? 'pos.gift_card_checking' : 'pos.gift_card_check_btn')}
            </Button>
          )}
        </div>
      </form>
    </Dialog>
  )
}

interface Refusal {
  reason: string
  available?: number
}

/**
 * Which key is present decides how `giveBack` undoes the payment.
 */
type Taken = { hold_id: string } | { redeem_id: string }

/** Reserves the money until the ticket is paid, or takes it at once where the back office can't reserve. */
async function take(code: string, amount: number): Promise<Taken | Refusal> {
  const held = await api.giftCardHoldCloud({ code, amount })
  if (held.ok) return { hold_id: held.hold_id }
  // Only this reason leads on to redeeming at once. Any other refusal, such as too little balance,
  // stands.
  if (held.reason !== 'holds_unavailable') return held
  const redeemed = await api.giftCardRedeemCloud({ code, amount })
  return redeemed.ok ? { redeem_id: redeemed.request_id } : redeemed
}

/** The payment found no order any more. */
function giveBack(taken: Taken) {
  // A hold is released, while money already redeemed has to be refunded.
  const queued =
    'hold_id' in taken
      ? api.giftCardReleaseQueue([taken.hold_id])
      : api.giftCardRefundQueue([taken.redeem_id])
  void queued.catch(() => {})
}
