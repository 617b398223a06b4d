import { TriangleAlert } from 'lucide-react'
import { useTranslation } from 'react-i18next'
import { Button } from '../../ui/button'
import { Dialog } from '../../ui/dialog'
import type { DialogLife } from '../dialogs/dialogs'

/** `receipt`: its guest still gets what he ordered, on another one. */
export type OutsideChoice = 'back' | 'receipt' | 'order'

interface OutsideOrderProps extends DialogLife {
  guest: string | null
  /** What cancelling means for the receipt. */
  question: string
  onChoice: (choice: OutsideChoice) => void
}

/** The sale is an order that somebody placed outside, who hears what becomes of it. */
export default function OutsideOrderDialog({ guest, question, onChoice, onClose }: OutsideOrderProps) {
  const { t } = useTranslation()
  const choose = (choice: OutsideChoice) => () => {
    onClose()
    onChoice(choice)
  }
  return (
    <Dialog
      on="dialog"
      role="alertdialog"
      width="md"
      icon={<TriangleAlert className="size-6 shrink-0 text-warning-ink" aria-hidden />}
      title={t('pos.special.cancel_outside_title', { guest: guest ?? t('online.customer') })}
      footer={
        <>
          <Button variant="secondary" size="lg" onClick={choose('back')}>
            {t('common.back')}
          </Button>
          <Button variant="outline" size="lg" onClick={choose('receipt')}>
            {t('pos.special.cancel_outside_receipt')}
          </Button>
          <Button variant="outline" size="lg" onClick={choose('order')}>
            {t('pos.special.cancel_outside_order')}
          </Button>
        </>
      }
    >
      <p className="whitespace-pre-line">{question}</p>
      <p className="mt-4">{t('pos.special.cancel_outside_hint')}</p>
    </Dialog>
  )
}
