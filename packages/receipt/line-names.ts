import type { Db } from '@zoltpos/local-db/store'
import { parseTranslations, translatedLineName, translateLineNames } from '@zoltpos/pos-core/translations'

interface NamedLine {
  product_id?: string | null
  product_name: string
}

/** A letter that printers lack: they have Latin and Cyrillic ones. */
const FOREIGN = /(?![\p{sc=Latin}\p{sc=Cyrillic}\p{sc=Common}])\p{L}/u

/** Lines as paper can name them: in the reader's language, and never in letters that would come out as "????". */
export function printedNames<L extends NamedLine>(db: Db, lines: readonly L[], language?: string): L[] {
  if (!language && !lines.some(({ product_name }) => FOREIGN.test(product_name))) return [...lines]
  const products = db
    .prepare<{ id: string; name: string; name_translations: string | null }>(
      'SELECT id, name, name_translations FROM products WHERE id IN (SELECT value FROM json_each(?))',
    )
    .all(JSON.stringify(lines.flatMap(({ product_id }) => product_id ?? [])))
  return translateLineNames(lines, products, language).map((line, at) => {
    const product = FOREIGN.test(line.product_name) && products.find(({ id }) => id === line.product_id)
    if (!product) return line
    const stored = lines[at]!.product_name
    const names = Object.keys(parseTranslations(product.name_translations)).map((other) =>
      translatedLineName(stored, product, other),
    )
    const product_name = [stored, ...names].find((name) => !FOREIGN.test(name))
    return product_name ? { ...line, product_name } : line
  })
}
