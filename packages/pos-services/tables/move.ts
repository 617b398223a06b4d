import { type SignedRecord, signThenWrite } from '@zoltpos/fiscal-engine/signed-record'
import { logActivity } from '@zoltpos/local-db/activity'
import type { Db, Tx } from '@zoltpos/local-db/store'
import { jointNote } from '@zoltpos/pos-core/joint-note'
import { numberOf } from '@zoltpos/pos-core/money'
import { isoStamp } from '@zoltpos/pos-core/time'
import { inTurn } from '@zoltpos/runtime/memory'
import { type FiscalAnswer, type FiscalFailure, signedBy } from '@zoltpos/till/fiscal'
import type { Till } from '@zoltpos/till/till'
import { joinForCooks, keepForCooks, tellCooks } from '../kitchen/cooks'
import { learnFinished } from '../kitchen/finished'
import { modeRefusal } from '../orders/bill/mode'
import { activeOrderOf, type Order, orderById } from '../orders/bill/order'
import { recalcOrderTotal } from '../orders/bill/order-total'
import { parseApplied } from '../orders/bill/stock'
import { inTurnOfOrders } from '../orders/bill/turn'
import { addQty, hasValidReceipt } from '../orders/money/paid-by-receipts'
import { paperRefusal } from '../orders/money/paper-refusal'
import { bcastTable } from '../orders/peers/announce'
import { claimOrder } from '../orders/peers/claim'
import { endMergedOrder } from '../orders/peers/merged'
import { waitingThere } from '../orders/peers/paid-there'
import { takeOverTable } from './take-over'

type MergeRefusal = 'source_has_payments' | 'source_has_discount' | 'different_customers'
type Refusal = { ok: false; reason: 'no source order' | MergeRefusal }

type MoveAnswer =
  | { ok: true; mode: 'noop' }
  | { ok: true; mode: 'transferred' | 'merged'; targetOrderId: string }
  | Refusal
  | FiscalFailure

/** A party moves to another table; when that one has an order, theirs joins it. */
export async function transferTable(
  till: Till,
  source: string,
  target: string,
  staffId?: string | null,
): Promise<MoveAnswer> {
  if (source === target) return { ok: true, mode: 'noop' }
  const moved = await moveOrders(till, [source], target, staffId)
  if (!moved.ok) return moved
  const { orders, seated, into } = moved
  logActivity(till, {
    staff_id: staffId,
    action: seated ? 'tables.merge' : 'tables.transfer',
    entity: 'order',
    entity_id: orders[0]?.id,
    details: { source_table: source, target_table: target, merged_into: seated?.id ?? null },
  })
  return { ok: true, mode: seated ? 'merged' : 'transferred', targetOrderId: into.id }
}

/** Several tables are put on one bill. */
export async function mergeTables(
  till: Till,
  sources: string[],
  target: string,
  staffId?: string | null,
): Promise<MoveAnswer> {
  const tables = new Set((Array.isArray(sources) ? sources : []).map((id) => String(id ?? '')))
  tables.delete('')
  tables.delete(target)
  if (!tables.size) return { ok: true, mode: 'noop' }
  const moved = await moveOrders(till, [...tables], target, staffId)
  if (!moved.ok) return moved
  logActivity(till, {
    staff_id: staffId,
    action: 'tables.merge',
    entity: 'order',
    entity_id: moved.into.id,
    details: { source_tables: [...tables], target_table: target, merged_into: moved.into.id },
  })
  return { ok: true, mode: 'merged', targetOrderId: moved.into.id }
}

interface Move {
  ok: true
  /** Those that move: one for each source table, and who sits at the target when he joins them. */
  orders: Order[]
  /** The order that the target table has already. */
  seated: Order | null
  /** The order that remains. */
  into: Order
}

/** One move after the other, so that the device never signs one that the move before it made impossible. */
const moveOrders = (till: Till, sources: string[], target: string, staffId?: string | null) =>
  inTurn(till, 'tables', async () => {
    for (const table of [...sources, target]) await takeOverTable(till, table)
    for (;;) {
      const ids = involved(till.db, sources, target)
      const moved = await inTurnOfOrders(till, ids, async () =>
        // Whoever was paying may have been the last to leave, and others sit there now.
        String(involved(till.db, sources, target)) === String(ids)
          ? claimAndMove(till, [...new Set(ids)].sort(), sources, target, staffId)
          : null,
      )
      if (moved) return moved
    }
  })

const involved = (db: Db, sources: string[], target: string) =>
  [...sources, target].flatMap((table) => activeOrderOf(db, table)?.id ?? [])

/** Whoever serves one of these tables from another till has told what he knows, and waits for the move. */
async function claimAndMove(till: Till, ids: string[], ...move: Asked): Promise<Moved> {
  const [id, ...others] = ids
  if (!id) return signAndMove(till, ...move)
  const claim = await claimOrder(till, id)
  if (!claim.ok) return NO_SOURCE
  try {
    const joins = activeOrderOf(till.db, move[1])
    // It would wait there for a bill that is none any more.
    if (joins && joins.id !== id && waitingThere(claim.copies) > 0)
      return { ok: false, reason: 'source_has_payments' }
    return await claimAndMove(till, others, ...move)
  } finally {
    claim.end()
  }
}

type Asked = [sources: string[], target: string, staffId?: string | null]
type Moved = Move | Refusal | FiscalFailure

async function signAndMove(
  till: Till,
  sources: string[],
  target: string,
  staffId?: string | null,
): Promise<Moved> {
  const first = planMove(till.db, sources, target)
  if (!first.ok) return first
  const joining = first.orders.map(({ id }) => id).filter((id) => id !== first.into.id)
  for (const id of joining) {
    const refusal = await paperRefusal(till, id)
    if (refusal) return refusal
  }
  // The cooks know them by the tables that they have now.
  for (const { id } of [...first.orders, first.into]) tellCooks(till, id)
  await learnFinished(till, joining)
  // Somebody may have sat down meanwhile.
  const planned = planMove(till.db, sources, target)
  if (!planned.ok) return planned
  for (const order of [...planned.orders, planned.into]) {
    const refusal = modeRefusal(till.db, order)
    if (refusal) return refusal
  }
  const move = {
    srcOrderIds: planned.orders.map(({ id }) => id),
    targetTableId: target,
    tgtOrderId: planned.orders.includes(planned.into) ? null : planned.into.id,
    staffId: staffId ?? null,
  }
  const asked = { sources, target, orders: move.srcOrderIds }
  const done = await signThenWrite(till, MOVE, { subject: target, asked }, (errand) =>
    signedBy(till.fiscal.belgian.signTableMove(move, errand)),
  )
  return done.ok ? done.written : done
}

interface AskedMove {
  sources: string[]
  target: string
  /** Who sat there when the device was asked. */
  orders: string[]
}

/** A move as the device has signed it. One that is refused here after all is taken back there. */
export const MOVE: SignedRecord<AskedMove, FiscalAnswer, Move | Refusal> = {
  kind: 'move',
  keyOf: ({ orders }) => orders,
  write(till, tx, { sources, target, orders }) {
    // While the device signed, guests may have paid, left or sat down.
    const move = planMove(tx, sources, target)
    if (!move.ok) return move
    if (move.orders.some(({ id }, i) => id !== orders[i])) return NO_SOURCE
    for (const { id } of move.orders) {
      if (id === move.into.id) keepForCooks(till, tx, id)
      else joinForCooks(till, tx, id, move.into.id)
      applyTableMove(tx, till.clock.now(), id, target, move.into.id)
    }
    return move
  },
  trace: ({ sources, target }) => ({
    action: 'tables.write_failed',
    entity: 'table',
    entity_id: target,
    details: { source_tables: sources },
  }),
  announce(till, moved, { sources, target }) {
    if (!moved.ok) return till.log.warn('[tables] signed, but no longer possible:', moved.reason)
    tellCooks(till, moved.into.id)
    for (const table of [...sources, target]) bcastTable(till, table)
  },
  isSeen: true,
}

const NO_SOURCE = { ok: false, reason: 'no source order' } as const

function planMove(db: Db, sources: string[], target: string): Move | Refusal {
  const orders: Order[] = []
  for (const table of sources) {
    const order = activeOrderOf(db, table)
    if (!order) return NO_SOURCE
    orders.push(order)
  }
  const seated = activeOrderOf(db, target) ?? null
  // Receipts stay with their order: whoever sits there joins guests who have paid a part of their bill.
  const paid = seated && isPartPaid(db, seated) ? seated : orders.find((order) => isPartPaid(db, order))
  const into = paid ?? seated ?? orders[0]
  if (!into) return NO_SOURCE
  if (seated && into !== seated) orders.push(seated)
  orders.sort((a, b) => Number(b === into) - Number(a === into))
  for (const order of orders) {
    const reason = order.id === into.id ? null : mergeRefusal(db, order, into)
    if (reason) return { ok: false, reason }
  }
  return { ok: true, orders, seated, into }
}

const isPartPaid = (db: Db, { id, peer_paid_amount }: Order) =>
  hasValidReceipt(db, id) || peer_paid_amount > 0

/** What would be lost if one order were put into the other. */
function mergeRefusal(db: Db, source: Order, into: Order): MergeRefusal | null {
  if (isPartPaid(db, source)) return 'source_has_payments'
  const discount = numberOf(source.discount_value)
  const same = discount === numberOf(into.discount_value) && source.discount_type === into.discount_type
  if (discount > 0 && !same) return 'source_has_discount'
  const others = source.customer_id && into.customer_id && source.customer_id !== into.customer_id
  return others && source.loyalty_redeemed > 0 ? 'different_customers' : null
}

/** Moves an order to a table, or, when another one remains there, into that one. */
function applyTableMove(tx: Tx, nowMs: number, orderId: string, tableId: string, intoId: string) {
  if (orderId === intoId) {
    tx.prepare('UPDATE orders SET table_id = ?, updated_at = ? WHERE id = ?').run(
      tableId,
      isoStamp(nowMs),
      orderId,
    )
    return
  }
  // Read now, so that the sums of several orders build up.
  const source = orderById(tx, orderId)!
  const into = orderById(tx, intoId)!
  tx.prepare('UPDATE order_items SET order_id = ? WHERE order_id = ?').run(intoId, orderId)
  tx.prepare('UPDATE order_removed_items SET order_id = ? WHERE order_id = ?').run(intoId, orderId)

  const stockTaken = into.inventory_applied || source.inventory_applied
  const taken = addQty(
    parseApplied(into.inventory_applied_lines),
    parseApplied(source.inventory_applied_lines),
  )
  // Two equal percentages stay what they are; two amounts were promised twice.
  const discount = source.discount_type === 'fixed' ? numberOf(source.discount_value) : 0
  // The bill is shared by all who sit there now.
  const notes = jointNote([into.notes, source.notes])
  tx.prepare(
    `UPDATE orders SET notes = ?, guests = COALESCE(guests, 0) + COALESCE(?, 0),
       prepaid_total = prepaid_total + ?, loyalty_redeemed = loyalty_redeemed + ?,
       customer_id = COALESCE(customer_id, ?), customer_name = COALESCE(customer_name, ?),
       discount_value = COALESCE(discount_value, 0) + ?, inventory_applied = ?, inventory_applied_lines = ?
     WHERE id = ?`,
  ).run(
    notes,
    source.guests,
    source.prepaid_total,
    source.loyalty_redeemed,
    source.customer_id,
    source.customer_name,
    discount,
    stockTaken ? 1 : 0,
    stockTaken ? JSON.stringify(taken) : null,
    intoId,
  )
  endMergedOrder(tx, orderId, intoId, nowMs)
  recalcOrderTotal(tx, intoId)
}
