/*
 * Offers the supported languages and switches the interface to the one tapped. The change goes
 * through i18next, so components that use its translation hook redraw by themselves.
 */
import { Check } from 'lucide-react'
import { useTranslation } from 'react-i18next'
import { SUPPORTED_LANGUAGES } from '../../shell/i18n/languages'
import { Button } from '../../ui/button'
import { Dialog } from '../../ui/dialog'
import { FlagIcon } from '../../ui/flag-icon'
import { ListRow } from '../../ui/list-row'
import type { DialogLife } from './dialogs'

export default function LanguagePicker({ onClose }: DialogLife) {
  const { t, i18n } = useTranslation()
  const choose = (code: string) => {
    // Not awaited: the dialog closes at once, even if the texts of the new language still have to
    // load.
    void i18n.changeLanguage(code)
    onClose()
  }
  return (
    <Dialog
      title={t('pos.special.change_lang_label')}
      onClose={onClose}
      footer={
        <Button variant="secondary" size="lg" onClick={onClose}>
          {t('common.cancel')}
        </Button>
      }
    >
      <p className="mb-3 text-sm text-muted-foreground">{t('pos.special.change_lang_desc')}</p>
      {SUPPORTED_LANGUAGES.map(({ code, name, flag }) => {
        // Compares with the language whose texts are really in use. If "de-AT" was asked for and
        // only "de" exists, the "de" row is still marked.
        const current = code === i18n.resolvedLanguage
        return (
          <ListRow
            key={code}
            className="min-h-14"
            leading={<FlagIcon code={flag} className="h-5 w-7" />}
            title={<span className="text-base">{name}</span>}
            trailing={current && <Check className="size-5" />}
            selected={current}
            onClick={() => choose(code)}
          />
        )
      })}
    </Dialog>
  )
}
