import { useTranslation } from 'react-i18next'
import { ChoiceDialog, type ChoiceLife } from '../dialogs/choice-dialog'

/** `receipt`: its guest still gets what he ordered, on another one. */
export type OutsideChoice = 'back' | 'receipt' | 'order'

interface OutsideOrderProps extends ChoiceLife<OutsideChoice> {
  guest: string | null
  /** What cancelling means for the receipt. */
  question: string
}

/** The sale is an order that somebody placed outside, who hears what becomes of it. */
export default function OutsideOrderDialog({ guest, question, ...life }: OutsideOrderProps) {
  const { t } = useTranslation()
  return (
    <ChoiceDialog
      {...life}
      title={t('pos.special.cancel_outside_title', { guest: guest ?? t('online.customer') })}
      choices={{
        back: { variant: 'secondary', children: t('common.back') },
        receipt: { children: t('pos.special.cancel_outside_receipt') },
        order: { children: t('pos.special.cancel_outside_order') },
      }}
    >
      <p className="whitespace-pre-line">{question}</p>
      <p className="mt-4">{t('pos.special.cancel_outside_hint')}</p>
    </ChoiceDialog>
  )
}
