/*
 * Rings up a typed amount as one cart line, for goods without a product of their own. The
 * keyboard, the on-screen numpad and the quick amounts all write to the same `entry` string, and
 * the price, its net part and the permission to add are worked out from it at each render. The VAT
 * rate is the cashier's pick, or else the usual one from the loaded rates. Adding passes the line
 * to the cart and then closes the dialog.
 */
import { r2 } from '@zoltpos/pos-core/money'
import { numpadAppend, numpadBackspace, numpadValue } from '@zoltpos/pos-core/numpad'
import { Delete } from 'lucide-react'
import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import { formatMoney, formatWhole } from '../../format/money'
import { endsCode, isOnButton, isTyping } from '../../shell/keys'
import { BigAmount } from '../../ui/big-amount'
import { Button } from '../../ui/button'
import { Dialog } from '../../ui/dialog'
import { Field, TextField } from '../../ui/field'
import { NumpadKey } from '../../ui/numpad'
import { TouchSelect } from '../../ui/touch-select'
import { addLine, takePendingQty } from '../cart/adding'
import { courseLabel, coursesToChoose } from '../courses'
import { useRegisterFlags } from '../flags'
import { usePosField } from '../screen'
import { DialogTitle } from './dialog-title'
import type { DialogLife } from './dialogs'
import { VatChoice } from './vat-choice'
import { useVatRates } from './vat-rates'

/**
 * Limits what can be typed as a description; the translated default name isn't cut to it.
 */
const LONGEST = 60

/** Something that is in no catalogue. */
export default function FreeAmount({ onClose }: DialogLife) {
  const { t } = useTranslation()
  const { suiteUiOn } = useRegisterFlags()
  const [defaultCourse] = usePosField('defaultCourse')
  const vat = useVatRates()
  // Digits counted in cents, so the quick button for 5 stores "500". Null means nothing has been
  // entered.
  const [entry, setEntry] = useState<string | null>(null)
  // Stays null until the cashier picks a rate, so a usual rate that loads after the dialog opened
  // still applies.
  const [chosen, setChosen] = useState<number | null>(null)
  // Read once, when the dialog opens. The line gets this course even where the course field isn't
  // shown.
  const [course, setCourse] = useState(defaultCourse)
  const [description, setDescription] = useState('')
  // `??` rather than `||`: a chosen rate of 0 % must not fall back to the usual one.
  const rate = chosen ?? vat?.usual ?? null
  const amount = numpadValue(entry) ?? 0
  // The amount includes VAT: 12.10 at 21 % is 12.10 / 1.21 = 10.00 net and 2.10 VAT. This is for
  // display only, since the line carries the full amount. Without a rate, net equals the amount.
  const net = amount / (1 + (rate ?? 0) / 100)
  // A rate of 0 is fine, but null means no rate is known yet and the line couldn't be taxed.
  const canAdd = amount > 0 && rate !== null

  function add() {
    // The Enter key gets here without passing the disabled button, so the check is needed again.
    if (!canAdd) return
    // A description of only spaces counts as empty and gets the default name.
    const product_name = description.trim() || t('pos.free_amount_default')
    // The pending quantity is asked for only past the check above, so a refused Enter doesn't
    // touch it.
    addLine({ product_name, qty: takePendingQty(), unit_price: amount, vat_rate: rate, course })
    onClose()
  }
  // The updater form lets each of two fast taps build on the one before. "00" is appended in a
  // single tap.
  const key = (label: string) => (
    <NumpadKey key={label} label={label} onClick={() => setEntry((now) => numpadAppend(now, label))} />
  )

  return (
    <Dialog
      width="md"
      title={<DialogTitle kicker={t('pos.free_amount_kicker')} title={t('pos.free_amount_title')} />}
      closeLabel={t('common.close')}
      onClose={onClose}
      onKey={(event) => {
        // Digits typed into the description belong there and must not change the price.
        if (isTyping(event)) return
        // The anchors let through single digits only; a key named "F1" doesn't match.
        if (/^\d$/.test(event.key)) setEntry((now) => numpadAppend(now, event.key))
        else if (event.key === 'Backspace') setEntry(numpadBackspace)
        else if (event.key !== 'Enter' || isOnButton(event)) return
        // What a barcode reader typed is no price.
        else if (endsCode(event)) setEntry(null)
        else add()
        // Reached only when the key did something here. Other keys, and Enter on a focused button,
        // have returned without a value.
        return true
      }}
      footer={
        <>
          <Button size="lg" variant="secondary" className="h-14" onClick={onClose}>
            {t('common.cancel')}
          </Button>
          <Button size="lg" variant="success" className="h-14" disabled={!canAdd} onClick={add}>
            {t('common.add')}
            {amount > 0 && ` · ${formatMoney(amount)}`}
          </Button>
        </>
      }
    >
      <div className="mb-4 rounded-xl bg-muted px-4 py-3 text-right low:mb-2 low:py-1">
        <p className="text-sm text-muted-foreground">{t('pos.price_ttc', { rate: rate ?? 0 })}</p>
        <BigAmount amount={amount} className="[--most:2.75rem]" />
        <p className="text-sm text-muted-foreground tabular-nums">
          {t('pos.price_excl_vat')} : {formatMoney(r2(net))} · {t('common.vat')} :{' '}
          {formatMoney(r2(amount - net))}
        </p>
      </div>
      <div className="grid gap-5 sm:grid-cols-2">
        <div className="grid grid-cols-3 gap-2 *:h-14 low:*:h-[44px]">
          {['7', '8', '9', '4', '5', '6', '1', '2', '3', '00', '0'].map(key)}
          <NumpadKey
            label={<Delete className="size-6" />}
            name={t('common.delete')}
            onClick={() => setEntry(numpadBackspace)}
          />
        </div>
        <div className="flex flex-col gap-4">
          <div className="grid grid-cols-5 gap-1.5">
            {[1, 2, 5, 10].map((euros) => (
              <Button
                key={euros}
                variant="outline"
                className="h-12 px-0 tabular-nums"
                onClick={() => setEntry(String(euros * 100))}
              >
                {formatWhole(euros)}
              </Button>
            ))}
            <Button variant="outline" className="h-12 px-0" onClick={() => setEntry(null)}>
              C
            </Button>
          </div>
          <TextField
            maxLength={LONGEST}
            aria-label={t('pos.free_amount_desc_placeholder')}
            placeholder={t('pos.free_amount_desc_placeholder')}
            value={description}
            onChange={({ target }) => setDescription(target.value)}
          />
          <VatChoice rates={vat?.rates ?? []} chosen={rate} onChoose={setChosen} />
          {suiteUiOn && (
            <Field label={t('pos.course_label')}>
              {(control) => (
                <TouchSelect
                  {...control}
                  value={course}
                  onChange={({ target }) => setCourse(Number(target.value))}
                >
                  {coursesToChoose().map((number) => (
                    <option key={number} value={number}>
                      {courseLabel(number)}
                    </option>
                  ))}
                </TouchSelect>
              )}
            </Field>
          )}
        </div>
      </div>
    </Dialog>
  )
}
