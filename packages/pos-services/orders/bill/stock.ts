import type { Db, Tx } from '@zoltpos/local-db/store'
import { storedList, storedRecord } from '@zoltpos/local-db/stored-json'
import { numberOf } from '@zoltpos/pos-core/money'
import type { SplitLine } from '@zoltpos/pos-core/sale'
import { stockOf } from '@zoltpos/pos-core/weight'
import type { Order } from './order'

// Everything that writes stock. Product stock moves when an order is cashed; variant stock as soon as the variant
// is in a cart: its order line holds it, or, until there is a line, the pool `variant_stock_holds`.

const DUST = 1e-9

/** A product without a stock row is not tracked and stays so. */
export function moveProductStock(tx: Tx, productId: string | null | undefined, by: number) {
  if (!productId || !Number.isFinite(by) || by === 0) return
  // Guests who shared a dish bring back thirds of it.
  tx.prepare(
    `UPDATE inventory SET qty = ROUND(qty + ?, 6), updated_at = datetime('now') WHERE product_id = ?`,
  ).run(by, productId)
}

/** A variant whose stock is NULL is not tracked and stays so. */
export function moveVariantStock(tx: Tx, variantId: string | null | undefined, by: number) {
  if (!variantId || !Number.isFinite(by) || by === 0) return
  tx.prepare(
    'UPDATE product_variants SET stock_qty = stock_qty + ? WHERE id = ? AND stock_qty IS NOT NULL',
  ).run(by, variantId)
}

/** Goods that somebody brought back to the shop. */
export interface ReturnedGoods {
  product_id?: string | null
  variant_id?: string | null
  qty: number
}

export function putOnShelf(tx: Tx, goods: readonly ReturnedGoods[]) {
  for (const { product_id, variant_id, qty } of goods) {
    moveProductStock(tx, product_id, qty)
    moveVariantStock(tx, variant_id, qty)
  }
}

/** Product id → quantity that an order has already taken from stock. */
type AppliedStock = Record<string, number>

export const parseApplied = (text: string | null | undefined) => (storedRecord(text) ?? {}) as AppliedStock

/** What is still to be taken for these lines, one entry per product; a negative delta goes back. */
export function inventoryDelta(
  applied: AppliedStock,
  lines: readonly { product_id: string; qty: unknown }[],
) {
  const moves: { productId: string; delta: number }[] = []
  const next: AppliedStock = {}
  const gone = new Map(Object.entries(applied))
  for (const { product_id: productId, qty } of lines) {
    const wanted = numberOf(qty)
    const delta = wanted - numberOf(gone.get(productId))
    gone.delete(productId)
    if (delta) moves.push({ productId, delta })
    if (wanted) next[productId] = wanted
  }
  for (const [productId, taken] of gone) {
    if (numberOf(taken)) moves.push({ productId, delta: -numberOf(taken) })
  }
  return { moves, next }
}

/** Takes what the order's lines hold and was not taken yet, so that a split bill takes everything once. */
export function applyOrderInventory(tx: Tx, orderId: string) {
  const order = tx
    .prepare<{ applied: string | null }>('SELECT inventory_applied_lines AS applied FROM orders WHERE id = ?')
    .get(orderId)
  if (!order) return
  const lines = tx
    .prepare<{ id: string; product_id: string; qty: number; ordered_as: string | null }>(
      'SELECT id, product_id, qty, ordered_as FROM order_items WHERE order_id = ? AND product_id IS NOT NULL',
    )
    .all(orderId)
  // What a refund has put back came back once, whether its line is still on the bill or not.
  const ofLines = stockRefunded(tx, orderId, 'order_item_id')
  const wanted = stockRefunded(tx, orderId)
  for (const line of lines) {
    const { id, product_id } = line
    const out = Math.max(0, stockOf(line) - (ofLines.get(id) ?? 0))
    wanted.set(product_id, (wanted.get(product_id) ?? 0) + out)
  }
  const { moves, next } = inventoryDelta(
    parseApplied(order.applied),
    [...wanted].map(([product_id, qty]) => ({ product_id, qty })),
  )
  for (const { productId, delta } of moves) moveProductStock(tx, productId, -delta)
  tx.prepare('UPDATE orders SET inventory_applied = 1, inventory_applied_lines = ? WHERE id = ?').run(
    JSON.stringify(next),
    orderId,
  )
}

/** A line that a refund gave back, as the credit receipt stores it. */
export interface RefundedLine extends SplitLine {
  /** What really went back into stock; absent in the books of 1.1, whose refunds put back everything. */
  stock_back?: number
  variant_back?: number
  /** Of the order. */
  taken_off?: number
}

/** Product id, or order line id → what the refunds of an order have put back: all, or those of shares of its bill. */
export function stockRefunded(
  db: Db,
  orderId: string,
  by: 'product_id' | 'order_item_id' = 'product_id',
  ofShares = false,
): Map<string, number> {
  const back = new Map<string, number>()
  const refunds = db
    .prepare<{ split_lines: string | null }>(
      `SELECT r.split_lines FROM receipts r JOIN receipts sale ON sale.id = r.refund_of
       WHERE r.order_id = ? AND r.voided = 0 AND (NOT ? OR sale.split_mode IS NOT 'items')`,
    )
    .all(orderId, ofShares ? 1 : 0)
  for (const line of refunds.flatMap(({ split_lines }) => storedList<RefundedLine>(split_lines))) {
    const id = line[by]
    if (id) back.set(id, (back.get(id) ?? 0) + (line.stock_back ?? Math.abs(numberOf(line.qty))))
  }
  return back
}

/** An order ends: what was taken off it after one guest had paid is on the shelf again. */
export function settleOrderInventory(
  tx: Tx,
  { id, inventory_applied }: Pick<Order, 'id' | 'inventory_applied'>,
) {
  if (inventory_applied) applyOrderInventory(tx, id)
}

/** Gives back the product stock that was taken for an order. */
export function restoreAppliedInventory(tx: Tx, orderId: string) {
  const order = tx
    .prepare<{ applied: string | null }>(
      'SELECT inventory_applied_lines AS applied FROM orders WHERE id = ? AND inventory_applied = 1',
    )
    .get(orderId)
  if (!order) return
  if (order.applied === null) {
    // Taken before quantities were remembered: the lines themselves tell.
    const lines = tx
      .prepare<{ product_id: string; qty: number }>(
        'SELECT product_id, qty FROM order_items WHERE order_id = ? AND product_id IS NOT NULL',
      )
      .all(orderId)
    for (const { product_id, qty } of lines) moveProductStock(tx, product_id, qty)
  } else {
    for (const [productId, taken] of Object.entries(parseApplied(order.applied))) {
      moveProductStock(tx, productId, numberOf(taken))
    }
  }
  tx.prepare('UPDATE orders SET inventory_applied = 0, inventory_applied_lines = NULL WHERE id = ?').run(
    orderId,
  )
}

/** Gives back the variant stock that an order's lines hold. */
export function releaseOrderVariants(tx: Tx, orderId: string) {
  const lines = tx
    .prepare<{ id: string; variant_id: string; taken: number }>(
      `SELECT id, variant_id, variant_stock_taken AS taken FROM order_items
       WHERE order_id = ? AND variant_id IS NOT NULL AND variant_stock_taken <> 0`,
    )
    .all(orderId)
  for (const { id, variant_id, taken } of lines) {
    moveVariantStock(tx, variant_id, taken)
    tx.prepare('UPDATE order_items SET variant_stock_taken = 0 WHERE id = ?').run(id)
  }
}

function heldVariantStock(tx: Tx, variantId: string): number {
  const row = tx
    .prepare<{ qty: number }>('SELECT qty FROM variant_stock_holds WHERE variant_id = ?')
    .get(variantId)
  return Math.max(0, numberOf(row?.qty))
}

/** Puts stock that was already taken from the variant into the pool, or lets a line have it. */
function moveVariantHold(tx: Tx, variantId: string, by: number) {
  if (!Number.isFinite(by) || by === 0) return
  tx.prepare(
    `INSERT INTO variant_stock_holds (variant_id, qty) VALUES (?, ?)
     ON CONFLICT(variant_id) DO UPDATE SET qty = qty + excluded.qty`,
  ).run(variantId, by)
  tx.prepare('DELETE FROM variant_stock_holds WHERE variant_id = ? AND qty <= 1e-9').run(variantId)
}

/**
 * A variant enters a cart: its newest open line that has room holds the quantity, else the pool does. CROSS makes
 * SQLite begin with the few active orders; otherwise it reads every line ever sold.
 */
export function takeVariantForCart(tx: Tx, variantId: string, qty: number) {
  moveVariantStock(tx, variantId, -qty)
  const line = tx
    .prepare<{ id: string }>(
      `SELECT i.id FROM orders o CROSS JOIN order_items i ON i.order_id = o.id
       WHERE o.status IN ('open', 'in-progress', 'ready') AND i.variant_id = ?
         AND COALESCE(i.variant_stock_taken, 0) + ? <= i.qty
       ORDER BY i.created_at DESC, i.rowid DESC LIMIT 1`,
    )
    .get(variantId, qty)
  if (!line) return moveVariantHold(tx, variantId, qty)
  tx.prepare(
    'UPDATE order_items SET variant_stock_taken = COALESCE(variant_stock_taken, 0) + ? WHERE id = ?',
  ).run(qty, line.id)
}

/** A cart line is dropped before it was saved: at most what the pool holds goes back. */
export function returnVariantFromCart(tx: Tx, variantId: string, qty: number): number {
  const released = Math.min(qty, heldVariantStock(tx, variantId))
  if (released <= 0) return 0
  moveVariantStock(tx, variantId, released)
  moveVariantHold(tx, variantId, -released)
  return released
}

/** A new order line takes over what the pool holds for its variant, up to its own quantity. */
export function moveHoldToLine(tx: Tx, line: { id: string; variantId: string; qty: number }) {
  const taken = Math.min(line.qty, heldVariantStock(tx, line.variantId))
  if (taken <= 0) return
  moveVariantHold(tx, line.variantId, -taken)
  tx.prepare('UPDATE order_items SET variant_stock_taken = ? WHERE id = ?').run(taken, line.id)
}

interface VariantChange {
  oldQty: unknown
  newQty: unknown
  /** What the line holds now. */
  taken: unknown
  /** What the pool holds for the variant. */
  held: unknown
}

/** More is taken from the pool first; less gives back only what the line held beyond its new quantity. */
function variantQtyChangePlan({ oldQty, newQty, taken, held }: VariantChange) {
  const change = numberOf(newQty) - numberOf(oldQty)
  if (change > DUST) {
    const fromHold = Math.min(change, Math.max(0, numberOf(held)))
    return { stockMove: change - fromHold, fromHold, takenDelta: change }
  }
  if (change < -DUST) {
    const beyond = Math.max(0, Math.max(0, numberOf(taken)) - Math.max(0, numberOf(newQty)))
    const back = Math.min(-change, beyond)
    return { stockMove: 0 - back, fromHold: 0, takenDelta: 0 - back }
  }
  return { stockMove: 0, fromHold: 0, takenDelta: 0 }
}

interface VariantLine {
  id: string
  variant_id: string
  qty: number
  variant_stock_taken: number | null
}

/** Moves the variant's stock after the quantity of its order line changed. */
export function followLineQty(tx: Tx, line: VariantLine, newQty: number) {
  const { stockMove, fromHold, takenDelta } = variantQtyChangePlan({
    oldQty: line.qty,
    newQty,
    taken: line.variant_stock_taken,
    held: heldVariantStock(tx, line.variant_id),
  })
  moveVariantStock(tx, line.variant_id, -stockMove)
  moveVariantHold(tx, line.variant_id, -fromHold)
  if (!takenDelta) return
  tx.prepare(
    'UPDATE order_items SET variant_stock_taken = MAX(0, COALESCE(variant_stock_taken, 0) + ?) WHERE id = ?',
  ).run(takenDelta, line.id)
}
