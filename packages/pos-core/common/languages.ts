/** What the till speaks: on screen, on paper, to its customers. */
export const LANGUAGES = ['fr', 'en', 'nl', 'it'] as const
export type Language = (typeof LANGUAGES)[number]

/** "it-IT" is Italian; who reads none of them gets French. */
export function languageOf(code: string | null | undefined): Language {
  const short = code?.slice(0, 2).toLowerCase()
  return LANGUAGES.find((language) => language === short) ?? 'fr'
}
