import { randomUUID } from 'node:crypto'
import { knownId } from '@zoltpos/local-db/insert'
import type { Db, Tx } from '@zoltpos/local-db/store'
import { fdmDeviceId } from '@zoltpos/pos-core/fiscal-belgium/device-id'
import { carrying } from '@zoltpos/pos-core/line-fields'
import { hasEnded, type OrderStatus } from '@zoltpos/pos-core/order-status'
import { orderedAsOf } from '@zoltpos/pos-core/ordered-as'
import { insertOrderLine } from '../bill/insert-line'
import { type OrderLine, orderById } from '../bill/order'
import { recalcOrderTotal } from '../bill/order-total'
import { moveVariantStock } from '../bill/stock'
import { hasValidReceipt } from '../money/paid-by-receipts'
import { endMergedOrder } from './merged'
import type { PeerLine } from './peer-order'

// Lines that another till sent, and how they take the place of this till's own.

/** Until 1.3: what a till of 1.1 says counts, as it doesn't know how often a line changed. */
export function isLater(theirs: PeerLine, mine: OrderLine | undefined): boolean {
  if (!mine || theirs.revision === undefined) return true
  if (theirs.revision !== mine.revision) return theirs.revision > mine.revision
  // Changed on both tills at the same moment: each of them has to choose the same.
  return wordOf(theirs) > wordOf(mine)
}

const changing = carrying({
  qty: true,
  unit_price: true,
  discount_type: true,
  discount_value: true,
  course: true,
  notes: true,
  // They follow from the goods, or one till doesn't know what another one has.
  product_id: false,
  product_name: false,
  vat_rate: false,
  variant_id: false,
  variant_name: false,
  parent_item_id: false,
  combo_id: false,
  gift_card_code: false,
  bottles: false,
  credit_note: false,
  ordered_as: false,
  station: false,
})

/** Older tills compare the same, in this order. */
function wordOf(line: PeerLine) {
  const { qty, unit_price, discount_value, discount_type, course, notes, ...more } = changing(line)
  const known = [
    qty,
    unit_price,
    discount_value ?? 0,
    discount_type ?? null,
    line.status,
    course,
    notes ?? null,
  ]
  return JSON.stringify([...known, ...Object.values(more)])
}

/** The line has moved to another order since, or was paid there. */
export function isElsewhere(db: Db, orderId: string, lineId: string, { revision }: PeerLine): boolean {
  const elsewhere = db
    .prepare<{ revision: number; status: OrderStatus }>(
      `SELECT i.revision, o.status FROM order_items i JOIN orders o ON o.id = i.order_id
       WHERE i.id = ? AND i.order_id <> ?`,
    )
    .get(lineId, orderId)
  // A table that was cancelled here, and joined another one there, is on that one's bill.
  if (!elsewhere || elsewhere.status === 'cancelled') return false
  return hasEnded(elsewhere.status) || elsewhere.revision > (revision ?? Infinity)
}

export type AdoptedLine = ReturnType<typeof itemsToAdopt>[number]

/** Answers the other orders on which some of them stood. */
export function replaceLines(
  tx: Tx,
  orderId: string,
  adopted: readonly AdoptedLine[],
  gone: readonly string[],
  nowMs: number,
): ReadonlySet<string> {
  const replaced = linesOf(tx, orderId).filter(
    ({ id }) => gone.includes(id) || adopted.some((line) => line.id === id),
  )
  const local = new Map(replaced.map((line) => [line.id, line]))
  const bereft = takeFromOtherOrders(tx, orderId, adopted, local)
  for (const { id } of replaced) tx.prepare('DELETE FROM order_items WHERE id = ?').run(id)
  for (const { id, item } of adopted) {
    insertAdopted(tx, orderId, id, item, local.get(id))
    local.delete(id)
  }

  // Nothing holds the variant stock of a line that is gone.
  for (const line of local.values()) moveVariantStock(tx, line.variant_id, line.variant_stock_taken)
  for (const otherId of bereft) {
    recalcOrderTotal(tx, otherId)
    // One that guests have paid for here stays until its till says that it joined the other: they get that back.
    if (!linesOf(tx, otherId).length && !hasValidReceipt(tx, otherId))
      endMergedOrder(tx, otherId, orderId, nowMs)
  }
  return bereft
}

export const linesOf = (db: Db, orderId: string) =>
  db.prepare<OrderLine>('SELECT * FROM order_items WHERE order_id = ?').all(orderId)

// Where the other till merged two tables, this one still has the lines in the order that was merged away.
function takeFromOtherOrders(
  tx: Tx,
  orderId: string,
  adopted: readonly { id: string }[],
  local: Map<string, OrderLine>,
) {
  const bereft = new Set<string>()
  for (const { id } of adopted) {
    if (local.has(id)) continue
    const line = tx
      .prepare<OrderLine>('SELECT * FROM order_items WHERE id = ? AND order_id <> ?')
      .get(id, orderId)
    const other = line && orderById(tx, line.order_id)
    if (!other || (hasEnded(other.status) && other.status !== 'cancelled')) continue
    tx.prepare('DELETE FROM order_items WHERE id = ?').run(id)
    local.set(id, line)
    if (!hasEnded(other.status)) bereft.add(line.order_id)
  }
  return bereft
}

export function itemsToAdopt(items: unknown, deleted: ReadonlySet<string>) {
  const lines = (Array.isArray(items) ? items : []) as PeerLine[]
  return lines
    .map((item) => ({ id: text(item.id) || randomUUID(), item }))
    .filter(({ id }) => !deleted.has(id))
}

function insertAdopted(tx: Tx, orderId: string, id: string, peer: PeerLine, local: OrderLine | undefined) {
  // What a till doesn't know it doesn't send, and the local value stays.
  const carried = (field: keyof PeerLine & keyof OrderLine): unknown =>
    peer[field] !== undefined ? peer[field] : (local?.[field] ?? null)
  insertOrderLine(tx, {
    id,
    order_id: orderId,
    // A till that doesn't know the article yet still says which one it is.
    product_id: knownId(tx, 'products', peer.product_id ?? orderedAsOf(text(peer.ordered_as))?.id),
    product_name: String(peer.product_name ?? ''),
    qty: number(peer.qty, 1),
    unit_price: number(peer.unit_price, 0),
    vat_rate: number(peer.vat_rate, 10),
    notes: text(peer.notes),
    course: number(peer.course, 1),
    status: peer.status ?? 'pending',
    discount_value: number(carried('discount_value'), 0),
    discount_type: text(carried('discount_type')),
    variant_id: knownId(tx, 'product_variants', carried('variant_id')),
    variant_name: text(carried('variant_name')),
    parent_item_id: text(carried('parent_item_id')),
    combo_id: text(carried('combo_id')),
    gift_card_code: text(carried('gift_card_code')),
    bottles: text(carried('bottles')),
    credit_note: text(carried('credit_note')),
    ordered_as: text(carried('ordered_as')),
    station: STATIONS.find((station) => station === carried('station')) ?? null,
    origin_device: fdmDeviceId(carried('origin_device')),
    revision: number(peer.revision, 0),
    ...(local && {
      created_at: local.created_at,
      sent_at: local.sent_at,
      variant_stock_taken: local.variant_stock_taken,
    }),
  })
}

const STATIONS = ['kitchen', 'bar', 'receipt', 'none'] as const

const text = (value: unknown): string | null => (typeof value === 'string' ? value : null)

export function number(value: unknown, fallback: number): number {
  const given = value ?? fallback
  return Number.isFinite(Number(given)) ? Number(given) : fallback
}
