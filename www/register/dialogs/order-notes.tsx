/*
 * Edits the notes of the whole order. The text is a draft inside the dialog until it is saved;
 * cancelling drops the draft, while saving hands it to changeOrderMeta and then closes.
 */
import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import { Button } from '../../ui/button'
import { Dialog } from '../../ui/dialog'
import { TextArea } from '../../ui/field'
import { report } from '../message'
import { changeOrderMeta } from '../order'
import { usePosField } from '../screen'
import { DialogTitle } from './dialog-title'
import type { DialogLife } from './dialogs'

/** For the kitchen and for the pre-bill. */
export default function OrderNotes({ onClose }: DialogLife) {
  const { t } = useTranslation()
  const [meta] = usePosField('orderMeta')
  // Only the first render takes the order's notes. A change to them while the dialog is open
  // doesn't overwrite what is being typed.
  const [notes, setNotes] = useState(meta.notes)

  async function save() {
    await changeOrderMeta({ notes })
    // Reached only once the change has gone through. If it rejects, the dialog stays open with the
    // text, and report gets the error.
    onClose()
  }

  return (
    <Dialog
      title={<DialogTitle kicker="" title={t('pos.order_notes_title')} detail={t('pos.order_notes_hint')} />}
      closeLabel={t('common.close')}
      onClose={onClose}
      footer={
        <>
          <Button size="lg" variant="secondary" onClick={onClose}>
            {t('common.cancel')}
          </Button>
          <Button size="lg" onClick={() => void report(save())}>
            {t('common.save')}
          </Button>
        </>
      }
    >
      <TextArea
        rows={5}
        autoFocus
        aria-label={t('pos.order_notes_title')}
        placeholder={t('pos.order_notes_placeholder')}
        value={notes}
        onChange={({ target }) => setNotes(target.value)}
      />
    </Dialog>
  )
}
