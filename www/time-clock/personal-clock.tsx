/*
 * Lets the logged-in person clock in, pause, resume and clock out, and lists their own sessions by
 * day. The state is polled from the server and decides which buttons exist. A button only opens
 * the PIN pad through the punch store; the pad's `submitPin` does the clocking and then calls
 * `load`, so the buttons follow the new state without waiting for the next poll. The times on
 * screen are counted locally between two loads.
 */
import type { WorkPeriod } from '@zoltpos/pos-services/timeclock/periods'
import type { ClockState } from '@zoltpos/pos-services/timeclock/state'
import { CirclePause, CirclePlay, LogIn, LogOut } from 'lucide-react'
import { useCallback, useEffect, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { dateLocale } from '../format/locale'
import { formatTime, localIsoDate, parseServerTimestamp } from '../format/time'
import { api } from '../shell/api'
import { useAuthStore } from '../state/auth'
import { Button } from '../ui/button'
import { useNow } from '../ui/use-now'
import { ClockBanner } from './clock-banner'
import { clockSourceLabel, formatWorkedTime, netWorkedSeconds } from './durations'
import { PinPad } from './pin-pad'
import { askPin, type PunchAction, submitPin } from './punch'

const POLL_MS = 30_000

/**
 * The local calendar day of the clock-in. A session from 22:00 to 02:00 belongs wholly to the day
 * it began, in today's total as well as in the history.
 */
const dayOf = ({ clock_in }: Pick<WorkPeriod, 'clock_in'>) => localIsoDate(parseServerTimestamp(clock_in))

/** The sessions that began today; one from before midnight belongs to yesterday. */
export const workedToday = (entries: WorkPeriod[], now: number) =>
  entries
    .filter((entry) => dayOf(entry) === localIsoDate(new Date(now)))
    .reduce((sum, entry) => sum + netWorkedSeconds(entry, now), 0)

/**
 * Compares each entry with the last group only, so entries of one day must stand next to each
 * other. Days in the order 12, 12, 11 give two groups; 12, 11, 12 would give three, two of them
 * with the same `day`, which the history uses as its key.
 */
export function groupByDay(entries: WorkPeriod[]) {
  const days: { day: string; entries: WorkPeriod[] }[] = []
  for (const entry of entries) {
    const day = dayOf(entry)
    if (days.at(-1)?.day === day) days.at(-1)!.entries.push(entry)
    else days.push({ day, entries: [entry] })
  }
  return days
}

/**
 * Answers the last known state, null until the first answer, together with the function that loads
 * it again.
 */
function useClockState(staffId: string | undefined) {
  const [state, setState] = useState<ClockState | null>(null)
  const load = useCallback(async () => {
    if (!staffId) return
    // A failed call becomes null and leaves the last state standing, so a short loss of connection
    // doesn't empty the screen.
    const answer = await api.tcState(staffId).catch(() => null)
    if (answer) setState(answer as ClockState)
  }, [staffId])
  // `load` changes only with `staffId`, so another person at the till gets a load at once and a
  // new timer, and the old timer is cleared. Without `useCallback` the effect would start over at
  // every render.
  useEffect(() => {
    void load()
    const timer = setInterval(load, POLL_MS)
    return () => clearInterval(timer)
  }, [load])
  return [state, load] as const
}

/** The clock of whoever is logged in. */
export function PersonalClockView() {
  const { t } = useTranslation()
  const staff = useAuthStore((auth) => auth.currentStaff)
  const [state, load] = useClockState(staff?.id)
  // Until the first answer it is unknown whether somebody is clocked in, so no button is offered
  // yet.
  if (!staff || !state) return null
  // An account without a link gets an explanation in place of the clock, and no PIN pad either.
  if (!state.linked)
    return (
      <p className="flex h-full items-center justify-center p-8 text-center text-lg text-muted-foreground">
        <span className="max-w-md">{t('time_clock.not_linked')}</span>
      </p>
    )
  // The PIN asked for is that of the logged-in person, unlike in the team view, where any member
  // can be picked.
  const punch = (action: PunchAction) => askPin({ staffId: staff.id, name: staff.name, action })
  // `open` is the running session. Without one there is only clock-in; with one there is
  // clock-out, plus pause or resume depending on `on_break`. Clocking out is therefore possible
  // during a break too.
  const { open, on_break, entries, synced } = state
  return (
    <div className="flex h-full flex-col overflow-y-auto">
      <header className="px-4 pt-4 pb-3">
        <h1 className="text-2xl font-semibold">{t('time_clock.title')}</h1>
        <p className="text-muted-foreground">{staff.name}</p>
      </header>
      <ClockBanner />
      <div className="grid items-start gap-4 px-4 pb-4 lg:grid-cols-2">
        <section className="panel flex flex-col items-center gap-5 rounded-2xl border p-6 text-center shadow-sm">
          <Clock entries={entries} />
          <p className="text-lg font-medium">
            {open && on_break ? (
              <span className="text-warning-ink">
                {t('time_clock.status_break', { time: formatTime(open.on_break_since) })}
              </span>
            ) : open ? (
              <span className="text-success-ink">
                {t('time_clock.status_working', { time: formatTime(open.clock_in) })}
              </span>
            ) : (
              t('time_clock.not_clocked_in')
            )}
          </p>
          <div className="flex w-full gap-3 *:h-16 *:flex-1 *:text-lg">
            {!open && (
              <Button variant="success" onClick={() => punch('in')}>
                <LogIn className="size-5" />
                {t('time_clock.action_in')}
              </Button>
            )}
            {open && !on_break && (
              <Button variant="secondary" onClick={() => punch('break_start')}>
                <CirclePause className="size-5" />
                {t('time_clock.action_pause')}
              </Button>
            )}
            {open && on_break && (
              <Button onClick={() => punch('break_end')}>
                <CirclePlay className="size-5" />
                {t('time_clock.action_resume')}
              </Button>
            )}
            {open && (
              <Button variant="outline" onClick={() => punch('out')}>
                <LogOut className="size-5" />
                {t('time_clock.action_out')}
              </Button>
            )}
          </div>
          {!synced && <p className="text-sm text-warning-ink">{t('time_clock.sync_pending')}</p>}
        </section>
        <History entries={entries} />
      </div>
      <PinPad onSubmit={(pin) => void submitPin(pin, () => t('time_clock.already_in_elsewhere'), load)} />
    </div>
  )
}

/** Alone with its seconds, so that nothing else is drawn with them. */
function Clock({ entries }: { entries: WorkPeriod[] }) {
  const { t } = useTranslation()
  // One `now` serves the time of day and the total, so both speak of the same moment. The total is
  // worked out every second but shows minutes, so its text changes once a minute at most.
  const now = useNow(1_000)
  return (
    <div>
      <p className="text-7xl font-light leading-none tracking-tight tabular-nums">
        {new Date(now).toLocaleTimeString(dateLocale(), { hourCycle: 'h23' })}
      </p>
      <p className="mt-4 text-muted-foreground tabular-nums">
        {t('time_clock.worked_today')} : {formatWorkedTime(workedToday(entries, now))}
      </p>
    </div>
  )
}

/**
 * A session without clock-out is marked as open and its net time is counted up to `now`. The
 * source line falls back to the till's own text when `clockSourceLabel` gives ''.
 */
function History({ entries }: { entries: WorkPeriod[] }) {
  const { t } = useTranslation()
  // Once a minute is enough, because the worked times are shown without seconds.
  const now = useNow(60_000)
  return (
    <section className="panel rounded-2xl border p-4 shadow-sm">
      <h2 className="font-semibold">{t('time_clock.my_history')}</h2>
      {entries.length === 0 && (
        <p className="py-6 text-center text-muted-foreground">{t('time_clock.no_entries')}</p>
      )}
      {groupByDay(entries).map((group) => (
        <div key={group.day} className="mt-3">
          <h3 className="text-sm font-medium first-letter:uppercase text-muted-foreground">
            {parseServerTimestamp(group.day).toLocaleDateString(dateLocale(), {
              weekday: 'long',
              day: 'numeric',
              month: 'long',
            })}
          </h3>
          <ul>
            {group.entries.map((entry) => (
              <li key={entry.id} className="flex min-h-11 items-center gap-3 border-b py-1.5 last:border-0">
                <span className="min-w-0 flex-1 tabular-nums">
                  {formatTime(entry.clock_in)} →{' '}
                  {entry.clock_out ? formatTime(entry.clock_out) : t('time_clock.open_session')}
                  <span className="block text-sm text-muted-foreground">
                    {entry.break_minutes > 0 &&
                      `${t('time_clock.pause_minutes', { count: entry.break_minutes })} · `}
                    {clockSourceLabel(entry.external_source) || t('time_clock.source_pos')}
                  </span>
                </span>
                <b className="font-semibold tabular-nums">{formatWorkedTime(netWorkedSeconds(entry, now))}</b>
              </li>
            ))}
          </ul>
        </div>
      ))}
    </section>
  )
}
