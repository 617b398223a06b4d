import type { Db, Tx } from '@zoltpos/local-db/store'
import { underTheirDish } from '@zoltpos/pos-core/add-ons'
import { forCooks } from '@zoltpos/pos-core/for-cooks'
import type { LineFields } from '@zoltpos/pos-core/line-fields'
import type { KitchenLine } from '../orders/bill/answers'
import { routeMenus } from './combos'

// The product names the station of a line; "inherit" leaves it to its category. Menus take their components'. Nobody cooks
// a gift card, a credit note or what was given back.

const LINES = `
  SELECT i.*, CASE WHEN i.gift_card_code IS NOT NULL OR i.unit_price < 0 THEN 'none'
    ELSE COALESCE(NULLIF(p.print_target, 'inherit'), c.printer_target, i.ordered_as ->> '$.station')
    END AS printer_target
  FROM order_items i
  LEFT JOIN products p ON p.id = i.product_id
  LEFT JOIN categories c ON c.id = p.category_id`

/**
 * As the kitchen reads them: an add-on that stood under another dish would end up on it. What was sent is where it went,
 * whatever the owner has made of its article since.
 */
const routed = (db: Db, lines: KitchenLine[]) =>
  routeMenus(db, underTheirDish(lines)).map((line) => ({
    ...line,
    printer_target: line.station ?? line.printer_target,
  }))

export const linesOfOrder = (db: Db, orderId: string): KitchenLine[] =>
  routed(
    db,
    db
      .prepare<KitchenLine>(`${LINES} WHERE i.order_id = ? ORDER BY i.course, i.created_at, i.rowid`)
      .all(orderId),
  )

const MOST_ORDERS = 300

/** Order id → lines; an order without lines is absent. */
export function linesForOrders(db: Db, orderIds: unknown): Record<string, KitchenLine[]> {
  const ids = (Array.isArray(orderIds) ? orderIds : []).filter((id) => typeof id === 'string' && id)
  const lines = db
    .prepare<KitchenLine>(
      `${LINES} WHERE i.order_id IN (SELECT value FROM json_each(?)) ORDER BY i.course, i.created_at, i.rowid`,
    )
    .all(JSON.stringify(ids.slice(0, MOST_ORDERS)))
  const byOrder: Record<string, KitchenLine[]> = {}
  for (const line of routed(db, lines)) {
    byOrder[line.order_id] ??= []
    byOrder[line.order_id]?.push(line)
  }
  return byOrder
}

const rowsById = (db: Db, lineIds: readonly string[]) =>
  db
    .prepare<KitchenLine>(
      `${LINES} WHERE i.id IN (SELECT value FROM json_each(?)) ORDER BY i.created_at, i.rowid`,
    )
    .all(JSON.stringify(lineIds))

export const linesById = (db: Db, lineIds: readonly string[]): KitchenLine[] =>
  routed(db, rowsById(db, lineIds))

/** What follows of these lines goes where they go now. */
export function markSent(tx: Tx, lineIds: readonly string[]) {
  const send = tx.prepare(
    `UPDATE order_items SET status = 'sent', sent_at = datetime('now'), station = ? WHERE id = ?`,
  )
  for (const { id, printer_target } of routeMenus(tx, rowsById(tx, lineIds)))
    send.run(printer_target ?? 'kitchen', id)
}

export const isCooking = ({ status }: Pick<KitchenLine, 'status'>) =>
  status === 'sent' || status === 'preparing'

/** An add-on goes where the line that it belongs to is made, whatever its own product says. */
export function stationFinder(db: Db, lines: readonly KitchenLine[]) {
  const known = new Map(lines.map((line) => [line.id, line]))
  const parentOf = ({ parent_item_id }: KitchenLine) => {
    if (!parent_item_id) return undefined
    if (!known.has(parent_item_id)) {
      for (const parent of linesById(db, [parent_item_id])) known.set(parent.id, parent)
    }
    return known.get(parent_item_id)
  }
  return (line: KitchenLine): string => {
    const seen = new Set([line])
    let root = line
    for (let parent = parentOf(root); parent && !seen.has(parent); parent = parentOf(root)) {
      seen.add(parent)
      root = parent
    }
    return root.printer_target ?? 'kitchen'
  }
}

/** A line as the list has it. */
export function listedDish({
  combo_components,
  ...line
}: Partial<LineFields> & Pick<KitchenLine, 'combo_components'>) {
  const { name, qty, notes } = forCooks(line)
  const parts = combo_components?.length ? ` (${combo_components.join(', ')})` : ''
  return { name: name + parts, qty, note: notes ?? undefined }
}
