import type { MissedTicket } from '@zoltpos/pos-core/events'
import { Printer } from 'lucide-react'
import { useEffect, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { api } from '../shell/api'
import { PRINTER_FAULTS } from '../state/fiscal-texts'
import type { PrinterFault } from '../state/printer-health'
import { NewsCard } from './news-card'

const isFault = (reason: string): reason is PrinterFault => PRINTER_FAULTS.includes(reason)

/** Tickets that the kitchen waits for in vain; they stay until somebody has read them. */
export function MissedTickets() {
  const { t } = useTranslation()
  const [missed, setMissed] = useState<MissedTicket[]>([])
  useEffect(() => api.onMissedTicket((ticket) => setMissed((before) => [...before, ticket])), [])
  if (missed.length === 0) return null
  const orders = missed.filter(({ station }) => station !== 'receipt')
  const isOrder = orders.length > 0
  return (
    <NewsCard
      alert
      icon={<Printer className="text-warning-ink" />}
      title={t(isOrder ? 'pos.printer_health.missed_ticket' : 'pos.printer_health.missed_slip')}
      closeLabel={t('zauto.close')}
      onClose={() => setMissed([])}
    >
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
      {orders.some(({ change }) => !change) && (
        <p className="mt-1.5">{t('pos.printer_health.missed_hint')}</p>
      )}
      {orders.some(({ change }) => change) && (
        <p className="mt-1.5">{t('pos.printer_health.missed_change_hint')}</p>
      )}
    </NewsCard>
  )
}
