import type { Db } from '@zoltpos/local-db/store'
import type { Station } from '@zoltpos/pos-core/kitchen-display'
import { numberOf } from '@zoltpos/pos-core/money'
import { printedNames } from '@zoltpos/receipt/line-names'

interface ComboComponent {
  product_id: string | null
  product_name: string
  qty: number | null
  /** Components of one section are alternatives. */
  section: string | null
  printer_target: string | null
}

const readComboItems = (db: Db, comboId: string): ComboComponent[] => printedNames(db, comboRows(db, comboId))

const comboRows = (db: Db, comboId: string): ComboComponent[] =>
  db
    .prepare<ComboComponent>(
      `SELECT ci.product_id, ci.product_name, ci.qty, ci.section,
         COALESCE(NULLIF(p.print_target, 'inherit'), c.printer_target) AS printer_target
       FROM combo_items ci
       LEFT JOIN products p ON p.id = ci.product_id
       LEFT JOIN categories c ON c.id = p.category_id
       WHERE ci.combo_id = ? ORDER BY ci.rowid`,
    )
    .all(comboId)

/** The kitchen cooks a menu as soon as one component is the kitchen's. */
function comboStation(components: readonly ComboComponent[]): Station {
  const targets = components.map((component) => component.printer_target ?? 'kitchen')
  return !targets.includes('kitchen') && targets.includes('bar') ? 'bar' : 'kitchen'
}

/** What a menu consists of, one text each; alternatives of a section share one. */
function comboKitchenLines(components: readonly ComboComponent[], multiplier: number): string[] {
  return components.flatMap((component) => {
    const section = component.section?.trim()
    const choices = section ? components.filter((other) => other.section?.trim() === section) : []
    if (choices.length > 1) {
      if (choices[0] !== component) return []
      return [`${section} : ${choices.map((other) => other.product_name).join(' / ')}`]
    }
    const qty = Math.round((component.qty || 1) * multiplier * 1000) / 1000
    return [qty === 1 ? component.product_name : `${qty} x ${component.product_name}`]
  })
}

interface Routable {
  product_id: string | null
  combo_id: string | null
  qty: number
  combo_components?: string[]
}

/** Gives each menu its station, in `field`, and the texts of its components; other rows stay as they are. */
export function routeComboRows<F extends string, R extends Routable & { [K in F]: string | null }>(
  db: Db,
  rows: R[],
  field: F,
): R[] {
  const menus = new Map<string, ComboComponent[]>()
  for (const row of rows) {
    if (!row.combo_id || row.product_id) continue
    const components = menus.get(row.combo_id) ?? readComboItems(db, row.combo_id)
    menus.set(row.combo_id, components)
    Object.assign(row, {
      [field]: comboStation(components),
      combo_components: comboKitchenLines(components, numberOf(row.qty) || 1),
    })
  }
  return rows
}
