/*
 * Draws one line of the cart as a row, with its deductions below and, once tapped, a strip to edit
 * it. Which row is open stands in `usePosScreenStore` and not in the row, so opening one closes
 * another. The amounts arrive worked out through the props; nothing here calculates a price beyond
 * the difference that a discount makes. The strip changes nothing itself: it opens the line dialog
 * or leaves the work to `Steps`.
 */
import { BellRing, Check, CheckCheck, CookingPot, type LucideIcon, MessageSquareText } from 'lucide-react'
import { memo } from 'react'
import { useTranslation } from 'react-i18next'
import { formatMoney, formatUnitPrice } from '../../format/money'
import { quantityText } from '../../format/quantity'
import { mergeClassNames } from '../../ui/class-names'
import type { LineCost } from '../cart/bill'
import type { CartLine } from '../cart/cart'
import { rowId } from '../cart/stored-line'
import { openDialog } from '../dialogs/open'
import { usePosScreenStore } from '../screen'
import { Steps } from './step'

interface CartLineCardProps extends LineCost {
  line: CartLine
  /** In the language of the interface. */
  name: string
  /**
   * The names serve as React keys, so they must differ within one line.
   */
  promotions?: { name: string; amount: number }[]
  /** The kitchen takes part: a line says where it is. */
  kitchen: boolean
}

/**
 * A tap on the open row closes it. The store holds a single id, so at most one is open, and it is
 * compared by `rowId` here and in the card alike.
 */
const tap = (line: CartLine) =>
  usePosScreenStore.setState(({ tappedLine }) => ({
    tappedLine: tappedLine === rowId(line) ? null : rowId(line),
  }))

/** One row, so that a table's order stays in sight. A tap shows what can be done with the line. */
export const CartLineCard = memo(function CartLineCard(props: CartLineCardProps) {
  const { line, name, gross, net, promotions, kitchen } = props
  // Its amounts follow the language, also where its name stays the same.
  useTranslation()
  // The selector answers a boolean, so a tap elsewhere redraws only the rows for which it changes:
  // the one that closes and the one that opens.
  const tapped = usePosScreenStore(({ tappedLine }) => tappedLine === rowId(line))
  // Takes both: a line without a `db_id` is never shown as sent, whatever its status, and a stored
  // one counts as sent with any status but `pending`.
  const sent = Boolean(line.db_id) && line.status !== 'pending'
  // The note is hidden while the row is open, because the strip below shows it. The discount's
  // condition is wrapped in `Boolean`, since React would print a bare 0 into the row. A discount
  // is named by its rate or sum, but its amount is gross less net: 10% on 20.00 with a net of
  // 18.00 shows −10% and 2.00 off. A net above gross gives 0, not a negative deduction.
  return (
    <div
      data-line={line.id}
      className={mergeClassNames(
        'bg-card px-2.5',
        sent && 'bg-muted',
        // Only what stays unwritten shows it: normally the order has a line before anybody can see this.
        !line.db_id && 'bg-primary-soft [transition:background-color_.2s_1s]',
        tapped && 'bg-primary-soft',
      )}
    >
      <button
        type="button"
        aria-expanded={tapped}
        onClick={() => tap(line)}
        className="flex min-h-11 w-full items-center gap-2 text-left"
      >
        <span className="min-w-7 shrink-0 text-sm font-semibold tabular-nums text-muted-foreground">
          {quantityText(line.qty)}×
        </span>
        <span className={mergeClassNames('min-w-0 flex-1 py-1 leading-tight', line.parent_item_id && 'pl-3')}>
          <span
            className={mergeClassNames(
              'block wrap-break-word text-sm',
              !line.parent_item_id && 'font-medium',
            )}
          >
            {name}
          </span>
          {line.notes && !tapped && (
            <span className="line-clamp-2 wrap-break-word text-xs text-primary-ink">{line.notes}</span>
          )}
        </span>
        {kitchen && line.db_id && <KitchenStatus status={line.status} />}
        <span className="font-semibold tabular-nums">{formatMoney(net)}</span>
      </button>
      {Boolean(line.discount_value && line.discount_value > 0) && (
        <Deduction
          name={`−${line.discount_type === 'percent' ? `${line.discount_value}%` : formatMoney(line.discount_value!)}`}
          amount={Math.max(0, gross - net)}
        />
      )}
      {promotions?.map(({ name, amount }) => (
        <Deduction key={name} name={name} amount={amount} />
      ))}
      {tapped && <Edit line={line} />}
    </div>
  )
})

/**
 * The price and the note are one button, and both open the same dialog. Without a note it shows
 * the text for adding one.
 */
function Edit({ line }: { line: CartLine }) {
  const { t } = useTranslation()
  return (
    <div className="flex items-center gap-1 pb-1.5">
      <button
        type="button"
        data-item-comment
        title={t('pos.edit_item_notes')}
        onClick={() => openDialog('line', { line })}
        className="flex min-h-11 min-w-0 flex-1 flex-col justify-center gap-0.5 rounded-lg border border-input bg-card-solid px-2.5 py-1 text-left text-xs leading-tight"
      >
        <span data-unit-price className="text-muted-foreground tabular-nums">
          {formatUnitPrice(line.unit_price)} {t('pos.unit_each')}
        </span>
        <span className={mergeClassNames('flex gap-1', line.notes && 'text-primary-ink')}>
          <MessageSquareText className="size-3.5 shrink-0" />
          <span className="line-clamp-2 min-w-0 wrap-break-word">{line.notes || t('pos.item_comment')}</span>
        </span>
      </button>
      <Steps line={line} />
    </div>
  )
}

/**
 * `as const` keeps the keys literal, as `t` needs them, while `satisfies` still checks the shape
 * of each entry. `pending` has no entry and takes the fallback in `KitchenStatus`.
 */
const STATUS = {
  ready: { text: 'pos.status_ready', icon: BellRing },
  served: { text: 'pos.status_served', icon: CheckCheck },
  preparing: { text: 'pos.status_preparing', icon: CookingPot },
  sent: { text: 'pos.status_sent', icon: Check },
} as const satisfies Record<string, { text: string; icon: LucideIcon }>

function KitchenStatus({ status }: Pick<CartLine, 'status'>) {
  const { t } = useTranslation()
  // The cast only quiets the type checker: a status outside the table gives undefined. Hence the
  // checks below, which then show a dot and the pending text.
  const known = STATUS[status as keyof typeof STATUS]
  const text = t(known?.text ?? 'pos.status_pending')
  // The icon alone says nothing to a screen reader, so the text stands beside it unseen.
  return (
    <span data-item-status title={text} className="shrink-0 text-success-ink">
      {known ? <known.icon className="size-4" /> : <span className="block size-2 rounded-full bg-warning" />}
      <span className="sr-only">{text}</span>
    </span>
  )
}

/**
 * Writes the minus itself, so it expects an amount that isn't negative.
 */
const Deduction = ({ name, amount }: { name: string; amount: number }) => (
  <div className="flex gap-3 pb-1 pl-9 text-xs text-success-ink">
    <span className="min-w-0 flex-1 truncate">{name}</span>
    <span className="tabular-nums">−{formatMoney(amount)}</span>
  </div>
)
