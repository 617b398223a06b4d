/*
 * Shows kiosk orders in two stages: cards for those still to be taken over, and above them a list
 * of those taken over that wait to be rung up. The cards come from the kiosk board, the upper list
 * from the journal of injected orders. Taking an order saves a record in the journal, which puts
 * it on the upper list, and its card goes once the kiosk side has acknowledged it. Ringing up then
 * leads to the till's payment page.
 */
import type { KioskOrder } from '@zoltpos/cloud-sync/orders/incoming'
import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import { useNavigate } from 'react-router'
import { useStore } from 'zustand'
import { formatMoney } from '../format/money'
import { parseServerTimestamp } from '../format/time'
import { intakeEntryState, useInjectedOrdersStore } from '../state/intake'
import { Button } from '../ui/button'
import { ListRow } from '../ui/list-row'
import { useRested } from '../ui/resting-hand'
import { Switch } from '../ui/switch'
import { useNow } from '../ui/use-now'
import { useBoard, useEntry } from './board'
import { BoardFrame, Notice, OrderCard, OrderRow } from './board-frame'
import {
  buildKioskLines,
  isAutoTake,
  isMismatch,
  kioskBoard,
  ringUpKioskOrder,
  setAutoTake,
  takeKioskOrder,
  toRingUp,
  trackerNote,
} from './kiosk'

/**
 * Shorter than the 30 seconds of the delivery and online pages. With automatic taking on, a read
 * is also what starts the next takeover.
 */
const POLL_MS = 8_000

/** Orders that were paid on a kiosk: taken over for the kitchen, then rung up. */
export default function KioskOrders() {
  const { t } = useTranslation()
  const { orders, loading, failed } = useBoard(kioskBoard, POLL_MS)
  // Holds only what the switch shows. The function itself is passed, so the stored setting is read
  // once, on mount; the board reads the stored one again with each load.
  const [auto, setAuto] = useState(isAutoTake)
  const entries = useRested(useInjectedOrdersStore((journal) => journal.entries))
  // While something waits here the page isn't empty even without cards, so the text and the hint
  // for an empty board are held back.
  const taken = toRingUp(entries)
  return (
    <BoardFrame
      title={t('kiosk.title')}
      count={orders.length}
      loading={loading}
      failed={failed}
      onRefresh={() => void kioskBoard.load()}
      tools={
        <Switch
          on={auto}
          label={t('kiosk.auto')}
          className="w-auto px-2"
          onChange={(on) => {
            // Both calls are needed: the first moves the switch, the second stores the choice and
            // reads the board at once. Switching on can therefore take a waiting order without the
            // next poll.
            setAuto(on)
            setAutoTake(on)
          }}
        />
      }
      above={taken.length > 0 && <ToRingUpList taken={taken} />}
      empty={taken.length ? '' : t('kiosk.empty')}
      emptyHint={taken.length ? undefined : t('kiosk.empty_hint')}
    >
      {orders.map((order) => (
        <KioskCard key={order.id} order={order} />
      ))}
    </BoardFrame>
  )
}

function useServiceText() {
  const { t } = useTranslation()
  // Any service other than 'dine_in' reads as takeaway. An order without a tracker gives an empty
  // note, which the filter removes so that no separator is left dangling.
  return (service: string, tracker?: string | null) =>
    [t(service === 'dine_in' ? 'kiosk.dine_in' : 'kiosk.takeaway'), trackerNote(tracker)]
      .filter(Boolean)
      .join(' · ')
}

function ToRingUpList({ taken }: { taken: ReturnType<typeof toRingUp> }) {
  const { t } = useTranslation()
  // `ringUpKioskOrder` is a plain function and can't use hooks, so the list gets the navigation
  // here and hands it in.
  const navigate = useNavigate()
  const serviceText = useServiceText()
  return (
    <section className="panel mb-4 rounded-2xl border p-2 shadow-sm">
      <h2 className="px-3 pt-2 pb-1 text-sm font-semibold text-muted-foreground">{t('kiosk.to_collect')}</h2>
      {taken.map((order) => (
        <ListRow
          key={order.localOrderId}
          leading={<b className="min-w-12 text-xl font-semibold tabular-nums">{order.number}</b>}
          title={serviceText(order.service, order.tracker)}
          detail={`${formatMoney(order.paid)} · ${order.card || t('kiosk.card')}`}
          trailing={
            <Button size="lg" onClick={() => ringUpKioskOrder((path) => void navigate(path), order)}>
              {t('kiosk.collect')}
            </Button>
          }
        />
      ))}
    </section>
  )
}

/**
 * The rows come from the same `buildKioskLines` that a new takeover uses, so the card shows what
 * the till will get. A line with a parent is an addon: it is indented and marked "+" instead of a
 * quantity. Its amount covers the whole line, so one addon at 0.50 on each of 2 dishes shows 1.00.
 */
function KioskCard({ order }: { order: KioskOrder }) {
  const { t } = useTranslation()
  // One order is handled at a time: a `busyId` of any order disables the button on every card.
  const busyId = useStore(kioskBoard.store, (board) => board.busyId)
  const serviceText = useServiceText()
  // An entry for an order that is still listed means that a takeover has begun before. The button
  // then offers to resume, and `takeKioskOrder` goes on with that entry.
  const entry = useEntry('kiosk', order.id)
  const { order_number, service, tracker, payment, kiosk_name, paid_amount, paid_at, items } = order
  return (
    <OrderCard
      title={<span className="text-2xl tabular-nums">{order_number}</span>}
      detail={serviceText(service, tracker)}
      aside={<Age since={paid_at} />}
      actions={
        <Button disabled={busyId !== null} onClick={() => void takeKioskOrder(order)}>
          {t(entry ? 'kiosk.resume' : 'kiosk.take')}
        </Button>
      }
    >
      <ul>
        {buildKioskLines(items).map(({ name, qty, unit_price, note, parent }, at) => (
          <OrderRow
            // biome-ignore lint/suspicious/noArrayIndexKey: the lines stay in their order.
            key={at}
            qty={parent === undefined ? `${qty}×` : '+'}
            name={name}
            note={note}
            amount={formatMoney(qty * unit_price)}
            level={parent === undefined ? 0 : 1}
          />
        ))}
      </ul>
      <p className="flex items-baseline justify-between border-t pt-2">
        <span className="text-sm text-muted-foreground">
          {[payment?.card_label || t('kiosk.card'), kiosk_name].filter(Boolean).join(' · ')}
        </span>
        <b className="text-xl font-semibold tabular-nums">{formatMoney(paid_amount)}</b>
      </p>
      {isMismatch(order) && <Notice>{t('kiosk.mismatch')}</Notice>}
      {intakeEntryState(entry) === 'incomplete' && <Notice tone="error">{t('kiosk.incomplete')}</Notice>}
    </OrderCard>
  )
}

function Age({ since }: { since?: string | null }) {
  const { t } = useTranslation()
  const now = useNow(30_000)
  // Rounded down: 59 seconds give 0 and read as "now", 119 seconds give 1. A server clock that
  // runs ahead gives a negative number, and an unreadable time gives NaN; neither is >= 1, so both
  // read as "now" too.
  const minutes = Math.floor((now - parseServerTimestamp(since).getTime()) / 60_000)
  return (
    <span className="text-muted-foreground">
      {minutes >= 1 ? t('kiosk.minutes', { count: minutes }) : t('kiosk.now')}
    </span>
  )
}
