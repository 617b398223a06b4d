/*
 * Collects a VAT rate for each name in a pending question and hands the answers back through the
 * question's own `confirm` callback. The question lives in the delivery page's store under `vat`,
 * and setting that to null is what takes the dialog away. Choices are gathered in local state,
 * keyed by name, so cancelling drops them without a trace in the store.
 */
import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import type { ConfirmedRates } from '../intake/delivery-lines'
import { Button } from '../ui/button'
import { Dialog } from '../ui/dialog'
import { Segmented } from '../ui/segmented'
import { Notice } from './board-frame'
import { useDeliveryPage } from './delivery-board'

const close = () => useDeliveryPage.setState({ vat: null })

interface DeliveryVatDialogProps {
  question: NonNullable<ReturnType<typeof useDeliveryPage.getState>['vat']>
}

/** Asks the VAT of dishes that the till doesn't sell itself. */
export function DeliveryVatDialog({ question }: DeliveryVatDialogProps) {
  const { t } = useTranslation()
  const vatRates = useDeliveryPage((page) => page.catalogue.vatRates)
  const [rates, setRates] = useState<ConfirmedRates>({})
  const { names, confirm } = question
  // `in` looks for the key and not the value, so a chosen rate of 0 counts as an answer. With two
  // names and only one of them in `rates`, the confirm button stays disabled.
  const isComplete = names.every((name) => name in rates)
  return (
    <Dialog
      width="md"
      title={t('delivery.vat_title')}
      onClose={close}
      footer={
        <>
          <Button variant="secondary" size="lg" onClick={close}>
            {t('delivery.cancel')}
          </Button>
          <Button
            size="lg"
            disabled={!isComplete}
            onClick={() => {
              // The question is cleared before the callback runs; the other way round, this close
              // would wipe a new question that `confirm` had put into the store.
              close()
              confirm(rates)
            }}
          >
            {t('delivery.vat_confirm')}
          </Button>
        </>
      }
    >
      <p className="mb-4 text-muted-foreground">{t('delivery.vat_intro')}</p>
      {vatRates.length === 0 && <Notice tone="error">{t('delivery.vat_unknown')}</Notice>}
      <ul className="flex flex-col gap-4">
        {names.map((name) => (
          <li key={name}>
            <p className="mb-1.5 font-medium">{name}</p>
            {vatRates.length > 0 && (
              <Segmented
                label={name}
                value={String(rates[name] ?? '')}
                onChange={(rate) => setRates({ ...rates, [name]: Number(rate) })}
                options={vatRates.map((rate) => ({ value: String(rate), label: `${rate} %` }))}
              />
            )}
          </li>
        ))}
      </ul>
    </Dialog>
  )
}
