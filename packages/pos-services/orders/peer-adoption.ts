import { randomUUID } from 'node:crypto'
import { insertRow, knownId } from '@zoltpos/local-db/insert'
import type { Db, Tx } from '@zoltpos/local-db/store'
import { isRecord } from '@zoltpos/pos-core/fields'
import { fdmDeviceId } from '@zoltpos/pos-core/fiscal-belgium/device-id'
import { numberOf, r2 } from '@zoltpos/pos-core/money'
import { hasEnded } from '@zoltpos/pos-core/order-status'
import { isoStamp, readStamp } from '@zoltpos/pos-core/time'
import type { Till } from '@zoltpos/till/till'
import { bcastTableForOrder } from './announce'
import type { PeerLine, PeerOrder } from './answers'
import { reviveEmptyOrder } from './cancel'
import { deletedItemIds, purgeOldItemDeletions, tombstoneItem } from './deletions'
import { insertOrderLine } from './insert-line'
import { endMergedOrder } from './merged'
import { type Order, type OrderLine, orderById } from './order'
import { type LineQty, localPaidQty, ownPaidAmount, recomputePaidAmount } from './paid'
import { moveVariantStock } from './stock'
import { recalcOrderTotal } from './totals'
import { inTurnOfOrders } from './turn'

/**
 * Takes over another till's copy of an order. Of what both know, the later change wins; an order that ended here stays
 * as it is.
 */
export async function adoptPeerOrder(
  till: Till,
  peer: PeerOrder | null | undefined,
): Promise<{ ok: true; order_id: string } | { ok: false }> {
  const orderId = peer?.order_id
  if (!orderId) return { ok: false }
  const hasMore = await inTurnOfOrders(till, [orderId], async () => adopt(till, orderId, peer))
  if (hasMore) bcastTableForOrder(till, orderId)
  return { ok: true, order_id: orderId }
}

/** Answers whether this till knows more of the order now than the other one. */
function adopt({ db, clock }: Till, orderId: string, peer: PeerOrder): boolean {
  return db.write((tx) => {
    let hasMore = false
    const local = orderById(tx, orderId)
    const deleted = mergeDeletions(deletedItemIds(tx, orderId), peer.deleted_ids)
    const lines = itemsToAdopt(peer.items, deleted, randomUUID)
    if (!local || !hasEnded(local.status) || (lines.length && reviveEmptyOrder(tx, local, 'in-progress'))) {
      if (!local) openPeerOrder(tx, orderId, peer)
      for (const lineId of deleted) tombstoneItem(tx, orderId, lineId)
      const at = readStamp(peer.at)
      const isOld = local && !hasEnded(local.status) && at !== null && at < (readStamp(local.updated_at) ?? 0)
      hasMore = isOld
        ? completeOrder(tx, local, lines, deleted, peer, clock.now())
        : replaceOrder(tx, orderId, lines, deleted, peer, clock.now())
      // The time of the change itself: taken over from one another, two equal copies would else never come to rest.
      if (!isOld && !hasMore && at !== null) {
        tx.prepare('UPDATE orders SET updated_at = ? WHERE id = ?').run(isoStamp(at), orderId)
      }
    }
    purgeOldItemDeletions(tx)
    return hasMore
  })
}

type Deleted = ReadonlySet<string>

function replaceOrder(
  tx: Tx,
  orderId: string,
  lines: AdoptedLine[],
  deleted: Deleted,
  peer: PeerOrder,
  nowMs: number,
): boolean {
  const unknown = unknownThere(tx, orderId, peer, deleted)
  replaceLines(tx, orderId, lines, unknown, nowMs)
  adoptPeerOrderFields(tx, orderId, peer)
  recomputePaidAmount(tx, orderId)
  recalcOrderTotal(tx, orderId)
  return unknown.length > 0
}

/** Two waiters serve one table at the same moment: what this till took down would else be cooked and never be paid. */
function unknownThere(db: Db, orderId: string, peer: PeerOrder, deleted: Deleted): string[] {
  const known = new Set(peer.items?.map(({ id }) => id))
  // Only a till that names what it deleted shows by its silence that it hasn't heard of a line.
  if (!Array.isArray(peer.deleted_ids) || known.has(undefined)) return []
  return linesOf(db, orderId)
    .map(({ id }) => id)
    .filter((id) => !known.has(id) && !deleted.has(id))
}

/** From a copy that is older than this one only comes what is missing here. */
function completeOrder(
  tx: Tx,
  order: Order,
  lines: AdoptedLine[],
  deleted: Deleted,
  { paid_amount, paid_qty }: PeerOrder,
  nowMs: number,
): boolean {
  const own = linesOf(tx, order.id).map(({ id }) => id)
  const missing = lines.filter(({ id, item }) => item.id && !own.includes(id))
  const paidMore = numberOf(paid_amount) > order.paid_amount
  if (!missing.length && !paidMore && !own.some((id) => deleted.has(id))) return false
  const kept = own.filter((id) => !deleted.has(id))
  replaceLines(tx, order.id, missing, kept, nowMs)
  if (paidMore) adoptPeerOrderFields(tx, order.id, { order_id: order.id, paid_amount, paid_qty })
  recomputePaidAmount(tx, order.id)
  recalcOrderTotal(tx, order.id)
  return true
}

function openPeerOrder(tx: Tx, orderId: string, { table_id, type, guests }: PeerOrder) {
  insertRow<Partial<Order>>(tx, 'orders', {
    id: orderId,
    type: type ?? 'dine-in',
    status: 'in-progress',
    table_id: knownId(tx, 'tables', table_id),
    guests: guests ?? 1,
    price_list: 1,
  })
}

type AdoptedLine = ReturnType<typeof itemsToAdopt>[number]

function replaceLines(
  tx: Tx,
  orderId: string,
  adopted: readonly AdoptedLine[],
  kept: readonly string[],
  nowMs: number,
) {
  const replaced = linesOf(tx, orderId).filter(({ id }) => !kept.includes(id))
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
    if (!linesOf(tx, otherId).length) endMergedOrder(tx, otherId, orderId, nowMs)
  }
}

const linesOf = (db: Db, orderId: string) =>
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
      .prepare<OrderLine>(
        `SELECT i.* FROM order_items i JOIN orders o ON o.id = i.order_id
         WHERE i.id = ? AND i.order_id <> ? AND o.status IN ('open', 'in-progress', 'ready')`,
      )
      .get(id, orderId)
    if (!line) continue
    tx.prepare('DELETE FROM order_items WHERE id = ?').run(id)
    local.set(id, line)
    bereft.add(line.order_id)
  }
  return bereft
}

function mergeDeletions(known: readonly string[], fromPeer: unknown): Set<string> {
  const theirs = Array.isArray(fromPeer) ? fromPeer.filter((id) => typeof id === 'string' && id) : []
  return new Set([...known, ...theirs])
}

function itemsToAdopt(items: unknown, deleted: ReadonlySet<string>, makeId: () => string) {
  const lines = (Array.isArray(items) ? items : []) as PeerLine[]
  return lines.map((item) => ({ id: text(item.id) || makeId(), item })).filter(({ id }) => !deleted.has(id))
}

/** What the other till sent; a till that doesn't know the field leaves the local value. */
function carriedValue<F extends keyof PeerLine & keyof OrderLine>(
  peer: PeerLine,
  local: OrderLine | undefined,
  field: F,
): unknown {
  return peer[field] !== undefined ? peer[field] : (local?.[field] ?? null)
}

function insertAdopted(tx: Tx, orderId: string, id: string, peer: PeerLine, local: OrderLine | undefined) {
  const carried = (field: keyof PeerLine & keyof OrderLine) => carriedValue(peer, local, field)
  insertOrderLine(tx, {
    id,
    order_id: orderId,
    product_id: knownId(tx, 'products', peer.product_id),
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
    origin_device: fdmDeviceId(carried('origin_device')),
    ...(local && {
      created_at: local.created_at,
      sent_at: local.sent_at,
      variant_stock_taken: local.variant_stock_taken,
    }),
  })
}

const text = (value: unknown): string | null => (typeof value === 'string' ? value : null)

function number(value: unknown, fallback: number): number {
  const given = value ?? fallback
  return Number.isFinite(Number(given)) ? Number(given) : fallback
}

/** Writes what the other till says about the whole order. An absent field stays, null counts as 0. */
function adoptPeerOrderFields(tx: Tx, orderId: string, peer: PeerOrder) {
  const paid = amount(peer.paid_amount)
  const points = amount(peer.loyalty_redeemed)
  const discount = amount(peer.discount_value)
  const type = peer.discount_type === 'percent' || peer.discount_type === 'fixed' ? peer.discount_type : null
  tx.prepare(
    `UPDATE orders SET
       peer_paid_amount = COALESCE(?, peer_paid_amount),
       peer_paid_qty = COALESCE(?, peer_paid_qty),
       prepaid_total = COALESCE(?, prepaid_total),
       loyalty_redeemed = COALESCE(?, loyalty_redeemed),
       discount_type = CASE WHEN ? IS NULL THEN discount_type ELSE ? END,
       discount_value = COALESCE(?, discount_value)
     WHERE id = ?`,
  ).run(
    paid === null ? null : peerShare(paid, ownPaidAmount(tx, orderId)),
    isRecord(peer.paid_qty) ? JSON.stringify(peerQtyShare(peer.paid_qty, localPaidQty(tx, orderId))) : null,
    amount(peer.prepaid_total),
    points === null ? null : Math.trunc(points),
    discount,
    type,
    discount,
    orderId,
  )
}

function amount(value: unknown): number | null {
  if (value === undefined) return null
  const given = value ?? 0
  return typeof given === 'number' && Number.isFinite(given) ? given : null
}

/** Of what the other till counts as paid, the part that this till didn't take. */
const peerShare = (paid: unknown, own: unknown): number => Math.max(0, r2(numberOf(paid) - numberOf(own)))

function peerQtyShare(paid: LineQty, own: LineQty): LineQty {
  const ownQty = new Map(Object.entries(own))
  return Object.fromEntries(
    Object.entries(paid)
      .map(([id, qty]): [string, number] => {
        const elsewhere = numberOf(qty) - numberOf(ownQty.get(id))
        return [id, Math.round(elsewhere * 1000) / 1000]
      })
      .filter(([, qty]) => qty > 0),
  )
}
