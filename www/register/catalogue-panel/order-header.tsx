/*
 * Shows the head of the order: the way back, the name and short number of the order, and buttons
 * for customer, guests, table and price list. The register flags decide which of those buttons
 * exist, while the cart and screen stores supply what they say. Nothing is edited in place here:
 * presses open a dialog, leave the register, or switch the price list through the popover.
 * HeaderButton gives the optional buttons their common look and accessible name.
 */
import { ArrowLeft, ArrowLeftRight, Tags, TriangleAlert, UserRound, Users } from 'lucide-react'
import { type ReactNode, useRef } from 'react'
import { useTranslation } from 'react-i18next'
import { Badge } from '../../ui/badge'
import { Button, type ButtonProps } from '../../ui/button'
import { ListRow } from '../../ui/list-row'
import { Popover } from '../../ui/popover'
import { useCartStore } from '../cart/cart'
import { plLabel, switchPriceList } from '../cart/repricing'
import { openDialog } from '../dialogs/open'
import { useRegisterFlags } from '../flags'
import { leavePos } from '../leaving'
import { usePosField, usePosScreenStore } from '../screen'

/** Whose order this is, and what belongs to all of it. */
export function OrderHeader() {
  const { t } = useTranslation()
  const { customersOn, pricelistsOn, tablesOn } = useRegisterFlags()
  // The title takes the first of tableName, guestName and a general label that is not null or
  // undefined. Of orderId the last six characters are shown, so "order-20417a" becomes #20417a.
  const { orderId, tableId, tableName, guests } = useCartStore()
  const guestName = usePosScreenStore((state) => state.guestName)
  const isPractice = usePosScreenStore((state) => state.otherMode === 'order_is_training')
  // The same button and the same leavePos() call serve both ways of working; just the wording
  // follows tablesOn.
  const back = t(tablesOn ? 'pos.back_to_tables' : 'pos.cancel_sale')
  return (
    <header className="flex min-h-14 shrink-0 flex-wrap items-center justify-end gap-1.5 px-3 pt-2">
      <Button
        variant="ghost"
        size="icon"
        className="size-11"
        title={back}
        aria-label={back}
        onClick={leavePos}
      >
        <ArrowLeft className="size-5" />
      </Button>
      <h1 className="flex max-w-[calc(100%-3.25rem)] flex-auto flex-wrap items-baseline gap-x-2 text-lg font-semibold">
        <span className="truncate">
          {tableName ?? guestName ?? t(tablesOn ? 'pos.new_order' : 'pos.counter_sale')}
        </span>
        {/* A new order gets its number a moment later: with its place kept, no article moves. */}
        <span
          className={`w-14 text-xs font-normal tabular-nums text-muted-foreground ${orderId ? '' : 'invisible'}`}
        >
          #{orderId?.slice(-6) ?? '000000'}
        </span>
        {isPractice && <Badge variant="warning">{t('pos.special.old_ticket_training')}</Badge>}
      </h1>
      {customersOn && <CustomerButton />}
      {tablesOn && (
        <HeaderButton
          icon={<Users />}
          title={t('pos.edit_guests')}
          className="px-3 tabular-nums"
          onClick={() => openDialog('guests')}
        >
          {guests}
        </HeaderButton>
      )}
      {tablesOn && tableId && (
        <HeaderButton
          icon={<ArrowLeftRight />}
          title={t('pos.transfer_table')}
          onClick={() => openDialog('transfer')}
        >
          <span className="max-xl:hidden">{t('pos.transfer_table')}</span>
        </HeaderButton>
      )}
      {pricelistsOn && <PriceListButton />}
    </header>
  )
}

/**
 * The order of the props matters: aria-label stands before the spread so that a caller can replace
 * it, and className after it so that the caller's classes are added to the common ones instead of
 * replacing them. The title doubles as the label because the visible text may be hidden on narrow
 * screens or be a mere number.
 */
const HeaderButton = ({ icon, children, ...rest }: ButtonProps & { icon: ReactNode }) => (
  <Button variant="ghost" aria-label={rest.title} {...rest} className={`h-11 px-3 ${rest.className ?? ''}`}>
    <span className="text-muted-foreground [&_svg]:size-4.5">{icon}</span>
    {children}
  </Button>
)

function CustomerButton() {
  const { t } = useTranslation()
  const customer = usePosScreenStore((state) => state.orderMeta.customer)
  // Notes made of blanks alone trim down to nothing and count as none, so they bring up neither
  // the warning triangle nor a second line in the tooltip.
  const notes = customer?.notes?.trim()
  // With a customer and notes the tooltip has two lines: the customer's title, then the notes
  // after their label. The button itself shows just the name, cut off when long, and the triangle
  // hints that there is more to read.
  const title = !customer
    ? t('pos.associate_customer')
    : t('pos.customer_title', { name: customer.name }) +
      (notes ? `\n${t('pos.customer_notes')} : ${notes}` : '')
  return (
    <HeaderButton
      icon={<UserRound />}
      title={title}
      className={customer ? 'text-primary-ink' : ''}
      onClick={() => openDialog('customer')}
    >
      <span className="max-w-36 truncate">{customer?.name ?? t('pos.customer_label')}</span>
      {notes && <TriangleAlert className="size-4 text-warning-ink" />}
    </HeaderButton>
  )
}

function PriceListButton() {
  const { t } = useTranslation()
  // Whether the list is open is kept in the screen store, not in this component, so it outlasts an
  // unmount of the button.
  const [open, setOpen] = usePosField('showPlPicker')
  // The result is dropped, but the subscription counts: the button renders again when plNames
  // changes, and asks plLabel() for its labels anew. Without it, a renamed list could keep its old
  // label until something else caused a render.
  usePosScreenStore((state) => state.plNames)
  const priceList = useCartStore((cart) => cart.priceList)
  // Sits on the span around the button and gives the popover the element to place itself by.
  const anchor = useRef<HTMLSpanElement>(null)
  return (
    <span ref={anchor}>
      <HeaderButton
        icon={<Tags />}
        title={t('pos.price_list_pick')}
        aria-expanded={open}
        onClick={() => setOpen((shown) => !shown)}
      >
        <span className="max-w-28 truncate">{plLabel(priceList)}</span>
      </HeaderButton>
      <Popover
        anchorRef={anchor}
        open={open}
        onClose={() => setOpen(false)}
        label={t('pos.price_list_pick')}
        minWidth={220}
      >
        {[1, 2, 3].map((list) => (
          <ListRow
            key={list}
            title={`${list} · ${plLabel(list)}`}
            selected={list === priceList}
            onClick={() => switchPriceList(list)}
          />
        ))}
      </Popover>
    </span>
  )
}
