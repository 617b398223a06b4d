import { useTranslation } from 'react-i18next'
import { Spinner } from './spinner'

/** Stands in for a page while its module loads. */
export function LoadingScreen() {
  const { t } = useTranslation()
  return (
    <div role="status" aria-label={t('common.loading')} className="flex h-full items-center justify-center">
      <Spinner className="size-9" />
    </div>
  )
}
