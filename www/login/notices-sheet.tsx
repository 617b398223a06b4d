/*
 * Lists the unread notices of a verified cashier in a dialog, one card for each, and reports
 * through onAcknowledge when they have been read. The button and the Enter key lead to the same
 * callback; the sheet keeps no state and marks nothing as read itself. A card takes its icon and
 * heading from KINDS if the type is listed there, and otherwise from the notice.
 */
import { Bell, CalendarClock, CalendarPlus, CalendarX, ClockAlert } from 'lucide-react'
import { useTranslation } from 'react-i18next'
import { formatDateTime } from '../format/time'
import type { Staff } from '../state/auth'
import { Button } from '../ui/button'
import { Dialog } from '../ui/dialog'
import { Initial } from '../ui/initial'
import type { Notice } from './login'

/**
 * The const assertion keeps the titles as literal text keys instead of plain strings.
 */
const KINDS = {
  shift_created: { icon: CalendarPlus, title: 'login.notif_shift_created' },
  shift_updated: { icon: CalendarClock, title: 'login.notif_shift_updated' },
  shift_deleted: { icon: CalendarX, title: 'login.notif_shift_deleted' },
  timeclock_corrected: { icon: ClockAlert, title: 'login.notif_timeclock_corrected' },
} as const

interface NoticesSheetProps {
  cashier: Staff
  /**
   * The ids serve as React keys, so they have to differ within the list.
   */
  notices: Notice[]
  onAcknowledge: () => void
}

/** What a cashier has to have read before the shift: it has no other way out. */
export function NoticesSheet({ cashier, notices, onAcknowledge }: NoticesSheetProps) {
  const { t } = useTranslation()
  return (
    <Dialog
      on="notice"
      width="md"
      icon={<Initial name={cashier.name} color={cashier.color || '#F97316'} />}
      title={
        <>
          {t('login.notif_greeting', { name: cashier.name })}
          <span className="block text-sm font-normal text-muted-foreground">
            {t('login.notif_unread', { count: notices.length })}
          </span>
        </>
      }
      onKey={(event) => {
        // Other keys fall through with undefined; just the handled Enter returns true.
        if (event.key !== 'Enter') return
        onAcknowledge()
        return true
      }}
      footer={
        <Button size="lg" onClick={onAcknowledge}>
          {t('login.notif_acknowledge')}
        </Button>
      }
    >
      <ul className="flex flex-col gap-2.5 pt-2">
        {notices.map((notice) => (
          <NoticeCard key={notice.id} notice={notice} />
        ))}
      </ul>
    </Dialog>
  )
}

function NoticeCard({ notice }: { notice: Notice }) {
  const { t } = useTranslation()
  // The type is a free string, so inherited names must not count: with the in operator, 'toString'
  // would be found and give a kind without icon or title.
  const kind = Object.hasOwn(KINDS, notice.type) ? KINDS[notice.type as keyof typeof KINDS] : null
  const Icon = kind?.icon ?? Bell
  return (
    <li className="flex gap-3 rounded-xl bg-muted p-4">
      <Icon className="mt-0.5 size-5 shrink-0 text-primary-ink" />
      <div className="min-w-0">
        <p className="font-medium">{kind ? t(kind.title) : notice.title || t('login.notif_generic')}</p>
        {notice.body && <p className="mt-0.5 whitespace-pre-line text-sm">{notice.body}</p>}
        <p className="mt-1 text-xs text-muted-foreground">{formatDateTime(notice.created_at)}</p>
      </div>
    </li>
  )
}
