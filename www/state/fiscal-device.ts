/**
 * Decides whether the RT device is simulated, for which either of two signs is enough, and picks
 * the language code for the Belgian module.
 */
type RtMode = 'simulator' | 'production'

export const rtRunMode = (protocol: string, testOnly: boolean): RtMode =>
  protocol === 'simulator' || testOnly ? 'simulator' : 'production'

export const isRtSimulated = (protocol: string, mode: string) =>
  protocol === 'simulator' || mode === 'simulator'

/** The language that the Belgian module is spoken to in. */
export function fdmLanguage(language: string | null | undefined): 'NL' | 'EN' | 'FR' {
  // Two letters decide: 'nl-BE' gives NL, while null, '' and 'de' all end as FR.
  const code = language?.slice(0, 2).toLowerCase()
  return code === 'nl' ? 'NL' : code === 'en' ? 'EN' : 'FR'
}
