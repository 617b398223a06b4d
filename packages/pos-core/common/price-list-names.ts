import { type Language, languageOf } from './languages'

const NAMES: Record<Language, string[]> = {
  fr: ['Salle', 'À emporter', 'Livraison'],
  en: ['Dine-in', 'Takeaway', 'Delivery'],
  nl: ['Zaal', 'Afhalen', 'Bezorging'],
  it: ['Sala', 'Asporto', 'Delivery'],
}

/** What price lists 1, 2 and 3 are called until somebody names them. */
export const defaultPriceListNames = (locale: string): string[] => NAMES[languageOf(locale)]

/** Names that were never edited are read in each cashier's language, not in that of the machine. */
export const priceListNamesIn = (locale: string, stored: string[]): string[] =>
  Object.values(NAMES).some((names) => names.join() === stored.join())
    ? defaultPriceListNames(locale)
    : stored
