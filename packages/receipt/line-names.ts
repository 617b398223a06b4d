import type { Settings } from '@zoltpos/local-db/settings'
import type { Db } from '@zoltpos/local-db/store'
import {
  type NamedLine,
  parseTranslations,
  translatedLineName,
  translateLineNames,
} from '@zoltpos/pos-core/translations'
import { tillLanguage } from './merchant'

/** What a guest is given speaks his language, as far as somebody has noted it. */
export function guestLanguage(db: Db, settings: Settings, orderId: string): string | undefined {
  const customer = db
    .prepare<{ language: string | null }>(
      'SELECT c.language FROM orders o JOIN customers c ON c.id = o.customer_id WHERE o.id = ?',
    )
    .get(orderId)
  return customer?.language?.trim() || tillLanguage(settings)
}

/** A letter that printers lack: they have Latin and Cyrillic ones. */
const FOREIGN = /(?![\p{sc=Latin}\p{sc=Cyrillic}\p{sc=Common}])\p{L}/u

/** Lines as paper can name them: in the reader's language, and never in letters that would come out as "????". */
export function printedNames<L extends NamedLine>(db: Db, lines: readonly L[], language?: string): L[] {
  if (!language && !lines.some(({ product_name }) => FOREIGN.test(product_name))) return [...lines]
  const idOf = ({ product_id, combo_id }: NamedLine) => product_id ?? combo_id
  const ids = JSON.stringify(lines.flatMap((line) => idOf(line) ?? []))
  const sold = db
    .prepare<{ id: string; name: string; name_translations: string | null }>(
      `SELECT id, name, name_translations FROM products WHERE id IN (SELECT value FROM json_each(?))
       UNION ALL SELECT id, name, name_translations FROM combos WHERE id IN (SELECT value FROM json_each(?))`,
    )
    .all(ids, ids)
  return translateLineNames(lines, sold, language).map((line, at) => {
    const one = FOREIGN.test(line.product_name) && sold.find(({ id }) => id === idOf(line))
    if (!one) return line
    const stored = lines[at]!.product_name
    const names = Object.keys(parseTranslations(one.name_translations)).map((other) =>
      translatedLineName(stored, one, other),
    )
    const product_name = [stored, ...names].find((name) => !FOREIGN.test(name))
    return product_name ? { ...line, product_name } : line
  })
}
