/*
 * Shows the web shop's orders as cards and offers the steps that fit their state: confirm while
 * pending, ready after that, besides rejecting and moving the pickup time. Status and times come
 * from the online board, while the journal entry adds what this till knows, such as an unfinished
 * attempt or a cancelled receipt. The buttons hand over to the functions of the online module.
 * Those change the board when they succeed, and the cards are redrawn from it without a state of
 * their own.
 */
import type { OnlineOrder } from '@zoltpos/cloud-sync/orders/incoming'
import { Check, X } from 'lucide-react'
import { useTranslation } from 'react-i18next'
import { useStore } from 'zustand'
import { formatMoney } from '../format/money'
import { pickupParts } from '../format/time'
import { intakeEntryState } from '../state/intake'
import { Badge, type BadgeProps } from '../ui/badge'
import { Button } from '../ui/button'
import { mergeClassNames } from '../ui/class-names'
import { useBoard, useEntry } from './board'
import { BoardFrame, Notice, OrderCard, OrderRow, OrderTotal, WebLines } from './board-frame'
import {
  answerOnlineOrder,
  confirmOnlineOrder,
  couponDiscount,
  deferOnlineOrder,
  mayReject,
  onlineBoard,
} from './online'

const POLL_MS = 30_000
/**
 * The type demands a badge for each known status. The card still falls back to 'secondary', in
 * case the server sends one that isn't listed here.
 */
const BADGES: Record<OnlineOrder['status'], BadgeProps['variant']> = {
  pending: 'warning',
  confirmed: 'info',
  ready: 'success',
  rejected: 'destructive',
}

/** Orders from the shop's web page, to be fetched at an hour. */
export default function OnlinePickup() {
  const { t } = useTranslation()
  const { orders, loading, failed } = useBoard(onlineBoard, POLL_MS, { domains: ['online'] })
  // The title counts pending orders only, while the list also holds those already confirmed that
  // wait to be fetched.
  return (
    <BoardFrame
      title={t('online.title')}
      count={orders.filter(({ status }) => status === 'pending').length}
      loading={loading}
      failed={failed}
      onRefresh={() => void onlineBoard.load()}
      empty={t('online.empty')}
    >
      {orders.map((order) => (
        <OnlineCard key={order.id} order={order} />
      ))}
    </BoardFrame>
  )
}

/**
 * A cancelled receipt outweighs the status: confirm and ready both go, the row for a later pickup
 * is hidden, and the reject button grows from a bare icon to full width with its text, as the one
 * step left.
 */
function OnlineCard({ order }: { order: OnlineOrder }) {
  const { t } = useTranslation()
  // Work on any order locks the buttons of all cards, not just those of its own.
  const busy = useStore(onlineBoard.store, (board) => board.busyId !== null)
  // For a pending order an entry means that confirming has begun. The button then resumes it, and
  // the buttons for a later pickup are disabled: `confirmOnlineOrder` goes on with the existing
  // entry and would ignore a new time.
  const entry = useEntry('online', order.id)
  const { status, customer_name, customer_phone, pickup_at, items, note, total, coupon_code, deferred } =
    order
  // Chooses between the two main buttons. They have different keys, so React puts in a new button
  // instead of giving the pressed one another action.
  const pending = status === 'pending'
  // Its guest hears of it as soon as the back office does.
  const isCancelled = entry?.outcome === 'cancelled'
  // Zero without a coupon code, and then no coupon row is drawn. The row only informs: the total
  // below is shown as it came and isn't reduced by it here.
  const discount = couponDiscount(order)
  // Taken from the board's order, where a deferral has already replaced the time, so the card
  // shows the new hour. The day is drawn only when there is one.
  const pickup = pickupParts(pickup_at)
  return (
    <OrderCard
      tone={pending ? 'waiting' : undefined}
      title={customer_name || t('online.customer')}
      detail={<span data-selectable>{customer_phone}</span>}
      aside={
        <>
          <b className="text-2xl font-semibold leading-none tabular-nums">{pickup.time}</b>
          {pickup.day && <span className="tabular-nums">{pickup.day}</span>}
          {deferred && <span className="text-warning-ink">{t('online.deferred')}</span>}
          <Badge variant={BADGES[status] ?? 'secondary'}>{t(`online.status_${status}`)}</Badge>
        </>
      }
      actions={
        <>
          {isCancelled ? null : pending ? (
            <Button key="confirm" disabled={busy} onClick={() => void confirmOnlineOrder(order)}>
              <Check className="size-5" />
              {t(entry ? 'online.resume' : 'online.confirm')}
            </Button>
          ) : (
            <Button
              key="ready"
              variant="success"
              disabled={busy}
              onClick={() => void answerOnlineOrder(order, 'ready')}
            >
              <Check className="size-5" />
              {t('online.ready')}
            </Button>
          )}
          <Button
            variant="outline"
            className={isCancelled ? undefined : 'max-w-14 px-0'}
            aria-label={t('delivery.reject')}
            disabled={busy || !mayReject(entry)}
            onClick={() => void answerOnlineOrder(order, 'reject')}
          >
            <X className="size-5 text-destructive-ink" />
            {isCancelled && t('delivery.reject')}
          </Button>
        </>
      }
    >
      <ul>
        <WebLines lines={items} />
        {discount > 0 && (
          <OrderRow name={t('online.coupon', { code: coupon_code })} amount={`−${formatMoney(discount)}`} />
        )}
      </ul>
      {note && <Notice>{note}</Notice>}
      <OrderTotal label={t('common.total')} total={total} />
      {isCancelled && <Notice tone="error">{t('delivery.cancelled_hint')}</Notice>}
      {pending && !isCancelled && intakeEntryState(entry) === 'incomplete' && (
        <Notice tone="error">{t('online.incomplete')}</Notice>
      )}
      <div className={mergeClassNames('flex items-center gap-2', isCancelled && 'hidden')}>
        <span className="mr-auto text-sm text-muted-foreground">{t('online.defer')}</span>
        {[15, 30, 60].map((minutes) => (
          <Button
            key={minutes}
            variant="secondary"
            className="h-touch px-3 tabular-nums"
            disabled={busy || (pending && !!entry)}
            onClick={() => void deferOnlineOrder(order, minutes)}
          >
            +{minutes}m
          </Button>
        ))}
      </div>
    </OrderCard>
  )
}
