/*
 * Lists the lines taken off the order, with their quantity and amount, and draws nothing when
 * there are none.
 */
import { useTranslation } from 'react-i18next'
import { formatMoney } from '../../format/money'
import { quantityText } from '../../format/quantity'
import { mergeClassNames } from '../../ui/class-names'
import { removedLineName } from '../cart/line-name'

interface RemovedLinesPanelProps {
  /**
   * The amount is for the whole quantity. Dividing it gives the unit price used in the row's key:
   * 2 pieces for 9 give 4.5. The same name may thus appear at two prices, but name and unit price
   * together have to be unique, or React would see two rows with one key.
   */
  lines: readonly { name: string; qty: number; amount: number }[]
  className?: string
}

/** What was ordered and then taken off: it is out of the total already. */
export function RemovedLinesPanel({ lines, className }: RemovedLinesPanelProps) {
  const { t } = useTranslation()
  if (!lines.length) return null
  const title = t('pos.removed.title')
  return (
    <section
      aria-label={title}
      className={mergeClassNames('rounded-xl border border-dashed border-input px-3 py-2', className)}
    >
      <h3 className="text-2xs font-semibold uppercase tracking-wide text-muted-foreground">{title}</h3>
      <ul>
        {lines.map(({ name, qty, amount }) => (
          <li
            key={`${name} ${amount / qty}`}
            title={t('pos.removed.hint')}
            className="flex gap-3 text-xs leading-6"
          >
            <span className="min-w-0 flex-1 truncate">
              {quantityText(qty)} × {removedLineName(name)}
            </span>
            <span className="tabular-nums text-destructive-ink">{formatMoney(amount)}</span>
          </li>
        ))}
      </ul>
    </section>
  )
}
