import { legalPageUrl, PUBLISHER_NAME } from '@zoltpos/pos-core/legal-pages'
import { Copy, Database, ExternalLink, Scale, ShieldAlert, ShieldCheck } from 'lucide-react'
import { useEffect, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { api } from '../shell/api'
import { useAppVersion } from '../state/app-version'
import { AppLogo } from '../ui/app-logo'
import { Button } from '../ui/button'
import { Notice } from '../ui/notice'
import { MODULE_VERSIONS } from './modules'
import { PerformancePanel } from './performance-panel'
import type { StorageStatus } from './pos-settings'
import { Hint, SettingsCard } from './section'
import { useAnswer } from './use-answer'

export function AboutTab() {
  const { t } = useTranslation()
  const version = useAppVersion()
  const storage = useAnswer(() => api.invoke('security:storage-status'))
  return (
    <>
      <section className="flex items-center gap-4 rounded-xl border bg-card p-4">
        <AppLogo className="size-14" />
        <div>
          <h3 className="text-xl font-semibold">ZoltPOS</h3>
          <p className="text-sm text-muted-foreground">
            {t('about.version')} <b className="text-foreground tabular-nums">{version || '-'}</b>
          </p>
          <p className="text-sm text-muted-foreground">
            {t('about.publisher')} <b className="text-foreground">{PUBLISHER_NAME}</b>
          </p>
        </div>
      </section>
      <details className="rounded-xl border bg-card px-4 open:pb-4">
        <summary className="flex min-h-touch cursor-pointer items-center text-sm font-medium">
          {t('about.packages_title', { count: MODULE_VERSIONS.length })}
        </summary>
        <Hint>{t('about.packages_hint')}</Hint>
        <dl className="mt-3 grid max-h-60 grid-cols-[1fr_auto] gap-x-6 gap-y-1 overflow-y-auto font-mono text-sm">
          {MODULE_VERSIONS.map((module) => (
            <div key={module.name} className="contents">
              <dt className="truncate text-muted-foreground">{module.name}</dt>
              <dd>{module.version}</dd>
            </div>
          ))}
        </dl>
      </details>
      <LegalPages />
      {storage?.database && <DatabaseNotice {...storage.database} />}
      {storage && (
        <Protection
          safe={storage.level === 'strong'}
          title={t('about.storage_title')}
          lines={[t(`about.storage_${['strong', 'weak'].includes(storage.level) ? storage.level : 'none'}`)]}
        />
      )}
      <PerformancePanel />
    </>
  )
}

const COPIED_MS = 1800
const LEGAL_PAGES = ['privacy', 'terms', 'notice'] as const

function LegalPages() {
  const { t, i18n } = useTranslation()
  const language = i18n.resolvedLanguage
  const [copied, setCopied] = useState<string | null>(null)
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined)
  useEffect(() => () => clearTimeout(timer.current), [])
  async function copy(page: string) {
    try {
      await navigator.clipboard.writeText(legalPageUrl(page, language))
    } catch {
      return
    }
    setCopied(page)
    clearTimeout(timer.current)
    timer.current = setTimeout(() => setCopied(null), COPIED_MS)
  }
  return (
    <SettingsCard title={t('about.legal_title')} icon={Scale}>
      {LEGAL_PAGES.map((page) => (
        <div key={page} className="flex flex-wrap gap-2">
          <Button
            variant="outline"
            className="h-auto min-h-12 flex-[1_0_12rem] justify-between whitespace-normal py-1 text-left"
            onClick={() => void api.invoke('app:open-legal', { page, lang: language }).catch(() => {})}
          >
            {t(`about.${page}`)}
            <ExternalLink className="size-4 text-muted-foreground" aria-hidden />
          </Button>
          <Button
            variant="ghost"
            className="h-12 w-40"
            title={legalPageUrl(page, language)}
            onClick={() => void copy(page)}
          >
            <Copy className="size-4" aria-hidden />
            {t(copied === page ? 'about.copied' : 'about.copy_link')}
          </Button>
        </div>
      ))}
      <p className="select-text break-all text-xs text-muted-foreground">
        {legalPageUrl('privacy', language)}
      </p>
    </SettingsCard>
  )
}

/** Safe is a key that the back office could give back, or that nobody could give a copy to. */
function databaseIsSafe({ encrypted, escrowed, connected }: StorageStatus['database']) {
  return encrypted && (escrowed || !connected)
}

function DatabaseNotice(database: StorageStatus['database']) {
  const { t } = useTranslation()
  const { encrypted, protection, escrowed, connected } = database
  const lines = [t(encrypted ? 'about.db_encrypted' : 'about.db_plain')]
  if (encrypted && protection && protection !== 'strong')
    lines.push(t(protection === 'weak' ? 'about.storage_weak' : 'about.storage_none'))
  if (encrypted && connected) lines.push(t(escrowed ? 'about.db_escrowed' : 'about.db_not_escrowed'))
  lines.push(t('about.db_limits'))
  return (
    <Protection safe={databaseIsSafe(database)} title={t('about.db_title')} icon={Database} lines={lines} />
  )
}

interface ProtectionProps {
  safe: boolean
  title: string
  icon?: typeof Database
  lines: string[]
}

const Protection = ({ safe, title, lines }: ProtectionProps) => (
  <Notice tone={safe ? 'success' : 'warning'} icon={safe ? ShieldCheck : ShieldAlert} title={title}>
    {lines.map((line) => (
      <p key={line} className="mt-1 text-pretty">
        {line}
      </p>
    ))}
  </Notice>
)
