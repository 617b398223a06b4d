/*
 * Takes a coupon code and applies it to the current cart. What is typed is reduced to digits
 * before it is kept, so the length check counts digits only. After a submit the dialog closes only
 * when `applyCouponCode` answers that the coupon was applied; after a refusal or a failure it
 * stays open with the code still in the field.
 */
import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import { Button } from '../../ui/button'
import { Dialog } from '../../ui/dialog'
import { Field, TextField } from '../../ui/field'
import { useCartStore } from '../cart/cart'
import { report } from '../message'
import { applyCouponCode } from '../tenders/coupons'
import type { DialogLife } from './dialogs'

/**
 * With three digits the button stays disabled; with four the code can be sent.
 */
const SHORTEST = 4

export default function CouponEntry({ onClose }: DialogLife) {
  const { t } = useTranslation()
  const isEmpty = useCartStore((cart) => cart.items.length === 0)
  const [code, setCode] = useState('')
  // An empty cart blocks the coupon whatever is typed, and the hint under the field says so.
  const canSubmit = !isEmpty && code.length >= SHORTEST
  return (
    <Dialog title={t('pos.coupon_btn')} closeLabel={t('common.close')} onClose={onClose}>
      <form
        className="flex flex-col gap-5"
        onSubmit={(event) => {
          // Without this the browser would submit the form itself and load the page anew.
          event.preventDefault()
          // A rejected promise skips `onClose` and goes to `report`.
          if (canSubmit) void report(applyCouponCode(code).then((applied) => applied && onClose()))
        }}
      >
        <Field label={t('pos.coupon_btn')} hint={isEmpty && t('pos.coupon_need_cart')}>
          {(control) => (
            <TextField
              {...control}
              autoFocus
              inputMode="numeric"
              className="h-14 text-center font-mono text-2xl tracking-wider"
              placeholder={t('pos.example_ph', { value: '2810001' })}
              value={code}
              onChange={({ target }) => setCode(target.value.replace(/\D/g, ''))}
            />
          )}
        </Field>
        <div className="flex gap-3 *:flex-1">
          <Button size="lg" variant="secondary" onClick={onClose}>
            {t('common.cancel')}
          </Button>
          <Button type="submit" size="lg" disabled={!canSubmit}>
            {t('pos.gift_card_check_btn')}
          </Button>
        </div>
      </form>
    </Dialog>
  )
}
