/** The languages of the interface, in the order of the language pickers. */
export const SUPPORTED_LANGUAGES = [
  { code: 'it', name: 'Italiano', flag: 'it' },
  { code: 'en', name: 'English', flag: 'gb' },
  { code: 'fr', name: 'Français', flag: 'fr' },
  { code: 'nl', name: 'Nederlands', flag: 'nl' },
] as const

export type Language = (typeof SUPPORTED_LANGUAGES)[number]['code']

const STORAGE_KEY = 'zoltpos-lang'

/** The remembered language, else the first one of the browser that we speak ("fr-BE" is French), else French. */
export function detectLanguage(): Language {
  for (const wanted of [remembered(), ...browserLanguages()]) {
    const code = wanted?.toLowerCase().split('-')[0]
    const language = SUPPORTED_LANGUAGES.find((supported) => supported.code === code)
    if (language) return language.code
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
