/*
 * Draws the VAT rates as a row of buttons that act as one radio group. The parent owns the choice:
 * a click only reports the rate, and the highlight moves once `chosen` comes back changed.
 */
import { useTranslation } from 'react-i18next'
import { Button } from '../../ui/button'

interface VatChoiceProps {
  rates: readonly number[]
  chosen: number | null
  onChoose: (rate: number) => void
}

export function VatChoice({ rates, chosen, onChoose }: VatChoiceProps) {
  const { t } = useTranslation()
  return (
    <div role="radiogroup" aria-label={t('common.vat')} className="grid grid-cols-5 gap-1.5">
      {rates.map((rate) => (
        <Button
          key={rate}
          role="radio"
          aria-checked={rate === chosen}
          variant={rate === chosen ? 'default' : 'outline'}
          className="h-12 px-0 tabular-nums"
          onClick={() => onChoose(rate)}
        >
          {rate}%
        </Button>
      ))}
    </div>
  )
}
