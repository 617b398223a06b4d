/**
 * Builds addresses and short labels for the legal pages, in a language that those pages have.
 */
export const LEGAL_LANGUAGES = ['fr', 'en', 'it', 'nl']
export const LEGAL_BASE = 'https://www.zoltpos.example/legal'
export const LEGAL_NAME = 'ZoltPOS'

export function legalLanguage(language: string | null | undefined): string {
  // "nl-BE" and "NL" both give "nl"; "de", an empty text or null end up as "fr".
  const code = (language ?? '').slice(0, 2).toLowerCase()
  return LEGAL_LANGUAGES.includes(code) ? code : 'fr'
}

export const legalPageUrl = (page: string, language: string | null | undefined) =>
  `${LEGAL_BASE}/${page}?lang=${legalLanguage(language)}`

export const legalPageLabel = (page: string) => `${LEGAL_BASE.replace(/^https:\/\//, '')}/${page}`
