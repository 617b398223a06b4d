/** What the till speaks: on screen, on paper, to its customers. Every table of texts asks for one more with it. */
export const LANGUAGES = ['fr', 'it', 'en', 'nl'] as const
export type Language = (typeof LANGUAGES)[number]

/** One text for each of a list of languages, in its order. */
export type TextsIn<Languages extends readonly string[]> = { readonly [At in keyof Languages]: string }
export type EachLanguage = TextsIn<typeof LANGUAGES>

/** A table of such texts as each language reads it. */
export const byLanguage = <Code extends string, Name extends string>(
  languages: readonly Code[],
  table: Readonly<Record<Name, readonly string[]>>,
) =>
  Object.fromEntries(
    languages.map((language, column) => [
      language,
      Object.fromEntries(
        Object.entries<readonly string[]>(table).map(([name, texts]) => [name, texts[column]]),
      ),
    ]),
  ) as Record<Code, Record<Name, string>>

/** "it-IT" is Italian. */
export function knownLanguage(code: string | null | undefined): Language | undefined {
  const short = code?.slice(0, 2).toLowerCase()
  return LANGUAGES.find((language) => language === short)
}

/** Who reads none of them gets French. */
export const languageOf = (code: string | null | undefined): Language => knownLanguage(code) ?? 'fr'
