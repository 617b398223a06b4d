import { useTranslation } from 'react-i18next'
import { Spinner } from './spinner'

/** Stands in for a page while its module loads; not seen when that takes no time. */
export function LoadingScreen() {
  const { t } = useTranslation()
  return (
    <div
      role="status"
      aria-label={t('common.loading')}
      style={{ animationDelay: '200ms' }}
      className="flex h-full animate-fade items-center justify-center"
    >
      <Spinner className="size-9" />
    </div>
  )
}
