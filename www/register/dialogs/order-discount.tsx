/*
 * Takes a percentage or a fixed amount off the whole order. The dialog starts from the discount
 * held in the order's meta and keeps the chosen kind and the typed text to itself, so nothing
 * changes until a footer button calls save. Save asks for a supervisor where one is needed, hands
 * the result to changeOrderMeta and closes last; a refusal or a failed write leaves the dialog
 * open with what was typed.
 */
import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import { currencySymbol, formatMoney } from '../../format/money'
import { requireSupervisor } from '../../state/supervisor'
import { Button } from '../../ui/button'
import { Dialog } from '../../ui/dialog'
import { TextField } from '../../ui/field'
import { Segmented } from '../../ui/segmented'
import { report } from '../message'
import { changeOrderMeta } from '../order'
import { type OrderMeta, usePosField } from '../screen'
import { DialogTitle } from './dialog-title'
import type { DialogLife } from './dialogs'

/**
 * The order's own field can also be empty, for no discount; the switch needs a kind that is
 * chosen.
 */
type Kind = NonNullable<OrderMeta['discount_type']>

/**
 * Percentages for one kind, amounts of money for the other. A tap only fills in the field, and the
 * discount still has to be applied.
 */
const QUICK: Record<Kind, number[]> = { percent: [5, 10, 15, 20], fixed: [1, 2, 5, 10] }

/** Something off the whole bill. */
export default function OrderDiscount({ onClose }: DialogLife) {
  const { t } = useTranslation()
  const [meta] = usePosField('orderMeta')
  const [kind, setKind] = useState<Kind>(meta.discount_type ?? 'percent')
  // A stored 0 becomes an empty field, so the placeholder shows and there is no digit to delete
  // first.
  const [typed, setTyped] = useState(meta.discount_value ? String(meta.discount_value) : '')
  // A comma counts as the decimal sign: "7,5" gives 7.5. An empty field, or text that is no number
  // such as "1,2,3", gives 0.
  const value = Number(typed.replace(',', '.')) || 0

  // Applying and removing both end here; removing passes 0, and so does applying an empty field.
  async function save(type: Kind, given: number) {
    const discount_value = Math.max(0, given)
    const isNew = discount_value !== meta.discount_value || type !== meta.discount_type
    // Going from 10 to 15 percent, or from 10 percent to a fixed 10, needs a supervisor. Applying
    // the same 10 percent again doesn't, nor does taking the discount off.
    if (discount_value > 0 && isNew && !(await requireSupervisor('discount'))) return
    // At 0 the type is cleared too, so no kind of discount is left standing without a value.
    await changeOrderMeta({ discount_type: discount_value > 0 ? type : null, discount_value })
    onClose()
  }

  return (
    <Dialog
      title={
        <DialogTitle kicker="" title={t('pos.order_discount_title')} detail={t('pos.order_discount_hint')} />
      }
      closeLabel={t('common.close')}
      onClose={onClose}
      footer={
        <>
          <Button
            size="lg"
            className="px-2"
            variant="secondary"
            onClick={() => void report(save('percent', 0))}
          >
            {t('pos.discount_remove')}
          </Button>
          <Button size="lg" className="px-2" variant="secondary" onClick={onClose}>
            {t('common.cancel')}
          </Button>
          <Button size="lg" className="px-2" onClick={() => void report(save(kind, value))}>
            {t('pos.apply_discount')}
          </Button>
        </>
      }
    >
      <Segmented<Kind>
        label={t('pos.order_discount_title')}
        value={kind}
        onChange={setKind}
        options={[
          { value: 'percent', label: t('pos.discount_percent') },
          { value: 'fixed', label: t('pos.discount_fixed') },
        ]}
      />
      <div className="relative my-5">
        <TextField
          inputMode="decimal"
          aria-label={t('pos.order_discount_title')}
          className="h-20 pr-14 text-center text-4xl font-bold tabular-nums"
          value={typed}
          placeholder="0"
          onChange={({ target }) => setTyped(target.value.replace(/[^\d.,]/g, ''))}
        />
        <span className="absolute top-1/2 right-5 -translate-y-1/2 text-2xl text-muted-foreground">
          {kind === 'percent' ? '%' : currencySymbol()}
        </span>
      </div>
      <div className="grid grid-cols-4 gap-2">
        {QUICK[kind].map((quick) => (
          <Button
            key={quick}
            variant={quick === value ? 'default' : 'outline'}
            aria-pressed={quick === value}
            className="h-12 px-1 tabular-nums"
            onClick={() => setTyped(String(quick))}
          >
            {kind === 'percent' ? `${quick}%` : formatMoney(quick)}
          </Button>
        ))}
      </div>
    </Dialog>
  )
}
