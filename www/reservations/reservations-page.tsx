/*
 * Shows the reservations of one day and lets the staff give each a table, change it or release it.
 * The data and the actions are in the reservations store and its module; the head moves the day
 * and reloads, the body turns the loading and error state into a screen or a list, and each row
 * passes its own reservation to those actions. The dialog for a new reservation is mounted just
 * while the store's `creating` is set.
 */
import type { Reservation } from '@zoltpos/cloud-sync/shop/booking'
import { CalendarPlus, ChevronLeft, ChevronRight, Phone, RefreshCw, Users } from 'lucide-react'
import { useEffect, useMemo } from 'react'
import { useTranslation } from 'react-i18next'
import { formatUiDate } from '../format/time'
import type { TextKey } from '../shell/i18n/keys'
import { Badge } from '../ui/badge'
import { Button } from '../ui/button'
import { mergeClassNames } from '../ui/class-names'
import { DateField } from '../ui/date-field'
import { LoadingScreen } from '../ui/loading-screen'
import { Places } from '../ui/places'
import { TouchSelect } from '../ui/touch-select'
import { NewReservationDialog } from './new-reservation-dialog'
import {
  assignTable,
  coversOf,
  listedReservations,
  loadReservations,
  openNewReservation,
  openReservations,
  releaseTable,
  serverNumber,
  shiftIsoDate,
  showDate,
  tableChoices,
  todayIsoDate,
  useReservationsStore,
} from './reservations'

/** One day's reservations, and the table of each. */
export default function Reservations() {
  useEffect(openReservations, [])
  // Mounting the dialog on this flag gives it a new, empty form each time it is opened.
  const creating = useReservationsStore((state) => state.creating)
  return (
    <div className="flex h-full flex-col">
      <Head />
      <Body />
      {creating && <NewReservationDialog />}
    </div>
  )
}

/**
 * Picks single fields from the store, so a change to something else in it, such as the table
 * choices, doesn't render the head again. An emptied date field leads to today, because the page
 * needs a day to show. Refreshing is disabled while a load is running.
 */
function Head() {
  const { t } = useTranslation()
  const date = useReservationsStore((state) => state.date)
  const loading = useReservationsStore((state) => state.loading)
  const all = useReservationsStore((state) => state.all)
  return (
    <header className="flex flex-wrap items-center gap-x-3 gap-y-2 px-4 pt-4 pb-3">
      <div className="mr-auto min-w-0">
        <h1 className="flex items-center gap-2 text-2xl font-semibold leading-tight">
          {t('reservations.title')}
          <Badge variant="secondary">ZoltBook</Badge>
        </h1>
        <p className="text-sm text-muted-foreground tabular-nums">
          {listedReservations(all).length} {t('reservations.active')} · {coversOf(all)}{' '}
          {t('reservations.covers')}
        </p>
      </div>
      <div className="flex items-center gap-1">
        <Step to={shiftIsoDate(date, -1)} icon={ChevronLeft} />
        <DateField
          value={date}
          className="w-42"
          onChange={(event) => showDate(event.target.value || todayIsoDate())}
        />
        <Step to={shiftIsoDate(date, 1)} icon={ChevronRight} />
      </div>
      <div className="ml-auto flex items-center gap-3">
        <Button variant="outline" className="h-touch" onClick={() => showDate(todayIsoDate())}>
          {t('reservations.today')}
        </Button>
        <Button
          variant="outline"
          size="icon"
          className="size-touch"
          aria-label={t('common.refresh')}
          disabled={loading}
          onClick={() => void loadReservations()}
        >
          <RefreshCw className={mergeClassNames('size-4', loading && 'animate-spin')} />
        </Button>
        <Button className="h-touch" onClick={openNewReservation}>
          <CalendarPlus className="size-4" />
          {t('reservations.new')}
        </Button>
      </div>
    </header>
  )
}

/**
 * The arrow has no text, so the label names the day it leads to, which tells a screen reader more
 * than a direction would.
 */
const Step = ({ to, icon: Icon }: { to: string; icon: typeof ChevronLeft }) => (
  <Button
    variant="ghost"
    size="icon"
    className="size-touch"
    aria-label={formatUiDate(to)}
    onClick={() => showDate(to)}
  >
    <Icon className="size-5" />
  </Button>
)

/**
 * A loading or error screen takes the place of the list just when there is nothing to show. With
 * reservations present, a reload leaves them standing, and a failed one adds a warning above them
 * that they may be out of date.
 */
function Body() {
  const { t } = useTranslation()
  const { date, loading, error, all } = useReservationsStore()
  // Computed again when the reservations change, not when just `loading` or `error` does.
  const listed = useMemo(() => listedReservations(all), [all])
  if (loading && all.length === 0) return <LoadingScreen />
  // This is the case of a first load that failed; the number taken from the error is put behind
  // the message.
  if (error && all.length === 0)
    return (
      <div className="m-auto max-w-md p-6 text-center">
        <p className="text-lg font-semibold">
          {t('reservations.error')}
          {serverNumber(error)}
        </p>
        <p className="mt-2 text-muted-foreground">{t('reservations.connect_hint')}</p>
      </div>
    )
  // Tests the filtered list: the day may have reservations and still none to list.
  if (listed.length === 0)
    return <p className="m-auto p-6 text-muted-foreground">{t('reservations.empty')}</p>
  // The date as key makes React build a new `Places` for another day, so nothing it remembers
  // about the rows of the day before carries over.
  return (
    <div className="min-h-0 flex-1 overflow-y-auto px-4 pb-4">
      {error && (
        <p role="status" className="mb-3 rounded-lg bg-warning-soft px-4 py-3 text-warning-ink">
          {t('reservations.stale_warning')}
        </p>
      )}
      <Places key={date} className="flex flex-col gap-2">
        {listed.map((reservation) => (
          <Row key={reservation.id} reservation={reservation} />
        ))}
      </Places>
    </div>
  )
}

/**
 * Statuses that need the same attention share a tone: `hold` and `pending_payment` warn,
 * `cancelled` and `no_show` look alike.
 */
const TONES: Record<string, string> = {
  seated: 'bg-success-soft text-success-ink',
  confirmed: 'bg-primary-soft text-primary-ink',
  hold: 'bg-warning-soft text-warning-ink',
  pending_payment: 'bg-warning-soft text-warning-ink',
  cancelled: 'bg-destructive-soft text-destructive-ink',
  no_show: 'bg-destructive-soft text-destructive-ink',
  waitlist: 'bg-info-soft text-info-ink',
}

/**
 * A status that isn't in the table gets a neutral tone, so a new one from the service still shows
 * up legibly.
 */
const reservationStatusTone = (status: string) => TONES[status] ?? 'bg-secondary text-muted-foreground'

/**
 * The time is cut to its first five characters, so "19:00:00" shows as "19:00". A reservation
 * without a guest name gets a dash, while a phone number or wishes that are absent leave no gap.
 */
function Row({ reservation }: { reservation: Reservation }) {
  const { t, i18n } = useTranslation()
  const { slotTime, guest, partySize, specialRequests, status } = reservation
  // Built from the service's status, so a translation may not exist. `i18n.exists` is asked first,
  // and the raw status is shown if there is none; the cast is needed because TypeScript can't know
  // the key beforehand.
  const statusKey = `reservations.status.${status}`
  return (
    <div className="panel flex flex-wrap items-center gap-x-4 gap-y-3 rounded-2xl border px-4 py-3 shadow-sm">
      <span className="text-2xl font-semibold tabular-nums">{slotTime.slice(0, 5)}</span>
      <div className="min-w-0 flex-[1_1_8rem]">
        <p className="truncate font-semibold">{guest?.fullName || '—'}</p>
        <p className="flex flex-wrap gap-x-3 text-sm text-muted-foreground tabular-nums">
          <span className="flex items-center gap-1">
            <Users className="size-4" />
            {partySize}
          </span>
          {guest?.phone && (
            <span className="flex items-center gap-1 whitespace-nowrap" data-selectable>
              <Phone className="size-4" />
              {guest.phone}
            </span>
          )}
          {specialRequests && <span className="text-foreground">“{specialRequests}”</span>}
        </p>
      </div>
      <span
        className={mergeClassNames(
          'rounded-full px-3 py-1 text-sm font-medium',
          reservationStatusTone(status),
        )}
      >
        {i18n.exists(statusKey) ? t(statusKey as TextKey) : status}
      </span>
      <TableColumn reservation={reservation} />
    </div>
  )
}

/**
 * The upper line shows the table assigned now, the selection below assigns another. A table id
 * that isn't among the loaded tables shows as a dash, and the release button still works for it.
 */
function TableColumn({ reservation }: { reservation: Reservation }) {
  const { t } = useTranslation()
  const { tables, all } = useReservationsStore()
  // Looks for this reservation's id, so one being changed locks its own controls and leaves the
  // other rows usable.
  const busy = useReservationsStore((state) => state.busy.includes(reservation.id))
  const { assignedTableId, guest } = reservation
  // Serves as the selection's placeholder and, after the guest's name, as its label, so that a
  // screen reader can tell the rows apart.
  const wish = t(assignedTableId ? 'reservations.change_table' : 'reservations.assign_table')
  // The other reservations are passed in too, so the list is rebuilt when one of them changes and
  // not just this one. A choice that comes back as `locked` is listed but can't be picked.
  const choices = useMemo(() => tableChoices(reservation, tables, all), [reservation, tables, all])
  // The selection's value is fixed to the empty string, so after a choice it returns to its
  // placeholder and works like a menu of actions. The result appears in the line above once the
  // reservation carries the new table. The empty value is ignored on change, as it stands for no
  // table.
  return (
    <div className="ml-auto flex w-56 flex-col gap-1 lg:w-72">
      {/* Also without a table: the rows below would move when it gets one. */}
      <p className="flex h-touch items-center justify-between gap-2">
        {assignedTableId && (
          <>
            <span className="truncate text-sm">
              {t('reservations.table')}{' '}
              <b className="font-semibold">{tables.find(({ id }) => id === assignedTableId)?.label ?? '—'}</b>
            </span>
            <Button
              variant="ghost"
              className="h-touch"
              disabled={busy}
              onClick={() => void releaseTable(reservation)}
            >
              {t('reservations.unassign')}
            </Button>
          </>
        )}
      </p>
      <TouchSelect
        aria-label={`${guest?.fullName ?? ''} ${wish}`.trim()}
        value=""
        disabled={busy}
        onChange={(event) => event.target.value && void assignTable(reservation, event.target.value)}
      >
        <option value="" disabled>
          {wish}
        </option>
        {choices.map(({ id, text, locked }) => (
          <option key={id} value={id} disabled={locked}>
            {text}
          </option>
        ))}
      </TouchSelect>
    </div>
  )
}
