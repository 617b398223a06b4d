import { type Fields, fieldsOf } from './fields'

/** Names by language code, as products, categories and promotions store them. */
export function parseTranslations(json: string | null | undefined): Fields {
  try {
    return fieldsOf(JSON.parse(json || '{}'))
  } catch {
    return {}
  }
}

export function translatedName(
  name: string,
  translations: string | null | undefined,
  language: string | null | undefined,
): string {
  if (!language || !translations) return name
  const names = parseTranslations(translations)
  const translated = Object.hasOwn(names, language) ? names[language] : null
  return typeof translated === 'string' && translated.trim() ? translated : name
}

/** The shop's own language repeats the name, and would go on showing the old one. Real translations stay. */
export function renamedIn(translations: string | null, before: string, name: string): string | null {
  const names = Object.entries(parseTranslations(translations))
  if (!names.some(([, each]) => each === before)) return translations
  return JSON.stringify(
    Object.fromEntries(names.map(([code, each]) => [code, each === before ? name : each])),
  )
}

interface Named {
  name: string
  name_translations?: string | null
}

const isInWord = (letter: string | undefined) => /[\p{L}\p{N}]/u.test(letter ?? '')

/** A line's name in another language; what it adds to the name of what is sold (a size, a weight) stays. */
export function translatedLineName(
  line: string,
  { name, name_translations }: Named,
  language: string | null | undefined,
): string {
  const at = line.indexOf(name)
  const end = at + name.length
  // An article that is called "Pizz" by now wasn't sold as "Pizza".
  if (at < 0 || isInWord(line[at - 1]) || isInWord(line[end])) return line
  return line.slice(0, at) + translatedName(name, name_translations, language) + line.slice(end)
}

export interface NamedLine {
  product_id?: string | null
  combo_id?: string | null
  product_name: string
}

/** Lines as the customer reads them; `sold` are the articles and menus that they name. */
export function translateLineNames<L extends NamedLine>(
  lines: readonly L[],
  sold: readonly (Named & { id: string })[],
  language: string | null | undefined,
): L[] {
  if (!language) return [...lines]
  const byId = new Map(sold.map((one) => [one.id, one]))
  return lines.map((line) => {
    const one = byId.get(line.product_id ?? line.combo_id ?? '')
    if (!one) return line
    const product_name = translatedLineName(line.product_name, one, language)
    return product_name === line.product_name ? line : { ...line, product_name }
  })
}
