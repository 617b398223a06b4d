/*
 * Names a reduction in the language of the ticket. A percentage is added only when there is one: 5
 * gives "Korting 5%", while null and 0 give plain "Korting".
 */
import type { Language } from '../event'

type Kind = 'line' | 'bill' | 'coupon' | 'menu'

/**
 * Typed so that a new kind or language won't compile without its text.
 */
const LABELS: Record<Kind, Record<Language, string>> = {
  line: { FR: 'Remise', NL: 'Korting', EN: 'Discount', DE: 'Rabatt' },
  bill: { FR: 'Remise addition', NL: 'Korting rekening', EN: 'Bill discount', DE: 'Rabatt Rechnung' },
  coupon: { FR: 'Coupon', NL: 'Coupon', EN: 'Coupon', DE: 'Gutschein' },
  menu: { FR: 'Remise menu', NL: 'Menukorting', EN: 'Menu discount', DE: 'Menürabatt' },
}

/** "Remise 10%": how a reduction is called on the ticket. */
export const changeLabel = (kind: Kind, language: Language, percent?: number | null): string =>
  percent ? `${LABELS[kind][language]} ${percent}%` : LABELS[kind][language]
