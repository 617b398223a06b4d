/*
 * Offers one button for each supported language and switches the interface at a tap. With a
 * cashier logged in the tap changes i18n alone; with nobody logged in it is also saved as a
 * setting of the till.
 */
import { Languages } from 'lucide-react'
import { useTranslation } from 'react-i18next'
import { api } from '../shell/api'
import { SUPPORTED_LANGUAGES } from '../shell/i18n/languages'
import { DEVICE_LANG_KEY, useAuthStore } from '../state/auth'
import { mergeClassNames } from '../ui/class-names'
import { FlagIcon } from '../ui/flag-icon'

/** The language of the interface: the cashier's own, or the till's while nobody is logged in. */
export function LanguageSwitcher({ compact = false }: { compact?: boolean }) {
  const { i18n } = useTranslation()
  // Undefined until i18next has settled on a language; the Italian button is marked until then.
  const current = i18n.resolvedLanguage ?? 'it'

  const choose = (code: string) => {
    void i18n.changeLanguage(code)
    // Read at the tap, so a login since the last render counts. If saving fails, the interface
    // keeps the new language all the same.
    if (!useAuthStore.getState().currentStaff) void api.setSetting(DEVICE_LANG_KEY, code).catch(() => {})
  }

  return (
    <div className="panel border flex items-center gap-0.5 rounded-full p-1">
      {!compact && <Languages className="mx-2 size-4 text-muted-foreground" aria-hidden />}
      {SUPPORTED_LANGUAGES.map(({ code, name, flag }) => (
        <button
          key={code}
          type="button"
          title={name}
          aria-pressed={code === current}
          onClick={() => choose(code)}
          className={mergeClassNames(
            'flex h-9 items-center gap-1.5 rounded-full px-3 text-xs font-semibold text-muted-foreground',
            'transition-colors touch:min-h-touch hover:text-foreground',
            code === current && 'bg-primary-soft text-primary-ink hover:text-primary-ink',
          )}
        >
          <FlagIcon code={flag} className="h-[11px] w-4" />
          {code.toUpperCase()}
        </button>
      ))}
    </div>
  )
}
