/*
 * Shows the text that a refused punch left in the punch store, as an alert with a close button.
 */
import { X } from 'lucide-react'
import { useTranslation } from 'react-i18next'
import { Button } from '../ui/button'
import { closeBanner, usePunch } from './punch'

/** Why somebody could not be clocked, when it isn't about the PIN. */
export function ClockBanner() {
  const { t } = useTranslation()
  // Neither opening nor cancelling the PIN pad clears this text; it stays until it is closed,
  // replaced or forgotten with the whole store.
  const banner = usePunch((punching) => punching.banner)
  if (!banner) return null
  return (
    <div
      role="alert"
      className="mx-4 mb-3 flex items-center gap-3 rounded-xl bg-warning-soft py-2 pr-2 pl-4 text-warning-ink"
    >
      <span className="flex-1">{banner}</span>
      <Button
        variant="ghost"
        size="icon"
        className="size-touch"
        aria-label={t('common.close')}
        onClick={closeBanner}
      >
        <X className="size-5" />
      </Button>
    </div>
  )
}
