import { translator } from '../shell/i18n/translator'

/** The language of every amount, date and time on screen. */
export const uiLocale = (): string | undefined => translator.resolvedLanguage ?? translator.language
