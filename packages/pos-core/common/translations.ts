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

interface NamedProduct {
  id: string
  name: string
  name_translations?: string | null
}

/** Lines as the customer reads them; what a line adds to its product's name (a size, a weight) stays. */
export function translateLineNames<L extends { product_id?: string | null; product_name: string }>(
  lines: readonly L[],
  products: readonly NamedProduct[],
  language: string | null | undefined,
): L[] {
  if (!language) return [...lines]
  const byId = new Map(products.map((product) => [product.id, product]))
  return lines.map((line) => {
    const product = line.product_id ? byId.get(line.product_id) : undefined
    if (!product) return line
    const name = translatedName(product.name, product.name_translations, language)
    // A function, because "$" in a name would otherwise be read as a pattern.
    const product_name = line.product_name.replace(product.name, () => name)
    return product_name === line.product_name ? line : { ...line, product_name }
  })
}
