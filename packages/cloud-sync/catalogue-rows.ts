import type { Db, Row, Tx, Value } from '@zoltpos/local-db/store'
import { type Fields, flagOr, numberOr, oneOf, textOf, textOrNull, translationsOf } from './fields'

// Categories and products as the back office sends them, as rows of the till. What an older back office leaves out
// keeps the value that the till has.

type CategoryItem = Fields
type Columns = Record<string, Value>

const TARGETS = ['kitchen', 'bar', 'receipt', 'none'] as const
const PRODUCT_TARGETS = ['inherit', ...TARGETS] as const

const storedCategory = (db: Db, id: string) => db.prepare('SELECT * FROM categories WHERE id = ?').get(id)
export const storedProduct = (db: Db, id: string) => db.prepare('SELECT * FROM products WHERE id = ?').get(id)
export const categoryExists = (db: Db, id: string) => !!storedCategory(db, id)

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

export function writeCategory(tx: Tx, item: CategoryItem, active = numberOr(item.active, 1)) {
  const id = textOf(item.id)
  const known = storedCategory(tx, id)
  write(tx, UPSERT_CATEGORY, CATEGORY_COLUMNS, known, {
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

/** `own` holds the columns that only the caller can tell. */
export function writeProduct(tx: Tx, item: Fields, known: Row | undefined, own: Columns) {
  const kept = <T extends Value>(column: string, fresh: T) => (known ? (known[column] as T) : fresh)
  write(tx, UPSERT_PRODUCT, PRODUCT_COLUMNS, known, {
    id: textOf(item.id),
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
    weight_unit: oneOf(item.weight_unit, ['kg', 'hg', 'g'], 'kg'),
    supply_shortage: textOrNull(item.supply_shortage),
    vat_out_of_scope: flagOr(item.vat_out_of_scope, kept('vat_out_of_scope', 0)),
    vat_rate_takeaway:
      'vat_rate_takeaway' in item ? numberOr(item.vat_rate_takeaway, null) : kept('vat_rate_takeaway', null),
    meal_voucher_eligible: flagOr(item.meal_voucher_eligible, kept('meal_voucher_eligible', 1)),
    ...own,
  })
}

// A pull brings thousands of rows of which a few are new: writing only those keeps the till answering.
function write(tx: Tx, sql: string, columns: string[], known: Row | undefined, row: Columns) {
  const same = known && columns.every((column) => (row[column] ?? null) === known[column])
  if (!same) tx.prepare(sql).run(...columns.map((column) => row[column]))
}
