import { lineNet } from '@zoltpos/pos-core/bill'
import { MessageSquareText, Minus, Plus } from 'lucide-react'
import { memo } from 'react'
import { useTranslation } from 'react-i18next'
import { formatMoney } from '../../format/money'
import { mergeClassNames } from '../../ui/class-names'
import type { CartLine } from '../cart'
import { openDialog } from '../dialogs/open'
import { report } from '../message'
import { changeQty } from '../quantities'
import { Step } from './step'

const STATUS = {
  ready: 'pos.status_ready',
  served: 'pos.status_served',
  preparing: 'pos.status_preparing',
  sent: 'pos.status_sent',
} as const

interface CartLineCardProps {
  line: CartLine
  promotions?: { name: string; amount: number }[]
  /** The kitchen takes part: a line says where it is. */
  kitchen: boolean
}

export const CartLineCard = memo(function CartLineCard({ line, promotions, kitchen }: CartLineCardProps) {
  const { t } = useTranslation()
  const net = lineNet(line)
  const sent = Boolean(line.db_id) && line.status !== 'pending'
  const step = (by: number) => void report(changeQty(line, line.qty + by))
  return (
    <li
      data-line={line.id}
      className={mergeClassNames(
        'rounded-xl border bg-card px-3 pt-2 pb-1.5 shadow-sm',
        sent && 'border-transparent bg-muted shadow-none',
        // Only what stays unwritten shows it: normally the order has a line before anybody can see this.
        !line.db_id && 'border-primary/50 [transition:border-color_.2s_1s]',
      )}
    >
      <div className="flex items-baseline gap-3">
        <span className="line-clamp-2 min-w-0 flex-1 wrap-break-word text-sm font-medium leading-snug">
          {line.product_name}
        </span>
        <span className="font-semibold tabular-nums">{formatMoney(net)}</span>
      </div>
      {Boolean(line.discount_value && line.discount_value > 0) && (
        <Deduction
          name={`−${line.discount_type === 'percent' ? `${line.discount_value}%` : formatMoney(line.discount_value!)}`}
          amount={Math.max(0, line.qty * line.unit_price - net)}
        />
      )}
      {promotions?.map(({ name, amount }) => (
        <Deduction key={name} name={name} amount={amount} />
      ))}
      <div className="-mx-1.5 flex items-center gap-1">
        <button
          type="button"
          data-item-comment
          title={t('pos.edit_item_notes')}
          onClick={() => openDialog('line', { line })}
          className="flex min-h-11 min-w-0 flex-1 flex-col justify-center gap-px rounded-lg px-1.5 text-left text-xs text-muted-foreground transition-colors hover:bg-accent"
        >
          <span className="flex max-w-full gap-1.5">
            <span data-unit-price className="tabular-nums">
              {formatMoney(line.unit_price)} {t('pos.unit_each')}
            </span>
            {kitchen && line.db_id && (
              <span
                data-item-status
                className={mergeClassNames(
                  'truncate font-medium',
                  sent ? 'text-success-ink' : 'text-warning-ink',
                )}
              >
                {t(STATUS[line.status as keyof typeof STATUS] ?? 'pos.status_pending')}
              </span>
            )}
          </span>
          <span
            className={mergeClassNames(
              'flex max-w-full items-start gap-1 leading-tight',
              line.notes && 'font-medium text-primary-ink',
            )}
          >
            <MessageSquareText className="size-3.5 shrink-0" />
            <span className="line-clamp-2">{line.notes || t('pos.item_comment')}</span>
          </span>
        </button>
        <Step name="-" onClick={() => step(-1)}>
          <Minus className="size-5" />
        </Step>
        <span className="min-w-7 text-center font-semibold tabular-nums">{quantityText(line.qty)}</span>
        <Step name="+" onClick={() => step(1)}>
          <Plus className="size-5" />
        </Step>
      </div>
    </li>
  )
})

const Deduction = ({ name, amount }: { name: string; amount: number }) => (
  <div className="flex gap-3 text-xs text-success-ink">
    <span className="min-w-0 flex-1 truncate">{name}</span>
    <span className="tabular-nums">−{formatMoney(amount)}</span>
  </div>
)

/** 2, 0.25 or 1.5: weighed goods have three decimals at most. */
export const quantityText = (qty: number): string =>
  Number.isInteger(qty) ? String(qty) : String(Number(qty.toFixed(3)))
