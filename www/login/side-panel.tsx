/*
 * Draws the side of the login page with logo, version, illustration, clock and company name,
 * visible from the lg width upwards. The date comes from the minute clock and the name from the
 * config store, so a change in either draws the panel again; the version is handed in.
 */
import { useTranslation } from 'react-i18next'
import { DesignIllustration } from '../designs/design-illustration'
import { dateLocale } from '../format/locale'
import { useMinuteClock } from '../idle/use-minute-clock'
import { useConfigStore } from '../state/config'
import { AppLogo } from '../ui/app-logo'

/** The quiet half of the login page: what this till is, and what time it is. */
export function SidePanel({ version }: { version: string }) {
  const { t } = useTranslation()
  // Selecting the one field keeps other changes of the configuration from drawing the panel again.
  const companyName = useConfigStore((state) => state.companyName)
  // Time and date below are both written from this one value, so they can't disagree around
  // midnight.
  const now = useMinuteClock()
  // The locale is asked for at each call, so a render after a change of language uses the new one.
  // With h23 the hour after midnight reads 00, not 24 or 12.
  const show = (form: Intl.DateTimeFormatOptions) => now.toLocaleString(dateLocale(), form)

  return (
    <aside className="relative hidden w-[46%] max-w-[56rem] flex-col overflow-hidden border-r bg-primary-soft p-10 lg:flex">
      <header className="flex items-center gap-4">
        <span className="shrink-0 rounded-xl bg-white p-2.5 shadow-md">
          <AppLogo className="size-9" />
        </span>
        <div>
          <p className="text-xl font-bold tracking-tight">{t('login.title')}</p>
          <p className="text-sm text-muted-foreground low:hidden">{t('login.subtitle')}</p>
        </div>
        {version && (
          <p className="ml-auto self-start whitespace-nowrap text-xs text-muted-foreground">
            ZoltPOS v{version}
          </p>
        )}
      </header>
      <div className="my-6 flex min-h-0 flex-1 items-center justify-center [container-type:size]">
        <DesignIllustration slot="login" className="w-[min(84cqw,100cqh*var(--aspect))]" />
      </div>
      <footer>
        <p className="text-7xl font-light tabular-nums tracking-tighter">
          {show({ hour: '2-digit', minute: '2-digit', hourCycle: 'h23' })}
        </p>
        <p className="mt-2 text-lg first-letter:uppercase">
          {show({ weekday: 'long', day: 'numeric', month: 'long' })}
        </p>
        <p className="mt-6 flex flex-wrap gap-x-3 text-sm text-muted-foreground">
          {companyName && <b className="font-semibold text-foreground">{companyName}</b>}
          <span>ZoltPOS · {t('login.subtitle')}</span>
        </p>
      </footer>
    </aside>
  )
}
