/*
 * Lists the items and what comes off them, with the ticket's total below. Only the list scrolls,
 * so the total stays in sight on a long bill.
 */
import { useTranslation } from 'react-i18next'
import { formatMoney } from '../format/money'
import { quantityText } from '../format/quantity'
import type { PayableBill } from './payable'

/** What the customer is paying for. */
export function CartLines({ items, reductions, total }: Pick<PayableBill, 'items' | 'reductions' | 'total'>) {
  const { t } = useTranslation()
  // Inside the first list `total` is the line's own and hides the ticket's. Item names are shown
  // as they are, while the name of a reduction is a text key to translate. It is also the React
  // key, so it has to be unique among the reductions.
  return (
    <>
      <ul className="min-h-0 flex-1 overflow-y-auto text-sm">
        {items.map(({ id, qty, name, total }) => (
          <li key={id} className="flex gap-2 py-1.5">
            <span className="min-w-8 shrink-0 font-semibold tabular-nums">{quantityText(qty)}×</span>
            <span className="min-w-0 flex-1 break-words">{name}</span>
            <span className="tabular-nums">{formatMoney(total)}</span>
          </li>
        ))}
        {reductions?.map(({ name, amount }) => (
          <li key={name} className="flex gap-2 py-1.5 text-success-ink">
            <span className="min-w-0 flex-1 break-words">{t(name)}</span>
            <span className="tabular-nums">−{formatMoney(amount)}</span>
          </li>
        ))}
      </ul>
      <p className="mt-2 flex items-baseline justify-between gap-2 border-t pt-3 font-semibold">
        {t('pos.payment_total_ticket')}
        <span className="text-xl tabular-nums">{formatMoney(total)}</span>
      </p>
    </>
  )
}
