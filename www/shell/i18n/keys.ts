import type fr from '../../locales/fr.json'

/**
 * The dictionary as screens address it: a plural pair (`title_one`, `title_other`) is one text, `title`.
 * The number of rooms is the exception: its dialog picks the form itself, "no room" being no singular there.
 */
type Addressed<Texts> = {
  [Key in keyof Texts as PluralBase<Texts, Key>]: Texts[Key] extends string ? string : Addressed<Texts[Key]>
}

type PluralBase<Texts, Key> = Key extends 'count_one' | 'count_other'
  ? Key
  : Key extends `${infer Base}_one`
    ? `${Base}_other` extends keyof Texts
      ? Base
      : Key
    : Key extends `${infer Base}_other`
      ? `${Base}_one` extends keyof Texts
        ? Base
        : Key
      : Key

type Paths<Texts> = {
  [Key in keyof Texts & string]: Texts[Key] extends string ? Key : `${Key}.${Paths<Texts[Key]>}`
}[keyof Texts & string]

export type Texts = Addressed<typeof fr>

/** Every key that a screen may ask a text for. */
export type TextKey = Paths<Texts>

declare module 'i18next' {
  interface CustomTypeOptions {
    resources: { translation: Texts }
    nsSeparator: false
    // The pairs are already one key above; the library would cut `payment_other` to `payment` as well.
    pluralSeparator: '<none>'
    strictKeyChecks: true
  }
}
