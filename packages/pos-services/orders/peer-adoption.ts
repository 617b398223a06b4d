import { randomUUID } from 'node:crypto'
import { insertRow, knownId } from '@zoltpos/local-db/insert'
import type { Db, Tx } from '@zoltpos/local-db/store'
import { isRecord } from '@zoltpos/pos-core/fields'
import { fdmDeviceId } from '@zoltpos/pos-core/fiscal-belgium/device-id'
import { numberOf, r2 } from '@zoltpos/pos-core/money'
import { hasEnded, type OrderStatus } from '@zoltpos/pos-core/order-status'
import type { Till } from '@zoltpos/till/till'
import { bcastTableForOrder } from './announce'
import type { PeerLine, PeerOrder } from './answers'
import { reviveEmptyOrder } from './cancel'
import { deletedItemIds, purgeOldItemDeletions, tombstoneItem } from './deletions'
import { closeWhenPaid } from './due'
import { reportPaid } from './ended'
import { isTakenUpAgain } from './ended-elsewhere'
import { insertOrderLine } from './insert-line'
import { endMergedOrder, wasMerged } from './merged'
import { type Order, type OrderLine, orderById } from './order'
import { type LineQty, localPaidQty, ownPaidAmount, recomputePaidAmount } from './paid'
import { knowsMorePaid, learnPaidParts, paidPartsOf } from './peer-receipts'
import { learnSigned } from './signed-lines'
import { moveVariantStock } from './stock'
import { recalcOrderTotal } from './totals'
import { inTurnOfOrders } from './turn'

/**
 * Takes over another till's copy of an order. Of each line that both know the later one wins, and what only one of them
 * knows stays; an order that ended here stays as it is.
 */
export async function adoptPeerOrder(
  till: Till,
  peer: PeerOrder | null | undefined,
): Promise<{ ok: true; order_id: string; ended: boolean } | { ok: false }> {
  const orderId = peer?.order_id
  if (!orderId) return { ok: false }
  await inTurnOfOrders(till, [orderId], async () => mergePeerOrder(till, peer))
  const order = orderById(till.db, orderId)
  return { ok: true, order_id: orderId, ended: !order || hasEnded(order.status) }
}

/** For whoever has the order's turn already. */
export function mergePeerOrder(till: Till, peer: PeerOrder) {
  const { order_id: orderId } = peer
  const { hasMore, paid } = till.db.write((tx) => {
    let merged: Merged = { hasMore: false, paid: null }
    const local = orderById(tx, orderId)
    const deleted = mergeDeletions(deletedItemIds(tx, orderId), peer.deleted_ids)
    const lines = itemsToAdopt(peer.items, deleted, randomUUID)
    const isServed =
      !local ||
      !hasEnded(local.status) ||
      (lines.length > 0 && reviveEmptyOrder(tx, local, 'in-progress')) ||
      takeUpAgain(tx, local, peer)
    if (isServed) {
      if (!local) openPeerOrder(tx, orderId, peer)
      for (const lineId of deleted) tombstoneItem(tx, orderId, lineId)
      merged = merge(tx, orderId, lines, deleted, peer, till.clock.now())
      learnSigned(tx, orderId, peer.signed)
    }
    purgeOldItemDeletions(tx)
    return merged
  })
  if (paid) reportPaid(till, paid)
  else if (hasMore) bcastTableForOrder(till, orderId)
}

function takeUpAgain(tx: Tx, { id }: Order, peer: PeerOrder): boolean {
  if (!isTakenUpAgain(tx, peer)) return false
  tx.prepare('DELETE FROM peer_closed_orders WHERE order_id = ?').run(id)
  tx.prepare("UPDATE orders SET status = 'in-progress', closed_at = NULL WHERE id = ?").run(id)
  return true
}

interface Merged {
  /** This till knows more of the order than the other one. */
  hasMore: boolean
  /** What both tills took covers the bill. */
  paid: Order | null
}

type Deleted = ReadonlySet<string>

function merge(
  tx: Tx,
  orderId: string,
  theirs: AdoptedLine[],
  deleted: Deleted,
  peer: PeerOrder,
  nowMs: number,
): Merged {
  const mine = new Map(linesOf(tx, orderId).map((line) => [line.id, line]))
  const told = new Set(theirs.map(({ id }) => id))
  // Only a till that names what it deleted shows by its silence that it hasn't heard of a line.
  const namesDeleted = Array.isArray(peer.deleted_ids) && (peer.items ?? []).every(({ id }) => id)
  const news = theirs.filter(
    ({ id, item }) => isLater(item, mine.get(id)) && !isSettled(tx, orderId, id, item),
  )
  const gone = [...mine.keys()].filter((id) => deleted.has(id) || (!namesDeleted && !told.has(id)))
  if (news.length || gone.length) replaceLines(tx, orderId, news, gone, nowMs)

  const parts = paidPartsOf(peer.receipts)
  const paid = parts ? learnPaidParts(tx, orderId, parts) : adoptPaidSums(tx, orderId, peer)
  const terms = adoptTerms(tx, orderId, peer)
  tx.prepare('UPDATE orders SET revision = MAX(revision, ?) WHERE id = ?').run(peer.revision ?? 0, orderId)
  if (paid) recomputePaidAmount(tx, orderId)
  if (news.length || gone.length || terms) recalcOrderTotal(tx, orderId)

  const isNewThere = ({ id, revision }: OrderLine) => {
    const item = theirs.find((line) => line.id === id)?.item
    return !item || revision > (item.revision ?? revision)
  }
  const order = orderById(tx, orderId)!
  return {
    hasMore:
      namesDeleted &&
      (linesOf(tx, orderId).some(isNewThere) ||
        (peer.terms_revision ?? Infinity) < order.terms_revision ||
        (parts !== null && knowsMorePaid(tx, orderId, parts))),
    // A table that has paid and was left open there goes on with its meal.
    paid:
      paid && parts && knowsMorePaid(tx, orderId, parts) && closeWhenPaid(tx, order, nowMs) ? order : null,
  }
}

/** What an older till says counts: it doesn't know how often a line changed. */
function isLater(theirs: PeerLine, mine: OrderLine | undefined): boolean {
  if (!mine || theirs.revision === undefined) return true
  if (theirs.revision !== mine.revision) return theirs.revision > mine.revision
  // Changed on both tills at the same moment: each of them has to choose the same.
  return wordOf(theirs) > wordOf(mine)
}

const wordOf = ({ qty, unit_price, discount_value, discount_type, status, course, notes }: PeerLine) =>
  JSON.stringify([qty, unit_price, discount_value ?? 0, discount_type ?? null, status, course, notes ?? null])

/** The line has moved to another order since, or was paid there. */
function isSettled(db: Db, orderId: string, lineId: string, { revision }: PeerLine): boolean {
  const elsewhere = db
    .prepare<{ revision: number; status: OrderStatus; notes: string | null }>(
      `SELECT i.revision, o.status, o.notes FROM order_items i JOIN orders o ON o.id = i.order_id
       WHERE i.id = ? AND i.order_id <> ?`,
    )
    .get(lineId, orderId)
  if (!elsewhere || wasMerged(elsewhere)) return false
  return hasEnded(elsewhere.status) || elsewhere.revision > (revision ?? Infinity)
}

function openPeerOrder(tx: Tx, orderId: string, { table_id, type, guests, items, training }: PeerOrder) {
  insertRow<Partial<Order>>(tx, 'orders', {
    id: orderId,
    type: type ?? 'dine-in',
    // One that stays empty is given up here, too.
    status: items?.length ? 'in-progress' : 'open',
    table_id: knownId(tx, 'tables', table_id),
    guests: guests ?? 1,
    price_list: 1,
    training: training === 1 ? 1 : 0,
  })
}

type AdoptedLine = ReturnType<typeof itemsToAdopt>[number]

function replaceLines(
  tx: Tx,
  orderId: string,
  adopted: readonly AdoptedLine[],
  gone: readonly string[],
  nowMs: number,
) {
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
      .prepare<OrderLine>('SELECT * FROM order_items WHERE id = ? AND order_id <> ?')
      .get(id, orderId)
    const other = line && orderById(tx, line.order_id)
    if (!other || (hasEnded(other.status) && !wasMerged(other))) continue
    tx.prepare('DELETE FROM order_items WHERE id = ?').run(id)
    local.set(id, line)
    if (!hasEnded(other.status)) bereft.add(line.order_id)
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
    revision: number(peer.revision, 0),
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

/**
 * What the other till says about the whole order, when it said so later than this one. An absent field stays, null
 * counts as 0.
 */
function adoptTerms(tx: Tx, orderId: string, peer: PeerOrder): boolean {
  const { terms_revision: known } = orderById(tx, orderId)!
  const told = peer.terms_revision
  if (told !== undefined && told <= known) return false
  const points = amount(peer.loyalty_redeemed)
  const discount = amount(peer.discount_value)
  const type = peer.discount_type === 'percent' || peer.discount_type === 'fixed' ? peer.discount_type : null
  // An older till doesn't count its changes, and only adds to what stands here.
  const counts = told !== undefined
  tx.prepare(
    `UPDATE orders SET
       prepaid_total = COALESCE(?, prepaid_total),
       loyalty_redeemed = COALESCE(?, loyalty_redeemed),
       discount_type = CASE WHEN ? IS NULL THEN discount_type ELSE ? END,
       discount_value = COALESCE(?, discount_value),
       table_id = COALESCE(?, table_id),
       guests = COALESCE(?, guests),
       customer_id = CASE WHEN ? THEN ? ELSE customer_id END,
       terms_revision = COALESCE(?, terms_revision)
     WHERE id = ?`,
  ).run(
    amount(peer.prepaid_total),
    points === null ? null : Math.trunc(points),
    discount,
    type,
    discount,
    counts ? knownId(tx, 'tables', peer.table_id) : null,
    (counts && amount(peer.guests)) || null,
    counts && peer.customer_id !== undefined ? 1 : 0,
    knownId(tx, 'customers', peer.customer_id),
    told ?? null,
    orderId,
  )
  return true
}

/** An older till tells how much was paid, not by which receipts. */
function adoptPaidSums(tx: Tx, orderId: string, peer: PeerOrder): boolean {
  const paid = amount(peer.paid_amount)
  if (paid === null && !isRecord(peer.paid_qty)) return false
  tx.prepare(
    `UPDATE orders SET peer_paid_amount = COALESCE(?, peer_paid_amount), peer_paid_qty = COALESCE(?, peer_paid_qty)
     WHERE id = ?`,
  ).run(
    paid === null ? null : peerShare(paid, ownPaidAmount(tx, orderId)),
    isRecord(peer.paid_qty) ? JSON.stringify(peerQtyShare(peer.paid_qty, localPaidQty(tx, orderId))) : null,
    orderId,
  )
  return true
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
