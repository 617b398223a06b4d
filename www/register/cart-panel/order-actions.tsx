/*
 * Offers what can be done to the whole order: discount, notes and, if their flags are on, loyalty
 * points and gift card. One function turns the order's meta and the flags into a list of plain
 * descriptions, which is then drawn as a grid of buttons or as a folded menu. Both ways end in the
 * same handler, which closes the menu and opens the dialog named by the entry. A new action
 * therefore belongs in the list, not in either view.
 */
import { BadgePercent, ChevronUp, Gift, type LucideIcon, NotebookPen, Star } from 'lucide-react'
import { useRef } from 'react'
import { useTranslation } from 'react-i18next'
import { formatMoney } from '../../format/money'
import type { Translate } from '../../shell/i18n/translator'
import { Badge } from '../../ui/badge'
import { Button } from '../../ui/button'
import { mergeClassNames } from '../../ui/class-names'
import { ListRow } from '../../ui/list-row'
import { Popover } from '../../ui/popover'
import { openDialog } from '../dialogs/open'
import { type RegisterFlags, useRegisterFlags } from '../flags'
import { type OrderMeta, usePosField, usePosScreenStore } from '../screen'

interface OrderAction {
  icon: LucideIcon
  label: string
  /** For a menu, where there is room to say more. */
  longLabel?: string
  /**
   * Colours the entry as in use. The folded menu also counts it, except for points.
   */
  active: boolean
  disabled?: boolean
  title?: string
  /**
   * Names the dialog to open and serves as the React key too, so two entries of one list must not
   * share it.
   */
  opens: 'discount' | 'notes' | 'points' | 'giftCardPayment'
}

/** What can be done to the whole order; buttons and menu read the same list. */
function orderActions(t: Translate, meta: OrderMeta, flags: RegisterFlags): OrderAction[] {
  const { discount_type, discount_value, customer } = meta
  // Built even when there is no discount, but shown only if the value is above 0. A value of 10
  // gives "−10%" for the percent type; for another type the 10 is formatted as money.
  const off = `−${discount_type === 'percent' ? `${discount_value}%` : formatMoney(discount_value)}`
  const discounted = discount_value > 0
  const discount = t('pos.discount_btn')
  return [
    {
      icon: BadgePercent,
      label: discounted ? off : discount,
      longLabel: discounted ? `${discount} · ${off}` : discount,
      active: discounted,
      opens: 'discount',
    },
    {
      icon: NotebookPen,
      label: t(meta.notes ? 'pos.note_present' : 'pos.note_btn'),
      active: Boolean(meta.notes),
      opens: 'notes',
    },
    ...(flags.loyaltyOn
      ? [
          {
            icon: Star,
            label: customer
              ? t('pos.loyalty_points_count', { count: customer.loyalty_points ?? 0 })
              : t('pos.loyalty_points_label'),
            active: Boolean(customer),
            disabled: !customer,
            title: t(customer ? 'pos.loyalty_redeem_title' : 'pos.loyalty_no_customer'),
            opens: 'points' as const,
          },
        ]
      : []),
    ...(flags.giftCardsOn
      ? [{ icon: Gift, label: t('pos.gift_card_btn'), active: false, opens: 'giftCardPayment' as const }]
      : []),
  ]
}

const open = ({ opens }: OrderAction) => {
  // Closes the menu before the dialog opens, so that the popover doesn't stay open with it. The
  // plain buttons pass here too, where the field has no menu to close.
  usePosScreenStore.setState({ cartActionsOpen: false })
  openDialog(opens)
}

export function OrderActions({ folded }: { folded: boolean }) {
  const { t } = useTranslation()
  const [meta] = usePosField('orderMeta')
  // The flags hook is called before the return for the folded case, so the hooks run in the same
  // order whichever view is drawn.
  const actions = orderActions(t, meta, useRegisterFlags())
  if (folded) return <ActionsMenu actions={actions} prepaid={meta.prepaid_total > 0} />
  return (
    <div
      className={mergeClassNames(
        'grid auto-cols-fr grid-flow-col gap-1.5',
        // Four don't fit into the cart of a small screen.
        actions.length > 3 && 'grid-rows-2 @xs:grid-rows-1',
      )}
    >
      {actions.map((action) => (
        <button
          key={action.opens}
          type="button"
          title={action.title}
          disabled={action.disabled}
          onClick={() => open(action)}
          className={mergeClassNames(
            'flex min-h-13 min-w-0 flex-col items-center justify-center gap-0.5 rounded-lg bg-secondary/70 px-1 py-1 text-2xs font-medium leading-tight transition-colors hover:bg-secondary disabled:opacity-50',
            action.active && 'bg-warning-soft text-warning-ink hover:bg-warning-soft',
          )}
        >
          <action.icon className="size-4.5 shrink-0" />
          <span className="line-clamp-2 max-w-full text-balance text-center">{action.label}</span>
        </button>
      ))}
    </div>
  )
}

function ActionsMenu({ actions, prepaid }: { actions: OrderAction[]; prepaid: boolean }) {
  const { t } = useTranslation()
  // Kept in a screen field and not in local state, because the shared click handler outside this
  // component has to close the menu.
  const [shown, setShown] = usePosField('cartActionsOpen')
  const anchor = useRef<HTMLButtonElement>(null)
  // Counts what is really applied to the order. Points are left out, since that entry is active as
  // soon as a customer is set, and the gift card entry is never active, so money prepaid is added
  // separately as 0 or 1. A discount, a note and a customer give 2; with something prepaid as
  // well, 3.
  const used = actions.filter(({ active, opens }) => active && opens !== 'points').length + Number(prepaid)
  return (
    <>
      <Button
        ref={anchor}
        variant="secondary"
        aria-expanded={shown}
        className={mergeClassNames('h-11 w-full', used > 0 && 'bg-warning-soft text-warning-ink')}
        onClick={() => setShown(!shown)}
      >
        {t('pos.cart_actions')}
        {used > 0 && <Badge variant="warning">{used}</Badge>}
        <ChevronUp className="ml-auto size-4" />
      </Button>
      <Popover anchorRef={anchor} open={shown} onClose={() => setShown(false)} label={t('pos.cart_actions')}>
        {actions.map((action) => (
          <ListRow
            key={action.opens}
            leading={<action.icon className="size-5" />}
            title={action.longLabel ?? action.label}
            detail={action.title}
            disabled={action.disabled}
            className={action.active ? 'text-warning-ink' : ''}
            onClick={() => open(action)}
          />
        ))}
      </Popover>
    </>
  )
}
