/*
 * Shows the whole team on one screen: a card for each member with the running session, a summary
 * for the chosen period and the list of sessions. All data comes from the team store, which is
 * opened with the view and loaded again after every submitted punch. The cards only put a punch
 * into the punch store; the single PIN pad at the bottom serves them all. Times here are spans
 * from clock-in to clock-out with the breaks included, so they can exceed the net times of the
 * personal clock.
 */
import type { StaffMember } from '@zoltpos/pos-services/staff/staff'
import type { ListedPeriod } from '@zoltpos/pos-services/timeclock/periods'
import { LogIn, LogOut, RefreshCw } from 'lucide-react'
import { type ReactNode, useEffect } from 'react'
import { useTranslation } from 'react-i18next'
import { dateLocale } from '../format/locale'
import { formatTime, parseServerTimestamp } from '../format/time'
import { StaffAvatar } from '../frame/staff-avatar'
import { useMinuteClock } from '../idle/use-minute-clock'
import type { TextKey } from '../shell/i18n/keys'
import { useAuthStore } from '../state/auth'
import { Badge } from '../ui/badge'
import { Button } from '../ui/button'
import { mergeClassNames } from '../ui/class-names'
import { Segmented } from '../ui/segmented'
import { ClockBanner } from './clock-banner'
import { clockSourceLabel, formatClockDuration, spanSeconds } from './durations'
import { PinPad } from './pin-pad'
import { askPin, submitPin } from './punch'
import { choosePeriod, loadTeamClock, openTeamClock, type Period, useTeamClock } from './team'

/**
 * The order of the keys is the order of the buttons in the header, and the summary takes its title
 * from here as well.
 */
const PERIODS: Record<Period, TextKey> = {
  today: 'common.today',
  week: 'time_clock.period_week',
  month: 'time_clock.period_month',
}

/** Anybody clocks anybody in or out, with that person's PIN. */
export function TeamClockView() {
  const { t } = useTranslation()
  const period = useTeamClock((team) => team.period)
  // The empty list runs it once when the view appears; if it answers a function, React calls that
  // when the view goes.
  useEffect(openTeamClock, [])
  return (
    <div className="flex h-full flex-col overflow-y-auto">
      <header className="flex flex-wrap items-center justify-between gap-3 px-4 pt-4 pb-3">
        <h1 className="text-2xl font-semibold">{t('time_clock.title')}</h1>
        <Segmented
          label={t('time_clock.summary')}
          value={period}
          onChange={choosePeriod}
          options={(Object.keys(PERIODS) as Period[]).map((value) => ({ value, label: t(PERIODS[value]) }))}
        />
      </header>
      <ClockBanner />
      <StaffCards />
      <div className="grid gap-4 p-4 lg:grid-cols-2">
        <Summary />
        <History />
      </div>
      <PinPad
        onSubmit={(pin) =>
          void submitPin(pin, (source) => t('time_clock.external_refused', { source }), loadTeamClock)
        }
      />
    </div>
  )
}

function StaffCards() {
  const { t } = useTranslation()
  // The number beside the refresh button is the length of this list, so it counts the people
  // shown, not those at work.
  const staff = useTeamClock((team) => team.staff)
  return (
    <section className="px-4">
      <Button
        variant="ghost"
        className="mb-1 -ml-3 h-touch text-muted-foreground"
        onClick={() => void loadTeamClock()}
      >
        <RefreshCw className="size-4" />
        {t('common.refresh')} · {staff.length}
      </Button>
      <ul className="grid grid-cols-[repeat(auto-fill,minmax(15rem,1fr))] gap-3">
        {staff.map((member) => (
          <StaffCard key={member.id} member={member} />
        ))}
      </ul>
    </section>
  )
}

/**
 * One button whose action follows the session: clock-out with one, clock-in without. Breaks can't
 * be started or ended from a card.
 */
function StaffCard({ member }: { member: StaffMember }) {
  const { t } = useTranslation()
  const { id, name, color } = member
  // Undefined when this person has no open session. Selecting just this entry spares the card a
  // redraw when only other parts of the store change.
  const session = useTeamClock((team) => team.open[id])
  const isLinked = useTeamClock((team) => team.linked.has(id))
  // Only draws a ring around the card of the logged-in person; it gives no other rights, since the
  // PIN decides.
  const isOwn = useAuthStore((auth) => auth.currentStaff?.id === id)
  // A minute's step is enough, as the duration is shown without seconds.
  const now = useMinuteClock()
  // A session opened by another service, for somebody who isn't linked to it, can't be ended here:
  // the card names the service and has no button. With a link the normal clock-out button stays.
  const elsewhere = session?.external_source && !isLinked
  return (
    <li
      className={mergeClassNames(
        'panel flex flex-col gap-3 rounded-2xl border p-4 shadow-sm',
        session && 'border-success/50 bg-success-soft',
        isOwn && 'ring-2 ring-ring',
      )}
    >
      <div className="flex items-center gap-3">
        <StaffAvatar name={name} color={color} size={44} />
        <span className="min-w-0 flex-1">
          <span className="line-clamp-2 font-semibold leading-tight">{name}</span>
          <RoleName role={member.role} />
        </span>
        {session && <Badge variant="success">{t('time_clock.currently_in')}</Badge>}
      </div>
      <div className="flex min-h-14 items-end justify-between gap-2">
        <span className="text-sm text-muted-foreground">
          {session
            ? t('time_clock.entry_at', { time: formatTime(session.clock_in) })
            : t('time_clock.not_clocked_in')}
        </span>
        {session && (
          <span className="whitespace-nowrap text-3xl font-semibold leading-none tabular-nums">
            {formatClockDuration(spanSeconds(session, now.getTime()))}
          </span>
        )}
      </div>
      {elsewhere ? (
        <p className="text-sm text-muted-foreground">
          {t('time_clock.external_open', { source: clockSourceLabel(session.external_source) })}
        </p>
      ) : (
        <Button
          size="lg"
          variant={session ? 'outline' : 'success'}
          onClick={() => askPin({ staffId: id, name, action: session ? 'out' : 'in' })}
        >
          {session ? <LogOut className="size-5" /> : <LogIn className="size-5" />}
          {t(session ? 'time_clock.clock_out' : 'time_clock.clock_in')}
        </Button>
      )}
    </li>
  )
}

function RoleName({ role }: { role: string }) {
  const { t, i18n } = useTranslation()
  // The key is built at run time, so the type check can't vouch for it. A role without a
  // translation is shown as it is stored.
  const key = `backoffice.staff.role_${role}`
  return (
    <span className="block truncate text-sm text-muted-foreground">
      {i18n.exists(key) ? t(key as TextKey) : role}
    </span>
  )
}

/**
 * The frame that summary and history share. The title stays in place and only the list scrolls, so
 * the children must be list items.
 */
const Panel = ({ title, children }: { title: ReactNode; children: ReactNode }) => (
  <section className="panel flex max-h-120 flex-col rounded-2xl border shadow-sm">
    <h2 className="px-4 pt-4 pb-2 font-semibold">{title}</h2>
    <ul className="min-h-0 overflow-y-auto px-4 pb-3">{children}</ul>
  </section>
)

const ROW = 'flex min-h-13 items-center gap-3 border-b py-2 last:border-0'

/**
 * A list item and not a paragraph, because it stands inside the panel's `ul`.
 */
const Nothing = () => {
  const { t } = useTranslation()
  return <li className="py-6 text-center text-muted-foreground">{t('time_clock.no_entries')}</li>
}

function Summary() {
  const { t } = useTranslation()
  // The sums arrive ready-made from the store; nothing is counted on here, so a running session
  // moves them only with the next load. A missing sum shows as "0h 00m".
  const { summary, period } = useTeamClock()
  return (
    <Panel
      title={
        <>
          {t('time_clock.summary')} · {t(PERIODS[period])}
        </>
      }
    >
      {summary.length === 0 && <Nothing />}
      {summary.map(({ staff_id, name, color, sessions, seconds }) => (
        <li key={staff_id} className={ROW}>
          <StaffAvatar name={name} color={color} size={32} />
          <span className="min-w-0 flex-1 truncate">{name}</span>
          <span className="text-sm text-muted-foreground tabular-nums">
            {t('backoffice.timeclock.sessions_label', { count: sessions })}
          </span>
          <b className="w-24 whitespace-nowrap text-right font-semibold tabular-nums">
            {formatClockDuration(seconds ?? 0)}
          </b>
        </li>
      ))}
    </Panel>
  )
}

/**
 * Day and month stand with the time because the rows are not grouped by day, unlike in the
 * personal history.
 */
const dayAndTime = (stamp: string) =>
  parseServerTimestamp(stamp).toLocaleString(dateLocale(), {
    day: '2-digit',
    month: '2-digit',
    hour: '2-digit',
    minute: '2-digit',
  })

/**
 * One row for each session, in the order the store gives them. A row without a name still gets an
 * avatar, with '?' and a grey colour.
 */
function History() {
  const { t } = useTranslation()
  const history = useTeamClock((team) => team.history)
  // Lets the rows of open sessions grow. From 09:00 to 12:30 with a break of 30 minutes a row says
  // "3h 30m", where the personal history says "3h 00".
  const now = useMinuteClock()
  return (
    <Panel title={t('time_clock.history')}>
      {history.length === 0 && <Nothing />}
      {history.map((row: ListedPeriod) => (
        <li key={row.id} className={ROW}>
          <StaffAvatar name={row.staff_name || '?'} color={row.staff_color || '#888'} size={32} />
          <span className="min-w-0 flex-1">
            <span className="block truncate">{row.staff_name}</span>
            <span className="block text-sm text-muted-foreground tabular-nums">
              {dayAndTime(row.clock_in)} →{' '}
              {row.clock_out ? (
                formatTime(row.clock_out)
              ) : (
                <span className="font-medium text-success-ink">{t('time_clock.open_session')}</span>
              )}
            </span>
          </span>
          <b className="whitespace-nowrap font-semibold tabular-nums">
            {formatClockDuration(spanSeconds(row, now.getTime()))}
          </b>
        </li>
      ))}
    </Panel>
  )
}
