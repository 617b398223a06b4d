import type { Db } from '@zoltpos/local-db/store'
import { productVatRate } from '@zoltpos/pos-services/orders/bill/service-vat'
import { round2, round4 } from '../amounts'
import type { Component, SaleLine } from './transaction'

/** What the module wants to know of an article besides its price. */
interface ArticleFacts {
  code: string
  departmentId: string | null
  departmentName: string | null
  outOfScope: boolean
  /** For an article sold by weight. */
  weightUnit: 'kg' | 'hg' | 'g' | null
  gtin: string | null
}

interface ArticleRow {
  id: string
  sku: string | null
  barcode: string | null
  vat_out_of_scope: number
  sold_by_weight: number
  weight_unit: string | null
  category_id: string | null
  category_name: string | null
  sort_order: number | null
}

const departmentOf = ({
  category_id,
  category_name,
  sort_order,
}: Pick<ArticleRow, 'category_id' | 'category_name' | 'sort_order'>) => ({
  departmentId: sort_order && sort_order > 0 ? String(sort_order) : category_id,
  departmentName: category_name,
})

export function articleFacts(db: Db, productId: string | null | undefined): ArticleFacts | null {
  if (!productId) return null
  const row = db
    .prepare<ArticleRow>(
      `SELECT p.id, p.sku, p.barcode, p.vat_out_of_scope, p.sold_by_weight, p.weight_unit,
         c.id AS category_id, c.name AS category_name, c.sort_order
       FROM products p LEFT JOIN categories c ON c.id = p.category_id WHERE p.id = ?`,
    )
    .get(productId)
  if (!row) return null
  const unit = row.weight_unit === 'hg' || row.weight_unit === 'g' ? row.weight_unit : 'kg'
  return {
    code: row.sku?.trim() || row.id,
    ...departmentOf(row),
    outOfScope: row.vat_out_of_scope === 1,
    weightUnit: row.sold_by_weight === 1 ? unit : null,
    gtin: /^\d{8,14}$/.test(row.barcode ?? '') ? row.barcode : null,
  }
}

const PER_KILOGRAM = { kg: 1, hg: 10, g: 1000 }

/** The module counts in kilograms, whatever unit the scale and the price list have. */
export function weighed(unit: keyof typeof PER_KILOGRAM, qty: number, unitPrice: number) {
  const factor = PER_KILOGRAM[unit]
  return {
    quantityType: 'KILOGRAM',
    qty: round4(qty / factor),
    unitPrice: round2(unitPrice * factor),
    price: round2(qty * unitPrice),
  }
}

/** A menu's own code and department, and what it consists of when the guest had no choice. */
export function menuFields(
  db: Db,
  menuId: string,
  takeaway: boolean,
): Pick<SaleLine, 'productId' | 'departmentId' | 'departmentName' | 'components'> {
  const menu = db
    .prepare<{
      sku: string | null
      category_id: string | null
      category_name: string | null
      sort_order: number | null
    }>(
      `SELECT m.sku, c.id AS category_id, c.name AS category_name, c.sort_order
       FROM combos m LEFT JOIN categories c ON c.id = m.category_id WHERE m.id = ?`,
    )
    .get(menuId)
  return {
    productId: menu?.sku?.trim() || menuId,
    ...(menu?.category_id && departmentOf(menu)),
    components: menuComponents(db, menuId, takeaway),
  }
}

interface MenuItem {
  product_id: string | null
  product_name: string
  qty: number | null
  section: string | null
  menu_price: number | null
  price: number | null
}

function menuComponents(db: Db, menuId: string, takeaway: boolean): Component[] {
  const items = db
    .prepare<MenuItem>(
      `SELECT i.product_id, i.product_name, i.qty, i.section, i.menu_price, p.price
       FROM combo_items i LEFT JOIN products p ON p.id = i.product_id WHERE i.combo_id = ? ORDER BY i.rowid`,
    )
    .all(menuId)
  const sections = items.flatMap(({ section }) => section?.trim() || [])
  // Nobody noted which of several dishes the guest took.
  if (new Set(sections).size < sections.length) return []
  const components = items.flatMap((item): Component[] => {
    const vatRate = item.product_id ? productVatRate(db, item.product_id, takeaway) : null
    if (item.price === null || vatRate === null) return []
    const facts = articleFacts(db, item.product_id)
    return [
      {
        productId: facts?.code,
        name: item.product_name,
        departmentId: facts?.departmentId,
        departmentName: facts?.departmentName,
        qty: item.qty || 1,
        unitPrice: item.price,
        vatRate,
        ...(facts?.outOfScope && { outOfScope: true }),
        menuPrice: item.menu_price,
      },
    ]
  })
  return components.length === items.length ? components : []
}
