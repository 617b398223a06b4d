/*
 * Lists tickets that were not printed, on a card that stays until it is closed. Tickets are
 * appended to the unread store as they are reported, and closing empties the list. The title and
 * the hints are worked out anew from the whole list at each drawing, so a further ticket can
 * change them.
 */
import type { MissedTicket } from '@zoltpos/pos-core/events'
import { Printer } from 'lucide-react'
import { useEffect } from 'react'
import { useTranslation } from 'react-i18next'
import { api } from '../shell/api'
import { PRINTER_FAULTS } from '../state/fiscal-texts'
import type { PrinterFault } from '../state/printer-health'
import { useUnreadStore } from '../state/unread'
import { NewsCard } from './news-card'

const isFault = (reason: string): reason is PrinterFault => PRINTER_FAULTS.includes(reason)

/**
 * Appends without comparing, so a ticket reported twice is listed twice.
 */
const keep = (ticket: MissedTicket) =>
  useUnreadStore.setState(({ missedTickets }) => ({ missedTickets: [...missedTickets, ticket] }))

/** Tickets that the kitchen waits for in vain; they stay until somebody has read them. */
export function MissedTickets() {
  const { t } = useTranslation()
  const missed = useUnreadStore((unread) => unread.missedTickets)
  useEffect(() => api.onMissedTicket(keep), [])
  // Has to come after the hooks, which must run in every drawing; the subscription also lives on
  // while there is no card.
  if (missed.length === 0) return null
  const orders = missed.filter(({ station }) => station !== 'receipt')
  const isUnlisted = ({ reason }: MissedTicket) => reason === 'not_listed'
  // Receipts alone make a 'missed_slip'. One order with 'not_listed' and one with another reason
  // make a 'missed_ticket'. The empty case is asked first, because `every` is true for an empty
  // list.
  const title = !orders.length
    ? 'missed_slip'
    : orders.every(isUnlisted)
      ? 'unlisted_ticket'
      : 'missed_ticket'
  // Orders with a change text have a hint of their own, so they are left out of the other two. Up
  // to three hints can show together.
  const toTell = orders.filter(({ change }) => !change)
  return (
    <NewsCard
      alert
      icon={<Printer className="text-warning-ink" />}
      title={t(`pos.printer_health.${title}`)}
      closeLabel={t('zauto.close')}
      onClose={() => useUnreadStore.setState({ missedTickets: [] })}
    >
      {/* The last ones are seen first. */}
      <div className="flex max-h-48 flex-col-reverse overflow-y-auto">
        <ul className="flex flex-col gap-1">
          {missed.map(({ about, reason, change }, at) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: the list only grows.
            <li key={at} className="break-words">
              <span className="font-medium text-foreground">{about}</span>
              {isFault(reason) && ` · ${t(`pos.printer_health.title_${reason}`)}`}
              {change && <span className="block">{change}</span>}
            </li>
          ))}
        </ul>
      </div>
      {toTell.some((ticket) => !isUnlisted(ticket)) && (
        <p className="mt-1.5">{t('pos.printer_health.missed_hint')}</p>
      )}
      {toTell.some(isUnlisted) && <p className="mt-1.5">{t('pos.printer_health.unlisted_hint')}</p>}
      {orders.some(({ change }) => change) && (
        <p className="mt-1.5">{t('pos.printer_health.missed_change_hint')}</p>
      )}
    </NewsCard>
  )
}
