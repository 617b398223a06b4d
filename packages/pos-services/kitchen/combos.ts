/*
 * Works out for each menu on an order which station makes it and which texts its cooks read. Both
 * start from the dishes that orderedAs finds for the line; where it finds none, the station is the
 * kitchen and there are no texts. routeMenus writes the two onto the lines it was given, while
 * menuTexts gives just the texts to callers that hold a menu in another form.
 */
import { orderedAs } from '@zoltpos/bill/ordered-as'
import type { Db } from '@zoltpos/local-db/store'
import type { Station } from '@zoltpos/pos-core/kitchen-display'
import { numberOf } from '@zoltpos/pos-core/money'
import type { OrderedDish } from '@zoltpos/pos-core/ordered-as'
import { printedNames } from '@zoltpos/receipt/line-names'
import type { KitchenLine } from '../orders/bill/answers'

interface Component extends OrderedDish {
  product_id: string | null
  product_name: string
}

/** Gives each menu its station and the texts of its components; other lines stay as they are. */
export function routeMenus(db: Db, lines: KitchenLine[]): KitchenLine[] {
  for (const line of lines) {
    // A line with a product of its own keeps its station, even if it has a combo_id.
    if (!line.combo_id || line.product_id) continue
    const dishes = orderedAs(db, line)?.dishes ?? []
    line.printer_target = menuStation(db, dishes)
    line.combo_components = menuTexts(db, line)
  }
  return lines
}

/** What so many of a menu consist of. */
export const menuTexts = (db: Db, menu: Parameters<typeof orderedAs>[1] & Pick<KitchenLine, 'qty'>) =>
  kitchenTexts(componentsOf(db, orderedAs(db, menu)?.dishes ?? []), numberOf(menu.qty) || 1)

const componentsOf = (db: Db, dishes: readonly OrderedDish[]): Component[] =>
  printedNames(
    db,
    dishes.map((dish) => ({ ...dish, product_id: dish.article?.id ?? null, product_name: dish.name })),
  )

/** The kitchen cooks a menu as soon as one component is the kitchen's. */
function menuStation(db: Db, dishes: readonly OrderedDish[]): Station {
  const now = stationsOf(
    db,
    dishes.flatMap(({ article }) => article?.id ?? []),
  )
  // What the database says now goes before the station kept with the article. A product that is
  // gone, or has no station, falls through to that one, and then to the kitchen.
  const stations = dishes.map(({ article }) => now.get(article?.id ?? '') ?? article?.station ?? 'kitchen')
  return !stations.includes('kitchen') && stations.includes('bar') ? 'bar' : 'kitchen'
}

/**
 * 'inherit' becomes null, so the category decides. The LEFT JOIN keeps products without a
 * category.
 */
const stationsOf = (db: Db, productIds: readonly string[]) =>
  new Map(
    db
      .prepare<{ id: string; station: string | null }>(
        `SELECT p.id, COALESCE(NULLIF(p.print_target, 'inherit'), c.printer_target) AS station
         FROM products p LEFT JOIN categories c ON c.id = p.category_id
         WHERE p.id IN (SELECT value FROM json_each(?))`,
      )
      .all(JSON.stringify(productIds))
      .map(({ id, station }) => [id, station]),
  )

/** What a menu consists of, one text each; alternatives of a section share one. */
function kitchenTexts(components: readonly Component[], multiplier: number): string[] {
  return components.flatMap((component) => {
    const { section } = component
    const choices = section ? components.filter((other) => other.section === section) : []
    if (choices.length > 1) {
      // Compared by identity: the first alternative speaks for its whole section, the others add
      // nothing.
      if (choices[0] !== component) return []
      return [`${section} : ${choices.map((other) => other.product_name).join(' / ')}`]
    }
    // Rounding keeps float noise off the ticket: 0.1 of three menus reads 0.3, not
    // 0.30000000000000004.
    const qty = Math.round(component.qty * multiplier * 1000) / 1000
    return [qty === 1 ? component.product_name : `${qty} x ${component.product_name}`]
  })
}
