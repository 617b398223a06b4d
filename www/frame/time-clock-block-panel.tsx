/*
 * Shows a centred notice with one large button that leads to the /pointeuse route. It does not
 * decide whether selling is blocked: that is up to whoever renders it, and `onBreak` merely
 * chooses between two pairs of title and text.
 */
import { ClockAlert } from 'lucide-react'
import { useTranslation } from 'react-i18next'
import { useNavigate } from 'react-router'
import { Button } from '../ui/button'

/** Stands in for the sales pages while the time clock forbids this cashier to sell. */
export function TimeClockBlockPanel({ onBreak }: { onBreak: boolean }) {
  const { t } = useTranslation()
  // navigate may return a promise, depending on the router in use; `void` below marks it as
  // deliberately not awaited.
  const navigate = useNavigate()
  return (
    <div className="flex h-full flex-col items-center justify-center gap-3 p-8 text-center">
      <span className="mb-2 rounded-full bg-warning-soft p-5 text-warning-ink">
        <ClockAlert className="size-10" />
      </span>
      <h1 className="text-2xl font-semibold tracking-tight">
        {t(onBreak ? 'time_clock.blocked_break_title' : 'time_clock.blocked_title')}
      </h1>
      <p className="max-w-md text-muted-foreground">
        {t(onBreak ? 'time_clock.blocked_break_text' : 'time_clock.blocked_text')}
      </p>
      <Button size="lg" className="mt-4 h-14 px-8 text-lg" onClick={() => void navigate('/pointeuse')}>
        {t('time_clock.blocked_action')}
      </Button>
    </div>
  )
}
