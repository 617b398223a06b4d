import { Link2 } from 'lucide-react'
import type { ReactNode } from 'react'
import { useTranslation } from 'react-i18next'
import { mergeClassNames } from '../../ui/class-names'
import { Notice } from '../../ui/notice'

/** What the back office decides for every till can be read here, and not changed. */
export const LockedGroup = ({ locked, children }: { locked: boolean; children: ReactNode }) => (
  <fieldset
    disabled={locked}
    aria-disabled={locked || undefined}
    className={mergeClassNames('flex min-w-0 flex-col gap-4', locked && 'pointer-events-none opacity-60')}
  >
    {children}
  </fieldset>
)

export function SyncedNotice() {
  const { t } = useTranslation()
  return (
    <Notice tone="info" icon={Link2} title={t('printer.synced_title')}>
      {t('printer.synced_hint')}
    </Notice>
  )
}
