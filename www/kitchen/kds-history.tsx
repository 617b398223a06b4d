/*
 * Lists the tickets that ended within a chosen number of hours and lets one be called back to the
 * board. Choosing a period empties the list, shows the loading screen and asks the main process
 * again. A recall sends the ticket back as new and, once accepted, drops its row here without
 * loading the list again. Messages appear through the board's say, not in this section.
 */
import type { KdsTicket } from '@zoltpos/pos-core/kitchen-display'
import { useEffect, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { api } from '../shell/api'
import { Button } from '../ui/button'
import { mergeClassNames } from '../ui/class-names'
import { LoadingScreen } from '../ui/loading-screen'
import { Places } from '../ui/places'
import { Segmented } from '../ui/segmented'
import { refusalText, say } from './board'
import { kdsTicketLabel } from './ticket-text'

/**
 * Strings, because they are the values of the segmented control; Number turns the chosen one into
 * hours for the call.
 */
const PERIODS = ['2', '8', '24'] as const

/**
 * Orders the list and gives the time in each row, where characters 11 to 15 are cut out:
 * 2025-03-01T18:42:07 shows as 18:42. With neither date the row shows no time.
 */
const endOf = ({ served_at, updated_at }: KdsTicket) => served_at || updated_at || ''

/** What left the board in the last hours, and the way back. */
export function KdsHistory() {
  const { t } = useTranslation()
  const [hours, setHours] = useState<(typeof PERIODS)[number]>('8')
  const [tickets, setTickets] = useState<KdsTicket[] | null>(null)
  const [error, setError] = useState<string | null>(null)
  const [recalling, setRecalling] = useState<string | null>(null)

  useEffect(() => {
    // Cleared by the cleanup when the period changes or the page closes. A slow answer for 8 hours
    // then can't replace the list for 24.
    let wanted = true
    setTickets(null)
    api
      .invoke('kds:history', Number(hours))
      .catch(() => null)
      .then((answer) => {
        if (!wanted) return
        const newestFirst = (a: KdsTicket, b: KdsTicket) => (endOf(a) < endOf(b) ? 1 : -1)
        setTickets(answer?.ok ? answer.tickets.toSorted(newestFirst) : [])
        // A call that throws has become null by now and counts as offline, like an answer that
        // gives no reason.
        setError(answer?.ok ? null : (answer?.reason ?? 'offline'))
      })
    return () => {
      wanted = false
    }
  }, [hours])

  async function recall(ended: KdsTicket) {
    const { id } = ended
    setRecalling(id)
    // The failure is turned into null so that the lines below still run: the button is freed, and
    // the refusal text names the ticket while its row stays.
    const answer = await api.invoke('kds:set-status', id, 'new', ended).catch(() => null)
    setRecalling(null)
    if (!answer?.ok) return say(false, refusalText(answer?.reason, kdsTicketLabel(ended)))
    setTickets((shown) => (shown ?? []).filter((ticket) => ticket.id !== id))
    say(true, t('kds.recalled'))
  }

  // An empty list has three readings: a display that can't give a history, one that couldn't be
  // reached, which also covers other reasons, and a period in which nothing ended.
  const empty = error
    ? t(error === 'unsupported' ? 'kds.history_unsupported' : 'kds.history_offline')
    : t('kds.history_empty')
  return (
    <section className="flex min-h-0 flex-1 flex-col">
      <div className="flex flex-wrap items-center justify-between gap-3 px-4 py-3">
        <h2 className="text-xl font-semibold">{t('kds.history_title')}</h2>
        <Segmented
          label={t('kds.history_period')}
          value={hours}
          onChange={setHours}
          options={PERIODS.map((value) => ({ value, label: t('kds.history_hours', { n: value }) }))}
        />
      </div>
      {!tickets && <LoadingScreen />}
      {tickets && (
        <Places
          className="min-h-0 divide-y overflow-y-auto px-4 pb-4"
          empty={<p className="m-auto p-8 text-xl text-muted-foreground">{empty}</p>}
        >
          {tickets.map((ticket) => (
            <div key={ticket.id} className="flex min-h-16 items-center gap-4 py-2 text-lg">
              <span className="w-16 shrink-0 font-semibold tabular-nums">
                {endOf(ticket).replace('T', ' ').slice(11, 16)}
              </span>
              <span className="min-w-0 flex-1">
                <b className="font-semibold">{kdsTicketLabel(ticket)}</b>{' '}
                <span
                  className={mergeClassNames(
                    'text-base',
                    ticket.status === 'cancelled' ? 'text-destructive-ink' : 'text-muted-foreground',
                  )}
                >
                  {t(ticket.status === 'cancelled' ? 'kds.status_cancelled' : 'kds.status_served')}
                </span>
                <span className="block truncate text-base text-muted-foreground">
                  {ticket.items.map(({ qty, name }) => `${qty}× ${name}`).join(' · ')}
                </span>
              </span>
              <Button
                variant="outline"
                className="h-12 text-lg"
                disabled={recalling === ticket.id}
                onClick={() => void recall(ticket)}
              >
                {t('kds.act_recall')}
              </Button>
            </div>
          ))}
        </Places>
      )}
    </section>
  )
}
