/*
 * Draws one table as a card and supplies the state colours, state texts and the useTableView hook.
 * The hook joins the table with its peer entry and its booking mark and passes them to tableView;
 * the resulting kind then picks the colours, the badge text, the details and the extra button. A
 * tap on the card goes to onOpen, while the delete button of a free table opens a dialog through
 * the floor store.
 */
import type { ListedTable } from '@zoltpos/pos-services/tables/tables'
import { Trash2, Users } from 'lucide-react'
import { memo } from 'react'
import { useTranslation } from 'react-i18next'
import { formatMoney } from '../format/money'
import { formatElapsed } from '../format/time'
import type { TextKey } from '../shell/i18n/keys'
import { type PeerTable, usePeerTablesStore } from '../state/peer-tables'
import { Badge, type BadgeProps } from '../ui/badge'
import { Button } from '../ui/button'
import { mergeClassNames } from '../ui/class-names'
import { useNow } from '../ui/use-now'
import { markOf, useBookingStore } from './booking-link'
import { openDialog } from './floor'
import { type BookingMark, type TableKind, type TableView, tableView } from './state'

/** The ground, the edge and the badge of each state, the same on tiles and on the map. */
export const LOOKS: Record<TableKind, { tile: string; badge: BadgeProps['variant'] }> = {
  free: { tile: 'bg-card border-border', badge: 'outline' },
  reserved: { tile: 'bg-warning-soft border-warning/50', badge: 'warning' },
  occupied: { tile: 'bg-primary-soft border-primary/45', badge: 'default' },
  elsewhere: { tile: 'bg-info-soft border-info/40 border-dashed', badge: 'info' },
  ready: { tile: 'bg-success-soft border-success/60', badge: 'success' },
}

/**
 * A table occupied on a peer reads the same as one occupied here, and the look alone tells them
 * apart. The satisfies clause demands a text for each kind yet keeps the literal keys.
 */
export const STATES = {
  free: 'common.free',
  reserved: 'tbl.reserved',
  occupied: 'common.occupied',
  elsewhere: 'common.occupied',
  ready: 'tables.ready_status',
} as const satisfies Record<TableKind, TextKey>

/** What the till knows of one table; a change of another table draws nothing anew. */
export function useTableView(table: ListedTable) {
  // Selects one entry and not the whole map, since a selector's result decides whether zustand
  // draws the component again.
  const peer = usePeerTablesStore((peers) => peers.tables.get(table.id))
  const mark = useBookingStore((bookings) => markOf(table, bookings))
  return { peer, mark, view: tableView(table, peer, mark) }
}

interface TableCardProps {
  table: ListedTable
  /**
   * The card passes pay as true from the checkout button and leaves it out for a tap elsewhere on
   * the card.
   */
  onOpen: (table: ListedTable, pay?: boolean) => void
}

/**
 * memo compares the props by identity, so the parent has to pass the same onOpen function between
 * renders, or each card is drawn again with it. Changes of peers and bookings still arrive,
 * through the hook.
 */
export const TableCard = memo(function TableCard({ table, onOpen }: TableCardProps) {
  const { t } = useTranslation()
  const { peer, mark, view } = useTableView(table)
  const { kind, openBills } = view
  const state = t(STATES[kind])
  // One button lies over the whole card, and the text blocks let pointer events through to it. The
  // checkout and delete buttons are siblings and not children of it, as buttons may not be nested;
  // they are positioned and come later, so they lie on top and take their own taps. The guest
  // count is left out when missing or zero: 2 guests at 4 seats read "2 / 4", an empty table just
  // "4".
  return (
    <div
      className={mergeClassNames(
        'relative flex h-full min-h-36 flex-col rounded-2xl border-2 p-3 shadow-sm transition-transform has-[>button:active]:scale-[.98]',
        LOOKS[kind].tile,
      )}
    >
      <button
        type="button"
        aria-label={`${table.name}, ${state}`}
        className="absolute inset-0 rounded-2xl"
        onClick={() => onOpen(table)}
      />
      <div className="pointer-events-none flex items-start justify-between gap-2">
        <span className="min-w-0 truncate text-xl font-semibold leading-tight">{table.name}</span>
        <Badge
          variant={LOOKS[kind].badge}
          className={mergeClassNames('mt-0.5 shrink-0', kind === 'ready' && 'animate-breathe')}
        >
          {state}
        </Badge>
      </div>
      <span className="pointer-events-none mt-0.5 flex flex-wrap items-center gap-1 text-sm text-muted-foreground tabular-nums">
        <Users className="size-4" />
        {[table.order?.guests, table.seats].filter(Boolean).join(' / ')}
        {openBills > 1 && (
          <Badge variant="destructive" title={t('tables.conflict_title')} className="ml-auto">
            {t('tables.conflict_badge', { count: openBills })}
          </Badge>
        )}
      </span>
      <div className="pointer-events-none mt-auto pt-2">
        <Details table={table} view={view} peer={peer} mark={mark} />
      </div>
      {kind === 'ready' && (
        <Button
          variant="success"
          className="relative mt-2 h-auto min-h-touch w-full whitespace-normal px-2"
          onClick={() => onOpen(table, true)}
        >
          {t('tables.checkout_now')}
        </Button>
      )}
      {kind === 'free' && (
        <Button
          variant="ghost"
          size="icon"
          aria-label={t('tables.delete_table_label')}
          className="absolute right-1 bottom-1 size-touch text-muted-foreground/70"
          onClick={() => openDialog({ kind: 'delete', table })}
        >
          <Trash2 className="size-4" />
        </Button>
      )}
    </div>
  )
})

/**
 * The peer and the mark are handed down from the card, so that Details needs no store
 * subscriptions of its own.
 */
interface DetailsProps {
  table: ListedTable
  view: TableView
  peer?: PeerTable
  mark?: BookingMark
}

function Details({ table, view, peer, mark }: DetailsProps) {
  const { t } = useTranslation()
  // An own order comes first, even if a peer also has the table, in the same precedence as the
  // kind. The large amount is what is still due and the small one what has been paid: a total of
  // 50 with 20 paid shows 30 and, below it, −20.
  if (table.order)
    return (
      <>
        <p className="flex items-end justify-between gap-2">
          <span className="text-lg font-semibold leading-none tabular-nums">{formatMoney(view.due)}</span>
          <Elapsed since={table.order.created_at} />
        </p>
        {view.paid > 0 && (
          <p
            className="mt-1 text-sm text-success-ink tabular-nums"
            title={t('tables.partially_paid', { amount: formatMoney(view.paid) })}
          >
            −{formatMoney(view.paid)}
          </p>
        )}
      </>
    )
  // The peer's total, name and item count may each be missing, and a missing part is dropped
  // together with its separator. An item count of 0 is dropped too.
  if (view.kind === 'elsewhere')
    return (
      <>
        {peer?.total !== undefined && (
          <p className="text-lg font-semibold leading-none tabular-nums">{formatMoney(peer.total)}</p>
        )}
        <p className="mt-1 truncate text-sm text-muted-foreground">
          {[peer?.by, peer?.items?.length && t('tables.peer_items_count', { count: peer.items.length })]
            .filter(Boolean)
            .join(' · ')}
        </p>
      </>
    )
  // A free table has no details. The check of mark also narrows its type for the lines below.
  if (!mark || view.kind !== 'reserved') return null
  return (
    <>
      <p className="font-semibold tabular-nums">
        {mark.slotTime.slice(0, 5)} · {mark.partySize}p
      </p>
      <p className="truncate text-sm text-muted-foreground">{mark.guestName}</p>
    </>
  )
}

/** Alone with its clock, so that a minute that passes draws a text and no plan. */
function Elapsed({ since }: { since: string }) {
  const now = useNow(30_000)
  return <span className="text-sm text-muted-foreground tabular-nums">{formatElapsed(since, now)}</span>
}
