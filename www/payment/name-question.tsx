/*
 * Asks for the name of a payment and hands it to `onAnswer`, or null when the cashier cancels or
 * closes. The name lives here until then and is passed on as typed, untrimmed.
 */
import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import { Button } from '../ui/button'
import { Dialog } from '../ui/dialog'
import { TextField } from '../ui/field'

/** What an "other" payment was. */
export function NameQuestion({ onAnswer }: { onAnswer: (name: string | null) => void }) {
  const { t } = useTranslation()
  const [name, setName] = useState('')
  return (
    <Dialog
      title={t('pos.payment_media_label_required')}
      onClose={() => onAnswer(null)}
      onKey={({ key }) => {
        // Enter does what the add button does. With a blank name it counts as handled but gives no
        // answer, so the dialog stays.
        if (key !== 'Enter') return
        if (name.trim()) onAnswer(name)
        return true
      }}
      footer={
        <>
          <Button variant="secondary" size="lg" onClick={() => onAnswer(null)}>
            {t('common.cancel')}
          </Button>
          <Button size="lg" disabled={!name.trim()} onClick={() => onAnswer(name)}>
            {t('common.add')}
          </Button>
        </>
      }
    >
      <TextField
        autoFocus
        aria-label={t('pos.payment_media_label_required')}
        value={name}
        maxLength={40}
        onChange={({ target }) => setName(target.value)}
      />
    </Dialog>
  )
}
