import { translatedName } from '@zoltpos/pos-core/translations'
import { uiLocale } from './locale'

interface Named {
  name: string
  name_translations?: string | null
}

/** What an article or a menu is called in the language on screen; records keep the shop's own name. */
export const articleName = ({ name, name_translations }: Named): string =>
  translatedName(name, name_translations, uiLocale())
