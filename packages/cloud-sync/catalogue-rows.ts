import type { Command, Row, Tx, Value } from '@zoltpos/local-db/store'
import type { Log } from '@zoltpos/till/log'
import { type Fields, flagOr, numberOr, oneOf, textOf, textOrNull, translationsOf } from './fields'

// Categories and products as the back office sends them, as rows of the till. What an older back office leaves out
// keeps the value that the till has.

type Columns = Record<string, Value>

const TARGETS = ['kitchen', 'bar', 'receipt', 'none'] as const
const PRODUCT_TARGETS = ['inherit', ...TARGETS] as const
const UNITS = ['kg', 'hg', 'g'] as const

const upsertSql = (table: string, columns: string[]) =>
  `INSERT INTO ${table} (${columns.join(', ')}) VALUES (${columns.map(() => '?').join(', ')})
   ON CONFLICT(id) DO UPDATE SET ${columns.map((column) => `${column} = excluded.${column}`).join(', ')}`

const CATEGORY_COLUMNS = 'id name color icon sort_order printer_target active parent_id'.split(' ')
const UPSERT_CATEGORY = upsertSql('categories', CATEGORY_COLUMNS)

const PRODUCT_COLUMNS = (
  'id category_id name name_translations description price price_list2 price_list3 vat_rate cost sku barcode ' +
  'image_url notes active in_assortment sort_order ingredients allergens nutriscore is_food print_target ' +
  'quick_notes sold_by_weight weight_unit supply_shortage vat_out_of_scope vat_rate_takeaway meal_voucher_eligible'
).split(' ')
const UPSERT_PRODUCT = upsertSql('products', PRODUCT_COLUMNS)

export function categoryWriter(tx: Tx) {
  const find = tx.prepare('SELECT * FROM categories WHERE id = ?')
  const upsert = tx.prepare(UPSERT_CATEGORY)
  return (item: Fields, active = numberOr(item.active, 1)) => {
    const id = textOf(item.id)
    const known = find.get(id)
    write(upsert, CATEGORY_COLUMNS, known, {
      id,
      name: textOf(item.name),
      color: textOf(item.color) || '#F97316',
      icon: textOrNull(item.icon),
      sort_order: numberOr(item.sort_order, 0),
      printer_target: oneOf(item.printer_target, TARGETS, 'receipt'),
      active,
      parent_id: 'parent_id' in item ? textOrNull(item.parent_id) : (known?.parent_id as string | undefined),
    })
  }
}

/** `own` answers the columns that only the caller can tell, for an item and the row that the till has of it. */
export function productWriter(tx: Tx, own: (item: Fields, known: Row | undefined) => Columns) {
  const find = tx.prepare('SELECT * FROM products WHERE id = ?')
  const upsert = tx.prepare(UPSERT_PRODUCT)
  return (item: Fields) => {
    const id = textOf(item.id)
    const known = find.get(id)
    const kept = <T extends Value>(column: string, fresh: T) => (known ? (known[column] as T) : fresh)
    write(upsert, PRODUCT_COLUMNS, known, {
      id,
      name: textOf(item.name),
      name_translations: translationsOf(item.name_translations),
      description: textOrNull(item.description),
      vat_rate: numberOr(item.vat_rate, 21),
      sku: textOrNull(item.sku),
      image_url: textOrNull(item.image_url),
      ingredients: textOrNull(item.ingredients),
      allergens: textOrNull(item.allergens),
      nutriscore: textOrNull(item.nutriscore),
      is_food: numberOr(item.is_food, 0),
      print_target: oneOf(item.print_target, PRODUCT_TARGETS, 'inherit'),
      quick_notes: textOrNull(item.quick_notes),
      sold_by_weight: numberOr(item.sold_by_weight, 0),
      weight_unit: oneOf(item.weight_unit, UNITS, 'kg'),
      supply_shortage: textOrNull(item.supply_shortage),
      vat_out_of_scope: flagOr(item.vat_out_of_scope, kept('vat_out_of_scope', 0)),
      vat_rate_takeaway:
        'vat_rate_takeaway' in item
          ? numberOr(item.vat_rate_takeaway, null)
          : kept('vat_rate_takeaway', null),
      meal_voucher_eligible: flagOr(item.meal_voucher_eligible, kept('meal_voucher_eligible', 1)),
      ...own(item, known),
    })
  }
}

/**
 * Writes item after item and answers how many were taken; one that the table refuses is logged. Each write is a single
 * statement, which fails as a whole: a savepoint for each would take most of the time.
 */
export function writeEach(items: Fields[], log: Log, failure: string, write: (item: Fields) => void): number {
  let written = 0
  for (const item of items) {
    try {
      write(item)
      written++
    } catch (error) {
      log.error(failure, error)
    }
  }
  return written
}

// A pull brings thousands of rows of which a few are new: writing only those keeps the till answering.
function write(upsert: Command<Row>, columns: string[], known: Row | undefined, row: Columns) {
  const same = known && columns.every((column) => (row[column] ?? null) === known[column])
  if (!same) upsert.run(...columns.map((column) => row[column]))
}
