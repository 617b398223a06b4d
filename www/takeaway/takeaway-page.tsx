/*
 * Lists today's takeaway orders beside the details of the selected one and lets staff move an
 * order on, step by step. The takeaway store holds the orders, the selection and whether the
 * new-order dialog is open; followTakeaway keeps it current while the page is mounted. Active and
 * completed orders are both derived from that one list at each render. A tap on a row goes to
 * selectOrder, and the detail pane shows what the store then holds as selected. STATUS decides the
 * label, the badge and the wording of the next step for both panes.
 */
import { sumPayments } from '@zoltpos/pos-core/payments'
import type { ListedOrder } from '@zoltpos/pos-services/orders/bill/answers'
import { Check, Clock, Pencil, Phone, Plus } from 'lucide-react'
import { useCallback, useEffect } from 'react'
import { useTranslation } from 'react-i18next'
import { useNavigate } from 'react-router'
import { formatMoney } from '../format/money'
import { quantityText } from '../format/quantity'
import { formatElapsed, formatTime, pickupParts } from '../format/time'
import { parsePrepaidLines } from '../register/cart/bill'
import { useLineName } from '../register/cart/line-name'
import type { TextKey } from '../shell/i18n/keys'
import { Badge, type BadgeProps } from '../ui/badge'
import { Button } from '../ui/button'
import { mergeClassNames } from '../ui/class-names'
import { Places } from '../ui/places'
import { useNow } from '../ui/use-now'
import { NewTakeawayDialog } from './new-takeaway-dialog'
import {
  activeOrders,
  completedToday,
  followTakeaway,
  type Go,
  moveOn,
  openInRegister,
  selectOrder,
  type TakeawayOrder,
  type TakeawayStatus,
  useTakeawayStore,
} from './takeaway'

/**
 * The text under next labels the button that moves an order on from that status. A closed order
 * has none, and so gets no such button. Being a Record over TakeawayStatus, the table won't
 * compile if a status is added to the type but not here.
 */
const STATUS: Record<TakeawayStatus, { text: TextKey; badge: BadgeProps['variant']; next?: TextKey }> = {
  open: { text: 'takeaway.status_open', badge: 'warning', next: 'takeaway.start_prep' },
  'in-progress': { text: 'takeaway.status_in_progress', badge: 'info', next: 'takeaway.mark_ready' },
  ready: { text: 'takeaway.status_ready', badge: 'success', next: 'takeaway.delivered' },
  closed: { text: 'takeaway.status_closed', badge: 'secondary' },
}

/**
 * A listed order's status is cast, not checked, so a value outside the table can turn up. It is
 * then shown as closed and offers no next step, rather than breaking the render.
 */
const statusOf = ({ status }: ListedOrder) => STATUS[status as TakeawayStatus] ?? STATUS.closed

/** The queue at the counter: who waits, for what, and whether it is paid. */
export default function Takeaway() {
  const { t } = useTranslation()
  const navigate = useNavigate()
  // Stable between renders and without a result, as the takeaway functions need only a way to
  // change the path.
  const go = useCallback((path: string) => void navigate(path), [navigate])
  // The function itself is the effect, so what it returns becomes the cleanup. It is defined
  // outside the component and takes nothing from it, so the empty list is enough: it starts once
  // per mount.
  useEffect(followTakeaway, [])
  const { orders, selected, creating } = useTakeawayStore()
  const active = activeOrders(orders)
  const completed = completedToday(orders)
  // The selected order is a value of its own in the store, not a position in the list, so rows are
  // compared with it by id. It may stay in the detail pane even when no active row matches it. The
  // completed rows are plain text without a click handler.
  return (
    <div className="flex h-full flex-col">
      <header className="flex flex-wrap items-center gap-3 px-4 pt-4 pb-3">
        <h1 className="text-2xl font-semibold">{t('takeaway.title')}</h1>
        <Badge variant="warning" className="mr-auto">
          {t('takeaway.active_count', { count: active.length })}
        </Badge>
        <Button size="lg" onClick={() => useTakeawayStore.setState({ creating: true })}>
          <Plus className="size-5" />
          {t('takeaway.new_order')}
        </Button>
      </header>
      <div className="grid min-h-0 flex-1 grid-cols-[minmax(min(18rem,45%),2fr)_minmax(0,3fr)] gap-4 px-4 pb-4 portrait:grid-cols-1 portrait:grid-rows-2">
        <div className="min-h-0 overflow-y-auto pr-1">
          <Heading>{t('takeaway.active_orders')}</Heading>
          <Places
            className="flex flex-col gap-2"
            empty={<p className="py-6 text-muted-foreground">{t('takeaway.no_active')}</p>}
          >
            {active.map((order) => (
              <ActiveRow key={order.id} order={order} selected={order.id === selected?.id} />
            ))}
          </Places>
          {completed.length > 0 && <Heading>{t('takeaway.completed_today')}</Heading>}
          <ul>
            {completed.map((order) => (
              <li key={order.id} className="flex min-h-11 items-center gap-2 px-2 text-muted-foreground">
                <Check className="size-4 shrink-0" />
                <span className="min-w-0 flex-1 truncate">
                  {order.customer_name || t('takeaway.customer')}
                </span>
                <span className="text-sm tabular-nums">{formatTime(order.created_at)}</span>
                <span className="w-20 text-right tabular-nums">{formatMoney(order.total)}</span>
              </li>
            ))}
          </ul>
        </div>
        {selected ? (
          <TakeawayOrderDetail order={selected} go={go} />
        ) : (
          <div className="m-auto p-8 text-center">
            <p className="text-xl font-semibold">{t('takeaway.select_order')}</p>
            <p className="mt-1 text-muted-foreground portrait:hidden">{t('takeaway.select_hint')}</p>
          </div>
        )}
      </div>
      {creating && <NewTakeawayDialog go={go} />}
    </div>
  )
}

/**
 * Joins the day and the time of a stored pickup, leaving out an empty part together with its
 * space. With no day and the time 13:30 the result is just "13:30".
 */
const pickupText = (stored: string) => {
  const { day, time } = pickupParts(stored)
  return [day, time].filter(Boolean).join(' ')
}

const Heading = ({ children }: { children: string }) => (
  <h2 className="px-1 pt-3 pb-2 text-sm font-semibold text-muted-foreground">{children}</h2>
)

/**
 * Goes through statusOf, so the row and the detail pane show the same badge for the same status,
 * the fallback included.
 */
function StatusBadge({ order }: { order: ListedOrder }) {
  const { t } = useTranslation()
  const { text, badge } = statusOf(order)
  return <Badge variant={badge}>{t(text)}</Badge>
}

function ActiveRow({ order, selected }: { order: ListedOrder; selected: boolean }) {
  const { t } = useTranslation()
  // The waiting time grows although the order doesn't change, so the row needs a clock of its own
  // to render again. An interval of 30 seconds is fine enough for that.
  const now = useNow(30_000)
  const { customer_name, customer_phone, pickup_time, total, created_at } = order
  // The whole row is one button, with aria-pressed telling which order is open beside it. Pickup
  // time and phone appear only if they were given, and a missing name is replaced by a general
  // word for customer.
  return (
    <button
      type="button"
      aria-pressed={selected}
      onClick={() => void selectOrder(order)}
      className={mergeClassNames(
        'panel flex w-full flex-col gap-1 rounded-xl border px-4 py-3 text-left shadow-sm transition-colors hover:bg-accent',
        selected && 'border-primary bg-primary-soft hover:bg-primary-soft',
      )}
    >
      <span className="flex w-full items-center justify-between gap-2">
        <span className="min-w-0 truncate text-lg font-semibold">
          {customer_name || t('takeaway.customer')}
        </span>
        <StatusBadge order={order} />
      </span>
      <span className="flex w-full flex-wrap items-center gap-x-3 text-sm text-muted-foreground tabular-nums">
        {pickup_time && (
          <span className="flex items-center gap-1 font-medium text-foreground">
            <Clock className="size-4" />
            {t('takeaway.pickup_label', { time: pickupText(pickup_time) })}
          </span>
        )}
        {customer_phone && (
          <span className="flex items-center gap-1">
            <Phone className="size-4" />
            {customer_phone}
          </span>
        )}
        <span className="ml-auto">
          {formatMoney(total)} · {formatElapsed(created_at, now)}
        </span>
      </span>
    </button>
  )
}

/**
 * Shows the order as the store holds it and changes nothing itself: editing goes to the register
 * by the order's id, and the next step goes to moveOn with the whole order. Both get the navigate
 * function, since they may lead away from this page.
 */
function TakeawayOrderDetail({ order, go }: { order: TakeawayOrder; go: Go }) {
  const { t } = useTranslation()
  const { customer_name, customer_phone, pickup_time, items, total, status } = order
  // Undefined for a closed order or an unknown status, which hides the step button and leaves only
  // the one for editing.
  const { next } = statusOf(order)
  const lineName = useLineName()
  // Adds what the order records as paid to the payments kept in its prepaid lines; a missing
  // paid_amount counts as 0. The sum is capped at the total, so with a total of 20, 15 paid and 10
  // prepaid it shows 20, not 25. At 0 the line in the footer is left out.
  const paid = Math.min(total, (order.paid_amount ?? 0) + sumPayments(parsePrepaidLines(order.prepaid_lines)))
  // Items may be missing, and then the list is simply empty. Each line shows quantity times unit
  // price, so 3 at 2.50 gives 7.50, while the total below is the order's own figure and not a sum
  // of these lines. The step button is keyed by its label, so each step gets a new button element
  // and focus or a half-finished press doesn't carry over to the next step.
  return (
    <section className="panel flex min-h-0 flex-col rounded-2xl border shadow-sm">
      <header className="flex items-start justify-between gap-3 border-b px-5 py-4">
        <div className="min-w-0">
          <h2 className="truncate text-2xl font-semibold">{customer_name || t('takeaway.customer')}</h2>
          <p className="flex flex-wrap gap-x-4 text-muted-foreground tabular-nums" data-selectable>
            {customer_phone && <span>{customer_phone}</span>}
            {pickup_time && (
              <span>
                {t('takeaway.pickup')}:{' '}
                <b className="font-semibold text-foreground">{pickupText(pickup_time)}</b>
              </span>
            )}
          </p>
        </div>
        <StatusBadge order={order} />
      </header>
      <ul className="min-h-0 flex-1 overflow-y-auto px-5 py-2">
        {items?.map((line) => (
          <li key={line.id} className="flex items-baseline gap-3 border-b py-2.5 text-lg last:border-0">
            <span className="w-10 shrink-0 text-right text-muted-foreground tabular-nums">
              {quantityText(line.qty)} ×
            </span>
            <span className="min-w-0 flex-1">{lineName(line)}</span>
            <span className="tabular-nums">{formatMoney(line.qty * line.unit_price)}</span>
          </li>
        ))}
      </ul>
      <footer className="border-t px-5 py-4">
        <p className="mb-4 flex items-baseline justify-between text-xl font-semibold">
          {t('common.total')}
          <span className="text-3xl tabular-nums">{formatMoney(total)}</span>
        </p>
        {paid > 0 && (
          <p className="-mt-3 mb-4 flex items-baseline justify-between font-medium text-success-ink">
            {t('pos.split_already_paid')}
            <span className="tabular-nums">{formatMoney(paid)}</span>
          </p>
        )}
        <div className="flex gap-3 *:h-14 *:min-w-0 *:flex-1 *:shrink *:whitespace-normal *:px-2 *:text-base *:leading-tight">
          <Button variant="outline" onClick={() => openInRegister(go, order.id)}>
            <Pencil className="size-4" />
            {t('takeaway.edit_order')}
          </Button>
          {next && (
            <Button
              key={next}
              variant={status === 'ready' ? 'success' : 'default'}
              onClick={() => void moveOn(go, order)}
            >
              {status === 'ready' && <Check className="size-5" />}
              {t(next)}
            </Button>
          )}
        </div>
      </footer>
    </section>
  )
}
