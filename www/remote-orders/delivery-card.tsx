/*
 * Draws one delivery order as a card: its status, lines, fees, total, address, warnings and the
 * buttons that fit its state. The order comes in as a prop, while the journal entry, the catalogue
 * and the busy flag are read from their stores by the parts that need them. Which buttons appear
 * is decided by `actionsOf`, and a tap goes to the functions of the delivery board, so the card
 * itself keeps only whether a reason for rejecting is being chosen.
 */
import type { DeliveryModifier, DeliveryOrder } from '@zoltpos/cloud-sync/orders/incoming'
import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import { useNavigate } from 'react-router'
import { useStore } from 'zustand'
import { formatMoney } from '../format/money'
import { formatTime } from '../format/time'
import { feeLabel } from '../intake/delivery-lines'
import type { TextKey } from '../shell/i18n/keys'
import { deliveryPlatformLabel, unmatchedDeliveryLines } from '../state/delivery'
import { Badge, type BadgeProps } from '../ui/badge'
import { Button } from '../ui/button'
import { useNow } from '../ui/use-now'
import { useEntry } from './board'
import { Notice, OrderCard, OrderRow, OrderTotal } from './board-frame'
import {
  acceptOrder,
  actionsOf,
  deliveryBoard,
  hideOrder,
  isInjected,
  minutesLeft,
  rejectOrder,
  reportStage,
  resumeKitchen,
  ringUpDelivery,
  stands,
  startPreparing,
  useDeliveryPage,
} from './delivery-board'

/**
 * A status that isn't listed gets the neutral badge.
 */
const BADGES: Record<string, BadgeProps['variant']> = {
  placed: 'warning',
  accepted: 'info',
  confirmed: 'success',
  canceled: 'destructive',
  rejected: 'destructive',
}

export function DeliveryCard({ order }: { order: DeliveryOrder }) {
  const { t, i18n } = useTranslation()
  const {
    display_id,
    customer,
    platform,
    status,
    tabletless,
    note,
    cutlery_note,
    fees,
    discount = 0,
    total,
  } = order
  const over = status === 'canceled' || status === 'rejected'
  // The key is put together at run time, so the type can't vouch for it. It is looked up before
  // use, and a status without a translation is shown as it came.
  const statusKey = `delivery.status_${status}`
  return (
    <OrderCard
      tone={over ? 'urgent' : status === 'placed' && tabletless ? 'waiting' : undefined}
      title={[`#${display_id}`, customer].filter(Boolean).join(' · ')}
      detail={deliveryPlatformLabel(platform)}
      aside={
        <>
          <Badge variant={BADGES[status] ?? 'secondary'}>
            {i18n.exists(statusKey) ? t(statusKey as TextKey) : status}
          </Badge>
          {status === 'placed' && tabletless && order.asap && <Countdown order={order} />}
        </>
      }
      actions={<Actions order={order} />}
    >
      {!order.asap && order.start_preparing_at && !over && (
        <Notice tone="info">
          {t('delivery.scheduled')} · {t('delivery.start_at', { time: formatTime(order.start_preparing_at) })}
        </Notice>
      )}
      <ul>
        <Items items={order.items ?? []} discounted={discount > 0} />
        {fees?.map(({ code, amount }) => (
          <OrderRow key={code} name={t(feeLabel(code))} amount={formatMoney(amount)} />
        ))}
        {discount > 0 && <OrderRow name={t('delivery.discount')} amount={`−${formatMoney(discount)}`} />}
      </ul>
      {note && <Notice>{note}</Notice>}
      {cutlery_note && (
        <p className="text-sm">
          {t('delivery.cutlery')} : {cutlery_note}
        </p>
      )}
      <OrderTotal label={t('common.total')} total={total} />
      <Address order={order} />
      <Warnings order={order} />
    </OrderCard>
  )
}

function Countdown({ order }: { order: DeliveryOrder }) {
  const { t } = useTranslation()
  // `?? undefined` turns a null limit into a missing one, so that the default of 10 minutes
  // applies. Null itself would count as 0 in the sum and make the order overdue from its first
  // moment.
  const left = minutesLeft(order.created_at, useNow(15_000), order.reply_limit_minutes ?? undefined)
  if (left === null) return null
  // From 3 minutes down the text turns red; at 0 it says overdue instead of a number.
  return (
    <span className={left <= 3 ? 'font-semibold text-destructive-ink' : 'text-muted-foreground'}>
      {left > 0 ? t('delivery.remaining', { min: left }) : t('delivery.overdue')}
    </span>
  )
}

/**
 * Calls itself for the modifiers of each line, one level deeper each time, until a line has none.
 * Only level 0 shows an amount; deeper lines show quantity and name.
 */
function Items({
  items,
  discounted,
  level = 0,
}: {
  items: DeliveryModifier[]
  discounted: boolean
  level?: number
}) {
  return items.map((item, at) => {
    const { name, qty, unit_price = 0, gross_total = 0, discount = 0, modifiers } = item
    // A discounted line shows both prices: a gross total of 12 with a discount of 2 gives a struck
    // 12 and then 10. This needs a discount on the order as well as on the line; otherwise
    // quantity times unit price is shown, 2 × 4.50 as 9.00.
    const amount =
      discounted && discount > 0 ? (
        <>
          <s className="text-muted-foreground">{formatMoney(gross_total)}</s>{' '}
          {formatMoney(gross_total - discount)}
        </>
      ) : (
        formatMoney(qty * unit_price)
      )
    return (
      // biome-ignore lint/suspicious/noArrayIndexKey: a dish may come twice, and lines stay in their order.
      <li key={at}>
        <ul>
          <OrderRow qty={`${qty}×`} name={name} amount={level === 0 && amount} level={level} />
          {modifiers && <Items items={modifiers} discounted={discounted} level={level + 1} />}
        </ul>
      </li>
    )
  })
}

function Address({ order }: { order: DeliveryOrder }) {
  const { t } = useTranslation()
  const address = order.delivery_address
  if (!address) return null
  const { name, line, phone, code, notes } = address
  // Empty parts are left out together with their separator: without a code the phone stands alone,
  // and without both the whole line is gone.
  return (
    <p className="text-sm text-muted-foreground" data-selectable>
      <span className="font-medium text-foreground">
        {[t('delivery.address'), name].filter(Boolean).join(' · ')}
      </span>
      {[line, [phone, code].filter(Boolean).join(' · '), notes].filter(Boolean).map((text) => (
        <span key={text} className="block">
          {text}
        </span>
      ))}
    </p>
  )
}

/** Everything that somebody has to know before they cook or ring up. */
function Warnings({ order }: { order: DeliveryOrder }) {
  const { t } = useTranslation()
  const { products, combos } = useDeliveryPage((page) => page.catalogue)
  // Subscribed, so the warnings follow when the journal notes an outcome or confirmed rates.
  const entry = useEntry('delivery', order.id)
  // Only a negative mismatch is told, and its sign is turned for the text: −1.50 is shown as 1.50.
  const { status, cash_due = 0, total_mismatch = 0, paid, tabletless, handled_elsewhere, asap } = order
  const over = status === 'canceled' || status === 'rejected'
  // Unmatched lines matter only where somebody here still has to give a rate. Ended orders, those
  // of another till and those with confirmed rates are left out.
  const unmatched =
    over || handled_elsewhere || entry?.vatConfirmed ? [] : unmatchedDeliveryLines(order, products, combos)
  return (
    <>
      {cash_due > 0 && <Notice>{t('delivery.cash_due', { amount: formatMoney(cash_due) })}</Notice>}
      {total_mismatch < 0 && (
        <Notice>{t('delivery.total_mismatch', { amount: formatMoney(-total_mismatch) })}</Notice>
      )}
      {unmatched.length > 0 && <Notice>{t('delivery.unmatched', { items: unmatched.join(', ') })}</Notice>}
      {(status === 'canceled' || entry?.outcome === 'cancelled') && (
        <Notice tone="error">{t(paid ? 'delivery.cancelled_paid' : 'delivery.cancelled_hint')}</Notice>
      )}
      {status === 'placed' && !tabletless && <Notice tone="info">{t('delivery.tablet')}</Notice>}
      {status === 'accepted' && !asap && !tabletless && (
        <Notice tone="info">{t('delivery.confirm_on_tablet')}</Notice>
      )}
      {stands(order) && handled_elsewhere && <Notice tone="info">{t('delivery.other_till')}</Notice>}
    </>
  )
}

/**
 * The keys are the codes sent with the rejection, so renaming one changes what the platform is
 * told. The buttons appear in this order.
 */
const REASONS = {
  busy: 'delivery.reason_busy',
  ingredient_unavailable: 'delivery.reason_ingredient',
  closing_early: 'delivery.reason_closing',
  other: 'delivery.reason_other',
} as const satisfies Record<string, TextKey>

function Actions({ order }: { order: DeliveryOrder }) {
  const { t } = useTranslation()
  const navigate = useNavigate()
  // True while any order is being answered, not just this one. The board would silently ignore a
  // second action, so the buttons are disabled on all cards.
  const busy = useStore(deliveryBoard.store, (board) => board.busyId !== null)
  const [rejecting, setRejecting] = useState(false)
  const entry = useEntry('delivery', order.id)
  // `isInjected` reads the journal without subscribing. The `useEntry` above draws this part again
  // when the entry changes, and so keeps its answer up to date.
  const action = actionsOf(order, isInjected(order), entry?.outcome)
  if (rejecting)
    return (
      <>
        <p className="flex min-h-0! basis-full! items-center font-medium">{t('delivery.reason_title')}</p>
        {Object.entries(REASONS).map(([code, name]) => (
          <Button
            key={code}
            variant="outline"
            className="min-w-32 whitespace-normal"
            disabled={busy}
            onClick={() => {
              // Closed before the answer is known: the normal buttons return at once, disabled
              // while the rejection is under way. If it is refused, they are there to try again.
              setRejecting(false)
              void rejectOrder(order, code)
            }}
          >
            {t(name)}
          </Button>
        ))}
        <Button variant="secondary" className="basis-full!" onClick={() => setRejecting(false)}>
          {t('delivery.cancel')}
        </Button>
      </>
    )
  switch (action) {
    case 'answer':
      return (
        <>
          <Button disabled={busy} onClick={() => acceptOrder(order)}>
            {t('delivery.accept')}
          </Button>
          <Button variant="outline" disabled={busy} onClick={() => setRejecting(true)}>
            {t('delivery.reject')}
          </Button>
        </>
      )
    case 'confirm':
      // The key ties the button to its action. Without it React would keep the same element when
      // 'confirm' gives way to 'resume' in this place, and focus or a press under way would carry
      // over to a different action.
      return (
        <Button key={action} disabled={busy} onClick={() => startPreparing(order)}>
          {t('delivery.confirm')}
        </Button>
      )
    case 'resume':
      return (
        <Button key={action} disabled={busy} onClick={() => resumeKitchen(order)}>
          {t('delivery.resume_kitchen')}
        </Button>
      )
    case 'collect':
      // Deliveroo stages can be reported while the order still has to be paid; both stand side by
      // side.
      return (
        <>
          {order.platform === 'deliveroo' && <Stages order={order} busy={busy} />}
          <Button disabled={busy} onClick={() => void ringUpDelivery((path) => void navigate(path), order)}>
            {t('delivery.collect')}
          </Button>
        </>
      )
    case 'report':
      // Nothing is left to ring up, so the stages stand alone.
      return <Stages order={order} busy={busy} />
    case 'hide':
      // Not disabled while the board is busy: hiding only changes the list of hidden ids on this
      // device and tells the platform nothing.
      return (
        <Button key={action} variant="secondary" onClick={() => hideOrder(order.id)}>
          {t('delivery.hide')}
        </Button>
      )
    default:
      return null
  }
}

/**
 * Offers only steps forward. Without a stage, or with 'in_kitchen', both "soon" and "ready" are
 * shown, so "soon" may be skipped. After 'ready_for_collection_soon' only "ready" is left, after
 * 'ready_for_collection' only "collected", and after 'collected' nothing.
 */
function Stages({ order, busy }: { order: DeliveryOrder; busy: boolean }) {
  const { t } = useTranslation()
  const stage = order.prep_stage ?? ''
  const stages: [shown: boolean, name: TextKey, next: string][] = [
    [!stage || stage === 'in_kitchen', 'delivery.prep_soon', 'ready_for_collection_soon'],
    [!['ready_for_collection', 'collected'].includes(stage), 'delivery.prep_ready', 'ready_for_collection'],
    [stage === 'ready_for_collection', 'delivery.prep_collected', 'collected'],
  ]
  // A step that isn't shown yields false, which React draws as nothing.
  return stages.map(
    ([shown, name, next]) =>
      shown && (
        <Button
          key={next}
          variant="outline"
          className="min-w-36 whitespace-normal"
          disabled={busy}
          onClick={() => void reportStage(order, next)}
        >
          {t(name)}
        </Button>
      ),
  )
}
