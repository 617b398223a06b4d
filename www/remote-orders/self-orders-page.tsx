/*
 * Lists the orders that guests placed from their tables, one card each, with buttons to edit,
 * accept or reject. The page loads them through `selfBoard` at an interval, while each card looks
 * up the intake entry saved under its order's id. That entry decides what a card offers: without
 * one the order is still open to changes, with one its acceptance has begun and can just be
 * resumed.
 */
import type { SelfOrder } from '@zoltpos/cloud-sync/orders/incoming'
import { Check, Pencil, X } from 'lucide-react'
import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import { useStore } from 'zustand'
import { parseServerTimestamp } from '../format/time'
import { intakeEntryState } from '../state/intake'
import { Button } from '../ui/button'
import { useNow } from '../ui/use-now'
import { useBoard, useEntry } from './board'
import { BoardFrame, Notice, OrderCard, OrderTotal, WebLines } from './board-frame'
import { EditSelfOrderDialog } from './edit-self-order'
import { rejectSelfOrder, selfBoard, validateSelfOrder } from './self-orders'

const POLL_MS = 30_000

/** What guests ordered from their table; nothing is cooked before somebody accepts it. */
export default function SelfOrders() {
  const { t } = useTranslation()
  // Holds the order itself and not its id, so the dialog keeps showing what it was opened with
  // even if the board's list changes. It also pauses the board below.
  const [editing, setEditing] = useState<SelfOrder | null>(null)
  const { orders, loading, failed } = useBoard(selfBoard, POLL_MS, {
    domains: ['selforder'],
    paused: !!editing,
  })
  return (
    <>
      <BoardFrame
        title={t('selforder.title')}
        count={orders.length}
        loading={loading}
        failed={failed}
        onRefresh={() => void selfBoard.load()}
        empty={t('selforder.empty')}
        emptyHint={t('selforder.empty_hint')}
      >
        {orders.map((order) => (
          <SelfOrderCard key={order.id} order={order} onEdit={() => setEditing(order)} />
        ))}
      </BoardFrame>
      {editing && <EditSelfOrderDialog order={editing} onClose={() => setEditing(null)} />}
    </>
  )
}

function SelfOrderCard({ order, onEdit }: { order: SelfOrder; onEdit: () => void }) {
  const { t } = useTranslation()
  // True while an order of this board is being handled, whichever it is, so the buttons of the
  // other cards are locked as well.
  const busy = useStore(selfBoard.store, (board) => board.busyId !== null)
  // Once an entry exists, `validateSelfOrder` goes on with the items saved in it and ignores an
  // edit. Editing and rejecting are therefore disabled, and the accept button changes its text to
  // resume.
  const entry = useEntry('self', order.id)
  const { table_name, table_id, created_at, items, note, total } = order
  return (
    <OrderCard
      tone="waiting"
      title={table_name || (table_id ? `${t('selforder.table')} ${table_id}` : t('selforder.no_table'))}
      aside={<Age since={created_at} />}
      actions={
        <>
          <Button
            variant="outline"
            className="max-w-14 px-0"
            aria-label={t('selforder.edit')}
            disabled={busy || !!entry}
            onClick={onEdit}
          >
            <Pencil className="size-5" />
          </Button>
          <Button disabled={busy} onClick={() => void validateSelfOrder(order)}>
            <Check className="size-5" />
            {t(entry ? 'selforder.resume' : 'selforder.validate')}
          </Button>
          <Button
            variant="outline"
            className="max-w-14 px-0"
            aria-label={t('delivery.reject')}
            disabled={busy || !!entry}
            onClick={() => void rejectSelfOrder(order)}
          >
            <X className="size-5 text-destructive-ink" />
          </Button>
        </>
      }
    >
      <ul>
        <WebLines lines={items} />
      </ul>
      {note && <Notice>{note}</Notice>}
      <OrderTotal label={t('common.total')} total={total} />
      {intakeEntryState(entry) === 'incomplete' && <Notice tone="error">{t('selforder.incomplete')}</Notice>}
    </OrderCard>
  )
}

/**
 * Whole minutes, rounded down: 59 seconds show as just now, 90 seconds as 1 minute. A time
 * slightly ahead of this device's clock gives a negative number and also shows as just now.
 */
function Age({ since }: { since: string }) {
  const { t } = useTranslation()
  const now = useNow(30_000)
  const minutes = Math.floor((now - parseServerTimestamp(since).getTime()) / 60_000)
  // A timestamp that can't be read becomes NaN through the subtraction; nothing is shown then.
  if (Number.isNaN(minutes)) return null
  return (
    <span className="text-muted-foreground">
      {minutes < 1 ? t('selforder.now') : t('selforder.minutes', { count: minutes })}
    </span>
  )
}
