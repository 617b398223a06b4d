import { translator } from '../shell/i18n/translator'

/** The language on screen, as texts and amounts follow it. */
export const uiLocale = (): string | undefined => translator.resolvedLanguage ?? translator.language

/** English shops of the euro zone write the day first. */
export const dateLocale = () => (uiLocale() === 'en' ? 'en-GB' : uiLocale())
