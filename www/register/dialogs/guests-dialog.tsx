/*
 * Changes the number of guests on the current order. The stepper and the quick picks edit a local
 * number, and the cart store still holds the old one until saving. Saving changes the order first
 * and the store after it.
 */
import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import { Button } from '../../ui/button'
import { Dialog } from '../../ui/dialog'
import { QuickPicks, Stepper } from '../../ui/stepper'
import { useCartStore } from '../cart/cart'
import { report } from '../message'
import { changeOrder } from '../order'
import { DialogTitle } from './dialog-title'
import type { DialogLife } from './dialogs'

/** How many people sit at the table. */
export default function GuestsDialog({ onClose }: DialogLife) {
  const { t } = useTranslation()
  const { guests: given, setGuests } = useCartStore()
  // An order without a number, or with 0, starts at 1. That differs from the stored value, so Save
  // is enabled right away and 1 can be confirmed.
  const [guests, change] = useState(Math.max(1, given || 1))
  const [saving, setSaving] = useState(false)
  const unit = t(guests === 1 ? 'pos.guests_singular' : 'pos.guests_plural')

  async function save() {
    setSaving(true)
    await report(
      (async () => {
        // The store follows only when the order was changed, so the two don't drift apart. A falsy
        // answer still closes the dialog, while an error skips `onClose` and leaves it open.
        if (await changeOrder({ guests })) setGuests(guests)
        onClose()
      })(),
    )
    setSaving(false)
  }

  return (
    <Dialog
      title={
        <DialogTitle
          kicker={t('pos.guests_table_label')}
          title={t('pos.edit_guests')}
          detail={t('pos.guests_hint')}
        />
      }
      closeLabel={t('common.close')}
      onClose={onClose}
      footer={
        <>
          <Button size="lg" variant="secondary" disabled={saving} onClick={onClose}>
            {t('common.cancel')}
          </Button>
          <Button size="lg" disabled={saving || guests === given} onClick={() => void save()}>
            {t('common.save')} · {guests} {unit}
          </Button>
        </>
      }
    >
      <Stepper value={guests} unit={unit} lessLabel={`− ${unit}`} moreLabel={`+ ${unit}`} onChange={change} />
      <p className="mt-6 mb-2 text-sm font-medium text-muted-foreground">{t('pos.quick_select')}</p>
      <QuickPicks
        label={t('pos.quick_select')}
        values={[1, 2, 3, 4, 5, 6, 7, 8]}
        value={guests}
        onChange={change}
      />
    </Dialog>
  )
}
