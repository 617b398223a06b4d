import { randomUUID } from 'node:crypto'
import { logActivity } from '@zoltpos/local-db/activity'
import type { Db } from '@zoltpos/local-db/store'
import { buildUpdate } from '@zoltpos/local-db/update'
import { originFromRenderer } from '@zoltpos/pos-core/fiscal-belgium/device-id'
import { numberOf, r2 } from '@zoltpos/pos-core/money'
import type { Till } from '@zoltpos/till/till'
import { kdsItemStation, kdsSentStatus } from '../kitchen/lines'
import { printComandaTickets } from '../kitchen/print'
import { scheduleKdsPush } from '../kitchen/push'
import { bcastTableForOrder } from './announce'
import { LINE_FIELDS, type LinePatch, type NewLine } from './answers'
import { reviveEmptyOrder } from './cancel'
import { tombstoneItem } from './deletions'
import { giftCardCode } from './line-fields'
import type { OrderLine } from './order'
import { followLineQty, moveHoldToLine, moveVariantStock } from './stock'
import { orderIsTakeaway, productVatRate, recalcOrderTotal } from './totals'

const DEFAULT_VAT_RATE = 10

export function addOrderItem(till: Till, line: NewLine): { id: string; vat_rate: number } {
  const present = line.id && lineById(till.db, line.id)
  if (present) return { id: present.id, vat_rate: present.vat_rate }
  const id = line.id ?? randomUUID()
  const vatRate = serviceVatRate(till.db, line) ?? line.vat_rate ?? DEFAULT_VAT_RATE
  till.db.write((tx) => {
    reviveEmptyOrder(tx, line.order_id, 'open')
    tx.prepare(
      `INSERT INTO order_items (id, order_id, product_id, product_name, qty, unit_price, vat_rate, notes, course,
         variant_id, variant_name, parent_item_id, combo_id, gift_card_code, origin_device)
       VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)`,
    ).run(
      id,
      line.order_id,
      line.product_id,
      line.product_name,
      line.qty ?? 1,
      line.unit_price,
      vatRate,
      line.notes,
      line.course ?? 1,
      line.variant_id || null,
      line.variant_name,
      line.parent_item_id,
      line.combo_id || null,
      giftCardCode(line.gift_card_code),
      originFromRenderer(line.origin),
    )
    if (line.variant_id) moveHoldToLine(tx, { id, variantId: line.variant_id, qty: numberOf(line.qty ?? 1) })
    recalcOrderTotal(tx, line.order_id)
  })
  bcastTableForOrder(till, line.order_id)
  return { id, vat_rate: vatRate }
}

/** Only for products with a rate of their own for takeaway; the screen's rate holds for all others. */
function serviceVatRate(db: Db, { order_id, product_id }: NewLine): number | null {
  const product = product_id
    ? db.prepare('SELECT 1 FROM products WHERE id = ? AND vat_rate_takeaway IS NOT NULL').get(product_id)
    : undefined
  return product && product_id ? productVatRate(db, product_id, orderIsTakeaway(db, order_id)) : null
}

const lineById = (db: Db, lineId: string) =>
  db.prepare<OrderLine>('SELECT * FROM order_items WHERE id = ?').get(lineId)

export function updateOrderItem(till: Till, lineId: string, patch: LinePatch): { ok: true } {
  const { qty, status } = patch
  const orderId = till.db.write((tx) => {
    const line = lineById(tx, lineId)
    if (!line) return null
    const update = buildUpdate('order_items', patch, LINE_FIELDS, lineId)
    if (update) tx.prepare(update.sql).run(...update.params)
    if (status === 'sent')
      tx.prepare(`UPDATE order_items SET sent_at = datetime('now') WHERE id = ?`).run(lineId)
    if (line.variant_id && Number.isFinite(qty)) {
      followLineQty(tx, { ...line, variant_id: line.variant_id }, Number(qty))
    }
    recalcOrderTotal(tx, line.order_id)
    return line.order_id
  })
  if (!orderId) return { ok: true }

  const kitchenMoved = status !== undefined && status !== 'pending'
  if (kitchenMoved || (qty !== undefined && kdsSentStatus(till.db, lineId))) scheduleKdsPush(till, orderId)
  if (status === 'sent') printComandaTickets(till, orderId, [lineId])
  bcastTableForOrder(till, orderId)
  return { ok: true }
}

const HIGH_VOID = 10

export function removeOrderItem(till: Till, lineId: string, staffId?: string | null): { ok: true } {
  const removed = till.db.write((tx) => {
    const line = lineById(tx, lineId)
    if (!line) return null
    const station = kdsSentStatus(tx, lineId) ? kdsItemStation(tx, lineId) : null
    tx.prepare('DELETE FROM order_items WHERE id = ?').run(lineId)
    moveVariantStock(tx, line.variant_id, line.variant_stock_taken)
    tombstoneItem(tx, line.order_id, lineId)
    recalcOrderTotal(tx, line.order_id)
    return { line, station }
  })
  if (!removed) return { ok: true }

  const { line, station } = removed
  const { order_id: orderId, product_name, qty, unit_price } = line
  const amount = r2(qty * unit_price)
  logActivity(till, {
    staff_id: staffId,
    action: 'cart.item_void',
    entity: 'order',
    entity_id: orderId,
    details: { product_name, qty, amount, high: amount >= HIGH_VOID },
  })
  if (station) scheduleKdsPush(till, orderId, station)
  bcastTableForOrder(till, orderId)
  return { ok: true }
}
