import { translator } from '../shell/i18n/translator'

/** The language on screen, as texts and amounts follow it. */
export const uiLocale = (): string | undefined => translator.resolvedLanguage ?? translator.language

let country: string | undefined

/** From the fiscal profile. */
export function setCountry(code: string | null | undefined) {
  country = code ?? undefined
}
export const shopCountry = () => country

/** English shops of the euro zone write the day first. */
export const dateLocale = () => (uiLocale() === 'en' ? 'en-GB' : uiLocale())
