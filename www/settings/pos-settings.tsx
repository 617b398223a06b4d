/*
 * Frames the settings in a dialog, with the list of tabs on one side and the screen of the chosen
 * tab on the other. Which tabs exist follows from the staff's privileges and the config flags,
 * worked out anew on each render. The tab's key is also the key of the scrolling area, so a change
 * of tab mounts a fresh screen, scrolled to the top. When the storage level is none or weak, a
 * warning stands above each tab but 'about' and leads there.
 */
import { Settings } from 'lucide-react'
import { useEffect, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { type Answer, api } from '../shell/api'
import { isCurrentStaffPrivileged, useAuthStore } from '../state/auth'
import { useConfigStore } from '../state/config'
import { mergeClassNames } from '../ui/class-names'
import { Dialog } from '../ui/dialog'
import { leaveField } from '../ui/leave-field'
import { Notice } from '../ui/notice'
import { type TabKey, visibleTabs } from './tabs'

export type StorageStatus = Answer<'security:storage-status'>

interface PosSettingsProps {
  onClose: () => void
  initialTab?: TabKey
}

/** Each tab loads and saves its own; what was typed and not saved goes with it. */
export default function PosSettingsModal({ onClose, initialTab }: PosSettingsProps) {
  // leaveField goes first, while the fields of the tab are still mounted.
  const close = () => {
    leaveField()
    onClose()
  }
  const { t } = useTranslation()
  // The value is not used, but the subscription is: isCurrentStaffPrivileged() is a plain call,
  // and without this line a change of staff would not redraw the tabs.
  useAuthStore((auth) => auth.currentStaff)
  const flags = useConfigStore((config) => config.flags)
  const tabs = visibleTabs(isCurrentStaffPrivileged(), flags)
  // initialTab counts for the first render only. The key is kept even while its tab isn't visible;
  // the first tab stands in for it.
  const [chosen, setChosen] = useState<string>(initialTab ?? 'general')
  // Somebody else may have logged in while it was open.
  const tab = tabs.find(({ key }) => key === chosen) ?? tabs[0]!
  // Null until the answer is there, and after a failed request; no warning shows then.
  const [level, setLevel] = useState<StorageStatus['level'] | null>(null)

  useEffect(() => {
    api.invoke('security:storage-status').then(
      (status) => setLevel(status?.level ?? null),
      () => {},
    )
  }, [])

  return (
    <Dialog
      width="xl"
      icon={<Settings className="size-5 text-muted-foreground" aria-hidden />}
      title={t('pos.settings.title')}
      closeLabel={t('common.close')}
      onClose={close}
      className="h-[min(45rem,90dvh)] short:h-[96dvh]"
    >
      <div className="flex h-full flex-col gap-4 md:flex-row md:gap-6">
        <nav className="flex shrink-0 flex-wrap gap-1 md:w-52 md:flex-col md:flex-nowrap md:overflow-y-auto">
          {tabs.map(({ key, title, icon: Icon }) => (
            <button
              key={key}
              type="button"
              aria-current={key === tab.key || undefined}
              onClick={() => setChosen(key)}
              className={mergeClassNames(
                'flex min-h-touch items-center gap-2.5 rounded-lg px-3 text-left text-sm font-medium transition-colors',
                'hover:bg-accent',
                key === 'reset' && 'text-destructive-ink',
                key === tab.key && 'bg-primary-soft text-primary-ink hover:bg-primary-soft',
              )}
            >
              <Icon className="size-5 shrink-0" aria-hidden />
              {title(t)}
            </button>
          ))}
        </nav>
        <div
          key={tab.key}
          className="flex min-h-0 min-w-0 flex-1 flex-col gap-6 -mb-5 overflow-y-auto overscroll-contain pr-1 pb-5 *:shrink-0"
        >
          {(level === 'none' || level === 'weak') && tab.key !== 'about' && (
            <button type="button" className="text-left" onClick={() => setChosen('about')}>
              <span role="alert">
                <Notice tone="warning">{t(`about.storage_${level}`)}</Notice>
              </span>
            </button>
          )}
          <tab.Screen />
        </div>
      </div>
    </Dialog>
  )
}
