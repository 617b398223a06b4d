/*
 * Shows the privacy text for the given purpose with a button that asks the main process to open
 * the privacy page in the current language; a failure to open it is ignored, so typing can go on.
 */
import { legalPageLabel } from '@zoltpos/pos-core/legal-pages'
import { useTranslation } from 'react-i18next'
import { api } from '../../shell/api'

/** Stands wherever a customer's data is typed. */
export function PrivacyNotice({ purpose }: { purpose: 'email' | 'customer' }) {
  const { t, i18n } = useTranslation()
  // resolvedLanguage is the one i18next found translations for, so the page is asked for in the
  // language of the text around it.
  const lang = i18n.resolvedLanguage ?? i18n.language
  return (
    <p className="text-xs text-muted-foreground">
      {t(`privacy.notice_${purpose}`)}{' '}
      <button
        type="button"
        className="text-primary-ink underline underline-offset-2"
        onClick={() => void api.invoke('app:open-legal', { page: 'privacy', lang }).catch(() => {})}
      >
        {legalPageLabel('privacy')}
      </button>
    </p>
  )
}
