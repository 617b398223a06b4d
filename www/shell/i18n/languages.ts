import { knownLanguage, type Language } from '@zoltpos/pos-core/languages'

/** In the order of the language pickers. */
const PICKED: Record<Language, { name: string; flag: string }> = {
  it: { name: 'Italiano', flag: 'it' },
  en: { name: 'English', flag: 'gb' },
  fr: { name: 'Français', flag: 'fr' },
  nl: { name: 'Nederlands', flag: 'nl' },
}

/** The languages of the interface. */
export const SUPPORTED_LANGUAGES = (Object.keys(PICKED) as Language[]).map((code) => ({
  code,
  ...PICKED[code],
}))

export type { Language }

const STORAGE_KEY = 'zoltpos-lang'

/** The remembered language, else the first one of the browser that we speak ("fr-BE" is French), else French. */
export function detectLanguage(): Language {
  for (const wanted of [remembered(), ...browserLanguages()]) {
    const language = knownLanguage(wanted)
    if (language) return language
  }
  return 'fr'
}

export function rememberLanguage(code: string) {
  try {
    localStorage.setItem(STORAGE_KEY, code)
  } catch {
    // Without storage the choice lasts until the page closes.
  }
}

function remembered() {
  try {
    return localStorage.getItem(STORAGE_KEY)
  } catch {
    return null
  }
}

const browserLanguages = () => (typeof navigator === 'undefined' ? [] : (navigator.languages ?? []))
