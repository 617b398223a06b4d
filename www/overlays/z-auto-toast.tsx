/*
 * Shows the latest status of the automatic Z closure as a card. Each status from the api goes into
 * the unread store, replacing the one before, and the card is drawn from there. Closing, by hand
 * or by timer, sets that entry back to null.
 */
import type { ZAutoStatus } from '@zoltpos/pos-core/events'
import { CalendarCheck, TriangleAlert } from 'lucide-react'
import { useEffect } from 'react'
import { useTranslation } from 'react-i18next'
import { formatMoney } from '../format/money'
import { formatUiDate } from '../format/time'
import { api } from '../shell/api'
import { formatFiscalError } from '../state/fiscal-texts'
import { useUnreadStore } from '../state/unread'
import { NewsCard } from './news-card'

/**
 * Applies only to closures that went well in full.
 */
const DONE_MS = 20_000

/** The main process names the device before its words. */
const whyRefused = (reason: string) =>
  formatFiscalError(undefined, reason.replace(/^(FDM|RT) Z: /, '')).replace(/\.$/, '')

/**
 * A closure that is done but couldn't be printed counts as well: it keeps the title for done, yet
 * gets the warning icon, an extra line and no timer.
 */
const needsSomebody = (news: ZAutoStatus) => news.status !== 'done' || news.print_failed === true

const close = () => useUnreadStore.setState({ closure: null })

/** How the automatic Z closure went. What needs somebody stays until it is closed. */
export function ZAutoToast() {
  const { t } = useTranslation()
  const news = useUnreadStore((unread) => unread.closure)
  useEffect(() => api.onZAutoStatus((closure) => useUnreadStore.setState({ closure })), [])
  useEffect(() => {
    // The cleanup stops the old timer whenever the news changes, so a problem that follows a
    // success isn't closed by the success's 20 seconds.
    if (!news || needsSomebody(news)) return
    const timer = setTimeout(close, DONE_MS)
    return () => clearTimeout(timer)
  }, [news])

  if (!news) return null
  const date = formatUiDate(news.date)
  const done = news.status === 'done'
  const alert = needsSomebody(news)
  return (
    <NewsCard
      alert={alert}
      icon={
        alert ? (
          <TriangleAlert className="text-warning-ink" />
        ) : (
          <CalendarCheck className="text-success-ink" />
        )
      }
      title={t(done ? 'zauto.title_done' : 'zauto.title_problem')}
      closeLabel={t('zauto.close')}
      onClose={close}
    >
      {done
        ? t('zauto.done', { date, tickets: news.tickets, revenue: formatMoney(news.revenue, 'EUR') })
        : news.status === 'failed'
          ? t('zauto.failed', { date, reason: whyRefused(news.reason) })
          : t('zauto.needs_review', { date })}
      {done && news.print_failed && <p className="mt-1.5">{t('pos.special.closure_z_done_print_failed')}</p>}
    </NewsCard>
  )
}
