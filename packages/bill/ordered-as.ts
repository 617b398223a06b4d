import type { Db } from '@zoltpos/local-db/store'
import { grossPriceFor } from '@zoltpos/pos-core/catalog'
import type { LineFields } from '@zoltpos/pos-core/line-fields'
import {
  type OrderedArticle,
  type OrderedAs,
  type OrderedDish,
  orderedAsOf,
  type PrinterTarget,
} from '@zoltpos/pos-core/ordered-as'

type Sold = Partial<Pick<LineFields, 'product_id' | 'combo_id' | 'ordered_as'>>

/**
 * What the line was ordered as, whatever the owner has made of the article since. Lines in the books of
 * 1.2.0 don't say it, and are looked up.
 */
export function orderedAs(db: Db, line: Sold): OrderedAs | null {
  const kept = orderedAsOf(line.ordered_as)
  const sold = line.product_id ?? line.combo_id
  // 1.2 may have made another article of the line and left what it was before.
  return kept && (!sold || kept.id === sold) ? kept : asListed(db, line)
}

/**
 * The same of an article or menu that the order has, or has had. Today's lunch and tomorrow's may be on it: what comes is
 * the last that was ordered, what goes the last that was taken off.
 */
export function orderedOn(db: Db, orderId: string, sold: Sold, goes = false): OrderedAs | null {
  const article = sold.product_id ?? sold.combo_id ?? null
  const line = db
    .prepare<{ ordered_as: string }>(
      `SELECT ordered_as FROM (
         SELECT ordered_as, 0 AS gone, created_at AS at, rowid AS place FROM order_items
         WHERE order_id = ? AND COALESCE(product_id, combo_id, ordered_as ->> '$.id') = ? AND ordered_as IS NOT NULL
         UNION ALL SELECT ordered_as, 1, '', 0 FROM removed_articles WHERE order_id = ? AND article = ?)
       ORDER BY gone = ? DESC, at DESC, place DESC LIMIT 1`,
    )
    .get(orderId, article, orderId, article, goes ? 1 : 0)
  return orderedAs(db, { ...sold, ordered_as: line?.ordered_as })
}

/** What the catalogue says of it now: for a line that is being rung up. */
export function asListed(db: Db, { product_id, combo_id }: Sold): OrderedAs | null {
  if (product_id) {
    const row = articleRow(db, product_id)
    return row ? articleOf(row) : null
  }
  return combo_id ? menuOf(db, combo_id) : null
}

interface ArticleRow {
  id: string
  sku: string | null
  barcode: string | null
  vat_out_of_scope: number
  sold_by_weight: number
  weight_unit: string | null
  vat_rate: number | null
  vat_rate_takeaway: number | null
  price: number | null
  price_includes_vat: number | null
  station: PrinterTarget | null
  category_id: string | null
  category_name: string | null
  sort_order: number | null
}

const ARTICLE = `p.id, p.sku, p.barcode, p.vat_out_of_scope, p.sold_by_weight, p.weight_unit, p.vat_rate,
  p.vat_rate_takeaway, p.price, p.price_includes_vat, COALESCE(NULLIF(p.print_target, 'inherit'), c.printer_target) AS station,
  c.id AS category_id, c.name AS category_name, c.sort_order`

const articleRow = (db: Db, productId: string) =>
  db
    .prepare<ArticleRow>(
      `SELECT ${ARTICLE} FROM products p LEFT JOIN categories c ON c.id = p.category_id WHERE p.id = ?`,
    )
    .get(productId)

const categoryOf = ({
  category_id: id,
  category_name: name,
  sort_order,
}: Pick<ArticleRow, 'category_id' | 'category_name' | 'sort_order'>) =>
  id ? { category: id, department: { id: sort_order && sort_order > 0 ? String(sort_order) : id, name } } : {}

function articleOf(row: ArticleRow): OrderedArticle {
  const { id, sku, barcode, station, weight_unit: unit } = row
  const vat = ratesOf(row)
  return {
    id,
    code: sku?.trim() || id,
    ...categoryOf(row),
    ...(station && { station }),
    ...(row.vat_out_of_scope === 1 && { untaxed: true }),
    ...(row.sold_by_weight === 1 && { unit: unit === 'hg' || unit === 'g' ? unit : 'kg' }),
    ...(barcode && /^\d{8,14}$/.test(barcode) && { gtin: barcode }),
    ...((row.vat_rate_takeaway !== null || row.vat_out_of_scope === 1) && vat && { vat }),
  }
}

function ratesOf(row: Pick<ArticleRow, 'vat_rate' | 'vat_rate_takeaway' | 'vat_out_of_scope'>) {
  // The back office may have a rate beside the mark.
  if (row.vat_out_of_scope === 1) return { here: 0, takeaway: 0 }
  const { vat_rate: here, vat_rate_takeaway } = row
  return here === null ? undefined : { here, takeaway: vat_rate_takeaway ?? here }
}

type MenuRow = Pick<ArticleRow, 'sku' | 'category_id' | 'category_name' | 'sort_order'> & { vat_rate: number }

interface DishRow extends Omit<ArticleRow, 'id'> {
  id: string | null
  product_name: string
  qty: number | null
  section: string | null
  menu_price: number | null
}

function menuOf(db: Db, id: string): OrderedAs | null {
  const menu = db
    .prepare<MenuRow>(
      `SELECT m.sku, m.vat_rate, c.id AS category_id, c.name AS category_name, c.sort_order
       FROM combos m LEFT JOIN categories c ON c.id = m.category_id WHERE m.id = ?`,
    )
    .get(id)
  if (!menu) return null
  const dishes = db
    .prepare<DishRow>(
      `SELECT i.product_name, i.qty, i.section, i.menu_price, ${ARTICLE}
       FROM combo_items i LEFT JOIN products p ON p.id = i.product_id LEFT JOIN categories c ON c.id = p.category_id
       WHERE i.combo_id = ? ORDER BY i.rowid`,
    )
    .all(id)
    .map(dishOf)
  const vat = { here: rateOfAll(dishes, 'here'), takeaway: rateOfAll(dishes, 'takeaway') }
  return {
    ...{ id, code: menu.sku?.trim() || id, ...categoryOf(menu), dishes },
    vat: { here: vat.here ?? menu.vat_rate, takeaway: vat.takeaway ?? menu.vat_rate },
  }
}

/** The menu's own rate only counts where its dishes have several. */
function rateOfAll(dishes: readonly OrderedDish[], service: 'here' | 'takeaway'): number | undefined {
  const [rate, ...others] = new Set(dishes.map(({ vat }) => vat?.[service]))
  return others.length ? undefined : rate
}

function dishOf(row: DishRow): OrderedDish {
  const { id, product_name: name, qty, section, menu_price, price } = row
  const vat = ratesOf(row)
  return {
    name,
    qty: qty || 1,
    ...(section?.trim() && { section: section.trim() }),
    ...(menu_price !== null && { menu_price }),
    ...(price !== null && { price: grossPriceFor(row, 1) }),
    ...(vat && { vat }),
    ...(id && { article: articleOf({ ...row, id }) }),
  }
}
