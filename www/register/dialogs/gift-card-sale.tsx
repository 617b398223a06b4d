/*
 * Sells a gift card as a cart line without VAT that carries the card's code. A typed or scanned
 * code is checked against coupons, the current ticket, the products and the back office; with the
 * field left empty, a code is generated. All checks run on submit, and the first refusal is shown
 * in the dialog. Otherwise the line is added, the cashier gets a sound and a message, and the
 * dialog closes.
 */
import { reservedCodeKind } from '@zoltpos/pos-core/reserved-codes'
import { type FormEvent, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { formatAmount, formatMoney, typedMoney } from '../../format/money'
import { api } from '../../shell/api'
import type { TextKey } from '../../shell/i18n/keys'
import { playScanSound } from '../../shell/i18n/sounds'
import { Button } from '../../ui/button'
import { Dialog } from '../../ui/dialog'
import { Field, TextField } from '../../ui/field'
import { addLine, takePendingQty } from '../cart/adding'
import { useCartStore } from '../cart/cart'
import { generateGiftCardCode, isGiftCardCodeInput } from '../codes/scan-codes'
import { tell } from '../message'
import { usePosField } from '../screen'
import { DialogTitle } from './dialog-title'
import type { DialogLife } from './dialogs'

/**
 * Reads the store at the moment of the call, so it sees the lines as they are then, not as they
 * were at the last render.
 */
const isOnTicket = (code: string) =>
  useCartStore.getState().items.some(({ gift_card_code }) => gift_card_code === code)

/** Why a card with this code can't be sold; nothing when it can. */
async function refusalOf(code: string): Promise<TextKey | null> {
  // The checks that need no request come first, and the back office is asked last.
  if (reservedCodeKind(code) === 'coupon') return 'pos.gift_create_invalid_code'
  if (isOnTicket(code)) return 'pos.gift_create_code_exists'
  if (await api.getProductByBarcode(code)) return 'pos.gift_create_code_is_product'
  // Without the back office nobody can say, and the card can be sold.
  const known = await api.giftCardLookupCloud(code).catch(() => null)
  // Only `found` counts, so the code of an expired or voided card is refused too.
  return known?.ok && known.found ? 'pos.gift_create_code_exists' : null
}

const ATTEMPTS = 5

async function freeCode(): Promise<string | null> {
  // Tries again when a generated code is already a product's barcode, and gives up with null after
  // five such hits.
  for (let attempt = 0; attempt < ATTEMPTS; attempt++) {
    const code = generateGiftCardCode('gift_card', isOnTicket)
    if (!(await api.getProductByBarcode(code))) return code
  }
  return null
}

/** A new card is a line of the ticket: it is worth something once that is paid. */
export default function GiftCardSale({ onClose }: DialogLife) {
  const { t } = useTranslation()
  const [course] = usePosField('defaultCourse')
  const [code, setCode] = useState('')
  const [value, setValue] = useState('')
  const [checking, setChecking] = useState(false)
  const [error, setError] = useState<TextKey | null>(null)

  async function submit(event: FormEvent) {
    event.preventDefault()
    if (checking) return
    const amount = typedMoney(value)
    // Written this way round to catch NaN as well, which `amount <= 0` would let through.
    if (!(amount > 0)) return setError('pos.gift_create_invalid_value')
    // An empty code is allowed here, because one is generated further down.
    if (code && !isGiftCardCodeInput(code)) return setError('pos.gift_create_invalid_code')
    setChecking(true)
    setError(null)
    try {
      const refusal = code ? await refusalOf(code) : null
      // Generating happens only without a typed code, so a refused code is never silently replaced
      // by another.
      const sold = code || (await freeCode())
      // `sold` is null only when `freeCode` ran out of attempts, and that shows the invalid code
      // text.
      if (refusal || !sold) return setError(refusal ?? 'pos.gift_create_invalid_code')
      addLine({
        product_name: `${t('pos.gift_card_line')} ${sold}`,
        qty: 1,
        unit_price: amount,
        vat_rate: 0,
        course,
        gift_card_code: sold,
      })
      playScanSound()
      // A code stands for one card, so the line's quantity is 1 whatever was pending. With 3
      // pending, one card is added and the cashier is told so in place of the usual message.
      if (takePendingQty() > 1) tell('err', t('pos.gift_sale_one_per_line'), 4000)
      else tell('ok', t('pos.gift_sale_added_toast', { code: sold, value: formatMoney(amount) }), 3000)
      onClose()
    } catch {
      // A failed product lookup ends here; a failed back office lookup doesn't, as `refusalOf`
      // catches it.
      setError('common.error')
    } finally {
      // Runs after the early return for a refusal too, so the form can be used again.
      setChecking(false)
    }
  }

  return (
    <Dialog
      title={<DialogTitle kicker="" title={t('pos.gift_create_title')} detail={t('pos.gift_create_hint')} />}
      closeLabel={t('common.close')}
      onClose={onClose}
    >
      <form className="flex flex-col gap-5" onSubmit={(event) => void submit(event)}>
        <Field label={t('pos.gift_create_code_label')}>
          {(control) => (
            <TextField
              {...control}
              autoFocus
              className="h-12 font-mono"
              placeholder={t('pos.gift_create_code_ph')}
              value={code}
              onKeyDown={(event) => {
                if (event.key !== 'Enter') return
                // A reader ends the code with Enter; the value is still missing.
                event.preventDefault()
                // Finds the value field by its `inputmode` attribute, so that field must keep
                // `inputMode="decimal"` and stay the first such one in the form.
                event.currentTarget.form?.querySelector<HTMLInputElement>('[inputmode=decimal]')?.focus()
              }}
              onChange={({ target }) => {
                // Upper case makes "ab12" and "AB12" the same code for the exact comparison in
                // `isOnTicket`.
                setCode(target.value.toUpperCase().trim())
                setError(null)
              }}
            />
          )}
        </Field>
        <Field label={t('pos.gift_create_value_label')} error={error && t(error)}>
          {(control) => (
            <TextField
              {...control}
              inputMode="decimal"
              className="h-14 text-2xl font-semibold tabular-nums"
              placeholder={formatAmount(50)}
              value={value}
              onChange={({ target }) => {
                // Keeps digits, points and commas: "12,50 €" becomes "12,50". Reading the number
                // is left to `typedMoney`.
                setValue(target.value.replace(/[^\d.,]/g, ''))
                setError(null)
              }}
            />
          )}
        </Field>
        <div className="flex gap-3 *:flex-1">
          <Button size="lg" variant="secondary" disabled={checking} onClick={onClose}>
            {t('common.cancel')}
          </Button>
          <Button type="submit" size="lg" disabled={checking || !value}>
            {t(checking ? 'common.loading' : 'pos.gift_create_btn')}
          </Button>
        </div>
      </form>
    </Dialog>
  )
}
