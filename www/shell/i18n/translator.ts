import { knownLanguage } from '@zoltpos/pos-core/languages'
import i18next, { type LanguageDetectorModule } from 'i18next'
import { initReactI18next } from 'react-i18next'
import { loadModule } from '../load-module.ts'
import type { TextKey } from './keys.ts'
import { detectLanguage, type Language, rememberLanguage, SUPPORTED_LANGUAGES } from './languages.ts'
import { type Dictionary, withPlurals } from './plurals.ts'

/** The one translator. Components reach it through `useTranslation` of react-i18next, everything else from here. */
export const translator = i18next.createInstance()

/** What a function outside a component needs to write a text. */
export type Translate = (key: TextKey, values?: Record<string, string | number>) => string

/** Whether a key made from a code that came from elsewhere (a fiscal error, a refusal) has a text. */
export const isTextKey = (key: string): key is TextKey => translator.exists(key)

const dictionaries = {
  it: () => import('../../locales/it.json'),
  en: () => import('../../locales/en.json'),
  fr: () => import('../../locales/fr.json'),
  nl: () => import('../../locales/nl.json'),
} satisfies Record<Language, unknown>

const texts = async (language: Language) =>
  withPlurals((await loadModule<{ default: Dictionary }>(dictionaries[language])).default)

const load = async (language: Language) =>
  translator.addResourceBundle(language, 'translation', await texts(language), true)

const FALLBACKS: Language[] = ['fr', 'it']

const languageMemory: LanguageDetectorModule = {
  type: 'languageDetector',
  detect: detectLanguage,
  cacheUserLanguage: rememberLanguage,
}

// The login page waits for one dictionary, not for four.
const first = detectLanguage()

await translator
  .use(languageMemory)
  .use(initReactI18next)
  .init({
    resources: { [first]: { translation: await texts(first) } },
    supportedLngs: SUPPORTED_LANGUAGES.map((language) => language.code),
    fallbackLng: FALLBACKS,
    nsSeparator: false,
    interpolation: { escapeValue: false },
  })

// Hyphenation and screen readers follow the page's own mark.
const markPage = (language: string) => {
  if (typeof document !== 'undefined') document.documentElement.lang = language
}
markPage(first)
translator.on('languageChanged', markPage)

/** For texts that the present language lacks. Behind the login: its page has to be there quickly. */
export const loadFallbacks = () => Promise.all(FALLBACKS.map(load))

if (typeof document === 'undefined') await Promise.all(SUPPORTED_LANGUAGES.map(({ code }) => load(code)))

const { changeLanguage } = translator
let wanted: string | undefined
translator.changeLanguage = async (code, done) => {
  wanted = code
  const language = knownLanguage(code)
  if (language) await load(language)
  // Somebody who taps two flags gets the second one, however long the first takes to load.
  return code === wanted ? changeLanguage(code, done) : translator.t
}
