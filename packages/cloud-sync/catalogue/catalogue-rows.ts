import { isKnownRow, writeNews } from '@zoltpos/local-db/insert'
import type { Db, Row, Tx, Value } from '@zoltpos/local-db/store'
import {
  type Fields,
  firstOf,
  flagOr,
  numberOr,
  oneOf,
  priceOr,
  textOf,
  textOrNull,
  textUnlessAbsent,
  translationsOf,
  trimmedOrNull,
} from '@zoltpos/pos-core/fields'
import { numberOf, r2 } from '@zoltpos/pos-core/money'
import { servicePrices } from './service-prices'

// Categories, products and variants as the back office sends them, as rows of the till. What an older back office
// leaves out keeps the value that the till has.

type Columns = Record<string, Value>
/** `known` is the row that the till has of the item. */
type ToRow = (item: Fields, known: Row | undefined) => Columns

type Table = 'categories' | 'products' | 'product_variants'

const finder = (db: Db, table: Table) => db.prepare(`SELECT * FROM ${table} WHERE id = ?`)

/** Whether the till has to write an item at all: of most pulls it has nearly everything. */
export function isNews(db: Db, table: Table, toRow: ToRow) {
  const find = finder(db, table)
  return (item: Fields) => {
    const known = find.get(textOf(item.id))
    return !isKnownRow(toRow(item, known), known)
  }
}

/**
 * Writes item after item and answers how many were taken; one that the table refuses is told. Each write is a single
 * statement, which fails as a whole: a savepoint for each would take most of the time.
 */
export function writeRows(
  tx: Tx,
  table: Table,
  toRow: ToRow,
  items: Fields[],
  refused: (error: unknown) => void,
) {
  const find = finder(tx, table)
  let written = 0
  for (const item of items) {
    try {
      const known = find.get(textOf(item.id))
      writeNews(tx, table, toRow(item, known), known)
      written++
    } catch (error) {
      refused(error)
    }
  }
  return written
}

const TARGETS = ['kitchen', 'bar', 'receipt', 'none'] as const
const PRODUCT_TARGETS = ['inherit', ...TARGETS] as const
const UNITS = ['kg', 'hg', 'g'] as const

export const categoryRow: ToRow = (item, known) => ({
  id: textOf(item.id),
  name: textOf(item.name),
  color: textUnlessAbsent(item.color, '#F97316'),
  icon: textOrNull(item.icon),
  sort_order: numberOr(item.sort_order, 0),
  printer_target: oneOf(item.printer_target, TARGETS, 'receipt'),
  active: numberOr(item.active, 1),
  parent_id: 'parent_id' in item ? textOrNull(item.parent_id) : (known?.parent_id as string | undefined),
})

/** A snapshot may come without the rules that make takeaway and delivery prices; the master always has them. */
export type ProductSource = 'priced snapshot' | 'unpriced snapshot' | 'master'

const UNPRICED = { price_list2: null, price_list3: null }

/** `newCategories`: those that come along and aren't written yet. */
export function productRows(db: Db, source: ProductSource, newCategories: Fields[] = []): ToRow {
  // In one that has ended nobody would see the article.
  const categories = db.prepare('SELECT id, active FROM categories').all()
  const isCategory = new Set<string>()
  for (const { id, active } of [...categories, ...newCategories]) {
    if (numberOr(active, 1)) isCategory.add(textOf(id))
    else isCategory.delete(textOf(id))
  }
  // The back office hasn't heard yet that they were deleted here.
  for (const { id } of db
    .prepare("SELECT entity_id AS id FROM catalog_outbox WHERE kind = 'category_delete'")
    .all())
    isCategory.delete(textOf(id))
  const pricesOf = source === 'unpriced snapshot' ? () => UNPRICED : servicePrices(db)
  const own = source === 'master' ? masterColumns : snapshotColumns
  return (item, known) => {
    const kept = <T extends Value>(column: string, fresh: T) => (known ? (known[column] as T) : fresh)
    const vat_out_of_scope = flagOr(item.vat_out_of_scope, kept('vat_out_of_scope', 0))
    const row = {
      id: textOf(item.id),
      category_id: isCategory.has(textOf(item.category_id)) ? textOf(item.category_id) : null,
      name: textOf(item.name),
      name_translations: translationsOf(item.name_translations),
      description: textOrNull(item.description),
      // An edit here sends the rate back: of goods outside VAT, the back office mustn't hear one that it never had.
      vat_rate: numberOr(item.vat_rate, vat_out_of_scope === 1 ? 0 : 21),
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
      vat_out_of_scope,
      vat_rate_takeaway:
        'vat_rate_takeaway' in item
          ? numberOr(item.vat_rate_takeaway, null)
          : kept('vat_rate_takeaway', null),
      meal_voucher_eligible:
        item.meal_voucher_eligible === ''
          ? kept('meal_voucher_eligible', 1)
          : flagOr(item.meal_voucher_eligible, kept('meal_voucher_eligible', 1)),
      ...own(item, kept),
    }
    return { ...row, ...pricesOf(row) }
  }
}

const LAST = 9999

type Kept = <T extends Value>(column: string, fresh: T) => T

const snapshotColumns = (item: Fields, kept: Kept) => ({
  price: priceOr(firstOf(item.price_tarif, item.price), kept('price', null)),
  cost: numberOr(firstOf(item.price_wholesale, item.cost), 0),
  barcode: textOrNull(item.ean) ?? textOrNull(item.barcode),
  notes: textOrNull(item.notes),
  active: flagOr(item.active, kept('active', 1)),
  in_assortment: numberOr(item.in_assortment, 1),
  // Only the master tells it. Until it does, a new article moves none that somebody taps.
  sort_order: kept('sort_order', LAST),
})

const masterColumns = (item: Fields, kept: Kept) => ({
  price: priceOr(item.price, kept('price', null)),
  cost: numberOr(item.cost, 0),
  barcode: textOrNull(item.barcode),
  // It has none; an edit here would take those of the back office away.
  notes: kept('notes', null),
  active: 1,
  in_assortment: kept('in_assortment', 1),
  sort_order: numberOr(item.sort_order, 0),
})

export function variantRows(db: Db): ToRow {
  const product = db.prepare('SELECT price FROM products WHERE id = ?')
  const inCarts = variantsInCarts(db)
  return (item, known) => {
    const price = priceOr(item.price, known?.price)
    const stock = numberOr(item.stock_qty, null)
    return {
      id: textOf(item.id),
      product_id: textOf(item.product_id),
      name: textOf(item.label),
      price: price === null ? null : r2(price),
      price_modifier:
        price === null ? null : r2(r2(price) - numberOf(product.get(textOf(item.product_id))?.price)),
      variant_type: textUnlessAbsent(item.variant_type, 'other'),
      barcode: trimmedOrNull(item.barcode),
      sku: trimmedOrNull(item.sku),
      axis1_name: trimmedOrNull(item.axis1_name),
      axis1_value: trimmedOrNull(item.axis1_value),
      axis2_name: trimmedOrNull(item.axis2_name),
      axis2_value: trimmedOrNull(item.axis2_value),
      stock_qty: stock === null ? null : stock - (inCarts.get(textOf(item.id)) ?? 0),
      sort_order: numberOr(item.sort_order, 0),
      active: 1,
    }
  }
}

/** The back office counts what receipts have sold; what open bills have taken from stock is only known here. */
function variantsInCarts(db: Db): Map<string, number> {
  const taken = db
    .prepare<{ id: string; qty: number }>(
      `SELECT id, SUM(qty) AS qty FROM (
         SELECT i.variant_id AS id, i.variant_stock_taken AS qty
         FROM orders o CROSS JOIN order_items i ON i.order_id = o.id
         WHERE o.status IN ('open', 'in-progress', 'ready') AND i.variant_id IS NOT NULL
         UNION ALL SELECT variant_id, qty FROM variant_stock_holds
       ) GROUP BY id`,
    )
    .all()
  return new Map(taken.map(({ id, qty }) => [id, qty]))
}
