import i18next, { type LanguageDetectorModule } from 'i18next'
import { initReactI18next } from 'react-i18next'
import en from '../../locales/en.json'
import fr from '../../locales/fr.json'
import it from '../../locales/it.json'
import nl from '../../locales/nl.json'
import type { TextKey } from './keys.ts'
import { detectLanguage, rememberLanguage, SUPPORTED_LANGUAGES } from './languages.ts'
import { withPlurals } from './plurals.ts'

/** The one translator. Components reach it through `useTranslation` of react-i18next, everything else from here. */
export const translator = i18next.createInstance()

/** What a function outside a component needs to write a text. */
export type Translate = (key: TextKey, values?: Record<string, string | number>) => string

/** Whether a key made from a code that came from elsewhere (a fiscal error, a refusal) has a text. */
export const isTextKey = (key: string): key is TextKey => translator.exists(key)

const languageMemory: LanguageDetectorModule = {
  type: 'languageDetector',
  detect: detectLanguage,
  cacheUserLanguage: rememberLanguage,
}

const texts = (dictionary: Parameters<typeof withPlurals>[0]) => ({ translation: withPlurals(dictionary) })

void translator
  .use(languageMemory)
  .use(initReactI18next)
  .init({
    resources: { it: texts(it), en: texts(en), fr: texts(fr), nl: texts(nl) },
    supportedLngs: SUPPORTED_LANGUAGES.map((language) => language.code),
    fallbackLng: ['fr', 'it'],
    returnEmptyString: false,
    nsSeparator: false,
    interpolation: { escapeValue: false },
  })
